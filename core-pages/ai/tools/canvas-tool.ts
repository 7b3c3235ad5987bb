/*
 * Replaces a note's canvas with a model's node list, while keeping what the model can't write and
 * what others changed in the meantime. `planCanvasUpdate` starts from the canvas that the model
 * last read, puts the model's nodes into it, and carries the difference into the canvas stored at
 * that time. `execute` does the same once more at the moment of writing, from the plan's `before`
 * and `after` into what is stored by then. Afterwards the model's own version becomes its last
 * reading, from which the next update starts.
 */
import { asPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import type { AssistantData, AssistantTool, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import { readCanvasFile } from "../../../ui/records/canvas/canvas-file";
import { ITEM_CARD_NODE } from "../../../ui/records/canvas/constants";
import { stampChangedCanvasLayouts } from "../../../ui/records/canvas/layout-stamps";
import { emptyCanvas, normalizeNode } from "../../../ui/records/canvas/normalize";
import { mergeCanvasThreeWay } from "../../../ui/records/canvas/three-way-merge";
import type { CanvasDocument, CanvasNode } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget, sameItemTarget } from "../../../ui/records/item-card/targets";
import { ChangedMeanwhileError } from "../context/carry-change";
import { validateToolCanvas } from "./canvas-check";
import { AI_CANVAS_NODE_TYPES, asModelNode, notesQuotedBy } from "./canvas-reading";
import { assertRead, requireNote, textInput, writeSource } from "./input";

/** What "update_canvas" will do. */
export interface CanvasUpdatePlan {
  readonly kind: "update_canvas";
  readonly noteId: string;
  readonly title: string;
  readonly type: string;
  /** Empty at the vault's root. */
  readonly subdir: string;
  /**
   * The canvas as stored when the plan was made. Writing needs it beside `after`, as the two
   * together say what the change is.
   */
  readonly before: CanvasDocument;
  readonly after: CanvasDocument;
  /** The canvas as the model made it, without what others changed on it since the model looked at it. */
  readonly wanted: CanvasDocument;
}

/** Under which moves of cards stand, where devices compare who moved them last. */
const ACTOR = "assistant";

export const updateCanvas: AssistantTool = {
  name: "update_canvas",
  description:
    "Replaces the canvas that belongs to a note with a complete list of nodes, and edges as an empty list. Read the " +
    'canvas with "get_canvas" first: nodes that you leave out are removed, except those marked "kept". Nodes have the ' +
    "shape {id, type, x, y, width, height, props}. Types and their props: note-card with props.noteId; search-widget with " +
    "props.search; aggregate-widget with props.aggregate; block-card with props.target " +
    '{"kind": "block", "id", "blockId"}; annotation with text, fontFamily ("handwriting" or "sans") and fontSize (8 to ' +
    "96); arrow with relative points (at least two, with x and y), optional bindings {start, end}, each {nodeId, side, " +
    'ratio}, pathStyle ("straight" or "curved"), strokeColor, strokeWidth (2, 4 or 8), strokeStyle ("solid", "dashed" or ' +
    '"dotted"), startArrowhead and endArrowhead ("none" or "arrow"), and optional label, labelFontSize (8 to 96, 16 ' +
    "unless given), labelTextColor and labelBackgroundColor (a colour, or an empty text for the theme's). A binding's " +
    "nodeId names a node that is no arrow. Arrows are nodes; edges stay empty. Example of annotation props: " +
    '{"text": "Ideas", "fontFamily": "sans", "fontSize": 24}. Example of a free arrow: {"id": "a1", "type": "arrow", "x": ' +
    '0, "y": 0, "props": {"points": [{"x": 0, "y": 0}, {"x": 120, "y": 40}], "endArrowhead": "arrow"}}. The user sees the ' +
    "change first and may decline. The canvas as it was is kept, so that the user can take the change back.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      id: { type: "string", description: "The canvas note's id." },
      nodes: {
        type: "array",
        description: "The full replacement node list.",
        items: {
          type: "object",
          properties: {
            id: { type: "string" },
            type: { type: "string", enum: AI_CANVAS_NODE_TYPES },
            x: { type: "number" },
            y: { type: "number" },
            width: { type: "number" },
            height: { type: "number" },
            props: {
              type: "object",
              description:
                "By type: note-card noteId; search-widget search.query; aggregate-widget aggregate.query; block-card " +
                "target; annotation text; arrow points and bindings. Arrows never go into edges.",
            },
          },
          required: ["id", "type"],
        },
      },
      edges: {
        type: "array",
        maxItems: 0,
        description: "Must be empty: arrows are nodes.",
        items: {
          type: "object",
          properties: { id: { type: "string" }, source: { type: "string" }, target: { type: "string" } },
          required: ["id", "source", "target"],
        },
      },
    },
    required: ["id", "nodes", "edges"],
  },
  async prepare(input, context) {
    const plan = await planCanvasUpdate(input, context);
    return { plan, noteId: plan.noteId, folders: [plan.subdir] };
  },
  async execute(input, context, preparation) {
    const plan = (preparation?.plan as CanvasUpdatePlan | undefined) ?? (await planCanvasUpdate(input, context));
    const { noteId, title, before, after, wanted } = plan;
    // Set again inside the callback, since the canvas that is really written is known only there.
    // The answer counts its nodes from this.
    let written = after;
    await context.data.putCanvas(
      noteId,
      (stored) => {
        // `stored` may be newer than the plan's `before`. If it can't be read, or the change
        // doesn't fit it, this throws and no canvas is handed back for writing.
        written = carryCanvasChange(before, after, readStored(stored));
        return written;
      },
      writeSource(context),
    );
    context.actionTracker?.recordNote(noteId, title, "update");
    // Remembers `wanted` and not `written`. With `written`, a card that somebody added meanwhile
    // would count as seen by the model, and its next list, which doesn't name that card, would
    // remove it.
    context.lastRead?.canvases.set(noteId, wanted);
    // The quoted notes come from the model's input, so a block card that stays without being named
    // there adds no id.
    const ids = [noteId, ...notesQuotedBy(input["nodes"])];
    return [{ ids, text: `Updated canvas for "${title}" (${written.nodes.length} nodes, 0 edges).` }];
  },
};

