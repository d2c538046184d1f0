#include "functions/local/AnomalyDetectionFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"DetectionMethod", .kind = ArgumentKind::Long, .resolves = false},
    {.name = u"KernelSize", .kind = ArgumentKind::Long, .fallback = 1, .resolves = false},
    {.name = u"ComputeGlobalMean", .kind = ArgumentKind::Boolean, .resolves = false},
    {.name = u"MeanVec", .kind = ArgumentKind::DoubleArray, .resolves = false},
};

constexpr ArgumentsClass about{
    .clsid = "87A73D98-E826-4538-8C55-83236C134C7D"_guid,
    .name = u"AnomalyDetectionFunctionArguments",
    .function = "CB382E9E-1DC5-41ED-A2F8-51948F7ABE1B"_guid,
    .rows = rows,
    .namesErrorSource = false,
    .documentVersion = 10,
};

class AnomalyDetectionFunctionArguments final
    : public Extended<BasicFunctionArguments, IAnomalyDetectionFunctionArguments> {
 public:
  AnomalyDetectionFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_DetectionMethod(std::int32_t* out) override { return Get(u"DetectionMethod", out), S_OK; }
  HRESULT put_DetectionMethod(std::int32_t method) override { return Put(u"DetectionMethod", method); }
  HRESULT get_ComputeGlobalMean(VARIANT_BOOL* out) override { return Get(u"ComputeGlobalMean", out); }
  HRESULT put_ComputeGlobalMean(VARIANT_BOOL value) override {
    Variant number;  // kept as a number, not as a boolean
    number.vt = VT_I2, number.iVal = value;
    return Put(u"ComputeGlobalMean", number);
  }
  HRESULT get_KernelSize(std::int32_t* out) override { return Get(u"KernelSize", out); }
  HRESULT put_KernelSize(std::int32_t size) override { return Put(u"KernelSize", size); }
  HRESULT get_MeanVec(IDoubleArray** out) override { return GetArray(u"MeanVec", out); }
  HRESULT put_MeanVec(IDoubleArray* means) override { return Put(u"MeanVec", means); }
};

const ObjectMapEntry entry(ArgumentsRow<AnomalyDetectionFunctionArguments, about>);

}  // namespace
}  // namespace tovi
