// The command rewrite: reads content element by element and writes it back, as apps that edit pages do.
#include <set>
#include <stdexcept>

#include "Commands.h"
#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

using flx::PDF::Element;
using flx::PDF::ElementReader;
using flx::PDF::ElementWriter;
using flx::PDF::PDFDoc;
using flx::SDF::Obj;

namespace {

class Rewriter {
public:
  void RewritePage(const flx::PDF::Page& page) {
    ElementWriter writer;
    // Elements are read in the page's own space, not in that of the cropped and turned page.
    writer.Begin(page, ElementWriter::e_replace, /*page_coordinates=*/false);
    m_reader.Begin(page);
    CopyLevel(writer);
  }

private:
  // Ends both the level that the reader has just begun, and the writer.
  void CopyLevel(ElementWriter& writer) {
    while (Element* const element = m_reader.Next()) {
      // Here an app changes the element, or leaves it out.
      writer.WriteElement(element);
      if (element->GetType() == Element::e_form) RewriteForm(element->GetXObject());
    }
    m_reader.End();
    writer.End();
  }

  void RewriteForm(Obj* form) {
    if (!m_rewritten_forms.insert(form->GetDirect()).second) return;
    ElementWriter writer;
    writer.Begin(form);
    m_reader.FormBegin();
    CopyLevel(writer);
  }

  // In snapshot mode, changing an element leaves those that follow as they are.
  ElementReader m_reader{/*snapshot_mode=*/true};
  std::set<const Obj*> m_rewritten_forms;
};

}  // namespace

void Rewrite(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  Rewriter rewriter;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    try {
      rewriter.RewritePage(*page);
    } catch (const flx::Common::Exception& error) {
      throw std::runtime_error("Page " + std::to_string(page.GetPageNumber()) +
                               " can't be rewritten: " + error.GetCause());
    }
  }
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
}
