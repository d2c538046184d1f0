/*
 * Tests a raster function that computes its pixels with a Python class from a module file. Tests
 * write Python text into a test folder, declare a folder as trusted and pass the file's path as
 * the argument PythonModule. They then bind the function, read pixels or query its arguments, and
 * compare values, result codes or parts of the error text. Much depends on the order of steps:
 * files are changed, linked or deleted between calls to show when code is loaded, shared, refused
 * or no longer needed. Threads check that modules load independently and that edits do not block
 * reads.
 */
#include <thread>

#include "functions/expression/PythonAdapterFunctionArguments.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/FileNames.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/Folders.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

constexpr char python[] = "PythonAdapterFunction";

// Builds the value of an argument with the data type `rasters`, such as `more` of the class below.
// A raster may occur in it several times and then counts as often.
ComPtr<IArray> MakeList(std::initializer_list<ComPtr<Raster>> rasters) {
  ComPtr<IArray> list = MakeObjectArray();
  for (const ComPtr<Raster>& raster : rasters) list->Add(static_cast<IRaster*>(raster));
  return list;
}

// Each output band is the offset plus the sum of all inputs over a square window. With Padding 1,
// the loops shift the input blocks by 0 to 2 rows and columns, which adds up 3 x 3 pixels, so the
// blocks must be 2 rows and columns larger than the output. Without Padding the window is a single
// pixel. `settings` is evaluated and returned as the configuration, so that a test can choose
// padding and tile sizes without another module.
constexpr char sum[] = R"(
import numpy as np
class Sum:
    def parameter_info(self):
        return [{"name": "raster", "dataType": "raster", "required": True},
                {"name": "more", "dataType": "rasters"},
                {"name": "offset", "dataType": "numeric", "value": 0, "required": True},
                {"name": "settings", "dataType": "string"}]
    def configuration(self, arguments):
        self.offset = arguments.get("offset", 0)
        return eval(arguments.get("settings", "{}"))
    def update_raster_info(self, arguments, inputs, output):
        output["pixel_type"] = np.float64
    def update_pixels(self, inputs, top_left, properties, configuration, output):
        border = configuration.get("Padding", 0)
        rows, columns = output.pixels[0].shape
        for band, out in enumerate(output.pixels):
            out[:] = self.offset
            for block in [inputs["raster"], *inputs.get("more", [])]:
                for row in range(2 * border + 1):
                    for column in range(2 * border + 1):
                        out += block.pixels[band][row:row + rows, column:column + columns]
)";

// The modules of most tests are called Sum.py and contain a class Sum, because the class name is
// taken from the file name if the argument ClassName is missing.
class Python : public FolderTest {
 protected:
  // Writes a module, and trusts its folder from now on.
  String Trust(const std::string& text, TextView name = u"Sum.py") const {
    // This trusts the whole test folder with its subfolders. Tests that need an untrusted folder
    // next to a trusted one must call TrustPythonFolder themselves.
    EXPECT_EQ(TrustPythonFolder(PathOf(u"")), S_OK);
    return Write(text, name);
  }
  // Writes a file without trusting anything, for helpers and for modules that must be refused. The
  // folder is made first, so the name may contain subfolders. Tests use the same name again to
  // replace a file.
  String Write(const std::string& text, TextView name) const {
    MakeFolder(FolderOf(PathOf(name)));
    EXPECT_EQ(WriteFile(PathOf(name), text), S_OK);
    return PathOf(name);
  }
};

TEST_F(Python, ComputesTheSameWithAnyTileSize) {
  const auto raster = MakeRandomRasterWithHoles(2, rstU8);
  const String module = Trust(sum);
  // Bands count from 0, so this is the second band. Holes have no value and are skipped below,
  // which means that they must stay holes in the output.
  Values expected = Read(raster, 1);
  for (auto& value : expected)
    if (value) *value += 1000.5;
  // The default tile size, tiles of 5 x 4 pixels, and the same tiles with permission to be smaller
  // at the edges must not differ in their result.
  for (const char16_t* settings : {u"{}", u"{'tx': 5, 'ty': 4}", u"{'tx': 5, 'ty': 4, 'fixedTileSize': 0}"}) {
    const auto output =
        Apply(python,
              {{u"PythonModule", module}, {u"raster", ValueOf(raster)}, {u"offset", 1000.5}, {u"settings", settings}});
    // The input has whole numbers up to 255. The result 1000.5 + value fits only because the class
    // declares float64.
    EXPECT_EQ(output->view.pixelType, rstF64);
    ExpectConsistentReads(output);
    ExpectValues(Read(output, 1), expected);
  }
}

TEST_F(Python, GetsBordersAndListsAndKeepsHoles) {
  const String module = Trust(sum);
  const auto raster = MakeRaster({.columns = 3, .rows = 2, .type = rstU8, .bands = {{1, 2, 3, 4, hole, 6}}});
  const auto other = MakeRaster({.columns = 3, .rows = 2, .type = rstS16, .bands = {{-10, hole, 0, 0, 0, 0}}});
  // The same raster is passed as `raster` and as the first element of `more`, so its values count
  // twice.
  const auto summed = Apply(
      python, {{u"PythonModule", module}, {u"raster", ValueOf(raster)}, {u"more", Variant(MakeList({raster, other}))}});
  ExpectConsistentReads(summed);
  // The first pixel is 1 + 1 - 10 = -8. The second is a hole because `other` has no value there,
  // the fifth because `raster` has none. The others are doubled, such as 3 + 3 + 0 = 6.
  ExpectValues(Read(summed), {1 + 1 - 10, hole, 6, 8, hole, 12});

  // With tiles of 2 x 2 pixels, the third column lies in another tile than its neighbors in the
  // second. The border must therefore come from the input and not from the tile.
  const auto around = Apply(
      python,
      {{u"PythonModule", module}, {u"raster", ValueOf(raster)}, {u"settings", u"{'Padding': 1, 'tx': 2, 'ty': 2}"}});
  const Values values = Read(around);
  EXPECT_EQ(values[0], 1 + 2 + 4);  // pixels that are outside or missing are 0
  // The third pixel of the first row adds its left neighbor 2, itself 3 and the 6 below. The hole
  // at the lower left counts as 0.
  EXPECT_EQ(values[2], 2 + 3 + 6);
  // The hole has neighbors with values, but it remains a hole: padding supplies numbers and does
  // not fill missing pixels.
  EXPECT_FALSE(values[4]);
}

