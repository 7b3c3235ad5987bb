import { isMarkdownPath } from "../../../shared/fs/paths";
import { hashOf, hashOfFile } from "../../../shared/json/digest";
import type { AgreedBefore, IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { noteBeside } from "../../vault/fs/classification";
import { sinceDeletion } from "../apply/note-identity";
import { isHiddenNote, rewrite } from "../apply/private-note";
import { mergeBeside } from "../merge/merge-beside";
import { agreedBytes } from "../safety/kept-bytes";
import type { EngineInternals } from "./internals";
import { versionNamed } from "./shared-versions";

// A file of a shared folder may come to hold what others don't get, such as a canvas that shows a note from outside, or a picture
// that isn't one any more. For as long as it does, it doesn't leave for them, whose changes still come here. The owner's devices
// have it from each other with the vault.

/**
 * Another device of the owner has such a version of a file that a shared folder has here. It comes here, too, and with that the
 * share leaves the file to the vault. False if that is none of this revision's.
 */
export async function takeOwnVersion(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { departed, manifest, remote, vault, isShared } = engine;
  const { path, bytes, meta } = revision;
  const { file } = meta;
  if (bytes === null || meta.secret || isOtherNote(path, bytes) || !isShared(path) || manifest.get(file)) return false;
  const last = departed.ownVersions.get(file);
  // The share has yet to see that.
  if (last && sameBytes(last, bytes)) return true;
  const here = await readOrNull(vault.fs, path);
  const shared = here && (await sharedVersion(engine, path, file, here));
  if (!shared || !(await remote.isRefusedInShare(path, bytes))) return false;
  const base = last ?? (await beganWith(engine, revision, shared));
  const joined = base && (await join(engine, path, [base, here, bytes]));
  if (!joined || !(await remote.isRefusedInShare(path, joined))) return false;
  if (await replace(engine, { path, file, here, shared }, joined)) departed.ownVersions.set(file, bytes);
  return true;
}

/** What the owner's devices agreed on for such a file before the vault had it. */
export async function agreedOnOwnVersion(
  engine: EngineInternals,
  revision: IncomingRevision,
): Promise<AgreedBefore | null> {
  const { departed, manifest, remote } = engine;
  const { path, bytes, meta } = revision;
  const { file, contentHash } = meta;
  if (!bytes || manifest.get(file)?.serverRevId != null) return null;
  const agreed = { place: path, isGone: false };
  const last = departed.ownVersions.get(file);
  if (last && sameBytes(last, bytes)) return { ...agreed, contentHash, bytes: null, theirs: "earlier" };
  if (!last && syncedFileKind(path) !== "canvas") return null;
  const shared = last || (await isOfPrivateNote(engine, path)) ? null : await remote.sharedContent(path, file);
  const base = last ?? (shared && (await beganWith(engine, revision, shared)));
  return base && { ...agreed, contentHash: await hashOf(base), bytes: base, theirs: "later" };
}

/**
 * Another device of the owner has made such a file one for all again, as by taking the last of these notes off a canvas. So it
 * is here: what was changed here since the vault agreed on it is done to what the share has. False if that has to wait.
 */
export async function leaveOwnVersion(
  engine: EngineInternals,
  { file, path, ...entry }: ManifestEntry,
): Promise<boolean> {
  const { remote, vault } = engine;
  if (path === null || !remote.isInSharedFolder(path) || entry.mark === "secret" || entry.conflict) return true;
  const here = await readOrNull(vault.fs, path);
  const agreed = here && (await agreedBytes(engine, { file, path, ...entry }));
  // What the share takes as it is may be on its way there.
  if (!agreed || isOtherNote(path, here) || (await isOfPrivateNote(engine, path))) return true;
  if (!(await remote.isRefusedInShare(path, here))) return true;
  const shared = await remote.sharedContent(path, file);
  // It may be writing what it has at this very moment.
  if (!shared) return remote.placeInShare(path, null, file) === null;
  const joined = await join(engine, path, [agreed, here, shared]);
  return joined !== null && replace(engine, { path, file, here, shared }, joined);
}

/** A note has such a version only if nobody could read it. What else keeps one from the others has rules of its own. */
function isOtherNote(path: string, bytes: Uint8Array): boolean {
  const admission = isMarkdownPath(path) ? checkNoteAdmission(bytes) : null;
  return admission !== null && (admission.ok || admission.code !== "malformed-note");
}

/** The reasons for which nobody would take in what a file holds, whatever shows it. */
const UNFIT: readonly (ShareRefusal | undefined)[] = ["malformed-note", "mime-mismatch", "oversized"];

/** Whether a file of a shared folder holds what nobody would take in. */
export function isUnfit({ withheld }: EngineInternals, file: string): boolean {
  return UNFIT.includes(withheld.get(file));
}

async function isOfPrivateNote({ vault }: EngineInternals, canvas: string): Promise<boolean> {
  const note = noteBeside(canvas);
  const bytes = await readOrNull(vault.fs, note);
  return bytes !== null && isHiddenNote(note, bytes);
}

const EMPTY = new TextEncoder().encode('{"version":1,"nodes":[],"edges":[]}');

/** What the folder's share has of a file here. Of a picture, nobody keeps more than which one that is. */
async function sharedVersion(
  { remote }: EngineInternals,
  path: string,
  file: string,
  here: Uint8Array,
): Promise<Uint8Array | null> {
  if (syncedFileKind(path) !== "opaque") return remote.sharedContent(path, file);
  return (await remote.sharedHash(path, file)) === (await hashOfFile(here)) ? here : null;
}

/**
 * What the folder's share had last on both devices. Where nobody knows that of a canvas, neither has removed what only the other
 * one has.
 */
async function beganWith(
  { departed, lineageOf }: EngineInternals,
  revision: IncomingRevision,
  shared: Uint8Array,
): Promise<Uint8Array | null> {
  const { path, meta } = revision;
  if (syncedFileKind(path) === "opaque") return shared;
  const all = [meta, ...sinceDeletion(await lineageOf(revision))];
  const names = [...all.flatMap(({ inShare = [] }) => inShare), all.at(-1)!.after ?? ""];
  const versions = [{ contentHash: await hashOf(shared), bytes: shared }, ...departed.shared.of(meta.file)];
  return versionNamed(versions, names, null)?.bytes ?? (syncedFileKind(path) === "canvas" ? EMPTY : null);
}

async function join(
  { handwriting }: EngineInternals,
  path: string,
  [base, ours, theirs]: readonly [Uint8Array, Uint8Array, Uint8Array],
): Promise<Uint8Array | null> {
  if (sameBytes(ours, base)) return theirs;
  const merged = await mergeBeside({ path, base, ours, theirs, acceptedIncoming: true }, handwriting);
  return merged.kind === "clean" ? merged.bytes : null;
}

interface OwnVersion {
  readonly path: string;
  readonly file: string;
  readonly here: Uint8Array;
  readonly shared: Uint8Array;
}

/** False if the file isn't as it was read, or its share has brought another one since. Both happen in the file's turn. */
async function replace(engine: EngineInternals, before: OwnVersion, next: Uint8Array): Promise<boolean> {
  const { path, file } = before;
  let isAsRead = false;
  const isDone = await rewrite(engine, path, async (here) => {
    const shared = await sharedVersion(engine, path, file, here);
    isAsRead = sameBytes(here, before.here) && shared !== null && sameBytes(shared, before.shared);
    return isAsRead && !sameBytes(here, next) ? next : here;
  });
  return isDone && isAsRead;
}
