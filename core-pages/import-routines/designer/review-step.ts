/*
 * Builds the summary of a routine from the designer's draft: a list of facts, a hint about
 * unticked columns, the automation choices and one alert when an error is set. Source, reach and
 * title template are read from the input that the draft converts to, the rest from the draft
 * itself. The two automation boxes write straight into the draft and then ask the state to draw
 * again; nothing is stored from here.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../../ui/kit/build-element";
import { draftToRoutineInput } from "../draft/draft";
import { scopeSummary, sourceSummary } from "../summaries";
import { createCheck } from "./fields";
import type { DesignerState } from "./state";

/** The whole routine at a glance, before it is saved. */
export function createReviewStep(state: DesignerState): HTMLElement {
  const { draft, errors } = state;
  const { identity, mappings, create } = draft;
  const confirmed = mappings.filter((mapping) => mapping.confirmed).length;
  // With seven mappings of which five are confirmed, this is 2: the facts say “5 chosen; 2 left
  // out” and the hint below them appears. At 0 both mentions go away.
  const rest = mappings.length - confirmed;
  // Saving uses this same conversion, so what is shown here matches what would be stored.
  const input = draftToRoutineInput(draft);
  const typeName = { string: "text", number: "number", boolean: "yes or no" }[identity.type];
  const facts = [
    ["Source", sourceSummary(input.source)],
    ["Notes in reach", scopeSummary(input) || "Not selected"],
    [
      "Notes are found by",
      `${identity.sourceField || "Not selected"} → ${identity.property || "Not selected"} (${typeName})`,
    ],
    ["Columns", `${confirmed} chosen${rest > 0 ? `; ${rest} left out` : ""}`],
    ["New notes", create.enabled ? `In “${create.folder}”, called ${input.create.titleTemplate}` : "None are made"],
  ] as const;
  // A key whose message is empty doesn't count as a problem.
  const hasProblem = Object.values(errors).some((message) => message);
  return buildElement("div", { class: "import-step" }, [
    buildElement(
      "dl",
      { class: "import-facts" },
      facts.map(([label, text]) => [buildElement("dt", { text: label }), buildElement("dd", { text })]),
    ),
    rest > 0
      ? buildElement("p", {
          class: "kit-field-hint",
          text: `${countOf(rest, "column is", "columns are")} left out, because you haven't ticked them.`,
        })
      : null,
    createAutomation(state),
    hasProblem
      ? buildElement("p", {
          class: "kit-notice kit-notice--danger",
          role: "alert",
          text: errors.save || errors.stale || "Fix the marked fields before saving.",
        })
      : null,
  ]);
}

/** Whether the routine runs by itself when its file changes. */
function createAutomation(state: DesignerState): HTMLElement {
  const { automation, source } = state.draft;
  const choose = (change: Partial<typeof automation>) => {
    // The draft's own object is changed in place. Drawing again is needed because ticking one box
    // can change the other.
    Object.assign(automation, change);
    state.draw();
  };
  const hint = source.filePerRun
    ? "Choose a vault file in Source before watch or automatic apply can be enabled."
    : "Each device asks you once before it changes notes by itself, and again when you change this routine.";
  // Applying automatically requires watching: ticking the second box also sets the first, and
  // unticking the first clears the second. While a file is chosen for every run, both boxes look
  // unticked and are disabled, but the draft's values stay as they were.
  return buildElement("fieldset", { class: "import-choices" }, [
    buildElement("legend", { class: "kit-field-label", text: "By itself" }),
    createCheck(
      "Watch source: refresh previews when this vault file changes",
      automation.watchSource && !source.filePerRun,
      (watchSource) => choose(watchSource ? { watchSource } : { watchSource, autoApply: false }),
      { "data-field": "watch-source", disabled: source.filePerRun },
    ),
    createCheck(
      "Apply automatically: requires separate approval and a runner device after saving",
      automation.autoApply && !source.filePerRun,
      (autoApply) => choose(autoApply ? { watchSource: true, autoApply } : { autoApply }),
      { "data-field": "auto-apply", disabled: source.filePerRun },
    ),
    buildElement("p", { class: "kit-field-hint", text: hint }),
  ]);
}
