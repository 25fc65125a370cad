#include "FDF/FieldValues.h"

#include "Common/Exception.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Array.h"

namespace flx::FDF {

using PDF::Field;
using SDF::Obj;

Field::Type FindType(const Field& field) {
  try {
    return field.GetType();
  } catch (const Common::Exception&) {
    return Field::e_unknown;
  }
}

bool HasValueToExchange(Field::Type type) {
  return type == Field::e_check || type == Field::e_radio || type == Field::e_text || type == Field::e_choice;
}

std::unique_ptr<Obj> CopyFieldValue(const Obj& value) {
  if (value.IsString() || value.IsName() || value.IsNumber())
    return std::unique_ptr<Obj>(value.GetDirect()->Clone());
  if (value.IsStream()) return std::make_unique<SDF::Str>(PDF::acroforms::GetValueText(&value));
  if (!value.IsArray()) return nullptr;
  auto choices = std::make_unique<SDF::Array>(value.Size());
  for (std::size_t i = 0; i < value.Size(); ++i) {
    if (!value.GetAt(i)->IsString()) return nullptr;
    choices->PushBack(value.GetAt(i)->GetDirect()->Clone());
  }
  return choices;
}

}  // namespace flx::FDF
