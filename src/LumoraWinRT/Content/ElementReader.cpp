/*
 * Reads the elements of a page or content stream through the core's reader and hands them to the
 * app one at a time. The app's reader holds a Reading, which is replaced by a fresh one at each
 * Begin and once the outermost content has ended. Entering a form, pattern or Type 3 glyph adds a
 * level of watched content and resources, and End takes it off again. Before the core moves on or
 * looks something up, the levels are checked. After each step the objects behind the element and
 * its graphics state are watched as well, and using the element checks both.
 */
#include "PDF/Content/Read/ElementReader.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <optional>

#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementReader.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Content/ElementSource.h"
#include "PDF/Content/State/GStateImpl.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Page.h"
#include "SDF/DocCacheSet.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

namespace {

using flx::SDF::ObjWatch;
using CoreObj = flx::SDF::Obj;
using CoreReader = core::ElementReader;

// What the core reads from Begin to End. It keeps pointers into the document, which the app may change
// meanwhile, so whatever they lead to is watched.
class Reading final : public ElementSource {
public:
  // One that hasn't begun answers as the core does.
  CoreReader& GetReader() {
    // Made on first use, so lookups and Next have a reader to ask even before Begin.
    if (!m_reader) m_reader.emplace(true);
    return *m_reader;
  }

  // Resources are looked up as an inherited attribute, because a page may take them from a parent
  // node in the page tree. The level is recorded only after the core has begun, so a failing Begin
  // adds none.
  void Begin(const core::Page& page, const core::OCG::Context* context) {
    GetReader().Begin(page, CopyContext(context));
    const CoreObj* const dict = page.GetSDFObj();
    m_save_guard = flx::SDF::SaveGuard(dict->GetDoc());
    WatchLevel(dict, page.GetContents(),
               core::IMPL_FLX_PageFindInheritedAttribute(dict, flx::SDF::e_Resources));
  }
  // Watches the resources passed in as well as those in the stream itself, as the content may draw
  // on either.
  void Begin(CoreObj* stream, CoreObj* resources, const core::OCG::Context* context) {
    GetReader().Begin(stream, resources, CopyContext(context), true);
    m_save_guard = flx::SDF::SaveGuard(stream->GetDoc());
    WatchLevel(stream, resources, stream->FindObj(flx::SDF::e_Resources));
  }

  // The check comes before the core moves, because the core would follow its pointers into the
  // document to do so.
  core::Element* Next() {
    Check();
    return Show(GetReader().Next());
  }
  core::Element* Current() {
    Check();
    return Show(GetReader().Current());
  }
  // Goes into what the current element draws. `begin` returns that, and where else it finds its resources.
  template <class F>
  void Enter(F begin) {
    // Expects `begin` to make the core's call before it returns the pair. If that call throws, no
    // level is added, and the levels stay in step with the core's nesting.
    Check();
    const auto [content, resources] = begin(Current());
    WatchLevel(content, resources, content ? content->FindObj(flx::SDF::e_Resources) : nullptr);
  }
  // What drew the content that ends is the newest element again.
  bool End() {
    // True means that the outermost content has ended. Its level isn't popped here, as
    // ElementReaderImpl::End then discards the whole Reading.
    if (GetReader().End()) return true;
    m_levels.pop_back();
    Show(GetReader().Current());
    return false;
  }

  // Fails when the reader can't go on.
  void Check() const {
    // The outer levels count too, not just the innermost, since End goes back to them.
    m_save_guard.Check();
    for (const Level& level : m_levels)
      for (const ObjWatch& watch : level)
        if (watch.IsGone()) ThrowClosed();
  }
  // Checks more than Check does: also what this element and its state point to, and what the app
  // has set on the state. A null watch stands for a pointer the element doesn't have.
  core::Element& GetElement() override {
    Check();
    for (const ObjWatch* const watch : m_watches)
      if (watch && watch->IsGone()) ThrowClosed();
    if (m_has_given_objects) m_given_objects.Check(*mp_element->GetGState());
    return *mp_element;
  }
  // From here on the caller may put objects into the state, so GetElement starts checking them.
  // Show clears both the flag and the objects for the next element.
  GStateObjects& GetStateObjects() override {
    m_has_given_objects = true;
    return m_given_objects;
  }
  bool HasStalePatterns() const override { return true; }

private:
  using Level = std::array<ObjWatch, 3>;
  // The XObject comes first.
  using Pointers = std::array<const CoreObj*, 9>;

