/*
 * Goes through the objects in use and rewrites /BaseFont and /FontName where the name isn't valid
 * UTF-8. Equal bytes give equal new names, so a font and its descriptor still match.
 */
#include <cstdio>

#include "Common/Text/UString.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

bool IsUTF8(const char* text) {
  // Decoding is the test; the decoded text itself is thrown away.
  return SDF::SkipDamage([&] { const UString decoded(text, -1, UString::e_utf8); });
}

// Nothing says which code page the bytes are of, so they become their hexadecimal digits.
std::string ToASCII(std::string_view name) {
  constexpr std::size_t max_size = 127;
  std::string ascii;
  for (const char c : name) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02X", static_cast<unsigned char>(c));
    // "A" followed by the byte 0x8D becomes "A8D". The limit is applied afterwards, because such
    // bytes double in length.
    ascii += c & 0x80 ? std::string_view(digits) : std::string_view(&c, 1);
  }
  return ascii.substr(0, max_size);
}

// The parser limits how deep direct objects nest.
void RepairNamesIn(Obj& obj) {
  const auto descend = [](Obj& value) {
    // Indirect values get their own turn in RepairFontNames. Following them here would repeat work
    // and could run in circles.
    if (!value.IsIndirect()) RepairNamesIn(value);
  };
  for (std::size_t i = 0; obj.IsArray() && i < obj.Size(); ++i) descend(*obj.GetAt(i));
  if (!obj.IsDict()) return;
  for (auto entry = obj.DictBegin(); entry != obj.DictEnd(); ++entry) descend(*entry.Value());
  for (const SDF::StdName key : {SDF::e_BaseFont, SDF::e_FontName}) {
    Obj* const name = obj.FindObj(key);
    if (name && name->IsName() && !IsUTF8(name->GetName())) name->SetName(ToASCII(name->GetName()).c_str());
  }
}

}  // namespace

void RepairFontNames(PDFACheckContext& context) {
  const SDF::DocImpl& doc = context.GetDoc().GetImpl();
  for (std::uint32_t number = 1; number < doc.GetXRefTable().Size(); ++number) {
    if (Obj* const obj = doc.GetXRefTable().FindInUse(number)) RepairNamesIn(*obj);
  }
}

}  // namespace flx::PDF::PDFA
