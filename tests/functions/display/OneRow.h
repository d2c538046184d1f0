// Rasters of one row, and arguments that are lists.
#pragma once

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/rasters/StatisticsLists.h"
#include "tests/Support.h"

namespace tovi::test::one_row {

// The first band sets the number of columns, so there must be at least one band, and the others
// should be equally long.
inline ComPtr<Raster> Line(rstPixelType type, const std::vector<Values>& bands) {
  return MakeRaster({.columns = static_cast<std::int32_t>(bands[0].size()), .rows = 1, .type = type, .bands = bands});
}

inline Variant Numbers(const std::vector<double>& numbers) { return MakeDoubleArray(numbers); }

// Each element must hold an object, so numbers go through Numbers instead.
inline Variant Objects(const std::vector<Variant>& objects) {
  const ComPtr<IArray> list = MakeObjectArray();
  for (const Variant& object : objects) list->Add(ObjectOf<IUnknown>(object));
  return list;
}

// Makes statistics of one band.
inline Variant Range(double low, double high, double mean = 0, double deviation = 0) {
  return MakeStatistics(
      {.isValid = true, .minimum = low, .maximum = high, .mean = mean, .standardDeviation = deviation});
}

// The additions go to the end and nothing is removed, so a name may occur twice. Tests rely on the
// later value winning, for example to replace the OutputField that ByTable sets.
inline Named With(Named arguments, const Named& more) {
  arguments.insert(arguments.end(), more.begin(), more.end());
  return arguments;
}
inline Named On(const ComPtr<Raster>& raster, const Named& more = {}) {
  return With({{u"Raster", ValueOf(raster)}}, more);
}

// Returns the output of a function object that the test keeps.
inline ComPtr<Raster> Output(IRasterFunction* function, IUnknown* arguments) {
  ComPtr<BasicRasterDataset> dataset;
  // An exception ends the test here, where a returned null would be dereferenced by the caller.
  if (Failed(MakeFunctionDataset(function, arguments, dataset))) throw std::runtime_error(ToUtf8(ErrorText()));
  return dataset->FullRaster();
}

// Returns a copy that was saved to a stream and loaded again.
template <class I>
ComPtr<I> Reloaded(const ComPtr<I>& object) {
  ComPtr<IUnknown> copy;
  // EXPECT is used because ASSERT returns without a value and so does not compile in a function
  // that returns one.
  EXPECT_EQ(CloneThroughStream(object.template Query<IUnknown>(), copy), S_OK);
  return copy.Query<I>();
}

template <class I>
ComPtr<I> FromJson(const char* function, const char16_t* json) {
  // The arguments are created empty for the named function, so that its own names and converters
  // apply to the JSON.
  const auto arguments = CreateArguments(function, {}).Query<IRasterFunctionArguments2>();
  EXPECT_EQ(arguments->FromJSON(ParseJSONObject(json), /*mapper=*/nullptr), S_OK);
  return arguments.Query<I>();
}

// Asks the dataset behind the raster, so changes to the view do not count.
inline BandStatistics StatisticsOf(const ComPtr<Raster>& raster, std::int32_t band = 0) {
  return RecordOf(raster->view.Dataset()->Statistics(band).Get());
}
inline BandHistogram HistogramOf(const ComPtr<Raster>& raster, std::int32_t band = 0) {
  return RecordOf(raster->view.Dataset()->Histogram(band).Get());
}

// Checks that Bind fails with this code, and that the message contains `culprit`.
inline void ExpectRefused(const char* function, const Named& arguments, const char* culprit,
                          HRESULT code = E_INVALIDARG) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind(function, arguments, dataset), code) << culprit;
  // Both checks are EXPECT, so a wrong code does not hide the message.
  EXPECT_NE(ToUtf8(ErrorText()).find(culprit), std::string::npos) << ToUtf8(ErrorText());
}

// Returns one line per warning, and an empty text if there are none. A given output type is set
// before binding, as a host would do it.
inline std::string WarningsOf(const char* function, const Named& values, rstPixelType outputType = rstUnknown) {
  const ComPtr<BasicFunction> bound = CreateFunction(function).Query<BasicFunction>();
  if (outputType != rstUnknown) bound->put_PixelType(outputType);
  EXPECT_EQ(bound->Bind(CreateArguments(function, values)), S_OK) << ToUtf8(ErrorText());
  std::string text;
  for (const String& warning : bound->Warnings()) text += ToUtf8(warning) + "\n";
  return text;
}

}  // namespace tovi::test::one_row
