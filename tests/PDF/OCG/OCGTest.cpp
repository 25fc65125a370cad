/*
 * Builds small documents in memory and checks what optional content groups, configurations,
 * memberships and contexts report about them. MakeLayers fixes the numbering its callers rely on:
 * 3 starts on, 4 starts off, 5 looks like a group but is not listed in /OCGs, and a test's own
 * objects start at 6. A Config is read or created first, a Context takes its starting states from
 * it, and visibility is then asked of the Context. Initial states are written to the Config, later
 * changes to the Context, so the two can differ.
 */
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/OCG/Context.h"
#include "PDF/OCG/Group.h"
#include "PDF/OCG/OCMD.h"
#include "PDF/TestDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF::OCG {
namespace {

using SDF::Obj;

// Groups 3 (on) and 4 (off), and object 5, which is no group. More objects follow.
PDFDoc MakeLayers(const std::vector<std::string_view>& more_objs = {}) {
  // The position in this list is the object number, counted from 1, and the references inside the
  // texts depend on it. Inserting an entry would shift 3, 4 and 5, and also the 6 that the tests
  // use for the first of more_objs.
  std::vector<std::string_view> objs = {
      "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [3 0 R 4 0 R] /D << /OFF [4 0 R] >> >> >>",
      "<< /Type /Pages /Count 0 /Kids [] >>",
      "<< /Type /OCG /Name (On) >>",
      "<< /Type /OCG /Name (Off) >>",
      "<< /Type /OCG /Name (Unlisted) >>",
  };
  objs.insert(objs.end(), more_objs.begin(), more_objs.end());
  return MakeDoc(objs);
}
Config GetConfig(const PDFDoc& doc) { return Config(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc())); }

TEST(OCG, GroupsStartAsTheConfigurationSays) {
  // The list that departs from the base state wins. With groups on by default, 4 in both /OFF and
  // /ON ends up off; with /BaseState /OFF the same pair of lists turns it on. /Unchanged counts as
  // on, and an /OFF that is a name instead of an array is ignored.
  const struct {
    const char* config;
    bool first, second;
  } cases[] = {
      {"<< >>", true, true},
      {"<< /OFF [4 0 R] /ON [4 0 R] >>", true, false},
      {"<< /BaseState /Unchanged /OFF [4 0 R] >>", true, false},
      {"<< /BaseState /OFF >>", false, false},
      {"<< /BaseState /OFF /ON [4 0 R] /OFF [4 0 R] >>", false, true},
      {"<< /OFF /Broken /Name 7 >>", true, true},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakeLayers({c.config});
    // Object 6 serves as the configuration here, so the catalog's /D, which turns 4 off, has no
    // say. That is why the empty dictionary expects both groups on.
    const Config config(doc.GetSDFDoc().GetObj(6));
    const Context context(config);
    const Group first(doc.GetSDFDoc().GetObj(3)), second(doc.GetSDFDoc().GetObj(4));
    EXPECT_EQ(first.GetInitialState(config), c.first) << c.config;
    EXPECT_EQ(second.GetInitialState(config), c.second) << c.config;
    EXPECT_EQ(first.GetCurrentState(context), c.first) << c.config;
    EXPECT_EQ(second.GetCurrentState(context), c.second) << c.config;
    // The dictionary itself is the same group as the reference to it.
    EXPECT_EQ(context.GetState(doc.GetSDFDoc().GetObj(4)->GetDirect()), c.second) << c.config;
  }
}

TEST(OCG, MakesGroupsAndChangesTheirInitialState) {
  PDFDoc doc;
  const Config config = Config::Create(doc.GetSDFDoc(), true);
  const Group group = Group::Create(doc.GetSDFDoc(), UString(u"Grün"));
  EXPECT_TRUE(group.IsValid());
  EXPECT_EQ(group.GetName(), UString(u"Grün"));
  EXPECT_TRUE(group.GetInitialState(config));
  EXPECT_FALSE(group.IsLocked(config));
  // A group is written as its reference, so this text can be pasted into the expected lists below.
  const std::string ref = SDF::WriteText(*group.GetSDFObj());

  group.SetInitialState(config, false);
  // The repeated call must not list the group twice; the expected text holds one reference.
  group.SetInitialState(config, false);
  EXPECT_EQ(SDF::WriteText(*config.GetSDFObj()->GetDirect()), "<</OFF[" + ref + "]>>");
  config.GetInitOffStates()->PushBack(group.GetSDFObj());
  group.SetInitialState(config, true);
  EXPECT_EQ(SDF::WriteText(*config.GetSDFObj()->GetDirect()), "<</OFF[" + ref + "]/ON[" + ref + "]>>");

  // A list that stands somewhere already is copied, so both owners can go.
  Config other = Config::Create(doc.GetSDFDoc(), false);
  other.SetLockedOCGs(config.GetInitOnStates());
  EXPECT_TRUE(group.IsLocked(other));
  // This compares pointers, so equal contents are not enough to fail it: the two lists have to be
  // separate objects.
  EXPECT_NE(other.GetLockedOCGs(), config.GetInitOnStates());
  other.SetOrder(config.GetInitOnStates());
  // A lone dictionary is no array. Whether it gets wrapped or the earlier order stays, what
  // GetOrder returns has to be an array.
  other.SetOrder(group.GetSDFObj());
  EXPECT_TRUE(other.GetOrder()->IsArray());
  // Null takes the entry out instead of storing a null, so the dictionary is empty in the end.
  other.SetOrder(nullptr);
  other.SetLockedOCGs(nullptr);
  EXPECT_EQ(other.GetSDFObj()->Size(), 0u);
  EXPECT_THROW(OCMD::Create(doc.GetSDFDoc(), nullptr, OCMD::e_AnyOn), Common::Exception);
}

