/*
 * Checks that TableFunction gives a raster its attribute table and leaves the pixels alone. The
 * table may come from lists of values, names and colours, from a JSON document, from a file or
 * from a record set. Arguments are made by FromJSON, FromFullJSON or CreateArguments, and TableOf
 * then adds the raster, binds the function and returns the rows as text, so that tests can compare
 * a whole table with one string. The tests of TableFiles have a folder with the file classes.csv.
 */
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/toolkit/arguments/Opening.h"
#include "tests/Folders.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {
namespace {

// The hole lets TableOf see that missing pixels stay missing.
ComPtr<Raster> Bytes() { return MakeRaster({.columns = 3, .rows = 1, .type = rstU8, .bands = {{1, 2, hole}}}); }

// Returns the rows as lines of text, with values separated by blanks.
std::string RowsOf(ITable* table) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  std::string text;
  // A missing table is a valid outcome for some tests, so it gets a text of its own, which no rows
  // can equal.
  if (!table) return "no table";
  EXPECT_EQ(table->get_Fields(&fields), S_OK);
  fields->get_Count(&count);
  EXPECT_EQ(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &cursor), S_OK);
  // The cursor returns something other than S_OK after the last row, which ends the loop.
  while (cursor->Next(&row) == S_OK) {
    for (std::int32_t i = 0; i < count; ++i) {
      Variant value;
      row->get_Value(i, &value);
      // The blank precedes each value but the first. An empty value therefore shows as two blanks
      // in a row, as in "1 1  0 0 0 0".
      text += (i ? " " : "") + ToUtf8(To<String>(value));
    }
    text += "\n";
  }
  return text;
}

ComPtr<IRasterFunctionArguments> FromJSON(const char16_t* text, HRESULT expected = S_OK) {
  const auto arguments = CreateArguments("TableFunction", {});
  // The arguments are returned even if reading them fails, so callers that expect an error ignore
  // the result. A GoogleTest ASSERT would not compile here, because the function returns a value.
  EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(ParseJSONObject(text), /*mapper=*/nullptr),
            expected);
  return arguments;
}
// Reads arguments from the full JSON that the library itself writes.
ComPtr<IRasterFunctionArguments> FromFullJSON(const char16_t* text, HRESULT expected = S_OK) {
  const auto arguments = CreateArguments("TableFunction", {});
  EXPECT_EQ(arguments.Query<IJSONObjectSerialize>()->DeserializeJSONObject(/*options=*/nullptr, ParseJSONObject(text)),
            expected);
  return arguments;
}

// Returns the table that the function adds to its raster.
std::string TableOf(IRasterFunctionArguments* arguments) {
  // This changes the caller's arguments. Calling TableOf again with the same ones just replaces
  // the raster.
  arguments->PutValue(u"Raster", ValueOf(Bytes()));
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(MakeFunctionDataset(CreateFunction("TableFunction"), arguments, dataset), S_OK) << ToUtf8(ErrorText());
  // EXPECT does not stop the test, so a failed binding must not reach the lines below with a null
  // dataset.
  if (!dataset) return "not bound";
  ExpectConsistentReads(dataset->FullRaster());
  ExpectValues(Read(dataset->FullRaster()), {1, 2, hole});
  return RowsOf(dataset->AttributeTable().Query<ITable>());
}

// Colours are stored as bytes, so 256 becomes 0, but the alpha value 300 is stored unchanged.
constexpr const char16_t* classes =
    uR"({"IsSimpleRATOnlyInit": true, "Values": [1, 2], "ClassNames": ["a", "b"],
                                         "RGBAColors": [256, 0, 0, 300, 0, 255, 0, 128]})";

