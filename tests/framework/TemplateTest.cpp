/*
 * Checks function templates, which nest raster functions and leave named variables open until they
 * are bound. Most tests build a small arithmetic chain, bind it with Compute to rasters of a
 * single cell, and compare one number, so a wrong order or a lost argument shows at once. The
 * middle part sends chains through streams, XML, JSON and files, and computes with what comes
 * back. The last part looks at the variables alone, at objects that contain themselves, at nesting
 * that is too deep, and at environment settings. Errors collect in a shared list, so it is cleared
 * before a test examines its text.
 */
#include "platform/toolkit/arguments/Template.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/host/datasets/Names.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Xml.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "tests/Queries.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

namespace fs = std::filesystem;

// Without a value the variable is open, and binding has to supply one. With a value, that value is
// the default.
ComPtr<IRasterFunctionVariable2> MakeVariable(const char16_t* name, Variant value = {}) {
  const auto variable = Create<IRasterFunctionVariable2>(CLSID_RasterFunctionVariable);
  variable->put_Name(name);
  variable->put_Value(value);
  return variable;
}

ComPtr<IRasterFunctionTemplate> MakeTemplate(const char* function, const Named& arguments) {
  const auto made = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  made->put_Function(CreateFunction(function));
  made->put_Arguments(CreateArguments(function, arguments));
  return made;
}

ComPtr<Raster> Cell(double value) { return MakeRaster({.columns = 1, .rows = 1, .bands = {{value}}}); }

ComPtr<IPropertySet> Set(const Named& values) {
  const auto set = MakePropertySet();
  for (const auto& [name, value] : values) set->SetProperty(name, value);
  return set;
}

// Returns the single pixel that the template computes from the values.
double Compute(const ComPtr<IRasterFunctionTemplate>& chain, IUnknown* source) {
  // Errors of earlier calls would otherwise end up in the text that is thrown below.
  ClearErrors();
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(MakeFunctionDataset(chain.Query<IRasterFunction>(), source, dataset)))
    throw std::runtime_error(ToUtf8(ErrorText()));
  return Read(dataset->FullRaster())[0].value();
}

// (A - B) * 2 + A
ComPtr<IRasterFunctionTemplate> MakeChain() {
  // A is one object in two places of the chain, and a value that is given once has to reach both.
  const auto a = MakeVariable(u"A"), b = MakeVariable(u"B");
  // Operation 2 is the difference and 3 the product. The outermost function leaves the operation
  // out and adds.
  const auto difference = MakeTemplate("ArithmeticFunction", {{u"Raster", a}, {u"Raster2", b}, {u"Operation", 2}});
  const auto doubled =
      MakeTemplate("ArithmeticFunction", {{u"Raster", difference}, {u"Raster2", 2}, {u"Operation", 3}});
  return MakeTemplate("ArithmeticFunction", {{u"Raster", doubled}, {u"Raster2", a}});
}

TEST(TemplateTest, BindsNamedVariablesInNestedTemplates) {
  const auto chain = MakeChain();
  // With 7 for A and 4 for B, this is (7 - 4) * 2 + 7 = 13. The next call passes only a 5 for B
  // and gives (7 - 5) * 2 + 7 = 11.
  EXPECT_EQ(Compute(chain, Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}})), 13);
  // Argument names are not case-sensitive, and arguments that are not passed again keep their values.
  EXPECT_EQ(Compute(chain, CreateArguments("RasterFunctionArguments", {{u"b", ValueOf(Cell(5))}})), 11);
}

TEST(TemplateTest, AcceptsARasterInsteadOfArguments) {
  // A raster that is passed alone becomes the value of the variable named Raster, while Amount
  // keeps its default of 3. A cell of 1 therefore gives 4.
  const auto chain = MakeTemplate("ArithmeticFunction",
                                  {{u"Raster", MakeVariable(u"Raster")}, {u"Raster2", MakeVariable(u"Amount", 3)}});
  EXPECT_EQ(Compute(chain, Cell(1)->Identity()), 4);
  EXPECT_EQ(Compute(chain, Cell(2)->Identity()), 5) << "the raster of the first Bind is kept";
}

