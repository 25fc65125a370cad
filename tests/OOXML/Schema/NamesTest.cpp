#include "OOXML/Schema/Names.h"

#include <gtest/gtest.h>

#include <string>

namespace flx::OOXML {
namespace {

// Stored trees of other versions don't exist, but builders and their tables rely on these numbers.
TEST(SchemaNames, HaveFixedNumbers) {
  EXPECT_EQ(static_cast<int>(LookupElementName("document")), 377);
  EXPECT_EQ(static_cast<int>(LookupElementName("Relationships")), 266);
  EXPECT_EQ(static_cast<int>(LookupElementName("doNotBreakConstrainedForcedTable")), 1073);
  EXPECT_EQ(static_cast<int>(ElementId::e_any), 1074);
  EXPECT_EQ(static_cast<int>(LookupEnumValue("l")), 0);
  EXPECT_EQ(static_cast<int>(LookupEnumValue("perspectiveHeroicExtremeRightFacing")), 1446);
  EXPECT_EQ(static_cast<int>(TypeId::AbstractNum), 1);
  EXPECT_EQ(static_cast<int>(TypeId::Tbl), 518);
  EXPECT_EQ(static_cast<int>(TypeId::tSchemaRoot), 621);
}

TEST(SchemaNames, AreFoundOnlyWhole) {
  for (const std::string name : {"", "Document", "documen", "documents", "w:document", "docum\xC3\xA9nt"})
    EXPECT_EQ(LookupElementName(name), ElementId::e_none) << name;
  for (const std::string value : {"", "Blank", "centre", "linear_sigma"})
    EXPECT_EQ(LookupEnumValue(value), Token::e_unset) << value;
}

TEST(SchemaNames, GiveTokensAnIdentifier) {
  EXPECT_EQ(LookupEnumValue("linear sigma"), Token::e_linear_sigma);
  EXPECT_STREQ(GetEnumTokenName(Token::e_linear_sigma), "linear_sigma");
  EXPECT_STREQ(GetEnumTokenName(Token::e_MinusPlus), "MinusPlus");
  EXPECT_STREQ(GetEnumTokenName(Token::e_Blank), "Blank");
  EXPECT_STREQ(GetEnumTokenName(Token::e_center), "center");
  EXPECT_EQ(GetEnumTokenName(Token::e_unset), nullptr);
  EXPECT_EQ(GetEnumTokenName(static_cast<Token>(1447)), nullptr);
}

}  // namespace
}  // namespace flx::OOXML
