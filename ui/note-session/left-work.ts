import { LEFT_WORK_TEXTS } from "../../shared/bridge/device-texts";
import { sha256Hex } from "../../shared/json/digest";
import { asPlainObject } from "../../shared/json/values";
import type { TextName } from "../platform/device-stores";
import { deviceTexts } from "../platform/device-texts";
import { activeVaultKey } from "../vault/startup/page-vault";

/** A canvas or drawing with what was done there, and as its file was before. */
export interface LeftWork {
  readonly own: unknown;
  readonly before: unknown;
}

/**
 * What was done on a canvas or drawing and its folder doesn't take, as on a drive that is away. This device keeps it until
 * the folder does: the window may have to end before.
 */
export class KeptWork {
  private readonly name: TextName;
  private isKept = false;
  /** What this window has kept last. A save that fails is tried again and again. */
  private text = "";

  constructor(private readonly noteId: string) {
    this.name = nameOf(noteId);
  }

  /** What an earlier window has left. */
  async read(): Promise<LeftWork | null> {
    try {
      const { own, before, isOffered } = asPlainObject(JSON.parse((await deviceTexts.read(this.name)) ?? "null"));
      if (own === undefined || isOffered === true) return null;
      this.isKept = true;
      return { own, before };
    } catch {
      return null;
    }
  }

  keep(work: LeftWork): void {
    // What cards remember of notes comes back from there. The note may be locked by then.
    const text = JSON.stringify({ noteId: this.noteId, ...work }, (key, value) =>
      key === "lastKnownText" ? "" : value,
    );
    if (this.isKept && text === this.text) return;
    this.isKept = true;
    this.text = text;
    deviceTexts.write(this.name, text).catch(console.warn);
  }

  forget(): void {
    if (!this.isKept) return;
    this.isKept = false;
    this.text = "";
    deviceTexts.write(this.name, null).catch(console.warn);
  }
}

/** The notes of the open vault on whose canvas or drawing an earlier window has left something. */
export async function notesWithLeftWork(): Promise<readonly string[]> {
  return (await leftWorkOf(activeVaultKey())).flatMap(({ noteId, isOffered }) => (isOffered ? [] : [noteId]));
}

interface LeftText {
  readonly noteId: string;
  readonly name: TextName;
  /** It was offered in another place of the vault, which may be a copy. It is offered again, and not taken in unasked. */
  readonly isOffered: boolean;
}

/** What was left in a vault. */
export async function leftWorkOf(vaultKey: string): Promise<readonly LeftText[]> {
  const names = await deviceTexts.names(ofVault(vaultKey));
  const texts = await Promise.all(names.map(async (name) => ({ name, text: (await deviceTexts.read(name)) ?? "" })));
  return texts.flatMap(({ name, text }) => {
    try {
      const { noteId, isOffered } = asPlainObject(JSON.parse(text));
      return typeof noteId === "string" ? [{ noteId, name, isOffered: isOffered === true }] : [];
    } catch {
      return [];
    }
  });
}

/** What is wanted of it, the open vault takes in once the note is opened. In the place where it was left, it stays. */
export async function settleLeftWork({ noteId, name }: LeftText, isWanted: boolean): Promise<void> {
  const own = nameOf(noteId);
  const text = await deviceTexts.read(name);
  // The note may have been deleted since.
  if (text === null) return;
  const { isOffered: _, ...work } = JSON.parse(text);
  // What this vault has left itself comes first, and the other is offered again.
  if (isWanted && name !== own && (await deviceTexts.read(own)) !== null) return;
  if (isWanted) await deviceTexts.write(own, JSON.stringify(work));
  else if (name === own) await deviceTexts.write(own, null);
  if (name !== own) await deviceTexts.write(name, JSON.stringify({ ...work, isOffered: true }));
}

/** Forgets what was left of a note that is gone, wherever its vault was then. */
export async function forgetLeftWork(noteId: string): Promise<void> {
  const ending = `:${sha256Hex(noteId)}`;
  for (const name of await deviceTexts.names(LEFT_WORK_TEXTS))
    if (name.endsWith(ending)) await deviceTexts.write(name, null);
}

function nameOf(noteId: string): TextName {
  return `${ofVault(activeVaultKey())}${sha256Hex(noteId)}`;
}

function ofVault(vaultKey: string): TextName {
  return `${LEFT_WORK_TEXTS}${vaultKey}:`;
}
