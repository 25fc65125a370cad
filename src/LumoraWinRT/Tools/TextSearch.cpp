/*
 * Puts text search and its highlights behind the WinRT interfaces, with core objects doing the
 * work. A search is started by Begin with a document, and Run then reports one result per call,
 * handing the core search the pieces of the caller's own highlights object. To read places from
 * those highlights, Begin must be called on them too, after which HasNext, the GetCurrent methods
 * and Next walk through the pieces. Highlights can also be loaded and saved, by path or as
 * asynchronous work on a filter.
 */
#include "PDF/Text/Search/TextSearch.h"

#include <folivex/Common/Boxes.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Tools/TextSearch.h>
#include <folivex/Runtime/Async.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"

namespace folivex::Internal {

namespace {

// The pieces are numbers alone, and stay when the document is closed.
struct HighlightSet {
  core::Highlights pieces;
  // Null until Begin has succeeded, and GetCurrentQuads gives an empty list for as long as it is.
  // Copying the set copies this reference too.
  Ref<PDF::PDFDoc> doc;
};

class HighlightsImpl final : public Holder<PDF::Highlights, HighlightSet*> {
public:
  using Holder::Holder;

  // Takes over the other set's pieces but not its document, so the document given to Begin here
  // stays in use.
  void Add(const Ref<PDF::Highlights>& other) override {
    Call([&](HighlightSet& set) { set.pieces.Add(Of(*other)->pieces); });
  }
  void Load(const String& path) override {
    Call([&](HighlightSet& set) { NamingFile(path, [&] { set.pieces.Load(Use(path)); }); });
  }
  Ref<IAsyncAction> LoadAsync(const Ref<Filters::IFilter>& filter) override {
    // Captures by value, so the lambda holds its own reference to the filter after this method has
    // returned.
    return CallAsync(
        [=](HighlightSet& set) {
          flx::Filters::Filter& source = Use(filter);
          FLX_CHECK(source.IsInputFilter(), "Cannot read from an output filter.");
          flx::Filters::FilterReader reader(source);
          // The whole input is read into memory before the set is touched, so a read that throws
          // leaves the old pieces in place.
          std::vector<std::uint8_t> file;
          reader.ReadAll(file);
          reader.ConsumeWindow();
          set.pieces.Load(file);
        },
        filter);
  }
  void Save(const String& path) override {
    Call([&](HighlightSet& set) { NamingFile(path, [&] { set.pieces.Save(Use(path)); }); });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter) override {
    return CallAsync(
        [=](HighlightSet& set) {
          flx::Filters::Filter& target = Use(filter);
          FLX_CHECK(!target.IsInputFilter(), "Cannot write to an input filter.");
          flx::Filters::FilterWriter writer(target);
          set.pieces.Save(writer);
          // The writer goes first, so that bytes it still holds enter the filter before the chain
          // behind it is flushed.
          writer.Flush();
          flx::Filters::FlushFilterChain(target);
        },
        filter);
  }
  void Clear() override {
    Call([](HighlightSet& set) { set.pieces.Clear(); });
  }

  void Begin(const Ref<PDF::PDFDoc>& doc) override {
    Call([&](HighlightSet& set) {
      set.pieces.Begin(Use(doc));
      // Stored after the core call, so if that throws the set keeps its former document.
      set.doc = doc;
    });
  }
  // Tells whether there is a current piece, not whether another follows it. The loop is therefore
  // Begin, then while HasNext is true read the current piece and call Next.
  bool HasNext() override {
    return Call([](HighlightSet& set) { return set.pieces.HasCurrent(); });
  }
  void Next() override {
    Call([](HighlightSet& set) { set.pieces.Next(); });
  }
  std::int32_t GetCurrentPageNumber() override {
    return Call([](HighlightSet& set) { return set.pieces.GetCurrentPage(); });
  }
  std::vector<double> GetCurrentQuads() override {
    return Call([](HighlightSet& set) {
      std::vector<double> numbers;
      if (!set.doc) return numbers;
      Use(set.doc);
      // Flattens the quads to x, y pairs in corner order. A quad of four corners gives eight
      // numbers, so the second quad starts at index 8.
      for (const core::QuadPoint& quad : set.pieces.GetCurrentQuads())
        for (const flx::Common::Point& corner : quad) numbers.insert(numbers.end(), {corner.x, corner.y});
      return numbers;
    });
  }
};

struct HighlightsStatics final : PDF::Highlights::Statics {
  Ref<PDF::Highlights> New() override {
    return Guard([] { return Make<HighlightsImpl>(std::make_unique<HighlightSet>()); });
  }
  Ref<PDF::Highlights> New(const Ref<PDF::Highlights>& other) override {
    return Guard([&] {
      auto copy = std::make_unique<HighlightSet>(*HighlightsImpl::Of(*other));
      // The position was copied along with the pieces. Moving it affects the copy alone, and a
      // walk through the copy starts with its own Begin.
      copy->pieces.GoToEnd();
      return Make<HighlightsImpl>(std::move(copy));
    });
  }
};
Registration<HighlightsStatics> highlights_registration;

// It belongs to the document that it searches.
class TextSearchImpl final : public Holder<PDF::TextSearch, core::TextSearch*> {
public:
  // The base is initialised before the member, so it gets the raw pointer while search still owns
  // the object; m_search takes ownership afterwards.
  explicit TextSearchImpl(std::unique_ptr<core::TextSearch> search)
      : Holder(search.get()), m_search(std::move(search)) {}