TEST(TemplateTest, CanReplaceAnyRaster) {
  const auto bound = CreateFunction("ArithmeticFunction");
  // This function is bound before it becomes an argument and computes 3 + 4 = 7. The template
  // around it makes 17 of that, and the outermost function 117.
  ASSERT_EQ(bound->Bind(CreateArguments("ArithmeticFunction", {{u"Raster", ValueOf(Cell(3))}, {u"Raster2", 4}})), S_OK);
  const auto inner = MakeTemplate("ArithmeticFunction", {{u"Raster", bound}, {u"Raster2", 10}});
  for (const Variant& raster : {Variant(inner), Variant(MakeVariable(u"A", inner))})
    EXPECT_EQ(Read(Apply("ArithmeticFunction", {{u"Raster", raster}, {u"Raster2", 100}}))[0], 117);
  Variant name;  // for a variable, the value of a template is the name of its output
  ComPtr<IUnknown> opened;
  ASSERT_EQ(inner.Query<IRasterFunctionVariable>()->get_Value(&name), S_OK);
  ASSERT_EQ(ObjectOf<IName>(name)->Open(&opened), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(Read(opened.Query<BasicRasterDataset>()->FullRaster())[0], 17);
}

// A function object computes with its last binding. Datasets of earlier bindings must keep their results.
TEST(TemplateTest, ComputesForSeveralDatasetsAtOnce) {
  // The cases below cover a plain function, a template, a template inside another, one inside a
  // variable, and a variable in a list. The number beside each is what it adds to the cell.
  const auto inner = MakeTemplate("ArithmeticFunction", {{u"Raster", MakeVariable(u"Raster")}, {u"Raster2", 10}});
  const auto list = MakeObjectArray();
  list->Add(MakeVariable(u"Raster"));
  const auto plain = CreateFunction("IdentityFunction");
  const auto dataset = [](IRasterFunction* function, double value) {
    ComPtr<BasicRasterDataset> made;
    EXPECT_EQ(MakeFunctionDataset(function, Cell(value)->Identity(), made), S_OK) << ToUtf8(ErrorText());
    return made->FullRaster();
  };
  const struct {
    ComPtr<IRasterFunction> function;
    double added;
  } cases[] = {
      {plain, 0},
      {inner.Query<IRasterFunction>(), 10},
      {MakeTemplate("ArithmeticFunction", {{u"Raster", inner}, {u"Raster2", 100}}).Query<IRasterFunction>(), 110},
      {MakeTemplate("ArithmeticFunction", {{u"Raster", MakeVariable(u"Any", inner)}, {u"Raster2", 100}})
           .Query<IRasterFunction>(),
       110},
      {MakeTemplate("ArithmeticFunction", {{u"Raster", list}, {u"Raster2", 1}}).Query<IRasterFunction>(), 1},
  };
  for (const auto& [function, added] : cases) {
    // All three are bound before the first one is read, so the function was last bound to the cell
    // 3. A dataset that shared that state would return 3 plus the addend each time.
    const auto first = dataset(function, 1), second = dataset(function, 2), third = dataset(function, 3);
    EXPECT_EQ(Read(first)[0], 1 + added);
    EXPECT_EQ(Read(second)[0], 2 + added);
    EXPECT_EQ(Read(third)[0], 3 + added);
    // Updating the first dataset makes it look at its function again. It must find its own input,
    // the cell 1, and must not disturb the second.
    ASSERT_EQ(Query<IFunctionRasterDataset>(static_cast<IRasterDataset*>(first->view.Dataset()))->Update(), S_OK);
    EXPECT_EQ(Read(first)[0], 1 + added);
    EXPECT_EQ(Read(second)[0], 2 + added);
  }
}

TEST(TemplateTest, NamesTheArgumentWithoutAValue) {
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(MakeFunctionDataset(MakeChain().Query<IRasterFunction>(), Set({{u"A", ValueOf(Cell(7))}}), dataset),
            E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Raster2: The variable B has no value."), String::npos);
  const auto unknown = Create<IRasterFunction>(CLSID_RasterFunctionTemplate);
  // A template without a function cannot be bound yet, which is reported as pending and not as a
  // wrong argument.
  EXPECT_EQ(unknown->Bind(MakePropertySet()), E_PENDING);
}

TEST(TemplateTest, NamesTheFunctionThatLacksAnArgument) {
  // The inner function lacks its second operand. The error has to blame it and not the slope
  // function, which received all that it needs.
  const auto inner = MakeTemplate("ArithmeticFunction", {{u"Raster", ValueOf(Cell(7))}});
  const auto outer = MakeTemplate("SlopeFunction", {{u"DEM", inner}});
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(MakeFunctionDataset(outer.Query<IRasterFunction>(), MakePropertySet(), dataset), E_INVALIDARG);
  const std::vector<ErrorStep> steps = ErrorSteps();
  // The steps run from the outermost function inwards: the first tells where in the chain the
  // problem lies, the last what it is.
  ASSERT_EQ(steps.size(), 2u) << ToUtf8(ErrorText());
  EXPECT_EQ(steps[0].Place(), u"Slope Function: DEM");
  EXPECT_EQ(steps[1].Text(), u"Arithmetic Function: Raster2: It is missing. It takes a raster or a number.");
  EXPECT_EQ(steps[1].code, E_INVALIDARG);
}

TEST(TemplateTest, ListsTheValuesOfAChoice) {
  // An unknown name and an unknown number take different ways through the conversion, yet both
  // have to end with the list of allowed values.
  for (const Variant& wrong : {Variant(u"Plus"), Variant(99)}) {
    const auto sum =
        MakeTemplate("ArithmeticFunction", {{u"Raster", ValueOf(Cell(7))}, {u"Raster2", 1}, {u"Operation", wrong}});
    ComPtr<BasicRasterDataset> dataset;
    ClearErrors();
    EXPECT_LT(MakeFunctionDataset(sum.Query<IRasterFunction>(), MakePropertySet(), dataset), 0);
    EXPECT_NE(ErrorText().find(u" is not allowed. It takes one of Sum (1), Difference (2)"), String::npos)
        << ToUtf8(ErrorText());
  }
}

// ---- documents

String ToXml(IUnknown* object) {
  String text;
  EXPECT_EQ(SaveAsXmlString(object, u"Object", text), S_OK);
  return text;
}
String ToJson(IUnknown* object) {
  ComPtr<IUnknown> json;
  String text;
  EXPECT_EQ(ObjectToJSON(object, json), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(TextOf(json, text), S_OK);
  return text;
}
// Return a new object, read back from each format.
ComPtr<IUnknown> ThroughStream(IUnknown* object) {
  ComPtr<IUnknown> copy;
  EXPECT_EQ(CloneThroughStream(object, copy), S_OK);
  return copy;
}
ComPtr<IUnknown> ThroughXml(IUnknown* object) {
  ComPtr<IUnknown> copy;
  EXPECT_EQ(LoadFromXmlString(ToXml(object), copy), S_OK) << ToUtf8(ErrorText());
  return copy;
}
ComPtr<IUnknown> ThroughJson(IUnknown* object) {
  ComPtr<IUnknown> copy;
  // The object is written to text and parsed again, so nothing can survive merely by being held in
  // memory.
  EXPECT_EQ(ObjectFromJSON(ParseJSONObject(ToJson(object)), nullptr, copy), S_OK) << ToUtf8(ErrorText());
  return copy;
}

// The parameter is one of the three functions above. Each test of this suite runs once per format,
// and GetParam()(x) sends x through it.
class TemplateForms : public ::testing::TestWithParam<ComPtr<IUnknown> (*)(IUnknown*)> {};
INSTANTIATE_TEST_SUITE_P(Forms, TemplateForms, ::testing::Values(ThroughStream, ThroughXml, ThroughJson));

TEST_P(TemplateForms, ComputeTheSameAndAreWrittenTheSame) {
  const auto chain = MakeChain();
  const String aliases[] = {u"First", u"Second"};
  chain->put_Help(u" how ");
  chain->put_FunctionType(toviFunctionGroup);  // for groups of rasters, a higher type than for single ones
  chain->put_Thumbnail(Variant(2.5));
  chain->put_Definition(u"d");       // a text that the functions inside can read
  chain->put_Group(u" GroupName ");  // this and the next are names of catalog fields
  chain->put_Tag(u" Tag ");
  chain->put_ThumbnailEx(u"picture");
  chain->put_Properties(Set({{u"Source", u"survey"}}));
  chain.Query<IRasterFunctionVariable>()->put_Aliases(MakeStringArray(aliases));
  // The copy, and not the original, is the basis of the comparisons below. The first trip may
  // change the form, for example by trimming texts, but a second one must not change anything
  // more.
  const auto copy = GetParam()(chain).Query<IRasterFunctionTemplate>();
  ASSERT_TRUE(copy);
  EXPECT_EQ(Saved(GetParam()(copy)), Saved(copy));
  EXPECT_EQ(ToXml(GetParam()(copy)), ToXml(copy));
  EXPECT_EQ(ToJson(GetParam()(copy)), ToJson(copy));

  ComPtr<IPropertySet> properties;
  copy->get_Properties(&properties);
  EXPECT_TRUE(IsEqual(PropertyOf(properties, u"Source"), Variant(u"survey")));
  // The properties are removed from both, because the set that came through JSON has one more
  // entry than the original.
  copy->put_Properties(nullptr);  // JSON adds the type to a set
  chain->put_Properties(nullptr);
  EXPECT_EQ(ToXml(copy), ToXml(chain));
  EXPECT_EQ(Compute(copy, Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}})), 13);
}

