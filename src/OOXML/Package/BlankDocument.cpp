#include "OOXML/Package/BlankDocument.h"

#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Package/TextPackage.h"

namespace flx::OOXML {
namespace {

constexpr char s_package_relationships[] = R"(<Relationships>
<Relationship Id="1" Type="/officeDocument" Target="word/document.xml"/>
</Relationships>)";

constexpr char s_document_relationships[] = R"(<Relationships>
<Relationship Id="1" Type="/styles" Target="styles.xml"/>
<Relationship Id="2" Type="/settings" Target="settings.xml"/>
<Relationship Id="3" Type="/theme" Target="theme.xml"/>
</Relationships>)";

// Letter, with margins of an inch.
constexpr char s_document[] = R"(<document><body><p/><sectPr>
<pgSz w="12240" h="15840"/>
<pgMar top="1440" right="1440" bottom="1440" left="1440" header="708" footer="708" gutter="0"/>
<cols space="708"/><docGrid linePitch="360"/>
</sectPr></body></document>)";

constexpr char s_settings[] = R"(<settings>
<defaultTabStop val="720"/><themeFontLang val="en-CA"/><decimalSymbol val="."/><listSeparator val=","/>
</settings>)";

constexpr char styles[] = R"(<styles>
<docDefaults>
<rPrDefault><rPr>
<rFonts asciiTheme="minorHAnsi" eastAsiaTheme="minorHAnsi" hAnsiTheme="minorHAnsi" cstheme="minorBidi"/>
<sz val="22"/><szCs val="22"/><lang val="en-CA" eastAsia="en-US" bidi="ar-SA"/>
</rPr></rPrDefault>
<pPrDefault><pPr><spacing after="200" line="276" lineRule="auto"/></pPr></pPrDefault>
</docDefaults>
<style type="paragraph" default="1" styleId="Normal"><name val="Normal"/></style>
<style type="character" default="1" styleId="DefaultParagraphFont"><name val="Default Paragraph Font"/></style>
<style type="table" default="1" styleId="TableNormal"><name val="Normal Table"/>
<tblPr><tblInd w="0" type="dxa"/><tblCellMar>
<top w="0" type="dxa"/><left w="108" type="dxa"/><bottom w="0" type="dxa"/><right w="108" type="dxa"/>
</tblCellMar></tblPr></style>
<style type="numbering" default="1" styleId="NoList"><name val="No List"/></style>
</styles>)";

constexpr char s_theme[] = R"(<theme name="Office Theme"><themeElements>
<clrScheme name="Office">
<dk1><sysClr val="windowText" lastClr="000000"/></dk1><lt1><sysClr val="window" lastClr="FFFFFF"/></lt1>
<dk2><srgbClr val="1F497D"/></dk2><lt2><srgbClr val="EEECE1"/></lt2>
<accent1><srgbClr val="4F81BD"/></accent1><accent2><srgbClr val="C0504D"/></accent2>
<accent3><srgbClr val="9BBB59"/></accent3><accent4><srgbClr val="8064A2"/></accent4>
<accent5><srgbClr val="4BACC6"/></accent5><accent6><srgbClr val="F79646"/></accent6>
<hlink><srgbClr val="0000FF"/></hlink><folHlink><srgbClr val="800080"/></folHlink>
</clrScheme>
<fontScheme name="Office">
<majorFont><latin typeface="Cambria"/><ea typeface=""/><cs typeface=""/>
<font script="Jpan" typeface="Noto Sans CJK JP"/><font script="Arab" typeface="Times New Roman"/>
<font script="Hebr" typeface="Times New Roman"/><font script="Thai" typeface="Angsana New"/>
<font script="Beng" typeface="Vrinda"/></majorFont>
<minorFont><latin typeface="Calibri"/><ea typeface=""/><cs typeface=""/>
<font script="Jpan" typeface="Noto Serif CJK JP"/><font script="Arab" typeface="Arial"/>
<font script="Hebr" typeface="Arial"/><font script="Thai" typeface="Cordia New"/>
<font script="Beng" typeface="Vrinda"/></minorFont>
</fontScheme>
</themeElements></theme>)";

}  // namespace

std::unique_ptr<DocxFile> MakeBlankDocument() {
  return std::make_unique<DocxFile>(std::make_unique<TextPackage>(
      std::map<std::string, std::string>{{"_rels/.rels", s_package_relationships},
                                         {"word/document.xml", s_document},
                                         {"word/_rels/document.xml.rels", s_document_relationships},
                                         {"word/styles.xml", styles},
                                         {"word/settings.xml", s_settings},
                                         {"word/theme.xml", s_theme}}));
}

}  // namespace flx::OOXML
