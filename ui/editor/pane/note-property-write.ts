import { inHeldKind, isSameValue } from "../../note/properties/held-kind";
import { itemsOf, joinLists } from "../../note/properties/join-lists";
import { valueNamed } from "../../note/properties/plain-data";
import { propertyValueText } from "../../note/properties/value-text";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { isBuiltinProperty } from "../../note/types/builtins";
import { writtenMealStatus } from "../../records/meals/meal-summary";
import { resumesHabit } from "../../records/routines/habit-pauses";
import { completesRepeatingTask } from "../../records/routines/task-repeat";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { BY_HAND } from "../../vault/index/changed-by";
import type { PropertySnapshot } from "../kit/contracts/property-port";
import { tellUnreadableRepeat } from "../kit/unreadable-repeat";

type Value = FrontmatterValue | undefined;

/**
 * How the vault writes single properties. The operations on live documents are missing where there are none;
 * then the note's file is patched.
 */
export interface PropertyDataApi extends Pick<VaultDataLayer, "setValues"> {
  get?(noteId: string): Promise<unknown>;
  setStringProperty?(noteId: string, key: string, text: string): Promise<unknown>;
  setProperty?(noteId: string, key: string, value: Value): Promise<unknown>;
  addTag?(noteId: string, tag: string): Promise<unknown>;
  removeTag?(noteId: string, tag: string): Promise<unknown>;
  deleteProperty?(noteId: string, key: string): Promise<unknown>;
  completeTaskOccurrence?(noteId: string, options: { readonly source: string }): Promise<unknown>;
  setMealStatus?: VaultDataLayer["setMealStatus"];
  resumeHabit?: VaultDataLayer["resumeHabit"];
}

export interface NotePropertyWriteContext {
  readonly data: PropertyDataApi;
  /** What the caller shows now. */
  readonly snapshot?: PropertySnapshot;
  readonly getSnapshot?: () => PropertySnapshot | Promise<PropertySnapshot>;
  /** What stood there when editing began. Another value by now is a conflict. */
  readonly expected?: { readonly revision: PropertySnapshot["revision"]; readonly value: Value };
  /** The note's values, which tell whether it is a repeating task; or its type and rule alone. */
  readonly note?: unknown;
  readonly noteType?: string;
  readonly repeat?: unknown;
  /** The note doesn't hold the property yet. */
  readonly creating?: boolean;
  /** What the file may hold. Anything else was written by somebody else: `PropertyChangedElsewhereError`. */
  readonly known?: readonly Value[];
  readonly currentValue?: Value;
}

export type NotePropertyWriteResult =
  | {
      readonly status: "written";
      readonly revision?: PropertySnapshot["revision"];
      /** The write completed one occurrence of a repeating task; `note` is the task after it. */
      readonly occurrence?: true;
      readonly note?: unknown;
    }
  | { readonly status: "conflict"; readonly current: PropertySnapshot };

/** Titles and types change more than a value: the file's name, links, other properties. */
export class NotePropertyWriteRejectedError extends Error {
  override readonly name = "NotePropertyWriteRejectedError";
  readonly code = "note-property-write.rejected-key";

  constructor(key: string) {
    super(`Property "${key}" is owned by the editor pane and cannot be written generically.`);
  }
}

/** Somebody else has written the property since it was shown here. Their value stays. */
export class PropertyChangedElsewhereError extends Error {
  override readonly name = "PropertyChangedElsewhereError";
  readonly code = "note-property-write.changed-elsewhere";

  constructor(readonly current: Value) {
    super("This property changed elsewhere.");
  }
}

/** What the person reads whose value found another one there. */
export function describeChangedElsewhere(property: string, own: unknown, theirs: unknown): string {
  const [now, typed] = [theirs, own].map((value) => propertyValueText(value));
  return `${property} was changed elsewhere meanwhile, to “${now}”. You wrote “${typed}”.`;
}

