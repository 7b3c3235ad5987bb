import { isErrorNamed } from "../../../../shared/fs/errors";
import {
  joinPath,
  type PortableComponentProblem,
  portableComponentProblem,
  suggestPortableName,
} from "../../../../shared/fs/paths";
import { noteFilenameForTitle } from "../../../note/text/note-filename";
import { calendarEventKeyOfNote } from "../../../records/calendar/reconciliation";
import { baseNameOf, notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { FreeFilename } from "../operations/notes";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "../vault-files";
import { parseNoteFile } from "./note-files";

/**
 * Runs `write` with a free name: Plan.md, then Plan-2.md, Plan-3.md. A name counts as taken too when files that would
 * belong to a note of that name are left over there, or when the storage says so only as the file is written.
 */
export async function withFreeFilename<T>(
  data: DataLayerInternals,
  subdir: string,
  filename: string,
  options: { readonly noteId?: string; readonly failIfExists?: boolean },
  write: (name: FreeFilename) => Promise<T>,
): Promise<T> {
  const stem = baseNameOf(filename);
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? filename : `${stem}-${number}.md`;
    const path = joinPath(subdir, candidate);
    await data.names.whenOpen(path);
    const release = data.names.reserve(path);
    if (release) {
      try {
        const state = await lookAt(data, path, options.noteId);
        if (state === "free" || (state === "own" && !options.failIfExists)) {
          return await write({ filename: candidate, path, isOwnFile: state === "own" });
        }
      } catch (error) {
        if (!(await isTaken(data, subdir, error))) throw error;
      } finally {
        release();
      }
    }
    if (options.failIfExists) throw new Error(`A file or note sidecar already exists at ${path}`);
  }
}

/** The file name that a note gets with another title. Devices know the note of an imported event by its file's name. */
export function renamedFilename(note: NoteMeta, title: string): string {
  return calendarEventKeyOfNote(note) === null ? noteFilenameForTitle(title) : `${note.id}.md`;
}

/** Whether a write failed because another program was faster, or the system takes the name for that of another file. */
async function isTaken(data: DataLayerInternals, subdir: string, error: unknown): Promise<boolean> {
  if (isErrorNamed(error, "AlreadyExistsError")) return true;
  if (!isErrorNamed(error, "PathIdentityError")) return false;
  // No other name helps when it is the folder that can't be written into. Then this says so.
  if (subdir !== "") await data.fs.mkdir(subdir);
  return true;
}

/** Refuses a place that the vault leaves out, such as a folder whose name begins with a dot: nobody would see it again. */
export function assertShown(data: DataLayerInternals, path: string): void {
  const isHidden = data.index.getIgnorePredicate();
  if (path === "" || !isHidden(path)) return;
  const names = path.split("/");
  const at = names.findIndex((_, index) => isHidden(names.slice(0, index + 1).join("/")));
  const name = names[at] ?? path;
  const reason = name.startsWith(".") ? "Names that begin with a dot are hidden" : "The vault hides this name";
  throw new Error(`"${name}" can't be used. ${reason}, with all that is in it.`);
}

const FOLDER_NAME_PROBLEMS: Readonly<Record<PortableComponentProblem, string>> = {
  "reserved-character": "Folder names can't contain < > : \" | ? * or \\, because other systems refuse them.",
  "trailing-space-or-dot": "Folder names can't end with a space or a dot, because other systems refuse them.",
  "reserved-device-name": "Other systems keep this name for themselves, so no folder can have it.",
};

/** Refuses the name of a folder that the vault couldn't take along to every system. */
export function assertFolderName(name: string): void {
  const problem = portableComponentProblem(name);
  if (problem) throw new Error(FOLDER_NAME_PROBLEMS[problem]);
}

/**
 * The folder for something new, as the vault spells it where one is there that differs only in letter case. A folder
 * that is still to be made gets a name that every system takes.
 */
export function knownFolder(data: DataLayerInternals, wanted: string): string {
  assertShown(data, wanted);
  const folders = new Set(data.index.listFolders());
  if (wanted === "" || folders.has(wanted)) return wanted;
  let known = "";
  for (const name of wanted.split("/")) {
    const path = joinPath(known, name);
    known = folders.has(path)
      ? path
      : ([...folders].find((folder) => isSameEntry(folder, path)) ?? joinPath(known, suggestPortableName(name)));
  }
  return known;
}

/** Whether some systems take both names for one file. */
export function isSameEntry(a: string, b: string): boolean {
  return a.normalize("NFC").toLowerCase() === b.normalize("NFC").toLowerCase();
}

async function lookAt(data: DataLayerInternals, path: string, noteId?: string): Promise<"free" | "own" | "taken"> {
  const beside = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => pathBesideNote(path, suffix));
  const present = await data.fs.statMany([path, ...beside]);
  if (present.size === 0) return "free";
  if (noteId === undefined || !present.has(path)) return "taken";
  // Somebody's copy of the note is a file of its own.
  if (data.index.isDuplicateNoteId(noteId) && notePathOf(data, noteId) !== path) return "taken";
  return (await probeNoteFile(data.fs, path)).id === noteId ? "own" : "taken";
}

function notePathOf({ index }: DataLayerInternals, noteId: string): string | null {
  const note = index.getNoteMeta(noteId);
  return note && notePath(note);
}

export interface NoteFileProbe {
  readonly exists: boolean;
  readonly rawText?: string;
  readonly id?: string;
  readonly updated?: string;
}

/** What is at a path, as far as it can be read. */
export async function probeNoteFile(
  fs: Pick<DataLayerInternals["fs"], "read" | "stat">,
  path: string,
): Promise<NoteFileProbe> {
  if (!(await fs.stat(path))) return { exists: false };
  try {
    const { rawText, frontmatter } = parseNoteFile(await fs.read(path));
    const { id, updated } = frontmatter;
    return {
      exists: true,
      rawText,
      ...(typeof id === "string" && { id }),
      ...(typeof updated === "string" && { updated }),
    };
  } catch {
    return { exists: true };
  }
}