TEST_F(Python, PassesExceptionsOn) {
  const auto raster = MakeRandomRasterWithHoles();
  // The code tells at which stage Python failed: loading the module and making its object, the
  // method configuration, or a later method. `message` is a part that the error text must contain.
  const struct {
    const char* module;
    HRESULT code;
    const char* message;
  } cases[] = {
      {"class Sum:\n  def __init__(self): raise ValueError('no model here')", E_PYTHON_MODULE,
       "ValueError: no model here"},
      {"class Sum\n  pass", E_PYTHON_MODULE, "SyntaxError"},
      {"import nothing_like_this", E_PYTHON_MODULE, "nothing_like_this"},
      {"class Other: pass", E_PYTHON_MODULE, "Sum"},
      {"class Sum:\n  def configuration(self, arguments): return {}['key']", E_PYTHON_CONFIGURATION, "KeyError: 'key'"},
      {"class Sum:\n  def configuration(self, arguments): return 5", E_PYTHON_CONFIGURATION, "returns a dict, not 5"},
      {"class Sum:\n  def update_raster_info(self, a, i, output): output['pixel_type'] = 'text'", E_PYTHON, "text"}};
  for (const auto& c : cases) {
    ComPtr<BasicRasterDataset> dataset;
    // Each case replaces the text of the same Sum.py, so the previous module must not be used
    // again.
    EXPECT_EQ(Bind(python, {{u"PythonModule", Trust(c.module)}, {u"raster", ValueOf(raster)}}, dataset), c.code);
    EXPECT_NE(ToUtf8(ErrorText()).find(c.message), std::string::npos) << ToUtf8(ErrorText());
  }
  ComPtr<BasicRasterDataset> dataset;
  const String module = Trust(sum);
  // Both `raster` and `offset` are required, but `offset` declares the value 0. So the missing
  // raster is what the message has to name.
  EXPECT_EQ(Bind(python, {{u"PythonModule", module}}, dataset), E_PYTHON_SETUP);
  EXPECT_NE(ToUtf8(ErrorText()).find("raster"), std::string::npos) << ToUtf8(ErrorText());

  // Binding succeeds although the list has a raster with one band and `raster` has two. The class
  // finds out when it computes the second band and asks for pixels[1] of the smaller block.
  const auto output = Apply(python, {{u"PythonModule", module},
                                     {u"raster", ValueOf(MakeRandomRasterWithHoles(2))},
                                     {u"more", Variant(MakeList({MakeRandomRasterWithHoles(1)}))}});
  // Removes older messages, so that the text below can only come from this read.
  ClearErrors();
  EXPECT_EQ(output->Read(0, 0, *PixelBlock::Create(4, 4, 2, rstF64)), E_PYTHON);
  EXPECT_NE(ToUtf8(ErrorText()).find("IndexError"), std::string::npos) << ToUtf8(ErrorText());
}

