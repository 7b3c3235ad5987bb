import { fileChangedError } from "../../../shared/fs/errors";
import { hashOfFile } from "../../../shared/json/digest";
import { jsonEqual } from "../../../shared/json/values";
import type { IncomingRevision } from "../../records/sync/apply";
import type { ConflictResolutionRequest, ConflictResolutionResult } from "../../records/sync/conflict-resolution";
import type { ConflictReview, ReviewedValue } from "../../records/sync/conflict-review";
import type { ManifestEntry, ValueClash } from "../../records/sync/manifest";
import type { PassedClashes } from "../../records/sync/passed-clashes";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { differs, keptValue } from "../apply/clashing-values";
import { areOtherNotes, noteIdIn } from "../apply/note-identity";
import { rewrite } from "../apply/private-note";
import { namesOnTheWay, readMember, writeMember } from "../merge/member-values";
import { conflictIdOf } from "../safety/conflict-state";
import { keptBytes } from "../safety/kept-bytes";
import { type ClashingEntry, hasOpenValues } from "../safety/manifest-entry";
import { releaseBases } from "../safety/release-bases";
import { isWithheld } from "./file-marks";
import { isCarriedByShare } from "./handover";
import type { EngineInternals } from "./internals";
import type { Work } from "./work";

// Values that were changed here and elsewhere at the same time. The file has those of the others, and syncs on: only the
// question which ones were meant waits, on the device whose own have gone.

/** Looks whether somebody has given a file's values anew, after it has changed. */
export function nextValueReview(engine: EngineInternals, isFree: (file: string) => boolean): Work | null {
  const { joining, manifest, worklist } = engine;
  for (const file of worklist.clashing) {
    const entry = manifest.get(file)!;
    if (!hasOpenValues(entry) || joining.has(file) || !isFree(file)) continue;
    if (entry.path !== null && !asksHere(engine, entry)) return workOn(engine, file, () => leave(engine, entry));
    if (!isLookedAt(engine, entry)) continue;
    if (entry.clashes.seenHash !== entry.contentHash) return workOn(engine, file, () => review(engine, entry));
  }
  return nextPassedHere(engine, isFree);
}

/** Nobody would find out what has come to the place of a file that the person has sync ignore. */
function isLookedAt({ isSyncedHere }: EngineInternals, { path }: ManifestEntry): boolean {
  return path === null || isSyncedHere(path);
}

/**
 * What a file holds. Null if that isn't what was seen there last: somebody may have put another one in its place, which has
 * answered nothing. The next look tells.
 */
async function readAsSeen(engine: EngineInternals, { path, contentHash }: ManifestEntry): Promise<Uint8Array | null> {
  const bytes = await readOrNull(engine.vault.fs, path!);
  if (bytes && (await hashOfFile(bytes)) === contentHash) return bytes;
  engine.lookNow([path!]);
  return null;
}

/** What may keep the file from leaving stays as it was: nothing here asks about that. */
function workOn(engine: EngineInternals, file: string, run: () => Promise<void>): Work {
  return () => engine.guard(file, () => run().then(() => null));
}

/** Whether this engine has a file, and not its vault or a shared folder. What a folder doesn't take, the vault has. */
function asksHere(engine: EngineInternals, entry: ManifestEntry): boolean {
  if (!engine.options.before) return !isCarriedByShare(engine, entry);
  return !engine.remote.isReadOnly && !isWithheld(engine, entry.file);
}

async function leave(engine: EngineInternals, entry: ClashingEntry): Promise<void> {
  await passOn(engine, entry);
  await keepOnly(engine, entry, []);
}

/** The file may have gone to a shared folder, or come from one: whoever has it next goes on asking. */
export async function passOn(engine: EngineInternals, entry: ClashingEntry): Promise<void> {
  if (engine.options.before || engine.remote.hasShares) await askAgain(engine, entry);
}

/** Whoever has the file next goes on asking, also if this device forgets it and has it come anew. */
export async function askAgain(engine: EngineInternals, { file, noteId, clashes }: ClashingEntry): Promise<void> {
  const { id, values } = clashes;
  await engine.passedClashes.pass({ id, file, noteId, values }, (ref) => keptBytes(engine, ref));
}

/**
 * Another note comes under the number of one about whose values somebody is asked, as when two are exchanged of which one has no
 * id. The question stays with its note, which only its id tells by then.
 */
export async function askWhereItGoes(
  engine: EngineInternals,
  entry: ManifestEntry | undefined,
  { path, bytes }: IncomingRevision,
): Promise<void> {
  if (!entry || !hasOpenValues(entry) || entry.noteId === null || !bytes) return;
  if (noteIdIn(path, bytes) !== entry.noteId) await askAgain(engine, { ...entry, file: "" });
}

/** Takes up what was asked about a file that has come here. */
function nextPassedHere(engine: EngineInternals, isFree: (file: string) => boolean): Work | null {
  const { manifest, passedClashes } = engine;
  for (const passed of passedClashes.all()) {
    const { file, noteId } = passed;
    // A new file without an id may have the note's number by now.
    const notes = [...manifest.withNoteId(noteId)].filter(({ path }) => path !== null);
    const isHere = (entry: ManifestEntry | undefined) =>
      entry?.path != null &&
      (notes.length > 0 ? notes.includes(entry) : !areOtherNotes(entry.noteId, noteId)) &&
      !entry.applying &&
      isFree(entry.file) &&
      !isCopy(engine, entry, file) &&
      asksHere(engine, entry) &&
      isLookedAt(engine, entry);
    const entry = [manifest.get(file), ...notes].find(isHere);
    if (!entry) continue;
    const take = () => takeUp(engine, entry, passed);
    return workOn(engine, entry.file, () => passedClashes.takeUp(passed.id, take));
  }
  return null;
}

