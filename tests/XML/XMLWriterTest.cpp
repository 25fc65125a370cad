/*
 * Writes a small document through XMLWriter into memory and compares the whole text, with its
 * indentation and escapes.
 */
#include "XML/XMLWriter.h"

#include <gtest/gtest.h>

#include "Common/Bytes.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::XML {
namespace {

TEST(XMLWriter, IndentsAndEscapes) {
  Filters::MemoryFilter memory(16, false);
  Filters::FilterWriter output(memory);
  XMLWriter writer(output);
  // Attributes wait for the next element started. The second x replaces the value but keeps its
  // place before y.
  writer.AddAttribute("x", "replaced");
  writer.AddAttribute("y", "<\"&'>\t\n\r\x01");
  writer.AddAttribute("x", "1");
  writer.StartElement("a");
  writer.StartElement("b");
  writer.AddAttribute("z", "");
  writer.WriteElement("text", "<&>\t\n\r");
  // With false the text goes out unescaped, as markup.
  writer.WriteElement("markup", "<p/>", false);
  writer.EndAllElements();
  // With nothing left open, this call must add nothing.
  writer.EndAllElements();
  output.Flush();
  EXPECT_EQ(Common::AsText(memory.GetData()),
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
            "<a x=\"1\" y=\"&lt;&quot;&amp;'&gt;&#9;&#10;&#13;&#9;\">\n"
            "\t<b>\n"
            "\t\t<text z=\"\">&lt;&amp;&gt;\t\n&#13;</text>\n"
            "\t\t<markup><p/></markup>\n"
            "\t</b>\n"
            "</a>");
}

}  // namespace
}  // namespace flx::XML
