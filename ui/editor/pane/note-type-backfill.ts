/*
 * Finds the notes of a type family that lack properties their type defines, and either counts them
 * or writes what is lacking. Both ways first fix one state of the registry and a list of
 * candidates, then plan each note from its current data, batch by batch. Notes that failed,
 * conflicted or were never reached come back as unresolved ids, which a retry takes as its
 * candidates. The helpers that read frontmatter, types and registry generations also serve the
 * type change of a single note.
 */
import { isPlainObject } from "../../../shared/json/values";
import { copyPlain } from "../../note/properties/plain-data";
import type { NoteFrontmatter } from "../../note/text/records";
import { noteTypeFamily } from "../../note/types/family";
import type { NoteTypeDefinitions, NoteTypeRegistrySnapshot } from "../../note/types/note-type";
import type { NoteTypeRegistry } from "../../note/types/registry-contract";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { type PreparedTypeChange, planNoteTypeChange } from "../../note/types/type-change-planner";
import { frontmatterHash } from "./frontmatter-hash";

type Fields = Readonly<Record<string, unknown>>;

const BATCH_SIZE = 25;
const RUNNER_BATCH_SIZE = 50;
/** How many batches of changes keep the disk busy. */
export const BATCHES_AT_ONCE = 8;
const CHANGE_ORIGIN = "note-type-backfill";

export interface TypedNote {
  readonly id: string;
  readonly type?: string;
}

/** What a backfill needs of the open vault. */
export interface BackfillData {
  get(noteId: string, options?: { readonly backgroundIo?: boolean }): Promise<object | null>;
  /**
   * Asked once per type, and only when the method for several types at once is absent.
   */
  listNotesByDeclaredType?(type: string): readonly TypedNote[] | Promise<readonly TypedNote[]>;
  listNotesByDeclaredTypes?(types: readonly string[]): readonly TypedNote[] | Promise<readonly TypedNote[]>;
  /**
   * A preview does without it. In a run, each note that lacks something counts as failed when this
   * is absent.
   */
  commitNoteTypeChange?(noteId: string, plan: unknown, options: unknown): Promise<{ readonly status: string }>;
}

export interface BackfillOptions<Progress> {
  readonly data: BackfillData;
  /** The open vault's by default. */
  readonly registry?: NoteTypeRegistry;
  /**
   * Takes the place of the listing by type. Entries that aren't non-empty strings are dropped, and
   * a repeated id counts once.
   */
  readonly candidateIds?: readonly unknown[];
  readonly batchSize?: number;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: Progress) => void;
}

export interface PreviewProgress {
  readonly phase: "preview";
  readonly done: number;
  readonly total: number;
  readonly missingNoteCount: number;
}

export interface RunProgress extends Readonly<RunCounts> {
  readonly phase: "backfill";
  readonly done: number;
  readonly total: number;
}

/**
 * The keys are also the outcomes that a run gives each note, so an outcome can be used directly as
 * the counter to raise.
 */
interface RunCounts {
  committed: number;
  skipped: number;
  conflicted: number;
  failed: number;
}

export interface TypeBackfillCounts {
  /**
   * Comes from the list before any note is read, while the other counts come from the notes as
   * they are read. Ids given by the caller carry no type and count under "note" here.
   */
  candidateCount: number;
  readableCount: number;
  missingNoteCount: number;
  readonly missingKeyCounts: Record<string, number>;
}

interface BackfillResult {
  readonly typeName: string;
  readonly targetTypes: readonly string[];
  readonly candidateIds: readonly string[];
  readonly total: number;
  /**
   * Counts the candidates that were handed to a batch, whatever became of them, so failed notes
   * are included.
   */
  readonly processed: number;
  /**
   * True only when candidates were left over. A stop signal that comes after the last batch was
   * taken leaves this false.
   */
  readonly cancelled: boolean;
  /** What is left to do, in the order of the candidates. */
  readonly unresolvedIds: readonly string[];
}