  bool Begin(const Ref<PDF::PDFDoc>& doc, const String& pattern, PDF::TextSearchModes mode,
             std::int32_t start_page, std::int32_t end_page) override {
    return Guard(doc, [&] {
      // The work runs under Guard with the new document instead of Call, so the check for a
      // disposed search is made by hand.
      CheckNotDisposed();
      // Resolved before MoveTo, so that a document which can't be used leaves the search with its
      // former owner.
      const core::PDFDoc& core_doc = Use(doc);
      // Ownership changes before the core search starts, and it isn't moved back if Begin returns
      // false or throws.
      MoveTo(HolderBase::Of(*doc), nullptr);
      return m_search->Begin(core_doc, Use(pattern), static_cast<std::uint32_t>(mode), start_page, end_page);
    });
  }
  PDF::TextSearchResultCode Run(const Ref<Common::Int32Ref>& page, const Ref<Common::StringRef>& result_text,
                                const Ref<Common::StringRef>& ambient_text,
                                const Ref<PDF::Highlights>& highlights) override {
    return Call([&](core::TextSearch& search) {
      // Reset first, so any result other than Found leaves page at 0. The two texts are not reset
      // and keep what they held before the call.
      page->SetValue(0);
      int found_page = 0;
      flx::UString text, context;
      // The caller's pieces are passed by reference, not copied. The document in that highlights
      // object isn't set here, so its quads need a Begin on it first.
      const core::TextSearch::ResultCode result =
          search.Run(found_page, text, context, HighlightsImpl::Of(*highlights)->pieces);
      if (result == core::TextSearch::Found) {
        result_text->SetValue(WrapPageText(text.Units()));
        ambient_text->SetValue(WrapPageText(context.Units()));
        page->SetValue(found_page);
      }
      return result;
    });
  }
  bool SetPattern(const String& pattern) override { return Call(&core::TextSearch::SetPattern, pattern); }
  PDF::TextSearchModes GetMode() override {
    return Call([](core::TextSearch& search) { return static_cast<PDF::TextSearchModes>(search.GetMode()); });
  }
  void SetMode(PDF::TextSearchModes mode) override {
    Call([=](core::TextSearch& search) { search.SetMode(static_cast<std::uint32_t>(mode)); });
  }
  void SetRightToLeft(bool right_to_left) override { Call(&core::TextSearch::SetRightToLeft, right_to_left); }
  std::int32_t GetCurrentPage() override { return Call(&core::TextSearch::GetCurrentPage); }

private:
  // Owns the object whose raw pointer the base holds. Being const, it can't be reset or moved
  // from, so that pointer stays valid as long as this member lives.
  const std::unique_ptr<core::TextSearch> m_search;
};

struct TextSearchStatics final : PDF::TextSearch::Statics {
  Ref<PDF::TextSearch> New() override {
    return Guard([] { return Make<TextSearchImpl>(std::make_unique<core::TextSearch>()); });
  }
};
Registration<TextSearchStatics> text_search_registration;

}  // namespace

// The reference points into the highlights object, so the caller must keep that object alive while
// using it.
const core::Highlights& Use(const Ref<PDF::Highlights>& highlights) {
  return HighlightsImpl::Of(*highlights)->pieces;
}

}  // namespace folivex::Internal
