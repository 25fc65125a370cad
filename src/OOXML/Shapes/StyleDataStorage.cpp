/*
 * Reads a style text of "key:value" declarations, parted by semicolons, into typed fields. Two
 * tables lead from keys to members for words and plain lengths, and keys with rules of their own
 * are compared one by one. The words are views into the text passed in, so that text must outlive
 * the storage. Values go over what is there, so several styles can be read in turn and the later
 * one wins.
 */
#include "OOXML/Shapes/StyleDataStorage.h"

#include <algorithm>

#include "OOXML/Schema/Names.h"
#include "OOXML/Schema/ParserBranch.h"
#include "OOXML/Schema/ValueParsers.h"

namespace flx::OOXML {
namespace {

// With a pointer to a member, a further key that needs no parsing takes just a row in the table.
struct Word {
  std::string_view key;
  std::string_view StyleDataStorage::*member;
};
constexpr Word s_words[] = {
    {"flip", &StyleDataStorage::flip},
    {"mso-height-relative", &StyleDataStorage::height_relative},
    {"mso-position-horizontal", &StyleDataStorage::position_horizontal},
    {"mso-position-horizontal-relative", &StyleDataStorage::position_horizontal_relative},
    {"mso-position-vertical", &StyleDataStorage::position_vertical},
    {"mso-position-vertical-relative", &StyleDataStorage::position_vertical_relative},
    {"mso-width-relative", &StyleDataStorage::width_relative},
    {"mso-wrap-style", &StyleDataStorage::wrap_style},
    {"position", &StyleDataStorage::position},
    {"v-text-anchor", &StyleDataStorage::text_anchor},
    {"visibility", &StyleDataStorage::visibility},
    {"z-index", &StyleDataStorage::z_index}};

// The same for lengths, whose numbers without a unit are read as the caller's BareNumber says.
struct Length {
  std::string_view key;
  double StyleDataStorage::*member;
};
constexpr Length s_lengths[] = {{"left", &StyleDataStorage::left},
                                {"margin-bottom", &StyleDataStorage::margin_bottom},
                                {"margin-left", &StyleDataStorage::margin_left},
                                {"margin-right", &StyleDataStorage::margin_right},
                                {"margin-top", &StyleDataStorage::margin_top},
                                {"mso-wrap-distance-bottom", &StyleDataStorage::wrap_distance_bottom},
                                {"mso-wrap-distance-left", &StyleDataStorage::wrap_distance_left},
                                {"mso-wrap-distance-right", &StyleDataStorage::wrap_distance_right},
                                {"mso-wrap-distance-top", &StyleDataStorage::wrap_distance_top},
                                {"top", &StyleDataStorage::top}};

// The fallback of -1 makes unreadable and negative lengths fail the same test, and the size keeps
// its former value. A length of 0 counts as given.
void ReadSize(std::optional<double>& size, std::string_view value, VMLParser::BareNumber bare) {
  // No length is negative.
  const double length = VMLParser::ParseLength(value, bare, -1);
  if (length >= 0) size = length;
}

void ReadOffset(std::optional<double>& offset, std::string_view value) {
  // Word writes -10001 when there is none.
  constexpr double least_offset = -10000;
  // -10001 fails the test and leaves the offset unset, while -10000, ten times the area backwards,
  // still counts.
  const std::optional<double> percent = ParseDouble(value);
  if (percent && *percent >= least_offset) offset = percent;
}

}  // namespace

void StyleDataStorage::ReadStyle(std::string_view style, VMLParser::BareNumber bare) {
  while (!style.empty()) {
    const std::string_view declaration = style.substr(0, style.find(';'));
    // The last declaration has no semicolon to remove: for "a:1" the sum is 4 but 3 characters are
    // left, and remove_prefix mustn't go past the end.
    style.remove_prefix(std::min(declaration.size() + 1, style.size()));
    const std::size_t colon = declaration.find(':');
    // Also skips the empty pieces that doubled semicolons leave.
    if (colon == std::string_view::npos) continue;
    const std::string_view key = Trim(declaration.substr(0, colon));
    const std::string_view value = Trim(declaration.substr(colon + 1));
    if (value.empty()) continue;

    for (const Word& word : s_words)
      if (word.key == key) this->*word.member = value;
    // The present value is the fallback, so an unreadable length changes nothing.
    for (const Length& length : s_lengths)
      if (length.key == key) this->*length.member = VMLParser::ParseLength(value, bare, this->*length.member);
    if (key == "width") ReadSize(width, value, bare);
    if (key == "height") ReadSize(height, value, bare);
    if (key == "rotation") rotation = VMLParser::ParseAngle(value);
    // Unlike a length, an unreadable percentage resets the field to 0, which means a size that
    // isn't relative.
    if (key == "mso-width-percent") width_percent = ParseDouble(value).value_or(0);
    if (key == "mso-height-percent") height_percent = ParseDouble(value).value_or(0);
    if (key == "mso-left-percent") ReadOffset(left_percent, value);
    if (key == "mso-top-percent") ReadOffset(top_percent, value);
    if (key == "mso-fit-shape-to-text") is_fit_to_text = IsOn(LookupEnumValue(value), false);
  }
}

}  // namespace flx::OOXML