// Common mistakes of class authors cause a message with the line and a solution.
TEST_F(Python, TellsAuthorsHowToFixMistakes) {
  const std::string beginning = R"(import numpy as np
class Sum:
  def parameter_info(self):
    return [{"Name": "Raster", "DataType": "Raster"}]
)";
  // The text ends with the indentation of the method's body, so a case continues with a statement.
  // Further statements in a case must bring their own line break and four spaces.
  const std::string pixels = "  def update_pixels(self, inputs, top_left, properties, configuration, output):\n    ";
  const std::string info = "  def update_raster_info(self, arguments, inputs, output):\n    ";
  const std::string configuration = "  def configuration(self, arguments):\n    ";
  const struct {
    std::string text;
    int line;
    const char* solution;
  } mistakes[] = {
      {beginning + pixels + "output.pixels[0] = inputs['Raster'].pixels[0]", 6, "pixels[0][:] = values"},
      {beginning + pixels + "output.pixels = inputs['Raster'].pixels[0]", 6, "output.pixels[0][:] = values"},
      {beginning + pixels + "total = 0\n    return inputs['Raster'].pixels[0] + total", 7,
       "output.pixels[0][:] = values"},
      {beginning + pixels + "output.pixels[0][:] = inputs['raster'].pixels[0]", 6, "There is Raster."},
      {beginning + pixels + "output.pixels[0][:] = inputs['Raster'] * 2", 6, ".pixels"},
      {beginning + pixels + "output.pixels[0][:] = inputs['Raster'].pixels * 2", 6, "Write pixels[0]"},
      {beginning + pixels + "inputs['Raster'].pixels[0][0] = 5", 6, "copy()"},
      {beginning + pixels + "output.pixels[0][:] = 0\n    output.pixels[0][:] += 0.5", 7, "pixel_type"},
      {beginning + pixels + "output.pixels[0][:] = configuration['Scale']", 6, "There is none."},
      {beginning + pixels + "output.pixels[0][:] =", 6, "SyntaxError"},
      {beginning + pixels + "output = inputs['Raster'].pixels[0]", 5, "output.pixels[0][:] = values"},
      {beginning + pixels + "output.pixels[0][:] = inputs['Raster'].pixels[1]", 6, "Bands count from 0."},
      {beginning + pixels + "out = output.pixels[0]\n    out = inputs['Raster'].pixels[0]", 7, "out[:] = values"},
      {beginning + pixels + "for o, i in zip(output.pixels, inputs['Raster'].pixels):\n      i = i + 1\n      o = i", 8,
       "o[:] = values"},
      {beginning + "  def update_pixels(self, inputs, output):\n    pass", 5,
       "def update_pixels(self, inputs, top_left"},
      {beginning + "  def update_pixel(self, inputs, output):\n    pass", 5, "Is it update_pixels?"},
      {beginning, 2, "has no method update_pixels"},
      {beginning + info + "output['band_count'] = 1\n    output['pixeltype'] = 'float32'", 7, "Is it pixel_type?"},
      {beginning + info + "output['unit'] = 'm'", 6, "It has band_count"},
      {beginning + info + "bands = 1\n    output = {'band_count': bands}", 7, "Change output"},
      {beginning + info + "output['pixel_type'] = bool", 6, "one of uint8"},
      {beginning + info + "output['extent'] = 5", 6, "(xmin, ymin, xmax, ymax)"},
      {beginning + info + "return {'band_count': 1}", 6, "output[\"pixel_type\"]"},
      {beginning + configuration + "return {'Pading': 1}", 6, "Is it Padding?"},
      {beginning + configuration + "return {'Padding': 'wide'}", 6, "a whole number"},
      {beginning + configuration + "return {'Padding': arguments['Radius']}", 6, "There are PythonModule, Raster"},
      {"class Sum:\n  def parameter_info(self):\n    return [{'Name': 'Raster', 'Type': 'Raster'}]", 3, "DataType"},
      {"class Sum:\n  def parameter_info(self):\n    return [{'Name': 'N', 'DataType': 'Integer'}]", 3, "Numeric"},
      {"class Sum:\n  def parameter_info(self):\n    return {'Name': 'N', 'DataType': 'Numeric'}", 3, "a list"},
      {"class Sum:\n  def parameter_info(self):\n    return [{'Name': 'N', 'DataType': 'Numeric', 'Default': 1}]", 3,
       "Is it Value?"},
      {beginning + pixels + "output.pixels[0][:] = math.pi", 6, "import math"},
      {beginning + pixels + "output.pixels[0][:] = np.nan", 6, "output.masks"},
      {beginning + info + "pass\n    output['extent'] = (9, 9, 0, 0)\n    pass", 7, "cannot have this extent"},
      {beginning + configuration + "own = object()\n    return {'Own': own}", 7, "cannot take"},
      {beginning + "  def select_rasters(self, top_left, properties, shape):\n    return 5\n" + pixels + "pass", 6,
       "returns a dict"},
      {beginning + "  def __init__(self, arguments):\n    pass", 5, "def __init__(self)"},
      {"class Total:\n  pass", 1, "There is Total."}};
  // Several cases depend on this type and band count: there is no pixels[1], and an output of
  // whole numbers can take neither an added 0.5 nor np.nan.
  const auto raster = MakeRandomRasterWithHoles(1, rstU8);
  for (const auto& mistake : mistakes) {
    ComPtr<BasicRasterDataset> dataset;
    // The name is written `Raster` here, as the classes in the table declare it. One of the
    // mistakes is to ask for `raster` instead.
    const Named arguments{{u"PythonModule", Trust(mistake.text)}, {u"Raster", ValueOf(raster)}};
    // Some mistakes are found while binding, such as a wrong configuration, others when pixels are
    // computed. If binding succeeds, the read has to fail. In both cases the message is then in
    // ErrorText.
    if (Bind(python, arguments, dataset) == S_OK) {
      EXPECT_EQ(dataset->FullRaster()->Read(0, 0, *PixelBlock::Create(4, 4, 1, rstU8)), E_PYTHON) << mistake.text;
    }
    const std::string message = ToUtf8(ErrorText());
    EXPECT_NE(message.find("Sum.py, line " + std::to_string(mistake.line) + ": "), std::string::npos) << message;
    EXPECT_NE(message.find(mistake.solution), std::string::npos) << message << "\n" << mistake.text;
  }
}

// If the output has other bands than the input, it is unknown which bands a value was computed from.
TEST_F(Python, AMissingValueInAnyBandInvalidatesNewBands) {
  // The built-in sum adds the arrays of all input bands, so each output band has the same numbers.
  // Afterwards the class clears the mask where the sum equals Drops. Its default of -1 equals no
  // sum of the test's values.
  const String module = Trust(R"(
class Sum:
  def parameter_info(self):
    return [{"Name": "Raster", "DataType": "Raster"}, {"Name": "Bands", "DataType": "Numeric", "Value": 1},
            {"Name": "Drops", "DataType": "Numeric", "Value": -1}]
  def configuration(self, arguments):
    self.dropped = arguments["Drops"]
  def update_raster_info(self, arguments, inputs, output):
    output["band_count"] = int(arguments["Bands"])
  def update_pixels(self, inputs, top_left, properties, configuration, output):
    for out, mask in zip(output.pixels, output.masks):
      out[:] = sum(inputs["Raster"].pixels)
      mask[out == self.dropped] = 0
)");
  // The first band lacks pixel 2, the second lacks pixel 0. Only pixels 1 and 3 have values in
  // both bands, with the sums 3 + 5 = 8 and 3 + 6 = 9.
  const auto raster =
      MakeRaster({.columns = 4, .rows = 1, .type = rstS16, .bands = {{3, 3, hole, 3}, {hole, 5, 5, 6}}});
  const auto summed = [&](const Named& more) {
    Named arguments{{u"PythonModule", module}, {u"Raster", ValueOf(raster)}};
    arguments.insert(arguments.end(), more.begin(), more.end());
    return Apply(python, arguments);
  };
  // One and three bands both differ from the two of the input, so a hole in either input band must
  // appear in each output band.
  const auto one = summed({}), three = summed({{u"Bands", 3}});
  ExpectConsistentReads(one);
  ExpectValues(Read(one), {hole, 8, hole, 9});
  ExpectValues(Read(three, 2), {hole, 8, hole, 9});
  // With as many bands as the input, each output band has the missing pixels of the same input band, and those that the
  // class removes.
  const Values second = Read(summed({{u"Bands", 2}, {u"Drops", 9}}), 1);
  // Pixel 0 is missing in the second input band. Pixel 2 is missing only in the first band, so it
  // is kept here. Pixel 3 has the sum 9, which the class removes.
  EXPECT_TRUE(!second[0] && second[1] == 8 && second[2] && !second[3]);
}

