/*
 * Turns the position of a table into a floating box in the layout model, with its distances to the
 * text, its place and the areas that this place refers to. The table itself goes into an inner
 * box, which is what the caller gets back.
 */
#include "OOXML/Tables/FloatingTable.h"

#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

std::int32_t UnitsOfTwips(const Value::Measure<std::int32_t>& length) {
  // A distance or offset that isn't given counts as 0.
  return Layout::TwipsToLayoutUnits(length.Or(0));
}

}  // namespace

bool IsFloatingPosition(const CT::TblPPr& position) { return position.tblpYSpec != Token::e_inline; }

Layout::iContentNode& ConstructFloatingBox(const CT::TblPPr& position, Layout::iContentNode& parent) {
  using Layout::PageArea;
  Layout::SimpleFloatingBox& box = parent.AddFloatingBox();
  box.SetSpaceFillingMode(Layout::eSpaceFillingThrough);
  box.SetExtraOuterPadding(Layout::eLeftDir, UnitsOfTwips(position.leftFromText));
  box.SetExtraOuterPadding(Layout::eUpDir, UnitsOfTwips(position.topFromText));
  box.SetExtraOuterPadding(Layout::eRightDir, UnitsOfTwips(position.rightFromText));
  box.SetExtraOuterPadding(Layout::eDownDir, UnitsOfTwips(position.bottomFromText));

  // An alignment counts more than an offset.
  const auto horizontal = OOXMLDeterminant::DetermineAlignmentType(position.tblpXSpec);
  // The offset is read only without a valid alignment: with both, an offset of 720 twips is
  // dropped.
  if (horizontal != Layout::eContentAlignmentInvalid) {
    box.SetHorizontalAlignment(horizontal);
  } else {
    box.SetXPosition(UnitsOfTwips(position.tblpX));
  }
  const auto vertical = OOXMLDeterminant::DetermineAlignmentType(position.tblpYSpec);
  if (vertical != Layout::eContentAlignmentInvalid) {
    box.SetVerticalAlignment(vertical);
  } else {
    box.SetYPosition(UnitsOfTwips(position.tblpY));
  }
  const auto horizontal_range = OOXMLDeterminant::DeterminePageArea(position.horzAnchor);
  const auto vertical_range = OOXMLDeterminant::DeterminePageArea(position.vertAnchor);
  // Anchors that are missing or unknown fall back to the paragraph across the page and to the
  // content area down it.
  box.SetHorizontalRange(horizontal_range == PageArea::ePageAreaInvalid ? PageArea::Paragraph
                                                                        : horizontal_range);
  box.SetVerticalRange(vertical_range == PageArea::ePageAreaInvalid ? PageArea::Content : vertical_range);

  // The position says nothing of a size, so this box takes its width and height from the table.
  Layout::SimpleBox& content = box.AddBox();
  content.SetHorizontalScalability(Layout::BoxExpandToContents);
  content.SetVerticalScalability(Layout::BoxExpandToContents);
  return content;
}

}  // namespace flx::OOXML
