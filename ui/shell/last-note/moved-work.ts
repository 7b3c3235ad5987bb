import { LAST_WORDS_TEXTS, LEFT_PROPERTIES_TEXTS } from "../../../shared/bridge/device-texts";
import { messageOf } from "../../../shared/error-message";
import { showToast } from "../../kit/toast";
import { propertyValueText } from "../../note/properties/value-text";
import { bringMovedWords } from "../../note-session/half-typed";
import { leftWorkOf, settleLeftWork } from "../../note-session/left-work";
import { deviceTexts, isOfVault, windowTexts } from "../../platform/device-texts";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { pathOfFileKey } from "../../vault/index/path-rules";
import { keepForOffer } from "./kept-words";
import { readLastNote } from "./last-note";
import { type LeftProperty, readLeftProperties, writeProperty } from "./left-properties";
import { readLeftWords } from "./page-end";

// Folders are renamed, and drives come back under other names. What somebody has done while theirs was away lies under the
// key of its old place then. It is offered, and stays there, since this vault may be a copy. Should the old place come back,
// it is offered there once more: the folder may have it by then.

/** A vault that may have been open in other places before. */
export interface MovedVault {
  readonly data: VaultDataLayer;
  readonly ownKey: string;
  /** The keys of vaults whose folders are gone. */
  readonly goneKeys: readonly string[];
  /** Shows a canvas or drawing as it is by now, also if it is open. */
  openAnew(noteId: string): void;
}

/** Puts words into the History of their notes, from where they are offered. */
export async function offerMovedWords({ data, ownKey, goneKeys }: MovedVault): Promise<void> {
  for (const vaultKey of [ownKey, ...goneKeys]) {
    const isOwn = vaultKey === ownKey;
    for (const name of await deviceTexts.names(`${LAST_WORDS_TEXTS}${vaultKey}`)) {
      if (!isOfVault(name, vaultKey)) continue;
      const all = await readLeftWords(name);
      const offered = new Set<unknown>();
      for (const words of all) {
        const isHere = words.isNew ? wasHere(data, vaultKey) : isNoteHere(data, words.noteId, vaultKey);
        const isDue = isHere && Boolean(words.isOffered) === isOwn;
        if (isDue && (await keepForOffer(data, words))) offered.add(words);
      }
      if (!isOwn) await markOffered(name, all, offered);
      else if (offered.size > 0) await deviceTexts.write(name, listText(all.filter((words) => !offered.has(words))));
    }
  }
}

/** Offers to set properties as they were set last. */
export async function offerMovedProperties({ data, goneKeys }: MovedVault): Promise<void> {
  for (const vaultKey of goneKeys) {
    const name = `${LEFT_PROPERTIES_TEXTS}${vaultKey}` as const;
    // Read anew for each answer: the note may be locked by then, and all that it said forgotten.
    const readDue = async () => {
      const all = await readLeftProperties(name);
      const isDue = ({ noteId, isOffered }: LeftProperty) =>
        !isOffered && isNoteHere(data, noteId, vaultKey) && !data.getFile(noteId)?.locked;
      return { all, due: all.filter(isDue) };
    };
    const { due } = await readDue();
    if (due.length === 0) continue;
    const values = due.map(
      ({ noteId, key, value }) => `“${key}” of “${data.getFile(noteId)?.title}” to “${propertyValueText(value)}”`,
    );
    const isOne = due.length === 1;
    offer({
      message: isOne ? `You last set ${values[0]}.` : `You last set ${values.length} values.`,
      all: values,
      label: isOne ? "Set it again" : "Set them again",
      async accept() {
        const left = await readDue();
        const isWritten = await Promise.all(left.due.map((property) => writeProperty(data, property)));
        await markOffered(name, left.all, new Set(left.due.filter((_, at) => isWritten[at])));
        if (left.due.length === 0 || isWritten.includes(false)) throw new Error("The note can't be changed now.");
      },
      async refuse() {
        const left = await readDue();
        await markOffered(name, left.all, new Set(left.due));
      },
    });
  }
}

/** Offers what was done last on canvases and drawings. Each takes it in once it is opened. */
export async function offerMovedBoards({ data, ownKey, goneKeys, openAnew }: MovedVault): Promise<void> {
  for (const vaultKey of [ownKey, ...goneKeys]) {
    const left = (await leftWorkOf(vaultKey)).filter(
      ({ noteId, isOffered }) => isOffered === (vaultKey === ownKey) && isNoteHere(data, noteId, vaultKey),
    );
    if (left.length === 0) continue;
    const names = left.map(({ noteId }) => `“${data.getFile(noteId)?.title}”`);
    const settle = (isWanted: boolean) => Promise.all(left.map((work) => settleLeftWork(work, isWanted)));
    offer({
      message: `You last changed ${names.length === 1 ? names[0] : `${names.length} canvases and drawings`}.`,
      all: names,
      label: "Bring it back",
      async accept() {
        await settle(true);
        for (const { noteId } of left) openAnew(noteId);
      },
      refuse: () => settle(false),
    });
  }
}

/** Half a title and the like stand in their places again. */
export function bringMovedTyping({ data, goneKeys }: MovedVault): void {
  for (const vaultKey of goneKeys) {
    bringMovedWords(vaultKey, (noteId) =>
      noteId === undefined ? wasHere(data, vaultKey) : isNoteHere(data, noteId, vaultKey),
    );
  }
}

interface Offer {
  readonly message: string;
  readonly all: readonly string[];
  readonly label: string;
  accept(): Promise<void>;
  refuse(): Promise<unknown>;
}

/** Who doesn't answer is asked again by the next start. */
function offer({ message, all, label, accept, refuse }: Offer): void {
  const fail = (error: unknown) => showToast({ message: `That could not be saved: ${messageOf(error)}`, duration: 0 });
  showToast({
    message: `${message} That could not be saved, since the vault's folder was away.`,
    ...(all.length > 1 && { detail: { label: "Which?", text: all.join("\n") } }),
    action: { label, onClick: () => void accept().catch(fail) },
    duration: 0,
    onDismiss: ({ reason }) => void (reason === "close" && refuse().catch(console.warn)),
  });
}

async function markOffered(
  name: Parameters<typeof deviceTexts.write>[0],
  all: readonly object[],
  offered: ReadonlySet<unknown>,
): Promise<void> {
  if (offered.size === 0) return;
  const marked = all.map((each) => (offered.has(each) ? { ...each, isOffered: true } : each));
  await deviceTexts.write(name, listText(marked));
}

function listText(all: readonly object[]): string | null {
  return all.length > 0 ? JSON.stringify(all) : null;
}

/** A file without an id goes by its path, which many vaults have. */
function isNoteHere(data: VaultDataLayer, noteId: string, vaultKey: string): boolean {
  return Boolean(data.getFile(noteId)) && (pathOfFileKey(noteId) === null || wasHere(data, vaultKey));
}

/** Whether the vault has the note that was seen last under another key. */
function wasHere(data: VaultDataLayer, vaultKey: string): boolean {
  const noteId = readLastNote({ store: windowTexts, vaultKey: () => vaultKey })?.noteId;
  return noteId !== undefined && pathOfFileKey(noteId) === null && Boolean(data.getFile(noteId));
}
