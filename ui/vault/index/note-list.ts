/*
 * Keeps a subscriber supplied with the rows of the notes and bare files that pass a filter. Each
 * change that counts runs the whole selection again: notes first, then bare files, each tested by
 * the filter and by the caller's own check. Rows are cached by the identity of their record, and
 * whole lists by the identity of their array, so unchanged notes keep the same row objects from
 * one call to the next.
 */
import { isInFolder } from "../../../shared/fs/paths";
import { withoutHash } from "../../note/text/inline-tags";
import { noteTitleKey } from "../../note/title-key";
import type { NoteListFilter, NoteListRow } from "./listings";
import type { VaultIndex } from "./ports";
import type { NoteMeta } from "./records";

type ListedIndex = Pick<VaultIndex, "listNoteMeta" | "listNotesOfTypes" | "listBareFiles" | "onVaultIndexChange">;

/** Hands over the rows of a list now, and all of them again after each change that may concern it. */
export function subscribeNoteList(
  index: ListedIndex,
  filter: NoteListFilter,
  onRows: (rows: readonly NoteListRow[]) => void,
  admitNote: (meta: NoteMeta) => boolean = () => true,
  admitBare: (file: NoteMeta) => boolean = () => true,
): () => void {
  // An empty list of types means every type, just like a missing one.
  const types = filter.types?.length ? [...new Set(filter.types)] : null;
  const matches = matcherOf(filter);
  const tell = () => {
    const notes = types ? index.listNotesOfTypes(types) : index.listNoteMeta();
    const all = rowsOf(notes);
    // `all` runs parallel to `notes`, so one position serves both. It is also shared through the
    // cache: `filter` makes the new array that the bare rows below may be pushed to.
    const rows = all.filter((_, at) => matches(notes[at]!) && admitNote(notes[at]!));
    for (const file of index.listBareFiles()) {
      if (types && !types.includes(file.type)) continue;
      if (matches(file) && admitBare(file)) rows.push(toBareListRow(file));
    }
    onRows(rows);
  };
  const remove = index.onVaultIndexChange(({ fullReset, affectedTypes }) => {
    // Without types, every event counts.
    if (!types || fullReset || affectedTypes.some((type) => types.includes(type))) tell();
  });
  tell();
  return remove;
}

function matcherOf({ tags = [], paths = [] }: NoteListFilter): (meta: NoteMeta) => boolean {
  const wanted = new Set(tags.map((tag) => noteTitleKey(withoutHash(tag))));
  const folders = [...paths];
  if (wanted.size === 0 && folders.length === 0) return () => true;
  // One matching tag and one matching folder are enough, but when both are given, both must match.
  return (meta) =>
    (wanted.size === 0 || (meta.tags ?? []).some((tag) => wanted.has(noteTitleKey(withoutHash(tag))))) &&
    (folders.length === 0 || folders.some((folder) => isInFolder(meta.subdir, folder)));
}

// Records never change, so neither do their rows: a list that is made anew makes only those of changed notes.
const noteRows = new WeakMap<NoteMeta, NoteListRow>();
const bareRows = new WeakMap<NoteMeta, NoteListRow>();

/** Every list asks for the rows of the same notes after a change, so they are looked up once for all lists. */
const rowsByList = new WeakMap<readonly NoteMeta[], readonly NoteListRow[]>();

/**
 * A list changed in place would still get its old rows: the index has to hand over a new array.
 */
function rowsOf(notes: readonly NoteMeta[]): readonly NoteListRow[] {
  let rows = rowsByList.get(notes);
  if (!rows) {
    rows = notes.map(toNoteListRow);
    rowsByList.set(notes, rows);
  }
  return rows;
}

export function toNoteListRow(meta: NoteMeta): NoteListRow {
  let row = noteRows.get(meta);
  if (!row) {
    row = { type: meta.type, ...sharedFields(meta), drawingFile: meta.drawingFile, inkFile: meta.inkFile };
    noteRows.set(meta, row);
  }
  return row;
}

export function toBareListRow(file: NoteMeta): NoteListRow {
  let row = bareRows.get(file);
  if (!row) {
    const { subdir, filename } = file;
    row = { _bare: true, bareRef: { subdir, filename }, type: file.type, ...sharedFields(file) };
    bareRows.set(file, row);
  }
  return row;
}

/**
 * `type` is left out here because both callers set it themselves.
 */
function sharedFields(meta: NoteMeta) {
  const {
    filename: _filename,
    lastModified: _lastModified,
    attendees: _attendees,
    private: _private,
    isRecurring: _isRecurring,
    repeatFrequency: _repeatFrequency,
    type: _type,
    ...fields
  } = meta;
  return { ...fields, tags: meta.tags ?? [], custom: meta.custom ?? {} };
}
