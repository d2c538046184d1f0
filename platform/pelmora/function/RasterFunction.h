// Raster functions. A function's own file holds a class derived from RasterFunction, with what it computes, and a
// FunctionClass, with its names. BasicFunction is the object that a host holds; it serves every class alike.
#pragma once

#include "platform/host/documents/Persist.h"
#include "platform/parallel/Edits.h"
#include "platform/pelmora/function/Binding.h"

namespace tovi {

// What a function computes. Every Bind makes a new one, so that nothing of an earlier Bind shines through and a failed
// one leaves the function unbound. Reading changes nothing: many threads read at once.
class RasterFunction {
 public:
  virtual ~RasterFunction() = default;
  virtual HRESULT Bind(Binding& binding) = 0;
  // Decides every pixel of the block: computed, or marked invalid. The block may hold earlier pixels.
  virtual HRESULT Read(const Request& request, PixelBlock& out) const = 0;
  virtual bool IsActive() const { return true; }
  // Of the blocks that it must compute whole, as its class says or what it was bound to; 0 when any will do.
  virtual PointPair OwnTiles() const { return {}; }
  // The inputs whose statistics must exist before pixels are read, so that a host can have them computed in advance.
  virtual std::vector<ComPtr<Raster>> InputsNeedingStatistics() const { return {}; }
};

// A function that keeps its result in files. Each operation leaves the function as it was bound; a new Bind sees what
// changed.
class CachingFunction : public RasterFunction {
 public:
  virtual HRESULT RefreshCache() const = 0;  // writes what is missing or out of date
  virtual HRESULT ClearCache() const = 0;    // S_FALSE when there is nothing to clear
  virtual HRESULT IsCacheStale(bool& out) const = 0;
  virtual std::vector<String> CacheFiles() const = 0;
};

// The version of a class that is written into streams, from one version of their document on.
struct ClassVersion {
  std::int32_t fromDocument = 0;  // 0 ends a list
  std::int16_t version = 1;
};

struct ConstantKeyProperty {
  const char16_t* name;
  const char16_t* text = nullptr;  // none: the property is true
};

struct FunctionClass {
  // Follows from the name unless it is stated. A class that gets another name states it, so that stored chains open.
  GUID clsid = {};
  const char16_t* name;  // "SlopeFunction"
  const char16_t* title;
  const char16_t* description;
  const char16_t* help = nullptr;  // what it does, in a line with the words by which people look for it
  std::unique_ptr<RasterFunction> (*make)();
  // The interface that its arguments must answer. None: any arguments, or a raster or a list in their place.
  GUID arguments = {};
  std::span<const ArgumentRow> rows = {};  // of a function without a class of arguments; its FunctionEntry sets them
  bool takesRaster = false;                // JSON in place of its arguments is a raster, or a list of them
  std::int32_t documentVersion = 4;        // the first that the class says it supports
  // Oldest first: {{4, 1}, {5, 2}}. Older documents cannot store the class. None: version 1 from `documentVersion` on.
  ClassVersion streamVersions[3] = {};
  std::span<const char16_t* const> withheld = {};  // key properties of the input that are not true for the output
  // Key properties that the function has before any Bind: its "DataType", and others.
  const char16_t* dataType = nullptr;
  std::span<const ConstantKeyProperty> keyProperties = {};
  rstPixelType pixelType = rstUnknown;  // of a new function's output, until a host asks for another
  double processingCost = 1;            // of a pixel, in units of an ordinary function's
  PointPair workingBlockSize = {};      // the columns and rows of the blocks that it computes best; 0 for no wish
  // Pixels depend on the block in which they are computed. Datasets then compute whole blocks of that size, counted
  // from the raster's corner, so that every reader gets the same pixels.
  bool worksByBlock = false;
  bool isOffered = true;  // hosts list it for their users; false for a function that only others use
};

struct IRasterFunction : Interface<> {
  static constexpr GUID iid = "CF7B7F99-3698-4F1F-AFF8-E3430E106B1E"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT put_Name(const char16_t* text) = 0;
  virtual HRESULT get_Description(BSTR* out) = 0;
  virtual HRESULT put_Description(const char16_t* text) = 0;
  virtual HRESULT get_PixelType(rstPixelType* out) = 0;
  virtual HRESULT put_PixelType(rstPixelType type) = 0;
  virtual HRESULT Bind(IUnknown* arguments) = 0;
  virtual HRESULT get_Valid(VARIANT_BOOL* out) = 0;
  virtual HRESULT Update() = 0;
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;
  // S_FALSE counts as success.
  virtual HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) = 0;
};

// What a function's dataset has stored about itself and must not take over, since the function has made it untrue.
enum InvalidDatasetProperties : std::int32_t {
  InvalidTransform = 1,
  InvalidStatistics = 2,
  InvalidHistograms = 4,
  InvalidKeyProperties = 8,  // all but the stored raster info
};

