#pragma once
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "FDF/FormData.h"
#include "SDF/PDFFile.h"
#include "SDF/Values.h"
#include "SDF/WriteText.h"

namespace flx::FDF {

inline UString U(const std::string& utf8) { return {utf8, UString::e_utf8}; }

// A file as programs write it, without cross-reference data. The objects are numbered from 2.
inline FDFDoc MakeFDF(const std::string& entries, const std::vector<std::string>& objs = {}) {
  std::string text = "%FDF-1.2\n1 0 obj\n<< /FDF << " + entries + " >> >>\nendobj\n";
  for (std::size_t i = 0; i < objs.size(); ++i)
    text += std::to_string(i + 2) + " 0 obj\n" + objs[i] + "\nendobj\n";
  text += "trailer\n<< /Root 1 0 R >>\n%%EOF\n";
  return FDFDoc(std::make_unique<SDF::SDFDoc>(SDF::AsBytes(text), false));
}

inline std::string MakeStream(const std::string& entries, const std::string& data) {
  return "<< " + entries + " /Length " + std::to_string(data.size()) + " >>\nstream\n" + data + "\nendstream";
}

// As in a file, but with strings in UTF-8, references followed and one blank between values. Entries that
// lead back are left out.
inline std::string Show(const SDF::Obj* obj) {
  if (!obj) return "none";
  if (obj->IsString()) return "(" + SDF::GetText(obj).ConvertToUtf8() + ")";
  if (!obj->IsContainer()) return SDF::WriteText(*obj->GetDirect());
  std::string text;
  if (obj->IsArray()) {
    for (std::size_t i = 0; i < obj->Size(); ++i) text += (i > 0 ? " " : "") + Show(obj->GetAt(i));
    return "[" + text + "]";
  }
  for (SDF::DictIterator entry = obj->DictBegin(); entry != obj->DictEnd(); ++entry) {
    const std::string key = entry.Key().GetName();
    if (key != "Parent" && key != "P" && key != "Type")
      text += (text.empty() ? "/" : " /") + key + " " + Show(entry.Value());
  }
  return "<<" + text + ">>";
}

// As in "a.b=(1) c=none".
inline std::string ShowFields(const FDFDoc& doc) {
  std::string text;
  for (auto field = doc.GetFieldIterator(); field != FDFDoc::GetFieldIteratorEnd(); ++field)
    text +=
        (text.empty() ? "" : " ") + field.GetCurrentName().ConvertToUtf8() + "=" + Show(field->GetValue());
  return text;
}

template <class Action>
std::string GetFailure(const Action& action) {
  try {
    action();
    return "none";
  } catch (const Common::Exception& error) {
    return error.GetMessage();
  }
}

}  // namespace flx::FDF
