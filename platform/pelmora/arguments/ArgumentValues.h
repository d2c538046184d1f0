// What people write for an argument, as a text or in JSON, and the value that the argument needs. All of it follows
// from the argument's row. A new kind of argument gets a case in `ReadArgument` and one in `Expected`.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// The value in the form in which an argument of the row is kept. A text may hold what JSON would: "EPSG:3857", "1 2 3",
// "PercentRise", '{"x": 3, "y": 4}'. A file's name stays a text, for Bind to open. S_FALSE and an empty value for what
// the argument does not take; a failure has said itself what is wrong, inside a template for example. The mapper, or
// null, knows templates by name.
HRESULT ReadArgument(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper,
                     Variant& out);

// What can be written, for people: "a number from 0 to 360", "one of Degree (1), PercentRise (2)".
String Expected(const ArgumentRow& row);
// The JSON of an object, as people would write it; null where there is no telling.
const char16_t* FormOf(const ArgumentRow& row);
// What the argument does, in a sentence for people: the row's own, or that of its name. Empty when there is none.
const char16_t* HelpOf(const ArgumentRow& row);
// What the description of a raster in JSON may hold.
String MembersOfRasterInfo();
// Whether a function refuses to work without the argument, whatever the others are.
bool IsNeeded(const ArgumentRow& row);
// What counts when the argument is absent, as one would write it; empty when nothing does.
String DefaultOf(const ArgumentRow& row);
// "4500 is not allowed. It takes a number from -90 to 90."
String Refusal(const ArgumentRow& row, const VARIANT& written);

// The same for an argument that a function refuses as it is, with a code: what it takes, where it is missing or holds a
// text or a number that its row does not allow; empty for other values, and where the code says more. The rows are
// those of a function that has no class of arguments.
String WhyRefused(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> own, const char16_t* name,
                  HRESULT code);

// Whether the number is of the row's kind, in its range and among its choices.
bool Allows(const ArgumentRow& row, double number);

// A path in a document begins where the document lies, also that of an item in a file, like "scene.nc\\wind", and one
// with "*" for several files.
String FindData(TextView path);

// "EPSG:3857", the code alone, WKT, a PROJ text; null for anything else.
ComPtr<ISpatialReference> ReferenceFromText(TextView text);

}  // namespace tovi
