#pragma once
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "PDF/PDFA/Conformance.h"
#include "SDF/Obj.h"
#include "SDF/PDFAErrors.h"

namespace flx::PDF {
class ColorSpace;
class Page;
}  // namespace flx::PDF

namespace flx::PDF::PDFA {
class PDFAComplianceImpl;
class SpotColorCheck;

// What a piece of content uses, the forms, patterns and glyphs that it draws included.
struct ContentUse {
  // Device colour, whether the output intent covers it or not.
  bool gray = false, rgb = false, cmyk = false;
  bool transparency = false;

  ContentUse& operator|=(const ContentUse& other);
  bool operator==(const ContentUse&) const = default;
};

// What all checks of one run share: the document, the options, and the output intent with the colour rules
// that hang on it. It serves one thread.
class PDFACheckContext {
public:
  struct Options {
    Conformance level = e_Level1B;
    bool convert = false;
    bool first_stop = false;
    // How many attachments lie between the document and the one that the app opened.
    int attachment_depth = 0;
  };

  PDFACheckContext(SDF::SDFDoc& doc, const Options& options);
  ~PDFACheckContext();

  SDF::SDFDoc& GetDoc() const { return m_doc; }
  PDFAComplianceImpl& GetSink() const { return m_sink; }
  const Options& GetOptions() const { return m_options; }
  Conformance GetLevel() const { return m_options.level; }
  bool IsPart1() const { return GetPart(m_options.level) == 1; }
  bool IsConverting() const { return m_options.convert; }
  // Whether a check that has just reported may give up.
  bool StopsAtFirstError() const { return m_options.first_stop && !m_options.convert; }

  // --- Reporting

  // Returns whether the run converts: `if (context.Report(...)) repair`.
  bool Report(ErrorCode id, const SDF::Obj* obj = nullptr) const;
  // When the dictionary has the key, reports the dictionary; a conversion erases the key. True if it had.
  bool ForbidKey(SDF::Obj& dict, const SDF::Name& key, ErrorCode id) const;
  // One flaw must not cost the verdict: when validating, a check that throws is reported as damage of the
  // object, which may be null. A conversion fails instead, since it would lose what wasn't checked.
  void Guard(const SDF::Obj* obj, const std::function<void()>& check) const;
  // For what the reader may still need: erases the key once all pages are checked.
  void EraseLater(SDF::Obj& dict, const SDF::Name& key);
  void ApplyPendingKeyRemovals();

  // --- The output intent (OutputIntent.cpp)

  void CheckOutputIntents();
  // sRGB, unless the document has an intent.
  void AddDefaultOutputIntent();
  // Of the intent's profile; 0 without a usable intent.
  int GetOutputIntentComponents() const { return m_output_intent_components; }

  // --- Colour (ColorChecks.cpp)

  // Only ever sets flags of `use`. Device colour is reported with `user`, the page or form that has it.
  void CheckColorSpace(const ColorSpace& space, ContentUse& use, const SDF::Obj* user);
  // The resources of the owner, else of the resource owner, else those that the page has or inherits. Having
  // none is an error: a conversion adds empty ones, otherwise the result is null.
  SDF::Obj* GetResources(SDF::Obj& owner, SDF::Obj& resource_owner, const Page& page) const;
  // Gives the resources /DefaultGray, /DefaultRGB and /DefaultCMYK for the device colour that is used and
  // that the output intent doesn't cover. Entries that exist stay.
  void AddDefaultColorSpaces(const ContentUse& use, SDF::Obj& resources);
  // Device-independent stand-ins, each made once.
  SDF::Obj* GetDefaultGray();
  SDF::Obj* GetDefaultRGB();
  SDF::Obj* GetDefaultCMYK();

private:
  bool CheckOutputIntent(SDF::Obj& intent);
  // A stream with the built-in profile of 3 or of 4 components.
  SDF::Obj* CreateProfile(int component_num) const;
  SDF::Obj* CreateICCSpace(int component_num) const;
  bool CoversDeviceColor(int component_num) const;

  SDF::SDFDoc& m_doc;
  PDFAComplianceImpl& m_sink;
  Options m_options;
  int m_output_intent_components = 0;
  SDF::Obj *mp_default_gray = nullptr, *mp_default_rgb = nullptr, *mp_default_cmyk = nullptr;
  std::unique_ptr<SpotColorCheck> mp_spot_colors;
  std::vector<std::pair<SDF::Obj*, std::string>> m_pending_key_removals;
};

// DeviceCMYK, or an Indexed space over it.
bool IsDeviceCMYKBased(const ColorSpace& space);

}  // namespace flx::PDF::PDFA
