// Principal components of the series that pixels have along a dimension, or the maps of their loadings. Covariances and
// loadings are arguments: they come from an analysis of the whole raster.
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/opencv/OpenCv.h"
#include "platform/toolkit/inputs/Series.h"

namespace tovi {
namespace {

enum toviComponentMode : std::int32_t { toviShowsLoadings = 0, toviShowsComponents = 1 };
constexpr Choice componentModes[] = {{u"Loadings", toviShowsLoadings}, {u"Components", toviShowsComponents}};

struct IPrincipalComponentAnalysisFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "32A996DD-7DD7-4E6F-AC65-D7F4B3EF4308"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(
      IUnknown*, Raster,
      .help = u"A multidimensional raster, like a netCDF time series. For the bands of an image, see docs/jobs.md.")
  ARGUMENT(String, DimensionName, .help = u"The dimension along which slices are compared. Default: the first one.")
  ARGUMENT(toviComponentMode, ModeType, .choices = componentModes, .codeIfAbsent = S_OK, .need = Need::Depends,
           .help =
               u"Components computes the principal components of the slices. Loadings shows the loadings in CovMat as "
               u"a map.")
  ARGUMENT(std::int32_t, NumOfRasters, .low = 1, .codeIfAbsent = E_FAIL, .need = Need::Always,
           .help = u"The number of slices along the dimension.")
  ARGUMENT(std::int32_t, NumOfPC, .low = 1,
           .help = u"The number of components in the output, one per band. Default: the number of slices.")
  ARGUMENT(IDoubleArray*, CovMat, .need = Need::Always,
           .help =
               u"For Components, the covariance matrix of the slices, row by row. For Loadings, the loadings of all "
               u"components for each cell of their map.")
  ARGUMENT(IDoubleArray*, MeanMat, .need = Need::Always,
           .help =
               u"For Components, four numbers per slice, which have no effect, because the series are not centred. For "
               u"Loadings, a number above 0 for a sample, the rows and columns of the map, and the cell size of the "
               u"map in cells of the raster.")
};

using Args = FunctionArguments<IPrincipalComponentAnalysisFunctionArguments>;

// A matrix, row by row. Missing values at the end are 0, and not stored.
struct Matrix {
  std::size_t rows = 0, columns = 0;
  std::vector<double> values = {};

  double At(std::size_t row, std::size_t column) const {
    const std::size_t index = row * columns + column;
    return index < values.size() ? values[index] : 0;
  }
};

constexpr TextView notGiven = u"The value is missing.";

// Refuses more values than the matrix can hold.
HRESULT FillMatrix(const Binding& binding, const Argument<IDoubleArray*>& argument, std::size_t rows,
                   std::size_t columns, Matrix& out) {
  if (!argument.IsGiven(binding)) return binding.Refuse(argument, E_FAIL, notGiven);
  out = {rows, columns, argument(binding)};
  const bool fits = !out.values.empty() && out.values.size() <= rows * columns;
  return fits ? S_OK : binding.Refuse(argument, E_INVALIDARG);
}

// The eigenvectors with the largest eigenvalues, as rows.
HRESULT FindLeadingEigenvectors(Matrix covariances, std::size_t count, Matrix& out) {
  const OpenCv* openCv = nullptr;
  RETURN_IF_FAILED(OpenCv::Load(openCv));
  const std::size_t size = covariances.rows;
  covariances.values.resize(size * size);
  out = {count, size, std::vector<double>(size * size)};
  openCv->findEigenvectors(static_cast<std::int32_t>(size), covariances.values.data(), out.values.data());
  out.values.resize(count * size);  // drops those with small eigenvalues
  return S_OK;
}

class PrincipalComponentAnalysisFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadComponents(const Binding& binding);
  HRESULT ReadLoadings(const Binding& binding, double& mapCellSize);  // in cells of the raster; 0 for the same cells
  HRESULT ChooseSlices(const Binding& binding, CubeInfo& output);
  HRESULT ShowLoadings(const Request& request, PixelBlock& out) const;

  Input m_input;
  bool m_showsComponents = false;
  std::size_t m_seriesLength = 0, m_componentCount = 0;  // numbers of slices and of components
  Matrix m_eigenvectors;                                 // one row for each component
  Matrix m_loadings;                                     // one row for each cell of their map
  std::int64_t m_mapRows = 0, m_mapColumns = 0;
  String m_variable, m_dimension;
};

HRESULT PrincipalComponentAnalysisFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  const toviComponentMode mode = Args::ModeType(binding);
  if (mode != toviShowsLoadings && mode != toviShowsComponents) return binding.Refuse(Args::ModeType, E_INVALIDARG);
  if (!Args::NumOfRasters.IsGiven(binding)) return binding.Refuse(Args::NumOfRasters, E_FAIL, notGiven);
  const std::int32_t slices = Args::NumOfRasters(binding), count = Args::NumOfPC.IfGiven(binding).value_or(slices);
  if (slices < 1) return binding.Refuse(Args::NumOfRasters, E_INVALIDARG);
  if (count < 1 || count > slices) return binding.Refuse(Args::NumOfPC, E_INVALIDARG);
  m_showsComponents = mode == toviShowsComponents;
  m_seriesLength = static_cast<std::size_t>(slices);
  m_componentCount = static_cast<std::size_t>(count);

  CubeInfo output;
  RETURN_IF_FAILED(ChooseSlices(binding, output));
  double mapCellSize = 0;
  RETURN_IF_FAILED(m_showsComponents ? ReadComponents(binding) : ReadLoadings(binding, mapCellSize));
  std::optional<Grid> grid;
  if (mapCellSize > 0) {
    constexpr double slack = 0.2;  // how much wider the map may be than the raster, in cells
    const Grid& inputGrid = m_input.raster->view.grid;
    grid = SnapGrid(inputGrid.extent, inputGrid.CellWidth() * mapCellSize, inputGrid.CellHeight() * mapCellSize,
                    inputGrid.reference, slack);
  }

  std::vector<String> names;
  for (std::int32_t i = 1; i <= count; ++i)
    names.push_back(FormatString(m_showsComponents ? u"PC_%d" : u"Loading_%d", i));
  binding.NameBands(names);
  binding.DefineKeyProperty(c_name_DataType, Variant(c_value_Generic));
  const auto shown = Make<MultidimensionalInfo>(std::move(output));
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::NewQuantity,
                                              .cells = m_showsComponents ? Cells::OfReader : Cells::Own,
                                              .pixelType = rstF64,
                                              .bands = count,
                                              .grid = grid,
                                              .slices = shown}));
  // Set after Describe, which removes the properties of the input's values.
  CubeVariable& variable = shown->cube.variables.front();
  variable.properties.Put(u"description", Variant(FormatString(u"PCA for %s along %s", m_variable, m_dimension)));
  variable.name = (m_showsComponents ? u"PC-" : u"LOADING-") + m_variable;
  return S_OK;
}

// Analyses only the first variable. The output has only this variable, without the dimension.
HRESULT PrincipalComponentAnalysisFunction::ChooseSlices(const Binding& binding, CubeInfo& output) {
  const ComPtr<MultidimensionalInfo> slices = m_input.raster->Slices();
  if (!slices || slices->cube.variables.empty())
    return binding.Refuse(Args::Raster, E_INVALIDARG,
                          u"It needs slices along a dimension. For principal components of bands, use "
                          u"LinearPixelTransform with a matrix of eigenvectors.");
  CubeVariable variable = slices->cube.variables.front();
  m_dimension = Args::DimensionName(binding);
  if (m_dimension.empty() && !variable.dimensions.empty()) m_dimension = variable.dimensions.front().name;
  const CubeDimension* const dimension = variable.Find(m_dimension);
  if (!dimension) return binding.Refuse(Args::DimensionName, E_INVALIDARG, NoSuchDimension({{variable}}, m_dimension));
  if (dimension->values.size() != m_seriesLength) return binding.Refuse(Args::NumOfRasters, E_INVALIDARG);

  m_input.raster->view.slices = Resolve(slices->cube, {.entries = {{.variable = variable.name}}});
  m_dimension = dimension->name;
  m_variable = variable.name;
  std::erase_if(variable.dimensions, [&](const CubeDimension& other) { return &other == dimension; });
  output = {.variables = {std::move(variable)}, .properties = slices->cube.properties};
  return S_OK;
}

