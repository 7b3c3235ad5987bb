import { folderOf, isMarkdownPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { checkNoteAdmission } from "../../vault/fs/admission";
import { areOtherNotes, noteIdIn } from "../apply/note-identity";
import { isHiddenNote } from "../apply/private-note";
import type { AgreedBefore, IncomingRevision } from "../records/apply";
import { isElsewhere } from "./handover";
import type { WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import { NO_HISTORY } from "./remote";

// Whether the vault or a shared folder in it has a file that comes, and what one knows of it from the other.

/**
 * Where a note lies here that a shared folder has, while its owner has made it private on another device. There it may
 * have another name by now, or none in the folder. Undefined while nobody can tell.
 */
export async function placeInShare(
  engine: EngineInternals,
  { path, bytes, meta }: IncomingRevision,
): Promise<string | null | undefined> {
  const { manifest, vault, remote } = engine;
  if (!remote.hasShares || !bytes || !isHiddenNote(path, bytes)) return null;
  const entry = manifest.get(meta.file);
  if (entry?.path != null) return isElsewhere(engine, entry) ? entry.path : null;
  const noteId = noteIdIn(path, bytes);
  const isAt = async (place: string) => {
    const there = engine.isShared(place) ? await readOrNull(vault.fs, place) : null;
    return there !== null && !areOtherNotes(noteIdIn(place, there), noteId);
  };
  const known = remote.placeInShare(path, noteId);
  const place = known ?? (noteId === null ? null : await vault.placeOf(noteId));
  if (place !== null && engine.isShared(place)) return (await isAt(place)) ? place : undefined;
  // Until the share is open, only the file's name tells.
  return known === undefined && (await isAt(path)) && (await isSpelledSo(engine, path)) ? path : null;
}

/** The share alone knows whether it has the note here under another name. */
export function isForClosedShare({ manifest, remote }: EngineInternals, revision: IncomingRevision): boolean {
  const { path, bytes, meta } = revision;
  if (!remote.hasShares || !isHidden(revision) || manifest.get(meta.file)?.path != null) return false;
  return remote.placeInShare(path, noteIdIn(path, bytes!)) === undefined;
}

/**
 * A share carries its folder, but for private notes. Those come with the vault, unless something else has the name. So
 * does the deletion of a file that is still as the vault had it.
 */
export async function isLeftToShare(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { path, bytes, meta } = revision;
  if (bytes === null) return !(await isOfVault(engine, revision));
  if (!isMarkdownPath(path) || checkNoteAdmission(bytes).ok) return true;
  const known = engine.manifest.get(meta.file);
  return known ? isElsewhere(engine, known) : (await engine.vault.fs.stat(path)) !== null;
}

export function isHidden({ path, bytes }: IncomingRevision): boolean {
  return bytes !== null && isHiddenNote(path, bytes);
}

/**
 * Another device of the owner has moved a file into a shared folder. Here it follows with all that was written meanwhile.
 * Nobody else gets at what lies outside.
 */
export async function isBroughtHere(
  { manifest, remote, options }: EngineInternals,
  received: WaitingRevision["received"],
  { path, bytes, meta: { file } }: IncomingRevision,
): Promise<boolean> {
  const noteId = bytes && noteIdIn(path, bytes);
  if (noteId === null || manifest.get(file) || manifest.at(path) || !remote.isByOwner(received)) return false;
  return (await options.before?.bring(file, path, noteId)) ?? false;
}

/** Nobody asks for a file that is the same here, or that this engine knows. */
export async function whatWasAgreedBefore(
  engine: EngineInternals,
  { path, bytes, meta: { file, contentHash } }: IncomingRevision,
): Promise<AgreedBefore | null> {
  const { manifest, options } = engine;
  const isNew = bytes !== null && manifest.get(file)?.serverRevId == null;
  if (!isNew || manifest.at(path)?.contentHash === contentHash) return null;
  const agreed = options.before
    ? await options.before.agreedOn(file, path, contentHash)
    : await agreedInShare(engine, path, contentHash);
  if (!agreed?.isGone) return agreed;
  return { ...agreed, isGone: !manifest.hasLike(noteIdIn(path, bytes), contentHash) };
}

/** The same of a file that the vault brings anew, since its owner shares the folder no longer. */
async function agreedInShare(
  { remote, vault }: EngineInternals,
  path: string,
  theirs: string,
): Promise<AgreedBefore | null> {
  const bytes = remote.hasShares && !remote.isInSharedFolder(path) ? await remote.sharedContent(path) : null;
  if (!bytes) return null;
  const contentHash = await hashOf(bytes);
  const agreed = { contentHash, bytes: null, isGone: (await vault.fs.stat(path)) === null };
  if (theirs === contentHash) return { ...agreed, theirs: "earlier" };
  const { versions } = await remote.historyAt(path).catch(() => NO_HISTORY);
  const [agreedAt, theirsAt] = [versions.indexOf(contentHash), versions.indexOf(theirs)];
  if (agreedAt < 0) return { ...agreed, theirs: "unknown" };
  return theirsAt > agreedAt ? { ...agreed, theirs: "earlier" } : { ...agreed, bytes, theirs: "later" };
}

/** The vault has the file at a path under this number from now on. */
export async function takeNumber({ manifest }: EngineInternals, path: string, file: string): Promise<void> {
  const entry = manifest.at(path);
  if (!entry || entry.serverRevId !== null || manifest.get(file)) return;
  const files = new Map([
    [entry.file, null],
    [file, { ...entry, file }],
  ]);
  await manifest.write({ files });
}

/** Not every disk tells letter case apart. */
async function isSpelledSo({ vault }: EngineInternals, path: string): Promise<boolean> {
  for await (const entry of vault.fs.list(folderOf(path))) if (entry.path === path) return true;
  return false;
}

/**
 * Whether a deletion is the vault's to tell although a share has the folder: somebody has deleted a file that is still here
 * as they had it, or it lies at another place there by now.
 */
async function isOfVault(
  { manifest, vault }: EngineInternals,
  { path, meta: { file, moved, movedTo } }: IncomingRevision,
): Promise<boolean> {
  const last = manifest.get(manifest.head(path)?.file ?? "");
  if (last?.serverPath !== path) return true;
  if (last.file !== file || moved || movedTo || last.conflict) return false;
  return (await lookAtFile(vault.fs, path))?.contentHash === last.baseHash;
}
