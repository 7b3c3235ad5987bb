import type { DataLayerInternals } from "../internals";
import { ifStill, untilReplaced } from "./replacing";

/**
 * Changes the text of a file that has no History. The old one stays in the safety trash. Gives what the file holds now,
 * or null when nothing was to change.
 */
export function replaceText(
  data: DataLayerInternals,
  path: string,
  source: string,
  change: (text: string) => string,
  keptAt?: number,
): Promise<Uint8Array | null> {
  const { fs, workspace } = data;
  return untilReplaced(path, async (isFirst) => {
    // Without the file there is nothing left to change.
    if (!(await fs.stat(path))) return null;
    workspace.policy.assertCanMutate(path, "update");
    const old = await fs.read(path);
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(old);
    const next = change(text);
    if (next === text) return null;
    // What another program adds meanwhile stays in the file.
    if (isFirst) {
      const kept = { source, reason: source, retention: "safety-trash", ...(keptAt && { keptAt }) } as const;
      await data.preserveSyncPreimage({ path, bytes: old, ...kept });
    }
    const bytes = new TextEncoder().encode(next);
    const condition = await ifStill(old);
    await data._mutateSynced([path], () => fs.write(path, bytes, condition));
    return bytes;
  });
}
