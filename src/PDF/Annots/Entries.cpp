#include "PDF/Annots/Entries.h"

#include "Common/Exception.h"

namespace flx::PDF::Annots {

using SDF::Name;
using SDF::Obj;

namespace {

const Obj* Find(const Obj* dict, const Name& key) { return dict ? dict->FindObj(key) : nullptr; }

}  // namespace

double GetNumberOr(const Obj* dict, const Name& key, double absent) {
  const Obj* const value = Find(dict, key);
  return value ? value->GetNumber() : absent;
}

int GetIntegerOr(const Obj* dict, const Name& key, int absent) {
  const Obj* const value = Find(dict, key);
  return value ? SDF::GetInteger(value) : absent;
}

bool GetBoolOr(const Obj* dict, const Name& key, bool absent) {
  const Obj* const value = Find(dict, key);
  return value ? value->GetBool() : absent;
}

const char* GetNameOr(const Obj* dict, const Name& key, const char* absent) {
  const Obj* const value = Find(dict, key);
  return value ? value->GetName() : absent;
}

Obj& FindOrPutDict(Obj& dict, const Name& key) {
  Obj* const value = dict.FindObj(key);
  return value && value->IsDict() ? *value : *dict.PutDict(key);
}

Obj& FindOrPutArray(Obj& dict, const Name& key) {
  Obj* const value = SDF::FindArray(&dict, key);
  return value ? *value : *dict.PutArray(key);
}

void PutReference(Obj& dict, const Name& key, Obj* target) {
  FLX_CHECK(!target || SDF::GetReference(target), "Operation on invalid object");
  PutOrErase(dict, key, target);
}

void PutDate(Obj& dict, const Name& key, Date date) { date.Update(dict.PutString(key, "")); }

void PutRect(Obj& dict, const Name& key, const Rect& rect) {
  dict.PutRect(key, rect.x1, rect.y1, rect.x2, rect.y2);
}

Rect Normalized(Rect rect) {
  rect.Normalize();
  return rect;
}

SDF::Str ToString(std::string_view bytes) {
  return SDF::Str({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
}

std::vector<double> ReadNumberArray(const Obj* array) {
  std::vector<double> numbers(array ? array->Size() : 0);
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = array->GetAt(i)->GetNumber();
  return numbers;
}

void AppendNumbers(Obj& array, std::span<const double> numbers) {
  for (const double number : numbers) array.PushBackNumber(number);
}

void SetNumberAt(Obj& array, std::size_t index, double number) {
  while (array.Size() <= index) array.PushBackNumber(0);
  array.GetAt(index)->SetNumber(number);
}

int GetColorCompNum(const Obj* dict, const Name& key) {
  const Obj* const array = SDF::FindArray(dict, key);
  return array ? static_cast<int>(array->Size()) : 0;
}

ColorPt GetColor(const Obj* dict, const Name& key, const ColorPt& none) {
  const std::vector<double> components = ReadNumberArray(SDF::FindArray(dict, key));
  if (components.empty()) return none;
  ColorPt color;
  color.SetColorantNum(static_cast<int>(components.size()));
  std::copy(components.begin(), components.end(), color.Data());
  return color;
}

// Always a new array: files share one among many annotations.
void PutColor(Obj& dict, const Name& key, const ColorPt& color, int comp_num) {
  FLX_CHECK(comp_num <= 32, "The colour has too many components");
  Obj* const array = dict.PutArray(key);
  for (int i = 0; i < comp_num; ++i) array->PushBackNumber(i < color.Count() ? color[i] : 0);
}

const ColorSpace& DeviceColorSpaceForCount(int comp_num) {
  if (comp_num == 1) return ColorSpace::CreateDeviceGray();
  return comp_num == 3 ? ColorSpace::CreateDeviceRGB() : ColorSpace::CreateDeviceCMYK();
}

int LetterCodes::Read(const Obj* dict, const Name& key) const {
  const Obj* const value = Find(dict, key);
  const std::string_view name = value && value->IsName() ? value->GetName() : "";
  const std::size_t index = name.size() == 1 ? letters.find(name) : letters.npos;
  return index == letters.npos ? fallback : static_cast<int>(index);
}

void LetterCodes::Write(Obj& dict, const Name& key, int value) const {
  const bool is_known = static_cast<std::size_t>(value) < letters.size();
  dict.PutName(key, Name(letters.substr(is_known ? value : fallback, 1)));
}

}  // namespace flx::PDF::Annots
