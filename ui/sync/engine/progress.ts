import { compareText } from "../../../shared/json/values";
import { MAX_SEALED } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { FileOutboxEntry, OutboxBlockedReason } from "../../records/sync/outbox";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import type { ShareHealth, StartProgress, SyncConflictSummary } from "../../records/sync/sync-status";
import { noteBeside } from "../../vault/fs/classification";
import type { SuppressedPathRecord } from "../safety/set-aside";
import type { EngineInternals } from "./internals";
import type { SyncRemote } from "./remote";
import { UNDECIDED_TRIES } from "./resting";
import { hasPlace } from "./worklist";

/** How far sync is, and which files need a person to go on. */
export interface EngineProgress {
  /** Changes of this device that the server doesn't have yet. */
  readonly pendingLocal: number;
  /** How many of these are files that seem changed, of which nothing is known yet. */
  readonly unseen: number;
  /** How many files are still to be read to find out. */
  readonly unread: number;
  /** Changes of others that aren't in the vault yet: at least one while more may come. */
  readonly pendingRemote: number;
  /** How many of these wait for notes that may never come, such as a canvas whose note was deleted. */
  readonly awaitingNotes?: number;
  /** They wait for somebody to choose a version. */
  readonly conflicts: readonly SyncConflictSummary[];
  /** Changes of others that can't be used here. The rest goes on without them. */
  readonly quarantinedRevisions: readonly { readonly path: string; readonly problem: string }[];
  /** Files of others that this device can't store under their names. */
  readonly unrepresentablePaths: readonly string[];
  /** Files of others that aren't here, since other files here have their names. */
  readonly takenNames: readonly string[];
  /** Files here that aren't sent, since other devices can't store their names. */
  readonly nonPortablePaths: readonly string[];
  /** Files here that aren't sent, since this device's storage hasn't given them for a while. */
  readonly unreadablePaths: readonly string[];
  /** Files that may not leave as they are, such as private notes in a shared folder. */
  readonly withheldFiles: readonly { readonly path: string; readonly reason: ShareRefusal }[];
  /** Files that were changed here, where nobody can change them for the others. */
  readonly changedHere?: readonly string[];
  /** Files that the server doesn't take. */
  readonly blockedUploads: readonly { readonly path: string; readonly reason: OutboxBlockedReason }[];
  /** Long files that don't get to the server, however often they are sent. */
  readonly stuckUploads?: readonly string[];
  /** How many changes of this device wait behind those for which the server has no room. */
  readonly waitingForRoom?: number;
  /** Files that were changed here, and stay here until a change of another device can be used. */
  readonly heldBack?: readonly string[];
  /** How many changes of this device don't move for now, for whichever of these reasons. */
  readonly atRest?: number;
  /** How many of them are deletions that somebody has yet to confirm. */
  readonly undecidedDeletions?: number;
  /** How many files were deleted elsewhere, and stay here until somebody decides. */
  readonly undecidedLeftovers?: number;
  /** This device has no room for what sync has to remember. */
  readonly isOutOfRoom?: true;
  /** What it does before it can say anything of files; missing after that. */
  readonly startup?: StartProgress;
  /** Why nothing goes on: what the engine has to know can't be read, or can't be stored. */
  readonly startFailure?: string;
  /** Of the folders that others have, too, by the ids of their shares. */
  readonly shares?: Readonly<Record<string, ShareHealth>>;
}

/** What is on its way of all that waits. "Syncing" ends once that is nothing. */
export function whatMoves({
  pendingLocal,
  unseen,
  pendingRemote,
  atRest = 0,
  awaitingNotes = 0,
}: Pick<EngineProgress, "pendingLocal" | "unseen" | "pendingRemote" | "atRest" | "awaitingNotes">): Pick<
  EngineProgress,
  "pendingLocal" | "pendingRemote"
> {
  return { pendingLocal: Math.max(unseen, pendingLocal - atRest), pendingRemote: pendingRemote - awaitingNotes };
}

/** Another program may have a file to itself for a moment. */
const NAMED_AFTER_MS = 60_000;
/** By then, a long file was sent for some minutes at least. */
const NAMED_AFTER_ATTEMPTS = 8;
/** What is refused less often may only wait for its note. */
const NAMED_AFTER_REFUSALS = UNDECIDED_TRIES + 1;

