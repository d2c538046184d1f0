#include "functions/terrain/ContourFunctionArguments.h"

#include "functions/terrain/SlopeScaling.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"DEM", .kind = ArgumentKind::Raster, .alias = u"Raster"},
    {.name = u"SigmaGaussian", .kind = ArgumentKind::Double, .fallback = 2.5, .low = 0, .raises = true},
    {.name = u"ContourType", .kind = ArgumentKind::Long},
    {.name = u"ZBase", .kind = ArgumentKind::Double},
    {.name = u"NumberOfContours", .kind = ArgumentKind::Long, .low = 0, .raises = true},
    {.name = u"ContourInterval", .kind = ArgumentKind::Double, .fallback = 100},
    {.name = u"NthContourLineInBold", .kind = ArgumentKind::Long, .fallback = 5, .low = 0, .raises = true},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
    removeEdgeEffectRow,
};

constexpr ArgumentsClass about{
    .clsid = "67C912EA-21D4-4E23-8F78-6F35A7A81E7B"_guid,
    .name = u"ContourFunctionArguments",
    .function = "20B56B73-8EA8-4288-8BA7-4C997059705C"_guid,
    .rows = rows,
    .namesErrorSource = false,
    .documentVersion = 9,
};

class ContourFunctionArguments final
    : public Extended<BasicFunctionArguments, IContourFunctionArguments, ISlopeScalingArguments> {
 public:
  ContourFunctionArguments() : Extended(about) {}

  HRESULT get_DEM(IUnknown** out) override { return GetObject(u"DEM", out); }
  HRESULT put_DEM(IUnknown* raster) override { return Put(u"DEM", raster); }
  HRESULT get_SigmaGaussian(double* out) override { return Get(u"SigmaGaussian", out); }
  HRESULT put_SigmaGaussian(double sigma) override { return PutInRange(u"SigmaGaussian", sigma); }
  HRESULT get_ContourType(std::int32_t* out) override { return Get(u"ContourType", out), S_OK; }
  HRESULT put_ContourType(std::int32_t type) override { return Put(u"ContourType", type); }
  HRESULT get_ZBase(double* out) override { return Get(u"ZBase", out); }
  HRESULT put_ZBase(double level) override { return Put(u"ZBase", level); }
  HRESULT get_NumberOfContours(std::int32_t* out) override { return Get(u"NumberOfContours", out); }
  HRESULT put_NumberOfContours(std::int32_t count) override { return PutInRange(u"NumberOfContours", count); }
  HRESULT get_ContourInterval(double* out) override { return Get(u"ContourInterval", out); }
  HRESULT put_ContourInterval(double interval) override { return Put(u"ContourInterval", interval); }
  HRESULT get_NthContourLineInBold(std::int32_t* out) override { return Get(u"NthContourLineInBold", out); }
  HRESULT put_NthContourLineInBold(std::int32_t n) override { return PutInRange(u"NthContourLineInBold", n); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }

  HRESULT get_RemoveEdgeEffect(VARIANT_BOOL* out) override { return Get(u"RemoveEdgeEffect", out); }
  HRESULT put_RemoveEdgeEffect(VARIANT_BOOL value) override { return Put(u"RemoveEdgeEffect", value != 0); }
  // Contours have no slope.
  HRESULT get_PSPower(double*) override { return E_NOTIMPL; }
  HRESULT put_PSPower(double) override { return E_NOTIMPL; }
  HRESULT get_PSZFactor(double*) override { return E_NOTIMPL; }
  HRESULT put_PSZFactor(double) override { return E_NOTIMPL; }
  HRESULT get_SlopeType(std::int32_t*) override { return E_NOTIMPL; }
  HRESULT put_SlopeType(std::int32_t) override { return E_NOTIMPL; }
};

const ObjectMapEntry entry(ArgumentsRow<ContourFunctionArguments, about>);

}  // namespace
}  // namespace tovi
