// The rasters that a Python class requests: opened, prepared according to its configuration, and described to it.
#pragma once

#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Typed access to the dict that a class returns as its configuration.
class PythonConfiguration {
 public:
  PythonConfiguration() = default;
  explicit PythonConfiguration(ComPtr<IPropertySet> values) : m_values(std::move(values)) {}

  template <class T>
  T Get(const char16_t* name, T fallback) const {
    if (const Variant value = Value(name); !IsEmpty(value)) To(value, fallback);  // To converts empty values to 0
    return fallback;
  }
  Variant Value(const char16_t* name) const { return PropertyOf(m_values, name); }
  bool Has(const char16_t* name) const { return !IsEmpty(Value(name)); }
  IPropertySet* Set() const { return m_values; }
  ComPtr<IPropertySet> Copy() const;  // Python may modify the copy

 private:
  ComPtr<IPropertySet> m_values;
};

// One raster parameter.
struct PythonInput {
  String name;
  std::vector<Input> rasters;
  bool isList = false;  // if false, there is at most one raster
  Variant dataPaths;    // one path or a list, for a class that opens its inputs itself

  bool HasPixels() const { return !rasters.empty(); }
};

class PythonInputs {
 public:
  // Opens the parameters that are rasters or lists of rasters. `records` are the descriptions that the class returns,
  // one for each parameter. An error names the parameter.
  HRESULT Open(Binding& binding, IArray* records, const PythonConfiguration& configuration);

  const std::vector<PythonInput>& All() const { return m_inputs; }
  std::size_t Count() const;  // the number of opened rasters
  Input* First();             // determines the output's description; null if no raster was opened

  // Parallel lists that update_raster_info receives in addition to the arguments. `blocks` has the pixels of parameters
  // with PreloadPixels, and null for the others.
  struct Descriptions {
    ComPtr<IStringArray> names;
    ComPtr<IArray> infos, keyMetadata, blocks;
  };
  HRESULT Describe(const PythonConfiguration& configuration, Descriptions& out) const;

 private:
  struct ParameterRequest;
  HRESULT OpenOne(Binding& binding, const ParameterRequest& request, const Variant& value);
  HRESULT OpenList(Binding& binding, const ParameterRequest& request, const Variant& value);
  HRESULT Prepare(Binding& binding, const ParameterRequest& request, const String& label, Input& input) const;
  HRESULT Compose(Binding& binding);

  std::vector<PythonInput> m_inputs;
  std::vector<String> m_parametersReadInBind;  // those with PreloadPixels
};

}  // namespace tovi
