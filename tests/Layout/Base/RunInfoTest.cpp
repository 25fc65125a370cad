/*
 * Checks a run's bookkeeping: messages and notes written out as JSON, time counted by category,
 * and progress over weighted stages that an outer run can cancel.
 */
#include "Layout/Base/RunInfo.h"

#include <gtest/gtest.h>

#include "Common/Options/KeyValueSerializer.h"

namespace flx::Layout {
namespace {

TEST(RunInfoSink, WritesErrorsWarningsAndNotes) {
  RunInfoSink sink;
  // The directories go, whether they end in a slash or a backslash, and a message without a
  // severity counts as a warning.
  sink.AddMessage("watch out", 1, 10, "a/b\\c.cpp");
  // A lone E4 byte isn't valid UTF-8, so the output has the replacement character in its place.
  sink.AddMessage("broken \xE4", 2, 20, "d.cpp", eError);
  // Counts as the third message, but the output leaves it out.
  sink.AddMessage("never written", 3, 30, "/e.cpp", eInfo);
  sink.AddNote("info", "begun");
  sink.AddNote(std::string("fonts"), "one");
  sink.AddNote("fonts", "two");
  EXPECT_EQ(sink.GetMessageCount(), 3u);
  EXPECT_EQ(sink.GetMessageText(0), "watch out");
  EXPECT_EQ(sink.GetOutput(), R"({
    "Errors": [
        {
            "msg": "broken �",
            "file": "d.cpp",
            "line": 20,
            "code": 2
        }
    ],
    "Warnings": [
        {
            "msg": "watch out",
            "file": "c.cpp",
            "line": 10,
            "code": 1
        }
    ],
    "fonts": [
        "one",
        "two"
    ],
    "info": [
        "begun"
    ]
})");
  // Writing the output empties the sink, so the messages have to be read before it.
  EXPECT_EQ(sink.GetMessageCount(), 0u);
}

TEST(TimeStats, CountsNestedWorkOnce) {
  TimeStats stats;
  {
    const TimedWork layout(stats, TimeCategory::LayoutGeneral);
    const TimedWork image(stats, TimeCategory::LayoutImage);
  }
  // Both works have ended by now, so this pop finds no category left and must not disturb the
  // counts.
  stats.PopCategory();
  JsonSerializer json;
  stats.Serialize(json);
  const std::string text(json.GetResult());
  // The outer work was interrupted once, so it counts as two intervals.
  EXPECT_NE(text.find("\"NumOfRecords\": 2"), text.npos) << text;
  EXPECT_NE(text.find("\"LayoutImage\""), text.npos) << text;
  EXPECT_EQ(text.find("\"OOXMLTable\""), text.npos) << text;
}

TEST(RunInfo, WeighsTheStages) {
  RunInfo run;
  EXPECT_EQ(run.GetProgress(), 0);
  run.AddStage(0.2, "Initializing");
  run.AddStage(0.8, "Paginating");
  EXPECT_EQ(run.GetStageName(), "Initializing");
  run.AdvanceProgress(0.5);
  EXPECT_DOUBLE_EQ(run.GetProgress(), 0.1);
  // Goes past the end of the stage and stops at its full weight, 0.2; the negative step after it
  // takes nothing back.
  run.AdvanceProgress(7);
  run.AdvanceProgress(-1);
  EXPECT_DOUBLE_EQ(run.GetProgress(), 0.2);
  run.NextStage();
  EXPECT_EQ(run.GetStageName(), "Paginating");
  run.AdvanceProgress(0.25);
  // The finished stage's 0.2 plus 0.25 * 0.8.
  EXPECT_DOUBLE_EQ(run.GetProgress(), 0.4);
  run.NextStage();
  run.NextStage();
  EXPECT_EQ(run.GetStageName(), "");
  EXPECT_EQ(run.GetProgress(), 1);
}

TEST(RunInfo, IsCancelledWithTheOuterRun) {
  RunInfo outer;
  RunInfo inner(&outer);
  EXPECT_FALSE(inner.IsCancelled());
  // Comes after inner was made, so inner has to ask outer at the time of the call.
  outer.Cancel();
  EXPECT_TRUE(inner.IsCancelled());
}

}  // namespace
}  // namespace flx::Layout