TEST_P(TemplateForms, LeaveOutTheRasterOfTheLastUse) {
  const auto chain = MakeTemplate("ArithmeticFunction", {{u"Raster", MakeVariable(u"Raster")}, {u"Raster2", 3}});
  // This leaves the raster 1 in the variable. The stored form must not carry it along, so the copy
  // takes the new raster and gives 2 + 3 = 5 instead of 4.
  EXPECT_EQ(Compute(chain, Cell(1)->Identity()), 4);
  EXPECT_EQ(Compute(GetParam()(chain).Query<IRasterFunctionTemplate>(), Cell(2)->Identity()), 5);
}

TEST_P(TemplateForms, KeepListsInVariables) {
  // Bit 1 of the value 2 (binary 10) is set. The text [1] is the list with that position, so the
  // result is 1 if the variable still yields the list after the trip.
  const auto flags = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{2}}});
  const auto chain = MakeTemplate("TransposeBitsFunction", {{u"Raster", MakeVariable(u"Raster")},
                                                            {u"InputBitPositions", MakeVariable(u"Bits", u"[1]")}});
  EXPECT_EQ(Compute(GetParam()(chain).Query<IRasterFunctionTemplate>(), flags->Identity()), 1);
}

TEST(TemplateTest, LeavesItsArgumentsAloneWhenSaved) {
  const auto chain = MakeChain();
  const String before = ToJson(chain);
  chain->put_Properties(Set({{u"Source", u"survey"}}));
  Saved(chain);
  // The properties belong to the JSON, so they are removed before the comparison. Whatever still
  // differs would have been left behind in the arguments by saving.
  chain->put_Properties(nullptr);
  EXPECT_EQ(ToJson(chain), before);
}

TEST(TemplateTest, RefusesToWriteItselfInsideItself) {
  const auto chain = MakeChain();
  ComPtr<IUnknown> arguments, json;
  String text;
  chain->get_Arguments(&arguments);
  const auto values = arguments.Query<IRasterFunctionArguments>();
  // The chain is now an argument of its own outermost function. Each writer has to notice this and
  // fail, since following the arguments would never end.
  values->PutValue(u"Raster", Variant(chain));
  EXPECT_EQ(SaveObject(chain, CreateMemoryStream()), E_FAIL);
  EXPECT_TRUE(Failed(SaveAsXmlString(chain, u"Object", text)));
  EXPECT_TRUE(Failed(ObjectToJSON(chain, json)));
  ComPtr<IRasterFunctionTemplate> copy;
  // Unlike writing, cloning succeeds, and the copy has to be cleaned up as well.
  EXPECT_EQ(CloneAs<IRasterFunctionTemplate>(chain.Get(), &copy), S_OK);
  ComPtr<IUnknown> copied;
  copy->get_Arguments(&copied);
  // A chain and its arguments refer to each other here, and counted references would keep both
  // alive for good. Emptying the arguments of the original and of the copy breaks the circle.
  for (const auto& holder : {values, copied.Query<IRasterFunctionArguments>()}) holder->RemoveAll();
}

// Loading JSON replaces the whole chain, but keeps texts that the JSON lacks.
TEST(TemplateTest, TakesItsWholeChainFromJson) {
  const auto chain = MakeChain();
  chain->put_Properties(Set({{u"Source", u"survey"}}));
  chain->put_Help(u"how");
  const auto read = [&](const char16_t* text) { return chain->FromJSON(ParseJSONObject(text), nullptr); };
  // In this form the function has to be an object with a type; its bare name is refused, and so is
  // JSON without any function, as in the next line.
  EXPECT_EQ(read(uR"({"function": "Identity", "name": "A"})"), E_FAIL);
  EXPECT_EQ(read(uR"({"help": "how"})"), E_FAIL);
  ASSERT_EQ(read(uR"({"function": {"type": "IdentityFunction"}, "pixelType": 3})"), S_OK);
  ComPtr<IUnknown> arguments;
  ComPtr<IPropertySet> properties;
  BString help;
  rstPixelType type = rstUnknown;
  chain->get_Arguments(&arguments);
  chain->get_Properties(&properties);
  chain->get_Help(&help);
  chain.Query<IRasterFunction>()->get_PixelType(&type);
  // The new JSON has neither arguments nor properties, so the old ones are gone. The help text is
  // the kind of member that stays.
  EXPECT_FALSE(arguments);
  EXPECT_FALSE(properties);
  EXPECT_EQ(help.Text(), u"how");
  EXPECT_EQ(type, 3);
}

