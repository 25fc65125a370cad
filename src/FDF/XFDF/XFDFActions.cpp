/*
 * Turns a PDF action and those chained to it into XFDF elements. WriteAction works through a stack
 * of pending actions, opens an "Action" element for each one it accepts, and lets WriteDetails add
 * the child that fits the type. The writer collects attributes and gives them to the element
 * started next, so they are added before StartElement. A helper whose required entry is missing
 * returns before adding any, or they would end up on some later element.
 */
#include "FDF/XFDF/XFDFActions.h"

#include <unordered_set>
#include <vector>

#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "SDF/Values.h"
#include "XML/XMLWriter.h"

namespace flx::FDF {

using PDF::Action;
using SDF::Obj;
using XML::XMLWriter;

namespace {

// By the fit type.
constexpr struct {
  const char* element;
  // In the order of the destination array from its third entry on. A null ends the list; FitR
  // fills all four places.
  const char* parameters[4];
} s_fits[] = {{"XYZ", {"Left", "Top", "Zoom"}},
              {"Fit", {}},
              {"FitH", {"Top"}},
              {"FitV", {"Left"}},
              {"FitR", {"Left", "Bottom", "Right", "Top"}},
              {"FitB", {}},
              {"FitBH", {"Top"}},
              {"FitBV", {"Left"}}};

// A /S that is no name makes the type unknown at once. A missing /S, or an action that is no
// dictionary, is left to the library function to judge.
Action::Type GetType(const Obj& action) {
  const Obj* const type = action.IsDict() ? action.FindObj(SDF::e_S) : nullptr;
  return type && !type->IsName() ? Action::e_Unknown : PDF::IMPL_FLX_ActionGetType(&action);
}

// A bare destination can stand in place of an action; then the object itself is the destination,
// not its /D.
PDF::Destination GetDestination(Obj& action) {
  return PDF::Destination(action.IsDict() ? action.FindObj(SDF::e_D) : &action);
}

// False when the action has no such entry.
bool AddAttribute(XMLWriter& writer, const char* name, XFDFAttribute::Form form, const Obj* value) {
  const std::optional<std::string> text = FormatAs(form, value);
  if (text) writer.AddAttribute(name, *text);
  return text.has_value();
}

void WriteEmptyElement(XMLWriter& writer, const char* name) {
  writer.StartElement(name);
  writer.EndElement();
}

// Needs a valid destination, which WriteAction has checked. The page and the parameters become
// attributes of the element for the fit type, not of "Dest".
void WriteGoTo(XMLWriter& writer, const PDF::Destination& destination) {
  const Obj& array = *destination.GetExplicitDestObj();
  const auto& fit = s_fits[destination.GetFitType()];
  writer.StartElement("GoTo");
  writer.StartElement("Dest");
  writer.AddAttribute("Page", FormatValue(array.GetAt(0)));
  // [page /FitR 10 20 200 300] gives Left 10, Bottom 20, Right 200 and Top 300, from the indices 2
  // to 5. A parameter the array is too short for still gets its attribute, formatted from null.
  for (std::size_t i = 0; i < std::size(fit.parameters) && fit.parameters[i]; ++i)
    writer.AddAttribute(fit.parameters[i], FormatValue(i + 2 < array.Size() ? array.GetAt(i + 2) : nullptr));
  WriteEmptyElement(writer, fit.element);
  writer.EndElement();
  writer.EndElement();
}

void WriteHide(XMLWriter& writer, const Obj& action) {
  if (!AddAttribute(writer, "Fields", XFDFAttribute::e_text, action.FindObj(SDF::e_T))) return;
  const Obj* const hides = action.FindObj(SDF::e_H);
  // Hiding is the default: nothing but a /H that is the boolean false turns it off.
  writer.AddAttribute("Hide", hides && hides->IsBool() && !hides->GetBool() ? "false" : "true");
  WriteEmptyElement(writer, "Hide");
}

// `flags` is written when the action has no number of its own. If that is empty too, the attribute
// is left out.
void AddFieldsAndFlags(XMLWriter& writer, const Obj& action, std::optional<std::int32_t> flags) {
  if (const Obj* const fields = SDF::FindArray(&action, SDF::e_Fields)) {
    std::string names;
    for (std::size_t i = 0; i < fields->Size(); ++i) {
      // A string "a", a dictionary and a string "b" give "a,b".
      if (!fields->GetAt(i)->IsString()) continue;
      if (!names.empty()) names += ',';
      names += FormatValue(fields->GetAt(i));
    }
    writer.AddAttribute("Fields", names);
  }
  if (const Obj* const own = action.FindObj(SDF::e_Flags); SDF::AsNumber(own)) flags = SDF::GetInteger(own);
  if (flags) writer.AddAttribute("Flags", std::to_string(*flags));
}

void WriteSubmitForm(XMLWriter& writer, const Obj& action) {
  const Obj* const url = action.FindObj(SDF::e_F);
  if (!url) return;
  // If the URL can't be formatted, the element is written bare, without fields or flags.
  if (AddAttribute(writer, "URL", XFDFAttribute::e_file_spec, url)) AddFieldsAndFlags(writer, action, {});
  WriteEmptyElement(writer, "SubmitForm");
}

void WriteDetails(XMLWriter& writer, Obj& action, Action::Type type) {
  const auto write_with = [&](const char* element, const char* attribute, auto form, const char* key) {
    if (AddAttribute(writer, attribute, form, action.FindObj(key))) WriteEmptyElement(writer, element);
  };
  switch (type) {
    case Action::e_GoTo:
      return WriteGoTo(writer, GetDestination(action));
    case Action::e_URI:
      return write_with("URI", "Name", XFDFAttribute::e_text, "URI");
    case Action::e_Named:
      return write_with("Named", "Name", XFDFAttribute::e_name, "N");
    case Action::e_ImportData:
      return write_with("ImportData", "ImportFile", XFDFAttribute::e_file_spec, "F");
    case Action::e_Hide:
      return WriteHide(writer, action);
    case Action::e_SubmitForm:
      return WriteSubmitForm(writer, action);
    case Action::e_ResetForm:
      // A reset has no required entry, so its element is written even when no fields are listed.
      AddFieldsAndFlags(writer, action, 0);
      return WriteEmptyElement(writer, "ResetForm");
    case Action::e_JavaScript:
      if (const auto script = FormatAs(XFDFAttribute::e_text, action.FindObj("JS")))
        writer.WriteElement("JavaScript", *script);
      return;
    default:
      return;
  }
}

// The first to be carried out comes last.
void PushFollowers(const Obj& action, std::vector<Obj*>& pending) {
  Obj* const next = PDF::IMPL_FLX_ActionGetNext(&action);
  // For [B C], C is pushed before B, so that B and whatever follows B are written ahead of C. A
  // null is pushed as well, and WriteAction drops it.
  if (!next || !next->IsArray()) return pending.push_back(next);
  for (std::size_t i = next->Size(); i-- > 0;) pending.push_back(next->GetAt(i));
}

}  // namespace

void WriteAction(XMLWriter& writer, Obj* action, const char* trigger) {
  std::vector<Obj*> pending = {action};
  std::unordered_set<const Obj*> seen;
  while (!pending.empty()) {
    action = pending.back();
    pending.pop_back();
    // Direct objects are compared so that two references to one action count as the same. Without
    // the set, a chain that leads back to itself would never end. The set is new for each call, so
    // another trigger can write the same action again.
    if (!SDF::Exists(action) || !seen.insert(action->GetDirect()).second) continue;
    const Action::Type type = GetType(*action);
    // Tested before the element is opened, since WriteGoTo dereferences the destination's array.
    if (type == Action::e_GoTo && !GetDestination(*action).IsValid()) continue;
    writer.AddAttribute("Trigger", trigger);
    writer.StartElement("Action");
    WriteDetails(writer, *action, type);
    writer.EndElement();
    PushFollowers(*action, pending);
  }
}

}  // namespace flx::FDF
