// How the metadata of a radar product are reached. Every dataset answers IRadarDataset, and functions of radar images
// pass on what their input's dataset answers. Functions ask through SARProperties, which also converts the values.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

struct IRasterDataset3;

// Asks the dataset's key properties at each call, and copies nothing.
struct IRadarAdapter : Interface<> {
  static constexpr GUID iid = "EB0AE5CE-4A45-4E44-B4C2-476A8B450DFD"_guid;
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;  // the exact name; missing: empty, E_FAIL
  virtual HRESULT GetNames(IStringArray** out) = 0;                     // those that begin with "SAR_"
  virtual HRESULT get_Dataset(IRasterDataset3** out) = 0;
  virtual HRESULT Reserved1() { return E_NOTIMPL; }
  // S_FALSE for a dataset without a key that begins with "SAR_Product_".
  virtual HRESULT Initialize(IRasterDataset3* dataset, IUnknown* same) = 0;
  virtual HRESULT Reserved2() { return E_NOTIMPL; }
  virtual HRESULT Reserved3() { return E_NOTIMPL; }
  // The values of `input`, a set of properties or null, are answered first.
  virtual HRESULT InitializeWithInput(IRasterDataset3* dataset, IUnknown* input) = 0;
  virtual HRESULT InitializeAny(IRasterDataset3* dataset, IUnknown* same) = 0;
};
struct IRadarAdapter2 : Interface<> {
  static constexpr GUID iid = "074D0E27-1DC2-4EE5-B8B6-4F0A9A508340"_guid;
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;
  virtual HRESULT GetNames(IStringArray** out) = 0;
};
inline constexpr GUID CLSID_RadarAdapter = "035B0ABE-AF2E-42D0-92B9-20A249A886DD"_guid;

struct IRadarDataset : Interface<> {
  static constexpr GUID iid = "CDB0DFD0-F55C-4E42-9A20-7A4AE98C32AE"_guid;
  virtual HRESULT get_RadarProperties(IRadarAdapter** out) = 0;  // E_NOTIMPL for a dataset that is no radar product
  virtual HRESULT GetRadarPropertiesEx(IUnknown* input, IRadarAdapter2** out) = 0;  // the values of `input` come first
  virtual HRESULT get_RadarAdapter(IRadarAdapter** out) = 0;                        // of any dataset
};

struct IRadarRasterFunction : Interface<> {
  static constexpr GUID iid = "5ADA77F9-F74F-4C94-80D8-9B6A863DB220"_guid;
  virtual HRESULT GetRadarProperties(IRadarAdapter** out) = 0;  // of its input's dataset; E_FAIL when there are none
};

}  // namespace tovi