export interface BackfillPreview extends BackfillResult {
  readonly readableCount: number;
  readonly missingNoteCount: number;
  readonly skippedCount: number;
  readonly failedCount: number;
  readonly missingKeyCounts: Readonly<Record<string, number>>;
  readonly byType: Readonly<Record<string, Readonly<TypeBackfillCounts>>>;
}

export interface BackfillRunResult extends BackfillResult, Readonly<RunCounts> {}

/** Counts which notes of a type lack which of its properties. Changes nothing. */
export async function planNoteTypeBackfill(
  typeName: string,
  options: BackfillOptions<PreviewProgress>,
): Promise<BackfillPreview> {
  const run = await prepareBackfill(typeName, options);
  const { targetTypes, candidateIds } = run;
  // Without a prototype, a type or property named like "constructor" finds no inherited value, so
  // its count starts at 0.
  const byType: Record<string, TypeBackfillCounts> = Object.create(null);
  for (const type of targetTypes) {
    const candidateCount = run.candidateTypes.filter((candidate) => candidate === type).length;
    byType[type] = { candidateCount, readableCount: 0, missingNoteCount: 0, missingKeyCounts: Object.create(null) };
  }
  const missingKeyCounts: Record<string, number> = Object.create(null);
  const counts = { readableCount: 0, missingNoteCount: 0, skippedCount: 0, failedCount: 0 };
  const unresolved = new Set<string>();

  const previewNote = async (noteId: string) => {
    try {
      const found = await run.planFor(noteId);
      if (!found) {
        counts.skippedCount += 1;
        return;
      }
      // An entry exists for sure: `planFor` gives null for types outside `targetTypes`, and the
      // loop above made one entry for each of those.
      const ofType = byType[found.type]!;
      counts.readableCount += 1;
      ofType.readableCount += 1;
      if (found.plan.additions.length === 0) return;
      counts.missingNoteCount += 1;
      ofType.missingNoteCount += 1;
      for (const { key } of found.plan.additions) {
        missingKeyCounts[key] = (missingKeyCounts[key] ?? 0) + 1;
        ofType.missingKeyCounts[key] = (ofType.missingKeyCounts[key] ?? 0) + 1;
      }
    } catch {
      // A note that can't be read or planned costs only itself. It stays unresolved, while a
      // skipped one doesn't, as there is nothing left to do for it.
      counts.failedCount += 1;
      unresolved.add(noteId);
    }
  };
  const outcome = await forEachBatch(candidateIds, (batch) => Promise.all(batch.map(previewNote)), {
    batchSize: options.batchSize ?? BATCH_SIZE,
    signal: options.signal,
    onProgress: (done, total) =>
      options.onProgress?.({ phase: "preview", done, total, missingNoteCount: counts.missingNoteCount }),
  });
  return { ...resultOf(typeName, run, outcome, unresolved), ...counts, missingKeyCounts, byType };
}