TEST(TableTest, MakesATableOfLists) {
  // Called through a pointer, the functions lose their default argument, so S_OK has to be passed.
  // In the rows, the first number is the OID, followed by the value, the name and the four parts
  // of the colour.
  for (const auto read : {FromJSON, FromFullJSON})
    EXPECT_EQ(TableOf(read(classes, S_OK)), "1 1 a 0 0 0 300\n2 2 b 0 255 0 128\n");
  EXPECT_EQ(
      TableOf(FromJSON(uR"({"Values": [1, 2], "ClassNames": ["", "b"], "RGBAColors": [0, 0, 0, 0, 1, 1, 1, 1]})")),
      "1 1  0 0 0 0\n2 2 b 1 1 1 1\n");
  // Two values need two names and eight numbers for colours, four for each. With seven numbers, or
  // a single name, the error has to name the list that does not fit.
  const std::pair<const char16_t*, const char16_t*> uneven[] = {
      {uR"({"Values": [1, 2], "ClassNames": ["a", "b"], "RGBAColors": [1, 2, 3, 4, 5, 6, 7]})", u"RGBAColors"},
      {uR"({"Values": [1, 2], "ClassNames": ["a"], "RGBAColors": [1, 2, 3, 4, 5, 6, 7, 8]})", u"ClassNames"}};
  for (const auto& [json, named] : uneven) {
    ClearErrors();
    FromJSON(json, E_INVALIDARG);
    EXPECT_NE(ErrorText().find(named), String::npos) << ToUtf8(ErrorText());
    FromFullJSON(json, E_INVALIDARG);
  }
  // Lists of equal length are refused too if they are empty.
  FromJSON(uR"({"Values": [], "ClassNames": [], "RGBAColors": []})", E_INVALIDARG);
}

TEST(TableTest, TakesTheRowsOfADocument) {
  // The columns are those of the document, in its order. It has no OID column, so the row starts
  // with the value, unlike the rows made from lists.
  const auto arguments = FromJSON(
      uR"({"AttributeTable": {"fields": [{"name": "Value", "type": "int32"},
      {"name": "Class", "type": "text"}], "features": [{"attributes": {"Value": 7, "Class": "roof"}}]}})");
  EXPECT_EQ(TableOf(arguments), "7 roof\n");
}

TEST(TableTest, CopiesOfTheArgumentsContainTheTable) {
  const auto arguments = FromJSON(classes);
  // The argument is a record set, but accepts the table in it, too.
  ComPtr<ITable> table;
  // The lambda fetches the argument, and OpenTable gets the table out of the record set that it
  // holds.
  ASSERT_EQ(OpenTable(Dereference([&] {
                        Variant value;
                        arguments->GetValue(u"AttributeTable", &value);
                        return value;
                      }()),
                      table),
            S_OK);
  EXPECT_EQ(arguments->PutValue(u"AttributeTable", Variant(table.Query<IUnknown>())), S_OK);
  // The rows are read from the table itself, as the measure for the three copies below. The
  // arguments have no raster yet when they are copied, and TableOf gives each copy its own.
  const std::string rows = RowsOf(table);

  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
  EXPECT_EQ(TableOf(copy.Query<IRasterFunctionArguments>()), rows);

  String xml;
  ASSERT_EQ(SaveAsXmlString(arguments.Query<IUnknown>(), u"Arguments", xml), S_OK);
  ASSERT_EQ(LoadFromXmlString(xml, copy), S_OK);
  EXPECT_EQ(TableOf(copy.Query<IRasterFunctionArguments>()), rows);

  ComPtr<IUnknown> json;
  ASSERT_EQ(ObjectToJSON(arguments.Query<IUnknown>(), json), S_OK);
  ASSERT_EQ(ObjectFromJSON(json, /*typeName=*/nullptr, copy), S_OK);
  EXPECT_EQ(TableOf(copy.Query<IRasterFunctionArguments>()), rows);
}

class TableFiles : public FolderTest {
 protected:
  // GoogleTest makes a new object for each test, so each one finds the file, even after another
  // test deleted its own.
  TableFiles() {
    const std::string_view text = "Value,Class\n7,roof\n";
    EXPECT_EQ(WriteFile(PathOf(u"classes.csv"), text), S_OK);
  }
};

TEST_F(TableFiles, WithoutAColumnValueCauseAWarning) {
  const auto warnings = [&](const char16_t* file) {
    return one_row::WarningsOf("TableFunction", {{u"Raster", ValueOf(Bytes())}, {u"AttributeTable", PathOf(file)}});
  };
  // The function only warns about this table, which cannot be matched to pixels without a column
  // Value, and still binds.
  EXPECT_EQ(WriteFile(PathOf(u"codes.csv"), std::string_view("code,name\n7,roof\n")), S_OK);
  EXPECT_NE(warnings(u"codes.csv").find("no column Value"), std::string::npos);
  EXPECT_EQ(warnings(u"classes.csv"), "");
}

