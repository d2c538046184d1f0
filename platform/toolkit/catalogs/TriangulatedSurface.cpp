/*
 * Stores a triangulated surface as a file in a folder, reads it back, and wraps it in an object
 * that interpolates values at given places. SaveSurface gathers all parts in memory and writes
 * them at once. LoadSurface reads them in the same order and triangulates the points again,
 * because triangles are not stored. A change to the layout therefore concerns both functions. The
 * object shares its surface as constant data, and Load replaces it as a whole.
 */
#include "platform/toolkit/catalogs/TriangulatedSurface.h"

#include <ogr_geometry.h>

#include <filesystem>
#include <fstream>

#include "platform/host/geometry/Shape.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// ---- the file: mark, version, extent, points, the area as WKB, the spatial reference as WKT, the source

constexpr char mark[] = {'T', 'S', 'R', 'F'};
// To be raised with each change of the layout, because LoadSurface rejects files with a different
// number.
constexpr std::uint32_t version = 3;
// Points are written and read as raw memory, so the structure must have no padding or further
// members.
static_assert(sizeof(ScatteredPoint) == 3 * sizeof(double));

String FileIn(TextView folder) { return JoinPath(folder, u"surface.bin"); }

// False also for a file that is missing or shorter than the mark, because reading then fails.
bool IsSurface(TextView path) {
  char first[sizeof mark] = {};
  return std::ifstream(ToNative(path), std::ios::binary).read(first, sizeof first) &&
         std::memcmp(first, mark, sizeof mark) == 0;
}

// Appends the raw bytes of values, so it suits only types without pointers.
class Writer {
 public:
  void Put(const void* data, std::size_t size) {
    const char* const first = static_cast<const char*>(data);
    bytes.insert(bytes.end(), first, first + size);
  }
  template <class T>
  void Put(const T& value) {
    Put(&value, sizeof value);
  }
  std::vector<char> bytes;
};

// Refers to the bytes without owning them, so they must outlive the reader. A read beyond the end
// fails and changes neither the output nor the position.
class Reader {
 public:
  explicit Reader(const std::vector<char>& bytes) : m_next(bytes.data()), m_left(bytes.size()) {}
  bool Read(void* out, std::size_t size) {
    if (size > m_left) return false;
    // The pointers of empty vectors may be null, and memcpy must not get these even for a size of
    // 0.
    if (size > 0) std::memcpy(out, m_next, size);
    m_next += size;
    m_left -= size;
    return true;
  }
  template <class T>
  bool Read(T& out) {
    return Read(&out, sizeof out);
  }
  template <class T>
  bool ReadList(std::vector<T>& out) {
    std::uint64_t count = 0;
    // Dividing avoids an overflow of count * sizeof(T), and a damaged count is rejected before
    // memory is allocated. With 50 bytes left and points of 24 bytes, at most 2 are accepted.
    if (!Read(count) || count > m_left / sizeof(T)) return false;
    out.resize(count);
    return Read(out.data(), count * sizeof(T));
  }

 private:
  const char* m_next;
  std::size_t m_left;
};

// ---- the object

class TriangulatedSurface final : public Object<ITriangulationSurface, ITriangulationLinearValue, ITriangulationStore> {
 public:
  static constexpr GUID clsid = "73B80FC3-FF33-11D1-A549-0000F8774F0F"_guid;

  TriangulatedSurface() = default;
  explicit TriangulatedSurface(std::shared_ptr<const Surface> surface) { SetSurface(std::move(surface)); }

  HRESULT GetNaturalValue(double x, double y, double* out) override {
    return Guard([&] { return SetOut(Value(&Triangulation::NaturalNeighbor, x, y), out); });
  }
  HRESULT GetLinearValue(double x, double y, double* out) override {
    return Guard([&] { return SetOut(Value(&Triangulation::Linear, x, y), out); });
  }
  HRESULT Save(const char16_t* folder, const VARIANT& replaces) override {
    bool replacesExisting = false;
    To(replaces, replacesExisting);
    return Guard([&] { return SaveSurface(*m_surface, View(folder), replacesExisting); });
  }
  HRESULT get_NodeCount(std::int32_t* out) override {
    return SetOut(static_cast<std::int32_t>(m_surface->triangles.Nodes().size()), out);
  }
  HRESULT Load(const char16_t* folder) override {
    return Guard([&]() -> HRESULT {
      // Loaded into a new surface, so that the object keeps its present one if this fails.
      const auto loaded = std::make_shared<Surface>();
      RETURN_IF_FAILED(LoadSurface(View(folder), *loaded));
      SetSurface(loaded);
      return S_OK;
    });
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }

 private:
  // Sets both members together, because Value tests places against `m_area`, which is derived from
  // the surface.
  void SetSurface(std::shared_ptr<const Surface> surface) {
    m_surface = std::move(surface);
    m_area = OgrGeometry(m_surface->area);
  }
  double Value(double (Triangulation::*method)(double, double, Triangulation::Facet&) const, double x, double y) const {
    Triangulation::Facet near = 0;  // where the search begins
    const OGRPoint place(x, y);
    // Places on the border count as inside. Without an area, only the triangulation limits where
    // there are values.
    if (m_area && !m_area->Intersects(&place)) return noCoordinate;
    return (m_surface->triangles.*method)(x, y, near);
  }