TEST(TemplateTest, ResettingItsPixelTypeRestoresThatOfItsFunction) {
  const auto values = Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}});
  // The function inside the template has either no type of its own or a type that differs from the
  // one requested later.
  for (const rstPixelType own : {rstUnknown, rstS32}) {
    const auto chain = MakeChain();
    ComPtr<IRasterFunction> function;
    chain->get_Function(&function);
    function->put_PixelType(own);
    // Sets the type on the template, not on the function inside, binds it, and returns the type
    // that the result really has.
    const auto typeWhenAskedFor = [&](rstPixelType type) {
      ComPtr<BasicRasterDataset> dataset;
      chain.Query<IRasterFunction>()->put_PixelType(type);
      EXPECT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), values, dataset), S_OK) << ToUtf8(ErrorText());
      return dataset->FullRaster()->view.pixelType;
    };
    // This has to be measured before the template gets a type, as it is what resetting must lead
    // back to.
    const rstPixelType before = typeWhenAskedFor(rstUnknown);
    EXPECT_EQ(typeWhenAskedFor(rstS16), rstS16);
    EXPECT_EQ(typeWhenAskedFor(rstUnknown), before);
    // Only the function with its own S32 may give S32. Otherwise the comparison above could hold
    // without the type of the function having any effect.
    EXPECT_EQ(before == rstS32, own == rstS32);
  }
}

TEST(TemplateTest, WritesOnlyTheFirstFieldsInTheOldestVersion) {
  const auto chain = MakeChain();
  chain->put_Help(u"how");
  String text;
  // The namespace selects the version of the document. The help text has no place in this one and
  // is left out without an error, while the arguments are still written.
  ASSERT_EQ(SaveAsXmlString(chain, u"Object", text, u"urn:tovi:10"), S_OK);
  EXPECT_EQ(text.find(u"<Help>"), String::npos);
  EXPECT_NE(text.find(u"<Arguments"), String::npos);
}

ComPtr<IRasterFunctionTemplate> FromText(const char16_t* text) {
  ComPtr<IRasterFunctionTemplate> chain;
  ClearErrors();
  // If loading fails, the failure is recorded and the chain returned is whatever the loader left
  // in it, so callers should expect a second failure after the first.
  EXPECT_EQ(LoadRasterFunction(text, chain), S_OK) << ToUtf8(ErrorText());
  return chain;
}

TEST(TemplateTest, ReadsTheShortJsonThatPeopleWrite) {
  // The short form writes variables as $ and a name, and takes an operation as a name or as a
  // number. The text describes the chain of MakeChain, so the two must give the same result.
  const auto chain = FromText(
      uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {
      "Raster": {"rasterFunction": "Arithmetic", "rasterFunctionArguments": {
          "Raster": {"rasterFunction": "Arithmetic", "functionType": 2,
                     "rasterFunctionArguments": {"Raster": "$A", "Raster2": "$B", "Operation": "Difference"}},
          "Raster2": 2, "Operation": 3}},
      "Raster2": "$A"}, "outputPixelType": "S32", "tag": " t ", "definition": " d "})");
  const auto values = Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}});
  EXPECT_EQ(Compute(chain, values), Compute(MakeChain(), values));
  std::int32_t type = 0;
  rstPixelType pixelType = rstUnknown;
  BString definition;
  chain->get_FunctionType(&type);
  chain.Query<IRasterFunction>()->get_PixelType(&pixelType);
  chain->get_Definition(&definition);
  // The type 2 stands only on the innermost template in the text, yet the outermost one reports
  // it.
  EXPECT_EQ(type, toviFunctionGroup) << "the highest function type of the nested templates";
  EXPECT_EQ(pixelType, rstS32);
  EXPECT_EQ(definition.Text(), u"d");
}

TEST(TemplateTest, MakesAVariableOfTheRasterThatJsonLacks) {
  // These texts leave the raster out in different ways or write it as $$. The sums add 0, so the
  // result is 7 whenever the raster that is passed arrives.
  for (const char16_t* text : {
           uR"({"rasterFunction": "Identity"})",
           uR"({"rasterFunction": "Identity", "rasterFunctionArguments": {}})",
           uR"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Rasters": ["$$"]}})",
           uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster2": 0}})",
           uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "$$", "Raster2": 0}})",
       })
    EXPECT_EQ(Compute(FromText(text), Cell(7)->Identity()), 7) << ToUtf8(text);
  // Here the variable has a name of its own, given by variableName or by $Height. Only a value
  // with that name reaches it.
  for (const char16_t* text : {uR"({"rasterFunction": "Identity", "variableName": "Height"})",
                               uR"({"rasterFunction": "Identity", "rasterFunctionArguments": {"DEM": "$Height"}})"})
    EXPECT_EQ(Compute(FromText(text), Set({{u"Height", ValueOf(Cell(5))}})), 5) << ToUtf8(text);
}

TEST(TemplateTest, AcceptsAListOfRastersInsteadOfArguments) {
  const auto chain = FromText(
      uR"({"function": {"type": "AspectFunction"},
      "arguments": [{"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$Height"}}]})");
  // The rows are equal and the values rise from 0 to 2 towards the east, so the slope faces west,
  // at 270 degrees.
  const auto slope = MakeRaster({.columns = 3, .rows = 3, .bands = {{0, 1, 2, 0, 1, 2, 0, 1, 2}}});
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), Set({{u"Height", ValueOf(slope)}}), dataset), S_OK)
      << ToUtf8(ErrorText());
  // Index 4 is the centre of the 3 by 3 cells, the only one with neighbours on all sides.
  EXPECT_EQ(Read(dataset->FullRaster())[4], 270) << "down to the west";
}

TEST(TemplateTest, AcceptsAVariableWithRastersInsteadOfArguments) {
  const String height = uR"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$Height"}})";
  const auto inVariable = [](const String& value) {
    return uR"({"type": "RasterFunctionVariable", "name": "All", "value": )" + value + u"}";
  };
  const auto slope = MakeRaster({.columns = 3, .rows = 3, .bands = {{0, 1, 2, 0, 1, 2, 0, 1, 2}}});
  // The variable holds the raster once directly and once as a list with one element.
  for (const String& arguments : {inVariable(height), inVariable(u"[" + height + u"]")}) {
    SCOPED_TRACE(ToUtf8(arguments));
    const auto chain =
        FromText((uR"({"function": {"type": "AspectFunction"}, "arguments": )" + arguments + u"}").c_str());
    ComPtr<IUnknown> held;
    chain->get_Arguments(&held);
    // The arguments are the content of the variable and not the variable itself.
    EXPECT_TRUE(held.Query<IRasterFunctionTemplate>() || held.Query<IArray>());
    ComPtr<BasicRasterDataset> dataset;
    ASSERT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), Set({{u"Height", ValueOf(slope)}}), dataset), S_OK)
        << ToUtf8(ErrorText());
    EXPECT_EQ(Read(dataset->FullRaster())[4], 270);
  }
}

