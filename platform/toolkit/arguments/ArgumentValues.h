// Converts what users write for an argument, as a text or in JSON, to the value that the argument needs. All rules
// follow from the argument's row. A new kind of argument needs a case in `ReadArgument` and one in
// `DescribeAcceptedValues`.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Returns the value in the form in which the argument is stored. Texts may contain the same as JSON: "EPSG:3857", "1 2
// 3", "PercentRise", '{"x": 3, "y": 4}'. File names stay texts, which Bind opens. Returns S_FALSE and an empty value if
// the argument does not accept it. If it fails, the error is already described, for instance one inside a template. The
// mapper, which may be null, finds templates by name.
HRESULT ReadArgument(const ArgumentRow& row, const VARIANT& written, IRasterFunctionTemplateMapper* mapper,
                     Variant& out);

// Describes the accepted values for users: "a number from 0 to 360", "one of Degree (1), PercentRise (2)".
String DescribeAcceptedValues(const ArgumentRow& row);
// Returns an example of the object's JSON, as users write it; null if there is none.
const char16_t* JsonExampleOf(const ArgumentRow& row);
// Returns the help of the row or, if it has none, the common help for the argument's name. Empty if there is neither.
const char16_t* HelpOf(const ArgumentRow& row);
// Returns the names of the members that a RasterInfo can have in JSON, as a list for messages.
String MembersOfRasterInfo();
// Whether the function always needs the argument, regardless of the others.
bool IsNeeded(const ArgumentRow& row);
// Returns the default as a user would write it; empty if there is none.
String DefaultOf(const ArgumentRow& row);
// Returns a message like "4500 is not allowed. It takes a number from -90 to 90."
String ExplainRefusal(const ArgumentRow& row, const VARIANT& written);

// Returns a message for an argument that a function rejects with a code: what it accepts, if it is missing or has a
// text or number that its row does not allow. Empty for other values, and if the code is more specific. `functionRows`
// is only needed for a function without a class of arguments.
String WhyRefused(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> functionRows,
                  const char16_t* name, HRESULT code);

// Whether the number fits the row's kind, range and choices.
bool Allows(const ArgumentRow& row, double number);

// Resolves a path relative to its document, also items in a file, like "scene.nc\\wind", and patterns with "*".
String ResolveDataPath(TextView path);

// Accepts "EPSG:3857", the code alone, WKT, and PROJ texts; null for anything else.
ComPtr<ISpatialReference> ReferenceFromText(TextView text);

}  // namespace tovi
