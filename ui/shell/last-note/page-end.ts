import type { IVaultFs } from "../../../shared/fs/types";
import { unsavedProperties } from "../../editor/pane/unsaved-properties";
import { commitTypedValues } from "../../editor/properties/focused-control";
import { hasWrittenDialog } from "../../kit/modal-shell";
import { watchPageHide } from "../../kit/page-hide";
import { isRenamingOptions } from "../../note/properties/rename-option-values";
import { flushNoteSessions, unsavedNoteTexts } from "../../note-session/note-sessions";
import { flushOpenDocuments, hasUnsavedDocument } from "../../note-session/open-documents";
import {
  ACTIVE_VAULT_KEY,
  LAST_WORDS_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../vault/startup/device-keys";
import { openVaultData } from "../workspace-vault";
import { isTypedAhead, keptWordsPath, type TypedAhead, wordsTypedAhead } from "./kept-words";

// A browser ends a page without waiting for its files, and no host is there to write them. What the page has typed goes
// into the browser's own store, which takes it at once, and from there into the vault at the next start.

/** The notes of which this page has left words. Others may be there from one whose vault has not been opened since. */
const left = new Set<string>();

/** Lets the browser ask before it closes or reloads a page of which something would be lost. */
export function followPageEnd(): void {
  // What is handed over here begins to be written before the next listener hears of the event.
  window.addEventListener("beforeunload", () => commitTypedValues());
  window.addEventListener("beforeunload", (event) => {
    const hasFailed = unsavedNoteTexts().some((note) => note.hasFailed) || unsavedProperties.size > 0;
    const isKept = leaveWords();
    const isBusy = hasUnsavedDocument() || openVaultData()?.isWritingBeside(unsavedIds()) === true;
    // Whoever stays has all of it saved.
    void save();
    if (hasFailed || !isKept || isBusy || hasWrittenDialog() || isRenamingOptions()) event.preventDefault();
  });
  watchPageHide(() => {
    leaveWords();
    // The page may come back, and go on from there.
    void save().then(leaveWords);
  });
}

function unsavedIds(): ReadonlySet<string> {
  return new Set(unsavedNoteTexts().map(({ noteId }) => noteId));
}

async function save(): Promise<void> {
  await Promise.allSettled([flushNoteSessions(), flushOpenDocuments()]);
}

/** Leaves the words that no file has yet, in place of what this page has left before. False when that takes not all. */
function leaveWords(): boolean {
  const words = new Map(wordsTypedAhead().map((typed) => [typed.noteId, typed]));
  let isAll = true;
  for (const { noteId, title, text, saved, writing, isInHistory } of unsavedNoteTexts()) {
    // The next start offers what History has.
    if (isInHistory) continue;
    if (title === null) isAll = false;
    else words.set(noteId, { noteId, heading: title, before: saved, writing, typed: text });
  }
  const others = readLeft().filter(({ noteId }) => !left.has(noteId));
  left.clear();
  for (const noteId of words.keys()) left.add(noteId);
  return writeLeft([...others, ...words.values()]) && isAll;
}

/** Brings the words that an earlier page has left into the vault, where those of a start that was cut short are. */
export async function takeLeftWords(fs: Pick<IVaultFs, "stat" | "write">): Promise<void> {
  for (const words of readLeft()) {
    const path = keptWordsPath(words.noteId);
    // Others of the same note come first, and these with the next start.
    if (await fs.stat(path)) continue;
    await fs.write(path, new TextEncoder().encode(JSON.stringify(words)));
    writeLeft(readLeft().filter((other) => JSON.stringify(other) !== JSON.stringify(words)));
  }
}

/** A page that only went out of sight has saved its words by then, and taken them back. */
const OTHER_PAGES_MS = 3000;

/** Calls when another page of this browser has ended with words that it could not save. */
export function whenPageLeavesWords(take: () => Promise<void>): void {
  window.addEventListener("storage", ({ key, newValue }) => {
    if (key !== leftKey() || newValue === null) return;
    const tryToTake = () => readLeft().some(({ noteId }) => !left.has(noteId)) && take();
    setTimeout(() => void Promise.resolve(tryToTake()).catch(console.warn), OTHER_PAGES_MS);
  });
}

function readLeft(): readonly TypedAhead[] {
  try {
    const words: unknown = JSON.parse(readDeviceKey(localStorage, leftKey()) ?? "[]");
    return Array.isArray(words) ? words.filter(isTypedAhead) : [];
  } catch {
    return [];
  }
}

function writeLeft(words: readonly TypedAhead[]): boolean {
  const text = words.length > 0 ? JSON.stringify(words) : null;
  writeDeviceKey(localStorage, leftKey(), text);
  // The store may be full.
  return readDeviceKey(localStorage, leftKey()) === text;
}

function leftKey(): string {
  return LAST_WORDS_KEY_PREFIX + (readDeviceKey(localStorage, ACTIVE_VAULT_KEY) ?? "");
}
