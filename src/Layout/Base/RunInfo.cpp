/*
 * Gathers the messages, notes, times and progress of a run. Messages and notes wait in the sink
 * until GetOutput writes them, while time statistics go straight into its serializer and so have
 * to be written before that. TimeStats charges time to the innermost open category. RunInfo places
 * the stages one after another on a scale of weights, from which the progress is computed.
 */
#include "Layout/Base/RunInfo.h"

#include <algorithm>

#include "Common/Options/KeyValueSerializer.h"
#include "Common/Text/UString.h"

namespace flx::Layout {
namespace {

// Indexed by the value of TimeCategory, so the order has to match the enum. The assertion below
// only compares the counts.
constexpr const char* s_category_names[] = {
    "eTimeCategoryInvalid", "LayoutTextShaping",    "LayoutExternal", "LayoutVerification", "LayoutkMaxIndex",
    "LayoutGeneral",        "LayoutFloatPlacement", "LayoutImage",    "OOXMLParagraph",     "OOXMLTable",
    "OOXMLField",           "OOXMLTextRun",         "OOXMLImage",     "OOXMLShape"};
static_assert(std::size(s_category_names) == static_cast<std::size_t>(TimeCategory::eNumValues));

}  // namespace

// Defined here because the header only declares JsonSerializer, and the unique_ptr needs the whole
// type to destroy it.
RunInfoSink::RunInfoSink() : mp_serializer(std::make_unique<JsonSerializer>()) {}
RunInfoSink::~RunInfoSink() = default;

void RunInfoSink::AddMessage(std::string_view message, std::uint32_t code, std::uint32_t line,
                             std::string_view file, MessageSeverity severity) {
  // npos + 1 is 0.
  file.remove_prefix(file.find_last_of("/\\") + 1);
  m_messages.push_back({std::string(message), std::string(file), line, code, severity});
}

void RunInfoSink::AddMessage(const UString& message, std::uint32_t code, std::uint32_t line,
                             std::string_view file, MessageSeverity severity) {
  AddMessage(message.ConvertToUtf8(), code, line, file, severity);
}

void RunInfoSink::AddNote(std::string_view group, std::string_view text) {
  // The map's transparent comparison finds a group without building a string for it.
  auto found = m_notes.find(group);
  if (found == m_notes.end()) found = m_notes.emplace(group, std::vector<std::string>()).first;
  found->second.emplace_back(text);
}

KeyValueSerializerBase& RunInfoSink::GetSerializer() { return *mp_serializer; }

void RunInfoSink::WriteMessages(const char* key, MessageSeverity severity) {
  const auto is_meant = [&](const Message& message) { return message.severity == severity; };
  // Without a message of this severity the key is left out altogether, rather than given an empty
  // array.
  if (std::none_of(m_messages.begin(), m_messages.end(), is_meant)) return;
  mp_serializer->BeginArray(key);
  for (const Message& message : m_messages) {
    if (!is_meant(message)) continue;
    mp_serializer->BeginObject({})
        .PutString("msg", message.text)
        .PutString("file", message.file)
        .PutUInt("line", message.line)
        .PutUInt("code", message.code)
        .EndObject();
  }
  mp_serializer->EndArray();
}

std::string_view RunInfoSink::GetOutput() {
  WriteMessages("Errors", eError);
  WriteMessages("Warnings", eWarning);
  // Infos are dropped here unwritten, and message indexes are invalid from now on.
  m_messages.clear();
  for (const auto& [group, texts] : m_notes) {
    mp_serializer->BeginArray(group);
    for (const std::string& text : texts) mp_serializer->PutString({}, text);
    mp_serializer->EndArray();
  }
  m_notes.clear();
  return mp_serializer->GetResult();
}

// Charges the time since m_start to the top category and restarts the clock, so the stack must not
// be empty. If A runs 2 s, then B inside it 3 s, then A 1 s more, A gets two records with a total
// of 3 s, and B one of 3 s.
void TimeStats::Book() {
  const auto now = std::chrono::steady_clock::now();
  const float seconds = std::chrono::duration<float>(now - m_start).count();
  m_start = now;
  Record& record = m_records.at(static_cast<std::size_t>(m_stack.back()));
  // The first record sets the minimum, which would otherwise stay at its initial 0.
  record.shortest = record.count == 0 ? seconds : std::min(record.shortest, seconds);
  record.longest = std::max(record.longest, seconds);
  record.total += seconds;
  ++record.count;
}

void TimeStats::PushCategory(TimeCategory category) {
  if (m_stack.empty()) {
    // Time that passed while no category was open isn't counted.
    m_start = std::chrono::steady_clock::now();
  } else {
    Book();
  }
  m_stack.push_back(category);
}

void TimeStats::PopCategory() {
  if (m_stack.empty()) return;
  Book();
  m_stack.pop_back();
}

void TimeStats::Serialize(KeyValueSerializerBase& serializer) const {
  double total = 0;
  for (const Record& record : m_records) total += record.total;
  serializer.PutDouble("total_time", total).BeginObject("time_stats");
  for (std::size_t i = 0; i < m_records.size(); ++i) {
    const Record& record = m_records[i];
    // Skipping empty categories also means that total is above 0 in the division.
    if (!(record.total > 0)) continue;
    serializer.BeginObject(s_category_names[i])
        .PutDouble("Percentage", record.total / total * 100)
        .PutUInt("NumOfRecords", record.count)
        .EndObject();
  }
  serializer.EndObject();
}

void RunInfo::WriteTimeStats() { m_time_stats.Serialize(m_sink.GetSerializer()); }

void RunInfo::AddStage(double weight, std::string_view name) {
  // Progress made before the first stage is kept as weight: 0.25 followed by a stage of weight 3
  // gives a total of 3.25.
  if (m_stages.empty()) m_stage_end = m_total_weight = m_done_in_stage;
  m_stages.push_back({weight, std::string(name)});
  m_total_weight += weight;
  if (m_stages.size() == 1) NextStage();
}

// Moves to the end of the current stage, however far it had got. With weights 1 and 3 the second
// stage starts at 1 / 4, and half of it gives 2.5 / 4 = 0.625. After the last stage further calls
// do nothing.
void RunInfo::NextStage() {
  const int count = static_cast<int>(m_stages.size());
  if (count == 0 || m_stage == count) return;
  m_stage_start = m_stage_end;
  m_done_in_stage = 0;
  ++m_stage;
  if (m_stage == count) {
    m_stage_name.clear();
  } else {
    m_stage_end += m_stages[m_stage].weight;
    m_stage_name = m_stages[m_stage].name;
  }
}

void RunInfo::AdvanceProgress(double fraction) {
  // A range below 0 would give clamp its bounds in the wrong order. Negative fractions count as 0,
  // so progress within a stage doesn't go back.
  const double range = std::max(m_stage_end - m_stage_start, 0.0);
  m_done_in_stage = std::clamp(m_done_in_stage + std::max(range * fraction, 0.0), 0.0, range);
}

double RunInfo::GetProgress() const {
  const double done = m_stage_start + m_done_in_stage;
  // The comparison also covers a total weight of 0, which would otherwise be a divisor.
  return done >= m_total_weight ? 1 : done / m_total_weight;
}

}  // namespace flx::Layout
