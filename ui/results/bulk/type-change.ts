/*
 * Plans a change of type for many notes, carries it out and sums it up in a line. Planning only
 * reads: it sorts the notes by outcome and collects the properties that the new type doesn't know,
 * so that a caller can ask about them. Applying commits each planned note on its own; after a
 * conflict the note is planned anew and tried again. Plans carry the registry's generation and a
 * hash of the note's frontmatter, which tie them to the state they were made from.
 */
import { countUntilStop } from "../../../shared/count-of";
import { jsonEqual } from "../../../shared/json/values";
import { frontmatterHash } from "../../editor/pane/frontmatter-hash";
import {
  BATCHES_AT_ONCE,
  currentGenerations,
  declaredTypeOf,
  forEachBatch,
  noteFrontmatterRecord,
  noteTypeOf,
  type RegistrySnapshot,
  readRegistrySnapshot,
} from "../../editor/pane/note-type-backfill";
import type { NoteTypeRegistry } from "../../note/types/registry-contract";
import { checkNoteTypeTransition } from "../../note/types/transitions";
import { type PreparedTypeChange, planNoteTypeChange } from "../../note/types/type-change-planner";
import type { TypeChangePolicy } from "../contract/dialogs";
import type { SearchViewData } from "../contract/options";
import { countFiles } from "./words";

/**
 * By default 60 notes go in batches of 25, 25 and 10.
 */
const BATCH_SIZE = 25;
/** A note that is being written all the time may change between plan and commit. */
const MAX_CONFLICTS = 3;

/**
 * Just the two calls that are needed, so a caller can pass an object that wraps one of them, as
 * the test does.
 */
export type TypeChangeData = Pick<SearchViewData, "get" | "commitNoteTypeChange">;

export interface BulkTypeChangeOptions {
  readonly data: TypeChangeData;
  readonly registry: NoteTypeRegistry;
  readonly batchSize?: number;
  readonly signal?: AbortSignal;
}

interface PlannedEntry {
  readonly id: string;
  readonly plan: PreparedTypeChange;
}

/** What a change of type would do to some notes. */
export interface BulkTypeChangePlan {
  readonly newType: string;
  readonly newLabel: string;
  readonly entries: readonly PlannedEntry[];
  /** They have the type already. */
  readonly unchanged: readonly string[];
  /**
   * Reading gave no note for these ids. Those in `failed` threw an error while they were read or
   * planned.
   */
  readonly missing: readonly string[];
  /** Their type needs a conversion of its own. */
  readonly blocked: readonly { readonly id: string; readonly oldType: string; readonly message: string }[];
  readonly failed: readonly string[];
  /** The properties that the new type doesn't know, without and with a value in any of the notes. */
  readonly emptyKeys: readonly string[];
  readonly valuedKeys: readonly string[];
  readonly hasRemovals: boolean;
}

/**
 * Told apart by which key is there, `plan` or `skip`. Only a blocked note brings a reason for the
 * summary to build on.
 */
type NotePlan =
  | { readonly plan: PreparedTypeChange }
  | { readonly skip: "missing" | "unchanged" }
  | { readonly skip: "blocked"; readonly oldType: string; readonly message: string };

/**
 * Serves the first plan and each new try in `commitOne`. A note that is gone, has the type already
 * or may not change is an ordinary outcome; errors from reading are left to the caller.
 */
export async function planOneTypeChange(
  id: string,
  newType: string,
  data: TypeChangeData,
  registry: RegistrySnapshot,
): Promise<NotePlan> {
  const note = await data.get(id);
  if (!note) return { skip: "missing" };
  const frontmatter = noteFrontmatterRecord(note);
  const oldType = declaredTypeOf(frontmatter, noteTypeOf(note));
  if (oldType === newType) return { skip: "unchanged" };
  const { snapshot, registryGeneration, propertyDefinitionRevision, definitions } = registry;
  const transition = checkNoteTypeTransition(oldType, newType, { customTypes: Object.keys(definitions) });
  if (!transition.allowed) return { skip: "blocked", oldType, message: transition.message ?? "" };
  // Made with the same function that `commitOne` hands over for the commit, so that the two hashes
  // can be compared.
  const noteRevision = frontmatterHash(frontmatter);
  return {
    plan: planNoteTypeChange(oldType, newType, frontmatter, {
      snapshot,
      registryGeneration,
      propertyDefinitionRevision,
      noteRevision,
    }),
  };
}

