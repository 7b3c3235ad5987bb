/*
 * Wraps the general picker for notes: it turns a stored id into a title and a picked note into the
 * key that lastingKeyOf gives for it.
 */
import { createPicker, type PickerOptions } from "../../kit/settings/controls";
import { lastingKeyOf } from "../../shell/workspace-vault";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export interface PickedNote {
  readonly id: string;
  readonly title?: string | null;
  readonly filename?: string | null;
}

export interface NotePickerOptions extends Omit<PickerOptions, "describe" | "pick"> {
  readonly data: VaultDataLayer | null;
  readonly pickNote: PickerOptions["pick"];
}

/** What a field shows for a chosen note. */
export function describePickedNote(noteId: string | null, notes: readonly PickedNote[]): string {
  // An empty title falls back to the file name, and an empty file name to "Untitled".
  if (!noteId) return "";
  const note = notes.find(({ id }) => id === noteId);
  return note ? note.title || note.filename || "Untitled" : "Missing note — was it deleted?";
}

export function createNotePicker({ data, pickNote, ...options }: NotePickerOptions): HTMLElement {
  // The list is read at each call. Without a data layer it is empty, so a chosen id shows as
  // missing.
  const describe = (noteId: string | null) => describePickedNote(noteId, data?.listFiles() ?? []);
  const pick = async (request: Parameters<typeof pickNote>[0]) => {
    const noteId = await pickNote(request);
    // An empty pick is passed on as it is.
    return noteId && lastingKeyOf(data, noteId);
  };
  return createPicker({ ...options, describe, pick });
}