TEST(OCG, MembershipDependsOnSeveralGroups) {
  // A missing or unknown /P acts as "any on": [3 4] with /Foo is visible through 3. Object 5 is
  // skipped as no group, so [3 5] passes /AllOn. A single non-group leaves the content visible
  // under either policy tried, but an array without groups is judged by its policy: nothing is on
  // or off in it, so "any" fails and /AllOff holds.
  const struct {
    const char* ocmd;
    bool is_visible;
  } cases[] = {
      {"<< >>", true},
      {"<< /OCGs 3 0 R >>", true},
      {"<< /OCGs 4 0 R >>", false},
      {"<< /OCGs 4 0 R /P /AllOff >>", true},
      {"<< /OCGs 5 0 R >>", true},
      {"<< /OCGs 5 0 R /P /AnyOff >>", true},
      {"<< /OCGs [3 0 R 4 0 R 5 0 R] >>", true},
      {"<< /OCGs [3 0 R 4 0 R] /P /Foo >>", true},
      {"<< /OCGs [3 0 R 4 0 R] /P /AllOn >>", false},
      {"<< /OCGs [3 0 R 5 0 R] /P /AllOn >>", true},
      {"<< /OCGs [3 0 R 4 0 R] /P /AnyOff >>", true},
      {"<< /OCGs [3 0 R 4 0 R] /P /AllOff >>", false},
      {"<< /OCGs [] >>", false},
      {"<< /OCGs [5 0 R] /P /AnyOff >>", false},
      {"<< /OCGs [] /P /AllOff >>", true},
      // An expression goes before the policy, as long as it makes sense.
      {"<< /OCGs 4 0 R /VE [/And] >>", false},
      {"<< /OCGs 3 0 R /VE [/Not 3 0 R 4 0 R] >>", false},
      {"<< /OCGs 4 0 R /VE [/Or 3 0 R /Foo] >>", true},
      {"<< /OCGs 3 0 R /VE [/Or 4 0 R /Foo] >>", true},
      {"<< /OCGs 4 0 R /VE [/Or 4 0 R /Foo] >>", false},
      {"<< /OCGs 4 0 R /VE [/And 3 0 R [/Not 4 0 R] [/Or 4 0 R 3 0 R]] >>", true},
      {"<< /OCGs 4 0 R /VE [/Xor 3 0 R 4 0 R] >>", false},
      {"<< /OCGs 4 0 R /VE [/Not 5 0 R] >>", false},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakeLayers({c.ocmd});
    const OCMD ocmd(doc.GetSDFDoc().GetObj(6));
    // When /VE can't be evaluated, /OCGs and /P decide. [/Or 3 /Foo] is true because 3 settles it
    // before /Foo is reached; [/Or 4 /Foo] runs into /Foo, so the result follows /OCGs, true for 3
    // and false for 4. /Not looks at its first operand and ignores the 4 behind it. [/Not 5] fails
    // as 5 is no group, and hidden group 4 gives false.
    EXPECT_EQ(ocmd.IsCurrentlyVisible(Context(GetConfig(doc))), c.is_visible) << c.ocmd;
  }
}