TEST_F(Python, TilesHaveTheirFullSizeUnlessTheClassAllowsSmallerOnes) {
  // Each pixel gets the width of the tile in which it was computed, which makes the tile size
  // visible in the result.
  const String module = Trust(R"(
class Sum:
  def parameter_info(self):
    return [{"Name": "Raster", "DataType": "Raster"}, {"Name": "Whole", "DataType": "Boolean"}]
  def configuration(self, arguments):
    return {"tx": 3, "ty": 1, "fixedTileSize": arguments.get("Whole")}
  def update_pixels(self, inputs, top_left, properties, configuration, output):
    output.pixels[0][:] = output.pixels[0].shape[1]
)");
  const auto raster = MakeRaster({.columns = 5, .rows = 1, .type = rstU8, .bands = {{0, 0, 0, 0, 0}}});
  const Variant input = ValueOf(raster);
  // Five columns in tiles of 3 make a tile for columns 0 to 2 and one for columns 3 and 4. Without
  // `Whole`, the second tile is also computed with 3 columns, and the surplus one is dropped.
  ExpectValues(Read(Apply(python, {{u"PythonModule", module}, {u"Raster", input}})), {3, 3, 3, 3, 3});
  // With fixedTileSize false, the second tile is cut to the 2 columns that exist.
  ExpectValues(Read(Apply(python, {{u"PythonModule", module}, {u"Raster", input}, {u"Whole", false}})),
               {3, 3, 3, 2, 2});
}

// Callers that ask for another type get converted values, like from other functions.
TEST_F(Python, ComputesInTheTypeThatTheClassDeclares) {
  const String module = Trust(R"(
class Sum:
  def parameter_info(self):
    return [{"Name": "Raster", "DataType": "Raster"}]
  def update_raster_info(self, arguments, inputs, output):
    output["pixel_type"] = "float32"
  def update_pixels(self, inputs, top_left, properties, configuration, output):
    output.pixels[0][:] = inputs["Raster"].pixels[0] - 2.75
)");
  const auto raster = MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {{0, 2, 9}}});
  const auto function = CreateFunction(python);
  // The caller wants whole numbers, but the class must still get a float32 block to write to.
  function->put_PixelType(rstS16);
  ComPtr<BasicRasterDataset> dataset;
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}, {u"Raster", ValueOf(raster)}});
  ASSERT_EQ(MakeFunctionDataset(function, arguments, dataset), S_OK) << ToUtf8(ErrorText());
  const ComPtr<Raster> whole = dataset->FullRaster()->Copy();
  whole->view.pixelType = rstS16;
  // The values -2.75, -0.75 and 6.25 are rounded to -3, -1 and 6. If NumPy had written them
  // straight into a block of whole numbers, it would have cut them to -2, 0 and 6.
  ExpectValues(Read(whole), {-3, -1, 6});
}

// ---- which code runs

TEST_F(Python, RunsOnlyTrustedCode) {
  const String trace = PathOf(u"trace");  // exists if the module has run
  // The file is opened at the top level of the module. Loading the module is enough to leave the
  // trace, even if no object of the class is made.
  const std::string text = "open('" + ToUtf8(trace) + "', 'w')\nclass Module:\n  pass";
  const String outside = Write(text, u"outside/Module.py");
  // A folder must exist to be trusted. `outside` exists because Write made it, `outside/none` does
  // not.
  ASSERT_EQ(TrustPythonFolder(PathOf(u"outside/none")), E_INVALIDARG);
  MakeFolder(PathOf(u"inside"));
  ASSERT_EQ(TrustPythonFolder(PathOf(u"inside")), S_OK);
  // Both links lie in the trusted folder but lead out of it, one as a file and one as a folder.
  // What counts is where a path really ends.
  std::filesystem::create_symlink(ToNative(outside), ToNative(PathOf(u"inside/Module.py")));
  std::filesystem::create_directory_symlink(ToNative(PathOf(u"outside")), ToNative(PathOf(u"inside/folder")));

  const String paths[] = {outside, PathOf(u"inside/Module.py"), PathOf(u"inside/folder/Module.py"),
                          PathOf(u"inside/../outside/Module.py"),
                          u"$modules/../" + outside};  // "$modules", a folder of the installation, is always trusted
  for (const String& path : paths) {
    // The raster argument is just a number, since none of the calls below may get as far as using
    // it.
    const auto arguments = CreateArguments(python, {{u"PythonModule", path}, {u"Raster", 1}});
    const auto values = arguments.Query<IRasterFunctionArguments2>();
    // Binding, resolving, reading the module, asking for the declared parameters and reading from
    // JSON can each cause the module to load, so each is tried on its own.
    EXPECT_LT(CreateFunction(python)->Bind(arguments), 0);
    EXPECT_LT(values->Resolve(/*row=*/nullptr, /*properties=*/nullptr), 0);
    Variant module;
    EXPECT_LT(values->GetValue(pyModule, &module), 0);
    ComPtr<IArray> records;
    EXPECT_LT(arguments.Query<IPythonAdapterFunctionArguments>()->get_ParameterInfo(&records), 0);
    // The arguments can still be saved and shown.
    ComPtr<IUnknown> copy;
    EXPECT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
    ComPtr<IJSONObject> json;
    EXPECT_EQ(values->ToJSON(&json), S_OK);
    EXPECT_LT(CreateArguments(python, {}).Query<IRasterFunctionArguments2>()->FromJSON(json, /*mapper=*/nullptr), 0);
  }
  // Failed calls alone would not prove that the code did not run before the error. The absent
  // trace does.
  EXPECT_FALSE(FileExists(trace));

  const String inside = Write(text, u"inside/Own.py");
  // The setting refuses this module although its folder is trusted. ClassName is needed because
  // the file is called Own.py but contains the class Module.
  const auto blocked =
      CreateArguments(python, {{u"PythonModule", inside}, {u"ClassName", u"Module"}, {u"BlockUntrustedModules", true}});
  Variant module;
  EXPECT_EQ(blocked->GetValue(pyModule, &module), E_ACCESSDENIED);

  // A template's own setting also applies to its nested functions, even while it is being read.
  const auto read = [&](bool blocks) {
    // The property is set before FromJSON, because reading the nested function already loads its
    // module: below, reading without the block is enough to leave the trace.
    const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    const ComPtr<IPropertySet> properties = MakePropertySet();
    properties->SetProperty(u"BlockUntrustedModules", Variant(blocks));
    chain->put_Properties(properties);
    const String function =
        u"{\"rasterFunction\": \"PythonAdapter\", \"rasterFunctionArguments\": {\"ClassName\": \"Module\", "
        u"\"PythonModule\": \"" +
        inside + u"\"}}";
    return chain->FromJSON(ParseJSONObject(u"{\"rasterFunction\": \"Identity\", \"rasterFunctionArguments\": "
                                           u"{\"Raster\": " +
                                           function + u"}}"),
                           /*mapper=*/nullptr);
  };
  // The blocked read must come first. After a successful one the trace would exist and could no
  // longer show that nothing ran.
  EXPECT_LT(read(/*blocks=*/true), 0);
  EXPECT_FALSE(FileExists(trace));
  EXPECT_EQ(read(/*blocks=*/false), S_OK) << ToUtf8(ErrorText());
  EXPECT_TRUE(FileExists(trace));
  // Without deleting the trace, the last check would find the one from the template.
  DeleteFile(trace);
  // The refusal is not remembered. The same arguments object loads the module once the setting is
  // off.
  blocked->PutValue(u"BlockUntrustedModules", Variant(false));
  EXPECT_EQ(blocked->GetValue(pyModule, &module), S_OK) << ToUtf8(ErrorText());
  EXPECT_TRUE(FileExists(trace));
}

