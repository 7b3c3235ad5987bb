import { countOf } from "../../../shared/count-of";
import { joinPath } from "../../../shared/fs/paths";
import type { AssistantData, ToolApprovalRequest, ToolInput } from "../../../ui/ai/assistant/contracts";
import { buildElement } from "../../../ui/kit/build-element";
import { createChangedLines } from "../../../ui/kit/changed-lines";
import { spokenType } from "../context/type-names";
import type { RecipeImportReview } from "../tools/meals/import-recipe";
import type { MealPlanReview } from "../tools/meals/plan-meals";
import type { NoteMovePlan } from "../tools/move-tool";
import { type NewNotePlan, type NoteUpdatePlan, planNoteUpdate } from "../tools/note-tools";
import { vaultActionPreview } from "./bulk-preview";
import { canvasUpdatePreview } from "./canvas-preview";
import { liveChangePreview } from "./live-preview";
import {
  previewBody,
  previewCode,
  previewMarkdown,
  previewNote,
  previewRow,
  previewSection,
  previewSource,
  ROOT,
  type ToolPreview,
} from "./preview-parts";

type BuildPreview = (request: ToolApprovalRequest, data: AssistantData) => ToolPreview | Promise<ToolPreview>;

/** One for each tool. A tool without one, or one that fails, shows its input as it is. */
const PREVIEWS: Readonly<Record<string, BuildPreview>> = {
  create_note: newNotePreview,
  update_note: noteUpdatePreview,
  update_canvas: canvasUpdatePreview,
  vault_action: vaultActionPreview,
  move_notes: noteMovePreview,
  plan_meals: mealPlanPreview,
  import_recipe: recipeImportPreview,
  create_live_plugin: liveChangePreview,
  update_live_plugin: liveChangePreview,
  restore_plugin_revision: liveChangePreview,
};

/** What the person is asked before a tool writes. */
export async function buildToolConfirmationPreview(
  request: ToolApprovalRequest,
  data: AssistantData,
): Promise<ToolPreview> {
  const build = Object.hasOwn(PREVIEWS, request.toolName) ? PREVIEWS[request.toolName] : undefined;
  if (build) {
    try {
      return await build(request, data);
    } catch (error) {
      console.warn("[ai confirm] preview failed:", error);
    }
  }
  return genericPreview(request);
}

function genericPreview({ toolName, input }: ToolApprovalRequest): ToolPreview {
  const isPlugin = toolName.includes("live_plugin") || toolName === "restore_plugin_revision";
  return {
    heading: `AI wants to run ${toolName}`,
    message: "Review the arguments below before approving.",
    bodyNode: previewBody(
      previewCode(
        isPlugin
          ? "Its code can't be shown here. Decline, and ask the assistant to try again."
          : JSON.stringify(input, null, 2),
      ),
    ),
  };
}

function textOf(input: ToolInput, name: string): string {
  const value = input[name];
  return typeof value === "string" ? value : "";
}

function newNotePreview({ plan }: ToolApprovalRequest, data: AssistantData): ToolPreview {
  const { title, type, body, folder } = plan as NewNotePlan;
  return {
    heading: `Create note: ${title}`,
    message: "The assistant wants to create this note in your vault.",
    bodyNode: previewBody(
      previewRow("Type", spokenType({ type })),
      previewRow("Title", title),
      previewRow("Folder", folder || ROOT),
      previewSection("Body"),
      previewMarkdown(body, data),
      body !== "" && previewSource(body),
    ),
  };
}

async function noteUpdatePreview(
  { input, plan: given }: ToolApprovalRequest,
  data: AssistantData,
): Promise<ToolPreview> {
  const id = textOf(input, "id");
  const message = "A version snapshot will be saved so you can revert.";
  const plan =
    (given as NoteUpdatePlan | undefined) ??
    (await planNoteUpdate(input, { data, workspaceContext: data.workspaceContext, sessionId: "" }).catch(() => null));
  if (!plan) {
    const missing = previewNote("There is no such note, so nothing will be changed.");
    return { heading: `Update note: ${id}`, message, bodyNode: previewBody(previewNote(`Note: ${id}`), missing) };
  }
  const { title, type, subdir, newTitle, body, newBody } = plan;
  return {
    heading: `Update note: ${title || id}`,
    message,
    bodyNode: previewBody(
      previewRow("Target", `${title} (${type})`),
      previewRow("Folder", subdir || ROOT),
      newTitle !== undefined && previewRow("New title", newTitle),
      newBody !== undefined && [
        previewSection("Changes"),
        createChangedLines(body, newBody),
        previewSection("New body"),
        previewMarkdown(newBody, data),
      ],
    ),
  };
}