/**
 * Whether a note is only a copy of the one about which somebody is asked, which lies here as well, or in the vault and this one
 * in a shared folder, or the other way round. A copy may have no such value, and would end the question.
 */
function isCopy(engine: EngineInternals, { file, path, noteId }: ManifestEntry, meant: string): boolean {
  const { manifest, options, remote } = engine;
  if (file === meant) return false;
  const note = manifest.get(meant);
  if (note?.path != null && note.noteId === noteId) return true;
  if (options.before) return options.livesElsewhere?.({ number: meant, noteId: null, baseHash: null }) === true;
  return remote.hasShares && remote.placeInShare(path!, noteId, meant) != null;
}

/** False if the file isn't what was seen there last. */
async function takeUp(engine: EngineInternals, entry: ManifestEntry, { id, values }: PassedClashes): Promise<boolean> {
  const { manifest, passedClashes, revisions } = engine;
  const { file, path, contentHash, clashes } = entry;
  const bytes = await readAsSeen(engine, entry);
  if (!bytes) return false;
  // Whatever the others have made of it by now, nobody has answered.
  const presentBytesRef = await revisions.putBaseBytes(file, `${id} present values`, bytes);
  const open: ValueClash[] = [];
  for (const { member, localBytesRef } of values) {
    const local = await passedClashes.read(localBytesRef);
    const now = readMember(path!, bytes, member);
    if (!local || !differs(path!, now, readMember(path!, local, member))) continue;
    if (clashes?.values.some((clash) => jsonEqual(clash.member, member))) continue;
    const kept = await revisions.putBaseBytes(file, `${id} local values`, local);
    open.push({ member, localBytesRef: kept, presentBytesRef });
  }
  if (open.length > 0) {
    const asked = {
      id: clashes ? conflictIdOf(clashes.id, id) : id,
      values: [...(clashes?.values ?? []), ...open],
      seenHash: contentHash,
    };
    await manifest.write({ files: new Map([[file, { ...entry, clashes: asked }]]) });
  }
  await releaseBases(engine, file);
  return true;
}

async function review(engine: EngineInternals, entry: ClashingEntry): Promise<void> {
  const bytes = entry.path === null ? null : await readAsSeen(engine, entry);
  if (entry.path !== null && !bytes) return;
  const open: ValueClash[] = [];
  for (const clash of bytes ? entry.clashes.values : []) {
    const present = await keptValue(engine, entry.path!, clash, "present");
    if (jsonEqual(readMember(entry.path!, bytes!, clash.member), present)) open.push(clash);
  }
  await keepOnly(engine, entry, open);
}

/** The values about which somebody is asked. */
export async function inspectValues(engine: EngineInternals, entry: ClashingEntry): Promise<ConflictReview> {
  const bytes = entry.path === null ? null : await readOrNull(engine.vault.fs, entry.path);
  if (!bytes) return { state: "cleared" };
  const values: ReviewedValue[] = [];
  for (const clash of entry.clashes.values) {
    const { member } = clash;
    const local = await keptValue(engine, entry.path!, clash, "local");
    const [incoming, within] = [readMember(entry.path!, bytes, member), namesOnTheWay(bytes, member)];
    if (local !== undefined) values.push({ member, within, local, incoming });
  }
  return { state: "values", values };
}

/** Gives a file the values that it had here, or leaves it as it is. Either way nobody is asked about them any more. */
export async function chooseValues(
  engine: EngineInternals,
  entry: ClashingEntry,
  request: ConflictResolutionRequest,
): Promise<ConflictResolutionResult> {
  const { clashes, path } = entry;
  if (clashes.id !== request.conflictId) {
    return { ...request, kind: "stale-generation", activeConflictId: clashes.id };
  }
  // Sync has missed it there, and may yet find it elsewhere.
  if (path === null && request.resolution === "keep-local") return { ...request, kind: "review-required" };
  const isMeant = ({ member }: ValueClash) => request.member === undefined || jsonEqual(member, request.member);
  const values = request.resolution === "keep-local" ? clashes.values.filter(isMeant) : [];
  const wanted = await Promise.all(
    values.map(async (clash) => {
      const [value, asked] = await Promise.all([
        keptValue(engine, path!, clash, "local"),
        keptValue(engine, path!, clash, "present"),
      ]);
      return { member: clash.member, value, asked };
    }),
  );
  if (wanted.length > 0) {
    const withWanted = (bytes: Uint8Array) => {
      // Another note may have its place by now.
      if (areOtherNotes(entry.noteId, noteIdIn(path!, bytes))) throw fileChangedError();
      return wanted.reduce((file, { member, value, asked }) => {
        // Whoever has given it anew since has answered as well, and last.
        const isAnew = !jsonEqual(readMember(path!, bytes, member), asked);
        return value === undefined || isAnew ? file : writeMember(path!, file, member, value);
      }, bytes);
    };
    const isDone = await rewrite(engine, path!, withWanted);
    engine.lookNow([path!]);
    if (!isDone) return { ...request, kind: "review-required" };
  }
  await keepOnly(
    engine,
    entry,
    clashes.values.filter((clash) => !isMeant(clash)),
  );
  return { ...request, kind: "resolved", report: "missing" };
}

async function keepOnly(engine: EngineInternals, entry: ClashingEntry, values: readonly ValueClash[]): Promise<void> {
  const { file, contentHash } = entry;
  const clashes = values.length > 0 ? { ...entry.clashes, values, seenHash: contentHash } : undefined;
  await engine.manifest.write({ files: new Map([[file, { ...entry, clashes }]]) });
  await releaseBases(engine, file);
}
