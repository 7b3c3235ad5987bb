import { isMarkdownPath } from "../../../../shared/fs/paths";
import { DRAWING_FILE_SUFFIX } from "../../../records/drawing/constants";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import type { ReferenceSourceRecord } from "../../references/records";
import { NAVIGATION_STEP, type ReferenceRecoveryRecord } from "../../references/recovery-record";
import type { ReferenceIndex } from "../../references/reference-index";
import { pathAfterMoves } from "../../references/repair-plan";
import { notesAmong } from "../file-operations/move-outcomes";
import { tellOfKeptPaths } from "../history/former-names";
import type { DataLayerInternals } from "../internals";
import { linkOptionsOf } from "../links/link-follower";
import type { FileFollower, FileMove, PlannedMove } from "../operations/file-operations";
import type { RenameOptions } from "../operations/renames";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../vault-files";
import { PrivateNames } from "../workspace/private-names";
import { joinRepairs } from "./joined-repairs";
import { LateReferences } from "./late-references";
import { withNamesakes } from "./namesakes";
import { withTargets } from "./other-targets";

/** Lets what names moved files by their paths follow them. The record of this repair is one that others know too. */
export function referenceFollower(data: DataLayerInternals): FileFollower<{ readonly isLate: boolean }> {
  const late = new LateReferences(data);
  let prepared: PreparedRepair | null = null;
  let kept = { notes: new Set<FileKey>() as ReadonlySet<FileKey>, since: 0 };
  return {
    name: "references",
    async plan({ moves, id, options }) {
      // Files that are deleted keep their references, and are no matter of a move that is under way.
      if (moves.length === 0) return null;
      const planned = moves.filter(({ from, to }) => from !== to);
      prepared = null;
      if (planned.length === 0) return null;
      if (late.isDue) {
        late.expect(planned);
        return { isLate: true };
      }
      const all = withNamesakes(data, planned, "from");
      const links = options.links || {};
      const names = await PrivateNames.of(data, all);
      prepared = await prepareRepair(data, all, id, links, names);
      kept = { notes: links.tellsOthers === undefined ? names.kept : new Set(), since: data.now() };
      return prepared || kept.notes.size > 0 ? { isLate: false } : null;
    },
    planAfter: async () => ({ isLate: true }),
    async apply({ moves, options }, { isLate }) {
      if (isLate) {
        const follow = () => late.follow(moves, linkOptionsOf(moves, options), options.changeSet);
        return moves.length > 0 ? { later: follow() } : undefined;
      }
      const repair = prepared;
      prepared = null;
      if (moves.length > 0) tellOfKeptPaths(data, kept.notes, kept.since);
      // After a crash, the record of the repair itself tells what is left.
      if (repair) await finishRepair(data, repair, moves, options.changeSet);
    },
    recover: () => data._recoverReferenceRepair(),
  };
}

interface PreparedRepair {
  readonly record: ReferenceRecoveryRecord;
  /** The sources that the moves touch, as they were. */
  readonly sources: readonly ReferenceSourceRecord[];
  /** What an earlier repair has left. */
  readonly earlier: ReferenceRecoveryRecord | null;
}

/** Notes what refers to the files before the first of them moves. Null when nothing does. */
async function prepareRepair(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  id: string,
  { tellsOthers, skipSources }: RenameOptions,
  names: PrivateNames,
): Promise<PreparedRepair | null> {
  const earlier = await data._settleReferenceRepair();
  const sources: ReferenceSourceRecord[] = [];
  for (const source of await affectedSources(data, moves, ({ source }) => !skipSources?.has(source.noteId ?? ""))) {
    sources.push(tellsOthers ? source : await names.without(source));
  }
  const record: ReferenceRecoveryRecord = {
    version: 1,
    id,
    stage: "prepared",
    notes: notesAmong(data, moves),
    // Favourites and open pages follow by themselves.
    completed: [NAVIGATION_STEP],
    failures: [],
    ...joinRepairs(earlier, moves, sources),
  };
  if (record.plans.length === 0) return null;
  await data._saveReferenceOperation(record);
  return { record, sources, earlier };
}

