import { LAST_WORDS_TEXTS } from "../../../shared/bridge/device-texts";
import { fromStoredWords, type StoredWords } from "../../../shared/fs/last-words";
import type { IVaultFs } from "../../../shared/fs/types";
import { writeLastWords } from "../../../shared/fs/write-last-words";
import { asPlainObject } from "../../../shared/json/values";
import { unsavedProperties } from "../../editor/pane/unsaved-properties";
import { commitTypedValues } from "../../editor/properties/focused-control";
import { hasWrittenDialog } from "../../kit/modal-shell";
import { watchPageHide } from "../../kit/page-hide";
import { isRenamingOptions } from "../../note/properties/rename-option-values";
import { flushNoteSessions, unsavedNoteTexts } from "../../note-session/note-sessions";
import { flushOpenDocuments, hasUnsavedDocument } from "../../note-session/open-documents";
import { restoreStore } from "../../platform/clean-store";
import type { TextName } from "../../platform/device-stores";
import { deviceTexts, halfTypedTexts, windowTexts } from "../../platform/device-texts";
import { PageEndTexts } from "../../platform/page-end-texts";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { activeVaultKey } from "../../vault/startup/page-vault";
import { openVaultData } from "../workspace-vault";
import { isTypedAhead, keptWordsPath, putIntoNote, type TypedAhead, wordsTypedAhead } from "./kept-words";

// A browser ends a page without waiting for its files, and no host is there to write them. What the page has typed goes
// among the texts of this device, and from there into the vault at the next start.

interface LeftWords extends TypedAhead {
  /** The note's file, as far as that was known. */
  readonly path?: string;
  /** They were offered in another place of their vault, which may be a copy. */
  readonly isOffered?: boolean;
}

/** Null where the host has the last words. */
let pageEnd: PageEndTexts | null = null;
const thisPage = crypto.randomUUID();

/** Lets the browser ask before it closes or reloads a page of which something would be lost. */
export function followPageEnd(): void {
  openPageEnd()?.start().catch(console.warn);
  // What is handed over here begins to be written before the next listener hears of the event.
  window.addEventListener("beforeunload", () => commitTypedValues());
  window.addEventListener("beforeunload", (event) => {
    const hasFailed = unsavedNoteTexts().some((note) => note.hasFailed) || unsavedProperties.size > 0;
    const isBusy = hasUnsavedDocument() || openVaultData()?.isWritingBeside(unsavedIds()) === true;
    // Whoever stays has all of it saved.
    void save();
    const isKept = leaveWords();
    if (hasFailed || !isKept || isBusy || hasWrittenDialog() || isRenamingOptions()) event.preventDefault();
  });
  watchPageHide(() => {
    const saved = save();
    leaveWords();
    // The page may come back, and go on from there.
    void saved.then(leaveWords);
  });
}

function unsavedIds(): ReadonlySet<string> {
  return new Set(unsavedNoteTexts().map(({ noteId }) => noteId));
}

async function save(): Promise<void> {
  await Promise.allSettled([flushNoteSessions(), flushOpenDocuments()]);
}

/** Loads how the window was left, with what an earlier page could only leave. */
export async function loadWindowTexts(): Promise<void> {
  await openPageEnd()?.take().catch(console.warn);
  await Promise.all([windowTexts.load(), halfTypedTexts.load(), restoreStore().catch(console.warn)]);
}

function openPageEnd(): PageEndTexts | null {
  const { locks } = navigator;
  if (globalThis.quimbelNative || !locks) return null;
  pageEnd ??= new PageEndTexts({ texts: deviceTexts, store: localStorage, locks });
  return pageEnd;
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
  const texts = new Map(deviceTexts.unwritten);
  if (words.size > 0) texts.set(`${ownTexts()}:${thisPage}`, JSON.stringify([...words.values()]));
  return (openPageEnd()?.leave(texts) ?? texts.size === 0) && isAll;
}

