// The one operation of the builder that knows about annotations.
#include "PDF/Content/Build/ElementBuilder.h"

#include <algorithm>
#include <vector>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "PDF/Content/Write/PageContents.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "SDF/Dict.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The content and the resources of a form that shows a page.
class PageForm {
public:
  explicit PageForm(const Page& page);
  Obj* Create();

private:
  void Write(std::string_view text, std::size_t times = 1);
  void WriteStream(const Obj& stream);
  void WriteContents();
  void WriteAnnotation(const Annots::PlacedAppearance& placed);

  Page m_page;
  Obj& m_dict;
  ContentOutput m_output;
  SDF::OwnedValue mp_resources;
  ResourceNamer m_namer;
};

// The page must not gain the names of the appearances.
SDF::OwnedValue CopyResources(const Obj& page) {
  const Obj* const own = FindResources(page);
  SDF::OwnedValue copy(own && own->IsDict() ? own->GetDirect()->Clone() : SDF::Dict().Clone());
  for (const SDF::StdName category : {SDF::e_XObject, SDF::e_Properties}) {
    if (const Obj* const names = FindResourceCategory(own, category))
      copy->PutClone(category, names->GetDirect());
  }
  return copy;
}

PageForm::PageForm(const Page& page)
    : m_page(page), m_dict(*page.GetSDFObj()), mp_resources(CopyResources(m_dict)) {
  m_namer.Begin(*m_dict.GetDoc(), *mp_resources, nullptr);
}

Obj* PageForm::Create() {
  WriteContents();
  for (std::size_t i = 0; i < m_page.GetNumAnnots(); ++i) {
    if (const auto placed = Annots::PlaceAppearance(Annot(m_page.GetAnnot(i)), m_page))
      WriteAnnotation(*placed);
  }
  Obj* const form = m_dict.GetDoc()->CreateIndirectStream(m_output.GetData(),
                                                          std::make_unique<Filters::FlateEncode>(nullptr));
  form->PutName(SDF::e_Type, SDF::e_XObject);
  form->PutName(SDF::e_Subtype, SDF::e_Form);
  Annots::PutRect(*form, SDF::e_BBox, m_page.GetBox(Page::e_crop));
  form->PutMatrix(SDF::e_Matrix,
                  IMPL_FLX_PageGetDefaultMatrixForBox(&m_dict, false, Page::e_crop, Page::e_0));
  form->Put(SDF::e_Resources, mp_resources.release());
  return form;
}

void PageForm::Write(std::string_view text, std::size_t times) {
  for (std::size_t i = 0; i < times; ++i) m_output.GetWriter().WriteString(text);
}

void PageForm::WriteStream(const Obj& stream) {
  const std::unique_ptr<Filters::Filter> data = stream.GetDecodedStream();
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*data).ReadAll(bytes);
  m_output.WriteRaw(bytes);
  // A comment in the last line would swallow what follows.
  const auto last = std::find_if(bytes.rbegin(), bytes.rend(), [](std::uint8_t byte) {
    return byte == '\n' || byte == '\r' || byte == '%';
  });
  if (last != bytes.rend() && *last == '%') Write("\n");
}

// Whoever draws the form may be in any state, and the content may leave any behind.
void PageForm::WriteContents() {
  const Imbalance imbalance = CountPageImbalance(m_dict);
  Write("q 0 G 0 g 1 w 1 i 0 j 0 J 10 M [] 0 d\n");
  Write("q ", imbalance.surplus_restores);
  const Obj* const contents = m_dict.FindObj(SDF::e_Contents);
  if (contents && contents->IsStream()) WriteStream(*contents);
  for (std::size_t i = 0; contents && contents->IsArray() && i < contents->Size(); ++i) {
    if (!contents->GetAt(i)->IsStream()) continue;
    WriteStream(*contents->GetAt(i));
    Write(" ");
  }
  Write(" Q\n", imbalance.open_saves + 1);
}

void PageForm::WriteAnnotation(const Annots::PlacedAppearance& placed) {
  if (placed.optional_content) {
    m_output.WriteOperand(SDF::Name(SDF::e_OC));
    m_output.WriteOperator(m_namer.GetResourceName(SDF::e_Properties, "Pr", *placed.optional_content), "BDC");
  }
  m_output.WriteOperator("q");
  m_output.WriteOperator(placed.matrix, "cm");
  m_output.WriteOperator(m_namer.GetResourceName(SDF::e_XObject, "Fm", *placed.form), "Do");
  m_output.WriteOperator(placed.optional_content ? "Q EMC" : "Q");
}

}  // namespace

Element* ElementBuilder::CreateForm(const Page& page) {
  const Obj* const page_dict = page.GetSDFObj();
  FLX_CHECK(page_dict && page_dict->GetDoc(), "Corrupt page");
  const Obj* const contents = page_dict->FindObj(SDF::e_Contents);
  if (contents && !contents->IsStream() && !contents->IsArray()) FLX_CHECK(false, "Corrupt page");
  return CreateForm(PageForm(page).Create());
}

}  // namespace flx::PDF
