import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { LONGEST_READ_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { isTakenBack, noteOf } from "../apply/secrecy";
import { isNewer } from "../safety/manifest-entry";
import { acceptedContent } from "./accepted-content";
import { markSecret } from "./file-marks";
import type { EngineInternals } from "./internals";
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
  const { withheld, manifest, remote, incoming, missing, worklist, doubtfulPictures, resting } = engine;
  if (!remote.mayWithdraw) return null;
  for (const [file, takenBack] of doubtfulPictures) {
    if (!resting.has(file)) return () => holdPicture(engine, file, takenBack);
  }
  const note = doubtfulNotes(engine).find(({ file }) => !missing.has(file) && !resting.has(file));
  if (note) return () => engine.guard(note.file, () => judgeNote(engine, note));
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
 * Finds what others have and what its owner takes back with a note: what stands beside it, and the pictures that stood in
 * it and that only private notes show by now. Whatever else such a note mentions stays with the others.
 */
export async function holdWhatNoteShows(engine: EngineInternals, note: string): Promise<void> {
  const { manifest, remote, withheld } = engine;
  const { path = null, serverRevId = null } = manifest.get(note) ?? {};
  const wasShared = serverRevId !== null || engine.deletedByOthers.has(note);
  if (!remote.mayWithdraw || path === null || !wasShared) return;
  const takenBack = isTakenBack(engine, manifest.get(note)!) ? serverRevId : null;
  const pictures = new Set(await picturesOf(engine, note));
  for (const entry of [...manifest.entries()]) {
    const isBeside = entry.path !== null && entry.path !== path && noteOf(engine, entry.path) === path;
    if (!isBeside || entry.size > LONGEST_READ_BYTES || !isWithOthers(engine, entry)) continue;
    const reason = await refusalOf(engine, entry.file, entry.path!);
    if (reason === null || !PRIVATE_WITH_NOTE.includes(reason)) continue;
    for (const place of await picturesOf(engine, entry.file)) pictures.add(place);
    withheld.set(entry.file, "private-asset");
  }
  for (const place of pictures) await holdAt(engine, place, takenBack);
  // What it shows from now on may be anybody's.
  engine.deletedByOthers.delete(note);
}

async function holdAt(engine: EngineInternals, place: string, takenBack: string | null): Promise<void> {
  const { file } = engine.manifest.at(place) ?? {};
  if (file !== undefined) await holdPicture(engine, file, takenBack);
}

/**
 * Notes that don't leave as they are, and of which nobody knows yet if they are private by now: somebody is asked about them,
 * since a locked one joins nothing, or they have gone from the folder.
 */
function doubtfulNotes({ judgedNotes, manifest, worklist }: EngineInternals): readonly ManifestEntry[] {
  const gone = [...worklist.leaving]
    .map((file) => manifest.get(file)!)
    .filter(({ noteId, serverRevId }) => noteId !== null && serverRevId !== null);
  return [...manifest.summary().conflicts, ...gone].filter(
    ({ file, path, serverPath, contentHash }) =>
      isMarkdownPath(path ?? serverPath ?? "") && judgedNotes.get(file) !== contentHash,
  );
}

async function judgeNote(engine: EngineInternals, { file, path, noteId, contentHash }: ManifestEntry): Promise<void> {
  if (path === null) {
    const isPrivate = noteId !== null && (await engine.options.before?.isNotePrivateOutside(noteId));
    if (isPrivate) for (const place of await picturesOf(engine, file)) await holdAt(engine, place, null);
  } else {
    const reason = await refusalOf(engine, file, path);
    if (reason !== null && TAKEN_BACK.includes(reason)) await holdWhatNoteShows(engine, file);
  }
  engine.judgedNotes.set(file, contentHash);
}

/**
 * Whether notes that others have changed here, and nobody has looked yet if they are private by now. Until then, nobody knows
 * whose the pictures in them are.
 */
export function hasDoubtfulNotes(engine: EngineInternals): boolean {
  const { manifest, missing, remote, resting, withheld, worklist } = engine;
  if (!remote.mayWithdraw) return false;
  // One that isn't where it was may be found elsewhere in a moment.
  if ([...missing.keys()].some((file) => isMarkdownPath(manifest.get(file)?.path ?? ""))) return true;
  const refused = new Set(resting.refused(UNDECIDED_TRIES));
  if (doubtfulNotes(engine).some(({ file }) => !refused.has(file))) return true;
  for (const file of worklist.dirty) {
    const { path, serverRevId } = manifest.get(file)!;
    const isNew = serverRevId === null && !engine.deletedByOthers.has(file);
    const isKnown = isNew || withheld.has(file) || refused.has(file);
    if (path !== null && isMarkdownPath(path) && !isKnown && !manifest.outgoing(file)) return true;
  }
  return false;
}

/** Takes a picture back if only private notes show it by now, as soon as anybody can tell. */
async function holdPicture(engine: EngineInternals, file: string, takenBack: string | null): Promise<void> {
  const { doubtfulPictures, resting, withheld } = engine;
  // Also if the storage fails, it is tried again.
  doubtfulPictures.set(file, takenBack);
  try {
    if (await isToBeTakenBack(engine, file, takenBack)) {
      await markSecret(engine, file);
      engine.longFiles.forget(file);
      withheld.set(file, "private-asset");
    }
    doubtfulPictures.delete(file);
  } catch (error) {
    if (!isErrorNamed(error, "UndecidedError")) throw error;
    resting.add(file);
  }
}

async function isToBeTakenBack(engine: EngineInternals, file: string, takenBack: string | null): Promise<boolean> {
  const entry = engine.manifest.get(file);
  // Whichever version somebody chooses is to be taken back, too.
  if (!entry || entry.path === null || !(entry.conflict || isWithOthers(engine, entry))) return false;
  // Somebody else has made it since, and it was never in what the others saw.
  if (takenBack !== null && entry.serverRevId !== null && isNewer(entry.serverRevId, takenBack)) return false;
  return engine.options.shownFiles!.isShownInPrivate(entry.path);
}

/** What stood in a note, or on its canvas, when the others saw it last, and does so still if it is here. */
async function picturesOf(engine: EngineInternals, note: string): Promise<readonly string[]> {
  const { manifest, options, vault } = engine;
  const entry = manifest.get(note)!;
  const shared = await acceptedContent(engine, note, entry.serverRevId);
  const path = entry.path ?? entry.serverPath!;
  const text = entry.path === null ? shared : await readOrNull(vault.fs, path);
  // Once it was taken back, it may mention whatever the others have.
  const isKnown = shared !== null || isWithOthers(engine, entry) || engine.deletedByOthers.has(note);
  if (!text || !options.shownFiles || !isKnown) return [];
  const [now, before] = await Promise.all(
    [text, shared ?? text].map((bytes) => options.shownFiles!.shownIn(path, bytes)),
  );
  return [...now!].flatMap(([path, isPicture]) => (isPicture && before!.get(path) ? path : []));
}

/** Others may see a note again. What is private with such notes needn't wait for its next turn. */
export function releaseWhatNotesShow({ withheld, resting }: EngineInternals): void {
  for (const [file, reason] of withheld) if (PRIVATE_WITH_NOTE.includes(reason)) resting.delete(file);
}

async function withdraw(engine: EngineInternals, entry: ManifestEntry): Promise<void> {
  const { file, path, serverPath, serverRevId } = entry;
  // Another file may have come to this number, or the owner has changed their mind.
  const reasons = engine.withheld.get(file) === "private-asset" ? PRIVATE_WITH_NOTE : TAKEN_BACK;
  if (!reasons.includes((await refusalOf(engine, file, path!)) ?? "unreadable")) {
    engine.withheld.delete(file);
    return engine.lookNow([path!]);
  }
  await sealDeletion(engine, { entry, path: serverPath!, baseRevId: serverRevId!, withdrawn: true });
  engine.sendNow();
}

/** Why a file may not leave as it is now; null if it may, or isn't there. */
export async function refusalOf(
  { remote, vault }: EngineInternals,
  file: string,
  path: string,
): Promise<ShareRefusal | null> {
  try {
    await remote.sealContent({ file, path, bytes: await vault.fs.read(path) });
    return null;
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    if (error instanceof WithheldError) return error.code;
    throw error;
  }
}

/** Whether the server gives a file to whoever comes, as its owner had shared it. */
function isWithOthers({ manifest }: EngineInternals, { file, serverPath, serverRevId, conflict }: ManifestEntry) {
  if (serverPath === null || serverRevId === null || serverRevId === CARRIED_REVISION || conflict) return false;
  const head = manifest.head(file);
  return head?.file !== null || head.revId !== serverRevId;
}
