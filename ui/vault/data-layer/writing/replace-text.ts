import { hashOf } from "../../../../shared/json/digest";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { replacedIn } from "./replaced-texts";
import { ifStill, untilReplaced } from "./replacing";

/**
 * Changes the text of a file that has no History. The old one stays in the safety trash, with those that the same batch
 * replaces. Gives what the file holds now, or null when nothing was to change.
 */
export function replaceText(
  data: DataLayerInternals,
  path: string,
  { source, batch }: { readonly source: string; readonly batch: IndexChangeBatch },
  change: (text: string) => string,
): Promise<Uint8Array | null> {
  const { fs, workspace } = data;
  const { keptAt, written } = replacedIn(batch, data.now());
  return untilReplaced(path, async (isFirst) => {
    // Without the file there is nothing left to change.
    if (!(await fs.stat(path))) return null;
    workspace.policy.assertCanMutate(path, "update");
    const old = await fs.read(path);
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(old);
    const next = change(text);
    if (next === text) return null;
    const condition = await ifStill(old);
    const bytes = new TextEncoder().encode(next);
    const replacedBy = await hashOf(bytes);
    const before = condition.replaces.sha256;
    const isOwn = written.get(path) === before;
    // What another program adds meanwhile stays in the file.
    if (isFirst && !isOwn) {
      const reason = { source, reason: source, retention: "safety-trash", keptAt, replacedBy } as const;
      await data.preserveSyncPreimage({ path, bytes: old, ...reason });
    }
    await data._mutateSynced([path], () => fs.write(path, bytes, condition));
    written.set(path, replacedBy);
    if (isOwn) await data._replacedOnceMore({ path, keptAt, replacedBy: before }, replacedBy);
    return bytes;
  });
}
