import { fileNameOf } from "../../../shared/fs/paths";
import type { MovedFile } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { partLeftIn } from "../apply/note-identity";
import type { EngineInternals } from "./internals";

/**
 * The files of this shared folder that may be one which somebody has moved here from another one, where it has changed
 * since. Each folder has its own number for it: another file may have the same one here.
 */
export async function findMovedHere(engine: EngineInternals, note: MovedFile): Promise<readonly ManifestEntry[]> {
  const { departed, manifest, vault } = engine;
  const { file, noteId, from, base, baseHash = null, since = Number.POSITIVE_INFINITY } = note;
  const joined = manifest.get(departed.followerOf(file, from) ?? "");
  if (joined) return [joined];
  // An older one is a copy. After a start, only the storage's number is left to tell.
  const isNew = (entry: ManifestEntry) =>
    since === Number.POSITIVE_INFINITY ? isSameFile(entry, note) : (entry.made?.at ?? 0) >= since;
  if (noteId !== null) return [...manifest.withNoteId(noteId)].filter(isNew);
  const isNamesake = (entry: ManifestEntry) => entry.noteId === null && hasNameOf(entry, from);
  const same = [...manifest.withContent(baseHash)].filter((entry) => isSameFile(entry, note) || isNamesake(entry));
  if (same.length > 0 || !base) return same.filter(isNew);
  const changed: ManifestEntry[] = [];
  for (const entry of [...manifest.entries()].filter((one) => isNamesake(one) && isNew(one))) {
    const bytes = await readOrNull(vault.fs, entry.path!);
    // Some storages give that of a deleted file to the next one.
    if (bytes && partLeftIn(bytes, base) > (isSameFile(entry, note) ? 0 : 0.5)) changed.push(entry);
  }
  return changed;
}

/** Whether one of these is more than a note with the same id, which may be a copy. */
export function isFollower({ departed }: EngineInternals, { file }: ManifestEntry, note: MovedFile): boolean {
  return note.noteId === null || departed.followerOf(note.file, note.from) === file;
}

function hasNameOf({ path }: ManifestEntry, from: string): boolean {
  return path !== null && fileNameOf(path) === fileNameOf(from);
}

/** Whether the storage's number says so. */
function isSameFile({ inode }: ManifestEntry, other: Pick<MovedFile, "inode">): boolean {
  return inode !== undefined && inode === other.inode;
}
