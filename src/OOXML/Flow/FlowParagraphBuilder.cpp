#include "OOXML/Flow/FlowParagraphBuilder.h"

#include <string>

#include "Layout/Model/SimpleParagraph.h"
#include "OOXML/Flow/ChildIterator.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

Visit DecideOnRun(const ParserBranch& element) {
  if (element.GetTypeId() == TypeId::R) return Visit::e_take;
  switch (element.GetElementId()) {
    case ElementId::e_pPr:
    case ElementId::e_del:
    case ElementId::e_moveFrom:
      return Visit::e_skip;
    default:
      return Visit::e_enter;
  }
}

void AppendText(std::string& text, const CT::R& run) {
  for (const ParserBranch* const child : run.Children()) {
    switch (child->GetElementId()) {
      case ElementId::e_t:
        text += As<CT::Text>(child)->value;
        break;
      case ElementId::e_tab:
      case ElementId::e_ptab:
        text += '\t';
        break;
      case ElementId::e_br:
      case ElementId::e_cr:
        text += '\n';
        break;
      case ElementId::e_noBreakHyphen:
        text += "\u2011";
        break;
      case ElementId::e_ruby:
        // Without the phonetic guide.
        for (const ParserBranch* const base : FindItems(*child, DecideOnRun))
          AppendText(text, *As<CT::R>(base));
        break;
      default:
        break;
    }
  }
}

}  // namespace

FlowParagraphBuilder::FlowParagraphBuilder(Word2FlowConverter& word2flow, const CT::P& paragraph)
    : m_word2flow(word2flow), m_paragraph(paragraph) {}

bool FlowParagraphBuilder::IsVisible() const { return true; }

void FlowParagraphBuilder::Build(Layout::SimpleParagraph& into) {
  std::string text;
  for (const ParserBranch* const run : FindItems(m_paragraph, DecideOnRun)) AppendText(text, *As<CT::R>(run));
  if (!text.empty()) into.AddTextRun(text);
}

void FlowParagraphBuilder::ApplyDocumentDefaults(Word2FlowConverter&, const CT::DocDefaults&) {}

}  // namespace flx::OOXML
