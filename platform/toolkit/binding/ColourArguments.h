// Arguments for colours: a colour ramp, and conversions from all forms in which users give colours.
#pragma once

#include "platform/host/colour/NamedColours.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

struct IColorRampSupportImpl : ArgumentsInterface {
  static constexpr GUID iid = "C7F0F55B-4C9C-41B3-9D94-69AF0CA51830"_guid;
  ARGUMENT_WITHOUT_ACCESSORS(IColorRamp*, ColorRamp, .texts = colorRampNames, .acceptsCatalogFields = false,
                             .need = Need::Depends,
                             .form =
                                 uR"({"type": "algorithmic", "algorithm": "toviCIELabAlgorithm", )"
                                 uR"("fromColor": [0, 0, 255, 255], "toColor": [255, 0, 0, 255]})",
                             .help = u"A colour ramp from the lowest value to the highest. Bytes range from 0 to 255.")
  virtual HRESULT get_ColorRamp(IColorRamp** out) = 0;  // null and S_FALSE when none is given
  virtual HRESULT put_ColorRamp(IUnknown* ramp) = 0;
};

// Converts a ramp object, its JSON or its name. Null and S_FALSE for no value, E_NOINTERFACE for any other object.
HRESULT ToColorRamp(const VARIANT& value, ComPtr<IColorRamp>& out);

// Implements get_ColorRamp: returns the ramp of "ColorRamp" or, if it is missing, of "ColorRampName".
HRESULT GetColorRamp(const BasicFunctionArguments& arguments, IColorRamp** out);

// Converts a colormap, its JSON or its name, or a ramp in any form, to a colormap. Null for anything else.
ComPtr<IRasterColormap> ToColormap(const VARIANT& value);

// Scales the input's range to the indices of so many colours, as bytes from 0. `range` replaces the input's statistics.
HRESULT SpreadOverColours(const Binding& binding, const Input& values, std::size_t colours, Input& out,
                          const ComPtr<IRasterStatistics>& range = nullptr);

// Returns the path in the field of the row to which the argument "ColormapFile" refers; empty if it refers to none.
String ColormapFileOfRow(IRasterFunctionArguments& arguments, IRow* row);

}  // namespace tovi
