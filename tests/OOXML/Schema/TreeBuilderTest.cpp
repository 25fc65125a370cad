#include "OOXML/Schema/TreeBuilder.h"

#include <gtest/gtest.h>

#include <string>

#include "Common/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

class Tree {
public:
  explicit Tree(std::string xml)
      : m_xml(std::move(xml)),
        m_root(ParserRoot::e_main_document, "part.xml",
               std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(m_xml)), m_budget) {}
  const ParserBranch* Top() const { return m_root.GetRootElement(); }

private:
  std::string m_xml;
  MemoryBudget m_budget;
  ParserRoot m_root;
};

// "P(R(Text))": the classes of the elements within this one.
std::string Outline(const ParserBranch& element) {
  std::string outline;
  for (const ParserBranch* child : element.Children()) {
    const std::string contents = Outline(*child);
    outline += (outline.empty() ? "" : " ") + std::string(child->GetTypeName());
    if (!contents.empty()) outline += "(" + contents + ")";
  }
  return outline;
}

// The first element of the class, wherever it is.
template <class T>
const T* Find(const ParserBranch& element) {
  for (const ParserBranch* child : element.Children()) {
    if (child->GetTypeId() == T::type_id) return As<T>(child);
    if (const T* const found = Find<T>(*child)) return found;
  }
  return nullptr;
}

TEST(TreeBuilder, KeepsWhatTheSchemaKnows) {
  const struct {
    const char* name;
    const char* xml;
    const char* outline;
  } cases[] = {
      {"any prefix", "<a:p xmlns:a='a'><b:r xmlns:b='b'><t/></b:r></a:p>", "P(R(Text))"},
      {"one name, two classes", "<p><pPr><tabs><tab/></tabs></pPr><r><tab/></r></p>",
       "P(PPr(Tabs(TabStop)) R(Empty))"},
      {"unknown elements with known ones in them", "<p><new><r><t/></r></new><r/></p>", "P(R)"},
      {"known elements in the wrong place", "<p><tab><r/></tab><p><r/></p><r/></p>", "P(R)"},
      {"custom XML around blocks and runs", "<customXml><p><customXml><r/></customXml></p></customXml><p/>",
       "P(R) P"},
      {"directions around runs", "<p><dir><bdo><r/></bdo><r/></dir><ins><bdo><r/></bdo></ins></p>",
       "P(R R RunTrackChange(R))"},
      {"equations, but not their text", "<p><oMath><r><t/></r></oMath><r/></p>", "P(OMathPara R)"},
      {"the text below ruby", "<p><r><ruby><rt><r/></rt><rubyBase><r><t/></r></rubyBase></ruby></r></p>",
       "P(R(Ruby(SdtContentRun(R(Text)))))"},
  };
  for (const auto& c : cases) {
    const Tree tree("<document><body>" + std::string(c.xml) + "</body></document>");
    EXPECT_EQ(Outline(*tree.Top()), "Document(Body(" + std::string(c.outline) + "))") << c.name;
  }
}

TEST(TreeBuilder, ChoosesOneAlternative) {
  const struct {
    const char* name;
    const char* xml;
    const char* outline;
  } cases[] = {
      {"the last resort", "<Choice Requires='wps'><drawing/></Choice><Fallback><t/></Fallback>", "Text"},
      {"VML",
       "<Choice Requires='wps'><drawing/></Choice><Choice "
       "Requires='v'><object/></Choice><Fallback><t/></Fallback>",
       "Object"},
      {"only the first", "<Choice Requires='v'><object/></Choice><Choice Requires='v'><t/></Choice>",
       "Object"},
      {"one in another",
       "<Fallback><AlternateContent><Choice><t/></Choice><Fallback><object/></Fallback></AlternateContent><t/"
       "></Fallback>",
       "Object Text"},
      {"nothing between the alternatives",
       "<t/><AlternateContent><Fallback><t/></Fallback></AlternateContent>", ""},
      {"none", "<Choice Requires='v w'><t/></Choice>", "AlternateContent"},
      {"an empty one", "<Choice Requires='wps'><drawing/></Choice><Fallback/>", "AlternateContent"},
      {"an empty picture", "<Choice Requires='wps'><drawing/></Choice><Fallback><pict/></Fallback>",
       "Picture(Drawing) AlternateContent"},
      {"the place of a newer drawing",
       "<Choice Requires='wps'><drawing><anchor><extent/><graphic><graphicData/></graphic></anchor></drawing>"
       "</Choice><Fallback><pict><rect/></pict><pict><rect/></pict></Fallback>",
       "Picture(Drawing(Anchor(PositiveSize2D)) Rect) Picture(Rect)"},
  };
  for (const auto& c : cases) {
    const Tree tree("<document><body><p><r><AlternateContent>" + std::string(c.xml) +
                    "</AlternateContent><br/></r></p></body></document>");
    const std::string contents = *c.outline ? c.outline + std::string(" ") : "";
    EXPECT_EQ(Outline(*tree.Top()), "Document(Body(P(R(" + contents + "Br))))") << c.name;
  }
  // Without the wrapper they are names like any other.
  EXPECT_EQ(Outline(*Tree("<p><r><Fallback><t/></Fallback></r></p>").Top()), "");
}