/** Looks at notes that are to get another type. Changes nothing. */
export async function planBulkTypeChange(
  ids: readonly string[],
  newType: string,
  { data, registry, batchSize = BATCH_SIZE, signal }: BulkTypeChangeOptions,
): Promise<BulkTypeChangePlan> {
  await registry.ensureLoaded();
  // Read once for all notes, after loading, so the plans rest on the same generation of the
  // registry.
  const snapshot = readRegistrySnapshot(registry);
  const outcomes = new Map<string, NotePlan | "failed">();
  await forEachBatch(
    ids,
    (batch) =>
      Promise.all(
        batch.map(async (id) => {
          // Caught for each note, since a single rejection would otherwise make `Promise.all`
          // reject for the whole batch.
          outcomes.set(id, await planOneTypeChange(id, newType, data, snapshot).catch(() => "failed" as const));
        }),
      ),
    { batchSize, ...(signal && { signal }) },
  );
  // Notes enter the map in the order in which they finish; this brings back the order of `ids`. An
  // id without an outcome drops out.
  const inOrder = ids.flatMap((id) => {
    const outcome = outcomes.get(id);
    return outcome ? [{ id, outcome }] : [];
  });
  const skipped = (reason: string) =>
    inOrder.filter(({ outcome }) => outcome !== "failed" && "skip" in outcome && outcome.skip === reason);
  const entries = inOrder.flatMap(({ id, outcome }) =>
    outcome !== "failed" && "plan" in outcome ? [{ id, plan: outcome.plan }] : [],
  );
  const emptyKeys = removedKeys(entries, "emptyRemovals");
  const valuedKeys = removedKeys(entries, "valuedRemovals");
  return {
    newType,
    newLabel: entries[0]?.plan.newResolution.label || registry.resolve(newType).label || newType,
    entries,
    unchanged: skipped("unchanged").map(({ id }) => id),
    missing: skipped("missing").map(({ id }) => id),
    blocked: skipped("blocked").map(({ id, outcome }) => {
      // The cast is needed because the filter in `skipped` compares strings and doesn't narrow the
      // type.
      const { oldType, message } = outcome as Extract<NotePlan, { readonly skip: "blocked" }>;
      return { id, oldType, message };
    }),
    failed: inOrder.filter(({ outcome }) => outcome === "failed").map(({ id }) => id),
    emptyKeys,
    valuedKeys,
    hasRemovals: emptyKeys.length + valuedKeys.length > 0,
  };
}

/**
 * Gives each key once, sorted. A property that is empty in one note and has a value in another is
 * in both lists.
 */
function removedKeys(entries: readonly PlannedEntry[], kind: "emptyRemovals" | "valuedRemovals"): string[] {
  return [...new Set(entries.flatMap(({ plan }) => plan[kind].map(({ key }) => key)))].sort();
}

/**
 * Notes that a cancelled run didn't reach are in none of the three counts. With 30 entries, 24
 * committed and 1 conflicted, 5 are uncounted, and `unresolvedIds` holds 6.
 */
export interface BulkTypeChangeResult {
  readonly total: number;
  readonly committed: number;
  readonly conflicted: number;
  readonly failed: number;
  readonly cancelled: boolean;
  /** The notes that don't have the type, in the order of the plan. */
  readonly unresolvedIds: readonly string[];
}

export interface ApplyTypeChangeOptions extends BulkTypeChangeOptions {
  readonly removalPolicy?: TypeChangePolicy;
  /**
   * How many further tries follow a first conflict, not the number of tries in all.
   */
  readonly maxConflicts?: number;
  readonly onProgress?: (progress: { readonly done: number; readonly total: number }) => void;
}