// The document may be opened where the file does not exist.
TEST_F(TableFiles, AreCopiedIntoDocuments) {
  const auto arguments = CreateArguments("TableFunction", {{u"AttributeTable", PathOf(u"classes.csv")}});
  ComPtr<IUnknown> copy, again;
  // The first copy has to be made while the file exists, because copying is what puts the rows
  // into the document. The same holds for the rows to compare with, which are read below before
  // the file is deleted.
  ASSERT_EQ(CloneThroughStream(arguments.Query<IUnknown>(), copy), S_OK);
  const std::string rows = TableOf(arguments);
  EXPECT_NE(rows.find("7 roof"), std::string::npos) << rows;
  EXPECT_EQ(DeleteFile(PathOf(u"classes.csv")), S_OK);
  // The second copy is made from the first one when the file is gone, so its rows cannot come from
  // the file.
  ASSERT_EQ(CloneThroughStream(copy, again), S_OK);
  EXPECT_EQ(TableOf(again.Query<IRasterFunctionArguments>()), rows);
}

TEST_F(TableFiles, AreFoundBesideTheirDocument) {
  // The JSON names the file without a folder. It is found through this object, which lives until
  // the end of the test and so covers both the reading and the binding.
  const DocumentFolder folder(FolderOf(PathOf(u"classes.csv")));
  const std::string rows = TableOf(FromJSON(uR"({"AttributeTable": "classes.csv"})"));
  EXPECT_NE(rows.find("7 roof"), std::string::npos) << rows;
}

TEST(TableTest, TakesListsWhenThereIsNoTable) {
  const auto json = [](const char16_t* table) {
    // The lists are complete and would make a table on their own.
    return FormatString(uR"({"AttributeTable": %s, "Values": [1], "ClassNames": ["a"], "RGBAColors": [1, 2, 3, 4]})",
                        table);
  };
  EXPECT_EQ(TableOf(FromJSON(json(u"null").c_str())), "1 1 a 1 2 3 4\n");
  // Only null leads to the lists. A number, or an object that describes no table, is an error,
  // even though the lists could replace it.
  for (const char16_t* wrong : {u"5", uR"({"Height": 3})"}) FromJSON(json(wrong).c_str(), E_INVALIDARG);
}

TEST(TableTest, ReadsAndReplacesTheRecordSetOfAnOlderDocument) {
  const auto arguments = FromJSON(classes);
  Variant records;
  ASSERT_EQ(arguments->GetValue(u"AttributeTable", &records), S_OK);
  // The record set moves from one argument to the other, so that the older name alone supplies the
  // table. Names of arguments are found regardless of case, here and below.
  ASSERT_EQ(arguments->Remove(u"attributetable"), S_OK);
  ASSERT_EQ(arguments->PutValue(u"AttributeTableAsRecordSet", records), S_OK);
  EXPECT_EQ(TableOf(arguments), "1 1 a 0 0 0 300\n2 2 b 0 255 0 128\n");
  // An empty value under the newer name also ends the use of the older record set. Otherwise the
  // two rows would still appear.
  EXPECT_EQ(arguments->PutValue(u"ATTRIBUTETABLE", Variant()), S_OK);
  EXPECT_EQ(TableOf(arguments), "no table");
}

TEST(TableTest, RefusesUnsuitableRastersAndMissingFiles) {
  ComPtr<BasicRasterDataset> out;
  // The raster is refused for its three bands, and the next one for its floating-point pixels,
  // without regard to a table, as none is given.
  const auto three = MakeRaster({.columns = 1, .rows = 1, .type = rstU8, .bands = {{1}, {2}, {3}}});
  EXPECT_EQ(Bind("TableFunction", {{u"Raster", ValueOf(three)}}, out), E_BAND_COUNT);
  const auto real = MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{1}}});
  EXPECT_EQ(Bind("TableFunction", {{u"Raster", ValueOf(real)}}, out), E_PIXEL_TYPE);
  EXPECT_EQ(Bind("TableFunction", {{u"Raster", ValueOf(Bytes())}, {u"AttributeTable", u"/no/such.csv"}}, out),
            E_FILE_NOT_FOUND);
}

}  // namespace
}  // namespace tovi::test
