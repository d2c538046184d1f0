// From a text of the command line to the value that an argument needs. All of it follows from the argument's row. A
// new kind of argument gets a case in `Expected` and one in `ReadValue`.
#pragma once

#include <string>

#include "platform/pelmora/function/Arguments.h"

namespace tovi::render {

// The value of the row's kind. Complains, under `label`, of a text that is none, and says what is allowed.
Variant ValueFor(const ArgumentRow& row, const std::string& label, const std::string& text);
// The colormap in a file. Complains, under `label`, of one that cannot be read.
Variant ColormapOfFile(const std::string& label, const String& path);
// Where no row tells, the look of the text does: a file's name stays a text; else a number, true or false, JSON, text.
Variant GuessValue(const std::string& text);

// What can be written, for people: "a number from 0 to 360", "one of Degree (1), PercentRise (2)".
std::string Expected(const ArgumentRow& row);
// "Altitude: 4500 is not allowed. It takes a number from -90 to 90."
std::string Refusal(const ArgumentRow& row, const std::string& label, const std::string& text);

bool TakesNumber(const ArgumentRow& row);
// Whether the number is of the row's kind, in its range and among its choices.
bool Allows(const ArgumentRow& row, double number);

}  // namespace tovi::render
