import { asPlainObject } from "../../../../shared/json/values";
import { historyVersionPath } from "../../../records/history/version-name";
import { listHistoryVersions } from "../../history/versions";
import type { DataLayerInternals } from "../internals";

/**
 * Takes a note's words off the cards that canvases have of its blocks, where they stand for the day on which a block is
 * gone. The versions of those canvases lose them, too.
 */
export async function forgetQuotes(data: DataLayerInternals, noteId: string): Promise<void> {
  const isMeant = (id: string) => id === noteId;
  const canvases = data.index.listNoteMeta().filter(({ type }) => type === "canvas");
  for (const { id } of canvases) {
    if (withoutQuotes(await data.getCanvas(id).catch(nullIfDamaged), isMeant)) {
      await data.reviseCanvas(id, (stored) => withoutQuotes(stored, isMeant), { source: "locked-notes" });
    }
    for (const { name, parsed } of await listHistoryVersions(data.fs, id)) {
      if (!parsed.source.startsWith("canvas-")) continue;
      const path = historyVersionPath(id, name);
      const next = withoutQuotes(await data._readJson<unknown>(path, null).catch(nullIfDamaged), isMeant);
      if (next) await data.fs.write(path, new TextEncoder().encode(JSON.stringify(next, null, 2)));
    }
  }
}

/** A canvas as it may be stored: words that are protected in their note would lie open in it, or go elsewhere with it. */
export function withoutProtectedQuotes(data: DataLayerInternals, canvasId: string, canvas: unknown): unknown {
  return withoutQuotes(canvas, (noteId) => data.guardLost(noteId, canvasId) !== null) ?? canvas;
}

/** One damaged canvas must not keep the others from being looked at, now and at each start. */
function nullIfDamaged(error: unknown): null {
  if (error instanceof SyntaxError) return null;
  throw error;
}

/** Null for a canvas that has none. */
function withoutQuotes(canvas: unknown, isMeant: (noteId: string) => boolean): object | null {
  const { nodes } = asPlainObject(canvas);
  let isSame = true;
  const next = (Array.isArray(nodes) ? nodes : []).map((node: unknown) => {
    const { props } = asPlainObject(node);
    const { target, lastKnownText } = asPlainObject(props);
    const { id } = asPlainObject(target);
    if (!lastKnownText || typeof id !== "string" || !isMeant(id)) return node;
    isSame = false;
    return { ...asPlainObject(node), props: { ...asPlainObject(props), lastKnownText: "" } };
  });
  return isSame ? null : { ...asPlainObject(canvas), nodes: next };
}
