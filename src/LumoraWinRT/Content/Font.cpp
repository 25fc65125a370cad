/*
 * Shows the core's fonts to apps: questions about a font, a walk over its character codes, and the
 * creation of fonts from a dictionary, a name, a file or another font. A question passes through
 * Call to the core font that the object holds. The creators exist for two classes of documents,
 * which GetObjects reduces to one, so that both share the same helper functions. Use and Wrap at
 * the end lead from an app's font to the core's and back.
 */
#include "PDF/Font/Font.h"

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Geometry/Matrix2D.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Content/ResourceHolder.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

namespace {

// Names in fonts are bytes of no known encoding.
flx::UString DecodeName(const char* name) { return flx::UString(name, -1, flx::UString::e_bytes); }

// Where a walk over a font's codes stands. It has its own Resource for the font, so it doesn't
// point into the font object that the app asked. The code is one of the font's or s_end.
struct CodePosition {
  // The largest 32-bit value marks the end, so it can't also be a code in the walk. Adding 1 to it
  // would give 0 and start the walk again, which is why Next tests for it first.
  static constexpr std::uint32_t s_end = 0xFFFFFFFF;

  explicit CodePosition(const core::Font& of_font) : font(of_font), code(*of_font.CharCodeBegin()) {}

  Resource<core::Font> font;
  std::uint32_t code;
};

class FontCharCodeIteratorImpl final : public Holder<PDF::FontCharCodeIterator, CodePosition> {
public:
  using Holder::Holder;
  void Next() override {
    Call([](CodePosition& position) {
      if (!HasCode(position)) return;
      const core::FontImpl& font = *position.font.GetHandle().GetImpl();
      // The search starts one above the present code. In a font with the codes 32 and 65, a step
      // from 32 searches from 33 and finds 65; the next searches from 66, finds none and stores
      // s_end. Further steps then change nothing.
      position.code = font.FindCharCode(position.code + 1).value_or(CodePosition::s_end);
    });
  }
  // At the end this returns 0xFFFFFFFF and doesn't fail, so a caller has to ask HasNext before it
  // takes the value as a code.
  std::uint32_t Current() override {
    return Call([](const CodePosition& position) { return position.code; });
  }
  bool HasNext() override { return Call(HasCode); }

private:
  static bool HasCode(const CodePosition& position) { return position.code != CodePosition::s_end; }
};
Registration font_char_code_iterator_registration("folivex.PDF.FontCharCodeIterator");

// Most members hand a core member function to Call, which applies it to the held font. A lambda is
// there where the result needs more work, such as decoding a name or making another object.
class FontImpl final : public ResourceHolder<PDF::Font, core::Font> {
public:
  using ResourceHolder::ResourceHolder;

  PDF::FontType GetType() override { return Call(&core::Font::GetType); }
  bool IsValid() override {
    // Goes to Base::Call for the held resource itself and tests only that it has an object. A true
    // result says nothing about what is in the font's dictionary.
    return Base::Call([](const Core& resource) { return resource.GetSDFObj() != nullptr; });
  }
  bool IsSimple() override { return Call(&core::Font::IsSimple); }
  Ref<SDF::Obj> GetDescriptor() override { return Call(&core::Font::GetDescriptor); }
  String GetName() override {
    return Call([](const core::Font& font) { return DecodeName(font.GetName()); });
  }
  bool IsFixedWidth() override { return Call(&core::Font::IsFixedWidth); }
  bool IsSerif() override { return Call(&core::Font::IsSerif); }
  bool IsSymbolic() override { return Call(&core::Font::IsSymbolic); }
  bool IsItalic() override { return Call(&core::Font::IsItalic); }
  bool IsAllCap() override { return Call(&core::Font::IsAllCap); }
  bool IsForceBold() override { return Call(&core::Font::IsForceBold); }
  bool IsHorizontalMode() override { return Call(&core::Font::IsHorizontalMode); }

  double GetWidth(std::uint32_t char_code) override { return Call(&core::Font::GetWidth, char_code); }
  double GetMaxWidth() override { return Call(&core::Font::GetMaxWidth); }
  double GetMissingWidth() override { return Call(&core::Font::GetMissingWidth); }
  // Positions that come by value can't carry a result back, so they have no names here and the
  // core's x and y are dropped. An app that needs them calls the overload with references.
  double GetVerticalAdvance(std::uint32_t char_code, double, double) override {
    return Call([&](const core::Font& font) {
      double x = 0, y = 0;
      return font.GetVerticalAdvance(char_code, x, y);
    });
  }
  double GetVerticalAdvance(std::uint32_t char_code, const Ref<Common::DoubleRef>& pos_x,
                            const Ref<Common::DoubleRef>& pos_y) override {
    return Call([&](const core::Font& font) {
      double x = 0, y = 0;
      // The core fills local variables first. If it throws, the app's two references keep their
      // old values.
      const double advance = font.GetVerticalAdvance(char_code, x, y);
      pos_x->SetValue(x);
      pos_y->SetValue(y);
      return advance;
    });
  }
  Ref<PDF::FontCharCodeIterator> GetCharCodeIterator() override {
    return Call([](const core::Font& font) {
      // Each call starts a new walk at the font's first code, and walks don't share a position.
      // The font's object goes to the holder along with the position.
      return Make<FontCharCodeIteratorImpl>(CodePosition(font), font.GetSDFObj());
    });
  }
  std::vector<std::optional<String>> GetEncoding() override {
    std::vector<std::optional<String>> names;
    Call([&](const core::Font& font) {
      // A font that isn't simple gives an empty list, not an error.
      if (!font.IsSimple()) return;
      // A code without a name becomes an empty optional and isn't skipped, since the index in the
      // list is the code. The names A, null, C give three entries, with C still at index 2.
      for (const char* const name : font.GetEncoding())
        names.push_back(name ? std::optional(Wrap(DecodeName(name))) : std::nullopt);
    });
    return names;
  }