TEST_F(Python, ImportsOnlyFromTheModulesOwnFolder) {
  const String trace = PathOf(u"trace");  // exists if code from another folder has run
  const std::string evil = "open('" + ToUtf8(trace) + "', 'w')\n";
  Write(evil, u"outside/helper.py");
  Write(evil, u"outside/package/__init__.py");
  // The folders are trusted one by one and not with Trust, which would include `outside`.
  for (const char16_t* folder : {u"a", u"b", u"c"}) {
    MakeFolder(PathOf(folder));
    ASSERT_EQ(TrustPythonFolder(PathOf(folder)), S_OK);
  }
  // Returns the name that the class gives itself or, after a failure, the error text, so one
  // function serves both kinds of checks.
  const auto describe = [&](const String& module) {
    ComPtr<IPropertySet> about;
    // ClassName is given since some of the files below are not called Own.py.
    const HRESULT result = CreateArguments(python, {{u"PythonModule", module}, {u"ClassName", u"Own"}})
                               .Query<IPythonAdapterFunctionArguments>()
                               ->get_FunctionInfo(&about);
    return Failed(result) ? ToUtf8(ErrorText()) : ToUtf8(To<String>(PropertyOf(about, u"Name")));
  };
  // Files with the same name in two folders are different modules.
  const std::string own = "import helper\nclass Own:\n  def function_info(self): return {'Name': helper.name}";
  Write("name = 'a'", u"a/helper.py");
  Write("name = 'b'", u"b/helper.py");
  const String a = Write(own, u"a/Own.py"), b = Write(own, u"b/Own.py"), c = Write(own, u"c/Own.py");
  EXPECT_EQ(describe(a), "a");
  EXPECT_EQ(describe(b), "b");
  // Python normally keeps one module per name. Asking for the first folder again shows that the
  // `helper` of the second has not taken its place.
  EXPECT_EQ(describe(a), "a");
  // Folder c has no helper.py yet. The helpers already loaded from a and b must not be found in
  // their place.
  EXPECT_NE(describe(c).find("No module named 'helper'"), std::string::npos) << describe(c);

  // Links must not import code from other folders.
  std::filesystem::create_symlink(ToNative(PathOf(u"outside/helper.py")), ToNative(PathOf(u"c/helper.py")));
  std::filesystem::create_directory_symlink(ToNative(PathOf(u"outside/package")), ToNative(PathOf(u"c/package")));
  EXPECT_NE(describe(c).find("not trusted"), std::string::npos) << describe(c);
  // Importing a package runs its __init__.py, so a linked folder needs the same check as a linked
  // file.
  EXPECT_NE(describe(Write("import package\nclass Own: pass", u"c/Other.py")).find("not trusted"), std::string::npos);
  EXPECT_FALSE(FileExists(trace));

  // The name of the class may come from a document, so it must really be a class.
  const String calls = Write("from os import getpid as Own", u"a/Calls.py");
  EXPECT_NE(describe(calls).find("no class Own"), std::string::npos) << describe(calls);

  // Threads that load modules at the same time each get their own.
  std::vector<std::thread> threads;
  std::atomic<int> wrong{0};
  // Threads with even numbers load from a, the others from b. `i` is captured by value because the
  // loop changes it while the threads run. Each wrong name adds 1 to the counter, which is read
  // after all threads have been joined.
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&, i] { wrong += describe(i % 2 == 0 ? a : b) != (i % 2 == 0 ? "a" : "b"); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST_F(Python, ReloadsChangedFiles) {
  const auto describe = [&](const String& module) {
    const auto arguments =
        CreateArguments(python, {{u"PythonModule", module}}).Query<IPythonAdapterFunctionArguments>();
    ComPtr<IPropertySet> about;
    const HRESULT result = arguments->get_FunctionInfo(&about);
    return Failed(result) ? String(u"failed") : To<String>(PropertyOf(about, u"Name"));
  };
  EXPECT_EQ(describe(Trust("class Sum:\n  def function_info(self): return {'Name': 'one'}")), u"one");
  // Both texts have the same length, so the size of the file does not show the change.
  EXPECT_EQ(describe(Trust("class Sum:\n  def function_info(self): return {'Name': 'two'}")), u"two");

  // Files that it imports are reloaded, too.
  const auto describeImported = [&](const std::string& name, std::chrono::seconds later) {
    const String helper = Write("name = '" + name + "'", u"naming.py");
    // The two helper texts are equally long as well. Setting the time five seconds ahead gives the
    // second one a clearly different time, even where times are compared in whole seconds.
    std::filesystem::last_write_time(ToNative(helper), std::filesystem::file_time_type::clock::now() + later);
    return describe(Trust("import naming\nclass Sum:\n  def function_info(self): return {'Name': naming.name}"));
  };
  EXPECT_EQ(describeImported("one", std::chrono::seconds(0)), u"one");
  EXPECT_EQ(describeImported("two", std::chrono::seconds(5)), u"two");

  // A module that failed to load is loaded again.
  const String module = Trust("import missing_for_now");
  // The same arguments object is used to the end of the test, so the failure must not stick to it.
  // Reading the module directly gives E_PYTHON, whereas Bind reports a failed import as
  // E_PYTHON_MODULE.
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}});
  Variant loaded;
  EXPECT_EQ(arguments->GetValue(pyModule, &loaded), E_PYTHON);
  EXPECT_EQ(arguments->GetValue(pyModule, &loaded), E_PYTHON);
  Write("", u"missing_for_now.py");  // next to the module
  // The first text had no class at all. The folder is still trusted, so Write suffices.
  Write("import missing_for_now\nclass Sum: pass", u"Sum.py");
  EXPECT_EQ(arguments->GetValue(pyModule, &loaded), S_OK) << ToUtf8(ErrorText());
}