TEST(TreeBuilder, ReadsEachKindOfValue) {
  const Tree tree(R"(<document><body><p w:rsidR="00A1b2C3" xmlns:w="w"><pPr>
    <pBdr><top val="single" color=" FF8000 " themeTint="bf" sz="12" shadow=" on "/><left color="auto"/></pBdr>
    <spacing before="12pt" after="-5.9" line=" 1.5in" beforeLines="010" lineRule="none such" afterLines="x"/>
 </pPr><r><rPr><sz val="10.5pt"/><w val="150%"/><position val="soft"/></rPr>
    <sym char="F0E0"/><drawing><inline distT="1440.7"><extent cx="1in" cy="-1"/><effectExtent l="3e13"/>
    <graphic><graphicData><pic><spPr><custGeom><pathLst><path><arcTo wR="half" stAng="50%"/></path></pathLst>
    </custGeom><ln w="99999999"/></spPr></pic></graphicData></graphic></inline></drawing>
    <pict><arc startangle="-1.5e1"/></pict></r></p>
    <tbl><tblPr><tblW w="12.5%" type="pct"/></tblPr></tbl></body></document>)");

  EXPECT_EQ(Find<CT::P>(*tree.Top())->rsidR.value, 0xA1B2C3u);
  const auto* borders = Find<CT::PBdr>(*tree.Top());
  const CT::Border* top = borders->Child_top();
  EXPECT_EQ(top->val, Token::e_single);
  EXPECT_EQ(top->themeColor, Token::e_unset);
  EXPECT_TRUE(top->color.given);
  EXPECT_EQ(top->color.value, 0xFF8000u);
  EXPECT_EQ(top->themeTint.value, 0xBF);
  EXPECT_EQ(top->sz.Or(0), 12u);
  EXPECT_TRUE(top->shadow.Or(false));
  EXPECT_FALSE(top->frame.given);
  EXPECT_EQ(borders->Child_left()->color.token, Token::e_auto);
  EXPECT_FALSE(borders->Child_left()->color.given);
  EXPECT_EQ(borders->Child_right(), nullptr);

  const auto* spacing = Find<CT::Spacing>(*tree.Top());
  EXPECT_EQ(spacing->before.value, 240);
  EXPECT_EQ(spacing->before.text, "12pt");
  EXPECT_EQ(spacing->after.value, -5);
  EXPECT_EQ(spacing->line.value, 2160);
  EXPECT_EQ(spacing->beforeLines.value, 10);
  EXPECT_FALSE(spacing->afterLines.given);
  EXPECT_EQ(spacing->lineRule, Token::e_unset);

  EXPECT_EQ(Find<CT::HpsMeasure>(*tree.Top())->val.value, 21);
  EXPECT_EQ(Find<CT::TextScale>(*tree.Top())->val.value, 150);
  EXPECT_FALSE(Find<CT::SignedHpsMeasure>(*tree.Top())->val.given);
  EXPECT_EQ(Find<CT::Sym>(*tree.Top())->char_.value, 0xF0E0);
  EXPECT_EQ(Find<CT::Inline>(*tree.Top())->distT.value, 1440u);
  EXPECT_EQ(Find<CT::PositiveSize2D>(*tree.Top())->cx.value, 914400);
  EXPECT_EQ(Find<CT::PositiveSize2D>(*tree.Top())->cy.value, 0);
  EXPECT_EQ(Find<CT::EffectExtent>(*tree.Top())->l.value, 27273042316900);
  EXPECT_EQ(Find<CT::LineProperties>(*tree.Top())->w.value, 20116800);
  const auto* arc = Find<CT::Path2DArcTo>(*tree.Top());
  EXPECT_FALSE(arc->wR.given);
  EXPECT_EQ(arc->wR.text, "half");
  EXPECT_EQ(arc->stAng.value, 50000);
  EXPECT_EQ(Find<CT::Arc>(*tree.Top())->startangle.value, -15);
  EXPECT_EQ(Find<CT::TblWidth>(*tree.Top())->w.value, 625);

  const Tree fonts("<fonts><font><panose1 val='020B06'/></font><font><panose1 val='02x'/></font></fonts>");
  const auto* panose = Find<CT::Panose>(*fonts.Top());
  EXPECT_TRUE(panose->val.given);
  ASSERT_EQ(panose->val.size, 3u);
  EXPECT_EQ(panose->val.mp_bytes[1], 0x0B);
}

TEST(TreeBuilder, IgnoresDeclarationsOfNamespaces) {
  const Tree tree(
      "<document><body><sectPr><pgSz w:w='11906' xmlns:w='w' xmlns:h='h'/></sectPr></body></document>");
  EXPECT_EQ(Find<CT::PageSz>(*tree.Top())->w.value, 11906);
  EXPECT_FALSE(Find<CT::PageSz>(*tree.Top())->h.given);
}

