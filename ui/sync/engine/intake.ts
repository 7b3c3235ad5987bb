import { isInFolder } from "../../../shared/fs/paths";
import type { ApplyResult, IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { areAlike, syncedFileKind } from "../../records/sync/path-kinds";
import { noteBeside } from "../../vault/fs/classification";
import { settleHomeless } from "../apply/apply-revision";
import { hasNoteAt } from "../apply/note-identity";
import { neverSent } from "../safety/manifest-entry";
import { areNamesOpen } from "./give-way";
import type { RevisionState, WaitingItem, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { deleteAgain } from "./lost-deletions";
import { joinInShare } from "./moved-out";
import { goesAfterNote } from "./outgoing";
import { settleAgreement } from "./resolve";
import { filesAt, outgoingFor, rememberTakenAway, takeRevision } from "./take-revision";
import { nextUnfinishedReport } from "./unfinished-reports";
import { nextValueReview } from "./value-clashes";
import { isBehindShare } from "./vault-or-share";
import type { Work } from "./work";

/** Files that are new here are taken in together: the disk takes about as long for one as for all of them. */
const NEW_FILES_AT_ONCE = 64;
const NEW_BYTES_AT_ONCE = 4 * 1024 * 1024;

/** What is to be done with the first of all that came, unless everything there has to wait. */
export function nextIncoming(engine: EngineInternals): Work | null {
  const items = firstReady(engine);
  if (items.length === 0) return null;
  return async () => {
    const taken = await Promise.allSettled(items.map((item) => take(engine, item)));
    for (const result of taken) if (result.status === "rejected") throw result.reason;
  };
}

/** What has come for one of these files, wherever that stands, unless it has to wait. */
export function nextIncomingOf(engine: EngineInternals, files: ReadonlySet<string>): Work | null {
  const isOpen = areNamesOpen(engine);
  for (const item of engine.incoming.ready((revision) => stateOf(engine, revision, isOpen))) {
    if (item.kind === "revision" && item.file !== null && files.has(item.file)) return () => take(engine, item);
  }
  return null;
}

/** The first that can be dealt with. If it is a file that is new here, the new ones right after it go along. */
function firstReady(engine: EngineInternals): readonly WaitingItem[] {
  const found: WaitingItem[] = [];
  const paths: string[] = [];
  let room = NEW_BYTES_AT_ONCE;
  const isOpen = areNamesOpen(engine);
  for (const item of engine.incoming.ready((revision) => stateOf(engine, revision, isOpen))) {
    const file = newFileOf(engine, item);
    // One may have the name of the other one's folder.
    const isNear = (path: string) => isInFolder(path, file!.path) || isInFolder(file!.path, path);
    const isApart = file !== null && !paths.some((path) => areAlike(path, file.path) || isNear(path));
    if (found.length > 0 && !isApart) break;
    found.push(item);
    if (!file) break;
    paths.push(file.path);
    room -= file.bytes?.length ?? 0;
    if (room <= 0 || found.length === NEW_FILES_AT_ONCE) break;
  }
  return found;
}

/** What comes with an item that has nothing to do with anything that this device knows. */
function newFileOf({ manifest, options }: EngineInternals, item: WaitingItem): IncomingRevision | null {
  // What the owner of a shared folder had there before decides about each file.
  if (item.kind !== "revision" || item.opened?.kind !== "opened" || options.before) return null;
  const { path, bytes, meta } = item.opened.revision;
  // A report has to do with the file that it is about.
  if (bytes === null || syncedFileKind(path) === "conflict-report") return null;
  const isKnown = manifest.get(meta.file) || manifest.at(path) || manifest.head(path) || manifest.head(meta.file);
  return isKnown ? null : item.opened.revision;
}

function stateOf(
  engine: EngineInternals,
  { received, file, opened }: WaitingRevision,
  areNamesOpen: boolean,
): RevisionState {
  const { missing, outbox, resting, longFiles, manifest, worklist } = engine;
  const files = filesAt(engine, received.path, file);
  const isResting = resting.has(received.revId);
  const isReady =
    opened !== null &&
    !isResting &&
    !(areNamesOpen && files.some((other) => worklist.dirty.has(other))) &&
    !files.some((other) => missing.has(other)) &&
    !isBehindShare(engine, { received, opened }) &&
    // Nobody knows yet what lies there.
    ![received.path, ...files.map((other) => manifest.get(other)?.path ?? "")].some((at) => longFiles.isReading(at)) &&
    !outgoingFor(engine, received.path, files).some((other) => outbox.mayHaveArrived(other));
  const concerns = [received.path, ...files];
  // What somebody has just connected leaves only once all has met.
  const isLeftBehind = isResting && !engine.firstMeeting.isOpen;
  return {
    concerns,
    isReady,
    isResting: isLeftBehind,
    note: goesAfterNote(engine, received.path) ? noteBeside(received.path) : null,
  };
}

async function take(engine: EngineInternals, item: WaitingItem): Promise<void> {
  if (item.kind === "revision") return takeRevision(engine, item);
  const { incoming, manifest, remote } = engine;
  if (item.kind === "page") {
    await remote.acknowledge(item.catchUpId, !engine.setAside.hasSkipped);
    return incoming.remove(item);
  }
  // The server has lost them. They go up again.
  const files = item.missingLocal.flatMap((path) => {
    const entry = manifest.get(manifest.head(path)?.file ?? "");
    // One that has no name here has no content here either. Whoever has it sends it.
    const isNameless = entry?.path === null && entry.staysAt === null;
    return entry && !isNameless ? [[entry.file, { ...entry, mustSend: true } as const] as const] : [];
  });
  if (files.length > 0) await manifest.write({ files: new Map(files) });
  deleteAgain(engine, item.missingLocal);
  if (engine.firstMeeting.isOpen) {
    await engine.options.onFirstMeeting?.();
    await engine.firstMeeting.end();
  }
  incoming.remove(item);
  engine.downloads.retain((revId) => incoming.revision(revId) !== undefined);
  engine.line = "live";
  engine.sendNow();
}

/** What nobody but this device has to tell: conflicts that are over, and files that were deleted elsewhere. */
export function nextSettlement(engine: EngineInternals): Work | null {
  const { handedOver, worklist, incoming, missing, manifest, resting, line } = engine;
  const isFree = (file: string) =>
    !incoming.concerns(null, file) && !missing.has(file) && !manifest.outgoing(file) && !resting.has(file);
  for (const file of worklist.agreed) if (isFree(file)) return settle(engine, file, settleAgreement);
  const review = nextValueReview(engine, isFree);
  if (review) return review;
  if (line !== "live") return null;
  for (const file of worklist.homeless) {
    // Where it lives now, a share tells.
    if (isFree(file) && !handedOver.has(file) && !isSetAside(engine, file)) return settle(engine, file, settleLost);
  }
  return nextUnfinishedReport(engine);
}

/** Whether something came of a file that this device can't use: then nobody has deleted it. */
function isSetAside({ addressing, manifest, setAside }: EngineInternals, file: string): boolean {
  const path = addressing === "by-file" ? manifest.get(file)?.path : null;
  return setAside.skippedFiles().includes(file) || (path != null && setAside.has(path));
}

/** Another device may have moved it into a shared folder, where what was written here joins it. */
async function settleLost(engine: EngineInternals, entry: ManifestEntry): Promise<ApplyResult> {
  if (await isBackFromShare(engine, entry)) {
    await engine.manifest.write({ files: new Map([[entry.file, neverSent(entry)]]) });
    return { kind: "applied" };
  }
  const result = await settleHomeless(engine, entry, await joinInShare(engine, entry));
  rememberTakenAway(engine, entry);
  return result;
}

/**
 * Whether somebody has moved a file into a shared folder here and back, before this engine looked: then the others have it in
 * that folder alone, and another one may have its place.
 */
async function isBackFromShare({ remote, vault }: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { file, path, noteId, conflict, applying } = entry;
  if (path === null || noteId === null || conflict || applying) return false;
  // The folder is just telling the others.
  if (remote.underwayInShare(file) === "deletion") return true;
  const place = remote.placeInShare(path, null, file);
  return place != null && place !== path && !(await hasNoteAt(vault.fs, place, noteId));
}

function settle(engine: EngineInternals, file: string, work: typeof settleAgreement): Work {
  return async () => {
    const result: ApplyResult | null = await engine.guard(file, () => work(engine, engine.manifest.get(file)!));
    if (result?.kind === "retry") engine.lookNow(result.look);
  };
}
