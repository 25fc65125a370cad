#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "PDF/Forms/Field.h"

namespace flx {
class UString;
namespace SDF {
class Name;
class Obj;
class SDFDoc;
}  // namespace SDF
}  // namespace flx

// The tree of fields below a document's /AcroForm. A node with a partial name /T is a field; one without is a
// widget of the field above. A field with a single widget may be merged with it.
namespace flx::PDF::acroforms {

// Null when the document has no form.
SDF::Obj* GetAcroForm(const SDF::SDFDoc& doc);
// Whether an XFA form is all that viewers show of the document. Others have fields and pages that say the
// same.
bool HasDynamicXFA(const SDF::SDFDoc& doc);
// What the form of the field's document gives all its fields, or null.
SDF::Obj* FindInForm(const Field& field, const SDF::Name& key);

// The value in the node or the nearest one above that has it, to which the pointer then moves. Null, with the
// pointer left alone, when there is none.
SDF::Obj* FindInheritableAttribute(SDF::Obj*& node, const SDF::Name& key);
// The nearest node from this one up that has a name. When there is none, the first gives null and the second
// throws.
SDF::Obj* FindFieldNode(SDF::Obj* node);
SDF::Obj* GetFieldNode(SDF::Obj* node);
// Some files name a page or a font as the /Parent of a widget.
bool IsFieldNode(const SDF::Obj& node);
// Whether the node or any below it has a name.
bool HasNamedNode(const SDF::Obj* node);
// Whether only widgets are below the node, if anything.
bool IsTerminalFieldNode(const SDF::Obj* node);

// Widgets that don't lead to the field that lists them, but repeat its name, each with that field. macOS
// Preview saves radio buttons so.
using StrayWidgets = std::unordered_map<const SDF::Obj*, SDF::Obj*>;
StrayWidgets FindStrayWidgets(const SDF::SDFDoc& doc);
// The leaves of the node's field, in the order of the tree. A field without any is its own.
std::vector<SDF::Obj*> FindWidgets(SDF::Obj* node);

// What belongs to the field in a dictionary that is its widget too.
inline constexpr const char* s_field_keys[] = {"T",  "FT",  "TU",     "TM", "Ff", "AA",   "DA", "Q", "DS",
                                               "RV", "Opt", "MaxLen", "TI", "I",  "Lock", "SV", "V", "DV"};

// The text of a string, or of so many bytes of a stream. Empty for all else.
UString GetValueText(const SDF::Obj* value, std::size_t max_size = SIZE_MAX);
// The bytes of a name, or of the string that some programs write in its place. Empty for all else.
std::string_view GetStateName(const SDF::Obj* value);
// In any letter case. False for null.
bool IsOffStateName(const char* name);
// The first state of the widget's normal appearance that isn't off. Null when there is none.
const char* FindOnStateName(const SDF::Obj* widget);

// All fields of a document by their full names, for those who create many.
class FieldNames {
public:
  explicit FieldNames(const SDF::SDFDoc& doc);
  // The node that has the longest beginning of the name, or null, and the rest of the name.
  SDF::Obj* FindDeepest(const UString& name, UString& remainder) const;
  // Enters a new node and those above it.
  void Add(SDF::Obj* node);
  // As IsTerminalFieldNode, but a field with thousands of widgets is searched once. No node is ever made
  // below one that is terminal.
  bool IsTerminal(const SDF::Obj* node);

private:
  std::unordered_map<std::u16string, SDF::Obj*> m_nodes;
  std::unordered_set<const SDF::Obj*> m_terminal_nodes;
};

// Makes a field, with all levels of its dotted name that don't exist yet. A field that exists gets another
// widget: an empty dictionary, which the caller completes. If it was merged with its widget until then, the
// two are taken apart and `split` is set.
//
// A widget that is given, an indirect object, becomes the new field or widget. It loses what it had as a
// field.
Field InteractiveFieldCreate(SDF::SDFDoc& doc, const UString& name, Field::Type type, bool& split,
                             SDF::Obj* widget = nullptr, FieldNames* names = nullptr);
Field InteractiveFieldCreate(SDF::SDFDoc& doc, const UString& name, Field::Type type);

// The steps of InteractiveFieldCreate.

// The node that has the longest beginning of the name, or null, and the rest of the name.
SDF::Obj* FindDeepestExistingNode(const SDF::SDFDoc& doc, const UString& name, UString& remainder);
// Looks below nodes without a name only.
SDF::Obj* FindNodeByPartialName(SDF::Obj& node, const UString& part, bool skip_self);
// The root is the /Fields array or a field. Returns the last node made, or the root for an empty name.
SDF::Obj* CreateFieldNodes(SDF::Obj& root, const UString& name, Field::Type type, SDF::Obj* widget = nullptr);
// The container is the parent field or the /Fields array. Returns the new field above the widget.
SDF::Obj* SplitMergedFieldNode(SDF::Obj& merged, SDF::Obj& container);

}  // namespace flx::PDF::acroforms
