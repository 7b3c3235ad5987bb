import type { NoteMeta } from "./records";

interface ListedFiles {
  listAllMeta(): readonly NoteMeta[];
  listBare(): readonly NoteMeta[];
}

// The vault's lists are the same until it changes. Many then ask at once, each for another type.
const lists = new WeakMap<readonly NoteMeta[], { readonly notes: unknown; readonly all: readonly NoteMeta[] }>();
const types = new WeakMap<readonly NoteMeta[], ReadonlyMap<string, readonly NoteMeta[]>>();

/** The records of all notes, and those of files without an id. */
export function listNotesAndFiles(data: ListedFiles): readonly NoteMeta[] {
  const notes = data.listAllMeta();
  const files = data.listBare();
  if (files.length === 0) return notes;
  let list = lists.get(files);
  if (list?.notes !== notes) {
    list = { notes, all: [...notes, ...files] };
    lists.set(files, list);
  }
  return list.all;
}

/** The same for the notes and files of one type. */
export function listNotesAndFilesOfType(data: ListedFiles, type: string): readonly NoteMeta[] {
  return [...ofType(data.listAllMeta(), type), ...ofType(data.listBare(), type)];
}

function ofType(all: readonly NoteMeta[], type: string): readonly NoteMeta[] {
  let groups = types.get(all) as Map<string, NoteMeta[]> | undefined;
  if (!groups) {
    groups = new Map();
    for (const meta of all) {
      const group = groups.get(meta.type);
      if (group) group.push(meta);
      else groups.set(meta.type, [meta]);
    }
    types.set(all, groups);
  }
  return groups.get(type) ?? [];
}
