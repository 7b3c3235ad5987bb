import { fileChangedError } from "../../../shared/fs/errors";
import { hashOf } from "../../../shared/json/digest";
import type { AgreedBefore, IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { leaveReports } from "../conflicts/report-file";
import { mergeBeside } from "../merge/merge-beside";
import { keptBytes } from "../safety/kept-bytes";
import { isAfter } from "../safety/payload";
import { isOutdated, LocalFiles, type LocalMembers } from "./local-files";
import { hasAllOf, isVersionOf, sinceDeletion } from "./note-identity";

/**
 * The very note may lie at its new place already, as a shared folder has brought it there. Then the old one goes. "wait" if
 * somebody is changing that. Gives what the folder had if nobody needs to be asked any more about the old one.
 */
export async function joinWithTwin(
  context: RemoteApplyContext,
  revision: IncomingRevision,
): Promise<"wait" | AgreedBefore | null> {
  const { manifest } = context;
  const { path, meta } = revision;
  const [known, twin] = [manifest.get(meta.file), manifest.at(path)];
  if (known && twin && (await isBackAs(context, known, twin))) return null;
  if (!known || !twin || known.path === null || !isTwin(context, known, twin)) return null;
  const before = await beforeTwin(context, revision, known, twin);
  if (!before) return null;
  try {
    const here = await moveIntoTwin(context, known, twin, before);
    if (!here) return null;
    const { conflict } = known;
    if (conflict) await leaveReports(context, { conflict });
    const joined = { ...known, ...here, conflict: null };
    await manifest.write({ files: new Map([[twin.file, null] as const, [known.file, joined] as const]) });
    const isUnknown = conflict !== null || known.serverRevId === null;
    return isUnknown && before.shared ? await agreedInShare(revision, before.shared) : null;
  } catch (error) {
    if (isOutdated(error)) return "wait";
    throw error;
  }
}

/**
 * Whether a note lies here that this device had moved into a shared folder before a start. Once that is shared no longer, the
 * vault may have taken it for a copy, since the share wasn't open and had written it anew. It has its own number again then.
 */
async function isBackAs(context: RemoteApplyContext, known: ManifestEntry, twin: ManifestEntry): Promise<boolean> {
  const { file, path, noteId, conflict, applying } = known;
  const isSame = path === null && noteId !== null && twin.noteId === noteId && isUnsent(twin);
  if (!isSame || conflict || applying || !context.wasGivenToShare?.(file)) return false;
  const { contentHash, size, mtime, changedAt, inode, lastSeenAt } = twin;
  const here = { path: twin.path, contentHash, size, mtime, changedAt, inode, lastSeenAt, staysAt: undefined };
  await context.manifest.write({
    files: new Map([[twin.file, null] as const, [file, { ...known, ...here }] as const]),
  });
  return true;
}

/** Whether a file that nobody has sent is one that the vault knows elsewhere. */
function isTwin(context: RemoteApplyContext, known: ManifestEntry, twin: ManifestEntry): boolean {
  // What seemed to be deleted at the old place was only moved.
  if (known === twin || !isUnsent(twin) || known.conflict?.remote) return false;
  if (known.noteId !== null) return twin.noteId === known.noteId;
  // It may have got its id only in the folder, which knows it by its number all the same. One that was moved away here may
  // have left its number there to another file. The server may have said first that it isn't at its old place any more.
  const { path, serverPath } = known;
  const isLeftThere = serverPath === null && context.manifest.head(path!)?.file === null;
  return (path === serverPath || isLeftThere) && context.isInShareAs?.(twin.path!, known.file) === true;
}

function isUnsent({ serverRevId, serverPath, conflict, applying }: ManifestEntry): boolean {
  return serverRevId === null && serverPath === null && !conflict && !applying;
}

/** With what a note and its twin began. */
export interface BeforeBoth {
  /** Null if both are the same. */
  readonly base: Uint8Array | null;
  readonly isBaseUnknown?: true;
}

interface BeforeTwin extends BeforeBoth {
  /** What the shared folder had last. */
  readonly shared: Uint8Array | null;
}

async function beforeTwin(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  { contentHash, baseHash, baseBytesRef, serverRevId, conflict }: ManifestEntry,
  twin: ManifestEntry,
): Promise<BeforeTwin | null> {
  // What was written at the new place since goes on there, unless the note was only copied there.
  const isChanged = contentHash !== baseHash;
  if (twin.contentHash === contentHash && !isChanged) return { base: null, shared: null };
  const shared = (await context.sharedContent?.(revision.path)) ?? null;
  if (!shared) {
    // This device has brought it there itself, and the folder's share hasn't taken in yet what the others have.
    const base = context.broughtContent?.(revision.path, revision.meta.file) ?? null;
    return base && { base, shared };
  }
  if (isChanged) {
    // What was written at both places follows what this device had, if whoever moved the note had that, too.
    const isNext =
      conflict !== null ||
      revision.parentRevId === serverRevId ||
      (await context.lineageOf(revision)).some(({ revId }) => revId === serverRevId);
    const ref = conflict ? conflict.evidenceRefs?.ancestorBytesRef : baseBytesRef;
    const kept = isNext ? await keptBytes(context, ref) : null;
    // Where this device has lost that version, the folder may have it.
    const lastHash = conflict ? conflict.baseHash : baseHash;
    const base = kept ?? (isNext && (await hashOf(shared)) === lastHash ? shared : null);
    if (!base && (isNext || serverRevId === null)) return beforeForgotten(context, revision, shared);
    return base && { base: isBeforeLast(revision, base, shared) ? shared : base, shared };
  }
  const sharedHash = await hashOf(shared);
  // The share may have begun with an older text than the vault has by now.
  const isOlder = (await context.lineageOf(revision)).some((one) => one.contentHash === sharedHash);
  return { base: shared, shared, ...(!isOlder && { isBaseUnknown: true }) };
}

/**
 * The same where this device has lost the version with which both began, or where a start has forgotten that of a note which had
 * followed another device into the folder. If neither the server nor the folder ever had another one, it was that.
 */
async function beforeForgotten(
  context: RemoteApplyContext,
  revision: IncomingRevision,
  shared: Uint8Array,
): Promise<BeforeTwin> {
  const sharedHash = await hashOf(shared);
  const versions = [revision.meta, ...sinceDeletion(await context.lineageOf(revision))];
  const isOnly = versions.every(
    ({ contentHash, inShare = [] }) =>
      contentHash === sharedHash && inShare.every((after) => isAfter({ after }, sharedHash)),
  );
  return isOnly ? { base: shared, shared } : { base: new Uint8Array(), shared, isBaseUnknown: true };
}

/**
 * Whether the folder got a note before the vault had its last words. Whoever moved it there has these by now: nobody has
 * taken them out.
 */
function isBeforeLast(revision: IncomingRevision, last: Uint8Array, shared: Uint8Array): boolean {
  const { path } = revision;
  const isLess = hasAllOf({ path, bytes: last }, shared) && !hasAllOf({ path, bytes: shared }, last);
  return isLess && hasAllOf(revision, last);
}

/** Has the file at the new place take up what the old one holds, which goes. Null if they can't be joined. */
export function moveIntoTwin(
  context: RemoteApplyContext,
  { path: from, contentHash, noteId }: ManifestEntry,
  { path: to, contentHash: contentThere }: Pick<ManifestEntry, "path" | "contentHash">,
  { base, isBaseUnknown }: BeforeBoth,
): Promise<LocalMembers | null> {
  const { vault, handwriting } = context;
  return vault.inTurn([from!, to!], async (open) => {
    const files = new LocalFiles(context);
    const [old, there] = [await files.read(from!, open.get(from!)), await files.read(to!, open.get(to!))];
    if (old.hash !== contentHash || there.hash !== contentThere) throw fileChangedError();
    // Of few words, most may have changed at one of both places.
    const areFromBase = () => base !== null && [old, there].every(({ bytes }) => isVersionOf(base, bytes));
    if (noteId === null && !isVersionOf(old.bytes, there.bytes) && !areFromBase()) return null;
    const versions = { path: to!, base: base ?? old.bytes, ours: there.bytes, theirs: old.bytes };
    const isUnknown = isBaseUnknown && { isBaseUnknown };
    const merged = await mergeBeside({ ...versions, acceptedIncoming: true, ...isUnknown }, handwriting);
    if (merged.kind === "conflict" || merged.localBackup || merged.clashes) return null;
    const isAsBefore = await files.hashes.areSame(merged.bytes, there.bytes);
    if (!isAsBefore) await files.write(to!, there, merged.bytes);
    await files.delete(from!, old, merged.bytes);
    await vault.changed(files.changes);
    return files.describe(to!, merged.bytes, isAsBefore ? there : null);
  });
}

/** What a shared folder had of a note, for the vault's revision that brings the same one. */
async function agreedInShare({ meta }: IncomingRevision, bytes: Uint8Array): Promise<AgreedBefore> {
  const contentHash = await hashOf(bytes);
  if (meta.contentHash === contentHash) return { contentHash, bytes: null, theirs: "earlier" };
  const isLater = meta.after !== undefined && isAfter(meta, contentHash);
  return isLater ? { contentHash, bytes, theirs: "later" } : { contentHash, bytes: null, theirs: "unknown" };
}