/** Gives the notes of a type the properties that they lack. No value is changed, and none is taken away. */
export async function runNoteTypeBackfill(
  typeName: string,
  options: BackfillOptions<RunProgress>,
): Promise<BackfillRunResult> {
  const run = await prepareBackfill(typeName, options);
  const counts: RunCounts = { committed: 0, skipped: 0, conflicted: 0, failed: 0 };
  const unresolved = new Set<string>();

  const fillNote = async (noteId: string): Promise<keyof RunCounts> => {
    const found = await run.planFor(noteId);
    // Notes that lack nothing end here, before a commit is needed, so running the backfill again
    // over finished notes writes nothing.
    if (!found || found.plan.additions.length === 0) return "skipped";
    const { data } = options;
    if (!data.commitNoteTypeChange) {
      throw new Error("The data layer does not provide the conditional note-type mutation boundary.");
    }
    const { status } = await data.commitNoteTypeChange(noteId, found.plan, {
      removalPolicy: "keep",
      mode: "additions-only",
      // Uses the same hash as the plan's own `noteRevision`, so the two can be compared when the
      // commit looks at the current frontmatter.
      noteRevision: (_meta: unknown, frontmatter: NoteFrontmatter) => frontmatterHash(frontmatter),
      currentDefinitionGenerations: () => currentGenerations(run.registry),
      changeOrigin: CHANGE_ORIGIN,
    });
    if (status === "committed") return "committed";
    // A conflict is told apart from other refusals, but both leave the note unresolved.
    return status === "conflict" ? "conflicted" : "failed";
  };
  const outcome = await forEachBatch(
    run.candidateIds,
    (batch) =>
      Promise.all(
        batch.map(async (noteId) => {
          // The rejection is caught per note. Otherwise one failing note would reject the whole
          // batch and with it the run.
          const became = await fillNote(noteId).catch(() => "failed" as const);
          counts[became] += 1;
          if (became === "conflicted" || became === "failed") unresolved.add(noteId);
        }),
      ),
    {
      batchSize: options.batchSize ?? BATCH_SIZE,
      signal: options.signal,
      atOnce: BATCHES_AT_ONCE,
      onProgress: (done, total) => options.onProgress?.({ phase: "backfill", done, total, ...counts }),
    },
  );
  return { ...resultOf(typeName, run, outcome, unresolved), ...counts };
}

/** Goes once more through what an earlier run left undone. */
export function retryNoteTypeBackfill(
  typeName: string,
  previous: { readonly unresolvedIds?: readonly string[] },
  options: BackfillOptions<RunProgress>,
): Promise<BackfillRunResult> {
  // The empty list matters: with undefined, the run would list all notes of the type again instead
  // of doing nothing.
  return runNoteTypeBackfill(typeName, { ...options, candidateIds: previous.unresolvedIds ?? [] });
}

/** A note's properties as its file holds them, copied. */
export function noteFrontmatterRecord(note: object): NoteFrontmatter {
  const fields = note as Fields;
  // A whole frontmatter object wins over everything else. Only without one is the record pieced
  // together from custom properties and the note's own fields.
  if (isPlainObject(fields["frontmatter"])) return copyOf(Object.entries(fields["frontmatter"]));
  const custom = isPlainObject(fields["customProperties"]) ? fields["customProperties"] : {};
  const listed = fields["frontmatterKeys"];
  const keys: readonly string[] = Array.isArray(listed)
    ? listed.filter((key) => typeof key === "string")
    : Object.keys(custom);
  // Gives a list of one entry or none, so that `flatMap` drops fields the note doesn't have.
  const own = (key: string): [string, unknown][] => (Object.hasOwn(fields, key) ? [[key, fields[key]]] : []);
  // Reached when no keys are listed and there are no custom properties, but also when the list of
  // keys is there and empty. The identity fields come last, so they win over custom properties of
  // the same name.
  if (keys.length === 0) {
    const identity = ["id", "type", "title", "created", "updated", "private", "tags"];
    return copyOf([...Object.entries(custom), ...identity.flatMap(own)]);
  }
  // Follows the order of the listed keys. For a key that exists in both places, the custom value
  // wins over the note's field; a key found in neither is left out.
  return copyOf(keys.flatMap((key) => (Object.hasOwn(custom, key) ? [[key, custom[key]]] : own(key))));
}

/**
 * An empty or non-text type counts as none: `{ type: "" }` gives "note" unless the caller passes
 * another fallback.
 */
export function declaredTypeOf(frontmatter: Fields, fallback = "note"): string {
  const { type } = frontmatter;
  return typeof type === "string" && type !== "" ? type : fallback;
}

