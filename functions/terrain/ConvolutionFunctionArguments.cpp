/*
 * Keeps the arguments of the convolution function in a COM object whose accessors have no fields
 * of their own. Each one hands its value to the base class under a name, and the table of rows
 * gives that name's kind, default and alias. So a name in an accessor has to match its row.
 */
#include "functions/terrain/ConvolutionFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"Type",
     .kind = ArgumentKind::Long,
     .fallback = 19,
     .alias = u"ConvolutionType",
     .jsonName = u"ConvolutionType"},
    {.name = u"Columns", .kind = ArgumentKind::Long},
    {.name = u"Rows", .kind = ArgumentKind::Long},
    {.name = u"Kernel", .kind = ArgumentKind::DoubleArray},
    {.name = u"MirrorEdges", .kind = ArgumentKind::Boolean},
};

constexpr ArgumentsClass about{
    .clsid = "78F85973-AFD4-4DFA-9A65-246E40EA1EF9"_guid,
    .name = u"ConvolutionFunctionArguments",
    .function = "35DBACDC-18E0-4C5B-A087-C6C5BB692289"_guid,
    .rows = rows,
};

class ConvolutionFunctionArguments final
    : public Extended<BasicFunctionArguments, IConvolutionFunctionArguments, IConvolutionFunctionArgumentsImpl> {
 public:
  ConvolutionFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT put_Type(std::int32_t type) override { return Put(u"Type", type); }
  // Returns S_OK for a valid pointer whatever Get reports, because the comma operator drops its
  // result. Only a null pointer fails.
  HRESULT get_Type(std::int32_t* out) override { return out ? Get(u"Type", out), S_OK : E_POINTER; }
  // Uses Put, and the row has no bounds, in line with putsAny in the interface.
  HRESULT put_Columns(std::int32_t columns) override { return Put(u"Columns", columns); }
  HRESULT get_Columns(std::int32_t* out) override { return Get(u"Columns", out); }
  HRESULT put_Rows(std::int32_t rowCount) override { return Put(u"Rows", rowCount); }
  HRESULT get_Rows(std::int32_t* out) override { return Get(u"Rows", out); }
  HRESULT get_Kernel(IDoubleArray** out) override { return GetArray(u"Kernel", out); }
  HRESULT put_Kernel(IDoubleArray* kernel) override { return Put(u"Kernel", kernel); }
  // Stores a plain true for any value but 0, so 1 counts like VARIANT_TRUE, which is -1.
  HRESULT put_MirrorEdges(VARIANT_BOOL value) override { return Put(u"MirrorEdges", value != 0); }
  HRESULT get_MirrorEdges(VARIANT_BOOL* out) override { return Get(u"MirrorEdges", out); }
};

const ObjectMapEntry entry(ArgumentsRow<ConvolutionFunctionArguments, about>);

}  // namespace
}  // namespace tovi
