import { decodeReadable } from "../../../../shared/decode-readable";
import { fileNameOf, isMarkdownPath } from "../../../../shared/fs/paths";
import { asPlainObject, jsonEqual, type PlainObject } from "../../../../shared/json/values";
import { inSlices } from "../../../../shared/slices";
import { extractLinkDestinations } from "../../../note/links/link-destinations";
import { recordFrom } from "../../../note/properties/plain-data";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { noteBeside } from "../../fs/classification";
import { fileKeyOf, notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { buildReferenceRecordInSlices, extractInSteps } from "../../references/extract";
import type { ReferenceSource, ReferenceSourceRecord } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";
import type { NoteText } from "../operations/sharing";
import { referencePathOf } from "../references/reference-sources";
import { readDocument, readOrNull, updateDocument } from "../writing/vault-documents";
import { foldersWithOthers } from "./audience";
import { findNoteOf, readShowing } from "./secret-files";
import { otherPlaces } from "./shared-assets";
import { filesOutside, isInAny, nameKeyOf, pathsNamedBy, type ShownChoice } from "./shown-files";

/**
 * Which files that they don't have others have named in notes of shared folders. The owner's other devices have it, too:
 * whichever of them joins two texts sends the words of others as its own.
 */
const NAMED_PATH = `${VAULT_CONFIG_FOLDER}/named-by-others.json`;
/** A picture may come later than the note that shows it, and half of a name is none. */
const LATE_MS = 20_000;
/** Fewer words around a link may be anybody's. */
const FEWEST_WORDS = 3;

/**
 * Knows which files others have named in notes, or in what lies beside these: wherever their words and cards go, nobody here has
 * chosen to share such a file.
 */
export class NamedByOthers {
  /** What led nowhere as others wrote it. There may be a private file of that name later. */
  private readonly nowhere = new Map<FileKey, ReadonlySet<string>>();
  private later: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly data: DataLayerInternals) {
    data.workspace.onReset(() => {
      clearTimeout(this.later);
      this.later = undefined;
      this.nowhere.clear();
    });
  }

  /** As `nameKeyOf` has them. */
  async read(): Promise<ShownChoice["theirs"]> {
    const theirs = new Map<FileKey, Set<string>>();
    for (const [note, names] of [...(await readNotes(this.data)), ...this.nowhere]) {
      const key = this.data.index.currentKeyOf(note);
      theirs.set(key, new Set([...(theirs.get(key) ?? []), ...[...names].map(nameKeyOf)]));
    }
    return theirs;
  }

  /** Takes note of what somebody else's text of a note, or of a file beside it, names for the first time, and others don't have. */
  async heed(folder: string, path: string, bytes: Uint8Array): Promise<void> {
    const { data } = this;
    const showing = readShowing(data, path, bytes);
    if (!showing) return;
    const { text } = showing;
    const { format, ownerPath } = showing.source;
    const key = data.index.getFileKey(ownerPath) ?? fileKeyOf(ownerPath);
    const { id = key } = format === "markdown" ? parseFrontmatter(text).data : {};
    const note = String(id);
    const source: ReferenceSource = { ...showing.source, noteId: note };
    const all = await filesNamedIn(data, source, text);
    if (all.size === 0) return;
    const file = data.getFile(note);
    const present = await data._referenceSources().look((file && referencePathOf(data, file, format)) ?? path);
    const known = new Set(pathsNamedBy(present?.references ?? []));
    const isNews = (each: string) => !known.has(each);
    const news = await placesHere(data, source, [...all].filter(isNews));
    await this.add(note, [...filesOutside(data, [folder], news), ...(await privateFiles(data, [folder], news))]);
    const nowhere = news.filter((each) => data.index.getAssetMeta(each) === null && !isMarkdownPath(each));
    if (nowhere.length === 0) return;
    this.nowhere.set(note, new Set([...(this.nowhere.get(note) ?? []), ...nowhere.map(fileNameOf)]));
    this.later ??= setTimeout(() => void this.settle().catch(warnOfNames), LATE_MS);
  }

  /** Takes note of the notes in which others have named a file before it was there, and private. */
  async heedPrivate(path: string, isByOthers: (notePath: string) => boolean): Promise<void> {
    await this.data.getFileReferences([], { limit: 0 });
    for (const { source } of [...this.data._referenceSources().index.visit({ kind: "path", path })]) {
      if (isByOthers(source.path)) await this.add(source.noteId ?? fileKeyOf(source.path), [path]);
    }
  }

  /** From now on these files are among those that others have named in a note. */
  async add(note: FileKey, files: readonly string[]): Promise<void> {
    if (files.length === 0) return;
    await updateNames(this.data, (notes) => {
      notes[note] = [...new Set([...namesIn(notes[note]), ...files.map(fileNameOf)])].toSorted();
    });
  }

  /**
   * Whether a file is named only since others have named it. In a text that was there before, a line that stands in none of
   * their notes is its owner's word, unless their words have left the note in which they named the file.
   */
  async has(path: string, changed?: NoteText): Promise<boolean> {
    const { data } = this;
    const name = nameKeyOf(path);
    const theirs = [...(await this.read())].flatMap(([note, names]) => (names.has(name) ? [note] : []));
    if (theirs.length === 0 || changed === undefined) return theirs.length > 0;
    // Also what was typed a moment ago.
    await data.getFileReferences([], { limit: 0 });
    const { path: place, bytes, before, isPublished } = changed;
    if (isPublished) {
      const note = data.index.getFileKey(findNoteOf(data, place) ?? noteBeside(place));
      return note !== null && theirs.includes(note);
    }
    const here = data.index.getFileKey(place);
    const lines = isMarkdownPath(place) ? linesNaming(name, bytes) : null;
    // Whoever changes words around a link that stood there chooses nothing. One that stood alone may be yet to get any.
    if (lines && before && linesNaming(name, before).some(({ ownWords }) => ownWords > 0)) return true;
    for (const note of theirs) {
      const targets = await pathsWithName(data, note, name);
      if (note === here || targets.length === 0) return true;
      // They meant one of theirs.
      if (!targets.includes(path) && (await this.areWithOthers(targets))) continue;
      if (await isCopiedFrom(data, note, name, lines)) return true;
    }
    return false;
  }

  /** Keeps what still leads nowhere, and forgets what others have by now. */
  private async settle(): Promise<void> {
    const { data, nowhere } = this;
    this.later = undefined;
    const waiting = [...nowhere];
    await data.getFileReferences([], { limit: 0 });
    const over = new Set<string>();
    for (const [note, names] of await this.read()) {
      for (const name of names) if (await this.isOver(note, name)) over.add(`${note}\n${name}`);
    }
    const isLeft = (note: FileKey, name: string) => !over.has(`${data.index.currentKeyOf(note)}\n${nameKeyOf(name)}`);
    await updateNames(data, (notes) => {
      for (const [note, names] of waiting) notes[note] = [...new Set([...namesIn(notes[note]), ...names])].toSorted();
      for (const [note, names] of Object.entries(notes)) {
        const left = namesIn(names).filter((name) => isLeft(note, name));
        if (left.length > 0) notes[note] = left;
        else delete notes[note];
      }
    });
    for (const [note, names] of waiting) if (nowhere.get(note) === names) nowhere.delete(note);
  }

  /** Whether others have the file that they named in a note, or were still typing its name. */
  private async isOver(note: FileKey, name: string): Promise<boolean> {
    const targets = await pathsWithName(this.data, note, name);
    if (targets.length > 0) return this.areWithOthers(targets);
    const named = recordsOf(this.data, note).flatMap(({ references }) => pathsNamedBy(references));
    return named.some((path) => nameKeyOf(path).startsWith(name));
  }

  private async areWithOthers(paths: readonly string[]): Promise<boolean> {
    const { index } = this.data;
    const folders = await foldersWithOthers(this.data);
    const areThere = paths.every((path) => isInAny(path, folders) && index.getAssetMeta(path) !== null);
    return areThere && (await privateFiles(this.data, folders, paths)).length === 0;
  }
}