TEST(TemplateTest, CanCallRegisteredTemplatesByName) {
  const auto mapper = Create<IRasterJSONTypeMapper>(CLSID_RasterJSONTypeMapper);
  const char16_t* call = uR"({"rasterFunction": "Add", "rasterFunctionArguments": {"Raster": "$A", "Amount": 3}})";
  // This is read before the name is registered. It works later on because the name is looked up
  // when the chain is used and not when it is read.
  const auto early = FromText(call);
  mapper->Register(u"Add", MakeTemplate("ArithmeticFunction", {{u"Raster", MakeVariable(u"Raster")},
                                                               {u"Raster2", MakeVariable(u"Amount", 1)}}));
  const auto values = Set({{u"A", ValueOf(Cell(7))}});
  // The call passes 3 for Amount, which gives 7 + 3 = 10. The call without arguments further down
  // uses the registered default and gives 7 + 1 = 8.
  EXPECT_EQ(Compute(early, values), 10);
  EXPECT_EQ(Compute(FromText(call), values), 10);
  EXPECT_EQ(ErrorText(), u"") << "the name of a template is not reported as an unknown function";
  EXPECT_EQ(Compute(FromText(uR"({"rasterFunction": "Add"})"), Cell(7)->Identity()), 8);
  // A raster can be passed to any of its arguments.
  mapper->Register(u"Sum", MakeTemplate("ArithmeticFunction",
                                        {{u"Raster", MakeVariable(u"Raster")}, {u"Raster2", MakeVariable(u"Other")}}));
  // The second operand is the placeholder itself or a function that lacks its raster. Either way
  // it receives the raster that is passed, so the sum is 7 + 7 = 14.
  for (const char16_t* other : {u"\"$$\"", u"{\"rasterFunction\": \"Identity\"}"}) {
    const String sum = FormatString(
        u"{\"rasterFunction\": \"Sum\", \"rasterFunctionArguments\": {\"Raster\": \"$$\", \"Other\": %s}}", other);
    EXPECT_EQ(Compute(FromText(sum.c_str()), Cell(7)->Identity()), 14) << ToUtf8(other);
  }
  // A template that refers to itself fails instead of recursing endlessly.
  mapper->Register(u"Loop", FromText(uR"({"rasterFunction": "Loop"})"));
  EXPECT_TRUE(Failed(FromText(uR"({"rasterFunction": "Loop"})").Query<IRasterFunction>()->Bind(Cell(7)->Identity())));
  // Registered names are seen by whatever is loaded afterwards, not just through this mapper, so
  // they are removed before other tests run.
  mapper->Clear();
}

TEST(TemplateTest, CarriesTheListOfPublicVariablesAsItsOnlyAlias) {
  const auto open = MakeVariable(u"A"), closed = MakeVariable(u"B");
  open->put_IsPublic(VARIANT_TRUE);
  const auto chain = MakeTemplate("ArithmeticFunction", {{u"Raster", open}, {u"Raster2", closed}});
  // The trip through JSON comes first and the one through XML second, so the flags have to survive
  // both in a row.
  const auto loaded = ThroughXml(ThroughJson(chain)).Query<IRasterFunctionTemplate>();
  ComPtr<IStringArray> aliases;
  loaded.Query<IRasterFunctionVariable>()->get_Aliases(&aliases);
  // "__tans__" is the fixed prefix of a list of the arguments whose variables are public.
  EXPECT_EQ(ElementsOf(aliases), std::vector<String>{u"__tans__(Raster)"});
  ComPtr<IArray> variables;
  loaded->get_Variables(&variables);
  // Each getter writes straight into the element that emplace_back has just added. The pointer is
  // used up before the vector grows again, which could move the elements.
  std::vector<VARIANT_BOOL> isPublic;
  for (const auto& variable : ElementsOf(variables))
    variable.Query<IRasterFunctionVariable2>()->get_IsPublic(&isPublic.emplace_back());
  EXPECT_EQ(isPublic, (std::vector<VARIANT_BOOL>{VARIANT_TRUE, VARIANT_FALSE}));
}

// ---- files

class TemplateFiles : public ::testing::Test {
 protected:
  void SetUp() override {
    // A run that was broken off may have left files behind, and these would be taken for new ones.
    fs::remove_all(root);
    for (const char* folder : {"here", "there"}) {
      fs::create_directories(root / folder);
      // The folders hold files of the same name with different cells, 7 in here and 8 in there.
      // The result of a chain thus tells which of them it read.
      std::ofstream(root / folder / "height.asc") << "ncols 1\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n"
                                                  << (folder[0] == 'h' ? 7 : 8) << "\n";
    }
  }
  void TearDown() override { fs::remove_all(root); }
  static double ComputeFile(const fs::path& path) {
    ComPtr<IRasterFunctionTemplate> chain;
    EXPECT_EQ(LoadRasterFunction(path.u16string(), chain), S_OK) << ToUtf8(ErrorText());
    return Compute(chain, MakePropertySet());
  }

  // The process number keeps test processes that run at the same time out of each other's folders.
  const fs::path root = fs::temp_directory_path() / ("templates-" + std::to_string(getpid()));
};

TEST_F(TemplateFiles, MoveWithTheirData) {
  const auto chain =
      MakeTemplate("ArithmeticFunction", {{u"Raster", (root / "here/height.asc").u16string()}, {u"Raster2", 1}});
  ASSERT_EQ(chain->SaveToFile((root / "here/chain.xml").u16string().c_str()), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(ComputeFile(root / "here/chain.xml"), 8);
  // Only the template moves. The file that it was saved with still exists in the old folder, so 8
  // + 1 = 9 shows that the neighbour in the new folder is preferred.
  fs::rename(root / "here/chain.xml", root / "there/chain.xml");
  EXPECT_EQ(ComputeFile(root / "there/chain.xml"), 9) << "data beside the file are used";
  // Saving does not create a missing folder.
  EXPECT_TRUE(Failed(chain->SaveToFile((root / "nowhere/chain.xml").u16string().c_str())));
}

TEST_F(TemplateFiles, ContainPathsRelativeToTheirFolder) {
  std::ofstream(root / "there/chain.json")
      << R"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": "height.asc", "Raster2": 1}})";
  // The bare file name is looked up beside the document and not in the working directory, which
  // gives 8 + 1 = 9.
  EXPECT_EQ(ComputeFile(root / "there/chain.json"), 9);
}

