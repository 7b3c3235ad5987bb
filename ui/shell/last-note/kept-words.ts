import type { LastWords } from "../../../shared/fs/last-words";
import type { IVaultFs } from "../../../shared/fs/types";
import { isPlainObject } from "../../../shared/json/values";
import { minimalContentChange } from "../../editor/note-editor/minimal-change";
import { copyTextAction } from "../../kit/copy-text-action";
import { showToast } from "../../kit/toast";
import { noteFileText } from "../../note/text/note-file";
import { classifyAcquisitionError } from "../../note-session/classify-error";
import type { NoteSessionLease } from "../../note-session/lease";
import { mergeKeptWords } from "../../note-session/merge-bodies";
import { acquireNoteSession } from "../../note-session/note-sessions";
import { RefusedNotes } from "../../note-session/refused-notes";
import { noteJsonName, UNSAVED_BASE_SOURCE } from "../../records/history/version-name";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { TYPED_AHEAD_FOLDER } from "../../vault/data-layer/vault-files";
import { liveBodyText } from "../../vault/live/file-bytes";
import { openVaultData } from "../workspace-vault";

/** Words are on the disk this long after they were typed, and what the disk takes. */
const KEEP_AFTER_MS = 500;

/** What was typed into a note before its vault was open, or just before an earlier end. */
export interface TypedAhead extends LastWords {
  /** The note is still to be made, with this id. */
  readonly isNew?: boolean;
}

type Files = Pick<IVaultFs, "read" | "write" | "delete">;

export function keptWordsPath(noteId: string): string {
  return `${TYPED_AHEAD_FOLDER}/${noteJsonName(noteId)}`;
}

/** Null for a damaged file. */
export async function readKeptWords(fs: Pick<Files, "read">, path: string): Promise<TypedAhead | null> {
  const bytes = await fs.read(path);
  try {
    const value: unknown = JSON.parse(new TextDecoder().decode(bytes));
    return isTypedAhead(value) ? value : null;
  } catch {
    return null;
  }
}

export function isTypedAhead(value: unknown): value is TypedAhead {
  return (
    isPlainObject(value) && ["noteId", "heading", "before", "typed"].every((key) => typeof value[key] === "string")
  );
}

/** A note's text with words that were kept for it, and with whatever came into it since. */
export function withKeptWords({ before, writing, typed }: TypedAhead, current: string): string {
  return mergeKeptWords(current === writing ? writing : before, typed, current);
}

/** Writes the words that an earlier start has kept, and didn't live to write, into their notes. */
export async function writeKeptWords(fs: Files, data: VaultDataLayer, paths: Iterable<string>): Promise<void> {
  for (const path of paths) {
    const words = await readKeptWords(fs, path);
    if (!words || (await putIntoNote(data, words))) await fs.delete(path);
  }
}

const waiting = new Map<KeptWords, TypedAhead>();

/** What is typed during this start, and is in no note yet. */
export function wordsTypedAhead(): readonly TypedAhead[] {
  return [...waiting.values()];
}

/** Keeps what is typed into one note on the disk until the note has it: the power may fail before. */
export class KeptWords {
  private latest: TypedAhead | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private writing: Promise<void> | null = null;
  private isOnDisk = false;

  constructor(
    private readonly fs: Files,
    private readonly note: Pick<TypedAhead, "noteId" | "heading" | "isNew">,
  ) {}

  keep(before: string, typed: string, heading = this.note.heading): void {
    this.latest = { ...this.note, heading, before, typed };
    waiting.set(this, this.latest);
    this.isOnDisk = true;
    if (!this.writing) this.timer ??= setTimeout(() => this.write(), KEEP_AFTER_MS);
  }

  /** The note's own editor has the words now. They stay here until that is saved. */
  async takenOver(): Promise<void> {
    if (await isSaved(this.note.noteId)) await this.forget();
    // A full disk may have room only much later, and closing the window has its own way to wait for that.
    else void this.forgetOnceSaved();
  }

  /** Puts the words into the note where no editor has taken them. The person hears when that is impossible. */
  async putIn(): Promise<void> {
    const { latest } = this;
    const data = openVaultData();
    if (latest && data && (await putIntoNote(data, latest))) await this.forget();
    else if (latest && !data) tellOfWords(latest);
  }

  async forget(): Promise<void> {
    clearTimeout(this.timer);
    this.latest = null;
    waiting.delete(this);
    await this.writing;
    if (this.isOnDisk) await this.fs.delete(keptWordsPath(this.note.noteId)).catch(() => {});
  }

