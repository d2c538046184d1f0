#include "platform/host/stored/MultidimensionalSources.h"

#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/host/stored/CubeFile.h"
#include "platform/host/tables/Fields.h"

namespace tovi {
namespace {

class VariableNames final : public Object<IVariableNames> {
 public:
  explicit VariableNames(const CubeInfo& cube) : m_names(ListOf(cube.variables, &CubeVariable::name)) {}
  HRESULT GetVariableNames(VARIANT* names, VARIANT* reserved) override {
    if (!names || !reserved) return E_POINTER;
    return Guard([&] {
      VariantClear(reserved);
      Variant list = MakeArray(VT_BSTR, m_names.size());
      const std::span<BSTR> texts = ArrayElements<BSTR>(list, VT_BSTR);
      for (std::size_t i = 0; i < m_names.size(); ++i) texts[i] = BString(m_names[i]).Detach();
      VariantClear(names);
      *names = list.Detach();
    });
  }

 private:
  std::vector<String> m_names;
};

// "3" for a point, "3|4" for a range.
Variant KeyValue(const DimensionValue& value) {
  return value.start == value.end ? Variant(value.start)
                                  : Variant(NumberToText(value.start) + u"|" + NumberToText(value.end));
}

class SourceOpener final : public Object<IMultidimensionalSourceOpener, IMultidimensionalSourceNames> {
 public:
  HRESULT Open(const char16_t* path, IPropertySet*, IMultidimensionalInfo** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      std::shared_ptr<const CubeFile> file;
      RETURN_IF_FAILED(CubeFile::Open(String(View(path)), CubeOptions::GetCurrent(), file));
      return CopyToOut(Make<MultidimensionalInfo>(file->Info()), out);
    });
  }

  HRESULT DescribeKey(const VARIANT& key, IPropertySet** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const auto path = key.vt == VT_BSTR ? ParseSlicePath(View(key.bstrVal)) : std::nullopt;
      if (!path) return E_INVALIDARG;
      CubeOptions options;
      options.array = path->array;
      std::shared_ptr<const CubeFile> file;
      RETURN_IF_FAILED(CubeFile::Open(path->file, options, file));
      Slice slice;
      if (!SliceOf(*file, *path, slice)) return E_INVALIDARG;
      const CubeVariable& variable = file->Info().variables[0];
      const ComPtr<IPropertySet> description = MakePropertySet(), dimensions = MakePropertySet();
      for (std::size_t i = 0; i < variable.dimensions.size(); ++i) {
        const CubeDimension& dimension = variable.dimensions[i];
        dimensions->SetProperty(dimension.name.c_str(), KeyValue(dimension.values[slice.values[i]]));
      }
      const String array = FromUtf8(path->array);
      const std::size_t end = array.rfind(u'/');
      description->SetProperty(u"Path", key);
      description->SetProperty(u"Variable", Variant(variable.name));
      description->SetProperty(u"Group",
                               Variant(end == String::npos || end == 0 ? String(u"/") : array.substr(0, end)));
      description->SetProperty(u"Dimensions", Variant(dimensions));
      return CopyToOut(description, out);
    });
  }

  HRESULT AddDimensionFields(IMultidimensionalInfo* info, IFields* fields) override {
    if (!fields) return E_POINTER;
    return Guard([&]() -> HRESULT {
      const CubeInfo* const cube = CubeOf(info);
      if (!cube) return E_INVALIDARG;
      const auto add = [&](const String& name) -> HRESULT {
        std::int32_t known = -1;
        RETURN_IF_FAILED(fields->FindField(name.c_str(), &known));
        return known < 0 ? fields->AddField({.name = name, .type = toviFieldDouble}) : S_OK;
      };
      for (const CubeVariable& variable : cube->variables)
        for (const CubeDimension& dimension : variable.dimensions) {
          RETURN_IF_FAILED(add(dimension.name));
          if (dimension.HasRanges()) RETURN_IF_FAILED(add(dimension.name + u"_Max"));
        }
      return S_OK;
    });
  }

  HRESULT ConvertDimensionValue(const char16_t*, const char16_t*, IMultidimensionalInfo*, IDoubleArray*) override {
    return S_FALSE;
  }

  HRESULT OpenNames(const char16_t* path, IVariableNames** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      std::shared_ptr<const CubeFile> file;
      RETURN_IF_FAILED(CubeFile::Open(String(View(path)), {}, file));
      return CopyToOut(Make<VariableNames>(file->Info()), out);
    });
  }
};

class KeyEnumeration final : public Object<IVariableKeyEnumeration> {
 public:
  explicit KeyEnumeration(const CubeFile& file) {
    for (const Slice& slice : MatchSlices(file.Info(), {}).Slices()) m_keys.push_back(ToText(PathOf(file, slice)));
  }
  HRESULT Next(VARIANT* out) override {
    if (!out) return E_POINTER;
    VariantClear(out);
    return m_next == m_keys.size() ? S_FALSE : VariantCopy(out, Variant(m_keys[m_next++]));
  }

 private:
  std::vector<String> m_keys;
  std::size_t m_next = 0;
};

class VariableKeyEnumerator final : public Object<IVariableKeys, IVariableKeyNames, IVariableKeyPath> {
 public:
  HRESULT get_Variables(IStringArray** out) override {
    return Guard([&] { return CopyToOut(MakeStringArray(m_variables), out); });
  }
  HRESULT put_Variables(IStringArray* names) override {
    return Guard([&] { m_variables = ElementsOf(names); });
  }
  HRESULT put_Path(const char16_t* path) override { return SetMember(m_path, View(path)); }
  HRESULT GetKeys(std::int32_t, IVariableKeyEnumeration** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      CubeOptions options = CubeOptions::GetCurrent();
      options.variables = m_variables;
      std::shared_ptr<const CubeFile> file;
      RETURN_IF_FAILED(CubeFile::Open(m_path, options, file));
      return CopyToOut(Make<KeyEnumeration>(*file), out);
    });
  }

 private:
  std::vector<String> m_variables;
  String m_path;
};

class OpenOptions final : public Object<IRasterOpenOptions> {
 public:
  HRESULT SetOption(const char16_t* name, const char16_t* text) override {
    if (View(name).empty()) return E_INVALIDARG;
    return Guard([&] { m_options.SetOption(View(name), View(text)); });
  }

 private:
  RasterOpenOptions m_options;
};

const ClassRegistration SourceOpenerClass{CLSID_MultidimensionalSourceOpener, u"MultidimensionalSourceOpener",
                                          CreateObject<SourceOpener>};
const ClassRegistration VariableKeyEnumeratorClass{CLSID_VariableKeyEnumerator, u"VariableKeyEnumerator",
                                                   CreateObject<VariableKeyEnumerator>};
const ClassRegistration OpenOptionsClass{CLSID_RasterOpenOptions, u"RasterOpenOptions", CreateObject<OpenOptions>};

}  // namespace
}  // namespace tovi