TEST(TreeBuilder, KeepsTheTextOfElements) {
  const Tree run("<p><r><t xml:space='preserve'> a&amp;b\n</t></r></p>");
  EXPECT_EQ(Outline(*run.Top()), "");  // A paragraph is no file of its own.
  const Tree tree(
      "<document><body><p><r>x<t xml:space='preserve'> a&amp;\xC3\xA9\n</t>y</r></p></body></document>");
  EXPECT_EQ(Find<CT::Text>(*tree.Top())->value, " a&\xC3\xA9\n");
  const Tree properties(
      "<Properties><Pages> 12 </Pages><Words/><LinksUpToDate>true</LinksUpToDate></Properties>");
  EXPECT_EQ(As<CT::Properties>(properties.Top()->Children()[0])->Child_Pages()->value.Or(-1), 12);
  EXPECT_FALSE(As<CT::Properties>(properties.Top()->Children()[0])->Child_Words()->value.given);
  EXPECT_TRUE(Find<CT::SimpleXSDboolean>(*properties.Top())->value.value);

  // A name has at most 65 characters, which may take more bytes.
  std::string name;
  for (int i = 0; i < 65; i++) name += "\xC3\xA9";
  const Tree field("<document><body><p><r><fldChar><ffData><name val='" + name +
                   "xyz'/></ffData></fldChar></r></p></body></document>");
  EXPECT_EQ(Find<CT::FFName>(*field.Top())->val, name);
}

TEST(TreeBuilder, CountsAFlagWithoutAValueAsSet) {
  const Tree tree(
      "<document><body><p><r><rPr><b/><i val='0'/><caps val='true'/></rPr></r></p></body></document>");
  const auto* properties = Find<CT::RPr>(*tree.Top());
  EXPECT_TRUE(IsOn(properties->Child_b()));
  EXPECT_FALSE(IsOn(properties->Child_i()));
  EXPECT_TRUE(IsOn(properties->Child_caps()));
  EXPECT_FALSE(IsOn(properties->Child_strike()));
  EXPECT_TRUE(IsOn(Token::e_t, false));
  EXPECT_FALSE(IsOn(Token::e_False, true));
  EXPECT_TRUE(IsOn(Token::e_unset, true));
}

TEST(ParserBranch, FindsChildrenByClassAndName) {
  const Tree tree("<document><body><p><pPr><pBdr><top/><left/><top/></pBdr></pPr></p></body></document>");
  const auto* borders = Find<CT::PBdr>(*tree.Top());
  std::uint32_t cursor = UINT32_MAX;
  EXPECT_EQ(borders->NextChild(cursor, TypeId::Border, ElementId::e_left), borders->Children()[1]);
  EXPECT_EQ(borders->NextChild(cursor, TypeId::Any, ElementId::e_top), borders->Children()[2]);
  EXPECT_EQ(borders->NextChild(cursor, TypeId::Any, ElementId::e_any), nullptr);
  EXPECT_EQ(borders->NextChild(cursor, TypeId::Any, ElementId::e_any), nullptr);
  cursor = UINT32_MAX;
  ElementId element;
  EXPECT_EQ(borders->NextChildOfType(cursor, TypeId::Any, element), borders->Children()[0]);
  EXPECT_EQ(element, ElementId::e_top);
  EXPECT_EQ(borders->NextChildOfType(cursor, TypeId::Tabs, element), nullptr);
  EXPECT_EQ(element, ElementId::e_none);
}

TEST(ParserBranch, IsAlsoOfTheClassesThatItsOwnBeginsWith) {
  const Tree tree("<document><body><p><pPr/></p></body></document>");
  const ParserBranch* properties = Find<CT::PPr>(*tree.Top());
  EXPECT_EQ(As<CT::PPrBase>(properties), properties);
  EXPECT_EQ(As<CT::PPrGeneral>(properties), nullptr);
  EXPECT_EQ(As<CT::PPr>(nullptr), nullptr);
}

std::string Nested(int depth, const std::string& name) {
  std::string xml;
  for (int i = 0; i < depth; i++) xml += "<" + name + ">";
  for (int i = 0; i < depth; i++) xml += "</" + name + ">";
  return xml;
}

TEST(TreeBuilderHostile, RefusesAnEndlessText) {
  const std::string text(std::size_t{65} << 20, 'a');
  EXPECT_THROW(Tree("<document><body><p><r><t>" + text + "</t></r></p></body></document>"),
               OOXMLBadDocxException);
}

TEST(TreeBuilderHostile, RefusesDeepNesting) {
  for (const char* name : {"f", "customXml", "AlternateContent", "group"}) {
    EXPECT_NO_THROW(Tree(Nested(256, name))) << name;
    EXPECT_THROW(Tree(Nested(257, name)), OOXMLBadDocxException) << name;
  }
}

}  // namespace
}  // namespace flx::OOXML
