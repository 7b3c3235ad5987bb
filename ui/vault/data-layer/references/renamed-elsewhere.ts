import { messageOf } from "../../../../shared/error-message";
import { folderOf } from "../../../../shared/fs/paths";
import { Slices } from "../../../../shared/slices";
import type { FindUnseen, SyncedPathChange } from "../../../records/sync/synced-vault";
import { createIndexChangeBatch } from "../../index/change-batch";
import { orderMoves, planReferenceRepair, type ReferenceRepairPlan } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { inLinkTurn } from "../links/link-turns";
import type { FileMove } from "../operations/file-operations";
import { PrivateNames } from "../workspace/private-names";
import { applyReferenceRewrite, REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";
import { VaultBefore } from "./vault-before";

/** By then, a program that keeps the last version of a file under another name has written the file anew. */
const SAVED_MS = 5000;

/** A file by where it was before anybody renamed it. */
interface Renamed {
  readonly from: string;
  readonly findUnseen: FindUnseen;
}

/** Whether a note, or what lies beside it, has yet to follow a file. */
type HasToFollow = (source: string, file: Renamed) => boolean;

/**
 * Whoever renames a file on another device has what names it there follow. Here, the rest does: the notes, cards and favourites
 * that they don't have.
 */
class RenamedElsewhere {
  /** By where they are now. */
  private readonly files = new Map<string, Renamed>();
  /** How many changes the index is yet to take in. */
  private coming = 0;
  /** Goes up with each that it begins or has taken in. */
  private changes = 0;
  private following: Promise<void> | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  expect(moves: readonly FileMove[], findUnseen: FindUnseen): () => void {
    const { files } = this;
    this.coming += 1;
    this.changes += 1;
    for (const move of moves) {
      const { from } = files.get(move.from) ?? move;
      files.delete(move.from);
      files.set(move.to, { from, findUnseen });
    }
    return () => {
      this.coming -= 1;
      this.changes += 1;
      this.start();
    };
  }

  private start(): void {
    if (this.following || this.coming > 0 || this.files.size === 0) return;
    this.following = this.followAll()
      .catch((error: unknown) => {
        this.files.clear();
        console.warn("Links could not follow files that were renamed elsewhere:", messageOf(error));
      })
      .finally(() => {
        this.following = null;
        this.start();
      });
  }

  private async followAll(): Promise<void> {
    const { data, files } = this;
    const tests = new Map<FindUnseen, Awaited<ReturnType<FindUnseen>>>();
    while (files.size > 0 && this.coming === 0) {
      const { changes } = this;
      const unknown = [...files.values()].find(({ findUnseen }) => !tests.has(findUnseen));
      if (unknown) tests.set(unknown.findUnseen, await unknown.findUnseen());
      else {
        // In a large vault, this takes long after a start. Nobody who moves a file waits for it.
        await data._referenceSources().ensurePrepared();
        await inLinkTurn(data, async () => {
          const hasToFollow: HasToFollow = (source, { findUnseen }) => tests.get(findUnseen)?.(source) === true;
          const { moves, plans } = await this.plan(hasToFollow);
          // Others were renamed meanwhile, or the same ones once more.
          if (changes !== this.changes) return;
          files.clear();
          await this.follow(moves, plans);
        });
      }
    }
  }

  private async follow(moves: readonly FileMove[], plans: readonly ReferenceRepairPlan[]): Promise<void> {
    const { data } = this;
    if (moves.length > 0) await data._rewriteReferenceNavigation(moves);
    if (plans.length === 0) return;
    const batch = createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
    const slices = new Slices();
    for (const plan of plans) {
      if (slices.due()) await slices.rest();
      await applyReferenceRewrite(data, plan, moves, batch).catch((error: unknown) =>
        console.warn(`Links in ${plan.record.source.path} could not follow renamed files:`, messageOf(error)),
      );
    }
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  }

  private async plan(
    hasToFollow: HasToFollow,
  ): Promise<{ readonly moves: readonly FileMove[]; readonly plans: readonly ReferenceRepairPlan[] }> {
    const { data } = this;
    const references = data._referenceSources();
    await references.flush();
    const context = await data._referenceResolution();
    // What has come to an old place since may be what is meant by now.
    const renamed = [...this.files].flatMap(([to, file]) => (context.exists(file.from) ? [] : [{ ...file, to }]));
    const byOldPath = new Map(renamed.map((file) => [file.from, file]));
    const moves = orderMoves(renamed);
    const names = await PrivateNames.of(data, moves);
    const before = new VaultBefore(context, [moves]);
    const plans: ReferenceRepairPlan[] = [];
    const slices = new Slices();
    const sources = new Set<string>();
    for (const file of moves) {
      if (slices.due()) await slices.rest();
      for (const source of references.index.dependingOnPath(file.from)) {
        if (hasToFollow(source, file)) sources.add(source);
      }
    }
    for (const source of sources) {
      if (slices.due()) await slices.rest();
      const written = before.recordOf(references.index.get(source)!);
      const left = written.references.filter(({ target }) => {
        const file = target.kind === "path" ? byOldPath.get(target.path) : undefined;
        return file !== undefined && hasToFollow(source, file);
      });
      const plan = planReferenceRepair(await names.without({ ...written, references: left }), moves);
      if (plan.edits.length > 0) plans.push(plan);
    }
    return { moves, plans };
  }
}

const renames = new WeakMap<DataLayerInternals, RenamedElsewhere>();

/**
 * To be called before the index takes in these changes. Once it has, the answer has all that names a renamed file follow. Neither
 * waits, since sync has the turns of the files.
 */
export function followFilesRenamedElsewhere(
  data: DataLayerInternals,
  changes: readonly SyncedPathChange[],
  findUnseen: FindUnseen,
): () => void {
  const moves = changes.filter((change) => change.kind === "move");
  if (moves.length === 0) return () => {};
  const own = renames.get(data) ?? new RenamedElsewhere(data);
  renames.set(data, own);
  return own.expect(moves, findUnseen);
}

/**
 * The same for files that another program has renamed on this device. Nobody else sees to what names them: the others take it for
 * done here.
 */
export function followFilesRenamedOutside(data: DataLayerInternals, moves: readonly FileMove[]): void {
  const follow = async () => {
    const { index, fs } = data;
    await data.reconcileStartupSources().catch(() => {});
    const gone = moves.filter(({ from, to }) => !index.getAssetMeta(from) && index.getAssetMeta(to));
    // All that was in a folder follows with that.
    const folders = await fs.statMany([...new Set(gone.map(({ from }) => folderOf(from)))]);
    const renamed = gone.filter(({ from }) => folderOf(from) === "" || folders.has(folderOf(from)));
    const changes = renamed.map((move) => ({ kind: "move", ...move }) as const);
    followFilesRenamedElsewhere(data, changes, async () => () => true)();
  };
  setTimeout(() => {
    follow().catch((error: unknown) => console.warn("Links could not follow renamed files:", messageOf(error)));
  }, SAVED_MS);
}
