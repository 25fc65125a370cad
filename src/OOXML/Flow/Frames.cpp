/*
 * Turns the properties of a text frame into settings for two boxes: the floating one gets place,
 * wrapping and distance from the text, the inner one gets the size. The helpers supply a default
 * for what is left out, so an empty record gives a box at its paragraph in the column that grows
 * with its contents and has text beside it.
 */
#include "OOXML/Flow/Frames.h"

#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "OOXML/Base/OOXMLDeterminant.h"

namespace flx::OOXML {
namespace {

std::int32_t UnitsOf(std::optional<std::int32_t> twips) {
  return Layout::TwipsToLayoutUnits(twips.value_or(0));
}

// Word lets text run round a frame unless it says otherwise.
Layout::SpaceFillingMode DetermineWrapModeForFrame(std::optional<Token> wrap) {
  switch (wrap.value_or(Token::e_auto)) {
    case Token::e_none:
      return Layout::eSpaceFillingNone;
    case Token::e_through:
      return Layout::eSpaceFillingThrough;
    case Token::e_tight:
      return Layout::eSpaceFillingTight;
    case Token::e_notBeside:
      return Layout::eSpaceFillingTopAndBottom;
    default:
      return Layout::eSpaceFillingSquare;
  }
}

// An alignment that the lookup doesn't know becomes the beginning, so the floating box doesn't
// receive the invalid value.
Layout::ContentAlignment DetermineAlignmentForFrame(std::optional<Token> alignment) {
  const auto found = OOXMLDeterminant::DetermineAlignmentType(alignment.value_or(Token::e_unset));
  return found == Layout::eContentAlignmentInvalid ? Layout::AlignmentBegin : found;
}

// The caller says what text and margin stand for, as that depends on the direction: both are the
// column across the page, but down the page they are the paragraph and the content area.
Layout::PageArea DetermineAnchorForFrame(std::optional<Token> anchor, Layout::PageArea text,
                                         Layout::PageArea margin) {
  switch (anchor.value_or(Token::e_text)) {
    case Token::e_page:
      return Layout::PageArea::Page;
    case Token::e_margin:
      return margin;
    default:
      return text;
  }
}

}  // namespace

void ApplyFramePropertiesToFloatingBox(const FlowFrameProperties& frame, Layout::SimpleBox& content_box,
                                       Layout::SimpleFloatingBox& floating_box) {
  using Layout::PageArea;
  floating_box.SetXPosition(UnitsOf(frame.x));
  floating_box.SetYPosition(UnitsOf(frame.y));
  floating_box.SetSpaceFillingMode(DetermineWrapModeForFrame(frame.wrap));
  floating_box.SetHorizontalRange(DetermineAnchorForFrame(frame.hAnchor, PageArea::Column, PageArea::Column));
  floating_box.SetVerticalRange(
      DetermineAnchorForFrame(frame.vAnchor, PageArea::Paragraph, PageArea::Content));
  floating_box.SetHorizontalAlignment(DetermineAlignmentForFrame(frame.xAlign));
  floating_box.SetVerticalAlignment(DetermineAlignmentForFrame(frame.yAlign));
  for (const Layout::Direction side : {Layout::eLeftDir, Layout::eRightDir})
    floating_box.SetExtraOuterPadding(side, UnitsOf(frame.hSpace));
  for (const Layout::Direction side : {Layout::eUpDir, Layout::eDownDir})
    floating_box.SetExtraOuterPadding(side, UnitsOf(frame.vSpace));

  content_box.SetSize(Layout::eRightDir, Layout::TwipsToPoints(frame.w.value_or(0)));
  // No width, or one of zero, makes the box as wide as its contents.
  if (frame.w.value_or(0) == 0) content_box.SetHorizontalScalability(Layout::BoxExpandToContents);
  // An automatic rule ignores the height. For h = 400 an exact rule gives a fixed 20 points, while
  // a missing rule gives 20 points that may grow.
  const std::int32_t height = frame.hRule == Token::e_auto ? 0 : frame.h.value_or(0);
  content_box.SetSize(Layout::eDownDir, Layout::TwipsToPoints(height));
  // Any other height is only the least one.
  if (frame.hRule != Token::e_exact) content_box.SetVerticalScalability(Layout::BoxExpandToContents);
}

}  // namespace flx::OOXML