export function noteTypeOf(note: object): string {
  const fields = note as Fields;
  // A text in `custom.type` goes before the note's own `type`, even when it is empty.
  const custom = fields["custom"];
  if (isPlainObject(custom) && typeof custom["type"] === "string") return custom["type"];
  return declaredTypeOf(fields);
}

export interface RegistrySnapshot {
  readonly registry: NoteTypeRegistry;
  readonly definitions: NoteTypeDefinitions;
  readonly propertyDefinitions: NoteTypeRegistrySnapshot["propertyDefinitions"];
  readonly snapshot: NoteTypeRegistrySnapshot;
  readonly registryGeneration: number;
  readonly propertyDefinitionRevision: number;
}

/**
 * The snapshot and both counters are read in one go without awaiting, so no other task can change
 * the registry between them. A plan made from these values carries the generations that belong to
 * its definitions.
 */
export function readRegistrySnapshot(registry: NoteTypeRegistry): RegistrySnapshot {
  const snapshot = registry.getSnapshot();
  const { definitions, propertyDefinitions } = snapshot;
  return {
    registry,
    definitions,
    propertyDefinitions,
    snapshot,
    registryGeneration: registry.getGeneration(),
    propertyDefinitionRevision: registry.getPropertyRevision(),
  };
}

/** By these a commit tells whether the definitions are still those of the plan. */
export function currentGenerations(registry: NoteTypeRegistry): {
  readonly noteTypes: number;
  readonly propertyDefinitions: number;
} {
  return { noteTypes: registry.getGeneration(), propertyDefinitions: registry.getPropertyRevision() };
}

export interface BatchOutcome<T> {
  readonly processed: number;
  readonly cancelled: boolean;
  readonly remaining: readonly T[];
}

export interface BatchOptions {
  readonly batchSize?: number;
  readonly signal?: AbortSignal;
  /** So many batches are under way together: while one waits for the disk, the next ones are worked out. */
  readonly atOnce?: number;
  /** Told after each batch how many items are done. */
  readonly onProgress?: (done: number, total: number) => void;
}

/** Works through a list batch by batch. Between two of them it can be stopped. */
export async function forEachBatch<T>(
  items: Iterable<T>,
  callback: (batch: readonly T[]) => unknown,
  { batchSize, signal, atOnce = 1, onProgress }: BatchOptions = {},
): Promise<BatchOutcome<T>> {
  // Copied up front, so the total and the positions hold even if the caller's list changes during
  // the work.
  const list = [...items];
  // Zero, negative, fractional or absent sizes fall back to 50.
  const size = Number.isInteger(batchSize) && Number(batchSize) > 0 ? Number(batchSize) : RUNNER_BATCH_SIZE;
  let next = 0;
  let done = 0;
  // Each worker takes the next batch as soon as its last one is finished. With 60 items, a size of
  // 25 and 8 workers, three of them get 25, 25 and 10 items and the other five end at once.
  const work = async () => {
    while (next < list.length && !signal?.aborted) {
      const batch = list.slice(next, next + size);
      // Moved on before the await. If it came after, the workers would all take the same batch.
      next += batch.length;
      await callback(batch);
      // Batches may finish out of order, so this is counted apart from `next`, which says how many
      // were taken.
      done += batch.length;
      tell(onProgress, done, list.length);
    }
  };
  await Promise.all(Array.from({ length: atOnce }, work));
  // Batches already taken are finished even after a stop, so the rest is exactly what lies behind
  // `next`. With 60 items in batches of 25 and one worker, a stop during the first gives 25
  // processed and 35 remaining.
  return { processed: next, cancelled: next < list.length, remaining: list.slice(next) };
}

interface PreparedBackfill {
  readonly registry: NoteTypeRegistry;
  readonly targetTypes: readonly string[];
  readonly candidateIds: readonly string[];
  readonly candidateTypes: readonly string[];
  /** Null when the note is gone or has another type by now. */
  planFor(noteId: string): Promise<{ readonly type: string; readonly plan: PreparedTypeChange } | null>;
}