  bool IsEmbedded() override { return Call(&core::Font::IsEmbedded); }
  Ref<SDF::Obj> GetEmbeddedFont() override { return Call(&core::Font::GetEmbeddedFont); }
  std::int32_t GetEmbeddedFontBufSize() override {
    return static_cast<std::int32_t>(Call(&core::Font::GetEmbeddedFontBufSize));
  }
  std::uint16_t GetUnitsPerEm() override { return Call(&core::Font::GetUnitsPerEm); }
  double GetAscent() override { return Call(&core::Font::GetAscent); }
  double GetDescent() override { return Call(&core::Font::GetDescent); }
  Ref<PDF::Rect> GetBBox() override { return Call(&core::Font::GetBBox); }
  PDF::StandardType1Font GetStandardType1FontType() override {
    return Call(&core::Font::GetStandardType1FontType);
  }
  bool IsCFF() override { return Call(&core::Font::IsCFF); }

  Ref<Common::Matrix2D> GetType3FontMatrix() override { return Call(&core::Font::GetType3FontMatrix); }
  Ref<SDF::Obj> GetType3GlyphStream(std::uint32_t char_code) override {
    return Call(&core::Font::GetType3GlyphStream, char_code);
  }
  Ref<PDF::Font> GetDescendant() override {
    // Makes a new object in each call. It doesn't test for an empty font as Wrap does, so the
    // result is an object and not null.
    return Call(
        [](const core::Font& font) { return Make<FontImpl>(Resource<core::Font>(font.GetDescendant())); });
  }
  std::uint32_t MapToCID(std::uint32_t char_code) override {
    return Call([&](const core::Font& font) { return font.MapToCID(char_code); });
  }
};

// These two overloads let the templates below take either class of document. A creator then needs
// only one form, with an SDFDoc as its first parameter.
flx::SDF::SDFDoc& GetObjects(core::PDFDoc& doc) { return doc.GetSDFDoc(); }
flx::SDF::SDFDoc& GetObjects(flx::SDF::SDFDoc& doc) { return doc; }

// The creators are the same for both classes of documents.
template <class Doc, class Create, class... Args>
Ref<PDF::Font> CreateFont(Create create, const Ref<Doc>& doc, const Args&... args) {
  // The document and the arguments are unwrapped inside the lambda, so a failure there passes
  // through Guard like one in the creator. For CreateFromName the call becomes
  // CreateFontFor(objects, name, char_set), with each argument already in the core's type. The
  // core font that comes back leaves as an app's font.
  return Guard(doc, [&] { return create(GetObjects(Use(doc)), Use(args)...); });
}
template <class Doc, class Create, class... Args>
Ref<PDF::Font> CreateFontOfFile(Create create, const Ref<Doc>& doc, const String& path, const Args&... args) {
  // The path is a parameter of its own because it's needed twice: by NamingFile, which surrounds
  // the creation, and by the creator, as its second argument. The other arguments follow in the
  // order given, so a creator for files must have the document and the path in front.
  return Guard(doc, [&] {
    return NamingFile(path, [&] { return create(GetObjects(Use(doc)), Use(path), Use(args)...); });
  });
}
// Passing a function to the templates above fixes its parameters: default arguments are lost, and
// an overloaded name can't be deduced. This function and the three below give them one plain
// signature each.
core::Font CreateFontFrom(flx::SDF::SDFDoc& doc, const core::Font& from, const flx::UString& char_set) {
  // The pointer is never null here; an app's empty string arrives as a pointer to an empty string.
  // It's valid only during the call.
  return core::Font::CreateFromFont(doc, from, &char_set);
}
core::Font CreateFontFor(flx::SDF::SDFDoc& doc, const flx::UString& name, const flx::UString& char_set) {
  // The UTF-8 copy is a temporary that lives until CreateFromName returns, which is long enough
  // for the pointer from c_str.
  return core::Font::CreateFromName(doc, name.ConvertToUtf8().c_str(), &char_set);
}
core::Font CreateTrueType(flx::SDF::SDFDoc& doc, const flx::UString& path, bool embed, bool subset) {
  return core::Font::CreateTrueTypeFont(doc, path, embed, subset);
}
core::Font CreateCIDTrueType(flx::SDF::SDFDoc& doc, const flx::UString& path, bool embed, bool subset,
                             core::Font::Encoding encoding, std::uint32_t ttc_font_index) {
  return core::Font::CreateCIDTrueTypeFont(doc, path, embed, subset, encoding, ttc_font_index);
}

// Each creator comes in two forms that differ only in the class of the document. A change to one
// has to be made in its twin too, or the same font would come out differently for the two classes.
struct FontStatics final : PDF::Font::Statics {
  Ref<PDF::Font> New(const Ref<SDF::Obj>& font_dict) override {
    // Puts a font object around the dictionary that the app gave. Unlike the creators below, it
    // isn't given a document to make a font in.
    return Guard(font_dict, [&] { return Make<FontImpl>(Resource<core::Font>(Use(font_dict))); });
  }
  PDF::FontType GetTypeOfObj(const Ref<SDF::Obj>& font_dict) override {
    // Answers from the dictionary alone, without making a font object.
    return Guard([&] { return core::FontImpl::GetTypeFromSubtype(Use(font_dict)); });
  }