// XML declares its encoding; other texts are UTF-8 or UTF-16.
TEST_F(TemplateFiles, CanHaveAnyEncoding) {
  const auto chain = MakeTemplate("ArithmeticFunction", {{u"Raster", 7}, {u"Raster2", 1}});
  chain->put_Tag(u"Höhe");
  BString xml;
  ComPtr<IJSONObject> json;
  String jsonText;
  ASSERT_EQ(chain->SaveToString(&xml), S_OK);
  ASSERT_EQ(chain->ToJSON(&json), S_OK);
  ASSERT_EQ(TextOf(json, jsonText), S_OK);
  // Writes UTF-16 with the low byte first, after the byte order mark FF FE that announces this
  // order.
  const auto wide = [](TextView text) {
    std::string bytes = "\xFF\xFE";
    for (const char16_t c : text) bytes += {static_cast<char>(c & 0xFF), static_cast<char>(c >> 8)};
    return bytes;
  };
  String body(xml.Text());
  // The declaration is removed, if there is one, because each variant below puts its own encoding
  // in front of the same body.
  if (body.starts_with(u"<?")) body.erase(0, body.find(u"?>") + 2);
  std::string latin = R"(<?xml version="1.0" encoding="ISO-8859-1"?>)";
  // Cutting each character to one byte is enough here: ö is U+00F6, and this is also its byte in
  // ISO-8859-1 and in windows-1252.
  for (const char16_t c : body) latin += static_cast<char>(c);
  std::string windows = latin;
  windows.replace(windows.find("ISO-8859-1"), std::strlen("ISO-8859-1"), "windows-1252");
  for (const std::string& bytes :
       {wide(uR"(<?xml version="1.0" encoding="UTF-16"?>)" + body), latin, windows, wide(jsonText)}) {
    // The name has no extension, so the format has to be recognised from the content. Binary mode
    // keeps the bytes as they are.
    std::ofstream(root / "here/chain", std::ios::binary) << bytes;
    ComPtr<IRasterFunctionTemplate> read;
    ASSERT_EQ(LoadRasterFunction((root / "here/chain").u16string(), read), S_OK) << ToUtf8(ErrorText());
    BString tag;
    read->get_Tag(&tag);
    EXPECT_EQ(tag.Text(), u"Höhe");
  }
}

TEST(TemplateTest, RefusesOtherDocuments) {
  ComPtr<IRasterFunctionTemplate> chain;
  // Among these are valid JSON that names no function, JSON that ends too early, XML of another
  // object, an unknown name, an empty object as a raster and an unknown pixel type.
  for (const char16_t* text : {u"{}", u"{\"rasterFunction\": ", u"<Point/>", u"no such name",
                               uR"({"rasterFunction": "Arithmetic", "rasterFunctionArguments": {"Raster": {}}})",
                               uR"({"rasterFunction": "Arithmetic", "outputPixelType": "S99"})"})
    EXPECT_TRUE(Failed(LoadRasterFunction(text, chain))) << ToUtf8(text);
}

TEST(TemplateTest, SaysWhereADocumentIsTooDeep) {
  ComPtr<IRasterFunctionTemplate> chain;
  ClearErrors();
  // The outer object is level 1, so the limit of 200 allows 199 brackets. They start in column 7
  // of the second line and end in column 205, and the one in column 206 is too many. The brace
  // inside the text must not count as a closing one, or the column would be off by one.
  const String deep = u"{\"Tag\": \"}\",\n \"a\": " + String(300, u'[') + String(300, u']') + u"}";
  EXPECT_TRUE(Failed(LoadRasterFunction(deep, chain)));
  EXPECT_NE(ErrorText().find(u"200 levels. See line 2, column 206."), String::npos) << ToUtf8(ErrorText());
}

TEST(TemplateTest, NinetyNineNestedFunctionsFitIntoEveryDocument) {
  ComPtr<IRasterFunctionTemplate> chain = MakeTemplate("ArithmeticFunction", {{u"Raster", 1}, {u"Raster2", 1}});
  // With the template made above, the 98 rounds give 99 nested functions.
  for (int level = 1; level < 99; ++level)
    chain = MakeTemplate("ArithmeticFunction", {{u"Raster", chain}, {u"Raster2", 1}});
  BString xml;
  ComPtr<IJSONObject> json;
  ComPtr<IRasterFunctionTemplate> read;
  String text;
  ASSERT_EQ(chain->SaveToString(&xml), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(LoadRasterFunction(xml.Text(), read), S_OK) << ToUtf8(ErrorText());
  ASSERT_EQ(chain->ToJSON(&json), S_OK) << ToUtf8(ErrorText());
  ASSERT_EQ(TextOf(json, text), S_OK);
  EXPECT_EQ(LoadRasterFunction(text, read), S_OK) << ToUtf8(ErrorText());
}

TEST(TemplateTest, SupportsFeaturesIfItsFunctionDoes) {
  ASSERT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_functions.so")), S_OK);
  ComPtr<IFields> fields;
  // The template offers the interface whatever its function can do, so only the answer of the call
  // tells whether features are supported.
  EXPECT_EQ(MakeChain().Query<IVectorizationFunction>()->GetFields(&fields), E_NOTIMPL);
  const auto finder =
      MakeTemplate("TestTileFunction", {{u"Raster", ValueOf(Cell(1))}, {u"Table", Variant(QueryTable()->Identity())}});
  // The template is bound before it is asked for its fields, so that its function has the table.
  ASSERT_EQ(finder.Query<IRasterFunction>()->Bind(MakePropertySet()), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(finder.Query<IVectorizationFunction>()->GetFields(&fields), S_OK);
  EXPECT_TRUE(fields);
}

TEST(TemplateTest, GivesItsPropertiesToItsResult) {
  const auto chain = MakeTemplate("IdentityFunction", {{u"Raster", ValueOf(Cell(1))}});
  chain->put_Properties(Set({{u"SensorName", u"Mine"}}));
  ComPtr<BasicRasterDataset> dataset;
  Variant name;
  ASSERT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), MakePropertySet(), dataset), S_OK);
  EXPECT_EQ(dataset->GetProperty(u"SensorName", &name), S_OK);
  EXPECT_TRUE(IsEqual(name, Variant(u"Mine")));
}