// The argument `model` marks a class that takes long to load. Functions with the same arguments share its object, even
// for other rasters, until the file of the class changes.
TEST_F(Python, SharesModelsWithinAThread) {
  const String module = Trust("class Sum: pass");
  // Creates new arguments for each call and returns the Python object they use. Equal pointers
  // therefore mean that the object is shared.
  const auto moduleOf = [&](const Named& more) {
    Named values{{u"PythonModule", module}};
    values.insert(values.end(), more.begin(), more.end());
    Variant loaded;
    EXPECT_EQ(CreateArguments(python, values)->GetValue(pyModule, &loaded), S_OK) << ToUtf8(ErrorText());
    return ObjectOf<IPyModule>(loaded);
  };
  // `first` is held until the end of the test. Otherwise its memory could be used for a later
  // object, and the comparisons of pointers would mean nothing.
  const auto first = moduleOf({{u"model", u"a"}, {u"Raster", ValueOf(MakeRandomRasterWithHoles())}});
  EXPECT_EQ(first, moduleOf({{u"model", u"a"}, {u"Raster", ValueOf(MakeRandomRasterWithHoles(2))}}));
  EXPECT_NE(first, moduleOf({{u"model", u"b"}}));
  // Without `model`, even equal arguments get an object of their own.
  EXPECT_NE(moduleOf({}), moduleOf({}));
  std::thread([&] { EXPECT_NE(first, moduleOf({{u"model", u"a"}})); }).join();
  std::filesystem::last_write_time(ToNative(module),
                                   std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  EXPECT_NE(first, moduleOf({{u"model", u"a"}}));
}

// To find the shared object of a class with a model, its arguments are converted to JSON, which reads the names of
// datasets in the chain. This must not deadlock with an edit of the chain.
TEST_F(Python, DescribesItsClassWhileItIsBoundAgain) {
  // The input is itself the output of a function, so that the arguments contain a chain with
  // datasets whose names are read.
  const auto raster = Apply("IdentityFunction", {{u"Raster", ValueOf(MakeRandomRasterWithHoles())}});
  const auto arguments =
      CreateArguments(python, {{u"PythonModule", Trust(sum)}, {u"model", u"a"}, {u"raster", ValueOf(raster)}});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction(python), arguments.Query<IUnknown>(), dataset), S_OK);
  std::atomic<bool> isEdited{false};
  // Asks for the description without pause until the edits are done. A deadlock would show as a
  // test that does not end.
  const std::jthread asks([&] {
    while (!isEdited) {
      ComPtr<IPropertySet> about;
      EXPECT_EQ(arguments.Query<IPythonAdapterFunctionArguments>()->get_FunctionInfo(&about), S_OK);
    }
  });
  for (int edit = 0; edit < 30; ++edit) {
    // The offset is one of the arguments that decide which object is shared, so each edit makes
    // the adapter look for another one.
    arguments->PutValue(u"offset", Variant(edit));
    // This must not be an ASSERT. Leaving the test early would skip setting isEdited, and the
    // destructor of the thread would wait for its loop forever.
    EXPECT_EQ(dataset.Query<IFunctionRasterDataset>()->Refresh(), S_OK) << ToUtf8(ErrorText());
  }
  isEdited = true;
}

// Loading a class with a large model takes long. Meanwhile, the dataset can be read.
TEST_F(Python, CanBeReadWhileItIsReloaded) {
  // The class appends file names directly to `folder`, so the path must end with a separator. With
  // an offset, `initialize` creates the file `begun` and waits up to 10 seconds for the file
  // `read`. Without one it returns at once, which lets the first binding finish quickly.
  const String module = Trust("folder = '" + ToUtf8(PathOf(u"")) + "'" + R"(
import os, time
class Sum:
    def parameter_info(self):
        return [{"name": "raster", "dataType": "raster"}]
    def configuration(self, arguments):
        return {"_noUpdatePixels": True}  # the class has no update_pixels
    def initialize(self, arguments):
        if arguments.get("offset"):
            open(folder + "begun", "w").close()
            end = time.time() + 10
            while not os.path.exists(folder + "read") and time.time() < end:
                time.sleep(0.001)
)");
  const auto raster = MakeRandomRasterWithHoles();
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}, {u"Raster", ValueOf(raster)}});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(CreateFunction(python), arguments.Query<IUnknown>(), dataset), S_OK);
  arguments->PutValue(u"offset", Variant(1));
  std::atomic<bool> isEdited{false};
  // The refresh runs in a second thread because it waits in `initialize`. The loop below also ends
  // when isEdited is set, so a refresh that fails early does not hang the test.
  const std::jthread editor([&] {
    EXPECT_EQ(dataset.Query<IFunctionRasterDataset>()->Refresh(), S_OK) << ToUtf8(ErrorText());
    isEdited = true;
  });
  while (!FileExists(PathOf(u"begun")) && !isEdited) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // The file `read` is written only after this call. If reading had to wait for the refresh,
  // `initialize` would give up after its 10 seconds, isEdited would be true, and the next check
  // would fail instead of the test hanging.
  Read(dataset->FullRaster());
  EXPECT_FALSE(isEdited);
  // Releases the class from its wait, so that the editor can be joined at the end of the test.
  Write("", u"read");
}

// ---- documents

