/*
 * Builds the preview of a canvas update that awaits approval. It takes the plan from the request,
 * or makes one, and compares the cards before and after: counts for cards and edges, then one line
 * for each card that differs. Changed edges show only in their count.
 */
import { asPlainObject, jsonEqual } from "../../../shared/json/values";
import type { AssistantData, ToolApprovalRequest } from "../../../ui/ai/assistant/contracts";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import { type CanvasUpdatePlan, planCanvasUpdate } from "../tools/canvas-tool";
import { previewBody, previewCode, previewRow, previewSection, ROOT, type ToolPreview } from "./preview-parts";

export async function canvasUpdatePreview(request: ToolApprovalRequest, data: AssistantData): Promise<ToolPreview> {
  const { input, plan: given } = request;
  const context = { data, workspaceContext: data.workspaceContext, sessionId: "" };
  const plan = (given as CanvasUpdatePlan | undefined) ?? (await planCanvasUpdate(input, context));
  const { title, type, before, after } = plan;
  const lines = describeChanges(before.nodes, after.nodes, data);
  return {
    heading: `Update canvas: ${title || plan.noteId}`,
    message: "History keeps the canvas as it is now.",
    bodyNode: previewBody(
      previewRow("Target", `${title} (${type})`),
      previewRow("Folder", plan.subdir || ROOT),
      previewRow("Cards", `${before.nodes.length} → ${after.nodes.length}`),
      previewRow("Edges", `${before.edges.length} → ${after.edges.length}`),
      previewSection("Preview"),
      previewCode(lines.join("\n") || "Nothing changes."),
    ),
  };
}

/**
 * Matches cards by id, not by position. From a and b to a shifted a and a new c, it lists b as
 * removed, a as moved and c as added. Removed cards come first, the rest in their new order, and
 * equal cards are left out.
 */
function describeChanges(
  before: readonly CanvasNode[],
  after: readonly CanvasNode[],
  data: AssistantData,
): readonly string[] {
  const old = new Map(before.map((node) => [node.id, node]));
  const next = new Set(after.map(({ id }) => id));
  const line = (sign: string, node: CanvasNode, how = "") => `${sign} [${node.type}] ${labelOf(node, data)}${how}`;
  return [
    ...before.filter(({ id }) => !next.has(id)).map((node) => line("−", node)),
    ...after.flatMap((node) => {
      const known = old.get(node.id);
      if (!known) return [line("+", node)];
      if (jsonEqual(known, node)) return [];
      // With equal props the difference lies outside the content. That reads as "(moved)", even if
      // only the size changed.
      return [line("•", node, jsonEqual(known.props, node.props) ? " (moved)" : " (changed)")];
    }),
  ];
}

/**
 * Takes the first text that isn't blank: the card's own label, text or title, then the title of
 * the note it points to, then its query.
 */
function labelOf({ props }: CanvasNode, data: AssistantData): string {
  const { label, text, title, search, aggregate } = asPlainObject(props);
  const target = normalizeItemCardTarget(asPlainObject(props)["target"]);
  const noteTitle = target && "id" in target ? data.getMetaById(target.id)?.title : undefined;
  const query = asPlainObject(search)["query"] ?? asPlainObject(aggregate)["query"];
  const found = [label, text, title, noteTitle, query].find((name) => typeof name === "string" && name.trim() !== "");
  // Line breaks within a label become single spaces, since the preview gives each card one line.
  return typeof found === "string" ? found.replace(/\s+/g, " ") : "(no label)";
}
