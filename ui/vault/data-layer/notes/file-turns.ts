import { fileChangedError, isFileChangedError } from "../../../../shared/fs/errors";
import { nextTurn } from "../../../../shared/fs/next-turn";
import { sha256Hex } from "../../../../shared/json/digest";
import { patchNoteFile } from "../../../note/text/note-file";
import { INK_SIDECAR_SUFFIX } from "../../../records/ink/constants";
import { isLockedNoteHeader } from "../../../records/locked-notes/locked-note-file";
import type { SharedBodyAccess } from "../../../records/sync/synced-vault";
import { fileKeyOf, pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { PresentText } from "../operations/texts";
import { NOTE_COMPANION_SUFFIXES } from "../vault-files";
import { parseNoteFile } from "./note-files";
import { withTurns } from "./note-turns";

/** Files with these endings are written in the turn of the note that they lie beside. */
const BESIDE_NOTES = [...NOTE_COMPANION_SUFFIXES, INK_SIDECAR_SUFFIX];

/** An editor that is saving is done soon, and so is a move. */
const MAX_TRIES = 10;

/**
 * Runs work while nobody here writes these files: first their editors pause, then all turns are taken at once. `work`
 * gets the texts that are open, by the paths of their files.
 */
export async function inFileTurns<T>(
  data: DataLayerInternals,
  paths: readonly string[],
  work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>,
): Promise<T> {
  for (let tries = 1; tries <= MAX_TRIES; tries += 1) {
    const files = paths.map((path) => ({ path, turn: turnOf(data, path), text: textAt(data, path) }));
    const notes = files.flatMap(({ turn }) => (pathOfFileKey(turn) === null ? [turn] : []));
    const documents = files.flatMap(({ turn }) => pathOfFileKey(turn) ?? []);
    for (const noteId of new Set(notes)) await data.ink?.settleEditors(noteId);
    const saved: TypedChange[] = [];
    const isCurrent = () =>
      files.every(({ path, turn, text }) => turnOf(data, path) === turn && isSameText(textAt(data, path), text));
    const inTurn = () =>
      withTurns(data, { notes, documents }, async () => {
        // Whatever was opened, moved or deleted while we waited has other turns.
        const open = isCurrent() ? await openTexts(data, files, saved) : null;
        return open && { value: await work(open) };
      });
    // There may be thousands of files, of which few are open.
    const texts = files.flatMap(({ text }) => (text.isOpen ? [text] : []));
    const done = await texts.reduceRight((run, text) => () => text.pause(run), inTurn)();
    for (const { key, before, after } of saved) {
      // Whoever had these turns doesn't wait for the links.
      data._followHeadingRenames(key, before, after).catch((error) => {
        console.warn("Links could not follow a renamed heading", error);
      });
    }
    if (done) return done.value;
    await nextTurn();
  }
  throw fileChangedError("Somebody keeps working on these files.");
}

/** The note in whose turn a file is written. Others have turns of their own, by their keys. */
function turnOf({ index }: DataLayerInternals, path: string): FileKey {
  const own = index.getFileKey(path);
  if (own !== null) return own;
  const suffix = BESIDE_NOTES.find((ending) => path.endsWith(ending));
  const stem = suffix && path.slice(0, -suffix.length);
  const note = stem && (index.getNoteMetaByPath(`${stem}.md`) ?? index.getNoteMetaByPath(`${stem}.markdown`));
  return note ? note.id : fileKeyOf(path);
}

function textAt(data: DataLayerInternals, path: string): PresentText {
  return data._text(data.index.getFileKey(path) ?? fileKeyOf(path));
}

function isSameText(a: PresentText, b: PresentText): boolean {
  return a === b || !(a.isOpen || b.isOpen);
}

/** What somebody had typed here, and nothing but the work in these turns has saved. */
interface TypedChange {
  readonly key: FileKey;
  readonly before: string;
  readonly after: string;
}

/** Null while an editor still saves. */
async function openTexts(
  data: DataLayerInternals,
  files: readonly { readonly path: string; readonly turn: FileKey; readonly text: PresentText }[],
  saved: TypedChange[],
): Promise<ReadonlyMap<string, SharedBodyAccess> | null> {
  const open = new Map<string, SharedBodyAccess>();
  for (const { path, turn, text } of files) {
    if (!text.isOpen || !(await data.fs.stat(path))) continue;
    try {
      const onSaved = (before: string, after: string) => saved.push({ key: turn, before, after });
      open.set(path, accessTo(path, text, await data.fs.read(path), onSaved));
    } catch (error) {
      if (!isFileChangedError(error)) throw error;
      return null;
    }
  }
  return open;
}

function accessTo(
  path: string,
  text: PresentText,
  onDisk: Uint8Array,
  onSaved: (before: string, after: string) => void,
): SharedBodyAccess {
  let bytes = onDisk;
  let file = parseNoteFile(bytes);
  /** What the caller was given last, and works from. */
  let base = text.join(file.content);
  const current = () => {
    base = text.join(file.content);
    // Made from its text, a file that is no UTF-8 would be damaged. That is why nothing typed there is saved, either.
    if (!file.isUtf8) return bytes;
    return new TextEncoder().encode(patchNoteFile(file.rawText, file.frontmatter, base));
  };
  return {
    path,
    onDisk,
    getCurrentBytes: current,
    isDirtySinceBase: (hash) => sha256Hex(current()) !== hash,
    applyMergedBytes(merged) {
      if (base !== file.content) onSaved(file.content, base);
      bytes = merged;
      file = parseNoteFile(merged);
      // An editor has no use for sealed words. It closes, or reads them with the key.
      if (!isLockedNoteHeader(file.frontmatter)) text.written(file.content, base);
    },
  };
}
