/*
 * Builds what the user sees before approving a bulk edit: the counts, a chip for each operation
 * and the changes file by file. The plan comes with the request or is worked out here from its
 * filter and operations, and the rest is drawn from that plan. Nothing is written to the vault.
 */
import { countOf } from "../../../shared/count-of";
import { joinPath } from "../../../shared/fs/paths";
import type { AssistantData, ToolApprovalRequest } from "../../../ui/ai/assistant/contracts";
import { buildElement } from "../../../ui/kit/build-element";
import { createChangedLines } from "../../../ui/kit/changed-lines";
import { type VaultOperation, validateVaultOperations } from "../tools/bulk/operations";
import { type PlannedChange, planVaultAction, type VaultActionPlan } from "../tools/bulk/plan";
import { previewBody, previewRow, type ToolPreview } from "./preview-parts";

/**
 * Files beyond this number wait behind a button.
 */
const SHOWN_FILES = 20;
/** Of each file. */
const SHOWN_LINES = 12;

/** Every change of a bulk edit. The first files show at once, the others when asked for. */
export async function vaultActionPreview(request: ToolApprovalRequest, data: AssistantData): Promise<ToolPreview> {
  const { input, plan: given } = request;
  // Needed even when the request brings a plan, because the chips are made from the operations.
  const operations = validateVaultOperations(input["operations"]);
  // A plan that came with the request is shown as it is; planning anew could match other files by
  // now.
  const plan =
    (given as VaultActionPlan | undefined) ?? (await planVaultAction(String(input["filter"] ?? ""), operations, data));
  const { matched, changes, unchanged, errors } = plan;
  const figure = (count: number, label: string) =>
    buildElement("span", null, buildElement("strong", { text: String(count) }), ` ${label}`);
  const list = buildElement("div", { class: "ai-bulk-files" }, changes.slice(0, SHOWN_FILES).map(fileChange));
  // With 25 changes, 20 show at once and the button offers 5 more.
  const rest = changes.slice(SHOWN_FILES);
  if (rest.length > 0) {
    const more = buildElement("button", {
      type: "button",
      class: "kit-button kit-button--quiet kit-button--small",
      text: `+ ${countOf(rest.length, "more file")}`,
      // The remaining rows are built only on the click and take the button's place, so a large
      // edit opens quickly.
      onClick: () => more.replaceWith(...rest.map(fileChange)),
    });
    list.append(more);
  }
  return {
    heading: `Change ${countOf(changes.length, "file")}?`,
    message: "Version snapshots will be saved for all modified files.",
    bodyNode: previewBody(
      buildElement(
        "p",
        { class: "ai-bulk-figures" },
        figure(matched, "matched"),
        figure(changes.length, "to change"),
        unchanged > 0 && figure(unchanged, "unchanged"),
      ),
      buildElement(
        "p",
        { class: "ai-bulk-operations" },
        operations.map((operation) => buildElement("span", { class: "kit-chip", text: summarizeOperation(operation) })),
      ),
      changes.length > 0 && list,
      errors.length > 0 &&
        previewRow("Left as they are", `${countOf(errors.length, "file")} that can't be changed like this`),
    ),
  };
}

/**
 * A missing replacement reads as empty text, so a body_replace of "x" without one shows as: body
 * replace: "x" → "".
 */
export function summarizeOperation({ op, field, value, newField, find, replace = "", flags }: VaultOperation): string {
  switch (op) {
    case "frontmatter_set":
      return `set ${field} = ${value}`;
    case "frontmatter_delete":
      return `delete ${field}`;
    case "frontmatter_rename":
      return `rename ${field} → ${newField}`;
    case "frontmatter_regex":
      return `regex on ${field}: /${find}/ → ${replace}`;
    case "body_replace":
      return `body replace: "${find}" → "${replace}"`;
    case "body_regex":
      // Empty or missing flags are shown as g.
      return `body regex: /${find}/${flags || "g"} → ${replace}`;
    default:
      return op;
  }
}

/**
 * The body counts as changed whenever newBody is defined. An empty text is a change too, one that
 * clears the note, so a plain truth test would hide it.
 */
function fileChange(change: PlannedChange): HTMLElement {
  const { title, subdir, fieldChanges, body, newBody, completesOccurrence } = change;
  return buildElement(
    "div",
    { class: "ai-bulk-file" },
    buildElement("strong", { text: joinPath(subdir, title) }),
    fieldChanges.map(({ field, old, new: next }) =>
      buildElement(
        "div",
        { class: "ai-bulk-field" },
        `${field}: `,
        buildElement("del", { text: fieldText(old) }),
        " → ",
        fieldText(next),
      ),
    ),
    completesOccurrence && buildElement("div", { text: "(ticks off this occurrence; the task comes back)" }),
    newBody !== undefined && [
      buildElement("div", { text: "(body changed)" }),
      createChangedLines(body, newBody, SHOWN_LINES),
    ],
  );
}

/**
 * Only undefined, null and empty text count as nothing: 0 shows as 0 and false as false. Lists and
 * objects appear as JSON.
 */
function fieldText(value: unknown): string {
  if (value === undefined || value === null || value === "") return "(nothing)";
  return typeof value === "string" ? value : JSON.stringify(value);
}
