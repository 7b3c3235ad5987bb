import { sha256Hex } from "../../shared/json/digest";
import { asPlainObject } from "../../shared/json/values";
import type { TextName } from "../platform/device-stores";
import { deviceTexts } from "../platform/device-texts";
import { activeVaultKey } from "../vault/startup/page-vault";

/** Begins the names of the texts that hold it. The vault's key follows. */
const LEFT_WORK = "quimbel:left-work:";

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
      const { own, before } = asPlainObject(JSON.parse((await deviceTexts.read(this.name)) ?? "null"));
      this.isKept = own !== undefined;
      return own === undefined ? null : { own, before };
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
  const texts = await Promise.all((await deviceTexts.names(ofVault())).map((name) => deviceTexts.read(name)));
  return texts.flatMap((text) => {
    try {
      const { noteId } = asPlainObject(JSON.parse(text ?? "null"));
      return typeof noteId === "string" ? [noteId] : [];
    } catch {
      return [];
    }
  });
}

/** Forgets what was left of a note that is gone. */
export async function forgetLeftWork(noteId: string): Promise<void> {
  await deviceTexts.write(nameOf(noteId), null);
}

function nameOf(noteId: string): TextName {
  return `${ofVault()}${sha256Hex(noteId)}`;
}

function ofVault(): TextName {
  return `${LEFT_WORK}${activeVaultKey()}:`;
}