export async function planCanvasUpdate(input: ToolInput, context: AssistantToolContext): Promise<CanvasUpdatePlan> {
  const { data, lastRead } = context;
  const noteId = textInput(input, "id");
  const { title = "", type, subdir } = await requireNote(context, noteId);
  data.assertMayChange([noteId], "update");
  assertRead(context, "canvases", noteId);
  const before = readStored(await data.getCanvas(noteId));
  // Asks with `has`, because a reading may itself be null, for a note that had no canvas yet.
  // Without a reading, the stored canvas is the base, and `carryCanvasChange` then gives `wanted`
  // back as it is.
  const base = lastRead?.canvases.has(noteId) ? readStored(lastRead.canvases.get(noteId)) : before;
  // The check gets these as nodes that stay: arrows may lead to them, and their ids can't be
  // taken.
  const kept = base.nodes.filter((node) => isKept(node, data));
  const nodes = validateToolCanvas({ nodes: input["nodes"], edges: input["edges"] }, kept);
  // Whoever arranged cards since the model looked at the canvas finds them where they put them.
  const wanted = replaceNodes(base, nodes, data);
  // If the model moved "plan" from x 0 to 50 and somebody else moved "file" to 700 since the
  // reading, `after` has both moves.
  const after = carryCanvasChange(base, wanted, before);
  return { kind: "update_canvas", noteId, title, type, subdir, before, after, wanted };
}

/** A stored canvas as it is. One that can't be read whole is never written over. */
export function readStored(stored: unknown): CanvasDocument {
  if (stored === null || stored === undefined) return emptyCanvas();
  // Reads the canvas as file text only to learn whether there is a problem. What gets returned is
  // the stored object, with members that the reader may not know.
  const file = readCanvasFile(JSON.stringify(stored));
  if (file.problem !== null) throw new Error(file.message);
  // The empty lists come first, so they count only where the stored canvas lacks its own.
  return { edges: [], nodes: [], ...(stored as object) } as unknown as CanvasDocument;
}

/**
 * A node that can't be normalized is kept as well: the model can't have been shown it in its own
 * words, so its absence from the list says nothing.
 */
function isKept(node: CanvasNode, data: AssistantData): boolean {
  const known = normalizeNode(node);
  return known === null || asModelNode(known, data) === null;
}

/** The canvas with the model's nodes in place of those that it can write. All else on it stays, down to each member. */
function replaceNodes(canvas: CanvasDocument, nodes: readonly CanvasNode[], data: AssistantData): CanvasDocument {
  // Keyed by id, and emptied as stored nodes find their match, so that what remains at the end is
  // new. Normalizing also turns the model's note cards into the item cards that are stored.
  const written = new Map(nodes.map((node) => [node.id, normalizeNode(node) ?? node]));
  const present = canvas.nodes.flatMap((node) => {
    if (isKept(node, data)) return [node];
    const next = written.get(node.id);
    written.delete(node.id);
    // A node that the model can write but left out is removed here. From [frame, plan, words] and
    // the model's [idea, plan] comes [frame, plan, idea]: stored nodes keep their order, and new
    // ones go to the end.
    return next ? [joinNode(node, next)] : [];
  });
  const next = { ...canvas, nodes: [...present, ...written.values()] };
  return stampChangedCanvasLayouts(canvas, next, ACTOR, []);
}

function joinNode(stored: CanvasNode, next: CanvasNode): CanvasNode {
  const { x, y, width, height } = next;
  // Place and size are the model's. Where it gave none, the check has already filled in the type's
  // default, so the stored value doesn't come back.
  const placed = { ...stored, x, y, width, height };
  const before = normalizeNode(stored);
  // With another type under the same id, the old props would mean nothing, so the model's node
  // replaces the stored one whole.
  if (before?.type !== next.type) return next;
  const target = (node: CanvasNode) => normalizeItemCardTarget(node.props["target"]);
  // The model names a card's note alone. How the card looks is the person's.
  if (next.type === ITEM_CARD_NODE) return sameItemTarget(target(before), target(next)) ? placed : next;
  // The model's props win, and stored ones that it didn't mention stay.
  return { ...placed, props: { ...asPlainObject(stored.props), ...(next.props as PlainObject) } };
}

/** Makes the change from `base` to `next` in a canvas that went on by itself. */
export function carryCanvasChange(base: CanvasDocument, next: CanvasDocument, current: CanvasDocument): CanvasDocument {
  // Nobody else changed the canvas, so `next` needs no merge.
  if (jsonEqual(base, current)) return next;
  const merged = mergeCanvasThreeWay(base, next, current, { acceptedIncoming: true });
  // Where both sides changed the same thing in ways that don't go together, the whole change is
  // given up rather than one side chosen.
  if (merged.kind === "conflict") throw new ChangedMeanwhileError();
  return merged.value;
}
