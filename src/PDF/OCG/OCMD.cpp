/*
 * Decides whether content tied to a membership dictionary is shown in a given context, and reads
 * and writes the entries of that dictionary. IsCurrentlyVisible first hands the visibility
 * expression to an Evaluator, which recurses through the nested arrays and asks the context for
 * the state of each group. Only when that gives no answer are the groups weighed under the policy.
 * Entries are looked up anew at each call, so a change to the dictionary counts from the next call
 * on.
 */
#include "PDF/OCG/OCMD.h"

#include <iterator>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "PDF/OCG/Context.h"
#include "PDF/OCG/Group.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::OCG {

using SDF::Obj;

namespace {

// In the order of VisibilityPolicy, whose values serve as indexes here when the policy is read and
// when it is written.
constexpr const char* s_policies[] = {"AllOn", "AnyOn", "AnyOff", "AllOff"};

// Works out a visibility expression such as [/And group [/Not group]].
class Evaluator {
public:
  explicit Evaluator(const Context& context) : m_context(context) {}

  // None for an expression that makes no sense, contains itself or is nested too deeply. One such operand
  // spoils all that needs it.
  std::optional<bool> Evaluate(const Obj& expression, int depth = 0) {
    constexpr int max_depth = 32;
    // Depths 0 to 31 are worked out, so the 33rd array of a nest gives none.
    if (depth == max_depth || !expression.IsArray() || expression.Size() < 2 ||
        !expression.GetAt(0)->IsName())
      return std::nullopt;
    // Files may use an array many times over. While it is being worked out, it counts as senseless.
    const auto [known, is_new] = m_results.try_emplace(expression.GetDirect());
    if (!is_new) return known->second;
    const std::optional<bool> result = Apply(expression, depth);
    // Looked up again because Apply may have added more arrays, and a rehash makes the iterator
    // from above invalid.
    return m_results[expression.GetDirect()] = result;
  }

private:
  std::optional<bool> Apply(const Obj& expression, int depth) {
    const std::string_view name = expression.GetAt(0)->GetName();
    if (name == "Not") {
      const std::optional<bool> value = EvaluateOperand(*expression.GetAt(1), depth);
      return value ? std::optional(!*value) : std::nullopt;
    }
    if (name != "And" && name != "Or") return std::nullopt;
    // And ends at the first false, Or at the first true. For [/Or a b] with a off and b on, a
    // decides nothing and b returns true. With both off the loop runs out and the result is false.
    const bool deciding_value = name == "Or";
    for (std::size_t i = 1; i < expression.Size(); ++i) {
      const std::optional<bool> value = EvaluateOperand(*expression.GetAt(i), depth);
      // The order counts for unknown operands: an Or of on and unknown is true, but of unknown and
      // on it is none.
      if (!value || *value == deciding_value) return value;
    }
    return !deciding_value;
  }
  std::optional<bool> EvaluateOperand(const Obj& operand, int depth) {
    return operand.IsArray() ? Evaluate(operand, depth + 1) : m_context.FindState(&operand);
  }

  const Context& m_context;
  std::unordered_map<const Obj*, std::optional<bool>> m_results;
};

}  // namespace

OCMD OCMD::Create(SDF::SDFDoc& doc, Obj* groups, VisibilityPolicy policy) {
  SDF::Require(groups);
  OCMD ocmd(doc.CreateIndirectDict());
  ocmd.mp_obj->PutName(SDF::e_Type, SDF::e_OCMD);
  SDF::PutValue(*ocmd.mp_obj, SDF::e_OCGs, groups);
  ocmd.SetVisibilityPolicy(policy);
  return ocmd;
}

bool OCMD::IsValid(const Obj* obj) {
  return obj && obj->IsDict() && SDF::IsNamed(obj->FindObj(SDF::e_Type), "OCMD");
}

Obj* OCMD::GetOCGs() const { return SDF::Require(mp_obj).FindObj(SDF::e_OCGs); }
Obj* OCMD::GetVisibilityExpression() const { return SDF::Require(mp_obj).FindObj(SDF::e_VE); }

OCMD::VisibilityPolicy OCMD::GetVisibilityPolicy() const {
  const Obj* const policy = SDF::Require(mp_obj).FindObj(SDF::e_P);
  for (std::uint32_t i = 0; i < std::size(s_policies); ++i) {
    if (SDF::IsNamed(policy, s_policies[i])) return static_cast<VisibilityPolicy>(i);
  }
  // A missing policy reads like an unknown name.
  return e_AnyOn;
}

void OCMD::SetVisibilityPolicy(VisibilityPolicy policy) {
  if (policy < std::size(s_policies)) SDF::Require(mp_obj).PutName(SDF::e_P, s_policies[policy]);
}

bool OCMD::IsCurrentlyVisible(const Context& context) const {
  const Obj* const expression = GetVisibilityExpression();
  if (expression && expression->IsArray() && expression->Size() > 0) {
    if (const std::optional<bool> result = Evaluator(context).Evaluate(*expression)) return *result;
  }
  const Obj* const groups = GetOCGs();
  if (!groups) return true;
  const VisibilityPolicy policy = GetVisibilityPolicy();
  const bool wanted_state = policy == e_AllOn || policy == e_AnyOn;
  // An unknown state counts as the wanted one, so a single group hides the content only when it is
  // known to be otherwise.
  if (!groups->IsArray()) return context.FindState(groups).value_or(wanted_state) == wanted_state;
  // One group decides: any that is as wanted, or any that isn't when all have to be.
  const bool needs_all = policy == e_AllOn || policy == e_AllOff;
  for (std::size_t i = 0; i < groups->Size(); ++i) {
    const std::optional<bool> state = context.FindState(groups->GetAt(i));
    // Under AnyOff a group that is off is as wanted, and true is returned at once. Under AllOn a
    // group that is off isn't, and false is returned.
    if (state && (*state == wanted_state) != needs_all) return !needs_all;
  }
  // Nothing decided, as with an empty array or with unknown states only: shown under the All
  // policies, hidden under the Any policies.
  return needs_all;
}

}  // namespace flx::PDF::OCG
