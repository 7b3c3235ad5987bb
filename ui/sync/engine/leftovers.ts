import type { IncomingRevision } from "../../records/sync/apply";
import { MAX_IN_FLIGHT } from "../../records/sync/constants";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { cameFromShare, noteIdIn } from "../apply/note-identity";
import type { EngineInternals } from "./internals";
import { toBeDeleted } from "./older-copy";
import { LineLostError } from "./questions";
import type { Work } from "./work";

// What became elsewhere of the files that this device has from an older copy of the folder, or from a share that has ended.

/** Finds out which of these files were deleted elsewhere, once all that the server has is here. */
export function compareLeftovers(engine: EngineInternals, entries: readonly ManifestEntry[]): Work | null {
  if (entries.length === 0 || engine.incoming.size > 0) return null;
  return async () => {
    const some = entries.slice(0, MAX_IN_FLIGHT);
    const compared = await Promise.all(some.map((entry) => compareWithDeletion(engine, entry)));
    const files = new Map(compared.flatMap((entry) => (entry ? [[entry.file, entry] as const] : [])));
    if (files.size > 0) await engine.manifest.write({ files });
    for (const { file } of some) if (!files.has(file)) engine.olderCopy.want(file);
  };
}

/** What is left to do about them once nothing else is. */
export function settleLeftovers(engine: EngineInternals): Work | null {
  const { outbox, incoming, missing, unreadable, longFiles, worklist, olderCopy } = engine;
  if (!olderCopy.isPossible && worklist.leftovers.size === 0) return null;
  if (outbox.isSending || incoming.size + missing.size + longFiles.size > 0) return null;
  // What can't be read now may have been deleted elsewhere as well.
  if (olderCopy.isPossible && unreadable.size === 0) return () => olderCopy.end();
  olderCopy.ask(worklist.leftovers);
  return null;
}

/**
 * A file that was moved elsewhere follows from where an older copy still has it, with all that was written here.
 * Otherwise there would be two of it.
 */
export async function followMoved(engine: EngineInternals, { path, bytes, meta }: IncomingRevision): Promise<void> {
  const { manifest, missing, worklist } = engine;
  if (!mayFollow(engine) || worklist.dirty.size === 0 || bytes === null) return;
  if (manifest.get(meta.file) || manifest.at(path)) return;
  const noteId = noteIdIn(path, bytes);
  for (const entry of noteId === null ? sameHere(engine, meta) : manifest.withNoteId(noteId)) {
    const { file, serverRevId, conflict } = entry;
    const isUnsent = serverRevId === null && !conflict && !manifest.outgoing(file) && !missing.has(file);
    if (!isUnsent || entry.path === null || !(await hasLeft(engine, entry.path, meta.file))) continue;
    const files = new Map<string, ManifestEntry | null>([[file, null]]).set(meta.file, { ...entry, file: meta.file });
    return manifest.write({ files });
  }
}

/** Whether what comes may lie elsewhere in an older copy. In a shared folder, nobody has made anything anew until all is here. */
function mayFollow({ addressing, line, olderCopy, options }: EngineInternals): boolean {
  return addressing === "by-path" ? olderCopy.isPossible : options.isInOlderCopy === true && line !== "live";
}

/** Pictures and the like that hold the same. In the vault, they are compared once all is here. */
function sameHere({ addressing, manifest }: EngineInternals, { contentHash, size }: FilePayloadMeta) {
  const isSame = (entry: ManifestEntry) => entry.contentHash === contentHash && entry.noteId === null;
  return addressing === "by-path" || size === 0 ? [] : [...manifest.withContent(contentHash)].filter(isSame);
}

/** Whether the server tells that a file was moved from a path. A share knows it by its number alone. */
async function hasLeft(engine: EngineInternals, path: string, file: string): Promise<boolean> {
  return engine.addressing === "by-file" || (await deletionAt(engine, path))?.meta.file === file;
}

/** The entry of a file that was deleted elsewhere, or moved, since it was as it is here. Null for all others. */
async function compareWithDeletion(engine: EngineInternals, entry: ManifestEntry): Promise<ManifestEntry | null> {
  const deletedWith = engine.olderCopy.deletionOf(entry);
  if (deletedWith !== null) {
    return toBeDeleted({ ...entry, leftover: { revId: deletedWith, contentHash: entry.contentHash! } });
  }
  const deletion = await deletionAt(engine, entry.path!);
  // Shared folders bring what they have by themselves.
  if (!deletion || deletion.meta.moved) return null;
  const ancestors = await orNull(engine, engine.lineageOf({ ...deletion, bytes: null }));
  if (!ancestors) return null;
  const isKnown = ancestors.some(({ contentHash }) => contentHash === entry.contentHash);
  const leftover = { revId: deletion.revId, contentHash: entry.contentHash! };
  if (engine.olderCopy.hasReturned(entry.file)) {
    // What was deleted before its folder was shared says nothing of a file that somebody made there since, nor of one that
    // was only moved away, and back into the folder.
    const isDeleted = deletion.meta.file === entry.file && deletion.meta.movedTo === undefined;
    const isSince = isDeleted || cameFromShare(ancestors);
    if (isSince && isKnown) return toBeDeleted({ ...entry, leftover });
    // What the folder had while it was shared, the vault doesn't know.
    return isSince && engine.olderCopy.mayAsk ? { ...entry, leftover } : null;
  }
  if (!isKnown) return null;
  // Its conflict was settled. Nobody could do anything with it.
  if (syncedFileKind(entry.path!) === "conflict-report") return toBeDeleted({ ...entry, leftover });
  const there = engine.manifest.get(deletion.meta.file);
  const isMoved = deletion.meta.movedTo !== undefined && there?.path != null && there.file !== entry.file;
  return isMoved ? toBeDeleted({ ...entry, leftover }) : { ...entry, leftover };
}

type Deletion = Pick<IncomingRevision, "path" | "revId" | "parentRevId"> & { readonly meta: FilePayloadMeta };

async function deletionAt(engine: EngineInternals, path: string): Promise<Deletion | null> {
  const { remote } = engine;
  const head = await remote.askForHead(path);
  const meta = head?.deleted ? await orNull(engine, remote.openMeta(head)) : null;
  return meta && { path, revId: head!.revId, parentRevId: head!.parentRevId, meta };
}

/** What nobody has sealed tells nothing of a file, which leaves like any other then. */
async function orNull<T>({ options }: EngineInternals, answer: Promise<T>): Promise<T | null> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof LineLostError) throw error;
    options.onError(error);
    return null;
  }
}
