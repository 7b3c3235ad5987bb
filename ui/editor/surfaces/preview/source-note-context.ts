import type { NoteSessionLease } from "../../../note-session/lease";
import { buildNoteFrontmatter } from "../../pane/note-frontmatter";

type Values = Readonly<Record<string, unknown>>;

/** Whose Markdown a preview shows, with the properties that its text may name. */
export interface SourceNoteContext {
  readonly sourceNoteId: string;
  readonly snapshot: { readonly values: Values; readonly noteType?: unknown; readonly revision?: number | string };
  readonly subscribeProperties?: (listener: () => void) => () => void;
}

/** The context that a note's record holds, in whichever form its owner keeps the properties. */
export function sourceNoteContextFromRecord(noteId: unknown, record: unknown): SourceNoteContext | null {
  if (typeof noteId !== "string" || noteId === "" || !isObject(record)) return null;
  const { frontmatter, properties, propertySnapshot, type } = record;
  const held = frontmatter ?? properties ?? (isObject(propertySnapshot) ? propertySnapshot["values"] : undefined);
  const values = held ?? ("title" in record ? buildNoteFrontmatter(record) : null);
  if (!isObject(values)) return null;
  return { sourceNoteId: noteId, snapshot: { values, noteType: type ?? values["type"] } };
}

/** The live context of an open note. Null for sources of text that know no properties. */
export function leasePropertyContext(source: unknown, fallbackId: unknown): SourceNoteContext | null {
  const lease = source as Partial<NoteSessionLease> | null | undefined;
  if (typeof lease?.getPropertySnapshot !== "function" || typeof lease.subscribeProperties !== "function") return null;
  const sourceNoteId = lease.identity?.noteId ?? fallbackId;
  if (typeof sourceNoteId !== "string" || sourceNoteId === "") return null;
  const subscribe = lease.subscribeProperties;
  try {
    return {
      sourceNoteId,
      snapshot: lease.getPropertySnapshot(),
      subscribeProperties: (listener) => subscribe(() => listener(), { emitCurrent: false }),
    };
  } catch {
    return null;
  }
}

function isObject(value: unknown): value is Values {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
