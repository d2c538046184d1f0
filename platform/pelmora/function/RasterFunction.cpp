/*
 * Runs a raster function from its arguments to its pixels. BasicFunction::Bind makes a Binding,
 * with which the RasterFunction opens its inputs and describes its output; if that succeeds, the
 * function object takes over the helper, pixel type and key properties. Read then passes requests
 * to the bound RasterFunction, which reads its inputs through Input. Until a Bind has succeeded,
 * Read answers E_PENDING. The rest looks after caches, copies and persistence.
 */
#include "platform/pelmora/function/RasterFunction.h"

#include <mutex>

#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/Template.h"
#include "platform/pelmora/kernels/CommonGrid.h"
#include "platform/pelmora/kernels/Footprint.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// ---- inputs

HRESULT Input::Read(const Request& request, PixelBlock& block) const {
  if (!raster) return E_PENDING;
  const ComPtr<Raster> source = m_matchesBands ? MatchBands(raster, request.output) : raster;
  const HRESULT result = ReadAligned(*source, request.output, request.column, request.row, block, m_options);
  return Failed(result) ? ChainError(result, {}, argument, u"The raster cannot be read.") : result;
}

HRESULT Input::Read(const Request& request, const PixelBlock& like, std::int32_t bands, rstPixelType type,
                    ComPtr<PixelBlock>& out, std::int32_t border) const {
  // With a border of 1, a block of 256 by 256 becomes 258 by 258, and its request starts one
  // column and one row earlier.
  out = PixelBlock::Create(like.Width() + 2 * border, like.Height() + 2 * border, bands, type);
  return Read(request.Grown(border, border), *out);
}

// ---- binding

Binding::Binding(const BasicFunctionArguments& a, BasicFunction& function)
    : arguments(a),
      pixelType(function.m_pixelType),
      m_function(function),
      m_helper(Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper)) {
  // A constructor has no result to return. Bind creates the Binding inside Guard, so the exception
  // does not reach the host.
  if (!m_helper) throw ResultError(REGDB_E_CLASSNOTREG);
  m_helper->get_RasterInfo(&info);
}

HRESULT Binding::Open(const char16_t* name, Input& out) {
  const Variant value = arguments.Value(name);
  if (IsEmpty(value)) return Refuse(name, E_INVALIDARG);
  out.argument = name;
  const HRESULT result = OpenRaster(value, out.raster);
  return Failed(result) ? Refuse(name, result) : S_OK;
}

// Puts opened inputs on one grid, so that their pixels can be combined one by one. Call it after
// Open and before Describe, which passes on the two flags set at the end.
HRESULT Binding::ShareGrid(std::initializer_list<Input*> inputs) {
  std::vector<ComPtr<Raster>> rasters;
  for (const Input* input : inputs) {
    if (input->BandCount() == 0) return Refuse(input->argument, E_BAND_COUNT);
    rasters.push_back(input->raster);
  }
  Grid grid;
  const HRESULT result = ComputeCommonGrid(rasters, arguments.Get<std::int32_t>(u"ExtentType"),
                                           arguments.Get<std::int32_t>(u"CellsizeType"), 0.5, grid);
  if (Failed(result)) return Refuse(nullptr, result);
  for (Input* input : inputs) {
    // The grid is changed in a copy, since the opened raster may be in use elsewhere.
    input->raster = input->raster->Copy();
    input->raster->view.grid = grid;
  }
  computesOnAnyGrid = picksBands = true;
  return S_OK;
}

// Derives the output's description from one input. The settings must reach the helper before Init,
// and its answers are read back afterwards, because it may replace the raster and the read
// options. Inputs that are not described here get the same options through Join.
HRESULT Binding::Describe(Input& input) {
  m_helper->put_KeepTransform(ToVariantBool(computesOnAnyGrid));
  m_helper->put_PropertyMask(readOptions);
  m_helper->put_RasterInfoFlag(ToVariantBool(picksBands));
  const HRESULT result = m_helper->Init(static_cast<IRaster*>(input.raster));
  if (Failed(result)) return Refuse(nullptr, result);
  m_helper->get_RasterInfo(&info);
  // The helper may have set the raster's own transform aside, and knows whether classes forbid resampling.
  ComPtr<IRaster> bound;
  m_helper->get_Raster(&bound);
  input.raster = bound.Query<Raster>();
  m_helper->get_PropertyMask(&readOptions);
  Join(input);
  return S_OK;
}

// Colormap, statistics, histograms and NoData taken over from the input speak of its values, and
// would be wrong for computed ones.
void Binding::DescribeNewValues() {
  RemoveColormapStatsHistograms(info);
  info->put_NoData(Variant());
}

