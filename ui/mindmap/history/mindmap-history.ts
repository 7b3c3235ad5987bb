/*
 * Keeps one order of undo for two kinds of change: typing, which the note's own history undoes,
 * and layout fields, which are written back through the host's callbacks. Commands come in through
 * `recordBody`, `recordLayout` or `commitLayout` and end in `commit`, which empties the redo list.
 * Undo and redo go through `step`, which moves an entry from one list to the other only after the
 * text or layout has really changed. An outcome of "failed" leaves the entry where it is for
 * another try, while "invalidated" drops it. Listeners get a fresh availability after such
 * changes, and after `dispose` most calls throw.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { NoteBodyHistory, NoteBodyHistoryAvailability } from "../../note-session/lease";
import type {
  LayoutChangeReport,
  LayoutFieldView,
  LayoutFieldWrite,
  LayoutWriteMeta,
  MindmapHistory,
  MindmapHistoryAvailability,
  MindmapHistoryCommand,
  MindmapHistoryEntry,
  MindmapHistoryFailure,
  MindmapHistoryResult,
} from "../contracts/history";
import { type LayoutFieldChange, MISSING_FIELD, type MindmapViewState } from "../contracts/view-state";
import {
  type FieldPath,
  fieldAt,
  fieldPath,
  fieldsOverlap,
  planLayoutFields,
  sameFieldValue,
} from "../view-state/layout-fields";
import { MAX_MAP_HISTORY_ENTRIES, NEVER_RECORDED_KINDS } from "./constants";

export interface MindmapHistoryOptions {
  /** The history of the note's text, which this one never repeats. */
  readonly bodyHistory?: Pick<NoteBodyHistory, "getAvailability" | "undo" | "redo" | "subscribe"> | null;
  /**
   * Without it no layout command can be recorded, committed, undone or redone, since each of these
   * compares with the present state.
   */
  readonly readLayout?: () => MindmapViewState;
  /** Writes the fields before it returns. False, or `ok: false`, when it refuses. */
  readonly applyLayout?: (fields: readonly LayoutFieldWrite[], meta: LayoutWriteMeta) => unknown;
  readonly maxEntries?: number;
  /** Throws, or answers false, when nothing may be written now. */
  readonly isWritable?: () => boolean;
  /** Tells of changes that others make to the view state. */
  readonly subscribeLayout?: (listener: (change: LayoutChangeReport) => void) => () => void;
}

export class MindmapHistoryReleasedError extends Error {
  override readonly name = "MindmapHistoryReleasedError";
  readonly code = "mindmap-history.released";

  constructor() {
    super("This map has been closed.");
  }
}

export function createMindmapHistory(options: MindmapHistoryOptions): MindmapHistory {
  return new MapHistory(options);
}

type Direction = "undo" | "redo";
type Failure = { readonly reason: string; readonly error?: unknown };
/**
 * "failed" means that the entry may still work later and is kept; "invalidated" means that it no
 * longer fits and is dropped.
 */
type Applied = { readonly status: "applied" } | ({ readonly status: "failed" | "invalidated" } & Failure);

/**
 * Holds no texts and no states: each entry names a group of the note's history, or the fields that a command changed.
 * An entry is undone only while the world still looks as it left it; one that no longer fits is dropped, and said so.
 */
class MapHistory implements MindmapHistory {
  /**
   * Oldest first, so the next to undo is the last. The lists are replaced and never changed in
   * place, which lets a loop go on over an old one.
   */
  private past: readonly MindmapHistoryEntry[] = [];
  /** The next to redo comes first. */
  private future: readonly MindmapHistoryEntry[] = [];
  private invalidations: readonly MindmapHistoryFailure[] = [];
  private lastFailure: MindmapHistoryFailure | null = null;
  /**
   * The last that the note's history told. Between steps the subscription keeps it up to date;
   * `readBody` asks again before a decision hangs on it.
   */
  private body: NoteBodyHistoryAvailability | null;
  private isReleased = false;
  /**
   * Above zero while the host is writing for this history, so that its reports of that write
   * aren't taken for somebody else's.
   */
  private applying = 0;
  private readonly origin = Symbol("quimbel.mindmap-history");
  private readonly listeners = new Set<(availability: MindmapHistoryAvailability) => void>();
  private readonly endings: (() => void)[] = [];
  /**
   * What to run once a command is undone, by command id; see `whenUndone`.
   */
  private readonly followers = new Map<string, () => void>();
  private readonly maxEntries: number;