TEST_F(Python, StoresPathsInTheirShortForm) {
  const String module = Trust(sum, u"project/Sum.py");
  // AllowQuickOpen is a setting of the host, which documents do not contain.
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}, {u"AllowQuickOpen", 1}});
  // The base path is the module's own folder, so only the file name remains in the JSON. The
  // property of the arguments keeps the full path, as checked below.
  arguments.Query<IRelativePathSupport>()->put_BasePath(PathOf(u"project").c_str());
  ComPtr<IJSONObject> json;
  ASSERT_EQ(arguments.Query<IRasterFunctionArguments2>()->ToJSON(&json), S_OK);
  String path, name;
  // ClassName was not set. The stored document nevertheless names the class, derived from Sum.py.
  EXPECT_TRUE(TryGet(json, u"PythonModule", path) && TryGet(json, u"ClassName", name));
  EXPECT_EQ(path, u"Sum.py");
  EXPECT_EQ(name, u"Sum");
  Variant member;
  EXPECT_TRUE(TryGet(json, parameterInfo, member));
  EXPECT_EQ(To<String>(PropertyOf(arguments.Query<IPropertySet>(), u"PythonModule")), module);

  const auto options = Create<IItemPathOptions>(CLSID_ItemPathOptions);
  // Asks again with the current options, which add up: the last list is of folders that are
  // missing, and there are none.
  const auto list = [&] {
    ComPtr<IStringArray> paths;
    EXPECT_EQ(arguments.Query<IItemPaths2>()->GetPathsEx(options, &paths), S_OK);
    return ElementsOf(paths.Get());
  };
  EXPECT_EQ(list(), std::vector{module});
  options->put_Folders(VARIANT_TRUE);
  EXPECT_EQ(list(), std::vector{PathOf(u"project")});
  options->put_OnlyMissing(VARIANT_TRUE);
  EXPECT_TRUE(list().empty());

  // The stored declarations of the class are available without its file.
  arguments.Query<IRelativePathSupport>()->put_BasePath(nullptr);
  ComPtr<IUnknown> copy;
  // The copy must be made while the file exists, since it has to bring the declarations along.
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
  DeleteFile(module);
  ComPtr<IArray> records;
  std::int32_t count = 0;
  ASSERT_EQ(copy.Query<IPythonAdapterFunctionArguments>()->get_ParameterInfo(&records), S_OK) << ToUtf8(ErrorText());
  records->get_Count(&count);
  // These are raster, more, offset and settings.
  EXPECT_EQ(count, 4);
}

TEST_F(Python, ShowsACheckerboardIfAStoredFunctionCannotRun) {
  const String module = Trust(sum);
  // All 120 pixels have the same value, so any difference in the output comes from the
  // checkerboard.
  const auto raster = MakeRaster({.columns = 40, .rows = 3, .type = rstU8, .bands = {Values(120, 7.0)}});
  const auto function = CreateFunction(python);
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}, {u"raster", ValueOf(raster)}});
  // The function is bound once before it is stored. This sets it apart from the new function at
  // the end, which fails with the same arguments.
  ASSERT_EQ(function->Bind(arguments), S_OK) << ToUtf8(ErrorText());
  ComPtr<IUnknown> stored;
  ASSERT_EQ(CloneThroughStream(function.Query<IUnknown>(), stored), S_OK);
  DeleteFile(module);
  const auto missing = CreateArguments(python, {{u"PythonModule", module}, {u"raster", ValueOf(raster)}});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(stored.Query<IRasterFunction>(), missing, dataset), S_OK) << ToUtf8(ErrorText());
  // The message calls the module a raster.
  EXPECT_NE(ToUtf8(ErrorText()).find("Missing raster: [" + ToUtf8(module) + "]"), std::string::npos);
  const Values values = Read(dataset->FullRaster());
  // The first and the last pixel of the first row are 39 columns apart and lie in fields of
  // different color.
  EXPECT_NE(values[0], values[39]);
  // A function that was not stored reports the missing module as an error, so that a new mistake
  // is not hidden behind a pattern.
  EXPECT_EQ(CreateFunction(python)->Bind(missing), E_PYTHON_MODULE);
}

TEST_F(Python, StoredFunctionsKeepTheirKeyProperties) {
  const String module = Trust(sum);
  const String raster =
      Store(u"a.tif", {.columns = 4, .rows = 3, .type = rstU8, .bands = {Values(12, 7.0), Values(12, 8.0)}});
  // The properties are set on the dataset before binding, so that the function can take them over
  // from its input.
  ASSERT_EQ(Open(u"a.tif")->SetProperty(u"Owner", Variant(u"us")), S_OK);
  ASSERT_EQ(Open(u"a.tif")->SetBandProperty(u"BandName", 1, Variant(u"y")), S_OK);
  const auto function = CreateFunction(python);
  const auto arguments = CreateArguments(python, {{u"PythonModule", module}, {u"raster", raster}});
  ASSERT_EQ(function->Bind(arguments), S_OK) << ToUtf8(ErrorText());
  ComPtr<IUnknown> stored, storedArguments;
  ASSERT_EQ(CloneThroughStream(function.Query<IUnknown>(), stored), S_OK);
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), storedArguments), S_OK);
  // From here on the class cannot be loaded, so the properties below must come from what was
  // stored.
  DeleteFile(module);
  ASSERT_EQ(stored.Query<IRasterFunction>()->Bind(storedArguments), S_OK) << ToUtf8(ErrorText());
  const auto properties = stored.Query<IRasterKeyProperties>();
  // A negative band stands for the raster as a whole.
  const auto textOf = [&](const char16_t* name, std::int32_t band) {
    Variant value;
    if (band < 0) properties->GetProperty(name, &value);
    else properties->GetBandProperty(name, band, &value);
    return To<String>(value);
  };
  EXPECT_EQ(textOf(u"Owner", -1), u"us");
  // The class describes no name of its own, so its class name is used.
  EXPECT_EQ(textOf(u"FunctionName", -1), u"Sum");
  EXPECT_EQ(textOf(u"BandName", 1), u"y");
}

// ---- features

