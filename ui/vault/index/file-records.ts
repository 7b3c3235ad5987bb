import { bareFileId, notePath } from "./path-rules";
import type { BareFileMeta, NoteMeta } from "./records";

interface ListedFiles {
  listAllMeta(): readonly NoteMeta[];
  listBare(): readonly BareFileMeta[];
}

// Like a note's, a file's record stays the same until the file changes.
const records = new WeakMap<BareFileMeta, NoteMeta>();

/** The records of all notes, and those of files without an id, which go by their `bareFileId`. */
export function listNotesAndFiles(data: ListedFiles): readonly NoteMeta[] {
  const files = data.listBare();
  return files.length === 0 ? data.listAllMeta() : [...data.listAllMeta(), ...files.map(recordOf)];
}

function recordOf(file: BareFileMeta): NoteMeta {
  const known = records.get(file);
  if (known) return known;
  const record = { ...file, id: bareFileId(notePath(file)), type: file.type ?? "note" };
  records.set(file, record);
  return record;
}
