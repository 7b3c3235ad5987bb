import { fileNameOf } from "../../../../shared/fs/paths";
import { pathOfFileKey } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";

/**
 * Whether a change from another device has brought a file's name into a note, as far as the note's History tells: each of its
 * versions is what such a change has replaced, and says what replaced it.
 */
export async function isAddedElsewhere(data: DataLayerInternals, source: string, file: string): Promise<boolean> {
  const note = data.index.getFileKey(source);
  // Without an id it has no History, and others can't have it. What lies beside notes names no such file of others.
  if (note === null || pathOfFileKey(note) !== null) return false;
  const names = [fileNameOf(file), encodeURIComponent(fileNameOf(file))];
  let before = "";
  for (const { filename, source: by } of (await data.getVersions(note)).toReversed()) {
    const text = await data.readVersionText(note, filename).catch(() => "");
    if (names.some((name) => text.includes(name))) break;
    before = by;
  }
  return before.startsWith("sync-");
}
