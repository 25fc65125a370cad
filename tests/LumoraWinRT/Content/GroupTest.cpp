/*
 * Checks optional content: groups, the configuration that gives their initial states, contexts
 * that hold current states, and memberships that derive visibility from several groups.
 * Configurations and groups are written into the document and so can be read back after a save,
 * while a context is built from a configuration and then changed on its own. Group lists travel as
 * arrays of the groups' own objects, which MakeArray builds.
 */
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF::OCG {
namespace {

using GroupTest = LibraryTest;

// The array is created in doc, so the groups should come from doc too. Duplicates and order are
// kept as given, which the tests below rely on.
Ref<SDF::Obj> MakeArray(const Ref<PDFDoc>& doc, std::initializer_list<Ref<Group>> groups) {
  const Ref<SDF::Obj> array = doc->GetSDFDoc()->CreateIndirectArray();
  for (const Ref<Group>& group : groups) array->PushBack(group->GetSDFObj());
  return array;
}

TEST_F(GroupTest, ConfigurationsKeepWhatIsSet) {
  Ref<PDFDoc> doc = PDFDoc::New();
  Ref<Config> config = Config::Create(doc, true);
  EXPECT_EQ(config->GetBaseState(), "ON");
  Ref<Group> first = Group::Create(doc, "\u00c9bauche"), second = Group::Create(doc, "b");
  config->SetName("Plans");
  config->SetCreator("\u0416");
  config->SetBaseState("OFF");
  config->SetOnGroups(MakeArray(doc, {first}));
  // The second group is listed twice on purpose: the size read back later is 2, so the setter does
  // not merge duplicates.
  config->SetOffGroups(MakeArray(doc, {second, second}));
  config->SetOrder(MakeArray(doc, {second, first}));
  // A group's dictionary is no order array. The order read back later still has the two entries of
  // the array set just before.
  config->SetOrder(first->GetSDFObj());
  config->SetIntent(doc->GetSDFDoc()->CreateIndirectName("Design"));
  config->SetLockedGroups(MakeArray(doc, {first}));
  first->SetIntent(doc->GetSDFDoc()->CreateIndirectName("View"));
  first->GetSDFObj()->PutDict("Usage")->PutDict("Print");
  second->SetName("Second");

  // From here on everything is read from the saved bytes. The old handles belong to the previous
  // document, so config, first and second are all fetched again.
  doc = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  const Ref<SDF::Obj> properties = doc->GetSDFDoc()->GetTrailer()->FindObj("Root")->FindObj("OCProperties");
  config = Config::New(properties->FindObj("D"));
  // OCGs lists the groups in the order of their creation, so index 0 is the first group and index
  // 1 the second.
  first = Group::New(properties->FindObj("OCGs")->GetAt(0));
  second = Group::New(properties->FindObj("OCGs")->GetAt(1));
  EXPECT_EQ(config->GetName(), "Plans");
  EXPECT_EQ(config->GetCreator(), "\u0416");
  EXPECT_EQ(config->GetBaseState(), "OFF");
  EXPECT_EQ(config->GetOnGroups()->Size(), 1u);
  EXPECT_EQ(config->GetOffGroups()->Size(), 2u);
  EXPECT_EQ(config->GetOrder()->Size(), 2u);
  EXPECT_EQ(config->GetIntent()->GetName(), "Design");
  EXPECT_TRUE(first->IsValid());
  EXPECT_EQ(first->GetName(), "\u00c9bauche");
  EXPECT_EQ(first->GetIntent()->GetName(), "View");
  EXPECT_TRUE(first->HasUsage());
  EXPECT_TRUE(first->GetUsage("Print")->IsDict());
  EXPECT_EQ(first->GetUsage("View"), nullptr);
  EXPECT_TRUE(first->IsLocked(config));
  EXPECT_EQ(second->GetName(), "Second");
  EXPECT_FALSE(second->HasUsage());
  // The base state is OFF, so the first group is on just because the ON array names it; the second
  // stays off.
  EXPECT_TRUE(first->GetInitialState(config));
  EXPECT_FALSE(second->GetInitialState(config));

  // Null takes the order and the intent away again, but for the ON groups it is an error.
  config->SetOrder(nullptr);
  config->SetIntent(nullptr);
  EXPECT_EQ(config->GetOrder(), nullptr);
  EXPECT_EQ(config->GetIntent(), nullptr);
  EXPECT_EQ(GetFailure([&] { config->SetOnGroups(nullptr); }) == S_OK, false);
  const Ref<PDFDoc> other = PDFDoc::New();
  // Both the array and its group belong to another document, and the configuration must refuse
  // them.
  EXPECT_NE(GetFailure([&] { config->SetOnGroups(MakeArray(other, {Group::Create(other, "x")})); }), S_OK);
  EXPECT_NE(GetFailure([&] { OCMD::Create(doc, nullptr, VisibilityPolicy::e_AllOn); }), S_OK);
}

TEST_F(GroupTest, LocksAndStatesAreListed) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Config> config = Config::Create(doc, true);
  const Ref<Group> group = Group::Create(doc, "a"), other = Group::Create(doc, "b");
  // Turning the group off and on again must leave no entry behind in the OFF array.
  group->SetInitialState(config, false);
  EXPECT_FALSE(group->GetInitialState(config));
  group->SetInitialState(config, true);
  EXPECT_TRUE(group->GetInitialState(config));
  EXPECT_EQ(config->GetOffGroups()->Size(), 0u);
  // Locking a group twice must list it once.
  for (int i = 0; i < 2; ++i) group->SetLocked(config, true);
  EXPECT_EQ(config->GetLockedGroups()->Size(), 1u);
  // One unlock has to remove all three entries of the group and leave the other group's entry
  // alone.
  config->SetLockedGroups(MakeArray(doc, {group, other, group, group}));
  group->SetLocked(config, false);
  ASSERT_EQ(config->GetLockedGroups()->Size(), 1u);
  EXPECT_TRUE(other->IsLocked(config));
}

TEST_F(GroupTest, ContextsDecideWhatIsVisible) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Group> on = Group::Create(doc, "a"), off = Group::Create(doc, "b");
  const Ref<Context> context = Context::New(Config::Create(doc, true));
  EXPECT_TRUE(context->GetState(off));
  off->SetCurrentState(context, false);
  // The copy has its own states: turning everything on in it must not change the context it came
  // from.
  const Ref<Context> copy = Context::New(context);
  copy->SetAllStates(true);
  EXPECT_FALSE(context->GetState(off));
  EXPECT_TRUE(off->GetCurrentState(copy));
  // This group is created after the context. Setting its state there has no effect, and it reads
  // as off.
  const Ref<Group> late = Group::Create(doc, "c");
  context->SetState(late, true);
  EXPECT_FALSE(context->GetState(late));

  // With one group on and one off, both "any" policies hold and both "all" policies fail.
  const struct {
    VisibilityPolicy policy;
    bool is_visible;
  } cases[] = {{VisibilityPolicy::e_AllOn, false},
               {VisibilityPolicy::e_AnyOn, true},
               {VisibilityPolicy::e_AnyOff, true},
               {VisibilityPolicy::e_AllOff, false}};
  const Ref<OCMD> membership = OCMD::Create(doc, MakeArray(doc, {on, off}), VisibilityPolicy::e_AllOn);
  for (const auto& c : cases) {
    membership->SetVisibilityPolicy(c.policy);
    EXPECT_EQ(membership->GetVisibilityPolicy(), c.policy);
    EXPECT_EQ(membership->IsCurrentlyVisible(context), c.is_visible) << static_cast<int>(c.policy);
  }
  // The value 7 is outside the enumeration and is ignored, so the policy set last by the loop
  // stays.
  membership->SetVisibilityPolicy(static_cast<VisibilityPolicy>(7));
  EXPECT_EQ(membership->GetVisibilityPolicy(), VisibilityPolicy::e_AllOff);
  EXPECT_EQ(membership->GetOCGs()->Size(), 2u);
  EXPECT_EQ(membership->GetVisibilityExpression(), nullptr);
  EXPECT_TRUE(OCMD::New(membership->GetSDFObj())->IsValid());
  EXPECT_FALSE(OCMD::New(on->GetSDFObj())->IsValid());

  EXPECT_TRUE(context->GetNonOCDrawing());
  context->SetNonOCDrawing(false);
  EXPECT_FALSE(context->GetNonOCDrawing());
  context->SetOCDrawMode(OCDrawMode::e_HideAll);
  EXPECT_EQ(context->GetOCDrawMode(), OCDrawMode::e_HideAll);
}

}  // namespace
}  // namespace folivex::PDF::OCG