  private write(): void {
    this.timer = undefined;
    const { latest } = this;
    if (!latest) return;
    const bytes = new TextEncoder().encode(JSON.stringify(latest));
    this.writing = this.fs
      .write(keptWordsPath(latest.noteId), bytes)
      .then(
        () => latest === this.latest,
        () => false,
      )
      .then((isDone) => {
        this.writing = null;
        if (!isDone && this.latest) this.timer = setTimeout(() => this.write(), KEEP_AFTER_MS);
      });
  }

  private async forgetOnceSaved(): Promise<void> {
    const { noteId } = this.note;
    do await nextChangeOf(noteId);
    while (!(await isSaved(noteId)));
    await this.forget();
  }
}

/** Also true when the note is gone: its session has kept the text in History then. */
async function isSaved(noteId: string): Promise<boolean> {
  let lease: NoteSessionLease | null = null;
  try {
    lease = await acquireNoteSession(noteId);
    await lease.flushPersistence();
    return true;
  } catch (error) {
    return classifyAcquisitionError(error) === "missing-note";
  } finally {
    void lease?.release();
  }
}

function nextChangeOf(noteId: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = openVaultData()?.onFileChange(noteId, () => {
      stop?.();
      resolve();
    });
  });
}

/**
 * Writes words into their note, beside whatever came into it since. Those that it has already stay as they are. False
 * when another start has to try again.
 */
export async function putIntoNote(data: VaultDataLayer, words: TypedAhead): Promise<boolean> {
  const { noteId, heading, typed } = words;
  try {
    if (words.isSealed) {
      await keepSealed(data, words);
      return true;
    }
    // A locked note refuses as well.
    if (await data.get(noteId).catch(() => null)) {
      await data.reviseNote(noteId, "manual", (body) => {
        const current = liveBodyText(body);
        const wanted = withKeptWords(words, current);
        return wanted === current ? null : { body: wanted };
      });
      return true;
    }
    if (words.isNew) {
      await data.create("note", { id: noteId, title: heading }, typed);
      return true;
    }
    const text = noteFileText({ id: noteId, title: heading }, typed);
    const isLocked = data.getFile(noteId)?.locked;
    await data.keepUnsavedText(noteId, isLocked ? await data.sealNoteText(noteId, text) : text, {});
    tellOfWords(words);
    return true;
  } catch (error) {
    console.error("[shell] What was typed ahead could not be written:", error);
    tellOfWords(words);
    return false;
  }
}

/** Only who opens a locked note can join the words with what it says now. They are offered, like all that its file refused. */
async function keepSealed(data: VaultDataLayer, { noteId, before, typed }: TypedAhead): Promise<void> {
  const run = {};
  await data.keepUnsavedText(noteId, typed, run);
  if (before !== "") await data.keepUnsavedText(noteId, before, run, UNSAVED_BASE_SOURCE);
  new RefusedNotes(() => localStorage).add(noteId);
}

/**
 * Puts words that the note doesn't have into its History, together with the text that they were typed into, from where they
 * are offered. False when it can't be written.
 */
export async function keepForOffer(data: VaultDataLayer, words: TypedAhead): Promise<boolean> {
  const { noteId, heading: title, before, typed } = words;
  try {
    if (words.isSealed) {
      await keepSealed(data, words);
      return true;
    }
    const isLocked = data.getFile(noteId)?.locked;
    const current = isLocked ? null : await data.readText(noteId).catch(() => null);
    if (current !== null && withKeptWords(words, current) === current) return true;
    const fileOf = (body: string) => {
      const text = noteFileText({ id: noteId, title }, body);
      return isLocked ? data.sealNoteText(noteId, text) : text;
    };
    const run = {};
    await data.keepUnsavedText(noteId, await fileOf(typed), run);
    if (!words.isNew) await data.keepUnsavedText(noteId, await fileOf(before), run, UNSAVED_BASE_SOURCE);
    new RefusedNotes(() => localStorage).add(noteId);
    return true;
  } catch (error) {
    console.warn("[shell] What was typed in another place of the vault can't be offered:", error);
    return false;
  }
}

function tellOfWords({ heading, before, typed }: TypedAhead): void {
  showToast({
    message: `What you typed could not be written into “${heading}”.`,
    detail: { label: "Show it", text: typedWords(before, typed) },
    action: { ...copyTextAction(() => typed), label: "Copy whole text" },
    duration: 0,
  });
}

/** The stretch of a text in which it differs from what it was. */
function typedWords(before: string, typed: string): string {
  return (minimalContentChange(before, typed) ?? []).map(({ insert }) => insert.trim()).join("\n");
}
