import { pileForMember } from "../../../ui/records/canvas/memberships";
import { canvasTargetKey, type ItemTarget, normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import type { SearchResultRow } from "../../../ui/search/result";
import type { CanvasEditorInternals, CanvasNodeList } from "../contracts/editor";

/** Something the finder found. */
export interface CanvasFinderResult {
  readonly key: string;
  /** What a card for it points at. */
  readonly target: ItemTarget;
  readonly title: string;
  readonly subtitle: string;
  readonly type: string;
  /** The words around what was searched for, between `<mark>` tags: plain text, never parsed. */
  readonly markedExcerpt?: string;
  readonly excerpt?: string;
}

export function finderResultOf(row: SearchResultRow): CanvasFinderResult {
  const { id, title, folder, type, snippet, assetRef } = row;
  const target: ItemTarget = assetRef ? { kind: "asset", path: assetRef.path } : { kind: "meta", id };
  return {
    key: canvasTargetKey(target),
    target,
    title,
    subtitle: folder,
    type,
    ...(snippet && { markedExcerpt: snippet }),
  };
}

/** The cards on the board by what they point at. */
export type CanvasInstances = ReadonlyMap<string, readonly string[]>;

/** Gives the last answer again while the cards point at the same things, so that a drag draws no row anew. */
export function instancesReader({
  data,
  canvasId,
}: Pick<CanvasEditorInternals, "data" | "canvasId">): (nodes: CanvasNodeList) => CanvasInstances {
  let last: CanvasInstances = new Map();
  let lastSignature = "";
  return (nodes) => {
    const instances = new Map<string, string[]>();
    for (const node of nodes) {
      const { id } = node;
      const target = normalizeItemCardTarget(node.data.props["target"]);
      // Others name it otherwise.
      const isFile = target?.kind === "asset";
      const key = canvasTargetKey(isFile ? { ...target, path: data.fileOnBoard(canvasId, target.path) } : target);
      if (key === "") continue;
      const ids = instances.get(key);
      if (ids) ids.push(id);
      else instances.set(key, [id]);
    }
    const signature = JSON.stringify([...instances]);
    if (signature !== lastSignature) [last, lastSignature] = [instances, signature];
    return last;
  };
}

/** The nodes to look at for some cards. A card in a collapsed pile is found at its pile. */
export function visibleHolders(editor: CanvasEditorInternals, ids: readonly string[]): string[] {
  const holders = ids.flatMap((id) => {
    const node = editor.node(id);
    if (!node) return [];
    return node.hidden ? (pileForMember(editor.canvasNodes(), id)?.id ?? []) : id;
  });
  return [...new Set(holders)];
}