  // Starts as an empty surface instead of null, because the methods use it without a test, even
  // before Load.
  std::shared_ptr<const Surface> m_surface = std::make_shared<const Surface>();
  std::shared_ptr<const OGRGeometry> m_area;
};

const ClassRegistration registration(TriangulatedSurface::clsid, u"TriangulatedSurface",
                                     CreateObject<TriangulatedSurface>);

}  // namespace

ComPtr<ITriangulationSurface> MakeSurfaceObject(std::shared_ptr<const Surface> surface) {
  return Make<TriangulatedSurface>(std::move(surface));
}

HRESULT SaveSurface(const Surface& surface, TextView folder, bool replaces) {
  if (folder.empty()) return E_INVALIDARG;
  if (!replaces && FileExists(FileIn(folder))) return E_FILE_EXISTS;
  // Even with permission to replace, only a file that begins with the mark is overwritten.
  if (FileExists(FileIn(folder)) && !IsSurface(FileIn(folder)))
    return ChainError(E_FILE_EXISTS, FileIn(folder), {}, u"It is no stored surface.");
  const std::vector<ScatteredPoint>& nodes = surface.triangles.Nodes();
  Writer writer;
  writer.Put(mark);
  writer.Put(version);
  writer.Put(surface.extent);
  writer.Put(std::uint64_t{nodes.size()});
  writer.Put(nodes.data(), nodes.size() * sizeof(ScatteredPoint));
  std::vector<unsigned char> area;
  if (const std::shared_ptr<const OGRGeometry> polygon = OgrGeometry(surface.area)) {
    area.resize(polygon->WkbSize());
    if (polygon->exportToWkb(wkbNDR, area.data(), wkbVariantIso) != OGRERR_NONE) return E_FAIL;
  }
  writer.Put(std::uint64_t{area.size()});
  writer.Put(area.data(), area.size());
  BString text;
  if (surface.reference) RETURN_IF_FAILED(surface.reference->get_WellKnownText(&text));
  const std::string reference = ToUtf8(View(text.Get()));
  writer.Put(std::uint64_t{reference.size()});
  writer.Put(reference.data(), reference.size());
  writer.Put(std::uint64_t{surface.source.size()});
  // The stored count is in characters, as ReadList expects, but the size here is in bytes: 6
  // characters take 12.
  writer.Put(surface.source.data(), surface.source.size() * sizeof(char16_t));
  // The folder is made last, so that a failure to convert the area or the reference leaves none
  // behind.
  RETURN_IF_FAILED(MakeFolder(folder));
  return WriteFile(FileIn(folder), writer.bytes);
}

HRESULT LoadSurface(TextView folder, Surface& out) {
  std::vector<char> bytes;
  if (!FileExists(FileIn(folder))) return E_FILE_NOT_FOUND;
  RETURN_IF_FAILED(ReadFile(FileIn(folder), bytes));
  Reader reader(bytes);
  char foundMark[sizeof mark];
  std::uint32_t foundVersion = 0;
  std::vector<ScatteredPoint> nodes;
  std::vector<unsigned char> area;
  std::vector<char> reference;
  std::vector<char16_t> source;
  // The conditions are evaluated from left to right, in the order of writing. After a failure
  // `out` may be partly filled and should be discarded.
  if (!reader.Read(foundMark) || std::memcmp(foundMark, mark, sizeof mark) != 0 || !reader.Read(foundVersion) ||
      foundVersion != version || !reader.Read(out.extent) || !reader.ReadList(nodes) || !reader.ReadList(area) ||
      !reader.ReadList(reference) || !reader.ReadList(source))
    return E_FAIL;
  out.source.assign(source.begin(), source.end());
  out.area = nullptr;
  out.reference = reference.empty() ? nullptr : MakeSpatialReference(std::string(reference.begin(), reference.end()));
  if (!area.empty()) {
    OGRGeometry* polygon = nullptr;
    OGRGeometryFactory::createFromWkb(area.data(), nullptr, &polygon, area.size(), wkbVariantIso);
    // Takes ownership at once, so that the geometry is freed on each return.
    const std::unique_ptr<OGRGeometry> owned(polygon);
    if (!owned) return E_FAIL;
    out.area = MakeGeometry(owned.get(), nullptr);
  }
  return out.triangles.Build(std::move(nodes));
}

HRESULT DeleteSurface(TextView folder) {
  if (!IsSurface(FileIn(folder))) return S_FALSE;
  RETURN_IF_FAILED(DeleteFile(FileIn(folder)));
  std::error_code isNotEmpty;
  // Removes the folder only if it is empty. An error is ignored, because other files may remain in
  // it.
  std::filesystem::remove(ToNative(folder), isNotEmpty);
  return S_OK;
}

}  // namespace tovi
