import { isMarkdownPath } from "../../../shared/fs/paths";
import type { WrittenNote } from "../../records/sync/apply";
import type { AcceptedVersion, ManifestEntry } from "../../records/sync/manifest";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { isNoteAt, isVersionOf, linesIn } from "../apply/note-identity";
import { mergeBeside } from "../merge/merge-beside";
import { keptBytes } from "../safety/kept-bytes";
import { isDirty, TAKEN_IN } from "../safety/manifest-entry";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import type { Sight } from "./sight";
import { untilGone } from "./until-gone";

/**
 * After a crash or a failure, files may hold a revision of which their entries don't know yet. Before somebody changes
 * them is the moment to tell.
 */
export async function settleApplying(engine: EngineInternals, entries?: Iterable<ManifestEntry>): Promise<void> {
  const { manifest, privatePlaces, forNobody, now } = engine;
  const files = new Map<string, ManifestEntry | null>();
  for (const entry of entries ?? engine.manifest.entries()) {
    const { file, path, applying, contentHash, noteId, lastSeenAt } = entry;
    if (!applying) continue;
    const there = path === null ? null : await lookAtFile(engine.vault.fs, path);
    const wasNowhere = contentHash === null;
    // While the application wasn't running, somebody may have moved it.
    const mayBeMoved = !entries && !there && wasNowhere && noteId !== null && lastSeenAt > 0;
    const written = mayBeMoved && { noteId, contentHash: applying.contentHash, since: lastSeenAt };
    const sight = there ?? (written ? await findWritten(engine, written) : null);
    const mayBeChanged = wasNowhere && sight?.noteId === noteId && (await isStillIt(engine, entry, applying));
    const isWritten =
      sight?.contentHash === applying.contentHash || (mayBeChanged && !(await isFromElsewhere(engine, entry, sight)));
    const { contentHash: _, ...version } = applying;
    const accepted = { ...version, ...TAKEN_IN, lastAppliedRemoteAt: now() };
    if (!isWritten) {
      // A new one comes again. Of one that was deleted here, the server needn't say anything more.
      const isNew = wasNowhere && entry.serverRevId === null && !entry.conflict;
      // Another program may have gone on with it: what lies there is still its owner's alone.
      if (isNew && sight && entry.mark === "secret") await privatePlaces.keep(path!);
      const hasAll = !wasNowhere && sight?.noteId === noteId && (await hasAllOf(engine, entry, applying));
      const known = {
        ...entry,
        ...(wasNowhere && { path: null }),
        ...(hasAll && { ...accepted, mtime: 0 }),
      };
      files.set(file, isNew ? null : { ...known, applying: undefined });
      continue;
    }
    const settled = { ...entry, ...accepted, ...sight, lastSeenAt: sight.mtime };
    // It was joined with what was for nobody else here.
    const isOwn = isDirty(settled) && (entry.isOwn || forNobody.covers(path!, entry));
    files.set(file, { ...settled, isOwn: isOwn || undefined });
  }
  if (files.size > 0) await manifest.write({ files });
}

/**
 * A note that was written when the application ended, wherever somebody has moved it since. In a shared folder, one with its id
 * may always have been there, unless it has that very text.
 */
export async function findWritten(engine: EngineInternals, note: WrittenNote): Promise<Sight | null> {
  const { manifest, options, vault, isShared } = engine;
  const { noteId, contentHash, since } = note;
  for await (const { path, kind, modifiedAt } of untilGone(vault.fs.walk(""))) {
    const mayBeIt = kind === "file" && isMarkdownPath(path) && modifiedAt >= since;
    if (!mayBeIt || manifest.at(path)?.serverRevId != null) continue;
    const sight = await lookAtFile(vault.fs, path);
    if (sight?.noteId === noteId && (sight.contentHash === contentHash || !isShared(path))) return sight;
  }
  return (await options.before?.findWritten(note)) ?? null;
}

/**
 * Whether a new file may be what lies at its path, with somebody's changes since it was written. Without an id, only its words
 * tell that: taken for another file, it would keep what the others remove. Nothing lay there a moment before, so that one
 * line is enough, whatever else has been changed.
 */
async function isStillIt(
  engine: EngineInternals,
  { path, noteId }: ManifestEntry,
  { baseBytesRef }: AcceptedVersion,
): Promise<boolean> {
  if (noteId !== null) return true;
  const written = await keptBytes(engine, baseBytesRef);
  const here = written && (await readOrNull(engine.vault.fs, path!));
  // Somebody may have begun an empty one there before anything was written.
  if (written === null || here === null || here.length === 0) return false;
  const lines = new Set(linesIn(written));
  return isVersionOf(here, written) || (linesIn(here) ?? []).some((line) => lines.has(line));
}

/** Whether somebody has moved or copied a file here to where a new one was to be written that seems to be the same. */
async function isFromElsewhere(
  { manifest, vault }: EngineInternals,
  { file, noteId }: ManifestEntry,
  { contentHash }: Sight,
): Promise<boolean> {
  for (const other of noteId === null ? manifest.withContent(contentHash) : manifest.withNoteId(noteId)) {
    if (other.file === file || other.path === null) continue;
    if (other.contentHash === contentHash || !(await isNoteAt(vault.fs, other.path, noteId))) return true;
  }
  return false;
}

/**
 * Whether a file has all that a revision changed. Another program may have written in it since, before this one could say
 * that it had the revision. Taken for changes of this device, the others' words would come back once they remove them.
 */
async function hasAllOf(
  engine: EngineInternals,
  { path, baseBytesRef }: ManifestEntry,
  applying: AcceptedVersion,
): Promise<boolean> {
  const refs = [baseBytesRef, applying.baseBytesRef];
  const [before, after] = await Promise.all(refs.map((ref) => keptBytes(engine, ref)));
  const ours = before && after && (await readOrNull(engine.vault.fs, path!));
  if (!ours) return false;
  const versions = { path: path!, base: before, ours, theirs: after, acceptedIncoming: true };
  const merged = await mergeBeside(versions, engine.handwriting);
  return merged.kind === "clean" && !merged.localBackup && !merged.clashes && sameBytes(merged.bytes, ours);
}