// For functions without a cache the operations on it succeed and do nothing.
struct IRasterFunction2 : Interface<> {
  static constexpr GUID iid = "CB7476D9-8621-4A5E-A693-ADBA10F25308"_guid;
  virtual HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) = 0;
  virtual HRESULT RefreshCache() = 0;
  virtual HRESULT ClearCache(IUnknown* arguments) = 0;  // of these arguments, or of those bound when null
  // The function's own files for an area, or for null all of them; S_FALSE when it has none.
  virtual HRESULT GetFiles(IGeometry* area, IStringArray** out) = 0;
  virtual HRESULT get_ProcessingCost(double* out) = 0;
  virtual HRESULT get_IsCacheStale(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_IsActive(VARIANT_BOOL* out) = 0;  // false: as it is bound, it hands on its input's pixels
  virtual HRESULT get_InvalidDatasetProperties(std::int32_t* out) = 0;
  virtual HRESULT put_InvalidDatasetProperties(std::int32_t flags) = 0;
  // The outline of the first input and its middle; either may be left out.
  virtual HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) = 0;
};

// The Resampling of a new function. VARIANT_TRUE and VARIANT_FALSE are decisions.
inline constexpr std::int16_t resamplingUndecided = -2;

struct IRasterFunctionImpl : Interface<> {
  static constexpr GUID iid = "A596DD8E-A081-4F44-A0A1-29F9ED4055F2"_guid;
  // Whether a function that can do both computes on its reader's grid or on its own. It counts from the next Bind on.
  virtual HRESULT get_Resampling(std::int16_t* out) = 0;
  virtual HRESULT put_Resampling(std::int16_t value) = 0;
  // Computes the statistics of the datasets below: those that are missing, or all anew.
  virtual HRESULT ComputeStatsHistogram(VARIANT_BOOL anew) = 0;
  virtual HRESULT get_WorkingBlockSize(IPnt** out) = 0;
  // The datasets whose statistics must exist before pixels are read; null when there are none.
  virtual HRESULT QueryDatasetsForPrecomputingStats(IArray** out) = 0;
  virtual HRESULT get_FileList(IStringArray** out) = 0;  // GetFiles without an area
};

// That of a foreign function is made of what it tells. It cannot say whether blocks matter to it, so it always gets
// those that it asks for.
Promise PromiseOf(IRasterFunction* function);

enum class ExpressionPart { None, Step, Result };