TEST(TemplateTest, HasTheFootprintAndPropertiesOfItsRasterBeforeItIsBound) {
  // Two columns and one row with cells of 5, from the corner (10, 30), reach to x = 20 and down to
  // y = 25.
  const auto source = MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 2}}, .left = 10, .top = 30, .cellSize = 5});
  const auto raster = Apply("IdentityFunction", {{u"Raster", ValueOf(source)}});
  ASSERT_EQ(raster->view.Dataset()->SetProperty(u"SensorName", Variant(u"Mine")), S_OK);
  const auto chain = MakeTemplate("IdentityFunction", {{u"Raster", ValueOf(raster)}}).Query<IRasterFunction2>();
  ComPtr<IGeometry> outline;
  ComPtr<IEnvelope> box;
  ASSERT_EQ(chain->ComputeFootprint(/*pointsOfSide=*/2, &outline), S_OK) << ToUtf8(ErrorText());
  outline->get_Envelope(&box);
  const WKSEnvelope bounds = CoordsOf(box);
  EXPECT_EQ(bounds.xmin, 10);
  EXPECT_EQ(bounds.ymin, 25);
  EXPECT_EQ(bounds.xmax, 20);
  EXPECT_EQ(bounds.ymax, 30);
  // This is a second template that was never bound and never asked for a footprint, so the
  // property has to come from the raster in its arguments.
  const auto loaded = MakeTemplate("IdentityFunction", {{u"Raster", ValueOf(raster)}}).Query<IRasterKeyProperties>();
  Variant sensor;
  EXPECT_EQ(loaded->GetProperty(u"SensorName", &sensor), S_OK);
  EXPECT_TRUE(IsEqual(sensor, Variant(u"Mine")));
}

TEST(TemplateTest, ClonesAreIndependent) {
  const auto chain = MakeChain();
  ComPtr<IRasterFunctionTemplate> copy;
  // The copy is made before the original receives its values. If the two shared their variables,
  // binding the original would also give the copy what it needs, and the last check would fail.
  ASSERT_EQ(CloneAs<IRasterFunctionTemplate>(chain.Get(), &copy), S_OK);
  EXPECT_EQ(Compute(chain, Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}})), 13);
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_TRUE(Failed(MakeFunctionDataset(copy.Query<IRasterFunction>(), MakePropertySet(), dataset)));
}

TEST(TemplateTest, ListsVariablesAndFunctionsFromOutsideInwards) {
  const auto chain = MakeChain();
  ComPtr<IArray> variables, functions;
  ASSERT_EQ(chain->get_Variables(&variables), S_OK);
  String names;
  for (const auto& variable : ElementsOf(variables)) {
    BString name;
    variable.Query<IRasterFunctionVariable>()->get_Name(&name);
    names += name.Text();
  }
  // A is used twice in the chain but is listed once.
  EXPECT_EQ(names, u"AB");
  GUID arithmetic;
  CreateFunction("ArithmeticFunction").Query<IPersistStream>()->GetClassID(&arithmetic);
  ASSERT_EQ(chain->FindMemberFunctionsByCLSID(arithmetic, &functions), S_OK);
  const auto found = ElementsOf(functions);
  ComPtr<IRasterFunction> outermost;
  chain->get_Function(&outermost);
  // The difference, the product and the sum are all of the same class, and the outermost function
  // comes first.
  ASSERT_EQ(found.size(), 3u);
  EXPECT_TRUE(IsSameObject(found[0].Get(), outermost.Get()));
}

// ---- variables

TEST(VariableTest, LooksForItsNameThenItsAliases) {
  const String aliases[] = {u"Level", u"Height"};
  const auto variable = MakeVariable(u"Elevation");
  variable->put_Aliases(MakeStringArray(aliases));
  const auto value = [&] {
    Variant out;
    variable->get_Value(&out);
    return To<double>(out);
  };
  // S_FALSE means that nothing matched and that there is still no value.
  EXPECT_EQ(variable->UpdateValue(Set({{u"Depth", 1}})), S_FALSE);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Level", 2}})), S_OK);
  EXPECT_EQ(value(), 2);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Depth", 3}})), S_OK) << "nothing matches, but it already has a value";
  EXPECT_EQ(value(), 2);
  // Both aliases are in the set. Level comes first among the aliases, so its 4 is taken, although
  // Height comes first in the set.
  EXPECT_EQ(variable->UpdateValue(Set({{u"Height", 5}, {u"Level", 4}})), S_OK);
  EXPECT_EQ(value(), 4);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Elevation", variable}})), S_OK);
  EXPECT_EQ(value(), 4) << "a variable cannot be its own value";
  variable->put_IsFixed(VARIANT_TRUE);
  // A fixed variable ignores even a match of its own name, and this counts as success.
  EXPECT_EQ(variable->UpdateValue(Set({{u"Elevation", 6}})), S_OK);
  EXPECT_EQ(value(), 4);
}

TEST(VariableTest, EndsCycles) {
  const auto first = MakeVariable(u"First"), second = MakeVariable(u"Second", first);
  // Each of the two is now the value of the other, so following values never comes to an end by
  // itself.
  first->put_Value(Variant(second));
  EXPECT_EQ(first->UpdateValue(MakePropertySet()), S_OK);
  const auto found = MakeObjectArray();
  EXPECT_EQ(QueryVariables(first, found), S_OK);
  EXPECT_EQ(ElementsOf(found).size(), 2u);
  // Going from variable to variable leads back to the start without meeting a real value, so the
  // result is empty.
  EXPECT_TRUE(IsEmpty(Dereference(Variant(first))));
  EXPECT_EQ(SaveObject(first, CreateMemoryStream()), E_FAIL);
  first->put_Value(Variant());  // otherwise the two would keep each other alive
}