async function affectedSources(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  isConcerned: (record: ReferenceSourceRecord) => boolean = () => true,
): Promise<readonly ReferenceSourceRecord[]> {
  const references = data._referenceSources();
  await whenKnown(references).catch((error) => {
    // One file that can't be read must not keep others from being moved.
    console.warn("Not all references to moved files are known", error);
  });
  const unread = references.unreadRecords();
  const sources = new Set(references.index.affectedByMoves(moves));
  // A name alone may find another file than before.
  const names = moves.flatMap(({ from, to }) => [from, to, ...data.namesInNotes(from)]);
  for (const path of new Set(names)) {
    if (isMarkdownPath(path)) continue;
    for (const source of references.index.dependingOnPath(path)) {
      const record = references.index.get(source);
      if (record) sources.add(record);
    }
  }
  const unreadPaths = new Set(unread.map(({ source }) => source.path));
  return [...[...sources].filter(({ source }) => !unreadPaths.has(source.path)), ...unread]
    .filter(isConcerned)
    .map((record) => withTargets(record, (path) => data.fileMeantBy(record.source.ownerPath, path)));
}

/** Resolves once all references are known. In a large vault, saving what was found takes longer than finding it. */
export function whenKnown(references: ReferenceIndex): Promise<void> {
  let leave = () => {};
  const known = new Promise<void>((resolve) => {
    let isAtWork = false;
    leave = references.subscribe(() => {
      // An empty queue alone says nothing: sources may still be loaded or listed.
      const { state } = references.status();
      if (state === "indexing") isAtWork = true;
      else if (isAtWork && state !== "unprepared") resolve();
    });
  });
  return Promise.race([known, references.ensurePrepared()]).finally(leave);
}

async function finishRepair(
  data: DataLayerInternals,
  { record, sources, earlier }: PreparedRepair,
  made: readonly FileMove[],
  changeSet?: IndexChangeBatch,
): Promise<void> {
  // A taken name, or a failure, makes them others than were planned.
  const repair = joinRepairs(earlier, withNamesakes(data, made, "to"), sources);
  const moved: ReferenceRecoveryRecord = {
    ...record,
    ...repair,
    stage: repair.moves.length > 0 ? "moved" : "complete",
  };
  // Nobody knows whether those that can't be read name the files at all.
  const unread = new Set(moved.plans.flatMap(({ record: { unread, source } }) => (unread ? [source.path] : [])));
  const tellDelayed = (paths: readonly string[]) => {
    const known = paths.filter((path) => !unread.has(path));
    if (known.length > 0) data.deps.onLinksDelayed?.(known.map((path) => pathAfterMoves(path, moved.moves)));
  };
  try {
    await data._saveReferenceOperation(moved);
  } catch (error) {
    // The record of before the moves is left. What they came to can be told by the files.
    tellDelayed(moved.plans.map((plan) => plan.record.source.path));
    throw error;
  }
  await data._repairReferences(moved, changeSet).catch((error) => {
    // What fails stays in that record, for another try.
    console.warn("Some references could not follow moved files", error);
    tellDelayed(moved.failures);
  });
}

/** Where a note and the files that belong to it go. */
export function plannedNoteMoves(data: DataLayerInternals, meta: NoteMeta, to: string, title?: string): PlannedMove[] {
  const from = notePath(meta);
  const beside = NOTE_COMPANION_SUFFIXES.map((suffix) => ({
    from: suffix === DRAWING_FILE_SUFFIX ? data._drawingPathOf(meta) : pathBesideNote(from, suffix),
    to: pathBesideNote(to, suffix),
  }));
  return [{ from, to, ...(title !== undefined && title !== meta.title && { title }) }, ...beside];
}
