import { isMarkdownPath } from "../../../shared/fs/paths";
import { LONGEST_READ_BYTES, MAX_SEALED, SHORT_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { type FileOutboxEntry, isRefusedForGood } from "../../records/sync/outbox";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../../vault/data-layer/vault-files";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { isHiddenNote } from "../apply/private-note";
import { canBeMarked } from "../apply/secrecy";
import { isInPlace, presentRevision } from "../safety/manifest-entry";
import type { SealedContent } from "../safety/payload";
import { learnWhose } from "./file-marks";
import { giveName } from "./give-name";
import { areNamesOpen } from "./give-way";
import { isCarriedByShare, nextHandover } from "./handover";
import { nextIncomingOf } from "./intake";
import type { EngineInternals } from "./internals";
import { compareLeftovers, settleLeftovers } from "./leftovers";
import { OutgoingPlanner, type OutgoingStep } from "./outgoing";
import { nextOwnChange } from "./own-changes";
import { type Put, putOf, refuseUnread, type SealedPut, sealDeletion, sealMove, sealPut } from "./seal";
import { stepAside } from "./step-aside";
import { hasDoubtfulNotes, nextWithdrawal } from "./withdrawals";
import type { Work } from "./work";
import { hasPlace } from "./worklist";

/** Enough to keep every thread busy. */
const SEALED_AT_ONCE = 16;
/** No further file joins those that are sealed together once they are as long as this. */
const BYTES_AT_ONCE = 8 * 1024 * 1024;

/** What brings the next change of this device on its way. */
export function nextOutgoing(engine: EngineInternals): Work | null {
  const { handedOver, manifest, worklist, incoming, resting, longFiles, olderCopy, forNobody, missing, shareWaits } =
    engine;
  if (forNobody.holds) {
    return longFiles.unseen + missing.size > 0 ? null : () => forNobody.end(engine.unreadable.keys());
  }
  engine.deletions.looked(missing);
  const waiting = [...manifest.outbox()].filter((entry) => !isRefusedForGood(entry));
  const isFull = waiting.length >= MAX_SEALED;
  if (isFull && waiting.filter(({ blockedReason }) => !blockedReason).length >= MAX_SEALED) return null;
  const first = nextOwnChange(engine) ?? nextWithdrawal(engine) ?? nextSecondPlace(engine) ?? nextHandover(engine);
  if (first) return first;
  const planner = new OutgoingPlanner(engine);
  const puts = new Map<string, Put>();
  const doubtful: ManifestEntry[] = [];
  let areNotesKnown: boolean | undefined;
  let long: { readonly step: Put; readonly sealed: SealedContent } | null = null;
  let bytes = 0;
  for (const file of engine.remote.isHeld ? [] : shortFirst(engine, waiting.length)) {
    const entry = manifest.get(file)!;
    // Something else may have kept it from leaving as a shared folder took it.
    if (!handedOver.has(file) && isCarriedByShare(engine, entry)) return async () => void handedOver.add(file);
    const step = resting.has(file) ? null : planner.next(entry);
    // Another file may have to go first, and rest.
    if (!step || step.kind === "wait" || resting.has(step.entry.file)) continue;
    if (step.kind === "delete" && !step.entry.isMeantGone && !mayDelete(engine)) continue;
    if (step.kind === "delete" && shareWaits.holdsDeletion(step.entry)) continue;
    if (step.kind === "put" && isShareToSend(engine, step.entry.file, step.path)) {
      return async () => void engine.handedOver.add(step.entry.file);
    }
    if (step.kind === "put" && step.entry.serverRevId === null && shareWaits.holdsNew(step.entry)) continue;
    if (step.kind === "put" && step.entry.serverRevId !== null && canBeMarked(step.path)) {
      areNotesKnown ??= !hasDoubtfulNotes(engine);
      if (!areNotesKnown) continue;
    }
    if (step.kind === "put" && olderCopy.mayHave(step.entry)) {
      doubtful.push(step.entry);
      continue;
    }
    if (step.kind !== "put" || step.entry.size > LONGEST_READ_BYTES) {
      if (puts.size > 0) break;
      return () => engine.guard(step.entry.file, () => send(engine, step));
    }
    if (longFiles.isLong(step.path, step.entry.size)) {
      const sealed = longFiles.takeSealed(step.entry);
      // Storing it takes a moment, and whatever is short goes first.
      if (sealed) long ??= { step, sealed };
      continue;
    }
    puts.set(step.entry.file, step);
    bytes += step.entry.size;
    if (puts.size === SEALED_AT_ONCE || bytes > BYTES_AT_ONCE) break;
  }
  if (puts.size > 0) return () => sendContents(engine, [...puts.values()]);
  if (long) {
    const { step, sealed } = long;
    return () => engine.guard(step.entry.file, () => sendLongContent(engine, step, sealed));
  }
  const comparison = compareLeftovers(engine, doubtful);
  if (comparison) return comparison;
  for (const file of worklist.renamable) {
    const isFree = !incoming.concerns(null, file) && !manifest.outgoing(file) && !resting.has(file);
    if (isFree) return () => engine.guard(file, () => giveName(engine, file));
  }
  return isFull || doubtful.length > 0 ? null : settleLeftovers(engine);
}

/**
 * What somebody has written in notes, also in new ones, while much is still to be taken in: thousands of changes may have come
 * meanwhile, and the others needn't wait for the last one. What came for these very notes is taken in first.
 */
export function nextWritten(engine: EngineInternals): Work | null {
  const { firstMeeting, forNobody, incoming, line, manifest, olderCopy, remote, resting, shareWaits, worklist } =
    engine;
  // What seems to be new in an older copy may be about to come from elsewhere in the folder.
  const mayBeMoved = engine.options.isInOlderCopy === true;
  const isOpen = line === "live" || (line === "catching-up" && incoming.isWhole);
  if (!isOpen || firstMeeting.isOpen || forNobody.holds || remote.isHeld || remote.isReadOnly) return null;
  if (worklist.dirty.size === 0 || areNamesOpen(engine) || [...manifest.outbox()].length >= MAX_SEALED) return null;
  const planner = new OutgoingPlanner(engine);
  const puts: Put[] = [];
  const behind = new Set<string>();
  for (const file of worklist.dirty) {
    const entry = manifest.get(file)!;
    if (!isWritten(engine, entry) || resting.has(file)) continue;
    if (incoming.concerns(entry.serverPath, file)) behind.add(file);
    const step = planner.next(entry);
    if (step.kind !== "put" || step.entry.file !== file || isShareToSend(engine, file, step.path)) continue;
    const mayWait = () => mayBeMoved || shareWaits.holdsNew(entry) || olderCopy.mayHave(entry);
    if (entry.serverRevId === null && mayWait()) continue;
    puts.push(step);
    if (puts.length === SEALED_AT_ONCE) break;
  }
  if (puts.length === 0) return behind.size > 0 ? nextIncomingOf(engine, behind) : null;
  return () => {
    for (const { entry } of puts) engine.written.add(entry.file);
    return sendContents(engine, puts);
  };
}

/** A new canvas or the like goes with all that belongs to it: nobody is to find it empty. */
function isWritten({ manifest }: EngineInternals, entry: ManifestEntry): boolean {
  const { path, noteId, serverRevId, doubt, size } = entry;
  if (path === null || !isMarkdownPath(path) || doubt || size > SHORT_BYTES) return false;
  if (serverRevId !== null) return isInPlace(entry);
  return noteId !== null && !NOTE_COMPANION_SUFFIXES.some((suffix) => manifest.at(pathBesideNote(path, suffix)));
}

/**
 * Whether what was sealed for the server isn't to reach it any more. A full one may have refused it before its folder was
 * shared, or while it still was: by the time there is room, somebody else has what came of it.
 */
export function isOutOfPlace(engine: EngineInternals, entry: FileOutboxEntry): boolean {
  const { isReadOnly, isHeld } = engine.remote;
  const isContent = entry.kind === "put" && !entry.deleted;
  return isReadOnly || (isContent && (isHeld || isShareToSend(engine, entry.file, entry.path)));
}

/**
 * Whether a shared folder carries a file from here to its path on the server. A private note stays with the vault, also if
 * it has another name here since a shared one has its own. A new file that has left the folder since goes from its new place.
 */
function isShareToSend(engine: EngineInternals, file: string, path: string): boolean {
  const entry = engine.manifest.get(file);
  if (!entry || !engine.isShared(path)) return engine.isShared(path);
  return isCarriedByShare(engine, entry) || (entry.serverRevId === null && entry.path !== path);
}

/** Takes that back, unless the server may know of it by now. */
export function nextTakenBack(engine: EngineInternals): Work | null {
  const { manifest, outbox } = engine;
  const isDue = (entry: FileOutboxEntry) => isOutOfPlace(engine, entry) && !outbox.mayHaveArrived(entry.file);
  const files = [...manifest.outbox()].filter(isDue).map(({ file }) => file);
  return files.length === 0 ? null : async () => void (await outbox.withdraw(files));
}

function* shortFirst({ manifest, worklist }: EngineInternals, waiting: number): Generator<string> {
  const others: string[] = [];
  for (const file of worklist.dirty) {
    const entry = manifest.get(file)!;
    if (!hasPlace(entry, waiting)) continue;
    if (entry.size > SHORT_BYTES) others.push(file);
    else yield file;
  }
  yield* others;
}

/** Whether what is gone here may go from the server, or a person has to say first that it was meant. */
export function mayDelete({ deletions, missing, manifest }: EngineInternals): boolean {
  return deletions.allows({ missing, total: manifest.serverSize });
}

/** Of two places of one file on the server, the older one goes. */
function nextSecondPlace(engine: EngineInternals): Work | null {
  const { manifest, worklist, incoming, setAside } = engine;
  // What was set aside there tells that the server has something else by now.
  const second = worklist.secondPlace(
    (path, file) => !manifest.outgoing(file) && !incoming.concerns(path, file) && !setAside.has(path),
  );
  const entry = manifest.get(second?.file ?? "");
  if (!second || !entry) return null;
  const { path } = second;
  const baseRevId = manifest.head(path)!.revId;
  return async () => {
    await sealDeletion(engine, { entry, path, baseRevId, movedTo: entry.serverPath! });
    engine.sendNow();
  };
}

/** Reading, packing and sealing wait for each other's threads. */
async function sendContents(engine: EngineInternals, puts: readonly Put[]): Promise<void> {
  const sealed = await Promise.all(
    puts.map((put) =>
      engine.guard(put.entry.file, async () => {
        const content = await sealPut(engine, put);
        // It has changed since it was seen.
        if (!content) engine.lookNow([put.entry.path!]);
        return content;
      }),
    ),
  );
  const ready = sealed.filter((content) => content !== null);
  if (ready.length > 0) await store(engine, ready);
}

async function sendLongContent(engine: EngineInternals, step: Put, sealed: SealedContent): Promise<void> {
  await store(engine, [await putOf(engine, step, sealed)]);
  engine.longFiles.forget(step.entry.file);
}

async function store(engine: EngineInternals, ready: readonly SealedPut[]): Promise<void> {
  const { departed, manifest } = engine;
  const changeOf = (sealed: readonly SealedPut[]) => ({
    outbox: new Map(sealed.map(({ put }) => [put.file, put])),
    sealed: new Map(sealed.map(({ put, content }) => [put.file, content])),
  });
  const wasMoved = ({ put }: SealedPut) => departed.movedOver.has(put.file);
  // The vault may have found such a file elsewhere meanwhile. What was sealed is another one then.
  const isMeant = (one: SealedPut) => !wasMoved(one) || manifest.get(one.put.file)?.contentHash === one.put.contentHash;
  await manifest.write(ready.some(wasMoved) ? () => changeOf(ready.filter(isMeant)) : changeOf(ready));
  engine.sendNow();
}

/**
 * Whether a note goes into a shared folder that its owner has just made private. Their other devices are to know that before it
 * lies there, since a line may break between the two.
 */
async function isHiddenFirst(
  { remote, vault }: EngineInternals,
  { entry: { path, contentHash, baseHash }, to }: Extract<OutgoingStep, { kind: "move" }>,
): Promise<boolean> {
  if (path === null || contentHash === baseHash || !isMarkdownPath(path) || !remote.isInSharedFolder(to)) return false;
  const bytes = await readOrNull(vault.fs, path);
  return bytes !== null && isHiddenNote(path, bytes);
}

async function send(engine: EngineInternals, step: Exclude<OutgoingStep, { kind: "wait" }>): Promise<void> {
  switch (step.kind) {
    case "put":
      return refuseUnread(engine, step);
    case "delete":
      await sealDeletion(engine, step);
      break;
    case "move":
      if (await isHiddenFirst(engine, step)) {
        const { entry, from: path } = step;
        return sendContents(engine, [{ kind: "put", entry, path, baseRevId: presentRevision(entry) }]);
      }
      await sealMove(engine, step);
      break;
    case "step-aside":
      await learnWhose(engine, step.entry.path!);
      return stepAside(engine, { ...step, entry: engine.manifest.get(step.entry.file) ?? step.entry });
  }
  engine.sendNow();
}
