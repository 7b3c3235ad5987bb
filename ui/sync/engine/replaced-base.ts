import { isMissingEntryError } from "../../../shared/fs/errors";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { parseLockedNoteFile } from "../../records/locked-notes/locked-note-file";
import type { ManifestEntry } from "../../records/sync/manifest";
import { keptBytes } from "../safety/kept-bytes";
import type { EngineInternals } from "./internals";

/**
 * Puts what another program took out of a note into its History. Only the version on which this device and the server
 * agreed still has it, and the next one takes that one's place. `entry` says what the note's file holds now.
 */
export async function preserveReplacedBase(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { vault, manifest, options } = engine;
  const before = manifest.get(entry.file);
  if (!before?.noteId || before.path === null || entry.path === null) return;
  if (entry.contentHash === before.contentHash || vault.isOwnWrite(before.noteId, entry.mtime)) return;
  const outgoing = manifest.outgoing(entry.file);
  const isOnItsWay = outgoing?.kind === "put" && outgoing.contentHash === before.contentHash;
  const base = await keptBytes(engine, isOnItsWay ? outgoing.baseBytesRef : before.baseBytesRef);
  if (base === null) return;
  const old = decodeUtf8(base);
  const next = await textAt(vault, entry.path);
  if (old === null || (next !== null && isLocked(next))) return;
  // The owner of a shared folder is offered what its notes show and others miss, unless somebody else has named that. Only
  // History tells who has, also if the program took out nothing.
  const mayShowMore = next !== null && options.before !== undefined && countLinks(next) > countLinks(old);
  if (next !== null && hasAllLines(next, old) && !mayShowMore) return;
  await vault.keep({
    path: entry.path,
    bytes: base,
    source: "external-disk",
    reason: "external disk update before local base replacement",
    retention: "history-only",
  });
}

/** Null for what is no text, and where nothing is any more. */
async function textAt({ fs }: EngineInternals["vault"], path: string): Promise<string | null> {
  try {
    return decodeUtf8(await fs.read(path));
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

/** Its old text must not stay readable anywhere. */
function isLocked(text: string): boolean {
  try {
    return parseLockedNoteFile(text) !== null;
  } catch {
    return true;
  }
}

function countLinks(text: string): number {
  return text.match(/\[\[|\]\(|<img\s/gi)?.length ?? 0;
}

/** Whether a text has the lines of another one in their order. A program that only adds to a note takes nothing away. */
function hasAllLines(text: string, other: string): boolean {
  const lines = text.split("\n");
  let at = 0;
  for (const line of other.split("\n")) {
    if (line.trim() === "") continue;
    at = lines.indexOf(line, at) + 1;
    if (at === 0) return false;
  }
  return true;
}
