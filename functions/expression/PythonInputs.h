// The rasters that a Python class asks for: opened, prepared as its configuration says, and described to it.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Typed values of the dict that a class gives as its configuration.
class PythonConfiguration {
 public:
  PythonConfiguration() = default;
  explicit PythonConfiguration(ComPtr<IPropertySet> values) : m_values(std::move(values)) {}

  template <class T>
  T Get(const char16_t* name, T fallback) const {
    if (const Variant value = Value(name); !IsEmpty(value)) To(value, fallback);  // an empty one is 0, too
    return fallback;
  }
  Variant Value(const char16_t* name) const { return PropertyOf(m_values, name); }
  bool Has(const char16_t* name) const { return !IsEmpty(Value(name)); }
  IPropertySet* Set() const { return m_values; }
  ComPtr<IPropertySet> Copy() const;  // Python may write into what it gets

 private:
  ComPtr<IPropertySet> m_values;
};

// One raster parameter.
struct PythonInput {
  String name;
  std::vector<Input> rasters;
  bool isList = false;  // else there is one raster at most
  Variant reference;    // where the data lie, for a class that opens its inputs itself

  bool HasPixels() const { return !rasters.empty(); }
};

class PythonInputs {
 public:
  // The parameters of the records that are rasters or lists of them. A failure names the parameter.
  HRESULT Open(Binding& binding, IArray* records, const PythonConfiguration& configuration);

  const std::vector<PythonInput>& All() const { return m_inputs; }
  std::size_t Count() const;  // of opened rasters
  Input* First();             // by which the output is described; null when no raster was opened

  // What update_raster_info gets besides the arguments: parallel lists.
  struct Descriptions {
    ComPtr<IStringArray> names;
    ComPtr<IArray> infos, keyMetadata, blocks;
  };
  HRESULT Describe(const PythonConfiguration& configuration, Descriptions& out) const;

 private:
  struct Request;
  HRESULT OpenOne(Binding& binding, const Request& request, const Variant& value);
  HRESULT OpenList(Binding& binding, const Request& request, const Variant& value);
  HRESULT Prepare(Binding& binding, const Request& request, const String& label, Input& input) const;
  HRESULT Compose(Binding& binding);

  std::vector<PythonInput> m_inputs;
  std::vector<String> m_preloaded;  // the parameters whose pixels the class wants to see when it is bound
};

}  // namespace tovi