  constructor(private readonly options: MindmapHistoryOptions) {
    const { maxEntries, bodyHistory, subscribeLayout } = options;
    // Missing, zero or unreadable numbers fall back to the default, and the rest is held between 1
    // and the maximum: 0 gives 200, -5 gives 1, 1000 gives 200 and 12.7 gives 12.
    const wanted = Math.floor(Number(maxEntries)) || MAX_MAP_HISTORY_ENTRIES;
    this.maxEntries = Math.min(Math.max(wanted, 1), MAX_MAP_HISTORY_ENTRIES);
    this.body = bodyHistory?.getAvailability() ?? null;
    const stopBody = bodyHistory?.subscribe(
      (availability) => {
        if (this.isReleased) return;
        this.body = availability;
        this.tell();
      },
      { emitCurrent: false },
    );
    const stopLayout = subscribeLayout?.((change) => void this.notifyLayoutChange(change));
    for (const stop of [stopLayout, stopBody]) if (stop) this.endings.push(stop);
  }

  /**
   * Still answers after `dispose`, with `released` set. `canUndo` and `canRedo` don't take the
   * host's `isWritable` into account, so read them together with `writable`. The ids and labels
   * name the next entry even when it can't be reached.
   */
  getAvailability(): MindmapHistoryAvailability {
    const last = this.past.at(-1);
    const next = this.future[0];
    return Object.freeze({
      released: this.isReleased,
      writable: this.refusal() === null,
      canUndo: last !== undefined && this.isReachable(last, "undo"),
      canRedo: next !== undefined && this.isReachable(next, "redo"),
      undoCommandId: last?.id ?? null,
      undoLabel: last?.label ?? null,
      redoCommandId: next?.id ?? null,
      redoLabel: next?.label ?? null,
      pastCount: this.past.length,
      futureCount: this.future.length,
      invalidatedCount: this.invalidations.length,
      lastFailure: this.lastFailure,
      lastInvalidation: this.invalidations.at(-1) ?? null,
    });
  }

  /**
   * Records typing that is already in the note's history. The command's id must be that of the
   * group which the note would undo next; otherwise the entry could never be undone in step with
   * the text. A malformed id or label throws instead of giving a "failed" answer.
   */
  recordBody(command: MindmapHistoryCommand): MindmapHistoryResult {
    this.assertAlive();
    const described = describeHistoryCommand(command, "Edit note");
    const { id: commandId, label, kind } = described;
    const details = { commandId, type: "body" } as const;
    if (NEVER_RECORDED_KINDS.includes(kind)) return answer("ignored", { ...details, reason: "not-history" });
    const refusal = this.refusal();
    if (refusal) return answer("failed", { ...details, ...refusal });
    const body = this.readBody();
    if (!this.options.bodyHistory || body?.hasUndo !== true || body.undoGroupId !== commandId) {
      return answer("failed", { ...details, reason: "body-group-unavailable" });
    }
    // The note's own label wins over the command's: a group begun as "Edit heading" and recorded
    // without a label is undone as "Edit heading", not as "Edit note".
    return this.commit({ type: "body", id: commandId, label: body.undoLabel || label, kind, fields: [] });
  }

  /**
   * Records a change that the host has already made. Nothing is written; the state read afresh
   * must show every `after` value, or the answer is "postcondition-mismatch".
   */
  recordLayout(command: MindmapHistoryCommand): MindmapHistoryResult {
    return this.takeLayout(command, true, (entry) => {
      const state = this.readLayout();
      if ("reason" in state) return { status: "failed", ...state };
      const isDone = entry.fields.every(({ path, after }) => sameFieldValue(fieldAt(state.value, path), after));
      return isDone ? { status: "applied" } : { status: "failed", reason: "postcondition-mismatch" };
    });
  }

