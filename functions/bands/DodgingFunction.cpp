// Balances the colours of one raster of a collection. All rasters of the collection share a dodging engine.
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/kernels/DodgingEngine.h"

namespace tovi {
namespace {

struct IDodgingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2B7F56F0-EFEE-4E30-8470-379D909BD622"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, RasterOID, .help = u"The number of this raster in the table.")
  // If the host sets no engine, the function creates one from this table, as described at IDodgingEngine::Initialize.
  ARGUMENT_WITHOUT_ACCESSORS(ITable*, Table, .columns = columnsOfBandStatistics, .need = Need::Always,
                             .help = helpOfBandStatistics)
};

using Args = FunctionArguments<IDodgingFunctionArguments>;

// Bind settles which engine to use and prepares it for this raster; Read then fetches the input's
// pixels and lets the engine change them. Read uses m_engine unchecked, so it depends on a
// successful Bind.
class DodgingFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    // The engine gets pixels in the input's type, the type that a table-made engine is initialised
    // with. If the output has that type, the work happens directly in it; otherwise a temporary
    // block is filled and converted at the end.
    ComPtr<PixelBlock> pixels = &out;
    if (out.Type() != m_input.PixelType())
      pixels = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), m_input.PixelType());
    RETURN_IF_FAILED(m_input.Read(request, *pixels));
    // The engine is told where the block lies in the raster, as its column and row, besides the
    // number of the raster.
    const auto topLeft = Make<Pnt>(static_cast<double>(request.column), static_cast<double>(request.row));
    RETURN_IF_FAILED(m_engine->DodgeBlock(const_cast<Raster*>(request.reader), m_item, topLeft, pixels));
    return pixels.Get() == &out ? S_OK : Convert(*pixels, out);
  }

 private:
  // Needs an opened m_input, whose pixel type and band count initialise the engine. Missing target
  // statistics only cause a warning, so binding goes on. The new engine stays in this
  // DodgingFunction and is not put into the DodgingObject, so copies of the object do not receive
  // it.
  HRESULT CreateEngineFromTable(const Binding& binding) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(binding.Check(Args::Table, OpenTable(Args::Table.Value(binding), table)));
    m_engine = Create<IDodgingEngine>(CLSID_DodgingEngine);
    m_engine->put_Option(VARIANT_TRUE);  // computes missing statistics from the pixels
    RETURN_IF_FAILED(binding.Check(Args::Table, m_engine->Initialize(table, m_input.PixelType(), m_input.BandCount())));
    binding.Warn(WarningOfMissingTargetStatistics(Args::Table.name, *table, m_input.BandCount()));
    return S_OK;
  }

  Input m_input;
  ComPtr<IDodgingEngine> m_engine;
  std::int32_t m_item = 0;  // the number of this raster in the table
};

// Holds the engine that a host puts, through which several functions can share one. Bind fetches
// it from here.
class DodgingObject final : public FunctionObject<DodgingFunction, IDodgingFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT get_DodgingEngine(IDodgingEngine** out) override { return CopyToOut(m_engine, out); }
  HRESULT put_DodgingEngine(IDodgingEngine* engine) override { return SetMember(m_engine, engine); }
  // The engine is not saved, but copies share it.
  HRESULT Copy(ComPtr<BasicFunction>& out) override {
    // The base class must copy first, because it supplies the object that then receives the
    // engine.
    RETURN_IF_FAILED(FunctionObject::Copy(out));
    return out.Query<IDodgingFunction>()->put_DodgingEngine(m_engine);
  }

 private:
  ComPtr<IDodgingEngine> m_engine;
};

HRESULT DodgingFunction::Bind(Binding& binding) {
  // An engine from the host takes precedence: the table is then not opened. The pointer stays null
  // if none was put.
  binding.FunctionAs<DodgingObject>().get_DodgingEngine(&m_engine);
  if (!m_engine && !Args::Table.IsGiven(binding))
    return binding.Refuse(nullptr, E_PENDING, u"The function needs an engine or a Table.");
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::NewQuantity}));
  // This comes after the input is opened, since the engine needs its properties.
  if (!m_engine) RETURN_IF_FAILED(CreateEngineFromTable(binding));
  m_item = Args::RasterOID(binding);
  // PrepareItem gets the same number that Read later passes to DodgeBlock, so both refer to the
  // same raster of the collection.
  return binding.Check(nullptr, m_engine->PrepareItem(/*reserved=*/nullptr, m_input.raster, m_item));
}

constexpr FunctionClass about{
    .clsid = "C081E7AF-4878-4845-8AE6-87D42A4435C0"_guid,
    .name = u"DodgingFunction",
    .title = u"Dodging (Color Balancing) Function",
    .description = u"Performs color balancing using Dodging technique.",
    .help = u"Balances the colours of the images in a mosaic, by their statistics.",
    .dataTypeProperty = c_value_Processed,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, DodgingObject> entry({.clsid = "B4C026C5-A517-460F-88FD-96AFC79BDD4F"_guid});

}  // namespace
}  // namespace tovi
