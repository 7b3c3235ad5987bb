import { bareFileId, notePath } from "./path-rules";
import type { BareFileMeta, NoteMeta } from "./records";

interface ListedFiles {
  listAllMeta(): readonly NoteMeta[];
  listBare(): readonly BareFileMeta[];
}

// Like a note's, a file's record stays the same until the file changes.
const records = new WeakMap<BareFileMeta, NoteMeta>();
// The vault's lists are the same until it changes. Many then ask at once, each for another type.
const lists = new WeakMap<readonly BareFileMeta[], { readonly notes: unknown; readonly all: readonly NoteMeta[] }>();
const types = new WeakMap<readonly object[], ReadonlyMap<string, readonly object[]>>();

/** The records of all notes, and those of files without an id, which go by their `bareFileId`. */
export function listNotesAndFiles(data: ListedFiles): readonly NoteMeta[] {
  const notes = data.listAllMeta();
  const files = data.listBare();
  if (files.length === 0) return notes;
  let list = lists.get(files);
  if (list?.notes !== notes) {
    list = { notes, all: [...notes, ...files.map(recordOf)] };
    lists.set(files, list);
  }
  return list.all;
}

/** The same for the notes and files of one type. */
export function listNotesAndFilesOfType(data: ListedFiles, type: string): readonly NoteMeta[] {
  return [...ofType(data.listAllMeta(), type), ...ofType(data.listBare(), type).map(recordOf)];
}

function ofType<Meta extends NoteMeta | BareFileMeta>(all: readonly Meta[], type: string): readonly Meta[] {
  let groups = types.get(all) as Map<string, Meta[]> | undefined;
  if (!groups) {
    groups = new Map();
    for (const meta of all) {
      const group = groups.get(typeOf(meta));
      if (group) group.push(meta);
      else groups.set(typeOf(meta), [meta]);
    }
    types.set(all, groups);
  }
  return groups.get(type) ?? [];
}

function recordOf(file: BareFileMeta): NoteMeta {
  const known = records.get(file);
  if (known) return known;
  const record = { ...file, id: bareFileId(notePath(file)), type: typeOf(file) };
  records.set(file, record);
  return record;
}

function typeOf({ type = "note" }: { readonly type?: string }): string {
  return type;
}