  /**
   * Makes the change as well as recording it. The `before` values are held against the state that
   * the plan was made from, and `apply` reads the state once more before it writes. The first
   * writing runs as a "redo", so the host sees that direction in its meta.
   */
  commitLayout(command: MindmapHistoryCommand): MindmapHistoryResult {
    return this.takeLayout(command, false, (entry, present) => {
      if (!this.options.applyLayout) return { status: "failed", reason: "apply-layout-unavailable" };
      const isPresent = entry.fields.every(({ path, before }) => sameFieldValue(fieldAt(present, path), before));
      return isPresent ? this.apply(entry, "redo") : { status: "failed", reason: "stale-plan" };
    });
  }

  /**
   * Registers one callback for a command id, replacing an earlier one. It runs a single time,
   * after the undo, and that undo leaves nothing to redo.
   */
  whenUndone(commandId: string, follow: () => void): void {
    this.followers.set(commandId, follow);
  }

  undo(): MindmapHistoryResult {
    return this.step("undo");
  }

  redo(): MindmapHistoryResult {
    return this.step("redo");
  }

  /**
   * Drops the layout entries, undone ones included, whose fields overlap with what others have
   * changed. Body entries have no fields and are never hit. Answers "invalidated" with the ids
   * dropped, or else the plain availability.
   */
  notifyLayoutChange(change: LayoutChangeReport): MindmapHistoryAvailability | MindmapHistoryResult {
    this.assertAlive();
    // A host may pass the origin on, or report during the write without it; either way its report
    // of our own write must not drop the entry being applied.
    if (change.origin === this.origin || this.applying > 0) return this.getAvailability();
    // The first of the three that is a list counts, even an empty one; the others aren't looked at
    // then.
    const listed = [change.paths, change.touchedPaths, change.fields].find(Array.isArray) ?? [];
    const keys = listed
      .map((one) => fieldPath((isPlainObject(one) ? one["path"] : one) as FieldPath).join("."))
      .filter((key) => key !== "");
    if (keys.length === 0) return this.getAvailability();
    const overtaken = [...this.past, ...this.future].filter(({ fields }) =>
      fields.some(({ key }) => keys.some((one) => fieldsOverlap(one, key))),
    );
    const reason = "external-layout-conflict";
    for (const entry of overtaken) this.drop(entry, { reason });
    this.tell();
    if (overtaken.length === 0) return this.getAvailability();
    return answer("invalidated", { commandIds: Object.freeze(overtaken.map(({ id }) => id)), reason });
  }

  /**
   * Shows the entries as frozen views in which a field that didn't exist has no `before` or
   * `after` at all.
   */
  snapshot(): ReturnType<MindmapHistory["snapshot"]> {
    this.assertAlive();
    const viewOf = (entries: readonly MindmapHistoryEntry[]) =>
      Object.freeze(entries.map((entry) => Object.freeze({ ...entry, fields: entry.fields.map(fieldView) })));
    return Object.freeze({ past: viewOf(this.past), future: viewOf(this.future) });
  }

  subscribe: MindmapHistory["subscribe"] = (listener, { emitCurrent = true } = {}) => {
    this.assertAlive();
    // A wrapper for each subscription: the set would take the same listener only once, and the
    // first to unsubscribe would then end it for both.
    const own = (availability: MindmapHistoryAvailability) => listener(availability);
    this.listeners.add(own);
    if (emitCurrent) callQuietly(() => own(this.getAvailability()));
    return () => this.listeners.delete(own);
  };

  /**
   * Marks the history as released before it ends the subscriptions, so that a late word from the
   * note is ignored. Listeners are told one last time, with empty lists, and only then forgotten.
   * A second call does nothing.
   */
  dispose(): void {
    if (this.isReleased) return;
    this.isReleased = true;
    for (const end of this.endings) callQuietly(end);
    this.past = [];
    this.future = [];
    this.tell();
    this.listeners.clear();
  }

