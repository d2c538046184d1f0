// Lists that are passed through interfaces. For an index outside the list, methods return E_INVALIDARG and leave `out`
// unchanged.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Stream.h"

namespace tovi {

// In and Out are the types in which elements are passed in and returned.
template <class In, class Out>
struct ArrayInterface : Interface<> {
  using ElementIn = In;
  using ElementOut = Out;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, Out* out) = 0;
  virtual HRESULT Add(In value) = 0;
  virtual HRESULT Insert(std::int32_t index, In value) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT put_Element(std::int32_t index, In value) = 0;

 protected:
  ~ArrayInterface() = default;
};

struct IArray : ArrayInterface<IUnknown*, IUnknown*> {
  static constexpr GUID iid = "AAFB54D9-AAF8-11D2-87F3-0000F8751720"_guid;
};
struct IStringArray : ArrayInterface<const char16_t*, BSTR> {
  static constexpr GUID iid = "206216C9-7253-4A4D-92DD-60329FD9D792"_guid;
};
struct IDoubleArray : ArrayInterface<double, double> {
  static constexpr GUID iid = "60C06CA6-E09E-11D2-9F7B-00C04F8ECE27"_guid;
};
struct ILongArray : ArrayInterface<std::int32_t, std::int32_t> {
  static constexpr GUID iid = "54F9FFB6-E91F-11D2-9F81-00C04F8ECE27"_guid;
};
struct IVariantArray : ArrayInterface<const VARIANT&, VARIANT> {
  static constexpr GUID iid = "3A10189D-0377-4DDF-8C05-A2672AF6A403"_guid;
};

// The names of the elements in the XML of an array.
struct IArrayNames : Interface<> {
  static constexpr GUID iid = "E262A50C-4526-4589-BF4A-4F8D35F91E8F"_guid;
  virtual HRESULT get_ElementName(BSTR* out) = 0;
  virtual HRESULT get_ElementNamespace(BSTR* out) = 0;
  virtual HRESULT put_ElementName(const char16_t* text) = 0;
  virtual HRESULT put_ElementNamespace(const char16_t* text) = 0;
};

inline constexpr GUID CLSID_Array = "8F2B6061-AB00-11D2-87F4-0000F8751720"_guid;

ComPtr<IArray> MakeObjectArray();
ComPtr<IStringArray> MakeStringArray(std::span<const String> values = {});
ComPtr<IDoubleArray> MakeDoubleArray(std::span<const double> values = {});
ComPtr<ILongArray> MakeLongArray(std::span<const std::int32_t> values = {});
ComPtr<IVariantArray> MakeVariantArray();

// Return the elements; none for null.
std::vector<ComPtr<IUnknown>> ElementsOf(IArray* array);
std::vector<String> ElementsOf(IStringArray* array);
std::vector<double> ElementsOf(IDoubleArray* array);
std::vector<std::int32_t> ElementsOf(ILongArray* array);
std::vector<Variant> ElementsOf(IVariantArray* array);

}  // namespace tovi
