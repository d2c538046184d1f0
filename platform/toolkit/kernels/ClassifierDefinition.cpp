/*
 * Turns the JSON document of a trained classifier into a ClassifierDefinition, and refuses it at
 * the first part that is missing or does not fit the others. ReadClassifierDefinition looks for
 * the entry and notes its kind, and ReadEntry then chooses the readers for that kind. Their order
 * matters: the band count comes before the classes, and both come before the statistics, scaling
 * and support vectors, because the expected lengths of those lists are computed from them. On
 * failure, the output keeps whatever was read until then.
 */
#include "platform/toolkit/kernels/ClassifierDefinition.h"

#include <random>

namespace tovi {

using Kind = ClassifierKind;

// ClassifierKind::None has no name here, so no document can select it. The order of these pairs is
// free, as each states its kind.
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
// Unlike in `kinds`, the order matters here and in svmKernels: ReadChoice casts the position of a
// name to the enumeration, so "rbf" becomes the value 2.
constexpr TextView svmTypes[] = {u"c_svc", u"nu_svc", u"one_class", u"epsilon_svr", u"nu_svr"};
constexpr TextView svmKernels[] = {u"linear", u"polynomial", u"rbf", u"sigmoid", u"precomputed"};

// Reads a list that may be missing, but otherwise must have this length.
template <class T>
static HRESULT ReadOptionalNumbers(const DocumentPart& part, const char16_t* name, std::int64_t count,
                                   std::vector<T>& out) {
  // The first call only finds out whether the list is there. The second reads it again with the
  // required length, so that a list of another length is an error and not taken for a missing one.
  return TryGetNumbers(part.Json(), name, out) ? part.GetNumbers(name, count, out) : S_OK;
}

// Stores the position of the member's text in `names` as the value of T, so both must have the
// same order. An unknown text is refused and leaves `out` unchanged.
template <class T>
static HRESULT ReadChoice(const DocumentPart& part, const char16_t* member, std::span<const TextView> names, T& out) {
  String name;
  RETURN_IF_FAILED(part.Get(member, name));
  const auto found = std::ranges::find(names, TextView(name));
  if (found == names.end()) return part.Refuse(member, u"is unknown: " + name);
  out = static_cast<T>(found - names.begin());
  return S_OK;
}

// Classes without a complete colour get a random one, which is the same in every Bind.
static HRESULT ReadClasses(const DocumentPart& entry, ClassifierDefinition& out) {
  std::vector<DocumentPart> list;
  RETURN_IF_FAILED(entry.GetParts(u"Classes", list));
  if (list.empty()) return entry.Refuse(u"Classes", u"is empty", E_FAIL);
  // Starts from the default seed in each call. Each class without a complete colour takes three
  // numbers, so completing the colour of one class changes the random colours of those after it.
  std::mt19937 random;
  for (const DocumentPart& part : list) {
    ClassDefinition& definedClass = out.classes.emplace_back();
    RETURN_IF_FAILED(part.Get(u"ClassValue", definedClass.classValue));
    // A class without a name is called by its value, such as "7".
    if (!TryGet(part.Json(), u"ClassName", definedClass.name))
      definedClass.name = To<String>(Variant(definedClass.classValue));
    definedClass.bandCount = out.bandCount;
    // A share that is not read stays -1, and one negative share replaces all three: red 200 and
    // green 10 without blue give a wholly random colour.
    std::array<std::int32_t, 3> colour{-1, -1, -1};
    TryGet(part.Json(), u"Red", colour[0]);
    TryGet(part.Json(), u"Green", colour[1]);
    TryGet(part.Json(), u"Blue", colour[2]);
    if (std::ranges::min(colour) < 0)
      for (std::int32_t& share : colour) share = static_cast<std::int32_t>(random() % 256);
    std::ranges::transform(colour, definedClass.colour.begin(),
                           [](auto share) { return static_cast<std::int16_t>(share); });
  }
  return S_OK;
}

static HRESULT ReadScaling(const DocumentPart& entry, ClassifierDefinition& out) {
  RETURN_IF_FAILED(entry.GetNumbers(u"Mins", out.bandCount, out.mins));
  return entry.GetNumbers(u"Maxs", out.bandCount, out.maxs);
}

// Only the upper triangle of each matrix is stored, in row-major order.
static HRESULT ReadStatistics(const DocumentPart& entry, ClassifierDefinition& out) {
  std::vector<DocumentPart> parts;
  // Statistics belong to classes by position, so ReadClasses must have run, and the list must have
  // one element for each class.
  RETURN_IF_FAILED(entry.GetParts(u"MLC_Stats", std::ssize(out.classes), parts));
  // In 64 bits, since the square of the band count can exceed 32 bits.
  const std::int64_t bands = out.bandCount;
  std::vector<double> triangle;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    ClassDefinition& definedClass = out.classes[i];
    RETURN_IF_FAILED(parts[i].Get(u"LnDet", definedClass.lnDet));
    RETURN_IF_FAILED(parts[i].GetNumbers(u"Means", bands, definedClass.means));
    RETURN_IF_FAILED(parts[i].GetNumbers(u"InvCovarMat", bands * (bands + 1) / 2, triangle));
    definedClass.inverseCovariance.resize(static_cast<std::size_t>(bands * bands));
    // Each number goes to its place and to the mirrored one. With 3 bands, the six numbers belong
    // to (0,0), (0,1), (0,2), (1,1), (1,2) and (2,2), and the second one is written to the places
    // 1 and 3.
    auto next = triangle.begin();
    for (std::int64_t row = 0; row < bands; ++row)
      for (std::int64_t column = row; column < bands; ++column, ++next)
        for (const std::int64_t place : {row * bands + column, column * bands + row})
          definedClass.inverseCovariance[static_cast<std::size_t>(place)] = *next;
  }
  return S_OK;
}

