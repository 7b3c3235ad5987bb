import { isMarkdownPath } from "../../../shared/fs/paths";
import { sha256Hex } from "../../../shared/json/digest";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { TrashedFile } from "../../records/sync/shared-trash";
import { noteBeside } from "../../vault/fs/classification";
import type { EngineInternals } from "./internals";

const DAY_MS = 24 * 60 * 60_000;

/** The number under which the trash has what a file held before it was replaced. One version of each day is kept. */
export function earlierVersionOf(file: string, replacedAt: number): string {
  return sha256Hex(`${file} before ${Math.floor(replacedAt / DAY_MS)}`);
}

/** Whether a deleted file is here again, or belongs to what its owner keeps private by now. */
export function hasReturned(
  engine: EngineInternals,
  trashed: TrashedFile,
  isPrivate: (path: string) => boolean,
): boolean {
  const { manifest, withheld, worklist } = engine;
  const { file, path, deletedAt, isEarlierVersion } = trashed;
  const note = noteBeside(path);
  if (note !== path && isPrivate(note)) return true;
  // A file that was deleted and is there again, maybe with something else in it, is another one for the server.
  const here = isMarkdownPath(path) ? undefined : manifest.at(path);
  const isKept = (other: string) => worklist.secret.has(other) || worklist.withdrawn.has(other) || withheld.has(other);
  if (here && here.serverRevId !== null && isKept(here.file)) return true;
  if (isEarlierVersion) {
    const files = [...worklist.secret.keys(), ...worklist.withdrawn, ...withheld.keys()];
    return files.some((other) => earlierVersionOf(other, deletedAt) === file);
  }
  return filesLike(engine, trashed).some(
    (entry) => entry.path !== null && (isPrivate(entry.path) || (entry.made?.at ?? 0) > deletedAt),
  );
}

/** Whether a note that was deleted is here again as a private one. */
export function isPrivateAgain(
  engine: EngineInternals,
  note: TrashedFile,
  isPrivate: (path: string) => boolean,
): boolean {
  return filesLike(engine, note).some(({ path }) => path !== null && isPrivate(path));
}

function filesLike({ manifest }: EngineInternals, { path, noteId, contentHash }: TrashedFile): ManifestEntry[] {
  if (isMarkdownPath(path)) return noteId == null ? [] : [...manifest.withNoteId(noteId)];
  return contentHash === undefined ? [] : [...manifest.withContent(contentHash)];
}