async function prepareBackfill(
  typeName: string,
  { data, registry = getNoteTypeRegistry(), candidateIds: given }: BackfillOptions<never>,
): Promise<PreparedBackfill> {
  // Comes before the snapshot, as both the type family and the plans are worked out from the
  // loaded definitions.
  await registry.ensureLoaded();
  // One state of the definitions for all notes: a change of them makes the commits conflict.
  const { snapshot, definitions, registryGeneration, propertyDefinitionRevision } = readRegistrySnapshot(registry);
  const targetTypes = noteTypeFamily(typeName, { definitions });
  // Given ids skip the listing, even when there are none: an empty array means no candidates.
  const listed = given ? null : await listCandidates(data, targetTypes);
  const candidateIds = listed
    ? listed.map(({ id }) => id)
    : [...new Set(given?.filter((id): id is string => typeof id === "string" && id !== ""))];
  return {
    registry,
    targetTypes,
    candidateIds,
    candidateTypes: listed ? listed.map(noteTypeOf) : candidateIds.map(() => "note"),
    // Reads the note anew instead of relying on the listing, since its type or properties may have
    // changed since then.
    async planFor(noteId) {
      const note = await data.get(noteId, { backgroundIo: true });
      if (!note) return null;
      const frontmatter = noteFrontmatterRecord(note);
      // The type in the frontmatter decides. What the note object says counts only when the
      // frontmatter has none.
      const type = declaredTypeOf(frontmatter, noteTypeOf(note));
      if (!targetTypes.includes(type)) return null;
      // Old and new type are the same, so the plan serves to find what the note lacks of its
      // present type.
      const plan = planNoteTypeChange(type, type, frontmatter, {
        snapshot,
        noteRevision: frontmatterHash(frontmatter),
        registryGeneration,
        propertyDefinitionRevision,
      });
      return { type, plan };
    },
  };
}

/**
 * Checks the type of each listed note again and keeps the first note for each id, so one that is
 * listed under two types is counted and written once. A data layer with neither listing method
 * gives an empty list.
 */
async function listCandidates(data: BackfillData, types: readonly string[]): Promise<readonly TypedNote[]> {
  const notes = data.listNotesByDeclaredTypes
    ? await data.listNotesByDeclaredTypes(types)
    : (await Promise.all(types.map((type) => data.listNotesByDeclaredType?.(type) ?? []))).flat();
  const found = new Map<string, TypedNote>();
  for (const note of notes) {
    if (typeof note.id === "string" && types.includes(noteTypeOf(note)) && !found.has(note.id))
      found.set(note.id, note);
  }
  return [...found.values()];
}

function resultOf(
  typeName: string,
  { targetTypes, candidateIds }: PreparedBackfill,
  { processed, cancelled, remaining }: BatchOutcome<string>,
  unresolved: ReadonlySet<string>,
): BackfillResult {
  // A set, because an id only has to be found here. The order comes from filtering the candidates
  // below.
  const left = new Set([...unresolved, ...remaining]);
  return {
    typeName,
    targetTypes,
    candidateIds,
    total: candidateIds.length,
    processed,
    cancelled,
    unresolvedIds: candidateIds.filter((id) => left.has(id)),
  };
}

function copyOf(entries: readonly (readonly [string, unknown])[]): NoteFrontmatter {
  const record = Object.create(null) as NoteFrontmatter;
  // Undefined values are left out, while null is kept as a value. When a key comes twice, the
  // later entry wins.
  for (const [key, value] of entries)
    if (value !== undefined) record[key] = copyPlain(value) as NoteFrontmatter[string];
  return record;
}

function tell<Progress extends unknown[]>(
  listener: ((...progress: Progress) => void) | undefined,
  ...progress: Progress
): void {
  try {
    listener?.(...progress);
  } catch {
    // Whoever shows the progress can't stop the work.
  }
}
