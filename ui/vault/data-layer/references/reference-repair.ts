/*
 * Keeps a record on the disk of which files move and which references have to change, and carries
 * that repair through even if the application ends in between. The record is saved as prepared
 * before the move. When it is read after a restart, the disk is asked which moves were made, and
 * it becomes moved, complete or, if that can't be told, stays prepared. A repair then applies plan
 * after plan and saves its progress through the same record. Retrying, dismissing, forgetting a
 * note and asking for the record take turns by its path, while saving, settling, recovering and
 * repairing directly take none and leave the order to their caller.
 */
import { isErrorNamed, isMissingEntryError } from "../../../../shared/fs/errors";
import { fileNameOf } from "../../../../shared/fs/paths";
import { asPlainObject, jsonEqual } from "../../../../shared/json/values";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import {
  NAVIGATION_STEP,
  parseReferenceRecoveryRecord,
  type ReferenceRecoveryRecord,
} from "../../references/recovery-record";
import { remapWorkspaceNavigation } from "../../references/repair-edits";
import { orderMoves, pathAfterMoves, planReferenceRepair } from "../../references/repair-plan";
import { runReferenceRepair } from "../../references/repair-run";
import { outcomeOf } from "../file-operations/move-outcomes";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import type { ReferenceRepairOperations } from "../operations/references";
import { followFavourites } from "../settings/favourite-files";
import { STATE_FOLDER } from "../vault-files";
import { PrivateNames } from "../workspace/private-names";
import { previewFileDeletion } from "./deletion-preview";
import { planMoveIn } from "./moves-in-files";
import { planRedirect } from "./redirected-paths";
import { applyReferenceRewrite, REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";
import { planUnread } from "./unread-sources";

/**
 * These limits hold for writing as well as for reading, so a record that was saved can also be
 * read again. The state has 16 MiB and the plans, which hold the references of every source
 * concerned, have 64 MiB.
 */
const MAX_OPERATION_BYTES = 16 * 1024 * 1024;
const MAX_PLANS_BYTES = 64 * 1024 * 1024;

/** Lets references follow moved files, and remembers on the disk how far that has come. */
export function referenceRepairOperations(data: DataLayerInternals): ReferenceRepairOperations {
  const records = new RepairRecords(data);
  const listeners = new Set<(moves: readonly FileMove[]) => void | Promise<void>>();
  // Work under the same path runs one after the other. Work that is already in its turn should
  // call the records directly and not one of the methods that wait for a turn.
  const inTurn = <T>(work: () => Promise<T>) => data._lockedVaultConfigWrite(records.path, work);

  // Favourites come first, then the listeners one by one. The copy of the set lets a listener
  // remove itself while it is called. One that fails ends the round and makes the whole step fail.
  const followMoves = async (moves: readonly FileMove[]) => {
    await moveFavourites(data, moves);
    for (const listener of [...listeners]) await listener(moves);
  };
  // With a change set from outside, the caller commits the index changes together with its own.
  // Without one, the repair makes a batch and commits it itself.
  const repair = async (record: ReferenceRecoveryRecord, changeSet?: IndexChangeBatch) => {
    const { workspace, index } = data;
    // Remembered at the start, so that the run can tell when the workspace has been reset under it
    // and its plans no longer belong to what is open.
    const { generation } = workspace;
    const batch = changeSet ?? createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
    try {
      const names = await PrivateNames.of(data, record.moves);
      await runReferenceRepair(record, {
        save: (state) => records.save(state),
        apply: async (plan, moves) => {
          // A source that couldn't be read when the plans were made has no usable plan yet, so it
          // is planned now from what it holds. If that gives nothing, nothing is written.
          const current = plan.record.unread ? await planUnread(data, plan.record, moves) : plan;
          if (current) await applyReferenceRewrite(data, current, moves, batch, { names });
        },
        navigation: followMoves,
        active: () => workspace.generation === generation,
      });
    } finally {
      // What was written before a failure is on the disk, so everybody has to hear of it.
      if (!changeSet) await index.commitAndSaveIndexChanges(batch, { deferSave: true });
    }
  };

  return {
    get _referenceOperationPath() {
      return records.path;
    },
    _saveReferenceOperation: (record) => records.save(record),
    _repairReferences: repair,
    // Clears the way for the next move. It returns the old record only if sources still need
    // repair, so that the caller can take account of them. A failure is logged and not thrown, as
    // an old record must not stop a new move.
    async _settleReferenceRepair() {
      try {
        const record = await records.read();
        if (!record || record.stage === "complete") return null;
        await repair(record).catch((error) => console.warn("An earlier repair of references is incomplete", error));
        // The repair has changed the record.
        const { stage } = record as ReferenceRecoveryRecord;
        if (stage === "repair-needed") return record;
        // A record that is neither finished nor waiting for certain sources, such as one whose
        // moves can't be told, is put aside for review.
        if (stage !== "complete") await records.dismiss(record.id);
      } catch (error) {
        console.warn("An earlier repair of references can't be read", error);
      }
      return null;
    },
    async _recoverReferenceRepair() {
      // The state alone answers whether there is anything to do, so a start after a finished
      // repair doesn't read the plans. If the record is still prepared after reading, nobody knows
      // where the files are, and it is left alone.
      const record = (await records.isPending()) ? await records.read() : null;
      // What still fails waits for the next move, or for somebody to look at it.
      if (record && record.stage !== "prepared") await repair(record);
    },
    _applyReferenceRewrite: (...args) => applyReferenceRewrite(data, ...args),
    _rewriteReferenceNavigation: followMoves,
    onFilePathMoves(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    getFileReferenceRepair: () => inTurn(() => records.read()),
    retryFileReferenceRepair: () =>
      inTurn(async () => {
        // Reading settles a prepared record first. The references are flushed and stored only
        // after a repair without failures, since a failed one throws before that.
        const record = await records.read();
        if (!record) return;
        await repair(record);
        const references = data._referenceSources();
        await references.flush();
        await references.persist();
      }),
    dismissFileReferenceRepair: (recordId) => inTurn(() => records.dismiss(recordId)),
    _forgetReferencesOf: (noteId) => inTurn(() => records.forgetNote(noteId)),
    planRedirect: (from, to) => planRedirect(data, from, to),
    planMoveIn: (...args) => planMoveIn(data, ...args),
    previewFileDeletion: (targets) => previewFileDeletion(data, targets),
  };
}

/** Names a file of plans takes in turn, so that the last ones stay until the state names the new ones. */
const PLANS_ENDINGS = [".plans", ".plans-2"] as const;

/** The record of the last repair, as two files: the plans, which are long and stay the same, and its state. */
class RepairRecords {
  /**
   * What was last saved or read. Null means that the disk has to be asked, not that there is no
   * record.
   */
  private current: ReferenceRecoveryRecord | null = null;
  /**
   * Compared by identity, not by content. A record with changed plans therefore needs a new array,
   * as changes inside the old one would not be written.
   */
  private savedPlans: ReferenceRecoveryRecord["plans"] | null = null;
  /** That of the plans on the disk, once it is known. */
  private plansEnding: string | null = null;

  constructor(private readonly data: DataLayerInternals) {
    // The path depends on the workspace, so what is remembered of one must not be taken for the
    // record of the next.
    data.workspace.onReset(() => this.forget());
  }

  /** Each workspace has a record of its own. */
  get path(): string {
    const { context, policy, isPersonal } = this.data.workspace;
    const stem = `${STATE_FOLDER}/file-reference-operation-v1`;
    if (isPersonal) return `${stem}.json`;
    // The key is encoded so that it stays within one file name: a/b becomes a%2Fb and opens no
    // folder.
    const key = context.kind === "shared-workspace" ? context.shareSpaceId : (policy.originVaultId ?? "shared");
    return `${stem}-${encodeURIComponent(key)}.json`;
  }

  /** On a full disk, the record of before stays as it was. */
  async save(record: ReferenceRecoveryRecord): Promise<void> {
    const { fs } = this.data;
    const { path } = this;
    const { plans, ...state } = record;
    // A state that can't be read counts as none, which gives the first ending. The very first
    // plans therefore go to .plans-2.
    const before = this.plansEnding ?? plansEndingOf(await this.readState().catch(() => null));
    let ending = before;
    if (plans !== this.savedPlans) {
      const bytes = encode(plans);
      if (bytes.length > MAX_PLANS_BYTES) {
        throw new Error("Reference repair exceeds the operation capacity; move fewer files at once");
      }
      // With .plans in use the new ones go to .plans-2, and the next ones to .plans again.
      ending = PLANS_ENDINGS.find((other) => other !== before)!;
      // Before the state: a state without its plans would say that nothing is left to do.
      await fs.write(path + ending, bytes);
    }
    const bytes = encode({ ...state, plansEnding: ending });
    if (bytes.length > MAX_OPERATION_BYTES) {
      throw new Error("Reference recovery checkpoint exceeds its size limit");
    }
    // This write makes the new plans valid. The fields below change only after it, so memory never
    // runs ahead of the disk.
    await fs.write(path, bytes);
    this.current = record;
    this.savedPlans = plans;
    this.plansEnding = ending;
    // A failure here does no harm to the record: no state names the old file any more, and the
    // next new plans overwrite it.
    if (ending !== before) await fs.delete(path + before).catch(() => {});
  }

  /** Tells without the plans, which may be long. */
  async isPending(): Promise<boolean> {
    const state = this.current ?? (await this.readState());
    return state !== null && asPlainObject(state)["stage"] !== "complete";
  }

  async read(): Promise<ReferenceRecoveryRecord | null> {
    // Whoever reads has the turn of all moves, so one that is only prepared could not tell how it ended.
    if (this.current) {
      // A record kept in memory may still be prepared, for instance when a move failed halfway, so
      // its outcome is asked for again.
      this.current = await this.withOutcome(this.current);
      return this.current;
    }
    const { policy, isPersonal } = this.data.workspace;
    const state = await this.readState();
    if (state === null) return null;
    const plans = await this.readFile(this.path + plansEndingOf(state), MAX_PLANS_BYTES);
    const record = parseReferenceRecoveryRecord({ ...asPlainObject(state), plans });
    if (!isPersonal) {
      // In a shared workspace, the record is only handed out if the policy allows reading each
      // target and each source. Sources are checked where they are after the moves, as some may
      // have moved themselves.
      for (const { to } of record.moves) policy.assertCanRead(to, "read");
      for (const plan of record.plans)
        policy.assertCanRead(pathAfterMoves(plan.record.source.path, record.moves), "read");
    }
    const settled = await this.withOutcome(record);
    // The same object comes back if nothing could be settled, and then nothing is written.
    // Otherwise the outcome is saved before anybody acts on it.
    if (settled !== record) await this.save(settled);
    this.current = settled;
    return settled;
  }

  /**
   * Refuses if there is no record or another one than the caller has seen. The whole record, plans
   * included, is written aside before its state is deleted, so an end in between loses nothing.
   */
  async dismiss(recordId: string): Promise<void> {
    const record = await this.read();
    if (record?.id !== recordId) throw new Error("Reference repair changed; review it again");
    const { fs } = this.data;
    await fs.write(`${this.path}.reviewed`, encode(record));
    await fs.delete(this.path);
    this.forget();
  }

  /** Keeps no link and no property of a note. What has followed needs no record any more. */
  async forgetNote(noteId: string): Promise<void> {
    const remove = async (path: string) => {
      if (await this.data.fs.stat(path)) await this.data.fs.delete(path);
    };
    // The reviewed copy holds the plans of all notes in one file, so it goes as a whole.
    await remove(`${this.path}.reviewed`);
    const record = await this.read();
    if (record?.stage === "complete") {
      // The empty ending is the state itself. It goes first, so that no state is left that names
      // deleted plans.
      for (const ending of ["", ...PLANS_ENDINGS]) await remove(this.path + ending);
      this.forget();
    } else if (record) {
      const plans = record.plans.filter((plan) => plan.record.source.noteId !== noteId);
      if (plans.length === record.plans.length) return;
      // The step for navigation belongs to no source. Without it here, its completion would be
      // filtered out below and the step would be done again.
      const steps = new Set([NAVIGATION_STEP, ...plans.map((plan) => plan.record.source.path)]);
      const isLeft = (step: string) => steps.has(step);
      const [completed, failures] = [record.completed.filter(isLeft), record.failures.filter(isLeft)];
      await this.save({ ...record, plans, completed, failures });
    }
  }

  private forget(): void {
    this.current = null;
    this.savedPlans = null;
    this.plansEnding = null;
  }

  /**
   * The application ended in the middle of the moves. Where the disk tells of each whether it was made, the references
   * can follow those that were.
   */
  private async withOutcome(record: ReferenceRecoveryRecord): Promise<ReferenceRecoveryRecord> {
    // Only a prepared record is in doubt. Later stages already tell that the files have moved, and
    // a record with an ink recovery is left as it is.
    if (record.stage !== "prepared" || record.inkRecovery) return record;
    await this.data.reconcileStartupSources();
    const made: FileMove[] = [];
    for (const move of record.moves) {
      // There are three answers: the move that was made, nothing if it wasn't, or unknown. One
      // unknown move that a plan depends on keeps the entire record prepared, while one that
      // concerns no plan is left out.
      const outcome = await outcomeOf(this.data, move, record.notes ?? {});
      if (outcome === "unknown") {
        if (concerns(record, move.from)) return record;
      } else if (outcome) made.push(outcome);
    }
    const moves = orderMoves(made);
    // The plans were made for all moves, so they are made again for those that happened. If one of
    // two moves was made, only its references change. If none was, the record is complete at once.
    const plans = record.plans.map((plan) => planReferenceRepair(plan.record, moves));
    return { ...record, moves, plans, stage: moves.length > 0 ? "moved" : "complete" };
  }

  private readState(): Promise<unknown> {
    return this.readFile(this.path, MAX_OPERATION_BYTES);
  }

  private async readFile(path: string, maxBytes: number): Promise<unknown> {
    const { fs } = this.data;
    const stat = await fs.stat(path);
    // Null stands for a file that doesn't exist, also when it disappears between this check and
    // the reading below. Broken JSON is thrown on to the caller.
    if (!stat) return null;
    const tooLarge = "Reference recovery record exceeds its size limit";
    if (stat.kind !== "file") throw new Error(tooLarge);
    try {
      return JSON.parse(new TextDecoder().decode(await fs.readBounded(path, maxBytes)));
    } catch (error) {
      if (isMissingEntryError(error)) return null;
      if (isErrorNamed(error, "RangeError")) throw new Error(tooLarge, { cause: error });
      throw error;
    }
  }
}

function plansEndingOf(state: unknown): string {
  const stored = asPlainObject(state)["plansEnding"];
  // Only the two known endings are accepted, since the result becomes part of a path. A state
  // without one, or no state at all, gives .plans.
  return PLANS_ENDINGS.find((ending) => ending === stored) ?? PLANS_ENDINGS[0];
}

/** Whether anything was known to be at the path. Notes are planned with files that they may not have. */
function concerns({ plans }: ReferenceRecoveryRecord, path: string): boolean {
  // A source counts if it was itself at the path and existed, and a reference if it led to
  // something there. Links that were already broken don't keep a record in doubt.
  return plans.some(
    ({ record: { source, absent, references } }) =>
      (source.path === path && !absent) ||
      references.some(
        ({ target, resolution }) => target.kind === "path" && target.path === path && resolution !== "missing",
      ),
  );
}

function encode(value: unknown): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(value));
}

async function moveFavourites(data: DataLayerInternals, moves: readonly FileMove[]): Promise<void> {
  const ordered = orderMoves(moves);
  await followFavourites(data, (item) => {
    if (item.kind === "asset" && item.path !== undefined) {
      const path = pathAfterMoves(item.path, ordered);
      // A name that merely repeats the file's follows it: b.png becomes c.png when img/b.png moves
      // to pics/c.png. A name that somebody chose stays.
      const isOwnName = item.displayName === fileNameOf(item.path);
      return path === item.path ? item : { ...item, path, ...(isOwnName && { displayName: fileNameOf(path) }) };
    }
    if (item.kind !== "session" || !item.workspace) return item;
    const workspace = remapWorkspaceNavigation(item.workspace, ordered);
    // Compared by content, as the remapped workspace may be a new object with nothing changed in
    // it. Returning the same item marks it as unchanged.
    return jsonEqual(workspace, item.workspace) ? item : { ...item, workspace };
  });
}
