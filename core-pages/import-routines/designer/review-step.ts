import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../../ui/shell/kit/build-element";
import { draftToRoutineInput } from "../draft/draft";
import { scopeSummary, sourceSummary } from "../summaries";
import type { DesignerState } from "./state";

/** The whole routine at a glance, before it is saved. */
export function createReviewStep(state: DesignerState): HTMLElement {
  const { draft, errors } = state;
  const { identity, mappings, create } = draft;
  const confirmed = mappings.filter((mapping) => mapping.confirmed).length;
  const rest = mappings.length - confirmed;
  const input = draftToRoutineInput(draft);
  const typeName = { string: "text", number: "number", boolean: "yes or no" }[identity.type];
  const facts = [
    ["Source", sourceSummary(input.source)],
    ["Scope", scopeSummary(input) || "Not selected"],
    ["Identity", `${identity.sourceField || "Not selected"} → ${identity.property || "Not selected"} (${typeName})`],
    ["Mappings", `${confirmed} confirmed${rest > 0 ? `; ${rest} still need review` : ""}`],
    ["New notes", create.enabled ? `In “${create.folder}”, called ${create.titleTemplate}` : "None are made"],
  ] as const;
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
          text: `Only confirmed columns are imported: ${countOf(rest, "column is", "columns are")} left out.`,
        })
      : null,
    hasProblem
      ? buildElement("p", {
          class: "kit-notice kit-notice--danger",
          role: "alert",
          text: errors.save || errors.stale || "Fix the marked fields before saving.",
        })
      : null,
  ]);
}
