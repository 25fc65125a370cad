#pragma once
#include <memory>
#include <string_view>

#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

// A document of a few objects, given as PDF text and opened when the first one is asked for.
class SmallDoc {
public:
  SmallDoc() { m_file.Add(1, "<< /Type /Catalog >>"); }
  // A document with just this object.
  explicit SmallDoc(std::string_view text) : SmallDoc() { Add(2, text); }

  SmallDoc& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  SmallDoc& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }
  SDF::SDFDoc& GetDoc() {
    if (!m_doc) m_doc = std::make_unique<SDF::SDFDoc>(m_file.AddXRef("/Root 1 0 R").Bytes(), false);
    return *m_doc;
  }
  SDF::Obj* GetObj(unsigned obj_num = 2) { return GetDoc().GetObj(obj_num); }

private:
  SDF::PDFFile m_file;
  std::unique_ptr<SDF::SDFDoc> m_doc;
};

}  // namespace flx::PDF
