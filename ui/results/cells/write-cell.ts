import { parseTagListText } from "../../editor/kit/tag-list";
import { tellUnreadableRepeat } from "../../editor/kit/unreadable-repeat";
import { refuseUnknown, valueTakenBack } from "../../editor/pane/note-property-write";
import { createNoteRename } from "../../editor/pane/vault-pane-data";
import { itemsOf, joinLists } from "../../note/properties/join-lists";
import { valueNamed } from "../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { writtenMealStatus } from "../../records/meals/meal-summary";
import { resumesHabit } from "../../records/routines/habit-pauses";
import { completesRepeatingTask } from "../../records/routines/task-repeat";
import type { ChangeOrigin } from "../../vault/data-layer/operations/notes";
import type { DoneTaskOccurrence } from "../../vault/data-layer/operations/tasks";
import { INLINE_EDIT_SOURCE } from "../constants";
import type { SearchViewData } from "../contract/options";

export interface CellWrite {
  readonly noteId: string;
  /** The property as the note names it. */
  readonly name: string;
  readonly value: unknown;
  readonly origin: ChangeOrigin;
  /** What the value was worked out from. Items of a list that others changed meanwhile are kept. */
  readonly before?: unknown;
  /** What the note may hold. Any other value is somebody else's, and stays: `PropertyChangedElsewhereError`. */
  readonly known?: readonly unknown[] | undefined;
  /** The value is the old one again, in whose place this one was written. What others have written since stays. */
  readonly undoes?: UndoneValue | undefined;
  /** Gets what the file had in the value's place. Not called where more than a value changes. */
  readonly onReplace?: ((old: FrontmatterValue | undefined) => void) | undefined;
  /** Offers the way back when the value completes a repeating task. Otherwise the application does. */
  readonly onOccurrenceDone?: ((done: DoneTaskOccurrence) => void) | undefined;
}

export interface UndoneValue {
  readonly written: unknown;
  /** Hears that the note keeps a value of somebody else. */
  onKeep(): void;
}

/**
 * Writes a value into a note. Only the header changes, so that nothing typed in the open note beside it is undone.
 * Fails when the note is gone.
 */
export async function writeCellValue(data: SearchViewData, write: CellWrite): Promise<void> {
  const { noteId, name, value, origin, onReplace } = write;
  if (name === "title") {
    const title = typeof value === "string" ? value.trim() : "";
    if (title !== "") await createNoteRename(data)(noteId, title);
    return;
  }
  const options = { source: INLINE_EDIT_SOURCE, origin };
  if (name === "repeat") {
    await data.updateTaskRepeat(noteId, value || null, options);
    return;
  }
  if (!data.getFile(noteId)) throw new NoteGoneError();
  const task = name === "status" && value === "done" ? await data.get(noteId) : null;
  if (task && completesRepeatingTask(task, value)) {
    await data.completeTaskOccurrence(noteId, { ...options, onDone: write.onOccurrenceDone });
    return;
  }
  const { before, known, undoes } = write;
  const refuse = Array.isArray(value)
    ? undefined
    : refuseUnknown(name, known as readonly FrontmatterValue[] | undefined);
  const join = (held: FrontmatterValue | undefined): unknown => {
    if (!Array.isArray(value)) return value;
    const others = Array.isArray(held) ? withoutEarlierItems(held, write) : held;
    if (name === "tags") return mergeTags(others, before, value);
    return Array.isArray(before) ? joinLists(itemsOf(others), before, value) : value;
  };
  const isLocked = data.getFile(noteId)?.locked;
  let isKept = false;
  /** More than the value changes. */
  let larger: { readonly write: () => Promise<unknown>; readonly old: FrontmatterValue | undefined } | undefined;
  const largerWrite = (held: NoteFrontmatter, next: unknown) => {
    // A meal that had no status was planned.
    const status = writtenMealStatus(held, name, undoes ? (next ?? "planned") : next);
    if (status) return () => data.setMealStatus(noteId, status, typeof origin === "string" ? origin : origin.origin);
    return resumesHabit(held, name, next) ? () => data.resumeHabit(noteId, options) : undefined;
  };
  const takeBack = (held: FrontmatterValue | undefined, written: unknown) => {
    const old = name === "tags" && typeof value === "string" ? parseTagListText(value) : value;
    const next = valueTakenBack(held, written as FrontmatterValue, old as FrontmatterValue);
    isKept = next === held && next !== old;
    return next;
  };
  const revise = (held: NoteFrontmatter) => {
    refuse?.(held);
    const old = valueNamed(held, name);
    const next = undoes ? takeBack(old, undoes.written) : join(old);
    if (isKept) return {};
    const write = isLocked ? undefined : largerWrite(held, next);
    larger = write && { write, old };
    if (larger) return {};
    // Many notes may be cleared at once, also some that never had the property.
    const isEmpty = next === "" || (Array.isArray(next) && next.length === 0);
    return isEmpty && old === undefined ? {} : { [name]: next as FrontmatterValue };
  };
  const replaced = await data.setValues(noteId, revise, options);
  await larger?.write();
  onReplace?.(larger ? larger.old : valueNamed(replaced, name));
  if (isKept) undoes?.onKeep();
  if (task) tellUnreadableRepeat(task, value);
}

export class NoteGoneError extends Error {
  override readonly name = "NoteGoneError";
  readonly code = "note-gone";

  constructor() {
    super("Note not found — it may have been deleted.");
  }
}

/** A list without what the same edit has put there, such as a half-typed tag, and doesn't want any more. */
function withoutEarlierItems(
  held: readonly FrontmatterValue[],
  { before, known = [], value }: CellWrite,
): FrontmatterValue[] {
  const itemsIn = (...lists: readonly unknown[]) =>
    new Set(lists.flatMap((list) => (Array.isArray(list) ? list.map((item) => JSON.stringify(item)) : [])));
  const earlier = itemsIn(...known);
  const stays = itemsIn(before, value);
  return held.filter((item) => !earlier.has(JSON.stringify(item)) || stays.has(JSON.stringify(item)));
}

/** The tags that a note has now, with what was added and without what was taken away. */
export function mergeTags(
  current: FrontmatterValue | undefined,
  before: unknown,
  next: readonly unknown[],
): FrontmatterValue[] {
  // Other programs also write them as one text.
  const held: readonly FrontmatterValue[] = Array.isArray(current) ? current : parseTagListText(current ?? "");
  const known = new Set((Array.isArray(before) ? before : held).map(String));
  const wanted = new Set(next.map(String));
  const kept = held.filter((tag) => wanted.has(String(tag)) || !known.has(String(tag)));
  return [...kept, ...[...wanted].filter((tag) => !known.has(tag) && !held.some((other) => String(other) === tag))];
}
