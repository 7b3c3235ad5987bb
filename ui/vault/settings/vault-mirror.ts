import { jsonEqual } from "../../../shared/json/values";
import type { FlatSettings } from "./vault-flat";

/** How long after a failed exchange the next is tried; each further one waits twice as long. */
const RETRY_MS = 5000;
const LONGEST_RETRY_MS = 5 * 60_000;

/** One part of the settings, which the open vault carries to other devices. */
export interface MirroredSettings {
  /** Names it in a warning. */
  readonly label: string;
  /** The device's settings as a file would hold them. */
  current(): FlatSettings;
  /** Makes them the device's settings without a word to the vault. */
  replace(flat: FlatSettings): void;
  /** A file's settings in the form of `current`, with a value for everything. */
  complete(flat: FlatSettings): FlatSettings;
  /** What a file holds beside settings, and has to keep. */
  others?(flat: FlatSettings): FlatSettings;
  /** The file doesn't take what was set. It is tried again, without another word until it has worked. */
  onUnsaved?(error: unknown): void;
}

export interface MirrorFile {
  /** Null when the vault has no such file, or nothing is in it. */
  read(): Promise<FlatSettings | null>;
  /**
   * Writes what is made of the present file, unless that is null. It is made anew when another program writes the file
   * meanwhile.
   */
  revise(change: (flat: FlatSettings | null) => FlatSettings | null): Promise<unknown>;
  /** Calls after each change of the file; the answer ends that. */
  watch?(listener: () => void): (() => void) | undefined;
}

/**
 * Keeps a part of the settings and its file in the vault alike. Both sides may change at once, a setting here and
 * another one on another device: each setting goes where it hasn't changed.
 */
export class VaultMirror {
  private file: MirrorFile | null = null;
  private stopWatching: (() => void) | undefined;
  private turn = 0;
  /** What both sides held last. */
  private base: FlatSettings = {};
  private isWanted = false;
  private isWorking = false;
  private working: Promise<void> = Promise.resolve();
  private failures = 0;
  private isUnsavedTold = false;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly settings: MirroredSettings) {}

  /**
   * Lets go of the vault's file until `follow`. The answer tells whether this is still the last pause: if not,
   * another vault is being opened.
   */
  pause(): () => boolean {
    const turn = ++this.turn;
    this.stopWatching?.();
    this.stopWatching = undefined;
    this.file = null;
    this.isWanted = false;
    this.failures = 0;
    this.isUnsavedTold = false;
    clearTimeout(this.retry);
    this.base = this.settings.current();
    return () => this.turn === turn;
  }

  /** Takes in what the file says, but for what was changed here since both were alike. */
  adopt(flat: FlatSettings): void {
    const theirs = this.settings.complete(flat);
    const merged = { ...theirs, ...this.changes() };
    if (!jsonEqual(merged, this.settings.current())) this.settings.replace(merged);
    this.base = theirs;
  }

  /** Puts all settings into a file that isn't followed yet. What else it holds stays, unless it has `moved` elsewhere. */
  fill(file: MirrorFile, { moved = false }: { readonly moved?: boolean } = {}): Promise<void> {
    return this.exchangeWith(file, { isFull: true, keepsOthers: !moved });
  }

  /** From now on the file gets every change, and the settings get every change of the file. */
  follow(file: MirrorFile): void {
    this.file = file;
    this.stopWatching = file.watch?.(() => this.exchange());
    if (this.isWanted) this.exchange();
  }

  /** To be called after every change on either side. */
  exchange(): void {
    this.isWanted = true;
    if (!this.file || this.isWorking) return;
    clearTimeout(this.retry);
    this.isWorking = true;
    this.working = this.run();
  }

  /** Resolves when the file holds what was set, or when it can't be written. */
  async settled(): Promise<void> {
    if (this.isWanted) this.exchange();
    while (this.isWorking) await this.working;
  }

  private async run(): Promise<void> {
    try {
      while (this.file && this.isWanted) {
        const { file } = this;
        this.isWanted = false;
        try {
          await this.exchangeWith(file);
          this.failures = 0;
          this.isUnsavedTold = false;
        } catch (error) {
          if (this.file === file) return this.tryLater(error);
        }
      }
    } finally {
      this.isWorking = false;
    }
  }

  /** Brings both sides together while nobody else here writes the file. Without `isFull`, only a change is written. */
  private async exchangeWith(file: MirrorFile, { isFull = false, keepsOthers = true } = {}): Promise<void> {
    const { turn } = this;
    let sent: FlatSettings | null = null;
    await file.revise((flat) => {
      sent = null;
      // Another vault was opened meanwhile.
      if (this.turn !== turn) return null;
      if (flat) this.adopt(flat);
      const changes = this.changes();
      if (!isFull && Object.keys(changes).length === 0) return null;
      sent = this.settings.current();
      // A newer version may have settings, and choices for them, that this one doesn't know.
      if (!isFull) return { ...sent, ...flat, ...changes };
      return { ...(flat && keepsOthers && this.settings.others?.(flat)), ...sent };
    });
    if (sent && this.turn === turn) this.base = sent;
  }

  private tryLater(error: unknown): void {
    if (this.failures === 0) console.warn(`failed to reload vault ${this.settings.label} settings`, error);
    if (!this.isUnsavedTold && Object.keys(this.changes()).length > 0) {
      this.isUnsavedTold = true;
      this.settings.onUnsaved?.(error);
    }
    this.isWanted = true;
    this.retry = setTimeout(() => this.exchange(), Math.min(LONGEST_RETRY_MS, RETRY_MS * 2 ** this.failures));
    this.failures += 1;
  }

  private changes(): FlatSettings {
    const current = Object.entries(this.settings.current());
    return Object.fromEntries(current.filter(([path, value]) => !jsonEqual(value, this.base[path])));
  }
}
