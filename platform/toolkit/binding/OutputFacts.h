// What a function declares about its output during Bind: key properties, units, and names and colours of bands.
#pragma once

#include "platform/toolkit/binding/KeyProperties.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

struct JoinedFacts;
class SharedClasses;

class OutputFacts {
 public:
  ComPtr<IRasterInfo3> info;  // null before Describe; then functions may modify what `Output` has no member for
  ComPtr<IRasterInfo3> infoAfterFailure;  // what a host may still show if the Bind fails; or null
  std::int32_t BandCount() const;         // of the output
  std::span<CubeVariable> Variables() const;

  // Call these before or after Describe. The output has the key properties defined here, then those of the described
  // input.

  void DefineKeyProperty(TextView name, Variant value) {
    m_keyProperties.defined[wholeRaster].Put(name, std::move(value));
  }
  // Drops the input's property, because it is not valid for the output. A property that the function defines is kept.
  void ForgetKeyProperty(TextView name);
  // Sets a fact about a band, or about all bands (`wholeRaster`), in place of the source's:
  // State(0, &BandFacts::unit, u"m").
  template <class Facts, class T>
  void State(std::int32_t band, T Facts::*fact, const std::type_identity_t<T>& value) {
    m_keyProperties.factSetters[band].push_back([=](BandFacts& facts) { facts.*fact = value; });
  }
  // Replaces everything that the input declares about the band's values.
  void StateMeaning(std::int32_t band, const ValueFacts& meaning) {
    m_keyProperties.factSetters[band].push_back([=](BandFacts& facts) { static_cast<ValueFacts&>(facts) = meaning; });
  }
  void DefineBandProperty(std::int32_t band, TextView name, Variant value);  // for names known at run time only
  void NameBands(const std::vector<String>& names);
  // For an output that is the input's image with other brightness: each band stays red, opacity or whatever it is.
  void KeepColours(const Input& input);
  void DeclareRedGreenBlue();  // the first bands are red, green and blue
  // Declares the range from black to white for all bands. Ranges within 0 to 255 are displayed like bytes, without a
  // stretch, unless they end at 1 or below. All others are stretched.
  void DeclareBlackToWhite(PixelRange range);
  // Copies the input's processing history and adds a step. A step that is repeated replaces its entry.
  void DefineProcessingHistory(const Input& input, const char16_t* step, IPropertySet* settings);
  // Drops what the input declares about its values, like scale, unit and calibration, because the output's have another
  // meaning. Describe calls this for most ResultValues.
  void DropValueFacts();
  // Passes on the properties of this input instead of the described one. If it has no raster, none are passed on.
  void PassKeyProperties(const Input& input) { m_keyProperties.otherSource = input.raster; }
  // Gives the output's next bands the properties of these bands of the input (-1: none), or of all its bands. A
  // function that reorders bands calls this once; a function that stacks inputs, once for each.
  void PassBandProperties(const Input& input, std::span<const std::int32_t> bands = {});

  // Call these after Describe.

  // For an output with the slices of a source, but the values of a raster that functions have made of these slices: the
  // variables get the attributes of that raster.
  void CopyVariableAttributes(const Input& made);
  // Drops the colours and names of the input's classes, because the output has other values.
  void ForgetClasses();
  // For an output with pixels of each of these inputs. It keeps the facts that all inputs have in common, and has codes
  // if one of them does. Returns false if the inputs differ.
  bool KeepCommonFacts(const InputList<const Input>& inputs);
  // For rasters that are no inputs: keep common facts about bands, and common names and colours of classes.
  void SetJoinedFacts(const JoinedFacts& joined);
  void SetClasses(const SharedClasses& classes);

 protected:
  explicit OutputFacts(KeyProperties ofClass) : m_keyProperties(std::move(ofClass)) {}

  void CopyAttributesOf(const Input& input, std::span<CubeVariable> variables);
  void RemoveVariableAttributes(std::span<const AttributeGroup> attributes);
  void ForgetSpectrum();  // the bands no longer show the input's part of the spectrum
  // Returns the described input, and all other rasters whose pixels the output has.
  std::vector<ComPtr<Raster>> SourcesOfPixels() const;

  KeyProperties m_keyProperties;
  std::vector<ComPtr<Raster>> m_otherSourcesOfPixels;  // besides the described input
  std::vector<String> m_lostClassWarnings;             // about names and colours that the inputs do not share
  bool m_hasForgottenClasses = false;
  std::span<const AttributeGroup> m_untrueVariableAttributes;  // which RemoveVariableAttributes has removed
};

}  // namespace tovi