/** Brings the words that an earlier end has left into the vault, where those of a start that was cut short are. */
export async function takeLeftWords(fs: Pick<IVaultFs, "stat" | "read" | "write">): Promise<void> {
  await openPageEnd()?.take();
  const files: Parameters<typeof writeLastWords>[0] = {
    read: (path) => fs.read(path),
    write: (path, bytes, replaces) => fs.write(path, bytes, { replaces }),
  };
  await settleLeft(async ({ path, ...words }) => {
    if (path !== undefined && (await writeLastWords(files, path, words))) return true;
    const keptAt = keptWordsPath(words.noteId);
    // Others of the same note come first.
    if (await fs.stat(keptAt)) return false;
    await fs.write(keptAt, new TextEncoder().encode(JSON.stringify(words)));
    return true;
  });
}

/** Writes those into their notes that the vault did not take at the start. The person hears what it still refuses. */
export function writeRefusedWords(data: VaultDataLayer): Promise<void> {
  return settleLeft(({ path: _, ...words }) => putIntoNote(data, words));
}

/** Removes the words of the open vault that are settled. */
async function settleLeft(settle: (words: LeftWords) => Promise<boolean>): Promise<void> {
  const key = ownTexts();
  for (const name of await deviceTexts.names(key)) {
    // The keys of some vaults begin alike.
    if (name !== key && !name.startsWith(`${key}:`)) continue;
    const rest: LeftWords[] = [];
    const words = await readLeftWords(name);
    for (const each of words) {
      // A full disk takes them later, and what this vault may have in its files already is offered again.
      if (each.isOffered || !(await settle(each).catch(() => false))) rest.push(each);
    }
    if (rest.length === 0) await deviceTexts.write(name, null);
    else if (rest.length < words.length) await deviceTexts.write(name, JSON.stringify(rest));
  }
}

/** The name of those of the open vault, or how it begins. */
function ownTexts(): TextName {
  return `${LAST_WORDS_TEXTS}${activeVaultKey()}`;
}

/** Keeps words for a note that can't be made yet. The next start makes it, unless they are forgotten by then. */
export function keepWordsForNew(heading: string, words: string): { keep(words: string): void; forget(): void } {
  const noteId = crypto.randomUUID();
  const name: TextName = `${ownTexts()}:${noteId}`;
  const write = (text: string | null) => void deviceTexts.write(name, text).catch(console.warn);
  const keep = (typed: string) => {
    const left: LeftWords = { noteId, heading, before: "", typed, isNew: true };
    write(JSON.stringify([left]));
  };
  keep(words);
  return { keep, forget: () => write(null) };
}

/** Removes what was typed last into a note that says nothing to anybody else by now. */
export async function forgetLeftWords(ids: ReadonlySet<string>): Promise<void> {
  for (const name of await deviceTexts.names(LAST_WORDS_TEXTS)) {
    const words = await readLeftWords(name);
    const rest = words.filter(({ noteId, isSealed }) => isSealed || !ids.has(noteId));
    if (rest.length < words.length) await deviceTexts.write(name, rest.length > 0 ? JSON.stringify(rest) : null);
  }
}

/** Calls when another page of this browser has ended with words that it could not save. */
export function whenPageLeavesWords(take: () => Promise<void>): void {
  openPageEnd()?.whenOthersLeave(() => void take().catch(console.warn));
}

/** Those of one text. */
export async function readLeftWords(name: TextName): Promise<readonly LeftWords[]> {
  const text = await deviceTexts.read(name);
  try {
    const words: unknown = JSON.parse(text ?? "[]");
    // A page without a host keeps whole texts, as do those that were offered.
    const isStored = (each: unknown): each is StoredWords => Array.isArray(asPlainObject(each)["before"]);
    return (Array.isArray(words) ? words : [])
      .map((each) => (isStored(each) ? fromStoredWords(each) : each))
      .filter(isTypedAhead);
  } catch {
    return [];
  }
}
