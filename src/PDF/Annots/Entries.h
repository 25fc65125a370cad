#pragma once
#include <span>
#include <string_view>
#include <vector>

#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Color/ColorSpace.h"
#include "SDF/Date.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

// In a member of an annotation class: the dictionary. Throws in that member's name unless the handle is
// valid.
#define ANNOT_DICT this->GetValidDict(__LINE__, __FILE__, __PRETTY_FUNCTION__)

// For the annotation classes: the kinds of entries that they all have. The getters take null for a dictionary
// without entries, and throw for a value of the wrong kind.
namespace flx::PDF::Annots {

double GetNumberOr(const SDF::Obj* dict, const SDF::Name& key, double absent);
int GetIntegerOr(const SDF::Obj* dict, const SDF::Name& key, int absent);
bool GetBoolOr(const SDF::Obj* dict, const SDF::Name& key, bool absent);
const char* GetNameOr(const SDF::Obj* dict, const SDF::Name& key, const char* absent);

// Both replace a value of another kind.
SDF::Obj& FindOrPutDict(SDF::Obj& dict, const SDF::Name& key);
SDF::Obj& FindOrPutArray(SDF::Obj& dict, const SDF::Name& key);
// Null erases the key. A reference needs an indirect object.
using SDF::PutOrErase;
void PutReference(SDF::Obj& dict, const SDF::Name& key, SDF::Obj* target);
void PutDate(SDF::Obj& dict, const SDF::Name& key, Date date);
void PutRect(SDF::Obj& dict, const SDF::Name& key, const Rect& rect);
Rect Normalized(Rect rect);
SDF::Str ToString(std::string_view bytes);

// Empty for null.
std::vector<double> ReadNumberArray(const SDF::Obj* array);
void AppendNumbers(SDF::Obj& array, std::span<const double> numbers);
// Numbers before it that are missing become 0.
void SetNumberAt(SDF::Obj& array, std::size_t index, double number);

// An array that is missing or empty has no components.
int GetColorCompNum(const SDF::Obj* dict, const SDF::Name& key);
ColorPt GetColor(const SDF::Obj* dict, const SDF::Name& key, const ColorPt& none = {});
// Components that the colour lacks are 0.
void PutColor(SDF::Obj& dict, const SDF::Name& key, const ColorPt& color, int comp_num);
// CMYK for any count but 1 and 3.
const ColorSpace& DeviceColorSpaceForCount(int comp_num);

// An enumeration whose values are stored as names of one letter.
struct LetterCodes {
  int Read(const SDF::Obj* dict, const SDF::Name& key) const;
  void Write(SDF::Obj& dict, const SDF::Name& key, int value) const;

  // By value.
  std::string_view letters;
  // For all that is missing or unknown.
  int fallback;
};

}  // namespace flx::PDF::Annots
