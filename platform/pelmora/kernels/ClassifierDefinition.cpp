/*
 * Turns the JSON description of a trained classifier into a ClassifierDefinition.
 * ReadClassifierDefinition finds the entry, then ReadEntry reads what the kinds share and branches
 * to the reader for what that kind has learnt. They all fill one shared output, and the order
 * matters: the band count comes first and the classes next, because later readers check list
 * lengths against them. A failure midway leaves the output partly filled, so it counts only when
 * the result is a success.
 */
#include "platform/pelmora/kernels/ClassifierDefinition.h"

#include <random>

#include "platform/pelmora/kernels/ModelBytes.h"

namespace tovi {
namespace {

using Kind = ClassifierKind;

// None has no name here, so a document cannot ask for it.
constexpr std::pair<TextView, Kind> kinds[] = {
    {u"MaximumLikelihood", Kind::MaximumLikelihood},
    {u"SupportVector", Kind::SupportVector},
    {u"IsoCluster", Kind::IsoCluster},
    {u"RandomTrees", Kind::RandomTrees},
    {u"CNTK", Kind::CNTK},
    {u"kNN", Kind::kNN},
    {u"SAM", Kind::SAM},
    {u"SID", Kind::SID},
    {u"SIDSAM", Kind::SIDSAM},
    {u"NS3", Kind::NS3},
    {u"CEM", Kind::CEM},
    {u"ACE", Kind::ACE},
    {u"MF", Kind::MF},
};
// ReadChoice turns a name's place in these two lists into the enum value, so their order must stay
// that of SvmModel's enumerators.
constexpr TextView svmTypes[] = {u"c_svc", u"nu_svc", u"one_class", u"epsilon_svr", u"nu_svr"};
constexpr TextView svmKernels[] = {u"linear", u"polynomial", u"rbf", u"sigmoid", u"precomputed"};

template <class T>
HRESULT ReadArray(IJSONObject* object, const char16_t* name, std::vector<T>& out) {
  if (!object) return E_POINTER;
  ComPtr<IJSONArray> array;
  if (!TryGet(object, name, array)) return E_FAIL;
  // Callers reuse one vector for many reads, so old numbers have to go. This happens only once the
  // array is found: a missing one leaves `out` as it was.
  out.clear();
  for (const Variant& element : ElementsOf(array))
    if (!JSONTo(element, out.emplace_back())) return E_FAIL;
  return S_OK;
}

// A list that must have so many numbers.
template <class T>
HRESULT ReadArray(IJSONObject* object, const char16_t* name, std::int64_t count, std::vector<T>& out) {
  RETURN_IF_FAILED(ReadArray(object, name, out));
  return std::ssize(out) == count ? S_OK : E_FAIL;
}

// The same for one that may be missing.
template <class T>
HRESULT ReadOptionalArray(IJSONObject* object, const char16_t* name, std::int64_t count, std::vector<T>& out) {
  // Clearing drops what was read before a bad element, so on success the caller sees either
  // `count` numbers or none. A list that is present but empty has length 0 and fails unless
  // `count` is 0.
  if (Failed(ReadArray(object, name, out))) out.clear();
  else if (std::ssize(out) != count) return E_FAIL;
  return S_OK;
}

template <class T>
HRESULT ReadChoice(IJSONObject* object, const char16_t* member, std::span<const TextView> names, T& out) {
  String name;
  if (!TryGet(object, member, name)) return E_INVALIDARG;
  const auto found = std::ranges::find(names, TextView(name));
  if (found == names.end()) return E_INVALIDARG;
  // The position is the value: "rbf" stands at index 2 of svmKernels and becomes the enumerator
  // with value 2.
  out = static_cast<T>(found - names.begin());
  return S_OK;
}

// Classes without a whole colour get one by chance, the same in every Bind.
HRESULT ReadClasses(IJSONObject* entry, ClassifierDefinition& out) {
  ComPtr<IJSONArray> list;
  if (!TryGet(entry, u"Classes", list)) return E_INVALIDARG;
  // The default seed is fixed by the standard, which makes the colours repeatable. Numbers are
  // drawn only for classes that need them, so a class's colour depends on how many such classes
  // precede it.
  std::mt19937 random;
  for (const Variant& element : ElementsOf(list)) {
    const auto object = ObjectOf<IJSONObject>(element);
    ClassDefinition& one = out.classes.emplace_back();
    if (!object || !TryGet(object, u"ClassValue", one.classValue)) return E_INVALIDARG;
    if (!TryGet(object, u"ClassName", one.name)) one.name = To<String>(Variant(one.classValue));
    one.bandCount = out.bandCount;
    std::array<std::int32_t, 3> colour{-1, -1, -1};
    TryGet(object, u"Red", colour[0]);
    TryGet(object, u"Green", colour[1]);
    TryGet(object, u"Blue", colour[2]);
    // The -1 of a missing part brings the minimum below zero, and then all three are drawn anew.
    // Red 200 and green 10 without a blue are therefore both replaced.
    if (std::ranges::min(colour) < 0)
      for (std::int32_t& part : colour) part = static_cast<std::int32_t>(random() % 256);
    std::ranges::transform(colour, one.colour.begin(), [](auto part) { return static_cast<std::int16_t>(part); });
  }
  return out.classes.empty() ? E_FAIL : S_OK;
}

HRESULT ReadScaling(IJSONObject* entry, ClassifierDefinition& out) {
  RETURN_IF_FAILED(ReadArray(entry, u"Mins", out.bandCount, out.mins));
  return ReadArray(entry, u"Maxs", out.bandCount, out.maxs);
}

// Only the upper triangle of each matrix is stored, row by row.
HRESULT ReadStatistics(IJSONObject* entry, ClassifierDefinition& out) {
  ComPtr<IJSONArray> list;
  if (!TryGet(entry, u"MLC_Stats", list)) return E_INVALIDARG;
  const std::vector<Variant> elements = ElementsOf(list);
  // Statistics belong to classes by position, not by class value, so ReadClasses must have run and
  // the two lists must be equally long.
  if (elements.size() != out.classes.size()) return E_FAIL;
  const std::int64_t bands = out.bandCount;
  std::vector<double> triangle;
  for (std::size_t i = 0; i < elements.size(); ++i) {
    const auto object = ObjectOf<IJSONObject>(elements[i]);
    ClassDefinition& one = out.classes[i];
    if (!object || !TryGet(object, u"LnDet", one.lnDet)) return E_INVALIDARG;
    RETURN_IF_FAILED(ReadArray(object, u"Means", bands, one.means));
    // With 3 bands the triangle has 3 · 4 / 2 = 6 numbers.
    RETURN_IF_FAILED(ReadArray(object, u"InvCovarMat", bands * (bands + 1) / 2, triangle));
    one.inverseCovariance.resize(static_cast<std::size_t>(bands * bands));
    // Each stored number goes to its place and to the mirrored one. With 3 bands the third number
    // is row 0, column 2, and lands at places 2 and 6. On the diagonal both places are the same.
    // The length check above keeps `next` within the triangle.
    auto next = triangle.begin();
    for (std::int64_t row = 0; row < bands; ++row)
      for (std::int64_t column = row; column < bands; ++column, ++next)
        for (const std::int64_t place : {row * bands + column, column * bands + row})
          one.inverseCovariance[static_cast<std::size_t>(place)] = *next;
  }
  return S_OK;
}

HRESULT ReadVectors(IJSONObject* entry, SvmModel& out) {
  ComPtr<IJSONArray> list;
  if (!TryGet(entry, u"SV", list)) return E_FAIL;
  const std::vector<Variant> elements = ElementsOf(list);
  if (std::ssize(elements) != out.vectorCount) return E_FAIL;
  std::vector<double> numbers;
  for (const Variant& element : elements) {
    const auto object = ObjectOf<IJSONObject>(element);
    if (!object) return E_INVALIDARG;
    RETURN_IF_FAILED(ReadArray(object, u"sv_coeff", out.classCount - 1, numbers));
    // Appended without gaps, so the coefficients of vector i start at i · (classCount - 1).
    out.coefficients.insert(out.coefficients.end(), numbers.begin(), numbers.end());
    // With a precomputed kernel, reading ends at the first vector, once its coefficients have been
    // read.
    if (out.kernel == SvmModel::Kernel::precomputed) return E_NOTIMPL;
    RETURN_IF_FAILED(ReadArray(object, u"vector", out.features, numbers));
    out.vectors.insert(out.vectors.end(), numbers.begin(), numbers.end());
  }
  return S_OK;
}

HRESULT ReadSupportVectorModel(IJSONObject* entry, std::int32_t features, SvmModel& out) {
  using Kernel = SvmModel::Kernel;
  out.features = features;
  RETURN_IF_FAILED(ReadChoice(entry, u"svm_type", svmTypes, out.type));
  RETURN_IF_FAILED(ReadChoice(entry, u"kernel_type", svmKernels, out.kernel));
  const bool isPolynomial = out.kernel == Kernel::polynomial, isSigmoid = out.kernel == Kernel::sigmoid;
  if (isPolynomial) TryGet(entry, u"degree", out.degree);
  // These three kernels cannot do without gamma, while a missing degree or coef0 is accepted.
  if ((isPolynomial || isSigmoid || out.kernel == Kernel::rbf) && !TryGet(entry, u"gamma", out.gamma))
    return E_INVALIDARG;
  if (isPolynomial || isSigmoid) TryGet(entry, u"coef0", out.coef0);
  if (!TryGet(entry, u"nr_class", out.classCount) || !TryGet(entry, u"total_sv", out.vectorCount)) return E_INVALIDARG;
  // One class would make no pair, and ReadVectors expects classCount - 1 coefficients for each
  // vector.
  if (out.classCount < 2 || out.vectorCount < 0) return E_FAIL;

  // Held in 64 bits before multiplying, so that a large class count does not overflow. Four
  // classes make 4 · 3 / 2 = 6 pairs, hence six numbers in rho but four labels.
  const std::int64_t classes = out.classCount, pairs = classes * (classes - 1) / 2;
  RETURN_IF_FAILED(ReadArray(entry, u"rho", pairs, out.rho));
  RETURN_IF_FAILED(ReadOptionalArray(entry, u"label", classes, out.labels));
  RETURN_IF_FAILED(ReadOptionalArray(entry, u"probA", pairs, out.probA));
  RETURN_IF_FAILED(ReadOptionalArray(entry, u"probB", pairs, out.probB));
  RETURN_IF_FAILED(ReadOptionalArray(entry, u"nr_sv", classes, out.vectorsOfClass));
  std::int64_t vectors = 0;
  for (const std::int32_t ofClass : out.vectorsOfClass) {
    if (ofClass < 0) return E_FAIL;
    vectors += ofClass;
  }
  // Counts of 3 and 5 need a total_sv of 8. Without nr_sv there is nothing to compare.
  if (!out.vectorsOfClass.empty() && vectors != out.vectorCount) return E_FAIL;
  return ReadVectors(entry, out);
}

HRESULT ReadSampleLayout(IJSONObject* entry, ClassifierDefinition& out) {
  SampleBlockLayout& layout = out.samples;
  const auto read = [&](std::initializer_list<std::pair<const char16_t*, std::int32_t*>> members) {
    return std::ranges::all_of(members, [&](const auto& one) { return TryGet(entry, one.first, *one.second); });
  };
  // This kind has its own member names and states its sample count; the others share the names
  // below.
  if (out.kind == Kind::kNN)
    return read({{u"kNN_Param", &layout.k},
                 {u"kNN_NumSamples", &layout.sampleCount},
                 {u"kNN_BlockWidth", &layout.width},
                 {u"kNN_BlockHeight", &layout.height},
                 {u"kNN_BlockDepth", &layout.depth}})
               ? S_OK
               : E_INVALIDARG;
  if (!read({{u"BlockWidth", &layout.width}, {u"BlockHeight", &layout.height}, {u"BlockDepth", &layout.depth}}))
    return E_INVALIDARG;
  // Here the block's width doubles as the number of samples, and k keeps the 0 of the reset.
  layout.sampleCount = layout.width;
  return S_OK;
}

HRESULT ReadEntry(IJSONObject* entry, ClassifierDefinition& out) {
  if (!TryGet(entry, u"RasterIsSegmented", out.rasterIsSegmented)) return E_INVALIDARG;
  if (out.rasterIsSegmented) {
    RETURN_IF_FAILED(out.usedAttributes.ReadFromJson(entry));
    // For segments the active attributes take the place of bands, and NumberBands is not read.
    out.bandCount = out.usedAttributes.NumActiveCols();
  } else if (!TryGet(entry, u"NumberBands", out.bandCount)) {
    return E_INVALIDARG;
  }
  RETURN_IF_FAILED(ReadClasses(entry, out));
  switch (out.kind) {
    // This kind and the next two return from the switch, as what they have learnt is in JSON
    // members; the rest go on to the model bytes at the end.
    case Kind::MaximumLikelihood: return ReadStatistics(entry, out);
    case Kind::IsoCluster: RETURN_IF_FAILED(ReadScaling(entry, out)); return ReadStatistics(entry, out);
    case Kind::SupportVector:
      RETURN_IF_FAILED(ReadScaling(entry, out));
      return ReadSupportVectorModel(entry, out.bandCount, out.supportVectors);
    case Kind::RandomTrees: break;
    case Kind::CNTK:
      if (!TryGet(entry, u"MiniBatchSize", out.miniBatchSize)) out.miniBatchSize = 16;
      break;
    // Reached by kNN and the spectral kinds. Thresholds are optional, and the clearing drops any
    // that were read before a bad one.
    default:
      RETURN_IF_FAILED(ReadSampleLayout(entry, out));
      if (IsSpectral(out.kind) && Failed(ReadArray(entry, u"Thresholds", out.thresholds))) out.thresholds.clear();
      break;
  }
  return ReadByteArrayAsStrings(entry, out.modelBytes);
}

}  // namespace

HRESULT ReadClassifierDefinition(IJSONObject* definition, ClassifierDefinition& out) {
  // The readers append to classes, coefficients and vectors, so leftovers from an earlier call
  // would mix with the new ones. Coming before the null check, it also empties the output for a
  // null definition.
  out = {};
  if (!definition) return E_INVALIDARG;
  std::int32_t version = 0;
  ComPtr<IJSONArray> entries;
  if (!TryGet(definition, u"FileVersion", version) || version < 3) return E_INVALIDARG;
  if (!TryGet(definition, u"Definitions", entries)) return E_INVALIDARG;
  for (const Variant& element : ElementsOf(entries)) {
    const auto entry = ObjectOf<IJSONObject>(element);
    String name;
    if (!entry || !TryGet(entry, u"Classifier", name)) return E_INVALIDARG;
    const auto known = std::ranges::find(kinds, TextView(name), &std::pair<TextView, Kind>::first);
    // An unknown kind is passed over, but an entry without a Classifier name has already ended the
    // search with an error.
    if (known == std::end(kinds)) continue;
    out.kind = known->second;
    return ReadEntry(entry, out);
  }
  return E_INVALIDARG;
}

HRESULT ReadClassDefinitions(IJSONObject* definition, std::int32_t& bandCount, std::vector<String>& names,
                             std::vector<double>& means) {
  ClassifierDefinition read;
  RETURN_IF_FAILED(ReadClassifierDefinition(definition, read));
  if (read.kind != Kind::MaximumLikelihood || read.rasterIsSegmented) return E_INVALIDARG;
  // Outputs are touched only from here on, so a failed read leaves the caller's values alone.
  bandCount = read.bandCount;
  names.clear();
  means.clear();
  for (const ClassDefinition& one : read.classes) {
    names.push_back(one.name);
    // ReadStatistics has checked that every class has bandCount means, so those of class i start
    // at i · bandCount.
    means.insert(means.end(), one.means.begin(), one.means.end());
  }
  return S_OK;
}

// The template is local to this file; this function and the next offer it to others for two
// element types.
HRESULT ReadJsonDoubleArray(IJSONObject* object, const char16_t* name, std::vector<double>& out) {
  return ReadArray(object, name, out);
}
HRESULT ReadJsonIntegerArray(IJSONObject* object, const char16_t* name, std::vector<std::int32_t>& out) {
  return ReadArray(object, name, out);
}

}  // namespace tovi