// Appends the vectors one after another to flat lists: the coefficients of vector v start at v ·
// (classCount - 1), its values at v · features. Relies on the caller having checked both counts.
static HRESULT ReadVectors(const DocumentPart& entry, SvmModel& out) {
  std::vector<DocumentPart> parts;
  if (Failed(entry.GetParts(u"SV", out.vectorCount, parts))) return E_FAIL;
  std::vector<double> numbers;
  for (const DocumentPart& part : parts) {
    RETURN_IF_FAILED(part.GetNumbers(u"sv_coeff", out.classCount - 1, numbers));
    out.coefficients.insert(out.coefficients.end(), numbers.begin(), numbers.end());
    // This kernel has a name in svmKernels and so passes ReadChoice, but is refused here before
    // `vector` is read.
    if (out.kernel == SvmModel::Kernel::precomputed)
      return entry.Refuse(u"kernel_type", u"is not offered: precomputed", E_NOTIMPL);
    RETURN_IF_FAILED(part.GetNumbers(u"vector", out.features, numbers));
    out.vectors.insert(out.vectors.end(), numbers.begin(), numbers.end());
  }
  return S_OK;
}

static HRESULT ReadSupportVectorModel(const DocumentPart& entry, std::int32_t features, SvmModel& out) {
  using Kernel = SvmModel::Kernel;
  out.features = features;
  RETURN_IF_FAILED(ReadChoice(entry, u"svm_type", svmTypes, out.type));
  RETURN_IF_FAILED(ReadChoice(entry, u"kernel_type", svmKernels, out.kernel));
  const bool isPolynomial = out.kernel == Kernel::polynomial, isSigmoid = out.kernel == Kernel::sigmoid;
  // Only parameters that the kernel uses are read. `gamma` is required where it is used, while
  // `degree` and `coef0` may be missing.
  if (isPolynomial) TryGet(entry.Json(), u"degree", out.degree);
  if (isPolynomial || isSigmoid || out.kernel == Kernel::rbf) RETURN_IF_FAILED(entry.Get(u"gamma", out.gamma));
  if (isPolynomial || isSigmoid) TryGet(entry.Json(), u"coef0", out.coef0);
  RETURN_IF_FAILED(entry.Get(u"nr_class", out.classCount));
  RETURN_IF_FAILED(entry.Get(u"total_sv", out.vectorCount));
  // Must precede the reading of the lists, whose lengths follow from these counts: a single class
  // would have no pairs and no coefficients.
  if (out.classCount < 2) return entry.Refuse(u"nr_class", u"is below 2", E_FAIL);
  if (out.vectorCount < 0) return entry.Refuse(u"total_sv", u"is below 0", E_FAIL);

  // There is one decision for each pair of classes: 4 classes have 6 pairs, and thus 6 values of
  // `rho`.
  const std::int64_t classes = out.classCount, pairs = classes * (classes - 1) / 2;
  RETURN_IF_FAILED(entry.GetNumbers(u"rho", pairs, out.rho));
  RETURN_IF_FAILED(ReadOptionalNumbers(entry, u"label", classes, out.labels));
  RETURN_IF_FAILED(ReadOptionalNumbers(entry, u"probA", pairs, out.probA));
  RETURN_IF_FAILED(ReadOptionalNumbers(entry, u"probB", pairs, out.probB));
  RETURN_IF_FAILED(ReadOptionalNumbers(entry, u"nr_sv", classes, out.vectorsOfClass));
  std::int64_t vectors = 0;
  for (const std::int32_t ofClass : out.vectorsOfClass) {
    // Without this check, counts such as 5 and -2 would pass as a total of 3.
    if (ofClass < 0) return entry.Refuse(u"nr_sv", u"has a number below 0", E_FAIL);
    vectors += ofClass;
  }
  if (!out.vectorsOfClass.empty() && vectors != out.vectorCount)
    return entry.Refuse(u"nr_sv", u"does not add up to total_sv", E_FAIL);
  return ReadVectors(entry, out);
}