HRESULT PrincipalComponentAnalysisFunction::ReadComponents(const Binding& binding) {
  constexpr std::size_t numbersOfSlice = 4;
  Matrix means, covariances;  // the means are only checked, because the series are not centred
  RETURN_IF_FAILED(FillMatrix(binding, Args::MeanMat, m_seriesLength, numbersOfSlice, means));
  RETURN_IF_FAILED(FillMatrix(binding, Args::CovMat, m_seriesLength, m_seriesLength, covariances));
  return FindLeadingEigenvectors(std::move(covariances), m_componentCount, m_eigenvectors);
}

HRESULT PrincipalComponentAnalysisFunction::ReadLoadings(const Binding& binding, double& mapCellSize) {
  constexpr double maximumCells = 1e9;
  Matrix map;  // one row: whether it is a sample, rows, columns and cell size
  RETURN_IF_FAILED(FillMatrix(binding, Args::MeanMat, /*rows=*/1, /*columns=*/4, map));
  const bool isSample = map.At(0, 0) > 0;
  const double rows = std::trunc(map.At(0, 1)), columns = std::trunc(map.At(0, 2)), cellSize = map.At(0, 3);
  if (!(rows >= 1 && columns >= 1 && rows * columns <= maximumCells))
    return binding.Refuse(Args::MeanMat, E_INVALIDARG);
  if (isSample && !(cellSize > 0)) return binding.Refuse(Args::MeanMat, E_INVALIDARG);
  mapCellSize = isSample ? cellSize : 0;
  m_mapRows = static_cast<std::int64_t>(rows);
  m_mapColumns = static_cast<std::int64_t>(columns);
  return FillMatrix(binding, Args::CovMat, static_cast<std::size_t>(m_mapRows * m_mapColumns), m_componentCount,
                    m_loadings);
}

HRESULT PrincipalComponentAnalysisFunction::Read(const Request& request, PixelBlock& out) const {
  if (static_cast<std::size_t>(out.Bands()) > m_componentCount) return E_INVALIDARG;
  if (!m_showsComponents) return ShowLoadings(request, out);
  // A series with a missing slice has no scores.
  const auto project = [this](std::span<const double> values, std::span<double> scores) {
    if (std::ranges::any_of(values, [](double value) { return std::isnan(value); })) return false;
    for (std::size_t k = 0; k < scores.size(); ++k) {
      const double* const vector = m_eigenvectors.values.data() + k * m_eigenvectors.columns;
      double score = 0;
      for (std::size_t i = 0; i < values.size(); ++i) score += values[i] * vector[i];
      scores[k] = score;
    }
    return true;
  };
  return MapSeries(m_input, AxisOf(m_input, m_dimension, request), request, out, Store::RoundClamp, project);
}

// The map begins at the raster's upper left corner. Pixels are valid only if the raster has values there.
HRESULT PrincipalComponentAnalysisFunction::ShowLoadings(const Request& request, PixelBlock& out) const {
  RETURN_IF_FAILED(MapSeries(m_input, AxisOf(m_input, m_dimension, request), request, out, Store::RoundClamp,
                             [](std::span<const double>, std::span<double>) { return true; }));
  std::vector<double> line(static_cast<std::size_t>(out.Width()));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    BitMask mask = out.Mask(band);
    for (std::int32_t y = 0; y < out.Height(); ++y) {
      const std::int64_t first = std::int64_t{y} * out.Width(), row = request.row + y;
      for (std::int32_t x = 0; x < out.Width(); ++x) {
        const std::int64_t column = request.column + x;
        const bool isInside = row >= 0 && row < m_mapRows && column >= 0 && column < m_mapColumns;
        const auto cell = static_cast<std::size_t>(row * m_mapColumns + column);
        if (isInside) line[static_cast<std::size_t>(x)] = m_loadings.At(cell, static_cast<std::size_t>(band));
        else mask.SetInvalid(first + x);
      }
      StorePixels(line.data(), out, band, first, out.Width(), Store::RoundClamp);
    }
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "5DC1BC68-D364-47C8-8614-464F4C8460D7"_guid,
    .name = u"PrincipalComponentAnalysisFunction",
    .description = u"Principal Component Analysis for multidimensional raster dataset",
    .help = u"Principal components (PCA) of a series, from given covariances.",
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 4}},
};

const FunctionEntry<about, Args, PrincipalComponentAnalysisFunction> entry(
    {.clsid = "A85D614E-299B-4DA8-8223-F5F203EC1E25"_guid, .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