function warnOfNames(error: unknown): void {
  console.warn("What others name in notes could not be noted:", error);
}

const SHOWING = ["markdown", "blocks", "canvas", "drawing"] as const;

/** What is known of a note, and of what lies beside it. */
function recordsOf(data: DataLayerInternals, note: FileKey): readonly ReferenceSourceRecord[] {
  const file = data.getFile(note);
  const places = file ? SHOWING.map((format) => referencePathOf(data, file, format)) : [];
  return places.flatMap((path) => (path === null ? [] : (data._referenceSources().index.get(path) ?? [])));
}

/** What a note names now under a file's name, or what lies beside it. */
async function pathsWithName(data: DataLayerInternals, note: FileKey, name: string): Promise<readonly string[]> {
  const found: string[] = [];
  for (const { source, references } of recordsOf(data, note)) {
    const named = pathsNamedBy(references).filter((path) => nameKeyOf(path) === name);
    found.push(...(await placesHere(data, source, named)));
  }
  return found;
}

/** What lies beside notes names files by their paths in the vault of whoever has put them there. */
async function placesHere(
  data: DataLayerInternals,
  { noteId, format }: ReferenceSource,
  paths: readonly string[],
): Promise<readonly string[]> {
  if (format === "markdown" || noteId === undefined) return paths;
  const isThere = (path: string) => data.index.getAssetMeta(path) !== null;
  const find = async (path: string) =>
    isThere(path) ? path : ((await otherPlaces(data, noteId, path)).find(isThere) ?? path);
  return Promise.all(paths.map(find));
}