  // The core gets the address of the copy, so the app's context stays as it was. The copy lives as
  // long as this Reading.
  core::OCG::Context* CopyContext(const core::OCG::Context* context) {
    return context ? &m_context.emplace(*context) : nullptr;
  }
  // Null is passed for whatever the content doesn't have, so a watch on null must not count as
  // gone.
  void WatchLevel(const CoreObj* content, const CoreObj* resources, const CoreObj* other_resources) {
    Level& level = m_levels.emplace_back();
    level[0].Watch(content);
    level[1].Watch(resources);
    level[2].Watch(other_resources);
  }

  // Makes this the current element. At the end of the content it returns before touching
  // mp_element, which goes on pointing to the last one.
  core::Element* Show(core::Element* element) {
    ++m_element_number;
    if (std::exchange(m_has_given_objects, false)) m_given_objects = {};
    if (!element) return nullptr;
    mp_element = element;
    const Pointers pointers = GetPointers(*element);
    for (std::size_t i = 0; i < pointers.size(); ++i) {
      // A pointer that hasn't changed keeps its watch, which saves a lookup for each of the
      // state's objects. An XObject goes through Meet even if its address is the same, since
      // another object may have taken that address.
      if (pointers[i] == m_pointers[i] && !(i == 0 && pointers[i])) continue;
      m_pointers[i] = pointers[i];
      m_watches[i] = pointers[i] ? &Meet(*pointers[i], i == 0) : nullptr;
    }
    return element;
  }
  // The state may go on leading to what it was given long ago, while an XObject was looked up just now.
  const ObjWatch& Meet(const CoreObj& obj, bool is_there) {
    // The watch is made at the first meeting and found again later, even if its object has gone
    // since. For the state that is right: its old pointer must still be reported as gone. An
    // XObject looked up just now does exist, so a watch that says gone belonged to an earlier
    // object at the same address and is set anew.
    ObjWatch& watch = m_met.try_emplace(&obj, &obj).first->second;
    if (is_there && watch.IsGone()) watch.Watch(&obj);
    return watch;
  }
  // The order gives each pointer its index in m_pointers and m_watches, and index 0 is treated
  // specially in Show. Missing entries are null.
  static Pointers GetPointers(core::Element& element) {
    // Nothing is set on a new element, so its state is that of the reader.
    const core::GStateImpl& state = *element.GetGState()->GetImpl();
    const CoreObj* const properties = element.GetMCPropertyDict();
    return {element.GetXObject(),
            // The reader owns those that stand in the content.
            properties && properties->GetDoc() ? properties : nullptr,
            state.GetSoftMask() ? state.GetSoftMask()->GetSDFObj() : nullptr,
            state.GetStrokePattern().GetSDFObj(), state.GetFillPattern().GetSDFObj(),
            state.GetTransferFunct(), state.GetBlackGenFunct(), state.GetUCRFunct(), state.GetHalftone()};
  }

  // The reader changes it.
  std::optional<core::OCG::Context> m_context;
  // Declared after m_context and so destroyed before it, as the core's reader was given a pointer
  // to that copy.
  std::optional<CoreReader> m_reader;
  flx::SDF::SaveGuard m_save_guard;
  // A deque doesn't move its elements when it grows at the end, so the watches of outer levels
  // stay where they are.
  std::deque<Level> m_levels;
  // Keeps a watch for each object met during this reading. m_watches points into it, which works
  // because a map's elements keep their addresses when others are added.
  std::map<const CoreObj*, ObjWatch> m_met;

