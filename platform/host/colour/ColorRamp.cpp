/*
 * Generates lists of colours from three kinds of rules: a blend of two colours, several blends in
 * a row, and random colours. A shared template keeps the size and the finished colours, and gets
 * new ones from its subclass through the private Colours. A caller sets the size, calls CreateRamp
 * and then reads the colours by index; a changed size or rule takes effect only with the next
 * CreateRamp. SampleRamp performs these steps for callers that want a plain vector.
 */
#include "platform/host/colour/ColorRamp.h"

#include <mutex>
#include <random>

#include "platform/host/colour/RampJson.h"
#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {1};
constexpr PersistedClass aboutAlgorithmic{CLSID_AlgorithmicColorRamp, u"AlgorithmicColorRamp", versions};
constexpr PersistedClass aboutMultipart{CLSID_MultipartColorRamp, u"MultipartColorRamp", versions};
constexpr PersistedClass aboutRandom{CLSID_RandomColorRamp, u"RandomColorRamp", versions};

// The common implementation of ramps. The rule is persisted, but not the size and the colours.
template <class I>
class Ramp : public Persisted<I> {
 public:
  using Persisted<I>::Persisted;

  HRESULT get_Size(std::int32_t* out) override { return SetOut(m_size, out); }
  HRESULT put_Size(std::int32_t size) override { return SetMember(m_size, size); }
  HRESULT CreateRamp(VARIANT_BOOL* ok) override {
    constexpr std::int32_t mostColours = 1 << 16;
    return Guard([&] {
      // Clearing first means that a refused size leaves no colours from an earlier run. The
      // refusal shows in `ok`, so callers must look at it as well as at the result.
      m_colours.clear();
      if (m_size >= 1 && m_size <= mostColours) m_colours = Colours(m_size);
      return SetOut(ToVariantBool(!m_colours.empty()), ok);
    });
  }
  HRESULT get_Color(std::int32_t index, IColour** out) override {
    // Checked against the generated colours, not m_size, which may have changed since CreateRamp.
    if (index < 0 || index >= std::ssize(m_colours)) return E_INVALIDARG;
    return Guard([&] { return CopyToOut(MakeColour(m_colours[static_cast<std::size_t>(index)]), out); });
  }

 private:
  virtual std::vector<ColourEntry> Colours(std::int32_t count) const = 0;  // exactly `count` colours, or none

  std::int32_t m_size = usualRampSize;
  std::vector<ColourEntry> m_colours;
};

class AlgorithmicRamp final : public Ramp<IAlgorithmicColorRamp> {
 public:
  // The default argument also makes this the default constructor, which CreateObject needs.
  explicit AlgorithmicRamp(const RampPart& blend = {}) : Ramp(aboutAlgorithmic), m_blend(blend) {}

  HRESULT get_FromColor(IColour** out) override { return GetEnd(m_blend.from, out); }
  HRESULT put_FromColor(IColour* colour) override { return PutEnd(m_blend.from, colour); }
  HRESULT get_ToColor(IColour** out) override { return GetEnd(m_blend.to, out); }
  HRESULT put_ToColor(IColour* colour) override { return PutEnd(m_blend.to, colour); }
  HRESULT get_Algorithm(toviRampAlgorithm* out) override { return SetOut(m_blend.algorithm, out); }
  HRESULT put_Algorithm(toviRampAlgorithm algorithm) override { return SetMember(m_blend.algorithm, algorithm); }

  void Persist(Archive& archive) override {
    // JSON has its own functions and returns early. The other forms store the fields below, whose
    // order must stay the same for streams already written.
    if (archive.form == Archive::Json)
      return archive.Note(archive.reads ? ReadBlend(archive.json, m_blend) : WriteBlend(m_blend, *archive.json));
    PersistEnd(archive, u"FromColor", m_blend.from);
    PersistEnd(archive, u"ToColor", m_blend.to);
    archive(u"Algorithm", m_blend.algorithm);
  }

 private:
  static HRESULT GetEnd(ColourEntry end, IColour** out) {
    return Guard([&] { return CopyToOut(MakeColour(end), out); });
  }
  static HRESULT PutEnd(ColourEntry& end, IColour* colour) {
    if (!colour) return E_INVALIDARG;
    end = EntryOf(*colour);
    return S_OK;
  }
  static void PersistEnd(Archive& archive, const char16_t* name, ColourEntry& end) {
    // An end is kept as a plain entry but stored as a colour object, so it is wrapped before the
    // archive sees it and unwrapped after reading.
    ComPtr<IColour> colour = MakeColour(end);
    archive(name, colour, u"RgbColor");
    if (archive.reads) PutEnd(end, colour);
  }

  std::vector<ColourEntry> Colours(std::int32_t count) const override {
    std::vector<ColourEntry> colours;
    AppendBlend(m_blend, count, colours);
    return colours;
  }

  RampPart m_blend;
};

class MultipartRamp final : public Ramp<IMultipartColorRamp> {
 public:
  explicit MultipartRamp(std::vector<RampPart> parts = {}) : Ramp(aboutMultipart), m_parts(std::move(parts)) {}