class BasicFunction
    : public DocumentObject<IRasterFunction, IRasterFunction2, IRasterFunctionImpl, IRasterKeyProperties>,
      public PersistedFields {
 public:
  static constexpr GUID iid = "C2B0A5E4-6F0B-4D55-9E6F-2D1E7A9B3C81"_guid;

  explicit BasicFunction(const FunctionClass& about);
  ~BasicFunction() override;
  const FunctionClass& About() const { return m_about; }
  IUnknown* Arguments() const { return m_arguments; }  // of the last Bind; null before

  // A function computes what it was bound with last, so it serves one reader, for as long as that one lives. False when
  // there is another: then a copy can serve.
  virtual bool ReserveFor(const std::shared_ptr<const void>& reader);
  virtual HRESULT Copy(ComPtr<BasicFunction>& out);

  HRESULT get_Name(BSTR* out) override { return HandOut(m_name, out); }
  HRESULT put_Name(const char16_t* text) override {
    m_name = View(text);
    return S_OK;
  }
  HRESULT get_Description(BSTR* out) override { return HandOut(m_description, out); }
  HRESULT put_Description(const char16_t* text) override {
    m_description = View(text);
    return S_OK;
  }
  HRESULT get_PixelType(rstPixelType* out) override { return Answer(m_pixelType, out); }
  HRESULT put_PixelType(rstPixelType type) override {
    m_pixelType = m_askedType = type;
    return S_OK;
  }
  virtual const Promise& Promised() const { return m_promise; }  // of the last Bind
  // Before its Bind: what it is to an expression. The fractions of a step count for the next one, although a result of
  // its type would have none.
  virtual void TakePart(ExpressionPart part) { m_part = part; }
  // Another function made it, and hands on all that it was given itself: nobody is told of what has no effect here.
  void ServeAnotherFunction() { m_servesAnother = true; }
  // The rasters that the bound function has opened.
  virtual std::span<const ComPtr<Raster>> Inputs() const { return m_inputs; }
  // What the last Bind has assumed where nobody told it better, each with the function's name.
  virtual const std::vector<String>& Warnings() const { return m_warnings; }
  // The one that a host has asked for; rstUnknown when none did.
  virtual rstPixelType AskedType() const { return m_askedType == m_about.pixelType ? rstUnknown : m_askedType; }
  // The type as it was before a Bind chose one, so that the next Bind chooses anew.
  void ForgetChosenType() { m_pixelType = m_askedType; }
  HRESULT Bind(IUnknown* arguments) override;
  HRESULT get_Valid(VARIANT_BOOL* out) override { return Answer(ToVariantBool(m_bound != nullptr), out); }
  HRESULT Update() override;
  HRESULT get_RasterInfo(IRasterInfo3** out) override;
  HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) override;

  HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) override {
    return ComputeFootprintAndCenter(pointsOfSide, footprint, nullptr);
  }
  HRESULT RefreshCache() override;
  HRESULT ClearCache(IUnknown* arguments) override;
  HRESULT GetFiles(IGeometry* area, IStringArray** out) override;
  HRESULT get_ProcessingCost(double* out) override { return Answer(m_about.processingCost, out); }
  HRESULT get_IsCacheStale(VARIANT_BOOL* out) override;
  HRESULT get_IsActive(VARIANT_BOOL* out) override {
    return out ? Answer(ToVariantBool(!m_bound || m_bound->IsActive()), out) : E_INVALIDARG;
  }
  HRESULT get_InvalidDatasetProperties(std::int32_t* out) override { return Answer(m_invalidProperties, out); }
  HRESULT put_InvalidDatasetProperties(std::int32_t flags) override {
    m_invalidProperties = flags;
    return S_OK;
  }
  HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) override;

  HRESULT get_Resampling(std::int16_t* out) override { return Answer(m_resampling, out); }
  HRESULT put_Resampling(std::int16_t value) override {
    m_resampling = value;
    return S_OK;
  }
  HRESULT ComputeStatsHistogram(VARIANT_BOOL anew) override;
  HRESULT get_WorkingBlockSize(IPnt** out) override;
  HRESULT QueryDatasetsForPrecomputingStats(IArray** out) override;
  HRESULT get_FileList(IStringArray** out) override { return GetFiles(nullptr, out); }

  // The function's own properties, then its input's unless the function made them untrue.
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override;
  HRESULT RemoveProperty(const char16_t* name) override;
  HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override;
  HRESULT SetBandProperty(const char16_t* name, std::int32_t band, const VARIANT& value) override;
  HRESULT RemoveBandProperty(const char16_t* name, std::int32_t band) override;
  HRESULT GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) override;

  // Names and settings persist; all else comes from the arguments at the next Bind.
  void Persist(Archive& archive) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, TypeName()); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return WriteFields(options, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return ReadFields(options, json);
  }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

  // Fields of a derived class. A stream holds them after the class's version, XML and JSON after the common fields;
  // `archive.version` is that of the class.
  virtual void PersistOwnFields(Archive&) {}
  const RasterFunction* BoundFunction() const { return m_bound.get(); }  // null while there is none

  String m_name, m_description;

 private:
  friend class Binding;
  bool ServesAnyType() const { return m_part == ExpressionPart::Step; }
  const CachingFunction* Cache() const { return dynamic_cast<const CachingFunction*>(m_bound.get()); }
  bool IsWithheld(TextView name) const;
  KeyProperties ClassKeyProperties() const;
  void Unbind();
  class OwnFields;

  const FunctionClass& m_about;
  rstPixelType m_pixelType, m_askedType;  // Bind chooses a type when nobody has asked for one
  ExpressionPart m_part = ExpressionPart::None;
  bool m_servesAnother = false;
  std::vector<ComPtr<Raster>> m_inputs;
  Promise m_promise;
  std::int16_t m_resampling = resamplingUndecided;
  std::int32_t m_invalidProperties = 0;
  ComPtr<IUnknown> m_arguments;
  ComPtr<IRasterInfo3> m_info;
  ComPtr<Raster> m_ownShape;  // of an output with a grid of its own: stands in when a host names no reader
  KeyProperties m_keyProperties;
  std::vector<String> m_warnings;
  std::unique_ptr<RasterFunction> m_bound;
  std::weak_ptr<const void> m_reader;
};

// The object of a function that answers further interfaces or has fields of its own. `Function` is what its Bind makes.
//
//   class ThresholdObject final : public FunctionObject<ThresholdFunction, IThresholdFunction> {
//    public:
//     using FunctionObject::FunctionObject;
//     HRESULT get_Threshold(double* out) override {
//       return WhenBound([&](const ThresholdFunction& bound) { return Answer(bound.Threshold(), out); });
//     }
//   };
//   const FunctionEntry<about, Args, ThresholdObject> entry;
template <class Function, class... Interfaces>
class FunctionObject : public Extended<BasicFunction, Interfaces...> {
 public:
  explicit FunctionObject(const FunctionClass& about) : Extended<BasicFunction, Interfaces...>(about) {}

 protected:
  const Function* Bound() const { return static_cast<const Function*>(this->BoundFunction()); }  // or null
  // The answer of `ask` about the bound function, which stays bound meanwhile; E_PENDING while there is none.
  template <class Ask>
  HRESULT WhenBound(Ask&& ask) const {
    const ReadHold hold;
    return Bound() ? Guard([&]() -> HRESULT { return ask(*Bound()); }) : E_PENDING;
  }
};

// Another object that computes the same. Rasters in its arguments are shared where the function can tell them.
HRESULT CopyFunction(IRasterFunction* function, ComPtr<IRasterFunction>& out);

template <class T>
std::unique_ptr<RasterFunction> MakeFunction() {
  return std::make_unique<T>();
}
// The class of a function whose object is a T.
template <const FunctionClass& about, class T = BasicFunction>
inline constexpr Class FunctionRow{about.clsid, about.name, [] { return static_cast<Unknown*>(new T(about)); }};

}  // namespace tovi