// For kNN, the members have their own names and the number of samples is given. For the other
// kinds it is derived from the width, and `k` stays 0.
static HRESULT ReadSampleLayout(const DocumentPart& entry, ClassifierDefinition& out) {
  SampleBlockLayout& layout = out.samples;
  if (out.kind == Kind::kNN) {
    RETURN_IF_FAILED(entry.Get(u"kNN_Param", layout.k));
    RETURN_IF_FAILED(entry.Get(u"kNN_NumSamples", layout.sampleCount));
    RETURN_IF_FAILED(entry.Get(u"kNN_BlockWidth", layout.width));
    RETURN_IF_FAILED(entry.Get(u"kNN_BlockHeight", layout.height));
    return entry.Get(u"kNN_BlockDepth", layout.depth);
  }
  RETURN_IF_FAILED(entry.Get(u"BlockWidth", layout.width));
  RETURN_IF_FAILED(entry.Get(u"BlockHeight", layout.height));
  layout.sampleCount = layout.width;  // those in the first row
  return entry.Get(u"BlockDepth", layout.depth);
}

static HRESULT ReadEntry(const DocumentPart& entry, ClassifierDefinition& out) {
  RETURN_IF_FAILED(entry.Get(u"RasterIsSegmented", out.rasterIsSegmented));
  if (out.rasterIsSegmented) {
    // Replaces the message by one that names the member, but keeps the error code.
    if (const HRESULT result = out.usedAttributes.ReadFromJson(entry.Json()); Failed(result))
      return entry.Refuse(u"SegmentAttributes", u"is missing or names no attributes", result);
    out.bandCount = out.usedAttributes.NumActiveCols();
  } else {
    RETURN_IF_FAILED(entry.Get(u"NumberBands", out.bandCount));
    RETURN_IF_FAILED(ReadLearntPacking(entry, out.bandCount, out.packing));
  }
  RETURN_IF_FAILED(ReadClasses(entry, out));
  // Kinds that return here have all their parameters in lists. Those that break also need the
  // model's bytes, which are read last.
  switch (out.kind) {
    case Kind::MaximumLikelihood: return ReadStatistics(entry, out);
    case Kind::IsoCluster: RETURN_IF_FAILED(ReadScaling(entry, out)); return ReadStatistics(entry, out);
    case Kind::SupportVector:
      RETURN_IF_FAILED(ReadScaling(entry, out));
      return ReadSupportVectorModel(entry, out.bandCount, out.supportVectors);
    case Kind::RandomTrees: break;
    case Kind::CNTK:
      if (!TryGet(entry.Json(), u"MiniBatchSize", out.miniBatchSize)) out.miniBatchSize = 16;
      break;
    // kNN and the spectral kinds.
    default:
      RETURN_IF_FAILED(ReadSampleLayout(entry, out));
      if (IsSpectral(out.kind)) TryGetNumbers(entry.Json(), u"Thresholds", out.thresholds);
      break;
  }
  return ReadByteArrayAsStrings(entry, out.modelBytes);
}

HRESULT ReadClassifierDefinition(IJSONObject* definition, ClassifierDefinition& out, String& fault) {
  // Clears everything, even if the definition is null. This includes `source`, which is not filled
  // here, so a caller has to set it afterwards.
  out = {};
  if (!definition) return E_INVALIDARG;
  std::optional<DocumentPart> entry;
  RETURN_IF_FAILED(FindModelEntry(
      {definition, fault},
      [&](TextView name) {
        // Accepting a name also stores its kind, on which ReadEntry depends.
        const auto known = std::ranges::find(kinds, name, &std::pair<TextView, Kind>::first);
        if (known == std::end(kinds)) return false;
        out.kind = known->second;
        return true;
      },
      entry));
  return ReadEntry(*entry, out);
}

HRESULT ReadClassDefinitions(IJSONObject* definition, std::int32_t& bandCount, std::vector<String>& names,
                             std::vector<double>& means, String& fault) {
  // Reads into a local definition, so that the caller's lists are unchanged on failure.
  ClassifierDefinition read;
  RETURN_IF_FAILED(ReadClassifierDefinition(definition, read, fault));
  if (read.kind != Kind::MaximumLikelihood || read.rasterIsSegmented) {
    fault = u"Only a maximum likelihood classifier of pixels has spectra.";
    return E_INVALIDARG;
  }
  bandCount = read.bandCount;
  names.clear();
  means.clear();
  for (const ClassDefinition& definedClass : read.classes) {
    names.push_back(definedClass.name);
    // The means of class c start at c · bandCount, as ReadStatistics requires one mean for each
    // band.
    means.insert(means.end(), definedClass.means.begin(), definedClass.means.end());
  }
  return S_OK;
}

}  // namespace tovi