TEST(OCGHostile, ExpressionsEnd) {
  // Array 7 contains itself. As 3 is on, /And can't stop early and has to meet the circle; the
  // expression is then given up and group 4, which is off, hides the content.
  const PDFDoc circle = MakeLayers({"<< /OCGs 4 0 R /VE 7 0 R >>", "[/And 3 0 R 7 0 R]"});
  EXPECT_FALSE(OCMD(circle.GetSDFDoc().GetObj(6)).IsCurrentlyVisible(Context(GetConfig(circle))));

  // Each array uses the next one twice. Beyond some depth the policy decides.
  const struct {
    // The arrays are objects 7 to 6 + level_count, so 32 levels end at 38, and the last one holds
    // just group 3. A full evaluation yields true, the policy on group 4 false, which tells the
    // two ways apart. Evaluating both uses afresh would reach the last of 32 arrays 2^31 times.
    int level_count;
    bool is_visible;
  } cases[] = {{32, true}, {33, false}};
  for (const auto& c : cases) {
    std::vector<std::string> texts = {"<< /OCGs 4 0 R /VE 7 0 R >>"};
    for (int next = 8; next < 7 + c.level_count; ++next) {
      const std::string ref = std::to_string(next) + " 0 R ";
      texts.push_back(std::string("[/And ").append(ref).append(ref).append("]"));
    }
    texts.emplace_back("[/And 3 0 R]");
    // The views point into the strings of texts, so texts must be complete here; a later push_back
    // could move them.
    const PDFDoc doc = MakeLayers({texts.begin(), texts.end()});
    const OCMD ocmd(doc.GetSDFDoc().GetObj(6));
    EXPECT_EQ(ocmd.IsCurrentlyVisible(Context(GetConfig(doc))), c.is_visible) << c.level_count;
  }
}

TEST(OCG, NestedContentIsVisibleWhereAllGroupsAre) {
  const PDFDoc doc = MakeLayers();
  Obj* const on = doc.GetSDFDoc().GetObj(3);
  Obj* const off = doc.GetSDFDoc().GetObj(4);
  Obj* const unlisted = doc.GetSDFDoc().GetObj(5);
  struct Step {
    Obj* obj;
    enum { e_push, e_pop } action;
    // Drawn by visibility, with all optional content, with none of it, and without unmarked content.
    bool is_drawn[4];
  };
  // Null marks content without a group and takes over what surrounds it. Object 5 inside group 3
  // counts as unmarked instead: drawn with optional content off, dropped when unmarked content is.
  // Eight pushes face nine pops, so the last pop meets an empty stack and must change nothing.
  const Step steps[] = {
      {nullptr, Step::e_push, {true, true, true, false}},
      {on, Step::e_push, {true, true, false, true}},
      {off, Step::e_push, {false, true, false, false}},
      {on, Step::e_push, {false, true, false, false}},
      {nullptr, Step::e_push, {false, true, false, false}},
      {nullptr, Step::e_pop, {false, true, false, false}},
      {nullptr, Step::e_pop, {false, true, false, false}},
      {nullptr, Step::e_pop, {true, true, false, true}},
      {unlisted, Step::e_push, {true, true, true, false}},
      {nullptr, Step::e_pop, {true, true, false, true}},
      {nullptr, Step::e_pop, {true, true, true, false}},
      {off, Step::e_push, {false, true, false, false}},
      {nullptr, Step::e_pop, {true, true, true, false}},
      {on, Step::e_push, {true, true, false, true}},
      {nullptr, Step::e_pop, {true, true, true, false}},
      {nullptr, Step::e_pop, {true, true, true, false}},
      {nullptr, Step::e_pop, {true, true, true, false}},
  };
  for (int mode = 0; mode < 4; ++mode) {
    // A context keeps its stack of marks and its settings, so each mode starts with a new one.
    Context context(GetConfig(doc));
    // Modes 0 to 2 are cast to DrawMode, so the first three columns depend on the order of that
    // enum. Mode 3 keeps the default draw mode.
    if (mode < 3) context.SetDrawMode(static_cast<Context::DrawMode>(mode));
    if (mode == 3) context.SetDrawUnmarked(false);
    int index = 0;
    for (const Step& step : steps) {
      if (step.action == Step::e_push) context.PushMarkedContent(step.obj);
      if (step.action == Step::e_pop) context.PopMarkedContent();
      EXPECT_EQ(context.IsContentDrawn(), step.is_drawn[mode]) << "mode " << mode << ", step " << index;
      ++index;
    }
  }
}

TEST(OCG, ContentFollowsAChangedState) {
  const PDFDoc doc = MakeLayers();
  Obj* const group = doc.GetSDFDoc().GetObj(3);
  Context context(GetConfig(doc));
  // The state is set before the mark is opened. The second true shows that an earlier hidden round
  // leaves nothing behind.
  for (const bool is_on : {true, false, true}) {
    context.SetState(group, is_on);
    context.PushMarkedContent(group);
    EXPECT_EQ(context.IsContentDrawn(), is_on);
    context.PopMarkedContent();
  }
}

