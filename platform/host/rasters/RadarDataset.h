// Access to the metadata of radar products. Every dataset implements IRadarDataset, and functions on radar images pass
// on the answer of their input's dataset. They read values through SARProperties, which also converts them.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IRasterDataset3;

// Reads the dataset's key properties at each call, without a copy.
struct IRadarAdapter : Interface<> {
  static constexpr GUID iid = "EB0AE5CE-4A45-4E44-B4C2-476A8B450DFD"_guid;
  // By its exact name; empty and E_FAIL if missing.
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;
  virtual HRESULT GetNames(IStringArray** out) = 0;  // names that begin with "SAR_"
  virtual HRESULT get_Dataset(IRasterDataset3** out) = 0;
  virtual HRESULT Reserved1() { return E_NOTIMPL; }
  // Initialize, InitializeWithInput and InitializeAny return S_FALSE if the dataset has no key that begins with
  // "SAR_Product_". Initialize and InitializeAny do the same. `identity` is that of the dataset, and has no effect.
  virtual HRESULT Initialize(IRasterDataset3* dataset, IUnknown* identity) = 0;
  virtual HRESULT Reserved2() { return E_NOTIMPL; }
  virtual HRESULT Reserved3() { return E_NOTIMPL; }
  // Values in `input`, a property set or null, take precedence.
  virtual HRESULT InitializeWithInput(IRasterDataset3* dataset, IUnknown* input) = 0;
  virtual HRESULT InitializeAny(IRasterDataset3* dataset, IUnknown* identity) = 0;
};
struct IRadarAdapter2 : Interface<> {
  static constexpr GUID iid = "074D0E27-1DC2-4EE5-B8B6-4F0A9A508340"_guid;
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;
  virtual HRESULT GetNames(IStringArray** out) = 0;
};
inline constexpr GUID CLSID_RadarAdapter = "035B0ABE-AF2E-42D0-92B9-20A249A886DD"_guid;

struct IRadarDataset : Interface<> {
  static constexpr GUID iid = "CDB0DFD0-F55C-4E42-9A20-7A4AE98C32AE"_guid;
  virtual HRESULT get_RadarProperties(IRadarAdapter** out) = 0;  // E_NOTIMPL if the dataset is not a radar product
  virtual HRESULT GetRadarPropertiesEx(IUnknown* input, IRadarAdapter2** out) = 0;  // values in `input` take precedence
  virtual HRESULT get_RadarAdapter(IRadarAdapter** out) = 0;                        // for any dataset
};

struct IRadarRasterFunction : Interface<> {
  static constexpr GUID iid = "5ADA77F9-F74F-4C94-80D8-9B6A863DB220"_guid;
  virtual HRESULT GetRadarProperties(IRadarAdapter** out) = 0;  // of the input's dataset; E_FAIL if there are none
};

}  // namespace tovi