  /** Plans a layout command, brings it about or makes sure that it was, and keeps it. */
  private takeLayout(
    command: MindmapHistoryCommand,
    isDone: boolean,
    settle: (entry: MindmapHistoryEntry, present: MindmapViewState) => Applied,
  ): MindmapHistoryResult {
    this.assertAlive();
    const { id, label, kind } = describeHistoryCommand(command, "Change layout");
    const details = { commandId: id, type: "layout" } as const;
    if (NEVER_RECORDED_KINDS.includes(kind)) return answer("ignored", { ...details, reason: "not-history" });
    const refusal = this.refusal();
    if (refusal) return answer("failed", { ...details, ...refusal });
    const present = this.readLayout();
    // The fixed reason comes after the spread and so replaces "read-layout-failed"; the error
    // itself is passed on.
    if ("reason" in present) return answer("failed", { ...details, ...present, reason: "invalid-fields" });
    let fields: readonly LayoutFieldChange[];
    try {
      // A change already made can't have its old values read from the state any more, so the
      // command has to bring them.
      fields = planLayoutFields(command, present.value, { requireBefore: isDone });
    } catch (error) {
      return answer("failed", { ...details, reason: "invalid-fields", error });
    }
    // Fields that keep their value would only make later conflicts more likely. If none is left,
    // nothing is recorded and the redo list survives.
    fields = fields.filter(({ before, after }) => !sameFieldValue(before, after));
    if (fields.length === 0) return answer("noop", { ...details, reason: "no-change" });
    const entry = Object.freeze({ type: "layout" as const, id, label, kind, fields: Object.freeze(fields) });
    const settled = settle(entry, present.value);
    // Nothing has been kept yet, so a change that didn't come about leaves both lists and
    // `lastFailure` as they were.
    if (settled.status !== "applied") return answer(settled.status, { ...details, ...settled });
    return this.commit(entry);
  }

  private commit(entry: MindmapHistoryEntry): MindmapHistoryResult {
    // What was undone belongs to a state that this command has left behind. Since undo and redo
    // only move entries between the lists, trimming here is enough to bound both together: with
    // room for 200, the 201st pushes out the oldest.
    this.future = [];
    this.past = [...this.past, Object.freeze(entry)].slice(-this.maxEntries);
    this.lastFailure = null;
    this.tell();
    const { id: commandId, type, label, fields } = entry;
    return answer("committed", { commandId, type, label, fields: fields.map(fieldView) });
  }

  /**
   * Takes the entry next in line and tries it before touching the lists. A refusal by the host
   * counts as a failure, so an entry outlives a time of read-only.
   */
  private step(direction: Direction): MindmapHistoryResult {
    this.assertAlive();
    const entry = direction === "undo" ? this.past.at(-1) : this.future[0];
    if (!entry) return answer("unavailable", { commandId: null, type: null, reason: "empty" });
    const refusal = this.refusal();
    if (refusal) return this.fail(entry, refusal);
    const outcome = entry.type === "body" ? this.stepBody(entry, direction) : this.apply(entry, direction);
    if (outcome.status === "failed") return this.fail(entry, outcome);
    if (outcome.status === "invalidated") {
      const record = this.drop(entry, outcome);
      this.tell();
      return answer("invalidated", record);
    }
    if (direction === "undo") {
      // Taken out by identity and not by position, because the step has called out to others, who
      // may have changed the lists meanwhile.
      this.past = this.past.filter((one) => one !== entry);
      const follow = this.followers.get(entry.id);
      this.followers.delete(entry.id);
      this.future = follow ? [] : [entry, ...this.future];
      // Runs when the entry has left the past and the redo list is empty, but before listeners are
      // told, so they hear of the outcome of both.
      follow?.();
    } else {
      this.future = this.future.filter((one) => one !== entry);
      this.past = [...this.past, entry];
    }
    this.lastFailure = null;
    this.tell();
    return answer("applied", { commandId: entry.id, type: entry.type, label: entry.label, direction });
  }

