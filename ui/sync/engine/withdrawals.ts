import { isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import type { SyncConflictRecord } from "../../records/sync/conflict";
import { LONGEST_READ_BYTES } from "../../records/sync/constants";
import type { Doubt, ManifestEntry } from "../../records/sync/manifest";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { areOtherNotes, noteIdIn } from "../apply/note-identity";
import { canBeMarked, isTakenBack, noteOf } from "../apply/secrecy";
import { isNewer } from "../safety/manifest-entry";
import { acceptedContent } from "./accepted-content";
import { markSecret } from "./file-marks";
import type { EngineInternals } from "./internals";
import { placeOf } from "./progress";
import { WithheldError } from "./remote";
import { UNDECIDED_TRIES } from "./resting";
import { sealDeletion } from "./seal";
import type { Work } from "./work";

/** What becomes of a file for which an owner has these reasons: nobody new is to get it. */
const TAKEN_BACK: readonly ShareRefusal[] = ["private-note", "private-asset", "personal-inbox"];

/** The same for what belongs to a private note. */
const PRIVATE_WITH_NOTE: readonly ShareRefusal[] = ["private-asset", "sidecar-owner-unavailable"];

/**
 * Takes a file off the server that its owner keeps to themselves by now. Else whoever is invited later would get it as it
 * was before.
 */
export function nextWithdrawal(engine: EngineInternals): Work | null {
  const { withheld, manifest, remote, incoming, missing, worklist, resting } = engine;
  if (!remote.mayWithdraw) return null;
  for (const file of worklist.doubtful) {
    const { doubt } = manifest.get(file)!;
    const settle = doubt === "shown" ? settlePicture : settleNote;
    // Where a note went that is gone, the vault may be about to find.
    const isUnseen = () => doubt === "gone" && engine.options.before?.isLooking() === true;
    if (!missing.has(file) && !resting.has(file) && !isUnseen())
      return () => engine.guard(file, () => settle(engine, file));
  }
  for (const [file, reason] of withheld) {
    const entry = manifest.get(file);
    // A picture is as it was: only the note that shows it has changed.
    const isChanged = worklist.dirty.has(file) || reason === "private-asset";
    const isKept = TAKEN_BACK.includes(reason) && isChanged && !entry?.isWithdrawn;
    if (!entry || !isKept || entry.path === null || !isWithOthers(engine, entry)) continue;
    const isBusy = manifest.outgoing(file) !== undefined || missing.has(file);
    if (!isBusy && !incoming.concerns(entry.serverPath, file)) return () => withdraw(engine, entry);
  }
  return null;
}

/**
 * Finds what a note shows as soon as it is private. Until there is a line, somebody may delete or rename any of that, here or
 * elsewhere.
 */
export function nextDoubt(engine: EngineInternals): Work | null {
  const { line, manifest, missing, resting, worklist } = engine;
  for (const file of line === "live" ? [] : worklist.doubtful) {
    const isDue = manifest.get(file)!.doubt === "hidden" && !missing.has(file) && !resting.has(file);
    if (isDue) return () => engine.guard(file, () => noteShown(engine, file, "noted"));
  }
  return null;
}

/** A note may be private by now that the others have. Whose the files are that it shows is to be found out. */
export async function doubtNote(engine: EngineInternals, file: string): Promise<void> {
  const { manifest, remote } = engine;
  const entry = remote.mayWithdraw ? manifest.get(file) : undefined;
  if (entry && isWithOthers(engine, entry)) await setDoubts(engine, [[file, "hidden"]]);
}

function setDoubts(
  { manifest }: EngineInternals,
  doubts: readonly (readonly [string, Doubt | undefined])[],
): Promise<void> {
  const entryWith = ([file, doubt]: (typeof doubts)[number]) => {
    const entry = manifest.get(file);
    return entry ? [[file, { ...entry, doubt }] as const] : [];
  };
  return manifest.write(() => ({ files: new Map(doubts.flatMap(entryWith)) }));
}

/**
 * Finds the files that are to be taken back with a note, if it is private by now. Null, since that doesn't tell whether the
 * note may leave.
 */
async function settleNote(engine: EngineInternals, file: string): Promise<null> {
  const { doubt, noteId } = engine.manifest.get(file)!;
  const isHidden = doubt !== "gone" || (await engine.options.before?.isNotePrivateOutside(noteId!));
  if (isHidden) return noteShown(engine, file, undefined);
  await setDoubts(engine, [[file, undefined]]);
  return null;
}

async function noteShown(engine: EngineInternals, note: string, doubt: Doubt | undefined): Promise<null> {
  const entry = engine.manifest.get(note)!;
  const texts = await textsOf(engine, entry);
  // Whoever is invited later would find there what others have deleted.
  if (texts && doubt === undefined) await engine.options.shownFiles!.hideDeleted(texts);
  const pictures = await shownWhenShared(engine, entry, texts);
  await setDoubts(engine, [[note, doubt], ...pictures.map((picture) => [picture, "shown"] as const)]);
  return null;
}

/** Takes a picture back, unless a note for others shows it. Null if it stays with its owner. */
async function settlePicture(engine: EngineInternals, file: string): Promise<true | null> {
  const { path } = engine.manifest.get(file)!;
  const isForOthers = path === null || (await engine.options.shownFiles!.isShownToOthers(path));
  if (!isForOthers) {
    await markSecret(engine, file);
    engine.longFiles.forget(file);
    engine.withheld.set(file, "private-asset");
  }
  await setDoubts(engine, [[file, undefined]]);
  return isForOthers || null;
}

/**
 * The pictures that stood in a note when the others had it, and do so still. Whatever else it mentions stays with them. What
 * stands beside it is taken back at once.
 */
async function shownWhenShared(
  engine: EngineInternals,
  entry: ManifestEntry,
  texts: Texts,
): Promise<readonly string[]> {
  const { manifest, withheld } = engine;
  const pictures = new Set(await picturesIn(engine, entry, texts));
  for (const other of [...manifest.entries()]) {
    const isBeside = other.file !== entry.file && noteOf(engine, placeOf(other)) === placeOf(entry);
    if (!isBeside || other.size > LONGEST_READ_BYTES || !isWithOthers(engine, other)) continue;
    for (const place of await picturesIn(engine, other, await textsOf(engine, other))) pictures.add(place);
    if (other.path !== null) withheld.set(other.file, "private-asset");
  }
  const takenBack = isTakenBack(engine, entry) ? entry.serverRevId : null;
  // Somebody else has made it since, and it was never in what the others saw.
  const isLater = ({ serverRevId }: ManifestEntry) =>
    takenBack !== null && serverRevId !== null && isNewer(serverRevId, takenBack);
  // Whichever version somebody chooses is to be taken back, too.
  const isTheirs = (picture: ManifestEntry) => picture.conflict !== null || isWithOthers(engine, picture);
  return [...pictures]
    .flatMap((place) => (canBeMarked(place) && manifest.at(place)) || [])
    .filter((picture) => isTheirs(picture) && !isLater(picture))
    .map(({ file }) => file);
}

/**
 * Whether notes are yet to be looked at that may be private by now. Until then, nobody knows whose the pictures in them are.
 */
export function hasDoubtfulNotes({ manifest, missing, remote, resting, worklist }: EngineInternals): boolean {
  if (!remote.mayWithdraw) return false;
  // One that isn't where it was may be found elsewhere in a moment.
  if ([...missing.keys()].some((file) => isMarkdownPath(manifest.get(file)?.path ?? ""))) return true;
  const refused = new Set(resting.refused(UNDECIDED_TRIES));
  return [...worklist.doubtful].some((file) => manifest.get(file)!.doubt !== "shown" && !refused.has(file));
}

/** What stood in a note, or on its canvas, when the others saw it last, and does so still if it is here. */
async function picturesIn(engine: EngineInternals, entry: ManifestEntry, texts: Texts): Promise<readonly string[]> {
  if (!texts) return [];
  const { shownFiles } = engine.options;
  const [now, before] = await Promise.all(texts.map((bytes) => shownFiles!.shownIn(placeOf(entry), bytes)));
  return [...now!].flatMap(([path, isPicture]) => (isPicture && before!.get(path) ? path : []));
}

/** What a file holds now, and did when the others saw it last. */
type Texts = readonly Uint8Array[] | null;

async function textsOf(engine: EngineInternals, entry: ManifestEntry): Promise<Texts> {
  const { options, vault } = engine;
  const shared = await acceptedContent(engine, entry.file, entry.serverRevId);
  // One that can't be read now goes on showing what it did.
  const text = entry.path === null ? shared : await readOrNull(vault.fs, entry.path).catch(() => shared);
  // Once it was taken back, it may mention whatever the others have.
  return text && options.shownFiles && (shared || !isTakenBack(engine, entry)) ? [text, shared ?? text] : null;
}

/** Goes on with the pictures that were yet to be taken back as the application ended. */
export function resumeWithdrawals(engine: EngineInternals): void {
  const { manifest, remote, withheld, worklist } = engine;
  for (const file of remote.mayWithdraw ? worklist.secret.keys() : []) {
    if (isWithOthers(engine, manifest.get(file)!)) withheld.set(file, "private-asset");
  }
}

/** Others may see a note again. What is private with such notes needn't wait for its next turn. */
export function releaseWhatNotesShow({ withheld, resting }: EngineInternals): void {
  for (const [file, reason] of withheld) if (PRIVATE_WITH_NOTE.includes(reason)) resting.delete(file);
}

async function withdraw(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, path, serverPath } = entry;
  // Another file may have come to this number, or the owner has changed their mind.
  const reasons = engine.withheld.get(file) === "private-asset" ? PRIVATE_WITH_NOTE : TAKEN_BACK;
  if (!reasons.includes((await refusalOf(engine, file, path!)) ?? "unreadable")) {
    engine.withheld.delete(file);
    return engine.lookNow([path!]);
  }
  const baseRevId = revisionThere(entry)!;
  await sealDeletion(engine, { entry, path: serverPath ?? path!, baseRevId, withdrawn: true });
  engine.sendNow();
}

