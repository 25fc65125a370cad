/*
 * Checks how WebOptions is filled from an SDF dictionary and which settings its Check refuses. The
 * first test builds a dictionary and compares the fields read from it; the second changes default
 * options through a table of small functions and expects Check to throw or not. Check is told
 * whether the output is a stream, so the same options can pass in one case and fail in the other.
 */
#include "WebPackage/WebOptions.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "SDF/Dict.h"

namespace flx::webpackage {
namespace {

TEST(WebOptions, ReadsAnAppsDictionary) {
  SDF::Dict dict;
  dict.PutNumber("DPI", 96.9);
  dict.PutNumber("THUMB_SIZE", 300);
  dict.PutNumber("ELEMENTLIMIT", -5);
  dict.PutBool("NOTHUMBS", true);
  dict.PutBool("FLATTEN_CONTENT", false);
  dict.PutName("FLATTEN_THRESHOLD", "KEEP_MOST");
  dict.PutName("ANNOTATION_OUTPUT", "internal");
  dict.PutName("OVERPRINT_MODE", "OFF");
  dict.PutName("ENCRYPT_PASSWORD", "secret");
  const WebOptions options(&dict);
  // The fraction is cut off, not rounded: 96.9 gives 96. Below, the negative ELEMENTLIMIT of -5
  // has to become 0 and must not wrap round in the unsigned field.
  EXPECT_EQ(options.dpi, 96);
  EXPECT_EQ(options.thumb_size, 300);
  // LARGE_THUMB_SIZE is not in the dictionary yet, so this size follows THUMB_SIZE; once it is put
  // in below, its own 1000 counts.
  EXPECT_EQ(options.large_thumb_size, 300);
  EXPECT_EQ(options.element_limit, 0u);
  EXPECT_FALSE(options.has_thumbnails);
  EXPECT_EQ(options.flatten_content, WebOptions::e_flatten_off);
  EXPECT_EQ(options.flatten_threshold, WebOptions::e_keep_most);
  EXPECT_EQ(options.annotation_output, WebOptions::e_internal);
  EXPECT_EQ(options.overprint_mode, WebOptions::e_overprint_off);
  EXPECT_EQ(options.password, "secret");

  dict.PutNumber("LARGE_THUMB_SIZE", 1000);
  dict.PutName("FLATTEN_CONTENT", "SIMPLE");
  EXPECT_EQ(WebOptions(&dict).large_thumb_size, 1000);
  EXPECT_EQ(WebOptions(&dict).flatten_content, WebOptions::e_flatten_simple);
  dict.PutName("DPI", "high");
  EXPECT_THROW(WebOptions(&dict).Check(false), Common::Exception);
}

TEST(WebOptions, RefusesWhatCannotBeDone) {
  const struct {
    const char* name;
    void (*change)(WebOptions&);
    bool is_stream, is_refused;
  } cases[] = {
      {"the defaults", [](WebOptions&) {}, true, false},
      {"loose files", [](WebOptions& o) { o.has_external_parts = true; }, false, false},
      {"a stream of loose files", [](WebOptions& o) { o.has_external_parts = true; }, true, true},
      {"encrypted loose files",
       [](WebOptions& o) {
         o.has_external_parts = true;
         o.password = "secret";
       },
       false, true},
      {"no resolution", [](WebOptions& o) { o.dpi = 0; }, false, true},
      {"thumbnails without size", [](WebOptions& o) { o.thumb_size = -1; }, false, true},
  };
  for (const auto& c : cases) {
    WebOptions options;
    c.change(options);
    if (c.is_refused) {
      EXPECT_THROW(options.Check(c.is_stream), Common::Exception) << c.name;
    } else {
      EXPECT_NO_THROW(options.Check(c.is_stream)) << c.name;
    }
  }
}

}  // namespace
}  // namespace flx::webpackage