  private stepBody(entry: MindmapHistoryEntry, direction: Direction): Applied {
    // Has to come before `isReachable`, which also answers false for a read-only note: the entry
    // would then be dropped instead of kept.
    if (this.readBody()?.writable === false) return { status: "failed", reason: "read-only" };
    const conflict = { status: "invalidated", reason: "body-history-conflict" } as const;
    if (!this.isReachable(entry, direction)) return conflict;
    try {
      // The group that the note says it stepped through must be this one; any other, or none,
      // counts as a conflict.
      return this.options.bodyHistory?.[direction]().groupId === entry.id ? { status: "applied" } : conflict;
    } catch (error) {
      const { code } = error as { readonly code?: unknown };
      if (code === "note-body-history.read-only") return { status: "failed", reason: "read-only", error };
      // What is being typed isn't lost for undo: it can be undone once it is finished.
      if (code === "note-body-history.group-open") return { status: "failed", reason: "group-open", error };
      return { status: "invalidated", reason: "body-history-failed", error };
    }
  }

  /** Writes one side of an entry's fields, provided that the state still has the other. */
  private apply(entry: MindmapHistoryEntry, direction: Direction): Applied {
    // Undo goes from `after` to `before`, redo the other way. The state must match `from` in all
    // fields before anything is written, and `to` when read back afterwards.
    const [from, to] = direction === "undo" ? (["after", "before"] as const) : (["before", "after"] as const);
    const hasSide = (state: MindmapViewState, side: "before" | "after") =>
      entry.fields.every((field) => sameFieldValue(fieldAt(state, field.path), field[side]));
    const before = this.readLayout();
    if ("reason" in before) return { status: "failed", ...before };
    if (!hasSide(before.value, from)) return { status: "invalidated", reason: "layout-conflict" };
    const { applyLayout } = this.options;
    if (!applyLayout) return { status: "failed", reason: "apply-layout-unavailable" };
    const { id: commandId, label, kind } = entry;
    // A side that was missing is written as `exists: false` without a value, which tells the host
    // to remove the field. Undoing the first move of a node to x 40 thus removes `x` and doesn't
    // set it to undefined.
    const fields = entry.fields.map((field) => {
      const exists = field[to] !== MISSING_FIELD;
      return Object.freeze({ ...fieldView(field), exists, ...(exists && { value: field[to] }) });
    });
    const meta = Object.freeze({ commandId, label, kind, type: "layout" as const, direction, origin: this.origin });
    this.applying += 1;
    try {
      const answered = applyLayout(Object.freeze(fields), meta);
      // Only false or `ok: false` is a refusal. An answer of undefined passes, and reading the
      // state again decides.
      if (answered === false || (isPlainObject(answered) && answered["ok"] === false)) {
        return { status: "failed", reason: "apply-layout-failed" };
      }
    } catch (error) {
      return { status: "failed", reason: "apply-layout-failed", error };
    } finally {
      // In `finally`, since a count left above zero after an exception would make the history deaf
      // to all later changes by others.
      this.applying -= 1;
    }
    const after = this.readLayout();
    if ("reason" in after) return { status: "failed", ...after };
    return hasSide(after.value, to) ? { status: "applied" } : { status: "invalidated", reason: "layout-postcondition" };
  }

  private fail(entry: MindmapHistoryEntry, { reason, error }: Failure): MindmapHistoryResult {
    this.lastFailure = failureOf(entry, { reason, error });
    this.tell();
    return answer("failed", this.lastFailure);
  }

  /** Forgets an entry that no longer fits, and remembers why. */
  private drop(entry: MindmapHistoryEntry, { reason, error }: Failure): MindmapHistoryFailure {
    const record = failureOf(entry, { reason, error });
    this.past = this.past.filter((one) => one !== entry);
    this.future = this.future.filter((one) => one !== entry);
    this.invalidations = [...this.invalidations, record].slice(-this.maxEntries);
    this.lastFailure = record;
    return record;
  }