TEST(OCG, ChangesStatesAsActionsAsk) {
  const PDFDoc doc = MakeLayers({"[3 0 R /OFF 3 0 R (x) 5 0 R /Toggle 4 0 R /Foo /OFF 4 0 R]"});
  Context context(GetConfig(doc));
  // The first 3 has no operator before it and is skipped, /OFF turns 3 off, (x) and 5 are passed
  // over, and /Toggle turns 4 from off to on. The unknown /Foo ends the work: 4 stays on although
  // /OFF 4 follows.
  context.ChangeStates(*doc.GetSDFDoc().GetObj(6));
  EXPECT_FALSE(context.GetState(doc.GetSDFDoc().GetObj(3)));
  EXPECT_TRUE(context.GetState(doc.GetSDFDoc().GetObj(4)));
  EXPECT_FALSE(context.FindState(doc.GetSDFDoc().GetObj(5)).has_value());
  context.ResetStates(true);
  EXPECT_TRUE(context.GetState(doc.GetSDFDoc().GetObj(3)));

  // A group made since is one, but has no state here.
  const Group late = Group::Create(doc.GetSDFDoc(), UString(u"Late"));
  context.SetState(late.GetSDFObj(), true);
  // A false value means a group without a state of its own here, an empty optional means no group
  // at all, as for object 5 above.
  EXPECT_EQ(context.FindState(late.GetSDFObj()), std::optional(false));
}

TEST(OCG, AContextOutlivesItsConfiguration) {
  const PDFDoc doc = MakeLayers();
  Context context(GetConfig(doc));
  // This removes the dictionary that the configuration lives in, so the calls below must manage
  // with what the context took over when it was made.
  doc.GetSDFDoc().GetRoot()->Erase("OCProperties");
  const Group late = Group::Create(doc.GetSDFDoc(), UString(u"Late"));
  EXPECT_EQ(context.FindState(late.GetSDFObj()), std::optional(false));
  context.ApplyAutoState();
  EXPECT_FALSE(context.GetState(doc.GetSDFDoc().GetObj(4)));
}

TEST(OCG, FollowsTheFirstRuleForViewing) {
  // The adjacent literals starting at /OFF form one object, 6. In its /AS the number 7, the /Print
  // rule and the rule with empty /OCGs change nothing. The next rule turns 3 off by its
  // /ViewState, despite /Zoom saying on, and turns 4 on. The last rule would turn 5 off but comes
  // too late, so 5 stays on.
  const PDFDoc doc = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [3 0 R 4 0 R 5 0 R] /D 6 0 R >> >>",
      "<< /Type /Pages /Count 0 /Kids [] >>",
      "<< /Type /OCG /Usage << /Zoom << /ZoomState /ON >> /View << /ViewState /OFF >> >> >>",
      "<< /Type /OCG /Usage << /View << /ViewState /ON >> >> >>",
      "<< /Type /OCG /Usage << /View << /ViewState /OFF >> >> >>",
      "<< /OFF [4 0 R] /AS [7 << /Event /Print /Category [/View] /OCGs [5 0 R] >> "
      "<< /Event /View /Category [/View] /OCGs [] >> "
      "<< /Event /View /Category [/Zoom 3 /View] /OCGs [3 0 R 4 0 R] >> "
      "<< /Event /View /Category [/View] /OCGs [5 0 R] >>] >>",
  });
  Context context(GetConfig(doc));
  context.ApplyAutoState();
  EXPECT_FALSE(context.GetState(doc.GetSDFDoc().GetObj(3)));
  EXPECT_TRUE(context.GetState(doc.GetSDFDoc().GetObj(4)));
  EXPECT_TRUE(context.GetState(doc.GetSDFDoc().GetObj(5)));
}

TEST(OCG, DocumentsMayHaveNoGroups) {
  PDFDoc doc;
  const Config config = Config::Create(doc.GetSDFDoc(), false);
  EXPECT_FALSE(doc.HasOC());
  Context context(config);
  Obj* const group = doc.GetSDFDoc().CreateIndirectDict();
  // A dictionary without /Type is no group, and null may be asked about as well.
  EXPECT_FALSE(Group(group).IsValid());
  EXPECT_FALSE(Group(nullptr).IsValid());
  EXPECT_FALSE(context.GetState(group));
  const OCMD ocmd = OCMD::Create(doc.GetSDFDoc(), group, OCMD::e_AllOff);
  EXPECT_EQ(ocmd.GetVisibilityPolicy(), OCMD::e_AllOff);
  bool visible = false;
  // IsVisible returns the object it judged and puts the answer into the second argument, which
  // starts false so that the true below must come from the call.
  EXPECT_EQ(context.IsVisible(ocmd.GetSDFObj(), visible), ocmd.GetSDFObj());
  EXPECT_TRUE(visible);
}

}  // namespace
}  // namespace flx::PDF::OCG
