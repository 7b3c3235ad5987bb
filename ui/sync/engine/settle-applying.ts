import type { ManifestEntry } from "../../records/sync/manifest";
import { isNoteAt } from "../apply/note-identity";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import type { Sight } from "./sight";

/**
 * After a crash or a failure, files may hold a revision of which their entries don't know yet. Before somebody changes
 * them is the moment to tell.
 */
export async function settleApplying(
  engine: EngineInternals,
  entries: Iterable<ManifestEntry> = engine.manifest.entries(),
): Promise<void> {
  const { manifest } = engine;
  const files = new Map<string, ManifestEntry | null>();
  for (const entry of entries) {
    const { file, path, applying, contentHash, noteId } = entry;
    if (!applying) continue;
    const sight = path === null ? null : await lookAtFile(engine.vault.fs, path);
    const wasNowhere = contentHash === null;
    const mayBeChanged = wasNowhere && noteId !== null && sight?.noteId === noteId;
    const isWritten =
      sight?.contentHash === applying.contentHash || (mayBeChanged && !(await isFromElsewhere(engine, entry, sight)));
    if (!isWritten) {
      // A new one comes again. Of one that was deleted here, the server needn't say anything more.
      const isNew = wasNowhere && entry.serverRevId === null && !entry.conflict;
      files.set(file, isNew ? null : { ...entry, ...(wasNowhere && { path: null }), applying: undefined });
      continue;
    }
    const { contentHash: _, ...accepted } = applying;
    files.set(file, { ...entry, ...accepted, ...sight, lastSeenAt: sight.mtime, applying: undefined });
  }
  if (files.size > 0) await manifest.write({ files });
}

/** Whether somebody has moved or copied a note here to where a new one with its id was to be written. */
async function isFromElsewhere(
  { manifest, vault }: EngineInternals,
  { file, noteId }: ManifestEntry,
  { contentHash }: Sight,
): Promise<boolean> {
  for (const other of manifest.withNoteId(noteId)) {
    if (other.file === file || other.path === null) continue;
    if (other.contentHash === contentHash || !(await isNoteAt(vault.fs, other.path, noteId))) return true;
  }
  return false;
}