  core::Element* mp_element = nullptr;
  Pointers m_pointers = {};
  std::array<const ObjWatch*, std::tuple_size_v<Pointers>> m_watches = {};
  GStateObjects m_given_objects;
  bool m_has_given_objects = false;
};

using Changes = ElementItems<PDF::GStateAttribute>;

class GSChangesIteratorImpl final : public Holder<PDF::GSChangesIterator, Changes, Kind::e_value> {
public:
  using Holder::Holder;
  void Next() override { Call(&Changes::Next); }
  bool HasNext() override { return Call(&Changes::HasNext); }
  // Past the end this gives e_end instead of reading outside the list: with two changes, index 2
  // has none.
  PDF::GStateAttribute Current() override {
    return Call([](const Changes& changes) {
      return changes.HasNext() ? changes.GetItems()[changes.GetIndex()] : PDF::GStateAttribute::e_end;
    });
  }
  bool Equals(const Ref<PDF::GSChangesIterator>& other) override {
    return Call([&](const Changes& changes) { return other && changes == Of(*other); });
  }
};
Registration gs_changes_iterator_registration("folivex.PDF.GSChangesIterator");

// Has a Reading at all times, if only a blank one, so a call before Begin or after the last End
// still has something to go to.
class ElementReaderImpl final : public Holder<PDF::ElementReader, Reading*> {
  // Takes Next or Current as a member pointer. A null wrapper tells the app that there is no
  // element, as at the end of the content.
  Ref<PDF::Element> Show(core::Element* (Reading::*get)()) {
    return Call([=](Reading& reading) { return (reading.*get)() ? MakeElement(reading) : nullptr; });
  }
  template <class F>
  auto CallReader(F function) {
    // Lookups follow the core's pointers into the document too, so they need the same check as
    // Next.
    return Call([&](Reading& reading) {
      reading.Check();
      return function(reading.GetReader(), reading);
    });
  }
  using Lookup = CoreObj* (CoreReader::*)(const char*) const;
  Ref<SDF::Obj> Find(Lookup lookup, const String& name) {
    return CallReader([&](const CoreReader& reader, const Reading&) {
      const std::u16string& units = name.Units();
      CoreObj* const found = (reader.*lookup)(ToAscii(name).c_str());
      // For an empty name max_element returns the end, which must not be dereferenced. The 0 used
      // instead lets such a name take the ASCII way out below.
      const char16_t highest = units.empty() ? 0 : *std::max_element(units.begin(), units.end());
      if (highest < 0x80) return found;
      // An unknown font is found too, as another.
      const CoreObj* const nothing = (reader.*lookup)("");
      if (found != nothing) return found;
      // The kit escapes what isn't ASCII, but other programs write UTF-8, or a byte for each character.
      CoreObj* const by_utf8 = (reader.*lookup)(name.ToUtf8().c_str());
      // U+00E9 is tried as the UTF-8 bytes C3 A9 and, failing that, as the single byte E9. A name
      // with U+20AC stops at UTF-8, because that character has no one-byte form here.
      if (by_utf8 != nothing || highest > 0xFF) return by_utf8;
      return (reader.*lookup)(std::string(units.begin(), units.end()).c_str());
    });
  }

public:
  using Holder::Holder;

  // The new Reading goes in before it begins, so nothing of an earlier one is left. If beginning
  // fails, the reader stays with the new one.
  void Begin(const Ref<PDF::Page>& page, const Ref<PDF::OCG::Context>& context) override {
    Renew(std::make_unique<Reading>(), page);
    Call([&](Reading& reading) { reading.Begin(Use(page), context ? &Use(context) : nullptr); });
  }
  void Begin(const Ref<SDF::Obj>& content_stream, const Ref<SDF::Obj>& resource_dict,
             const Ref<PDF::OCG::Context>& context) override {
    // The resources may be another document's.
    const LifetimePtr& resources_lifetime =
        HolderBase::Of(resource_dict ? *resource_dict : *content_stream).GetLifetime();
    // The reading depends on the stream and on the resources, so it takes the joined lifetime of
    // both. Without a dictionary, the stream's own stands in for the second.
    Renew(std::make_unique<Reading>(),
          {Join(HolderBase::Of(*content_stream).GetLifetime(), resources_lifetime)});
    Call([&](Reading& reading) {
      reading.Begin(Use(content_stream), resource_dict ? Use(resource_dict) : nullptr,
                    context ? &Use(context) : nullptr);
    });
  }
  Ref<PDF::Element> Next() override { return Show(&Reading::Next); }
  Ref<PDF::Element> Current() override { return Show(&Reading::Current); }

