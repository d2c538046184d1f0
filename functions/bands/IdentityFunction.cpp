// Passes on any raster, as the first function of a chain. An image without georeferencing can be given an extent.
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/catalogs/SimpleCollectionFunction.h"

namespace tovi {
namespace {

struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster)
  ARGUMENT_WITHOUT_ACCESSORS(IEnvelope*, Extent,
                             .help = u"The extent of an image without georeferencing. Its cells become squares.")
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo")
};

// Returns the extent with the largest square cells that fits into the box, at its upper left corner. If the box is a
// point, returns a tiny extent around it.
WKSEnvelope FitCells(WKSEnvelope box, std::int32_t columns, std::int32_t rows, bool isGeographic) {
  double cell = std::min((box.ymax - box.ymin) / rows, (box.xmax - box.xmin) / columns);
  if (cell == 0) {
    cell = isGeographic ? 8.983152841195215e-9 : 0.001;  // a millimetre, in degrees or metres
    box.xmin -= columns / 2 * cell;                      // so that the point is in the middle
    box.ymax += rows / 2 * cell;
  }
  return {box.xmin, box.ymax - rows * cell, box.xmin + columns * cell, box.ymax};
}

class IdentityFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    // Templates use this name for the input of functions without an arguments class.
    const Variant item = binding.arguments.Value(u"$$RasterValue");
    RETURN_IF_FAILED(binding.Open(Args::Raster, IsEmpty(item) ? Args::Raster(binding) : item, m_input));
    const ComPtr<IEnvelope> extent = Args::Extent(binding);
    RasterView& view = m_input.raster->view;
    if (extent && !IsValidSpatialReference(view.grid.reference) && !MovesPixels(view.transform)) {
      const ComPtr<ISpatialReference> reference = ReferenceOf(extent);
      const WKSEnvelope mapExtent =
          FitCells(CoordsOf(extent), view.grid.columns, view.grid.rows, IsGeographic(reference));
      view.transform = MakeRectangleTransform(view.grid.extent, mapExtent, reference);
      view.grid = {mapExtent, view.grid.columns, view.grid.rows, reference};
    } else {
      binding.WarnIfGiven(Args::Extent, u"the image has its own georeferencing.");
    }
    RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true}));
    auto dimensions = ObjectOf<IMultidimensionalInfo>(Args::MultidimensionalInfo(binding));
    // The items of a mosaic may form slices, for instance by their dates.
    if (ComPtr<MultidimensionalInfo> infoOfItems; !dimensions && !m_input.raster->Slices()) {
      RETURN_IF_FAILED(binding.Check(Args::Raster, DescribeItems(m_input.raster, infoOfItems)));
      dimensions = infoOfItems;
    }
    return dimensions ? binding.info->put_MdInfo(dimensions) : S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  BasicRasterDataset* InputDataset() const { return m_input.raster->view.Dataset(); }

 private:
  Input m_input;
};

constexpr FunctionClass about{
    .clsid = CLSID_IdentityFunction,
    .name = u"IdentityFunction",
    .description = u"Make a Raster or Raster Dataset into a Function Raster Dataset.",
    .help = u"Copies a raster: converts formats, selects a window or slices.",
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, CatalogFunctionObject<IdentityFunction>> entry;

}  // namespace
}  // namespace tovi
