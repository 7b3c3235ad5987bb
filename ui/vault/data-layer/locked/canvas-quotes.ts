import { asPlainObject } from "../../../../shared/json/values";
import { historyVersionPath } from "../../../records/history/version-name";
import { listHistoryVersions } from "../../history/versions";
import type { DataLayerInternals } from "../internals";

/**
 * Takes a note's words off the cards that canvases have of its blocks, where they stand for the day on which a block is
 * gone. The versions of those canvases lose them, too.
 */
export async function forgetQuotes(data: DataLayerInternals, noteId: string): Promise<void> {
  const canvases = data.index.listNoteMeta().filter(({ type }) => type === "canvas");
  for (const { id } of canvases) {
    if (withoutQuotes(await data.getCanvas(id).catch(nullIfDamaged), noteId)) {
      await data.reviseCanvas(id, (stored) => withoutQuotes(stored, noteId), { source: "locked-notes" });
    }
    for (const { name, parsed } of await listHistoryVersions(data.fs, id)) {
      if (!parsed.source.startsWith("canvas-")) continue;
      const path = historyVersionPath(id, name);
      const next = withoutQuotes(await data._readJson<unknown>(path, null).catch(nullIfDamaged), noteId);
      if (next) await data.fs.write(path, new TextEncoder().encode(JSON.stringify(next, null, 2)));
    }
  }
}

/** One damaged canvas must not keep the others from being looked at, now and at each start. */
function nullIfDamaged(error: unknown): null {
  if (error instanceof SyntaxError) return null;
  throw error;
}

/** Null for a canvas that has none. */
function withoutQuotes(canvas: unknown, noteId: string): object | null {
  const { nodes } = asPlainObject(canvas);
  let isSame = true;
  const next = (Array.isArray(nodes) ? nodes : []).map((node: unknown) => {
    const { props } = asPlainObject(node);
    const { target, lastKnownText } = asPlainObject(props);
    if (!lastKnownText || asPlainObject(target)["id"] !== noteId) return node;
    isSame = false;
    return { ...asPlainObject(node), props: { ...asPlainObject(props), lastKnownText: "" } };
  });
  return isSame ? null : { ...asPlainObject(canvas), nodes: next };
}
