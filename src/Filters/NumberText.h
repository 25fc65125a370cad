#pragma once
#include <string>

// Numbers as PDF syntax writes them: never with an exponent.
namespace flx::Filters {

// The text, somewhere in the buffer, or null when that is too short. Whole numbers below 2^51 are exact,
// others have six significant digits.
const char* NumberToText(double x, char* buffer, int length);
std::string NumberToText(double x);
// With 15 significant digits, which gives back the text that a number was read from, unless that had more.
std::string NumberToPreciseText(double x);
// Reads a number from the start of the text. Returns whether the whole text was one; if not, the value holds
// what came before.
bool TextToNumber(const char* text, double& value);

double Pow10(int exponent);
// The largest exponent whose power of ten isn't above the value.
int DecimalExponent(double value);

}  // namespace flx::Filters
