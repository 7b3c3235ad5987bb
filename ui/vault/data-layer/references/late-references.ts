import { folderOf, splitPath } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import { isNotePath } from "../../index/path-rules";
import type { ReferenceResolutionContext } from "../../references/ports";
import type { ReferenceSourceRecord } from "../../references/records";
import { NAVIGATION_STEP } from "../../references/recovery-record";
import {
  orderMoves,
  pathAfterMoves,
  planReferenceRepair,
  type ReferenceRepairPlan,
} from "../../references/repair-plan";
import { resolveRecordReferences } from "../../references/resolve-target";
import type { DataLayerInternals } from "../internals";
import { notesAmong, outcomeOf } from "../moves/move-outcomes";
import type { FileMove } from "../operations/moves";
import { STATE_FOLDER } from "../vault-files";
import { listStateRecords } from "../writing/state-records";

const MOVES_FOLDER = `${STATE_FOLDER}/reference-moves`;

/** So many sources are looked at before a file moves. That takes a moment. */
const LOOKED_AT_FIRST = 200;

/** One operation whose references are still to follow. */
interface LateMove {
  /** Its record on the disk. */
  readonly path: string;
  readonly moves: readonly FileMove[];
}

/**
 * After a start, and after great changes, nobody knows yet what refers to a file, and in a large vault it takes long to
 * find out. Files move without waiting for that. What named them by their paths is found afterwards, by the places
 * where they were.
 */
export class LateReferences {
  /** The oldest first: each is told by where files were before it. */
  private readonly waiting: LateMove[] = [];
  /** The records that the last run has left. */
  private interrupted: readonly string[] = [];
  private following: Promise<void> | null = null;
  private count = 0;

  constructor(private readonly data: DataLayerInternals) {}

  /** Whether a move has to do without knowing what refers to its files. */
  get isDue(): boolean {
    const { data } = this;
    if (this.waiting.length + this.interrupted.length > 0) return true;
    if (!data.workspace.isPersonal) return false;
    const references = data._referenceSources();
    const unknown = references.isPrepared ? references.status().pendingSources : data.index.listNoteMeta().length;
    return unknown > (data.deps.referencesBeforeMove ?? LOOKED_AT_FIRST);
  }

  /** Takes note of a move before it begins. The answer takes what has really moved. */
  async begin(planned: readonly FileMove[]): Promise<(made: readonly FileMove[]) => Promise<void>> {
    const { fs, now } = this.data;
    this.count += 1;
    // Their names tell their order.
    const number = `${now()}`.padStart(15, "0") + `${this.count}`.padStart(6, "0");
    const path = `${MOVES_FOLDER}/${number}.json`;
    await fs.writeNew(path, encode({ moves: planned, notes: notesAmong(this.data, planned), isMade: false }));
    return async (made) => {
      if (made.length === 0) return fs.delete(path);
      this.waiting.push({ path, moves: orderMoves(made) });
      // Should this fail, the next start finds out what has moved.
      await fs.write(path, encode({ moves: made, isMade: true })).catch(() => {});
      this.follow();
    };
  }

  /** Finds what the last run has left, and goes on with it soon. To be called before anything moves. */
  async listInterrupted(): Promise<void> {
    this.interrupted = (await listStateRecords(this.data, MOVES_FOLDER)).sort();
    if (this.interrupted.length > 0) setTimeout(() => this.follow());
  }

  private async takeUpInterrupted(): Promise<void> {
    if (this.interrupted.length === 0) return;
    // Where the files are now, only the vault tells.
    await this.data.reconcileStartupSources();
    const found: LateMove[] = [];
    for (const path of this.interrupted) {
      const moves = await this.readRecord(path);
      if (moves.length > 0) found.push({ path, moves: orderMoves(moves) });
      else await this.data.fs.delete(path);
    }
    this.waiting.unshift(...found);
    this.interrupted = [];
  }

  private async readRecord(path: string): Promise<FileMove[]> {
    const { fs } = this.data;
    try {
      const {
        moves,
        notes = {},
        isMade,
      } = JSON.parse(new TextDecoder().decode(await fs.read(path))) as {
        moves: FileMove[];
        notes?: Record<string, string>;
        isMade: boolean;
      };
      const sound = moves.filter(({ from, to }) => typeof from === "string" && typeof to === "string" && from !== to);
      if (isMade) return sound;
      const made: FileMove[] = [];
      for (const move of sound) {
        const outcome = await outcomeOf(this.data, move, notes);
        if (outcome && outcome !== "unknown") made.push(outcome);
      }
      return made;
    } catch {
      return [];
    }
  }

