/*
 * Finds the text behind a canvas card by going from the row's canvas to the node at its locator,
 * on to the target note, and then to the anchored block in its body. Where something on the way is
 * missing or can't be read, the result is unavailable with a reason, while an abort is thrown. A
 * context from the caller can share reads and parses between rows by their keys; without one, each
 * call reads anew.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildAnchorIndex, resolveBlockAnchor } from "../../note/structure/block-anchors";
import { canvasCardDescriptor } from "./canvas-card";
import { SOURCE_TOO_LARGE_MESSAGE } from "./limits";
import type { CanvasDetailOptions, FileReferenceSourcePort, ReferenceReadContext } from "./ports";
import type { CanvasCardDetail, CanvasDetailProblem, ReferenceRow } from "./records";

/** The text that a card of a canvas shows now, whatever it showed when the canvas was indexed. */
export async function loadCanvasDetail(
  ports: FileReferenceSourcePort,
  row: ReferenceRow,
  { signal, context = READ_EACH_TIME }: CanvasDetailOptions = {},
): Promise<CanvasCardDetail> {
  const { path } = row.source;
  const source = ports.source(path);
  if (!source || !ports.readable(source)) return unavailable("source-unavailable");
  const canvas = await readText(context, `source:${path}`, () => ports.read(source));
  // readText turns errors into results, so an abort during the read would otherwise pass for an
  // unavailable source.
  signal?.throwIfAborted();
  if (typeof canvas !== "string") return unavailable(canvas.isTooLarge ? "source-too-large" : "source-unavailable");
  // Broken JSON ends as null here, and so as an unavailable source.
  const nodes = await context.parseOnce(`canvas:${path}`, () => readNodes(canvas)).catch(() => null);
  const node = nodes?.get(row.locator);
  if (!node) return unavailable("source-unavailable");
  const card = canvasCardDescriptor(node["type"], node["props"]);
  if (card.type === "file") return { state: "ready", text: "", card };

  const { id } = asPlainObject(asPlainObject(node["props"])["target"]);
  const note = typeof id === "string" ? ports.targetSource({ kind: "note", id }) : null;
  if (!note || !ports.readable(note)) return unavailable("target-unavailable");
  const body = await readText(context, `body:${note.path}`, () => ports.readBody(note));
  signal?.throwIfAborted();
  if (typeof body !== "string") return unavailable(body.isTooLarge ? "target-too-large" : "target-unavailable");
  const anchors = await context.parseOnce(`anchors:${note.path}`, () => buildAnchorIndex(body));
  const block = resolveBlockAnchor(anchors, { blockId: card.blockId, mode: card.type });
  if (block.status === "resolved") return { state: "ready", text: block.text.trim(), card };
  const { reason } = block;
  // Only these two reasons are passed on as they are; any other becomes missing-anchor.
  const isNamed = reason === "duplicate-anchor" || reason === "anchor-not-heading";
  return unavailable(isNamed ? reason : "missing-anchor");
}

const READ_EACH_TIME: ReferenceReadContext = {
  readOnce: (_key, read) => read(),
  parseOnce: async (_key, parse) => parse(),
};

function unavailable(reason: CanvasDetailProblem): CanvasCardDetail {
  return { state: "unavailable", reason };
}

/** The text, or whether its size is why there is none. */
async function readText(
  context: ReferenceReadContext,
  key: string,
  read: () => Promise<string | null>,
): Promise<string | { readonly isTooLarge: boolean }> {
  try {
    return (await context.readOnce(key, read)) ?? { isTooLarge: false };
  } catch (error) {
    // Size is told by the exact message, so a reader has to throw SOURCE_TOO_LARGE_MESSAGE
    // unchanged; any other error gives false, as null does.
    return { isTooLarge: error instanceof Error && error.message === SOURCE_TOO_LARGE_MESSAGE };
  }
}

function readNodes(text: string): Map<unknown, Readonly<Record<string, unknown>>> {
  const { nodes } = asPlainObject(JSON.parse(text));
  const cards = Array.isArray(nodes) ? nodes.map(asPlainObject) : [];
  // If two nodes share an id, the later one wins.
  return new Map(cards.map((node) => [node["id"], node]));
}
