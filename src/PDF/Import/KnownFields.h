#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>

#include "Common/Text/UString.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/ObjWatch.h"

namespace flx::PDF {

// What page imports know of the fields in their document.
class KnownFields {
public:
  explicit KnownFields(const SDF::SDFDoc& doc) : names(doc) {}
  // What to call a field that comes from another document. Forms that were made from one template have the
  // same fields, but each was filled in with other values.
  UString ChooseName(const Field& source);

  // What became of another document's form, for pages of it that are still to come.
  struct SourceForm {
    SDF::ObjWatch trailer;
    bool has_other_names = false;
    // Its fields that this document calculates.
    std::set<const SDF::Obj*> totals;
  };
  SourceForm& GetSourceForm(const SDF::SDFDoc& source);

  acroforms::FieldNames names;
  // Of the document, when they were last right.
  std::uint64_t change_count = 0;

private:
  // The fields of one name, and those with a number behind it: "a", "a_2", "a_3".
  struct Series {
    int count = 0;
    // The name of the first with each content.
    std::unordered_map<std::u16string, UString> names;
  };
  std::unordered_map<std::u16string, Series> m_series;
  std::map<const SDF::Obj*, SourceForm> m_source_forms;
};

// For one change to a document. While it exists, its holders tell the known fields of each change to the
// form. The next scope finds them again if nothing else changed meanwhile: whoever joins many forms would
// search them all for each.
class KnownFieldsScope {
public:
  explicit KnownFieldsScope(SDF::SDFDoc& doc);
  // Forgets the fields unless they are to be kept.
  ~KnownFieldsScope();
  KnownFieldsScope(const KnownFieldsScope&) = delete;
  KnownFieldsScope& operator=(const KnownFieldsScope&) = delete;

  SDF::SDFDoc& GetDoc() const { return m_doc; }
  std::shared_ptr<KnownFields> Get();
  // For a change that failed halfway: they hold for this scope only.
  void Distrust() { m_is_trusted = false; }
  // After the last change. One that throws before may leave anything behind.
  void Keep() { m_is_done = true; }

private:
  SDF::SDFDoc& m_doc;
  bool m_is_trusted = true, m_is_done = false;
};

}  // namespace flx::PDF