HRESULT Binding::DescribePixelType(rstPixelType own) {
  // A type that was asked for wins over the function's own: with rstFloat asked for and rstUChar
  // as `own`, the output is rstFloat.
  if (pixelType == rstUnknown) pixelType = own;
  return info->put_PixelType(pixelType);
}

void Binding::Join(Input& input) const {
  input.m_options = readOptions;
  input.m_matchesBands = picksBands;
}

String Binding::FunctionName() const { return m_function.m_name; }

// Builds the error for the chain. If an argument is empty and no message is given, it looks at the
// object stored there: a variable that nobody has filled is named in the message, which helps more
// than the bare code.
HRESULT Binding::Refuse(const char16_t* name, HRESULT code, TextView message) const {
  ComPtr<IUnknown> stored;
  if (name && message.empty() && IsEmpty(arguments.Value(name))) arguments.GetObject(name, &stored);
  BString variable;
  if (const auto unfilled = stored.Query<IRasterFunctionVariable>()) unfilled->get_Name(&variable);
  const String reason = variable.IsEmpty() ? String(message) : FormatString(u"The variable %s has no value.", variable);
  return ChainError(code, m_function.m_name, View(name), reason);
}

// ---- the function object

namespace {

// A function that is bound with a bare raster sees it as its argument "Raster".
constexpr ArgumentsClass bareArguments{.clsid = {}, .name = u"", .function = {}, .rows = {}, .namesErrorSource = false};

constexpr std::int16_t classVersion = 1;

}  // namespace

BasicFunction::BasicFunction(const FunctionClass& about)
    : DocumentObject(about.clsid, about.name, about.documentVersion),
      m_name(about.title),
      m_description(about.description),
      m_about(about),
      m_pixelType(about.pixelType),
      m_askedType(about.pixelType) {}
BasicFunction::~BasicFunction() = default;

// One function object serves one reader at a time. The same reader may ask again, while another
// gets false as long as the first one lives. The reader is held weakly, so the function is free
// again once it is gone, without any call to release it.
bool BasicFunction::ReserveFor(const std::shared_ptr<const void>& reader) {
  static std::mutex mutex;  // several threads may make datasets of one function
  const std::lock_guard lock(mutex);
  const auto served = m_reader.lock();
  if (served && served != reader) return false;
  m_reader = reader;
  return true;
}

// The copy is made from what is persisted, which does not include the binding, so it must be bound
// before it can read.
HRESULT BasicFunction::Copy(ComPtr<BasicFunction>& out) {
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneThroughStream(Identity(), copy));
  out = copy.Query<BasicFunction>();
  return out ? S_OK : E_FAIL;
}

HRESULT CopyFunction(IRasterFunction* function, ComPtr<IRasterFunction>& out) {
  if (const auto own = Query<BasicFunction>(function)) {
    ComPtr<BasicFunction> copy;
    RETURN_IF_FAILED(own->Copy(copy));
    out = copy;
    return S_OK;
  }
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneThroughStream(Query<IUnknown>(function), copy));
  out = copy.Query<IRasterFunction>();
  return out ? S_OK : E_FAIL;
}

HRESULT BasicFunction::Bind(IUnknown* arguments) {
  return Guard([&]() -> HRESULT {
    // The old binding goes first. If anything below fails, the function is left unbound instead of
    // reading with outdated inputs, but m_arguments still holds the last ones that worked.
    m_bound = nullptr;
    m_helper = nullptr;
    m_keyProperties.Clear();
    ComPtr<BasicFunctionArguments> values = Query<BasicFunctionArguments>(arguments);
    void* typed = nullptr;
    if (values && m_about.arguments != GUID()) {
      if (Failed(values->QueryInterface(m_about.arguments, &typed))) return ChainError(E_INVALIDARG, m_name, {});
      // The query only tests that the arguments are of the right class. Its reference is given
      // back at once, as `values` keeps the object alive.
      static_cast<IUnknown*>(typed)->Release();
    } else if (!values) {
      // A bare raster is accepted only by functions that declare no arguments class of their own.
      if (!arguments || m_about.arguments != GUID()) return ChainError(E_INVALIDARG, m_name, {});
      values = Make<BasicFunctionArguments>(bareArguments);
      values->PutValue(u"Raster", Variant(arguments));
    }
    Binding binding(*values, *this);
    if (const char16_t* name = values->FindUnreadable()) return binding.Refuse(name, E_INVALIDARG);
    std::unique_ptr<RasterFunction> bound = m_about.make();
    // The new function stays local until its Bind succeeds, so a failure part-way never leaves a
    // half-bound one in m_bound.
    RETURN_IF_FAILED(bound->Bind(binding));
    m_arguments = arguments;
    m_helper = binding.m_helper;
    // The type that Bind settled on goes here. m_askedType keeps the one to be persisted.
    m_pixelType = binding.pixelType;
    m_keyProperties = std::move(binding.m_keyProperties);
    m_bound = std::move(bound);
    return S_OK;
  });
}