  HRESULT Append(IAlgorithmicColorRamp* part) override {
    if (!part) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      ComPtr<IColour> from, to;
      toviRampAlgorithm algorithm = toviRGBAlgorithm;
      RETURN_IF_FAILED(part->get_FromColor(&from));
      RETURN_IF_FAILED(part->get_ToColor(&to));
      RETURN_IF_FAILED(part->get_Algorithm(&algorithm));
      if (!from || !to) return E_INVALIDARG;
      // The proportion is not given here and so takes its default of 1.
      m_parts.push_back({EntryOf(*from), EntryOf(*to), algorithm});
      return S_OK;
    });
  }
  HRESULT put_Proportion(std::int32_t index, double proportion) override {
    // Zero is allowed and gives the part no colours.
    if (index < 0 || index >= std::ssize(m_parts) || !std::isfinite(proportion) || proportion < 0) return E_INVALIDARG;
    m_parts[static_cast<std::size_t>(index)].proportion = proportion;
    return S_OK;
  }

  void Persist(Archive& archive) override {
    if (archive.form == Archive::Json)
      return archive.Note(archive.reads ? ReadParts(archive.json, m_parts) : WriteParts(m_parts, *archive.json));
    std::vector<ComPtr<IAlgorithmicColorRamp>> blends;
    ComPtr<IDoubleArray> proportions = MakeDoubleArray();
    // Old parts must go before reading, as Append adds to them. The loop below then has nothing to
    // do, so both lists start empty.
    if (archive.reads) m_parts.clear();
    for (const RampPart& part : m_parts) {
      blends.emplace_back(Make<AlgorithmicRamp>(part));
      proportions->Add(part.proportion);
    }
    archive.List(u"ColorRamps", aboutAlgorithmic.name, blends);
    archive(u"Proportions", proportions, u"ArrayOfDouble");
    if (!archive.reads) return;
    for (const auto& blend : blends) archive.Note(Append(blend));
    // Proportions belong to parts by position. Parts without one keep the 1 from Append, and
    // put_Proportion refuses a surplus one with E_INVALIDARG, which is passed to Note.
    std::int32_t index = 0;
    for (const double proportion : ElementsOf(proportions.Get())) archive.Note(put_Proportion(index++, proportion));
  }

 private:
  std::vector<ColourEntry> Colours(std::int32_t count) const override {
    double total = 0, sum = 0;
    for (const RampPart& part : m_parts) total += part.proportion;
    // No parts, or only parts of length zero, would mean a division by zero; the negated
    // comparison also catches NaN.
    if (!(total > 0) || !std::isfinite(count * total)) return {};
    std::vector<ColourEntry> colours;
    for (const RampPart& part : m_parts) {
      sum += part.proportion;
      // Rounds the running end, not each length: 256 colours in three equal parts end at 85, 171
      // and 256, so the parts get 85, 86 and 85.
      const auto end = static_cast<std::int32_t>(count * sum / total + 0.5);  // so all parts together have `count`
      AppendBlend(part, end - static_cast<std::int32_t>(colours.size()), colours);
    }
    return colours;
  }

  std::vector<RampPart> m_parts;
};

class RandomRamp final : public Ramp<IColorRamp> {
 public:
  RandomRamp() : Ramp(aboutRandom) {}
  // There are no settings to store; a loaded ramp just draws new colours.
  void Persist(Archive&) override {}

 private:
  std::vector<ColourEntry> Colours(std::int32_t count) const override {
    std::mt19937 random(std::random_device{}());
    std::uniform_real_distribution<double> anyHue(0, 6), upperHalf(0.5, 1);  // hues in sixths of the circle
    std::vector<ColourEntry> colours;
    for (std::int32_t i = 0; i < count; ++i) {
      const double hue = anyHue(random), saturation = upperHalf(random), value = 255 * upperHalf(random);
      // A primary colour has its highest value within one sixth of its own hue, and its lowest from two sixths on.
      const auto primaryAt = [&](double ownHue) {
        // The remainder measures the shorter way around the circle. For hue 1.5, value 200 and
        // saturation 0.5, red lacks 0.5, green 0 and blue 1, which gives 150, 200 and 100.
        const double lack = std::clamp(std::fabs(std::remainder(hue - ownHue, 6)) - 1, 0.0, 1.0);
        return static_cast<std::uint32_t>(value * (1 - saturation * lack) + 0.5);
      };
      colours.push_back(MakeEntry(primaryAt(0), primaryAt(2), primaryAt(4)));
    }
    return colours;
  }
};

const ClassRegistration algorithmicClass{aboutAlgorithmic.clsid, aboutAlgorithmic.name, CreateObject<AlgorithmicRamp>};
const ClassRegistration multipartClass{aboutMultipart.clsid, aboutMultipart.name, CreateObject<MultipartRamp>};
const ClassRegistration randomClass{aboutRandom.clsid, aboutRandom.name, CreateObject<RandomRamp>};

}  // namespace

ComPtr<IColorRamp> MakeAlgorithmicRamp(const RampPart& blend) { return Make<AlgorithmicRamp>(blend); }
ComPtr<IColorRamp> MakeMultipartRamp(std::vector<RampPart> parts) { return Make<MultipartRamp>(std::move(parts)); }
ComPtr<IColorRamp> MakeRandomRamp() { return Make<RandomRamp>(); }

// Leaves the ramp at the usual size, with the new colours in it. The result is all or nothing: a
// single colour that cannot be read makes it empty.
std::vector<ColourEntry> SampleRamp(IColorRamp& ramp) {
  static std::mutex mutex;  // copies of a template share their ramps, and several threads may bind them
  // Held through the whole sequence, since another thread's CreateRamp would replace the colours
  // while the loop reads them.
  const std::lock_guard lock(mutex);
  VARIANT_BOOL ok = VARIANT_FALSE;
  std::int32_t size = 0;
  ramp.put_Size(usualRampSize);
  if (Failed(ramp.CreateRamp(&ok)) || !ok || Failed(ramp.get_Size(&size))) return {};
  std::vector<ColourEntry> colours;
  for (std::int32_t i = 0; i < size; ++i) {
    ComPtr<IColour> colour;
    if (Failed(ramp.get_Color(i, &colour)) || !colour) return {};
    colours.push_back(EntryOf(*colour));
  }
  return colours;
}

}  // namespace tovi