  private follow(): void {
    this.following ??= this.followAll()
      .catch((error) => console.warn("Some references could not follow moved files yet", error))
      .finally(() => {
        this.following = null;
      });
  }

  private async followAll(): Promise<void> {
    const { data, waiting } = this;
    const check = data.workspace.guard();
    await this.takeUpInterrupted();
    check();
    const references = data._referenceSources();
    await references.ensurePrepared().catch((error) => {
      check();
      console.warn("Not all references to moved files are known", error);
    });
    while (waiting.length > 0) {
      check();
      // In the turn of all moves, so that no file moves meanwhile.
      await data._lockedVaultConfigWrite(data._referenceOperationPath, async () => {
        await references.flush();
        const [{ path, moves }] = waiting as [LateMove];
        const plans = await this.plan();
        check();
        if (plans.length > 0) await this.repair(moves, plans);
        waiting.shift();
        await data.fs.delete(path);
      });
    }
  }

  private async repair(moves: readonly FileMove[], plans: readonly ReferenceRepairPlan[]): Promise<void> {
    const record = {
      version: 1 as const,
      id: crypto.randomUUID(),
      stage: "moved" as const,
      moves,
      plans,
      // Favourites and open views have followed at once.
      completed: [NAVIGATION_STEP],
      failures: [],
    };
    await this.data._settleReferenceRepair();
    await this.data._saveReferenceOperation(record);
    // What fails stays in that record, for another try.
    await this.data._repairReferences(record).catch((error) => console.warn("References could not follow", error));
  }

  /** What the sources need for the oldest move. They are read as if neither it nor a later one had happened. */
  private async plan(): Promise<ReferenceRepairPlan[]> {
    const { data, waiting } = this;
    const past = new Past(
      await data._referenceResolution(),
      waiting.map(({ moves }) => moves),
    );
    const { moves } = waiting[0]!;
    const plans: ReferenceRepairPlan[] = [];
    const slices = new Slices();
    for (const record of [...data._referenceSources().index.records()]) {
      if (slices.due()) await slices.rest();
      if (!record.references.some(({ target }) => target.kind === "path")) continue;
      const plan = planReferenceRepair(past.recordOf(record), moves);
      if (plan.edits.length > 0) plans.push(plan);
    }
    return plans;
  }
}

/** The vault as it was before some moves. */
class Past {
  private readonly undone: readonly (readonly FileMove[])[];
  private readonly context: ReferenceResolutionContext;

  constructor(
    now: ReferenceResolutionContext,
    private readonly moves: readonly (readonly FileMove[])[],
  ) {
    this.undone = [...moves].reverse().map((each) => orderMoves(each.map(({ from, to }) => ({ from: to, to: from }))));
    this.context = {
      ...now,
      exists: (path) => {
        const present = this.after(path);
        return now.exists(present) && (present !== path || this.before(path) === path);
      },
      assetCandidates: (reference) => {
        const { filename } = splitPath(reference);
        const folder = folderOf(reference);
        const renamed = moves
          .flat()
          .filter(({ from }) => isNamed(from, filename) && !isNotePath(from) && this.context.exists(from));
        const known = [
          ...now.assetCandidates(filename).map((path) => this.before(path)),
          ...renamed.map(({ from }) => from),
        ];
        return [...new Set(known)].filter(
          (path) => isNamed(path, filename) && (folder === "" || `/${folderOf(path)}`.endsWith(`/${folder}`)),
        );
      },
    };
  }

  recordOf(record: ReferenceSourceRecord): ReferenceSourceRecord {
    const { source } = record;
    const past = {
      ...record,
      source: { ...source, path: this.before(source.path), ownerPath: this.before(source.ownerPath) },
    };
    return resolveRecordReferences(past, this.context) ?? past;
  }

  private before(path: string): string {
    return this.undone.reduce(pathAfterMoves, path);
  }

  private after(path: string): string {
    return this.moves.reduce(pathAfterMoves, path);
  }
}

function isNamed(path: string, filename: string): boolean {
  return splitPath(path).filename.toLowerCase() === filename.toLowerCase();
}

function encode(value: unknown): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(value));
}