TEST_F(Python, FindsFeaturesInPixels) {
  // Both methods return JSON as text here, while the classes of the next test return dicts. The
  // ring counts in pixels from the upper left corner of the block that the class gets, with y
  // growing downwards.
  const String module = Trust(R"(
import json
class Boxes:
    def parameter_info(self):
        return [{"name": "raster", "dataType": "raster"}]
    def fields(self):
        return ' {"fields": [{"name": "FID", "type": "oid"}, {"name": "Sum", "type": "double"}, {"name": "Shape", "type": "geometry"}]}'
    def vectorize(self, inputs, configuration):
        ring = [[1, 0], [3, 0], [3, 2], [1, 2], [1, 0]]
        return json.dumps({"geometryType": "toviGeometryPolygon",
                           "fields": [{"name": "ID", "type": "oid"}, {"name": "Sum", "type": "double"}, {"name": "Shape", "type": "geometry"}],
                           "features": [{"attributes": {"ID": 1, "Sum": float(inputs["raster"].pixels[0].sum())},
                                         "geometry": {"rings": [ring]}}]})
)",
                              u"Boxes.py");
  const auto raster = MakeRaster({.columns = 4,
                                  .rows = 4,
                                  .type = rstU8,
                                  .bands = {Values(16, 2.0)},
                                  .left = 100,
                                  .top = 50,
                                  .cellSize = 10,
                                  .reference = "EPSG:32633"});
  const auto function = CreateFunction(python);
  ASSERT_EQ(function->Bind(CreateArguments(python, {{u"PythonModule", module}, {u"raster", ValueOf(raster)}})), S_OK);
  const auto vectorizing = function.Query<IVectorizationFunction>();
  ComPtr<IRecordSet> features;
  // The window is given in pixels. Columns 1 to 3 and rows 1 and 2 lie in it completely; column 4
  // and row 3 are cut.
  ASSERT_EQ(vectorizing->Vectorize({1, 1, 4.9, 3.5}, raster, &features), S_OK) << ToUtf8(ErrorText());
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(features->get_Cursor(/*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  ASSERT_EQ(cursor->Next(&row), S_OK);
  Variant total, shape;
  // The index follows the order of the declared fields: ID, Sum, Shape.
  row->get_Value(1, &total);
  row->get_Value(2, &shape);
  EXPECT_EQ(To<double>(total), 12);  // 3 x 2 pixels with the value 2; the window has only parts of others
  ComPtr<IEnvelope> box;
  ObjectOf<IGeometry>(shape)->get_Envelope(&box);
  // The ring starts at x = 1 in a window that starts at column 1, which makes column 2 of the
  // raster and 100 + 20 = 120 on the map. Its y from 0 to 2 becomes rows 1 to 3, so the box
  // reaches from 40 down to 20.
  EXPECT_EQ(CoordsOf(box).xmin, 100 + 2 * 10);
  EXPECT_EQ(CoordsOf(box).ymax, 50 - 1 * 10);
  EXPECT_EQ(CoordsOf(box).ymin, 50 - 3 * 10);
}

// Mistakes in a class's features cause a message, too. If no field is declared for their shapes, they get one.
TEST_F(Python, RefusesInvalidFeatures) {
  // `place` begins with a comma because it is appended to `number` in the list of fields.
  const std::string number = R"({"name": "Sum", "type": "double"})",
                    place = R"(, {"name": "Place", "type": "geometry"})";
  const std::string geometry = R"("geometry": {"x": 1, "y": 2})";
  const std::string feature = R"(return {"features": [{"attributes": {"Sum": 5.0}, )" + geometry + "}]}";
  // An empty message marks the cases that must succeed. The others name a part of the expected
  // error.
  const struct {
    std::string fields, geometryType, vectorize;
    const char* message;
  } cases[] = {
      {number + place, "1", feature, ""},
      {number, "1", feature, ""},
      {R"({"name": "Sum", "type": "number"})", "1", feature, "line 6: TypeError: type is one of int16,"},
      {number, "'point'", feature, "line 8: TypeError: geometry_type returns 1 for points"},
      {number, "1", R"({"features": []})", "line 9: TypeError: vectorize returns {\"features\""},
      {number, "1", "return []", "line 10: TypeError: vectorize returns {\"features\""},
      {number, "1", R"(return {"features": [{"properties": {"Sum": 5.0}}]})", "line 10: TypeError: A feature has no"},
      {number, "1", R"(return {"features": [{"geometry": [1, 2]}]})", "line 10: TypeError: geometry is a dict"},
      {number, "1", R"(return {"features": [{"attributes": {"Sum": object()}}]})",
       "line 10: TypeError: vectorize returns"},
      {number, "1", R"(return {"features": [{"attributes": {"Sum": "much"}}]})", "Sum: The value does not fit"},
      {number, "1", R"(return {"features": [{"attributes": {"Total": 5.0}}]})",
       "Total: The method fields names no such field."}};
  for (const auto& c : cases) {
    const String module = Trust(R"(class Sum:
  def parameter_info(self):
    return [{"Name": "Raster", "DataType": "Raster"}]

  def fields(self):
    return {"fields": [)" + c.fields +
                                R"(]}
  def geometry_type(self):
    return )" + c.geometryType +
                                R"(
  def vectorize(self, inputs, configuration):
    )" + c.vectorize);
    const auto raster = MakeRandomRasterWithHoles();
    const auto function = CreateFunction(python);
    ASSERT_EQ(function->Bind(CreateArguments(python, {{u"PythonModule", module}, {u"Raster", ValueOf(raster)}})), S_OK);
    const auto finder = function.Query<IVectorizationFunction>();
    ComPtr<IFields> fields;
    ComPtr<IRecordSet> features;
    ClearErrors();
    // Vectorize is called only if the fields are valid, so an error in them is not replaced by a
    // later one.
    const bool isFound =
        Succeeded(finder->GetFields(&fields)) && Succeeded(finder->Vectorize({0, 0, 4, 4}, raster, &features));
    EXPECT_EQ(isFound, !*c.message) << ToUtf8(ErrorText());
    // An empty message is found in any text, so this also holds for the cases that succeed.
    EXPECT_NE(ToUtf8(ErrorText()).find(c.message), std::string::npos) << ToUtf8(ErrorText());
    if (!isFound) continue;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(features->get_Cursor(/*recycling=*/VARIANT_FALSE, &cursor), S_OK);
    ASSERT_EQ(cursor->Next(&row), S_OK);
    Variant shape;
    // The shape has index 1 in both successful cases: as the declared field Place, or as the field
    // that is added after Sum.
    row->get_Value(1, &shape);
    EXPECT_TRUE(ObjectOf<IGeometry>(shape));
  }
}

}  // namespace
}  // namespace tovi::test
