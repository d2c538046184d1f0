// Maps, aggregates and processes the rasters of a collection.
#pragma once

#include "functions/collections/CollectionChain.h"
#include "platform/parallel/LastUsed.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// Settings that the host assigns to the function, and that are saved with it.
struct CollectionMemory {
  virtual ~CollectionMemory() = default;
  CollectionTemplates templates;
  String whereClause;
  Variant mosaicOperation;  // how a mosaic combines its items: an operator or its code; empty for the mosaic's own
};

class RasterCollectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  const CollectionTemplates& Templates() const { return m_plan.templates; }
  const CollectionSource& Source() const { return m_source; }
  std::int32_t MostRastersInSlice() const { return m_mostRastersInSlice; }

 private:
  using Chains = LastUsed<std::int32_t, ComPtr<Raster>>;

  HRESULT ReadTemplates(const Binding& binding);
  void DescribeByTemplates(Binding& binding) const;
  HRESULT SelectFromCatalog(const Binding& binding);
  HRESULT SelectVariable(const Binding& binding);
  HRESULT ClipToQuery(const Binding& binding);
  HRESULT FindSlices(const Binding& binding, const CollectionGrouping& grouping);
  HRESULT MakeGroups(const Binding& binding, const String& field, const CubeInfo* itemSlices);
  HRESULT DescribeFullestSlice(Binding& binding);
  HRESULT PutExtentOfItems(Binding& binding) const;

  std::int32_t FindSlice(const SliceDefinition& requested) const;
  HRESULT GetChain(std::int32_t slice, ComPtr<Raster>& out) const;
  HRESULT ReadTiles(const Input& input, const Request& request, PixelBlock& out) const;

  CollectionSource m_source;
  CollectionPlan m_plan;
  std::int32_t m_mostRastersInSlice = 0;  // the number of rasters that the fullest slice joins

  // Caches the chains of slices: a reader requests many blocks of one slice, or all slices for each block.
  mutable std::mutex m_mutex;
  mutable Chains m_chains;
};

}  // namespace tovi