  Ref<PDF::Font> CreateStandardType1Font(const Ref<PDF::PDFDoc>& doc, PDF::StandardType1Font type,
                                         bool embed) override {
    return CreateFont(core::Font::CreateStandardType1Font, doc, type, embed);
  }
  Ref<PDF::Font> CreateStandardType1Font(const Ref<SDF::SDFDoc>& doc, PDF::StandardType1Font type,
                                         bool embed) override {
    return CreateFont(core::Font::CreateStandardType1Font, doc, type, embed);
  }
  Ref<PDF::Font> CreateFromFont(const Ref<PDF::PDFDoc>& doc, const Ref<PDF::Font>& from,
                                const String& char_set) override {
    return CreateFont(CreateFontFrom, doc, from, char_set);
  }
  Ref<PDF::Font> CreateFromFont(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Font>& from,
                                const String& char_set) override {
    return CreateFont(CreateFontFrom, doc, from, char_set);
  }
  Ref<PDF::Font> CreateFromName(const Ref<PDF::PDFDoc>& doc, const String& name,
                                const String& char_set) override {
    return CreateFont(CreateFontFor, doc, name, char_set);
  }
  Ref<PDF::Font> CreateFromName(const Ref<SDF::SDFDoc>& doc, const String& name,
                                const String& char_set) override {
    return CreateFont(CreateFontFor, doc, name, char_set);
  }
  Ref<PDF::Font> CreateTrueTypeFont(const Ref<PDF::PDFDoc>& doc, const String& path, bool embed,
                                    bool subset) override {
    return CreateFontOfFile(CreateTrueType, doc, path, embed, subset);
  }
  Ref<PDF::Font> CreateTrueTypeFont(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed,
                                    bool subset) override {
    return CreateFontOfFile(CreateTrueType, doc, path, embed, subset);
  }
  Ref<PDF::Font> CreateType1Font(const Ref<PDF::PDFDoc>& doc, const String& path, bool embed) override {
    return CreateFontOfFile(core::Font::CreateType1Font, doc, path, embed);
  }
  Ref<PDF::Font> CreateType1Font(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed) override {
    return CreateFontOfFile(core::Font::CreateType1Font, doc, path, embed);
  }
  Ref<PDF::Font> CreateCIDTrueTypeFont(const Ref<PDF::PDFDoc>& doc, const String& path, bool embed,
                                       bool subset, PDF::FontEncoding encoding,
                                       std::uint32_t ttc_font_index) override {
    // The order of the arguments must match CreateCIDTrueType. The two flags are both bool, so the
    // compiler wouldn't notice if they were swapped.
    return CreateFontOfFile(CreateCIDTrueType, doc, path, embed, subset, encoding, ttc_font_index);
  }
  Ref<PDF::Font> CreateCIDTrueTypeFont(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed,
                                       bool subset, PDF::FontEncoding encoding,
                                       std::uint32_t ttc_font_index) override {
    return CreateFontOfFile(CreateCIDTrueType, doc, path, embed, subset, encoding, ttc_font_index);
  }
};
Registration<FontStatics> font_registration;

}  // namespace

// The result refers to the font that the app's object holds, so that object has to outlive its
// use.
const core::Font& Use(const Ref<PDF::Font>& font) { return FontImpl::GetHandle(*font); }
// Makes an object even for an empty font, for callers that promise one. Wrap gives null in that
// case.
Ref<PDF::Font> MakeFont(const core::Font& font) { return Make<FontImpl>(Resource<core::Font>(font)); }
Ref<PDF::Font> Wrap(const core::Font& font) { return font ? MakeFont(font) : nullptr; }

}  // namespace folivex::Internal
