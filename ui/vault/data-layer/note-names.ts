/*
 * Finds a filename for a note and holds it until the note is written. Each candidate is first
 * reserved in `data.names`, which moves of other files use too, and only then looked up on disk,
 * so two callers can't both find it free. The reservation is still held when the answer returns:
 * the caller must call `release`. `probeNoteFile` reads the id that tells a note's own file from a
 * stranger's.
 */
import { baseNameOf, joinPath } from "../index/path-rules";
import type { DataLayerInternals } from "./internals";
import { parseNoteFile } from "./note-files";
import type { ReservedFilename } from "./operations/notes";
import { ATTACHED_SIDECAR_SUFFIXES, pathBesideNote } from "./vault-files";

/**
 * Finds a free name: Plan.md, then Plan-2.md, Plan-3.md. A name counts as taken too when files that would belong to
 * a note of that name are left over there.
 */
export async function reserveNoteFilename(
  data: DataLayerInternals,
  subdir: string,
  filename: string,
  options: { readonly noteId?: string; readonly failIfExists?: boolean } = {},
): Promise<ReservedFilename> {
  const stem = baseNameOf(filename);
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? filename : `${stem}-${number}.md`;
    const path = joinPath(subdir, candidate);
    const release = data.names.reserve(path);
    // Null means that somebody holds the name right now. That counts like a taken one: on to the
    // next number, or an error with `failIfExists`.
    if (release) {
      try {
        const state = await lookAt(data, path, options.noteId);
        if (state === "free") return { filename: candidate, path, isOwnFile: false, release };
        if (state === "own" && !options.failIfExists) return { filename: candidate, path, isOwnFile: true, release };
      } catch (error) {
        // Without this, a failed look would leave the name reserved, and later callers would skip
        // it.
        release();
        throw error;
      }
      release();
    }
    // Thrown in the first round, so with `failIfExists` no numbered name is ever tried.
    if (options.failIfExists) throw new Error(`A file or note sidecar already exists at ${path}`);
  }
}

async function lookAt(data: DataLayerInternals, path: string, noteId?: string): Promise<"free" | "own" | "taken"> {
  const beside = ATTACHED_SIDECAR_SUFFIXES.map((suffix) => pathBesideNote(path, suffix));
  const present = await data.fs.statMany([path, ...beside]);
  if (present.size === 0) return "free";
  // Sidecars without their note block the name even for a caller with an id, since no file is
  // there to prove whose they are.
  if (noteId === undefined || !present.has(path)) return "taken";
  return (await probeNoteFile(data.fs, path)).id === noteId ? "own" : "taken";
}

/**
 * `exists` alone, without `rawText`, means that a file is there but couldn't be read or parsed.
 */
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
    // The file still counts as present. Having no id, it matches no note, so `lookAt` calls it
    // taken and the name is passed over.
    return { exists: true };
  }
}
