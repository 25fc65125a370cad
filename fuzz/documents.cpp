// Opens a document and goes over all that readers of documents go over.
#include "PDF/PDFDoc.h"
#include "SDF/XRefTable.h"
#include "StreamInput.h"

using flx::PDF::PDFDoc;

namespace {

// Damage in one place must not keep others from being looked at.
template <class Call>
void Try(const Call& call) {
  try {
    call();
  } catch (const flx::Common::Exception&) {
  }
}

// The Try sits inside the loop, so a damaged page loses only its own calls. An exception from
// moving the iterator ends the walk.
void LookAtPages(const PDFDoc& doc) {
  int page_count = 0;
  for (auto itr = doc.GetPageIterator(); itr != doc.PageEnd() && page_count < 1000; ++itr, ++page_count) {
    Try([&] {
      itr->GetIndex();
      itr->GetBox(flx::PDF::Page::e_crop);
      for (std::size_t i = 0; i < itr->GetNumAnnots(); ++i) itr->GetAnnot(i);
    });
  }
}

// All levels of the recursion count down the same left, so the caller's 1000 holds for the whole
// tree, even if its links form a ring, and limits the depth as well.
void LookAtBookmarks(flx::PDF::Bookmark item, int& left) {
  for (; item.IsValid() && left-- > 0; item = item.GetNext()) {
    item.GetTitle();
    item.GetAction();
    if (item.GetIndent() < 100) LookAtBookmarks(item.GetFirstChild(), left);
  }
}

void LookAtFields(const PDFDoc& doc) {
  for (auto itr = doc.GetFieldIterator(); itr != doc.FieldEnd(); ++itr) {
    Try([&] {
      itr->GetName();
      itr->GetValueAsString();
    });
  }
}

void LoadObjects(const flx::SDF::SDFDoc& doc) {
  // Object 0 is the head of the list of free entries, so the loop starts at 1. The cap keeps a
  // table of huge size to 9999 loads.
  const std::size_t count = std::min<std::size_t>(doc.GetImpl().GetXRefTable().Size(), 10000);
  for (std::uint32_t i = 1; i < count; ++i) {
    Try([&] {
      const flx::SDF::Obj* const object = doc.GetObj(i);
      if (object->IsStream()) object->GetRawStreamLength();
    });
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  // The outer Try ends everything if the document does not open. Within it, most steps have their
  // own, so that a broken page tree does not keep the fields from being read.
  Try([&] {
    const PDFDoc doc(std::span<const std::uint8_t>(input, size));
    Try([&] { doc.GetDocInfo().GetTitle(); });
    Try([&] { LookAtPages(doc); });
    Try([&] {
      int left = 1000;
      LookAtBookmarks(doc.GetFirstBookmark(), left);
    });
    Try([&] { LookAtFields(doc); });
    Try([&] { doc.GetPageLabel(1); });
    LoadObjects(doc.GetSDFDoc());
  });
  return 0;
}
