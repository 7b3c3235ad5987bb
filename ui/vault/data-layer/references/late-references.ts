import { Slices } from "../../../../shared/slices";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { NAVIGATION_STEP } from "../../references/recovery-record";
import {
  orderMoves,
  pathAfterMoves,
  planReferenceRepair,
  type ReferenceRepairPlan,
} from "../../references/repair-plan";
import { wholePaths } from "../../references/written-path";
import { composeMoves } from "../file-operations/move-outcomes";
import { tellOfKeptPaths } from "../history/former-names";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import type { RenameOptions } from "../operations/renames";
import { PrivateNames } from "../workspace/private-names";
import { continueChange } from "../writing/replaced-texts";
import { joinRepairs } from "./joined-repairs";
import { withNamesakes } from "./namesakes";
import { withTargets } from "./other-targets";
import { REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";
import { VaultBefore } from "./vault-before";

/** So many sources are looked at before a file moves. That takes a moment. */
const LOOKED_AT_FIRST = 200;

/** Whether so many sources would have to be looked at that nobody should wait for it. */
export function areReferencesUnknown(data: DataLayerInternals): boolean {
  if (!data.workspace.isPersonal) return false;
  const references = data._referenceSources();
  const unknown = references.isPrepared ? references.status().pendingSources : data.index.listNoteMeta().length;
  return unknown > (data.deps.referencesBeforeMove ?? LOOKED_AT_FIRST);
}

/** One operation whose references are still to follow. */
interface LateMove {
  readonly changeSet: IndexChangeBatch | undefined;
  readonly links: RenameOptions;
  readonly since: number;
  readonly moves: readonly FileMove[];
  readonly done: () => void;
  readonly failed: (error: unknown) => void;
}

/**
 * After a start, and after great changes, nobody knows yet what refers to a file, and in a large vault it takes long to
 * find out. Files move without waiting for that. What named them by their paths is found afterwards, by the places
 * where they were.
 */
export class LateReferences {
  /** The oldest first: each is told by where files were before it. */
  private readonly waiting: LateMove[] = [];
  private following: Promise<void> | null = null;
  /** The files that notes for others meant by these paths before any of the moves, though others lay there. */
  private readonly meant = new Map<string, string>();

  constructor(private readonly data: DataLayerInternals) {}

  /** Whether a move has to do without knowing what refers to its files. */
  get isDue(): boolean {
    return this.waiting.length > 0 || areReferencesUnknown(this.data);
  }

  /** To be called before files move of which `follow` hears later. Their names may go to others at once. */
  expect(moves: readonly FileMove[]): void {
    const { data, meant } = this;
    for (const { from } of moves) {
      const theirs = data.fileMeantBy(from, from);
      if (theirs !== from) meant.set(from, theirs);
      for (const name of data.namesInNotes(from)) meant.set(name, from);
    }
  }

  /** Resolves once what named these files has followed. */
  follow(moves: readonly FileMove[], links: RenameOptions, changeSet?: IndexChangeBatch): Promise<void> {
    const since = this.data.now();
    const followed = new Promise<void>((done, failed) => {
      this.waiting.push({ moves: orderMoves(moves), links, since, changeSet, done, failed });
    });
    this.following ??= this.followAll()
      .catch((error) => {
        console.warn("Some references could not follow moved files yet", error);
        for (const { failed } of this.waiting.splice(0)) failed(error);
      })
      .finally(() => {
        this.following = null;
      });
    return followed;
  }

  private async followAll(): Promise<void> {
    const { data, waiting } = this;
    const check = data.workspace.guard();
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
        const followed = [...waiting];
        // As one, since a file without an id is found only by where the last of them has put it.
        const moves = withNamesakes(data, followed.map((each) => each.moves).reduce(composeMoves), "to");
        const plans = await this.plan(moves);
        check();
        if (plans.length > 0) await this.repair(moves, plans);
        for (const { done } of waiting.splice(0, followed.length)) done();
        const over = new Set(followed.flatMap((each) => each.moves.map(({ from }) => from)));
        for (const [name, file] of this.meant) if (over.has(name) || over.has(file)) this.meant.delete(name);
      });
    }
  }

  private async repair(moves: readonly FileMove[], plans: readonly ReferenceRepairPlan[]): Promise<void> {
    const { data } = this;
    const batch = createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
    const begun = this.waiting[0]?.changeSet;
    if (begun) continueChange(begun, batch, data.now());
    const earlier = await data._settleReferenceRepair();
    const record = {
      version: 1 as const,
      id: crypto.randomUUID(),
      stage: "moved" as const,
      ...joinRepairs(
        earlier,
        moves,
        plans.map(({ record }) => record),
      ),
      // Favourites and open views have followed at once.
      completed: [NAVIGATION_STEP],
      failures: [],
    };
    await data._saveReferenceOperation(record);
    // What fails stays in that record, for another try.
    await data
      ._repairReferences(record, batch)
      .catch((error) => console.warn("References could not follow", error))
      .finally(() => data.index.commitAndSaveIndexChanges(batch, { deferSave: true }));
  }

  /** What the sources need. They are read as if none of the moves had happened. */
  private async plan(all: readonly FileMove[]): Promise<ReferenceRepairPlan[]> {
    const { data, waiting } = this;
    const past = new VaultBefore(
      await data._referenceResolution(),
      waiting.map(({ moves }) => moves),
    );
    const references = data._referenceSources();
    const unread = references.unreadRecords();
    const unreadPaths = new Set(unread.map(({ source }) => source.path));
    const plans: ReferenceRepairPlan[] = unread.map((record) => ({ record: past.recordOf(record), edits: [] }));
    const { index } = data;
    const isThere = (path: string) => index.getFileKey(path) !== null || index.getAssetMeta(path) !== null;
    const isOnlyThere = (path: string) => isThere(path) && !isThere(pathAfterMoves(path, all));
    // What one of them was to tell nobody, all tell nobody.
    const tellsOthers = waiting.every(({ links }) => links.tellsOthers);
    const names = await PrivateNames.of(data, all);
    const slices = new Slices();
    for (const record of [...references.index.records()]) {
      if (slices.due()) await slices.rest();
      if (unreadPaths.has(record.source.path)) continue;
      const named = record.references.some(({ target }) => target.kind === "path");
      if (!named && !record.specifications?.some(({ raw }) => wholePaths(raw).length > 0)) continue;
      const isTheirs = this.meant.size > 0 && names.seenOwnerOf(record.source) !== null;
      const written = past.recordOf(record);
      const before = isTheirs ? withTargets(written, (path) => this.meant.get(path) ?? path) : written;
      // A folder seems to have moved if all that was in it did. Whatever came to its old place since then stays there.
      const references = before.references.filter(({ target }) => target.kind !== "path" || !isOnlyThere(target.path));
      const known = { ...before, references };
      const plan = planReferenceRepair(tellsOthers ? known : await names.without(known), all);
      if (plan.edits.length > 0) plans.push(plan);
    }
    if (waiting.some(({ links }) => links.tellsOthers === undefined))
      tellOfKeptPaths(data, names.kept, waiting[0]!.since);
    return plans;
  }
}
