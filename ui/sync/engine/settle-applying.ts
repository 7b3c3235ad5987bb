import type { ManifestEntry } from "../records/manifest";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";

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
    const wasNew = contentHash === null;
    const isWritten =
      sight?.contentHash === applying.contentHash || (wasNew && noteId !== null && sight?.noteId === noteId);
    if (!isWritten) {
      files.set(file, wasNew ? null : { ...entry, applying: undefined });
      continue;
    }
    const { contentHash: _, ...accepted } = applying;
    files.set(file, { ...entry, ...accepted, ...sight, lastSeenAt: sight.mtime, applying: undefined });
  }
  if (files.size > 0) await manifest.write({ files });
}
