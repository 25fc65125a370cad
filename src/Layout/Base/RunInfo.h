#pragma once
#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace flx {
class JsonSerializer;
class KeyValueSerializerBase;
class UString;
}  // namespace flx

namespace flx::Layout {

enum MessageSeverity : std::uint32_t { eInfo = 2, eWarning = 3, eError = 4 };

// Collects what there is to say about a conversion, and gives it out as one JSON object.
class RunInfoSink {
public:
  RunInfoSink();
  ~RunInfoSink();

  // Texts are UTF-8 and copied. Of the file's path only the name is kept. Infos can be read here, but aren't
  // part of the output.
  void AddMessage(std::string_view message, std::uint32_t code, std::uint32_t line, std::string_view file,
                  MessageSeverity severity = eWarning);
  void AddMessage(const UString& message, std::uint32_t code, std::uint32_t line, std::string_view file,
                  MessageSeverity severity = eWarning);
  // A line for one of the named lists, such as "fonts" and "info".
  void AddNote(std::string_view group, std::string_view text);

  std::size_t GetMessageCount() const { return m_messages.size(); }
  const std::string& GetMessageText(std::size_t index) const { return m_messages.at(index).text; }

  // For what else belongs into the output.
  KeyValueSerializerBase& GetSerializer();
  // Writes the messages and notes, which are then gone, and closes the object.
  std::string_view GetOutput();

private:
  struct Message {
    std::string text, file;
    std::uint32_t line, code;
    MessageSeverity severity;
  };

  void WriteMessages(const char* key, MessageSeverity severity);

  std::unique_ptr<JsonSerializer> mp_serializer;
  std::map<std::string, std::vector<std::string>, std::less<>> m_notes;
  std::vector<Message> m_messages;
};

// What the time of a conversion is spent on.
enum class TimeCategory : std::uint32_t {
  eTimeCategoryInvalid,
  LayoutTextShaping,
  LayoutExternal,
  LayoutVerification,
  LayoutkMaxIndex,
  LayoutGeneral,
  LayoutFloatPlacement,
  LayoutImage,
  OOXMLParagraph,
  OOXMLTable,
  OOXMLField,
  OOXMLTextRun,
  OOXMLImage,
  OOXMLShape,
  eNumValues,
};

// Adds up the time of each category. What a nested one takes counts only there.
class TimeStats {
public:
  // For pieces of work that are much longer than a word.
  void PushCategory(TimeCategory category);
  void PopCategory();

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  struct Record {
    std::uint32_t count = 0;
    float shortest = 0, longest = 0, total = 0;  // in seconds
  };

  void Book();

  std::array<Record, static_cast<std::size_t>(TimeCategory::eNumValues)> m_records;
  std::vector<TimeCategory> m_stack;
  std::chrono::steady_clock::time_point m_start;
};

// Counts the time until it ends.
class TimedWork {
public:
  TimedWork(TimeStats& stats, TimeCategory category) : m_stats(stats) { m_stats.PushCategory(category); }
  TimedWork(const TimedWork&) = delete;
  TimedWork& operator=(const TimedWork&) = delete;
  ~TimedWork() { m_stats.PopCategory(); }

private:
  TimeStats& m_stats;
};

// One conversion, for those who run it and those who watch: messages, times and progress. Only Cancel and
// IsCancelled may be called from other threads.
class RunInfo {
public:
  RunInfo() = default;
  // A run within another, which ends when that one is cancelled. Its messages and progress stay its own.
  explicit RunInfo(const RunInfo* outer) : mp_outer(outer) {}

  RunInfoSink& GetSink() { return m_sink; }
  const RunInfoSink& GetSink() const { return m_sink; }
  TimeStats& GetTimeStats() { return m_time_stats; }
  // Adds the times to the sink's output.
  void WriteTimeStats();

  void Cancel() { m_is_cancelled = true; }
  bool IsCancelled() const { return m_is_cancelled || (mp_outer && mp_outer->IsCancelled()); }

  // The stages follow each other and share the progress by their weights. The first begins when it is added.
  void AddStage(double weight, std::string_view name);
  void NextStage();
  // Empty before the first stage and after the last.
  const std::string& GetStageName() const { return m_stage_name; }
  // By a part of the current stage, at most up to its end.
  void AdvanceProgress(double fraction);
  // From 0 to 1.
  double GetProgress() const;

private:
  struct Stage {
    double weight;
    std::string name;
  };

  RunInfoSink m_sink;
  TimeStats m_time_stats;
  const RunInfo* mp_outer = nullptr;
  std::atomic<bool> m_is_cancelled = false;
  std::vector<Stage> m_stages;
  std::string m_stage_name;
  int m_stage = -1;
  double m_done_in_stage = 0;
  double m_stage_start = 0, m_stage_end = 1, m_total_weight = 1;
};

}  // namespace flx::Layout