/** Writes one property of a note, on the road that its value and the note allow. */
export async function writeNoteProperty(
  noteId: string,
  key: string,
  value: Value,
  context: NotePropertyWriteContext,
): Promise<NotePropertyWriteResult> {
  if (key === "title" || key === "type") throw new NotePropertyWriteRejectedError(key);
  const conflict = key === "tags" && Array.isArray(value) ? null : await findConflict(key, context);
  if (conflict) return { status: "conflict", current: conflict };

  const { data } = context;
  const written = {
    status: "written" as const,
    ...(context.snapshot?.revision !== undefined && { revision: context.snapshot.revision }),
  };
  const task = context.note ?? { type: context.noteType, repeat: context.repeat };
  if (key === "status" && completesRepeatingTask(task, value) && data.completeTaskOccurrence) {
    await data.completeTaskOccurrence(noteId, BY_HAND);
    return { ...written, occurrence: true, ...(data.get && { note: await data.get(noteId) }) };
  }
  const mealStatus = writtenMealStatus(task, key, value);
  try {
    if (mealStatus && data.setMealStatus) await data.setMealStatus(noteId, mealStatus, BY_HAND.origin);
    else if (resumesHabit(task, key, value) && data.resumeHabit) await data.resumeHabit(noteId, BY_HAND);
    else await writeValue(noteId, key, value, context);
  } catch (error) {
    if (!isLockedNoteError(error)) throw error;
    await patchNote(data, noteId, { [key]: value });
  }
  if (key === "status") tellUnreadableRepeat(task, value);
  return written;
}

/** Locked notes are written on a road of their own. */
export function isLockedNoteError(error: unknown): boolean {
  return error instanceof Error && error.name === "NoteLockedError";
}

/**
 * Changes properties in the note's file; those without a value are taken away. `precondition` gets what the note holds,
 * and throws to call the change off.
 */
export async function patchNote(
  data: PropertyDataApi,
  noteId: string,
  fields: { [key: string]: Value },
  precondition?: (frontmatter: NoteFrontmatter) => void,
): Promise<void> {
  const revise = (held: NoteFrontmatter) => {
    precondition?.(held);
    return fields;
  };
  await data.setValues(noteId, revise, BY_HAND);
}

async function findConflict(
  key: string,
  { expected, snapshot: given, getSnapshot }: NotePropertyWriteContext,
): Promise<PropertySnapshot | null> {
  if (!expected) return null;
  const snapshot = getSnapshot ? await getSnapshot() : given;
  if (!snapshot || !Object.hasOwn(snapshot, "revision") || !snapshot.values) {
    throw new Error("An expected property snapshot requires context.snapshot or context.getSnapshot().");
  }
  const current = Object.hasOwn(snapshot.values, key) ? snapshot.values[key] : undefined;
  const holds = snapshot.revision === expected.revision && Object.is(current, expected.value);
  return holds ? null : snapshot;
}

async function writeValue(noteId: string, key: string, value: Value, context: NotePropertyWriteContext): Promise<void> {
  const { data } = context;
  const patch = () => patchNote(data, noteId, { [key]: value }, refuseUnknown(key, context.known));
  if (typeof value === "string") {
    if (data.setStringProperty) await data.setStringProperty(noteId, key, value);
    else await patch();
    return;
  }
  if (Array.isArray(value)) {
    const tags = key === "tags" && !context.creating ? currentTags(context) : null;
    if (tags && data.addTag && data.removeTag) {
      for (const tag of value) if (!tags.includes(tag)) await data.addTag(noteId, String(tag));
      for (const tag of tags) if (!value.includes(tag)) await data.removeTag(noteId, String(tag));
      return;
    }
  } else if (data.setProperty) {
    await data.setProperty(noteId, key, value);
    return;
  }
  await patch();
}

/**
 * Throws `PropertyChangedElsewhereError` for a note whose property has another value than the known ones. Asks only of
 * properties that are shown as the file has them.
 */
export function refuseUnknown(
  key: string,
  known: readonly Value[] | undefined,
): ((frontmatter: NoteFrontmatter) => void) | undefined {
  if (!known || (isBuiltinProperty(key) && !["status", "priority", "due", "date"].includes(key))) return undefined;
  return (frontmatter) => {
    const current = valueNamed(frontmatter, key);
    if (!known.some((value) => isSameValue(value, current))) throw new PropertyChangedElsewhereError(current);
  };
}

/**
 * What a property is to hold once a change of it is undone: `old`, in whose place `written` came. A value that others gave
 * it since stays, and of a list only what was changed is taken back.
 */
export function valueTakenBack(held: Value, written: Value, old: Value): Value {
  const changed = inHeldKind(written, old);
  if (isSameValue(held, changed)) return old;
  if (!Array.isArray(changed)) return held;
  const rest = joinLists(itemsOf(held), changed, itemsOf(old));
  return rest.length === 0 && itemsOf(old).length === 0 ? old : [...rest];
}

/** For whoever undoes changes and meets such values. */
export const OTHERS_STAY = "What was changed again meanwhile stays as it is.";

function currentTags({ currentValue, snapshot }: NotePropertyWriteContext): readonly FrontmatterValue[] | null {
  if (Array.isArray(currentValue)) return currentValue;
  const shown = snapshot?.values["tags"];
  return Array.isArray(shown) ? shown : null;
}