export function progressOf(
  engine: EngineInternals,
  { unseen, unread }: Pick<EngineProgress, "unseen" | "unread">,
): EngineProgress {
  const { manifest, worklist, incoming, setAside, line, remote, unreadable, now, isSyncedHere } = engine;
  const { dirty, arriving } = worklist;
  const withheld = [...engine.withheld].filter(([file]) => dirty.has(file) && !arriving.has(file));
  const dirtyCount = remote.isReadOnly ? 0 : dirty.size - arriving.size - withheld.length;
  const outgoing = [...manifest.outbox()];
  const blocked = outgoing.flatMap(({ file, blockedReason: reason }) => (reason ? [{ file, reason }] : []));
  const apart = outgoing.filter(({ file }) => !dirty.has(file));
  const full = blocked.filter(({ reason }) => reason === "storage-full").length;
  const isWaiting = (file: string) =>
    !hasPlace(manifest.get(file)!, full) &&
    !manifest.outgoing(file) &&
    !arriving.has(file) &&
    !engine.withheld.has(file);
  const withoutRoom = full < MAX_SEALED ? [] : [...dirty].filter(isWaiting);
  const waitingForRoom = withoutRoom.length;
  const undecidedDeletions = engine.deletions.isPutOff ? worklist.gone.size : 0;
  const undecidedLeftovers = engine.olderCopy.isPutOff ? worklist.leftovers.size : 0;
  const pathOf = (file: string) => placeOf(manifest.get(file)!);
  const stuck = outgoing.flatMap((entry) => (isStuck(entry, remote) ? entry.file : []));
  const stuckUploads = stuck.map(pathOf);
  const isHeld = (file: string) =>
    dirty.has(file) && !arriving.has(file) && !engine.withheld.has(file) && !manifest.outgoing(file);
  const behindOthers = setAside.list().flatMap(({ path, reason }) => {
    const file =
      reason === "invalid-revision" && (manifest.at(path) ?? manifest.get(manifest.head(path)?.file ?? ""))?.file;
    return file && isHeld(file) ? file : [];
  });
  const takenNames = takenNamesOf(engine);
  // What has such a name here is another file.
  const heldBack = [...new Set(behindOthers)].map(pathOf).filter((path) => !takenNames.has(path));
  const refused = engine.resting.refused(NAMED_AFTER_REFUSALS).filter(isHeld);
  const undecided = undecidedDeletions > 0 ? worklist.gone : [];
  // Somebody may be asked about it in the shared folder that has it from now on.
  const leftToShares = [...dirty].filter((file) => engine.handedOver.isWaiting(file) && isHeld(file));
  const atRest = remote.isReadOnly
    ? 0
    : new Set([...withoutRoom, ...stuck, ...behindOthers, ...refused, ...undecided, ...leftToShares]).size;
  const isChangedHere = (file: string) => !arriving.has(file) && manifest.get(file)!.serverRevId !== null;
  const changedHere = remote.isForNobody ? [...dirty].filter(isChangedHere).map(pathOf).sort(compareText) : [];
  const awaitingNotes = incoming.countAwaitingNotes();
  const pathsOf = (reason: SuppressedPathRecord["reason"]) =>
    setAside.list().filter((record) => record.reason === reason);
  return {
    pendingLocal: dirtyCount + apart.length - blocked.length + unseen,
    unseen,
    unread,
    pendingRemote: Math.max(incoming.size, line === "live" ? 0 : 1),
    conflicts: conflictsOf(engine),
    quarantinedRevisions: pathsOf("invalid-revision")
      .filter(({ path, dismissed }) => !dismissed && !takenNames.has(path))
      .map(({ path, problem = "invalid-revision" }) => ({ path, problem })),
    unrepresentablePaths: pathsOf("unrepresentable-path").map(({ path }) => path),
    takenNames: [...takenNames].sort(compareText),
    nonPortablePaths: [
      ...[...worklist.unportable].map(pathOf),
      ...[...(engine.vault.fs.doubledNames ?? [])].filter(isSyncedHere),
    ].sort(compareText),
    unreadablePaths: [
      ...new Set([
        ...[...unreadable].flatMap(([path, since]) =>
          now() - since >= NAMED_AFTER_MS && isSyncedHere(path) ? path : [],
        ),
        ...refused.map(pathOf),
      ]),
    ].sort(compareText),
    withheldFiles: [
      ...withheld.filter(([file]) => !worklist.withdrawn.has(file)),
      ...[...worklist.withdrawn].map((file) => [file, "withdrawn"] as const),
    ]
      .map(([file, reason]) => ({ path: pathOf(file), reason }))
      .concat(engine.excludedByName.list()),
    blockedUploads: blocked.map(({ file, reason }) => ({ path: pathOf(file), reason })),
    ...(awaitingNotes > 0 && { awaitingNotes }),
    ...(changedHere.length > 0 && { changedHere }),
    ...(stuckUploads.length > 0 && { stuckUploads }),
    ...(waitingForRoom > 0 && { waitingForRoom }),
    ...(heldBack.length > 0 && { heldBack }),
    ...(atRest > 0 && { atRest }),
    ...(undecidedDeletions > 0 && { undecidedDeletions }),
    ...(undecidedLeftovers > 0 && { undecidedLeftovers }),
  };
}

/** Files that aren't here because others have their names, with what belongs to such notes, and waits for them. */
function takenNamesOf({ manifest, setAside, worklist }: EngineInternals): ReadonlySet<string> {
  const names = new Set([...worklist.absent].map((file) => placeOf(manifest.get(file)!)));
  const isBesideThem = ({ path, problem }: SuppressedPathRecord) =>
    problem === "not-beside-its-notes" && names.has(noteBeside(path));
  const beside = setAside.list().filter(isBesideThem);
  return new Set([...names, ...beside.map(({ path }) => path)]);
}

/** A proxy may refuse or cut off long uploads without a word that a page could read, while all else goes through. */
function isStuck(entry: FileOutboxEntry, remote: Pick<SyncRemote, "travelsAsBlob">): boolean {
  if (entry.kind === "move" || entry.blockedReason || entry.attempts < NAMED_AFTER_ATTEMPTS) return false;
  return !entry.blobRef && remote.travelsAsBlob(entry.path, entry.size);
}

/** Files that wait for somebody to choose a version. */
export function conflictsOf({ manifest, worklist }: EngineInternals): readonly SyncConflictSummary[] {
  const conflicts = manifest.summary().conflicts.map((entry) => {
    const { conflictId, createdPath } = entry.conflict!;
    return { path: placeOf(entry), conflictId, createdPath };
  });
  const clashes = [...worklist.clashing].map((file): SyncConflictSummary => {
    const entry = manifest.get(file)!;
    const { id, values } = entry.clashes!;
    return { path: placeOf(entry), conflictId: id, values: values.map(({ member }) => member) };
  });
  return [...conflicts, ...clashes.sort((a, b) => compareText(a.path, b.path))];
}

/** Where people see a file, also one that isn't here. */
export function placeOf({ path, serverPath }: ManifestEntry): string {
  return path ?? serverPath ?? "";
}