  /** Whether the note's own history would undo or redo just this entry next. */
  private isReachable({ type, id }: MindmapHistoryEntry, direction: Direction): boolean {
    if (this.isReleased) return false;
    // Whether the layout still fits is only found out by `apply`, which reads the state; looking
    // here would mean reading it for each availability.
    if (type === "layout") return true;
    const { body } = this;
    if (!body?.writable) return false;
    return direction === "undo" ? body.hasUndo && body.undoGroupId === id : body.hasRedo && body.redoGroupId === id;
  }

  /**
   * Null when writing is allowed, as it is without an `isWritable` callback. An exception from it
   * counts as a refusal too, with its own reason.
   */
  private refusal(): Failure | null {
    try {
      return (this.options.isWritable?.() ?? true) ? null : { reason: "read-only" };
    } catch (error) {
      return { reason: "authority-error", error };
    }
  }

  private readBody(): NoteBodyHistoryAvailability | null {
    this.body = this.options.bodyHistory?.getAvailability() ?? this.body;
    return this.body;
  }

  /**
   * The state comes wrapped in `value`, so that callers can tell a failure by its `reason` even if
   * a state had a field of that name.
   */
  private readLayout(): { readonly value: MindmapViewState } | Failure {
    try {
      if (!this.options.readLayout) throw new TypeError("A readLayout callback is required");
      return { value: this.options.readLayout() };
    } catch (error) {
      return { reason: "read-layout-failed", error };
    }
  }

  private tell(): void {
    const availability = this.getAvailability();
    // Goes over a copy: whoever subscribes during the round first hears of the next one.
    for (const listener of [...this.listeners]) callQuietly(() => listener(availability));
  }

  private assertAlive(): void {
    if (this.isReleased) throw new MindmapHistoryReleasedError();
  }
}

/** The id, label and kind of a command. Throws a `TypeError` for an id or a label that can't be one. */
function describeHistoryCommand(command: MindmapHistoryCommand, defaultLabel: string) {
  // `groupId` stands in only for an id that is null or undefined; an empty id is refused.
  const id = boundedText(command.id ?? command.groupId, "History command id", 160);
  const label = boundedText(command.label ?? defaultLabel, "History command label", 240);
  // Trimmed and in lower case, so that " Viewport" is still found among the kinds that are never
  // recorded.
  const kind = String(command.kind ?? command.type ?? "layout")
    .trim()
    .toLowerCase();
  return { id, label, kind };
}

function boundedText(value: unknown, name: string, maxLength: number): string {
  if (typeof value === "string" && value.length > 0 && value.length <= maxLength) return value;
  throw new TypeError(`${name} must be a text of 1 to ${maxLength} characters`);
}

/**
 * Leaves out a side that is `MISSING_FIELD`, so the marker doesn't get out: a first move shows
 * `after: 40` and no `before`.
 */
function fieldView({ key, before, after }: LayoutFieldChange): LayoutFieldView {
  return Object.freeze({
    path: key,
    ...(before !== MISSING_FIELD && { before }),
    ...(after !== MISSING_FIELD && { after }),
  });
}

function failureOf({ id, type }: MindmapHistoryEntry, { reason, error }: Failure): MindmapHistoryFailure {
  return Object.freeze({ commandId: id, type, reason, ...(error !== undefined && { error }) });
}

function answer(
  status: MindmapHistoryResult["status"],
  details: Omit<MindmapHistoryResult, "status">,
): MindmapHistoryResult {
  // The status goes last, so that it wins over one that came along in the details.
  return Object.freeze({ ...details, status });
}

/**
 * Keeps a listener's exception from stopping the other listeners, or from making a finished undo
 * look as if it had failed.
 */
function callQuietly(listener: () => void): void {
  try {
    listener();
  } catch (error) {
    console.error("A listener of a map's history failed:", error);
  }
}
