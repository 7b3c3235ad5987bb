import { type DeviceTextFiles, LAST_WORDS_TEXTS } from "../../shared/bridge/device-texts";
import { type LastWords, type PackedWords, toStoredWords, unpackWords } from "../../shared/fs/last-words";
import { sha256Hex } from "../../shared/json/digest";
import type { ServedFiles } from "./vault-files";

/** A vault that has not taken words by then is full, or its drive is away. */
const PATIENCE_MS = 2000;
/** What is typed from then on is on this device after so long. */
const INTERVAL_MS = 1000;

type WithFiles = <T>(identity: unknown, work: (files: ServedFiles) => Promise<T>) => Promise<T>;

/**
 * What was typed last into notes, for a window that ends before it has saved them. What the vault doesn't take lies among
 * the texts of this device, where the next start finds it.
 */
export class LastWordsKeeper {
  private readonly notes = new Map<string, NoteWithWords>();

  constructor(
    private readonly withFiles: WithFiles,
    private readonly texts: Pick<DeviceTextFiles, "write">,
  ) {}

  async keep(identity: unknown, path: unknown, given: unknown): Promise<void> {
    if (typeof identity !== "string" || typeof path !== "string") throw new TypeError("Invalid last words.");
    const note = this.notes.get(path);
    if (!given) {
      this.notes.delete(path);
      await note?.takeBack();
      return;
    }
    const words = unpackWords(given as PackedWords, note?.words.typed);
    if (note) note.goOn(identity, words);
    else this.notes.set(path, new NoteWithWords(this.texts, path, identity, words));
  }

  /** Brings all of it to this device: whoever ends the window may not wait for the vault. */
  async secure(): Promise<void> {
    await Promise.all([...this.notes.values()].map((note) => note.keep()));
  }

  /** To be called once the window can't save them any more. */
  async write(withFiles = this.withFiles): Promise<void> {
    const notes = [...this.notes.values()];
    this.notes.clear();
    await Promise.all(notes.map((note) => note.write(withFiles)));
  }
}

class NoteWithWords {
  private timer: NodeJS.Timeout | undefined;
  private isKept = false;

  constructor(
    private readonly texts: Pick<DeviceTextFiles, "write">,
    private readonly path: string,
    private identity: string,
    public words: LastWords,
  ) {
    this.keepSoon();
  }

  goOn(identity: string, words: LastWords): void {
    // The vault has taken some.
    if (words.before !== this.words.before) this.stopWaiting();
    this.identity = identity;
    this.words = words;
    this.keepSoon();
  }

  async keep(): Promise<void> {
    this.stopWaiting();
    this.isKept = true;
    await this.texts.write(this.name, JSON.stringify([{ ...toStoredWords(this.words), path: this.path }]));
  }

  async takeBack(): Promise<void> {
    this.stopWaiting();
    if (this.isKept) await this.texts.write(this.name, null);
    this.isKept = false;
  }

  async write(withFiles: WithFiles): Promise<void> {
    const { identity, words, path } = this;
    const written = withFiles(identity, (files) => files.writeLastWords(path, words));
    // Nobody knows whether the vault answers before this process ends.
    await Promise.all([this.keep(), written.then((isWritten) => (isWritten ? this.takeBack() : undefined))]);
  }

  private keepSoon(): void {
    this.timer ??= setTimeout(() => this.keep().catch(() => {}), this.isKept ? INTERVAL_MS : PATIENCE_MS);
    this.timer.unref();
  }

  private stopWaiting(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  /** The vault's key is its identity, without the grant of the window. */
  private get name(): string {
    return `${LAST_WORDS_TEXTS}${this.identity.split("#")[0]}:${sha256Hex(this.path)}`;
  }
}
