import { decodeReadable } from "../../../../shared/decode-readable";
import { MAX_COMPONENT_BYTES, splitPath, utf8Length } from "../../../../shared/fs/paths";
import type { IVaultFs } from "../../../../shared/fs/types";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { parseNestedSafetyTrashEntryName } from "../../../records/history/trash-name";

export interface NoteTrashName {
  readonly id: string;
  readonly filename: string;
  /** Absent for a name that tells of no folder. */
  readonly originalPath?: string;
}

/** What the longest ending of a file beside a note takes more than the note's own. */
const ROOM_FOR_SUFFIX = COMPANION_ENDINGS.canvas.length - ".md".length;

/** The name under which a note lies in the trash: one file, or a folder with the file at its path when that is long. */
export function formatNoteTrashName(noteId: string, path: string): string {
  // The first "__" ends the id, so the id itself may neither hold one nor end with half of it.
  const id = encodeURIComponent(noteId).replace(/_(?=_|$)/g, "%5F");
  const flat = `${id}__${encodeURIComponent(path)}`;
  return utf8Length(flat) + ROOM_FOR_SUFFIX <= MAX_COMPONENT_BYTES ? flat : `${id}.entry/${path}`;
}

/** Null for a file that is no trashed note. */
export function parseNoteTrashName(name: string): NoteTrashName | null {
  if (name.includes("/")) {
    const nested = parseNestedSafetyTrashEntryName(name);
    return nested && named(nested.prefix, nested.originalPath);
  }
  const cut = name.indexOf("__");
  const rest = name.slice(cut + 2);
  if (cut < 1 || rest === "") return null;
  return named(name.slice(0, cut), decodeReadable(rest));
}

function named(id: string, path: string): NoteTrashName {
  const found = { id: decodeReadable(id), filename: splitPath(path).filename };
  return path.includes("/") ? { ...found, originalPath: path } : found;
}

/** Deletes a file of a trash folder, with the folders that held nothing else. */
export async function deleteTrashFile(fs: IVaultFs, folder: string, name: string): Promise<void> {
  await fs.delete(`${folder}/${name}`);
  for (let inside = splitPath(name).subdir; inside !== ""; inside = splitPath(inside).subdir) {
    try {
      await fs.deleteDir(`${folder}/${inside}`);
    } catch {
      return; // something else lies in it
    }
  }
}
