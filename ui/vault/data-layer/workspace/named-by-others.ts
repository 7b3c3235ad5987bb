import { fileNameOf, isInFolder, isMarkdownPath } from "../../../../shared/fs/paths";
import { asPlainObject, type PlainObject } from "../../../../shared/json/values";
import { inSlices } from "../../../../shared/slices";
import { recordFrom } from "../../../note/properties/plain-data";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { fileKeyOf, notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { buildReferenceRecordInSlices, extractInSteps } from "../../references/extract";
import type { ReferenceSource } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";
import { readDocument, updateDocument } from "../writing/vault-documents";
import { filesOutside, pathsNamedBy, type ShownChoice } from "./shown-files";

/**
 * Which files from elsewhere others have named in notes of shared folders. The owner's other devices have it, too: whichever
 * of them joins two texts sends the words of others as its own.
 */
const NAMED_PATH = `${VAULT_CONFIG_FOLDER}/named-by-others.json`;

export async function readNamedByOthers(data: DataLayerInternals): Promise<ShownChoice["theirs"]> {
  const notes = Object.entries(asPlainObject((await readDocument(data, NAMED_PATH))["notes"]));
  return new Map(notes.map(([note, names]) => [data.index.currentKeyOf(note), new Set(namesIn(names))]));
}

function namesIn(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((name) => typeof name === "string") : [];
}

/**
 * Whether others have named a file in any note: whoever copies their words, or moves them to another note, hasn't chosen
 * it. Where their link leads to a file of a shared folder, they meant that one.
 */
export function isNamedByOthers(
  data: DataLayerInternals,
  theirs: ShownChoice["theirs"],
  folders: readonly string[],
  path: string,
): boolean {
  const name = fileNameOf(path);
  const isShared = (target: string) => folders.some((folder) => isInFolder(target, folder));
  return [...theirs].some(([note, names]) => {
    if (!names.has(name)) return false;
    const targets = pathsWithName(data, note, name);
    return targets.length === 0 || !targets.every(isShared);
  });
}

/** What a note names now under a file's name. */
function pathsWithName(data: DataLayerInternals, note: FileKey, name: string): readonly string[] {
  const file = data.getFile(note);
  const record = file && data._referenceSources().index.get(notePath(file));
  return pathsNamedBy(record?.references ?? []).filter((target) => fileNameOf(target) === name);
}

/** Which files a text names, if it stands where `source` does. */
export async function filesNamedIn(
  data: DataLayerInternals,
  source: ReferenceSource,
  text: string,
): Promise<ReadonlySet<string>> {
  const found = await inSlices(extractInSteps(source.format, text));
  const record = await buildReferenceRecordInSlices(source, found, "", await data._referenceResolution());
  return new Set(pathsNamedBy(record.references));
}

/**
 * Whether a note names a private file of a shared folder since others have named that. Into a note that was there before,
 * its owner has written it, unless others have named the file there, or their words have left the note in which they did.
 */
export async function isOthersWish(data: DataLayerInternals, path: string, changedNote?: string): Promise<boolean> {
  const name = fileNameOf(path);
  const theirs = [...(await readNamedByOthers(data))].filter(([, names]) => names.has(name));
  if (theirs.length === 0 || changedNote === undefined) return theirs.length > 0;
  // Also what was typed a moment ago.
  await data.getFileReferences([], { limit: 0 });
  const here = data.index.getFileKey(changedNote);
  return theirs.some(([note]) => note === here || pathsWithName(data, note, name).length === 0);
}

/** Those that others don't have, although they lie in a shared folder. */
async function privateFiles(data: DataLayerInternals, folder: string, paths: Iterable<string>): Promise<string[]> {
  const found: string[] = [];
  for (const path of paths) {
    if (!isInFolder(path, folder) || data.index.getAssetMeta(path) === null) continue;
    // While nobody can tell, it may well be one.
    if (await data.isSecretFile(path).catch(() => true)) found.push(path);
  }
  return found;
}

/** Takes note of what somebody else's text of a note names for the first time, and others don't have. */
export async function noteNamedByOthers(
  data: DataLayerInternals,
  folder: string,
  path: string,
  bytes: Uint8Array,
): Promise<void> {
  // What lies beside notes can name no such file, or it isn't taken in.
  if (!isMarkdownPath(path)) return;
  const text = decodeNoteText(bytes);
  const key = data.index.getFileKey(path) ?? fileKeyOf(path);
  const { id = key } = parseFrontmatter(text).data;
  const note = String(id);
  const source: ReferenceSource = { path, ownerPath: path, noteId: note, title: "", format: "markdown" };
  const all = await filesNamedIn(data, source, text);
  const named = [...filesOutside(data, [folder], all), ...(await privateFiles(data, folder, all))];
  if (named.length === 0) return;
  const file = data.getFile(note);
  const present = await data._referenceSources().look(file ? notePath(file) : path);
  const known = new Set(pathsNamedBy(present?.references ?? []));
  await noteNames(
    data,
    note,
    named.filter((each) => !known.has(each)),
  );
}

/** From now on these files are among those that others have named in a note. */
export async function noteNames(data: DataLayerInternals, note: FileKey, files: readonly string[]): Promise<void> {
  if (files.length === 0) return;
  await updateNames(data, (notes) => {
    notes[note] = [...new Set([...namesIn(notes[note]), ...files.map(fileNameOf)])].toSorted();
  });
}

/** A file that gets another name is named in the same notes as before: their links follow it. */
export function renamedFilesFollower(data: DataLayerInternals): FileFollower<true> {
  return {
    name: "named-by-others",
    async plan({ moves }) {
      const theirs = moves.some(isRename) ? [...(await readNamedByOthers(data)).values()] : [];
      return moves.some((move) => isRename(move) && theirs.some((names) => names.has(fileNameOf(move.from))))
        ? true
        : null;
    },
    async apply({ moves }) {
      const newNames = new Map(moves.filter(isRename).map(({ from, to }) => [fileNameOf(from), fileNameOf(to)]));
      await updateNames(data, (notes) => {
        for (const [note, names] of Object.entries(notes)) {
          const all = namesIn(names).flatMap((name) => [name, newNames.get(name) ?? name]);
          notes[note] = [...new Set(all)].toSorted();
        }
      });
    },
  };
}

function isRename({ from, to }: FileMove): boolean {
  return fileNameOf(from) !== fileNameOf(to);
}

function updateNames(data: DataLayerInternals, change: (notes: PlainObject) => void): Promise<void> {
  return updateDocument(data, NAMED_PATH, (document) => {
    const notes = recordFrom(Object.entries(asPlainObject(document["notes"])));
    change(notes);
    Object.assign(document, { version: 1, notes });
    return { changed: true, value: undefined };
  });
}
