#include "platform/pelmora/binding/MaskClasses.h"

#include <algorithm>

#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/Numbers.h"
#include "platform/host/tables/Table.h"

namespace tovi {
namespace {

// What the attribute table calls class 0; "0" where it has no names. None without such a class.
std::optional<String> NameOfZero(const BasicRasterDataset& dataset) {
  const auto table = dataset.AttributeTable().Query<ITable>();
  ComPtr<IFields> fields;
  ComPtr<ICursor> cursor;
  std::int32_t codes = -1, count = 0, names = 0;
  if (!table || Failed(table->FindField(u"Value", &codes)) || codes < 0 || Failed(table->get_Fields(&fields)) ||
      Failed(fields->get_Count(&count)) || Failed(table->Search(nullptr, VARIANT_TRUE, &cursor)))
    return std::nullopt;
  for (Field field; names < count; ++names)
    if (names != codes && Succeeded(fields->get_Field(names, &field)) && field.type == toviFieldText) break;
  for (ComPtr<IRow> row; cursor->Next(&row) == S_OK;) {
    Variant code, name;
    if (Failed(row->get_Value(codes, &code)) || NumberIn(code) != 0) continue;
    const bool isNamed = names < count && Succeeded(row->get_Value(names, &name)) && name.vt == VT_BSTR;
    return isNamed ? FormatString(u"0 (%s)", To<String>(name)) : String(u"0");
  }
  return std::nullopt;
}

// Files give black to codes without a colour, and a plain mask may have one for each of its two numbers.
bool HasColourOfClassZero(const BasicRasterDataset& dataset) {
  constexpr ColourEntry black = 0xFF000000;
  constexpr std::ptrdiff_t ofMask = 2;
  const ComPtr<IRasterColormap> colormap = ColormapOf(dataset);
  if (!colormap) return false;
  const ColourTable table(*colormap);
  const auto isListed = [](ColourEntry colour) { return colour != noColour && colour != black; };
  return isListed(table.At(0)) && std::ranges::count_if(table.colours, isListed) > ofMask;
}

}  // namespace

String WhatClassIsOutside(const char16_t* argument, const Raster& mask) {
  if (mask.BandCount() == 0) return {};
  const BasicRasterDataset& dataset = *mask.view.bands.front().dataset;
  std::optional<String> zero = NameOfZero(dataset);
  if (!zero && HasColourOfClassZero(dataset)) zero = u"0";
  if (!zero) return {};
  return FormatString(
      u"Class %s of %s counts as outside of the mask, like all zeros. Arithmetic with Raster2=1 adds 1 to each class, "
      u"so that all count.",
      *zero, argument);
}

}  // namespace tovi
