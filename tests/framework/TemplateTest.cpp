#include "platform/pelmora/Template.h"

#include "platform/pelmora/Chain.h"
#include "platform/runtime/Settings.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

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

// The single pixel that the template computes from the values.
double Compute(const ComPtr<IRasterFunctionTemplate>& chain, IUnknown* source) {
  ClearErrors();
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(MakeFunctionDataset(chain.Query<IRasterFunction>(), source, dataset)))
    throw std::runtime_error(ToUtf8(ErrorText()));
  return Read(dataset->FullRaster())[0].value();
}

// (A - B) * 2 + A
ComPtr<IRasterFunctionTemplate> MakeChain() {
  const auto a = MakeVariable(u"A"), b = MakeVariable(u"B");
  const auto difference = MakeTemplate("ArithmeticFunction", {{u"Raster", a}, {u"Raster2", b}, {u"Operation", 2}});
  const auto doubled =
      MakeTemplate("ArithmeticFunction", {{u"Raster", difference}, {u"Raster2", 2}, {u"Operation", 3}});
  return MakeTemplate("ArithmeticFunction", {{u"Raster", doubled}, {u"Raster2", a}});
}

TEST(TemplateTest, BindsNamedVariablesInNestedTemplates) {
  const auto chain = MakeChain();
  EXPECT_EQ(Compute(chain, Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}})), 13);
  // Names of arguments ignore letter case; what is not given again keeps its value.
  EXPECT_EQ(Compute(chain, CreateArguments("RasterFunctionArguments", {{u"b", ValueOf(Cell(5))}})), 11);
}

TEST(TemplateTest, TakesARasterForWhatStandsForOne) {
  const auto chain = MakeTemplate("ArithmeticFunction",
                                  {{u"Raster", MakeVariable(u"Raster")}, {u"Raster2", MakeVariable(u"Amount", 3)}});
  EXPECT_EQ(Compute(chain, Cell(1)->Identity()), 4);
  EXPECT_EQ(Compute(chain, Cell(2)->Identity()), 5) << "the raster of the first binding stays";
}

TEST(TemplateTest, NamesTheArgumentThatFoundNoValue) {
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(MakeFunctionDataset(MakeChain().Query<IRasterFunction>(), Set({{u"A", ValueOf(Cell(7))}}), dataset),
            E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Raster2"), String::npos);
  const auto unknown = Create<IRasterFunction>(CLSID_RasterFunctionTemplate);
  EXPECT_EQ(unknown->Bind(MakePropertySet()), E_PENDING);
}

TEST(TemplateTest, KeepsPixelsAndBytesThroughAStream) {
  const auto chain = MakeChain();
  chain->put_Tag(u" urban ");
  chain->put_Properties(Set({{u"Source", u"survey"}}));
  chain->put_Thumbnail(Variant(2.5));
  const auto saved = Saved(chain);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(chain, copy), S_OK);
  EXPECT_EQ(Saved(copy), saved);
  const auto loaded = copy.Query<IRasterFunctionTemplate>();
  EXPECT_EQ(Compute(loaded, Set({{u"A", ValueOf(Cell(7))}, {u"B", ValueOf(Cell(4))}})), 13);
  ComPtr<IPropertySet> properties;
  loaded->get_Properties(&properties);
  EXPECT_TRUE(IsEqual(PropertyOf(properties, u"Source"), Variant(u"survey")));
  BString tag;
  loaded->get_Tag(&tag);
  EXPECT_EQ(tag.Text(), u"urban");
}

TEST(TemplateTest, ClonesStandAlone) {
  const auto chain = MakeChain();
  ComPtr<IRasterFunctionTemplate> copy;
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
  EXPECT_EQ(names, u"AB");
  GUID arithmetic;
  CreateFunction("ArithmeticFunction").Query<IPersistStream>()->GetClassID(&arithmetic);
  ASSERT_EQ(chain->FindMemberFunctionsByCLSID(arithmetic, &functions), S_OK);
  const auto found = ElementsOf(functions);
  ComPtr<IRasterFunction> outermost;
  chain->get_Function(&outermost);
  ASSERT_EQ(found.size(), 3u);
  EXPECT_TRUE(IsSameObject(found[0].Get(), outermost.Get()));
}

// ---- variables

TEST(VariableTest, LooksForItsNameThenItsAliases) {
  const String aliases[] = {u"Height", u"Level"};
  const auto variable = MakeVariable(u"Elevation");
  variable->put_Aliases(MakeStringArray(aliases));
  const auto value = [&] {
    Variant out;
    variable->get_Value(&out);
    return To<double>(out);
  };
  EXPECT_EQ(variable->UpdateValue(Set({{u"Depth", 1}})), S_FALSE);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Level", 2}})), S_OK);
  EXPECT_EQ(value(), 2);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Depth", 3}})), S_OK) << "a value that is there counts as found";
  EXPECT_EQ(value(), 2);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Elevation", variable}})), S_OK);
  EXPECT_EQ(value(), 2);
  variable->put_IsFixed(VARIANT_TRUE);
  EXPECT_EQ(variable->UpdateValue(Set({{u"Elevation", 4}})), S_OK);
  EXPECT_EQ(value(), 2);
}

TEST(VariableTest, EndsCycles) {
  const auto first = MakeVariable(u"First"), second = MakeVariable(u"Second", first);
  first->put_Value(Variant(second));
  EXPECT_EQ(first->UpdateValue(MakePropertySet()), S_OK);
  const auto found = MakeObjectArray();
  EXPECT_EQ(QueryVariables(first, found), S_OK);
  EXPECT_EQ(ElementsOf(found).size(), 2u);
  EXPECT_TRUE(IsEmpty(Dereference(Variant(first))));
}

TEST(VariableTest, KeepsTheTrimmedText) {
  const auto variable = MakeVariable(u"Unit", u"  metre ");
  Variant value;
  variable->get_Value(&value);
  EXPECT_EQ(View(value.bstrVal), u"metre");
  EXPECT_EQ(Saved(variable), Saved(MakeVariable(u"Unit", u"metre")));
}

TEST(VariableTest, DoesNotKnowAfterAStreamWhetherItIsPublic) {
  const auto variable = MakeVariable(u"A");
  VARIANT_BOOL isPublic = VARIANT_TRUE;
  EXPECT_EQ(variable->get_IsPublic(&isPublic), S_OK);
  EXPECT_FALSE(isPublic);
  variable->put_IsPublic(VARIANT_TRUE);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(variable, copy), S_OK);
  EXPECT_EQ(copy.Query<IRasterFunctionVariable2>()->get_IsPublic(&isPublic), S_FALSE);
  EXPECT_FALSE(isPublic);
}

TEST(SettingsTest, TheInnermostWinsUntilItsScopeEnds) {
  const auto settings = Create<IEnvironmentSettings>(CLSID_EnvironmentSettings);
  Variant value;
  ScopedRasterEnvironmentSetting outer;
  outer.put(u"_DEM", 1);
  {
    ScopedRasterEnvironmentSetting inner;
    inner.put(u"_DEM", 2);
    EXPECT_EQ(settings->Get(u"_dem", &value), S_OK);
    EXPECT_EQ(value.lVal, 2);
  }
  settings->Get(u"_DEM", &value);
  EXPECT_EQ(value.lVal, 1);
  EXPECT_EQ(settings->Get(u"_RFT_Definition", &value), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