const SHOWN_MOVES = 30;

async function noteMovePreview({ plan }: ToolApprovalRequest, data: AssistantData): Promise<ToolPreview> {
  const { ids, folder, titles } = plan as NoteMovePlan;
  const destination = folder || ROOT;
  const lines = ids.slice(0, SHOWN_MOVES).map((id) => {
    const title = titles.get(id) ?? id;
    return `${joinPath(data.getMetaById(id)?.subdir ?? "", title)}  →  ${joinPath(folder, title)}`;
  });
  if (ids.length > SHOWN_MOVES) lines.push(`+ ${ids.length - SHOWN_MOVES} more`);
  const readers = data.isShared(folder) ? " Other people have this folder, too, and get what goes there." : "";
  return {
    heading: `Move ${countOf(ids.length, "note")} to ${destination}`,
    message: `Folder-qualified links are updated automatically. Note content is unchanged.${readers}`,
    bodyNode: previewBody(
      previewRow("Destination", destination),
      previewRow("Notes", String(ids.length)),
      previewCode(lines.join("\n")),
    ),
  };
}

function mealPlanPreview({ preview }: ToolApprovalRequest): ToolPreview {
  const { rows, toCreate, skipped } = preview as MealPlanReview;
  const meals = toCreate === 1 ? "meal" : "meals";
  const cell = (tag: "th" | "td") => (text: string) => buildElement(tag, { text });
  const table = buildElement(
    "table",
    { class: "ai-preview-table" },
    buildElement("tr", null, ["Date", "Slot", "Meal", "Servings", ""].map(cell("th"))),
    rows.map(({ date, slot, what, servings, status, reason }) => {
      const served = servings === undefined ? "" : `×${servings}`;
      const outcome = status === "skip" ? `skipped — ${reason}` : "new";
      const isSkipped = status === "skip" && "ai-preview-skipped";
      return buildElement("tr", { class: isSkipped || "" }, [date, slot, what, served, outcome].map(cell("td")));
    }),
  );
  const rest = skipped > 0 ? `; ${skipped} left alone because the slot already has a meal.` : ".";
  return {
    heading: `Plan ${toCreate} ${meals}`,
    message: "The assistant wants to add these meals to your planner. Existing meals are never replaced.",
    bodyNode: previewBody(table, previewNote(`${toCreate} ${meals} will be created${rest}`)),
  };
}

function recipeImportPreview({ preview }: ToolApprovalRequest): ToolPreview {
  const { draft, source } = preview as RecipeImportReview;
  const { title, servings, yieldUnit, prepTime, cookTime, totalTime, cuisine, course, components, steps } = draft;
  const name = title || "(untitled)";
  const details = [
    servings !== null && `${servings} ${yieldUnit || "servings"}`,
    prepTime !== null && `prep ${prepTime} min`,
    cookTime !== null && `cook ${cookTime} min`,
    prepTime === null && cookTime === null && totalTime !== null && `${totalTime} min`,
    cuisine,
    course.join(", "),
  ].filter(Boolean);
  const unread = components.flatMap(({ lines }) => lines).filter(({ parsed }) => parsed.quantity === null).length;
  return {
    heading: `Import recipe: ${name}`,
    message:
      "The assistant extracted this recipe from the text you gave it. Check the quantities and steps before approving.",
    bodyNode: previewBody(
      previewRow("Title", name),
      details.length > 0 && previewRow("Details", details.join(" · ")),
      source.url !== undefined && previewRow("Source", source.url),
      draft.image !== null && previewRow("Picture from", draft.image),
      previewSection("Ingredients"),
      components.map(({ heading, lines }) => [
        heading !== null && previewRow(heading, ""),
        buildElement(
          "ul",
          null,
          lines.map(({ text, parsed }) =>
            buildElement("li", {
              text,
              ...(parsed.quantity === null && {
                class: "ai-preview-skipped",
                title: "No quantity was recognised on this line; it will be kept as written.",
              }),
            }),
          ),
        ),
      ]),
      previewSection("Method"),
      buildElement(
        "ol",
        null,
        steps.map(({ text }) => buildElement("li", { text })),
      ),
      draft.warnings.map(previewNote),
      unread > 0 &&
        previewNote(`${countOf(unread, "ingredient line")} without a recognised quantity will be kept as written.`),
    ),
  };
}