TEST(VariableTest, WritesOnlyMembersThatAreSet) {
  const String aliases[] = {u"B"};
  const auto variable = MakeVariable(u"A");
  EXPECT_EQ(ToUtf8(ToJson(variable)),
            R"({"name":"A","isDataset":false,"isPublic":false,"type":"RasterFunctionVariable"})");
  variable->put_Description(u"d");
  variable->put_Value(Variant(5));
  variable->put_Aliases(MakeStringArray(aliases));
  // The order of the members is part of what is compared. isPublic is missing, in contrast to the
  // text above, because the variable went through a stream and no longer knows it.
  EXPECT_EQ(ToUtf8(ToJson(ThroughStream(variable))),
            R"({"name":"A","description":"d","value":5,"aliases":["B"],"isDataset":false,)"
            R"("type":"RasterFunctionVariable"})");
  ComPtr<IUnknown> loaded;
  Variant value;
  ASSERT_EQ(LoadFromXmlString(ToXml(MakeVariable(u"A", u"")), loaded), S_OK);
  EXPECT_EQ(loaded.Query<IRasterFunctionVariable>()->get_Value(&value), S_OK);
  EXPECT_TRUE(IsEmpty(value)) << "in XML, an empty text is a missing value";
}

TEST(VariableTest, KeepsTheTrimmedText) {
  const auto variable = MakeVariable(u"Unit", u"  metre ");
  Variant value;
  variable->get_Value(&value);
  EXPECT_EQ(View(value.bstrVal), u"metre");
  // The stored bytes are equal too, so the text was trimmed when it was set and not just when it
  // was asked for.
  EXPECT_EQ(Saved(variable), Saved(MakeVariable(u"Unit", u"metre")));
}

TEST(VariableTest, KeepsJsonThroughAStream) {
  const auto array = MakeJSONArray(), none = MakeJSONArray();
  const auto object = MakeJSONObject(), path = MakeJSONObject();
  path->Parse(u"/data/a.tif");  // rejected, but saved nevertheless
  array->AddValue(Variant(5));
  object->AddValue(u"a", Variant(1));
  const auto after = [](const Variant& value) {
    Variant loaded;
    ThroughStream(MakeVariable(u"A", value)).Query<IRasterFunctionVariable>()->get_Value(&loaded);
    return loaded;
  };
  // An array with elements comes back as a JSON array. An empty array or an object comes back as
  // its text, so a reader has to expect either form.
  EXPECT_EQ(ElementsOf(ObjectOf<IJSONArray>(after(array))).size(), 1u);
  EXPECT_TRUE(IsEqual(after(none), Variant(u"[]")));
  EXPECT_TRUE(IsEqual(after(object), Variant(u"{\"a\":1}")));
  EXPECT_TRUE(IsEqual(after(path), Variant(u"/data/a.tif")));
  // The text starts like a JSON array but is none, and it must come back unchanged instead of
  // failing.
  EXPECT_TRUE(IsEqual(after(u"[no JSON"), Variant(u"[no JSON")));
}

TEST(VariableTest, DoesNotKnowAfterAStreamWhetherItIsPublic) {
  const auto variable = MakeVariable(u"A");
  VARIANT_BOOL isPublic = VARIANT_TRUE;
  EXPECT_EQ(variable->get_IsPublic(&isPublic), S_OK);
  EXPECT_FALSE(isPublic);
  variable->put_IsPublic(VARIANT_TRUE);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(variable, copy), S_OK);
  // S_FALSE marks the flag as unknown, while the new variable above answered S_OK for the same
  // value. Only the HRESULT tells the two apart.
  EXPECT_EQ(copy.Query<IRasterFunctionVariable2>()->get_IsPublic(&isPublic), S_FALSE);
  EXPECT_FALSE(isPublic);
}

TEST(ObjectsThatContainThemselves, AreRefused) {
  const auto itself = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  itself->put_Function(itself.Query<IRasterFunction>());
  EXPECT_EQ(itself.Query<IRasterFunction>()->Bind(nullptr), E_FAIL);
  // Another function takes the place of the reference to itself, so that the template can be
  // released.
  itself->put_Function(CreateFunction("IdentityFunction"));

  const ComPtr<IPropertySet> set = MakePropertySet();
  set->SetProperty(u"Self", Variant(set));
  const auto arguments = CreateArguments("ArithmeticFunction", {{u"Raster", Variant(set)}});
  EXPECT_EQ(SaveObject(arguments, CreateMemoryStream()), E_FAIL);
  // The set would otherwise hold a reference to itself and never be released.
  set->RemoveProperty(u"Self");
}

TEST(DeepTemplates, AreRefusedBeforeTheStackOverflows) {
  ComPtr<IRasterFunctionTemplate> chain = MakeTemplate("ArithmeticFunction", {{u"Raster", 1}, {u"Raster2", 1}});
  // This is about seven times the depth that still fits into a document. Binding has to return an
  // error, since a crash would end the whole test program.
  for (int level = 0; level < 700; ++level)
    chain = MakeTemplate("ArithmeticFunction", {{u"Raster", chain}, {u"Raster2", 1}});
  EXPECT_TRUE(Failed(chain.Query<IRasterFunction>()->Bind(nullptr)));
}

TEST(SettingsTest, TheInnermostWinsUntilItsScopeEnds) {
  const auto settings = Create<IEnvironmentSettings>(CLSID_EnvironmentSettings);
  Variant value;
  ScopedRasterEnvironmentSetting outer;
  outer.put(u"_DEM", 1);
  {
    ScopedRasterEnvironmentSetting inner;
    inner.put(u"_DEM", 2);
    // The name is found in spite of its different case, and the value is that of the scope opened
    // last.
    EXPECT_EQ(settings->Get(u"_dem", &value), S_OK);
    EXPECT_EQ(value.lVal, 2);
  }
  // The inner scope has ended, and the value of the outer one is visible again.
  settings->Get(u"_DEM", &value);
  EXPECT_EQ(value.lVal, 1);
  EXPECT_EQ(settings->Get(u"_RFT_Definition", &value), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
