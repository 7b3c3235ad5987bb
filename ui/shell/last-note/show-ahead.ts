import type { IVaultFs } from "../../../shared/fs/types";
import { removeFirstWords } from "../../kit/startup/first-words";
import { startupProgress } from "../../kit/startup/startup-progress";
import { windowTexts } from "../../platform/device-texts";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { TYPED_AHEAD_FOLDER } from "../../vault/data-layer/vault-files";
import { listStateRecords } from "../../vault/data-layer/writing/state-records";
import { activeVaultKey } from "../../vault/startup/page-vault";
import { loadWorkspaceLayout } from "../workspace-renderer/layout-store";
import { openVaultData } from "../workspace-vault";
import { KeptWords, keptWordsPath, readKeptWords, writeKeptWords } from "./kept-words";
import { type LastNote, leafOfLastNote, readLastNote } from "./last-note";
import type { LastNotePicture } from "./last-note-picture";
import { takeLeftWords, whenPageLeavesWords, writeRefusedWords } from "./page-end";

/** A longer text would hold up the start that it is to shorten. */
const MAX_BYTES = 200_000;
/** Nobody waits longer for a window to close because the next one would be faster. */
const LEAVE_WITHIN_MS = 300;

interface NoteToShow {
  readonly note: LastNote;
  readonly leafId: string;
}

const ports = { store: windowTexts, vaultKey: activeVaultKey };
const isStarting = () => startupProgress.snapshot().status === "loading";

let picture: LastNotePicture | null = null;
/** The files with words that an earlier start has kept, and didn't live to write. */
let leftWords: Promise<Set<string>> = Promise.resolve(new Set());
let vaultFs: IVaultFs | null = null;
let newNote: KeptWords | null = null;

/** Resolves once what was typed during the start is in the note's own editor, and can be saved. */
export async function typedAheadIsHandedOver(): Promise<void> {
  await picture?.whenHandedOver();
}

/** The end of the start waits for this, so that the note and everything around it change at once. */
export async function lastNoteIsReplaceable(): Promise<void> {
  await picture?.whenReplaceable();
}

/**
 * Shows the note that the workspace is about to open, while the vault's index is still being read. Whatever speaks
 * against it, the start goes on without.
 */
export async function showLastNoteAhead(fs: IVaultFs): Promise<void> {
  vaultFs = fs;
  leftWords = findLeftWords(fs);
  try {
    const shown = findNoteToShow();
    if (shown && isStarting()) await showNote(fs, shown);
  } catch (error) {
    console.warn("[shell] The last note could not be shown ahead:", error);
  } finally {
    // Perhaps those of a note that is gone, or locked by now.
    removeFirstWords();
  }
}

/**
 * For the end of the window: leaves the words that the next start shows in its first frame. Without them that takes a
 * moment longer.
 */
export async function leaveFirstWords(): Promise<void> {
  const [shown, fs, data] = [findNoteToShow(), vaultFs, openVaultData()];
  if (!shown || !fs || !data) return;
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), LEAVE_WITHIN_MS));
  try {
    const loaded = Promise.all([import("./keep-first-words"), fs.readBounded(shown.note.path, MAX_BYTES)]);
    const [keep, bytes] = (await Promise.race([loaded, late])) ?? [];
    if (keep && bytes) await keep.keepFirstWords(shown.note, bytes, data, ports);
  } catch (error) {
    console.warn("[shell] The next start begins without words:", error);
  }
}

/** The note with which the next workspace begins, and its tab. */
function findNoteToShow(): NoteToShow | null {
  const note = readLastNote(ports);
  const leafId = note && leafOfLastNote(note, loadWorkspaceLayout(ports));
  return note && leafId !== null ? { note, leafId } : null;
}

async function showNote(fs: IVaultFs, { note, leafId }: NoteToShow): Promise<void> {
  const keptAt = keptWordsPath(note.noteId);
  const [{ readableSource, LastNotePicture }, bytes, left] = await Promise.all([
    import("./last-note-picture"),
    fs.readBounded(note.path, MAX_BYTES),
    leftWords,
  ]);
  const source = readableSource(note, bytes);
  const words = left.has(keptAt) ? await readKeptWords(fs, keptAt) : null;
  if (source === null || !isStarting()) return;
  left.delete(keptAt);
  const findPage = () =>
    document.querySelector<HTMLElement>(`.ws-leaf[data-leaf-id="${CSS.escape(leafId)}"]:not([hidden])`);
  picture = new LastNotePicture(
    note,
    source,
    { startup: startupProgress, findPage, kept: new KeptWords(fs, note) },
    words,
  );
}

/** Keeps a new note on the disk until it can be written, as soon as the vault's folder can be reached. */
export function keepNewNote({
  id,
  title,
  text,
}: {
  readonly id: string;
  readonly title: string;
  readonly text: string;
}) {
  if (!vaultFs) return;
  newNote ??= new KeptWords(vaultFs, { noteId: id, heading: title, isNew: true });
  newNote.keep("", text, title);
}

export async function forgetNewNote(): Promise<void> {
  const kept = newNote;
  newNote = null;
  await kept?.forget();
}

/** Writes what an earlier start has left into its notes, but for what `picture` shows. Waits for the end of this start. */
export async function writeLeftWords(data: VaultDataLayer): Promise<void> {
  await new Promise<void>((resolve) => {
    startupProgress.subscribe(({ status }) => status !== "loading" && resolve());
  });
  if (vaultFs) await writeKeptWords(vaultFs, data, await leftWords);
  await writeRefusedWords(data);
}

/** Writes the words of another page of this browser into their notes, once that is closed and could not do so itself. */
export function followOtherPages(data: () => VaultDataLayer | null): void {
  whenPageLeavesWords(async () => {
    const [fs, open] = [vaultFs, data()];
    if (fs && open) await writeKeptWords(fs, open, await findLeftWords(fs));
  });
}

async function findLeftWords(fs: IVaultFs): Promise<Set<string>> {
  try {
    await takeLeftWords(fs);
  } catch (error) {
    console.warn("[shell] The words of an earlier page stay with this browser:", error);
  }
  return new Set(await listStateRecords({ fs }, TYPED_AHEAD_FOLDER).catch(() => []));
}