// Binds again with the last arguments, to pick up changes in them or in a cache. The extra
// reference keeps them alive during the call.
HRESULT BasicFunction::Update() { return m_arguments ? Bind(ComPtr<IUnknown>(m_arguments)) : E_FAIL; }

HRESULT BasicFunction::get_RasterInfo(IRasterInfo3** out) {
  if (!out) return E_POINTER;
  // Callers can get a description before any Bind, though not yet one of an input.
  if (!m_helper) m_helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  return m_helper ? m_helper->get_RasterInfo(out) : REGDB_E_CLASSNOTREG;
}

HRESULT BasicFunction::Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) {
  if (!m_bound) return E_PENDING;
  const ComPtr<Raster> reader = Query<Raster>(output);
  const ComPtr<PixelBlock> pixels = Query<PixelBlock>(block);
  // A missing output is let through, but one that is not a Raster is refused, since its grid could
  // not be read.
  if (!topLeft || !pixels || (output && !reader)) return E_INVALIDARG;
  const PointPair at = CoordsOf(topLeft);
  return Guard([&] {
    return m_bound->Read({static_cast<std::int64_t>(at.x), static_cast<std::int64_t>(at.y), reader}, *pixels);
  });
}

HRESULT BasicFunction::ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) {
  const ComPtr<Raster> input = BoundRaster();
  return input ? tovi::ComputeFootprint(*input, pointsOfSide, footprint, center) : E_PENDING;
}

// ---- caches

HRESULT BasicFunction::RefreshCache() {
  if (!Cache()) return S_OK;
  RETURN_IF_FAILED(Guard([&] { return Cache()->RefreshCache(); }));
  return Update();  // from now on the cache is read
}
HRESULT BasicFunction::ClearCache(IUnknown* arguments) {
  // Binding comes first, because the arguments may decide which cache is meant.
  if (arguments) RETURN_IF_FAILED(Bind(arguments));
  if (!Cache()) return S_OK;
  const HRESULT result = Guard([&] { return Cache()->ClearCache(); });
  // Only S_OK leads to a new Bind. Any other answer, even a successful one such as S_FALSE, goes
  // to the caller as it is.
  return result == S_OK ? Update() : result;
}
HRESULT BasicFunction::GetFiles(IStringArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!Cache()) return S_FALSE;
  return Guard([&] { return HandOut(MakeStringArray(Cache()->CacheFiles()), out); });
}
HRESULT BasicFunction::get_IsCacheStale(VARIANT_BOOL* out) {
  if (!out) return E_INVALIDARG;
  bool isStale = false;
  // A function without a cache answers that nothing is stale.
  if (Cache()) RETURN_IF_FAILED(Guard([&] { return Cache()->IsCacheStale(isStale); }));
  *out = ToVariantBool(isStale);
  return S_OK;
}

// ---- persistence

void BasicFunction::Persist(Archive& archive) {
  if (archive.reads) {
    // What was bound belongs to the old fields, so a loaded function has to be bound anew.
    m_bound = nullptr;
    m_helper = nullptr;
  }
  archive(u"Name", m_name);
  archive(u"Description", m_description);
  // The type asked for is stored, not the one that Bind settled on. A function that was left to
  // choose can then choose again for other inputs.
  rstPixelType type = m_askedType;
  archive(u"PixelType", type);
  if (archive.reads) put_PixelType(type);
  if (type != rstUnknown && !IsKnown(type)) archive.Note(E_FAIL);
}

HRESULT BasicFunction::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  if (!IsStorable(stream)) return E_FAIL;
  RETURN_IF_FAILED(WriteFields(stream));
  // The version follows the fields, and Load must read in the same order.
  return Write(stream, classVersion);
}

HRESULT BasicFunction::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::int16_t version = 0;
  RETURN_IF_FAILED(ReadFields(stream));
  RETURN_IF_FAILED(tovi::Read(stream, version));
  // Older versions are accepted and newer ones refused: with classVersion 1, a stored 2 fails. The
  // fields have been read by then, so a refused object is already changed.
  return version > classVersion ? E_FAIL : S_OK;
}

}  // namespace tovi