/**
 * Whether the lines that name a file may come from a note in which others have. A card has no words that could tell: it may be a
 * copy of any other card (`lines` is null), and so may a link that stands alone.
 */
async function isCopiedFrom(
  data: DataLayerInternals,
  note: FileKey,
  name: string,
  lines: readonly Line[] | null,
): Promise<boolean> {
  const isNaming = ({ references }: ReferenceSourceRecord) =>
    pathsNamedBy(references).some((path) => nameKeyOf(path) === name);
  const hasCard = recordsOf(data, note).some((record) => record.source.format !== "markdown" && isNaming(record));
  if (!lines) return hasCard;
  const bytes = await readOrNull(data.fs, notePath(data.getFile(note)!));
  if (!bytes) return true;
  const cards = hasCard ? [{ words: wordsOf(name).join(" "), ownWords: 0 }] : [];
  return areAllSaidIn([...linesNaming(name, bytes), ...cards], lines);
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

/** Those that others don't have, although they lie in shared folders. */
async function privateFiles(
  data: DataLayerInternals,
  folders: readonly string[],
  paths: Iterable<string>,
): Promise<string[]> {
  const found: string[] = [];
  for (const path of paths) {
    if (!isInAny(path, folders) || data.index.getAssetMeta(path) === null) continue;
    // While nobody can tell, it may well be one.
    if (await data.isSecretFile(path).catch(() => true)) found.push(path);
  }
  return found;
}

interface Line {
  /** All words, also those of its links, which are written otherwise in another folder. */
  readonly words: string;
  /** How many it has besides links. */
  readonly ownWords: number;
}

/** The lines of a note with links to a file of this name. */
function linesNaming(name: string, bytes: Uint8Array): readonly Line[] {
  const { content } = parseFrontmatter(decodeNoteText(bytes));
  const links = extractLinkDestinations(content);
  const named = links.filter(
    ({ destination }) => nameKeyOf(decodeReadable(destination.replace(/[#?].*/s, ""))) === name,
  );
  return named.map(({ location }) => {
    const line = content.slice(content.lastIndexOf("\n", location - 1) + 1).split("\n", 1)[0]!;
    const own = line.replace(/!?\[\[.*?\]\]|!?\[[^\]]*\]\([^)]*\)/g, " ");
    return { words: wordsOf(line.replace(/[^\s([<|]*\//g, "")).join(" "), ownWords: wordsOf(own).length };
  });
}

function wordsOf(line: string): readonly string[] {
  return nameKeyOf(decodeReadable(line)).match(/[\p{L}\p{N}]+/gu) ?? [];
}

/** Whether lines say nothing that isn't said in these of others, or have a whole sentence from there. */
function areAllSaidIn(theirs: readonly Line[], lines: readonly Line[]): boolean {
  const isIn = (one: Line, other: Line) => ` ${other.words} `.includes(` ${one.words} `);
  const isSaid = (line: Line) =>
    theirs.some((each) => isIn(line, each) || (each.ownWords >= FEWEST_WORDS && isIn(each, line)));
  return lines.every(isSaid);
}

/** A file that gets another name is named in the same notes as before: their links follow it. */
export function renamedFilesFollower(data: DataLayerInternals): FileFollower<true> {
  return {
    name: "named-by-others",
    async plan({ moves }) {
      const theirs = moves.some(isRename) ? (await readNotes(data)).flatMap(([, names]) => names.map(nameKeyOf)) : [];
      return moves.some((move) => isRename(move) && theirs.includes(nameKeyOf(move.from))) ? true : null;
    },
    async apply({ moves }) {
      const newNames = new Map(moves.filter(isRename).map(({ from, to }) => [nameKeyOf(from), fileNameOf(to)]));
      await updateNames(data, (notes) => {
        for (const [note, names] of Object.entries(notes)) {
          const all = namesIn(names).flatMap((name) => [name, newNames.get(nameKeyOf(name)) ?? name]);
          notes[note] = [...new Set(all)].toSorted();
        }
      });
    },
  };
}

function isRename({ from, to }: FileMove): boolean {
  return fileNameOf(from) !== fileNameOf(to);
}

async function readNotes(data: DataLayerInternals): Promise<readonly (readonly [FileKey, readonly string[]])[]> {
  const notes = Object.entries(asPlainObject((await readDocument(data, NAMED_PATH))["notes"]));
  return notes.map(([note, names]) => [note, namesIn(names)]);
}

function namesIn(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((name) => typeof name === "string") : [];
}

function updateNames(data: DataLayerInternals, change: (notes: PlainObject) => void): Promise<void> {
  return updateDocument(data, NAMED_PATH, (document) => {
    const known = asPlainObject(document["notes"]);
    const notes = recordFrom(Object.entries(known));
    change(notes);
    Object.assign(document, { version: 1, notes });
    return { changed: !jsonEqual(notes, known), value: undefined };
  });
}