/** Gives the planned notes their new type, each for itself. */
export async function applyBulkTypeChange(
  plan: BulkTypeChangePlan,
  options: ApplyTypeChangeOptions,
): Promise<BulkTypeChangeResult> {
  const { batchSize = BATCH_SIZE, signal, onProgress } = options;
  const { entries } = plan;
  const outcomes = new Map<string, CommitOutcome>();
  const { cancelled } = await forEachBatch(
    entries,
    (batch) =>
      Promise.all(
        batch.map(async (entry) => {
          // An error in one commit marks that note as failed and lets the others go on.
          outcomes.set(entry.id, await commitOne(entry, plan.newType, options).catch(() => "failed" as const));
        }),
      ),
    {
      batchSize,
      ...(signal && { signal }),
      atOnce: BATCHES_AT_ONCE,
      onProgress: (done, total) => onProgress?.({ done, total }),
    },
  );
  const count = (wanted: CommitOutcome) => [...outcomes.values()].filter((outcome) => outcome === wanted).length;
  return {
    total: entries.length,
    committed: count("committed"),
    conflicted: count("conflicted"),
    failed: count("failed"),
    cancelled,
    unresolvedIds: entries.map(({ id }) => id).filter((id) => outcomes.get(id) !== "committed"),
  };
}

type CommitOutcome = "committed" | "conflicted" | "failed";

/**
 * Commits one note, by default in up to four tries: the first and three more after conflicts. A
 * status other than “committed” or “conflict” ends it at once.
 */
async function commitOne(
  { id, plan: first }: PlannedEntry,
  newType: string,
  { data, registry, removalPolicy = "keep", maxConflicts = MAX_CONFLICTS }: ApplyTypeChangeOptions,
): Promise<CommitOutcome> {
  let plan = first;
  for (let attempt = 0; attempt <= maxConflicts; attempt += 1) {
    const { status } = await data.commitNoteTypeChange(id, plan, {
      removalPolicy,
      noteRevision: (_meta: unknown, frontmatter: Parameters<typeof frontmatterHash>[0]) =>
        frontmatterHash(frontmatter),
      // Handed over as a function, so the generations can be read at the commit itself and not
      // when the call is made.
      currentDefinitionGenerations: () => currentGenerations(registry),
      changeOrigin: "bulk-type-change",
    });
    if (status === "committed") return "committed";
    if (status !== "conflict") return "failed";
    // Each reading of the types makes the plans of all other notes out of date: one does for those that meet here.
    if (registry.getGeneration() === plan.evidence.registryGeneration) await registry.settle();
    const next = await planOneTypeChange(id, newType, data, readRegistrySnapshot(registry));
    // Somebody else may have given the note this type meanwhile, which is as good as a commit. A
    // note that is gone or blocked by now counts as a conflict.
    if ("skip" in next) return next.skip === "unchanged" ? "committed" : "conflicted";
    // The person agreed to lose these properties, and no others.
    if (!jsonEqual(removalsOf(next.plan), removalsOf(first))) return "conflicted";
    plan = next.plan;
  }
  return "conflicted";
}

/**
 * Keeps the two kinds apart and sorts the keys, so their order in the note makes no difference.
 * Changed values under the same keys aren't noticed here.
 */
function removalsOf({ emptyRemovals, valuedRemovals }: PreparedTypeChange) {
  return [emptyRemovals, valuedRemovals].map((list) => list.map(({ key }) => key).sort());
}

/** What came of it, in one line. Without a result, nothing was changed. A view that was left has no selection. */
export function summarizeBulkTypeChange(
  plan: BulkTypeChangePlan,
  result?: BulkTypeChangeResult,
  { isLeft = false }: { readonly isLeft?: boolean } = {},
): string {
  const { newLabel, unchanged, blocked, missing, failed } = plan;
  // These come from the plan and were never tried. With 2 missing and 1 failed, the last part
  // speaks of 3 files.
  const unread = missing.length + failed.length;
  const unchangeable = result ? result.conflicted + result.failed : 0;
  // Parts that don't apply are false and are filtered out before joining; the first is always
  // there. A cancelled run names the total as well, so that the person sees how far it got.
  return [
    !result
      ? `No files changed to ${newLabel}`
      : result.cancelled
        ? `Changed ${countUntilStop(result.committed, `${countFiles(result.total)} to ${newLabel}`)}`
        : `Changed ${countFiles(result.committed)} to ${newLabel}`,
    unchangeable > 0 && `${countFiles(unchangeable)} could not be changed${isLeft ? "" : " and stay selected"}`,
    unchanged.length > 0 && `${countFiles(unchanged.length)} already ${newLabel}`,
    blocked.length > 0 && `${countFiles(blocked.length)} left out: their type can't be changed this way`,
    unread > 0 && `${countFiles(unread)} could not be read`,
  ]
    .filter(Boolean)
    .join(" · ");
}