  void FormBegin() override {
    Call([](Reading& reading) {
      // The core enters the form first, and only then is the XObject returned for watching. Its
      // own resources are found by Enter, so the second pointer is null.
      reading.Enter([&](const core::Element* element) {
        reading.GetReader().FormBegin();
        return std::pair(element->GetXObject(), static_cast<CoreObj*>(nullptr));
      });
    });
  }
  void PatternBegin(bool fill_pattern, bool reset_ctm_tfm) override {
    Call([=](Reading& reading) {
      reading.Enter([&](const core::Element* element) {
        // The same side serves for testing the colour space and for finding the pattern to watch.
        const core::GState::Side side = fill_pattern ? core::GState::e_fill : core::GState::e_stroke;
        const core::GState* state = element ? element->GetGState() : nullptr;
        // The last pattern stays when another colour is chosen.
        if (state && !IsPatternSpace(state->GetColorSpace(side))) state = nullptr;
        reading.GetReader().PatternBegin(state, fill_pattern, reset_ctm_tfm);
        return std::pair(state->GetPattern(side).GetSDFObj(), static_cast<CoreObj*>(nullptr));
      });
    });
  }
  void Type3FontBegin(const Ref<PDF::CharData>& char_data) override {
    Call([&](Reading& reading) {
      // A copy of the record, whose address stays valid during the core's call.
      const core::CharData character = Use(char_data);
      reading.Enter([&](const core::Element* element) {
        reading.GetReader().Type3FontBegin(&character);
        // The glyph's stream is the content, but its resources are looked up in the font's
        // dictionary, where a Type 3 font keeps them.
        const core::Font& font = element->GetGState()->GetFont();
        return std::pair(font.GetType3GlyphStream(character.char_code),
                         font.GetSDFObj()->FindObj(flx::SDF::e_Resources));
      });
    });
  }
  // When everything has ended, a blank Reading replaces the old one and its watches go with it.
  // After an inner end the Reading stays, and the outer content goes on.
  bool End() override {
    const bool is_all = Call(&Reading::End);
    if (is_all) Renew(std::make_unique<Reading>());
    return is_all;
  }

  Ref<PDF::GSChangesIterator> GetChangesIterator() override {
    // The changes are copied into a list, so clearing the core's change list later doesn't disturb
    // the iterator. The cast keeps the core's numbers, which the interface's enum must share.
    return CallReader([](CoreReader& reader, const Reading& reading) {
      std::vector<PDF::GStateAttribute> changes;
      for (core::GSChangesIterator change = reader.ChangesBegin(); change != reader.ChangesEnd(); ++change)
        changes.push_back(static_cast<PDF::GStateAttribute>(*change));
      return Make<GSChangesIteratorImpl>(Changes(reading, std::move(changes)));
    });
  }
  bool IsChanged(PDF::GStateAttribute attribute) override {
    return CallReader(
        [=](CoreReader& reader, const Reading&) { return reader.IsChanged(static_cast<int>(attribute)); });
  }
  void ClearChangeList() override {
    CallReader([](CoreReader& reader, const Reading&) { reader.ClearChangeList(); });
  }

  // This and the lookups below differ only in the core function they pass, so they all treat names
  // the way Find does.
  Ref<SDF::Obj> GetFont(const String& name) override { return Find(&CoreReader::GetFont, name); }
  Ref<SDF::Obj> GetXObject(const String& name) override { return Find(&CoreReader::GetXObject, name); }
  Ref<SDF::Obj> GetShading(const String& name) override { return Find(&CoreReader::GetShading, name); }
  Ref<SDF::Obj> GetColorSpace(const String& name) override { return Find(&CoreReader::GetColorSpace, name); }
  Ref<SDF::Obj> GetPattern(const String& name) override { return Find(&CoreReader::GetPattern, name); }
  Ref<SDF::Obj> GetExtGState(const String& name) override { return Find(&CoreReader::GetExtGState, name); }
};

struct ElementReaderStatics final : PDF::ElementReader::Statics {
  // Starts with a blank Reading that has no document; Begin replaces it.
  Ref<PDF::ElementReader> New() override {
    return Guard([] { return Make<ElementReaderImpl>(std::make_unique<Reading>()); });
  }
};
Registration<ElementReaderStatics> element_reader_registration;

}  // namespace

}  // namespace folivex::Internal