/** Why a file may not leave as it is now; null if it may, or isn't there. */
export async function refusalOf(
  { manifest, remote, vault }: EngineInternals,
  file: string,
  path: string,
): Promise<ShareRefusal | null> {
  try {
    const bytes = await vault.fs.read(path);
    // Another note may have its place by now, and be private.
    if (areOtherNotes(manifest.get(file)?.noteId ?? null, noteIdIn(path, bytes))) return null;
    await remote.sealContent({ file, path, bytes });
    return null;
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    if (error instanceof WithheldError) return error.code;
    throw error;
  }
}

/** Whether the server gives a file to whoever comes, as its owner had shared it. */
function isWithOthers({ manifest }: EngineInternals, entry: ManifestEntry): boolean {
  const { file, serverPath, conflict } = entry;
  const revId = revisionThere(entry);
  if (conflict ? !isKeptHere(conflict) : serverPath === null || revId === CARRIED_REVISION) return false;
  const head = manifest.head(file);
  return revId !== null && (head?.file !== null || head.revId !== revId);
}

/** The server alone has the other version of a long video, until somebody has chosen. */
function isKeptHere({ remote, evidenceRefs }: SyncConflictRecord): boolean {
  return remote !== null && evidenceRefs?.incomingBytesRef !== undefined;
}

/** What the server has of a file, as far as this device knows. In a conflict, that is the version that comes from others. */
function revisionThere({ serverRevId, conflict }: ManifestEntry): string | null {
  return conflict?.remoteRevId ?? serverRevId;
}
