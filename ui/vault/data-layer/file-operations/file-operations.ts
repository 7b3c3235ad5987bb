import { isDiskFullError } from "../../../../shared/fs/errors";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import { orderMoves, pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import type {
  FileFollower,
  FileMove,
  FileOperation,
  FileOperationOptions,
  FileOperations,
  NoteStep,
  PlannedMove,
  TrashChange,
} from "../operations/file-operations";
import { finishNoteStep } from "./interrupted-files";
import { composeMoves, joinMoves, notesAmong, outcomeOf, trashOutcomeOf } from "./move-outcomes";
import { encodeRecord, listRecords, nextRecordPath, type OperationRecord, readRecord } from "./operation-records";
import { followMovedFolders, followMovedNotes } from "./outside-moves";

/** After a failure, and then for as long as the disk is full, it is asked this often whether it takes files. */
const LOOK_MS = 15_000;

/** One operation at a time, in four steps: planned, written down, carried out, followed by whatever has to follow. */
export function fileOperations(data: DataLayerInternals, own: readonly FileFollower[]): FileOperations {
  const runner = new OperationRunner(data, own);
  let isEnded = false;
  const recover = () => {
    if (isEnded) return;
    inLinkTurn(data, () => runner.recover()).catch((error) => {
      console.warn("An interrupted move of files could not be finished", error);
    });
  };
  const leave = data.phases.onChange(async (phase) => {
    if (phase !== "active") return;
    leave();
    await runner.listInterrupted();
    // The vault opens first. Where no move was interrupted, its window is shown first, too.
    const { whenShown } = data.deps;
    if (whenShown && !runner.hasInterrupted) void whenShown().then(recover);
    else setTimeout(recover);
  });
  data.phases.onChange((phase) => {
    isEnded = phase === "ended";
    if (phase !== "active") runner.stopLooking();
  });
  followMovedFolders(data, async (move) => {
    if (pathAfterMoves(move.from, runner.ownMoves) !== move.to)
      await inLinkTurn(data, () => runner.followOutside(move));
  });
  followMovedNotes(data, () => runner.ownMoves);
  return {
    _runReferenceMove: (plan, run, options = {}) => inLinkTurn(data, () => runner.run(plan, run, options)),
    _runTrashChange: (change, run) => runner.runTrashChange(change, run),
    _recordFileMove: (from, to) => runner.recordMove({ from, to }),
    _keepNoteStep: (step) => runner.keepStep(step),
    followFileOperations: (follower) => runner.addFollower(follower as FileFollower),
    async _finishInterruptedFiles() {
      for (const path of await listRecords(data)) {
        const record = await readRecord(data, path);
        if (record && record !== "later") for (const step of record.steps) await finishNoteStep(data, step);
      }
    },
  };
}

class OperationRunner {
  private followers: readonly FileFollower[];
  private running: { record: OperationRecord; readonly made: FileMove[] } | null = null;
  /** What the present operation has moved, while everybody is told of it. */
  private followed: readonly FileMove[] = [];
  /** Records that the last run has left, until they are taken up. */
  private interrupted: readonly string[] = [];
  private isRecovered = false;
  /** Operations whose followers failed. The oldest first. */
  private unfinished: OperationRecord[] = [];
  private nextLook: ReturnType<typeof setTimeout> | undefined;
  private isSecondTry = false;

  constructor(
    private readonly data: DataLayerInternals,
    followers: readonly FileFollower[],
  ) {
    this.followers = followers;
  }

  addFollower(follower: FileFollower): () => void {
    this.followers = [...this.followers, follower];
    return () => {
      this.followers = this.followers.filter((other) => other !== follower);
    };
  }

  recordMove(move: FileMove): void {
    this.running?.made.push(move);
  }

  /** What the operation that is under way has moved. */
  get ownMoves(): readonly FileMove[] {
    return [...this.followed, ...(this.running?.made ?? [])];
  }

  async run<T>(plan: () => readonly PlannedMove[], work: () => Promise<T>, options: FileOperationOptions): Promise<T> {
    await this.recover();
    const moves = orderMoves(plan().filter(({ from, to, title }) => from !== to || title !== undefined));
    if (moves.length === 0) return work();
    await this.finishEarlier();
    const { id = crypto.randomUUID(), changeSet = createIndexChangeBatch() } = options;
    const operation = { id, moves, deleted: [], restored: [], options: { ...options, changeSet } };
    const running = { record: await this.begin(operation), made: [] as FileMove[] };
    this.running = running;
    let isWhole = false;
    try {
      const result = await work();
      isWhole = true;
      return result;
    } finally {
      this.running = null;
      // Also after a failure: what has moved until then has moved.
      await this.finish(operation, running.record, joinMoves(running.made), isWhole);
    }
  }

  /** In nobody's way: a note is deleted at once, whatever links are being followed meanwhile. */
  async runTrashChange<T>(
    { noteId, deleted = [], restored = [], steps = [] }: TrashChange,
    run: () => Promise<T>,
  ): Promise<T> {
    const { data } = this;
    const operation = { id: crypto.randomUUID(), moves: [], deleted, restored, options: {} };
    const plans = await this.plansOf(operation);
    const isFollowed = Object.keys(plans).length > 0;
    if (!isFollowed && steps.length === 0) return run();
    const path = nextRecordPath(data);
    const record = { path, moves: [], deleted, restored, isMade: false, notes: {}, steps, plans };
    await data.fs.writeNew(path, encodeRecord(record)).catch((error) => {
      // On a full disk files can still be deleted. Only what a crash interrupts there isn't gone on with.
      if (deleted.length === 0 || !isDiskFullError(error)) throw error;
    });
    let isWhole = false;
    try {
      const result = await run();
      isWhole = true;
      return result;
    } finally {
      // Who fails to delete puts everything back. A note that is back gets its files, too.
      const left = isWhole || restored.length === 0 ? [] : await this.finishSteps(steps);
      const finish = () => this.followTrashChange(operation, { ...record, steps: left });
      if (isFollowed && noteId !== undefined) data._afterLockedWrite(noteId, finish);
      else await finish().catch((error) => console.warn("Something could not follow changed files yet", error));
    }
  }

  private async followTrashChange(operation: FileOperation, record: OperationRecord): Promise<void> {
    const happened = await trashOutcomeOf(this.data, record);
    await this.follow({ ...operation, ...happened }, { ...record, ...happened, isMade: true });
  }

  private async plansOf(operation: FileOperation): Promise<Record<string, unknown>> {
    const plans: Record<string, unknown> = {};
    for (const follower of this.followers) {
      const plan = await follower.plan(operation);
      if (plan !== null) plans[follower.name] = plan;
    }
    return plans;
  }

  private async begin(operation: FileOperation): Promise<OperationRecord> {
    const { data } = this;
    const plans = await this.plansOf(operation);
    const { moves } = operation;
    const notes = notesAmong(data, moves);
    const record = {
      path: nextRecordPath(data),
      moves,
      deleted: [],
      restored: [],
      isMade: false,
      notes,
      steps: this.stepsOf(moves, notes),
      plans,
    };
    await data.fs.writeNew(record.path, encodeRecord(record));
    return record;
  }

  /** As the index knows the files, which nearly always is how they are. */
  private stepsOf(moves: readonly PlannedMove[], notes: OperationRecord["notes"]): NoteStep[] {
    return moves.flatMap(({ from, to }) => {
      const noteId = Object.hasOwn(notes, from) ? notes[from] : undefined;
      const { size, modifiedAt } = this.data.index.getSourceFingerprint(from) ?? {};
      const copied = size === undefined || modifiedAt === undefined ? undefined : { size, modifiedAt };
      return noteId === undefined ? [] : [{ noteId, from, to, copied }];
    });
  }

  /** A folder that another program has moved. */
  async followOutside(move: PlannedMove): Promise<void> {
    const { data } = this;
    const [from, to] = [await data.fs.stat(move.from), await data.fs.stat(move.to)];
    // Told late, a move may be over, or all was only taken out of a folder that is still there. One that has the old name
    // of another is no older than that.
    const isReplaced = (from?.createdAt ?? 0) >= (to?.createdAt ?? Number.POSITIVE_INFINITY);
    if (!to || (from && !isReplaced)) return;
    const operation = { id: crypto.randomUUID(), moves: [move], deleted: [], restored: [], options: {} };
    const plans: Record<string, unknown> = {};
    for (const { name, planAfter } of this.followers) {
      const plan = await planAfter?.(operation).catch((error) => {
        console.warn("Nobody knows what has to follow a moved folder:", name, error);
      });
      if (plan) plans[name] = plan;
    }
    const path = nextRecordPath(data);
    const record = { path, ...operation, isMade: true, notes: {}, steps: [], plans };
    // On a full disk, what can follow does so at once.
    await data.fs.writeNew(path, encodeRecord(record)).catch(() => {});
    await this.follow(operation, record);
  }

  async keepStep(step: NoteStep): Promise<void> {
    const { running, data } = this;
    const known = running?.record.steps.find(({ noteId }) => noteId === step.noteId);
    const isKnown =
      known?.from === step.from &&
      known.to === step.to &&
      known.copy === step.copy &&
      (!step.copied || (known.copied?.size === step.copied.size && known.copied.modifiedAt === step.copied.modifiedAt));
    if (!running || isKnown) return;
    const steps = [...running.record.steps.filter(({ noteId }) => noteId !== step.noteId), step];
    running.record = { ...running.record, steps };
    await data.fs.write(running.record.path, encodeRecord(running.record));
  }

  private async finish(
    operation: FileOperation,
    record: OperationRecord,
    made: readonly FileMove[],
    isWhole: boolean,
  ): Promise<void> {
    const { data } = this;
    const { changeSet, hasFailed } = operation.options;
    const moves = orderMoves(made);
    const open = isWhole ? record.steps.filter(({ noteId }) => hasFailed?.(noteId)) : record.steps;
    const steps = await this.finishSteps(open);
    this.followed = moves;
    await this.follow({ ...operation, moves }, { ...record, moves, isMade: true, steps });
    if (changeSet && hasIndexChanges(changeSet))
      await data.index.commitAndSaveIndexChanges(changeSet, { deferSave: true });
    this.followed = [];
    for (const earlier of this.unfinished) if (earlier.path !== record.path) await this.moveOn(earlier, moves);
  }

  /** Gives those that have to wait for the next start. */
  private async finishSteps(steps: readonly NoteStep[]): Promise<readonly NoteStep[]> {
    const left: NoteStep[] = [];
    for (const step of steps) {
      await finishNoteStep(this.data, step).catch((error) => {
        console.warn("A note and the files beside it are not together yet", step, error);
        left.push(step);
      });
    }
    return left;
  }

  /**
   * Has every follower do its part, and forgets the operation once nothing is left. The files have changed, so a failure is
   * only logged. What is still to do stays on the disk for another try.
   */
  private async follow(operation: FileOperation, record: OperationRecord): Promise<void> {
    const { data } = this;
    const open = new Map(Object.entries(record.plans));
    const failed = new Set<string>();
    const forget = async () => {
      if (open.size === 0 && record.steps.length === 0) await data.fs.delete(record.path).catch(() => {});
    };
    for (const { name, apply } of this.followers) {
      if (!open.has(name)) continue;
      try {
        const answer = await apply(operation, open.get(name));
        if (!answer) open.delete(name);
        else {
          const done = () => {
            open.delete(name);
            return forget();
          };
          // A failure leaves the record for the next start.
          answer.later.then(done, () => {});
        }
      } catch (error) {
        console.warn("Something could not follow changed files yet:", name, error);
        failed.add(name);
      }
    }
    if (open.size === 0) return forget();
    const rest = { ...record, plans: Object.fromEntries(open) };
    await data.fs.write(record.path, encodeRecord(rest)).catch(() => {});
    // What goes on by itself may have come to its end meanwhile.
    await forget();
    if (failed.size === 0) return;
    this.unfinished.push(rest);
    // What fails with room on the disk, too, such as a protected note, isn't tried again and again.
    if (!this.isSecondTry) this.lookForRoom();
  }

  /** Nobody should have to move another file for links to follow that a full disk didn't take. */
  private lookForRoom(): void {
    const { data } = this;
    this.stopLooking();
    const look = setTimeout(async () => {
      const hasRoom = await data.takesFiles();
      if (this.nextLook !== look) return;
      if (!hasRoom) return this.lookForRoom();
      await inLinkTurn(data, () => this.tryAgain()).catch((error) => {
        console.warn("Something could not follow changed files yet", error);
      });
    }, LOOK_MS);
    this.nextLook = look;
  }

  stopLooking(): void {
    clearTimeout(this.nextLook);
    this.nextLook = undefined;
  }

  private async tryAgain(): Promise<void> {
    this.isSecondTry = true;
    try {
      await this.finishEarlier();
      await this.data._settleReferenceRepair();
    } finally {
      this.isSecondTry = false;
    }
  }

  /** Gives what has failed another try: a disk that was full may have room by now. */
  private async finishEarlier(): Promise<void> {
    const records = this.unfinished;
    this.unfinished = [];
    for (const record of records) await this.follow({ ...record, id: record.path, options: {} }, record);
  }

  /** What is still to follow an earlier operation will find the files where this one has put them. */
  private async moveOn(record: OperationRecord, then: readonly FileMove[]): Promise<void> {
    if (then.length === 0) return;
    const moves = composeMoves(record.moves, then);
    const restored = record.restored.map((file) => ({ ...file, path: pathAfterMoves(file.path, then) }));
    const moved = { ...record, moves, restored };
    this.unfinished = this.unfinished.map((other) => (other === record ? moved : other));
    await this.data.fs.write(record.path, encodeRecord(moved)).catch(() => {});
  }

  /** To be called before anything moves. */
  async listInterrupted(): Promise<void> {
    this.interrupted = await listRecords(this.data);
  }

  get hasInterrupted(): boolean {
    return this.interrupted.length > 0;
  }

  /** Takes up what the last run has left, once. The caller has the turn of all moves. */
  async recover(): Promise<void> {
    const { data } = this;
    if (this.isRecovered) return;
    if (this.interrupted.length > 0) {
      // Where the files are now, only the vault tells.
      await data.reconcileStartupSources();
      // The vault was closed before that was known.
      if (data._isScanOwed()) return;
    }
    this.isRecovered = true;
    for (const { name, recover } of this.followers) {
      await recover?.().catch((error) => console.warn("Interrupted work could not be finished yet:", name, error));
    }
    for (const path of this.interrupted) {
      const record = await readRecord(data, path);
      if (record === "later") continue;
      if (record) {
        const moves = await this.movesOf(record);
        const steps = await this.finishSteps(record.steps);
        const happened = record.isMade ? record : await trashOutcomeOf(data, record);
        const { deleted, restored } = happened;
        const made = { ...record, moves, deleted, restored, isMade: true, steps };
        await this.follow({ id: path, moves, deleted, restored, options: {} }, made);
      } else await data.fs.delete(path).catch(() => {});
    }
    this.interrupted = [];
  }

  private async movesOf({ moves, notes, isMade }: OperationRecord): Promise<FileMove[]> {
    if (isMade) return orderMoves(moves);
    const made: FileMove[] = [];
    for (const move of moves) {
      const outcome = await outcomeOf(this.data, move, notes);
      if (outcome && outcome !== "unknown") made.push(outcome);
    }
    return orderMoves(made);
  }
}
