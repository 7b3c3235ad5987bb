import type { CanvasDocument, CanvasProps } from "../records/canvas/types";
import { mergeBodies } from "./merge-bodies";

/** What people type into a card, a text, an arrow or a frame. */
export const TYPED_MEMBERS = ["text", "title", "label"] as const;

/** The texts that both sides have changed, each with the words of both. */
export function wordsOfBoth(base: CanvasProps, typed: CanvasProps, written: CanvasProps): CanvasProps {
  const texts = TYPED_MEMBERS.flatMap((name) => {
    const [before = "", own, other] = [base[name], typed[name], written[name]];
    if (typeof own !== "string" || typeof other !== "string" || own === before || other === before) return [];
    return [[name, mergeBodies(String(before), own, other)]];
  });
  return Object.fromEntries(texts);
}

/** Both sides of a change with the same words wherever both have typed: there is nothing left to contest. */
export function joinTypedWords(
  base: CanvasDocument,
  ours: CanvasDocument,
  theirs: CanvasDocument,
): readonly [ours: CanvasDocument, theirs: CanvasDocument] {
  const [before, mine] = [base, ours].map((canvas) => new Map(canvas.nodes.map((node) => [node.id, node])));
  const joined = new Map<string, CanvasProps>();
  for (const { id, type, props } of theirs.nodes) {
    const [old, own] = [before!.get(id), mine!.get(id)];
    if (old?.type !== type || own?.type !== type || own.props === old.props) continue;
    if (!props || !old.props || !own.props) continue;
    const words = wordsOfBoth(old.props, own.props, props);
    if (Object.keys(words).length > 0) joined.set(id, words);
  }
  if (joined.size === 0) return [ours, theirs];
  const withWords = (canvas: CanvasDocument) => ({
    ...canvas,
    nodes: canvas.nodes.map((node) => {
      const words = joined.get(node.id);
      return words ? { ...node, props: { ...node.props, ...words } } : node;
    }),
  });
  return [withWords(ours), withWords(theirs)];
}
