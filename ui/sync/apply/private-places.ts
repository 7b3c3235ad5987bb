import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import { isHiddenNote } from "./private-note";
import { canBeMarked } from "./secrecy";

/**
 * By then, whoever still wrote to a note's old place has found the new one, or begun another note. Nor does this device's
 * trash keep files for longer.
 */
const REMEMBERED_MS = 31 * 24 * 60 * 60_000;

/** What this device remembers for a while, also once it starts anew. */
export class RecentKeys {
  private readonly keptAt = new Map<string, number>();

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly prefix: string,
    private readonly now: () => number,
  ) {}

  async load(): Promise<void> {
    for await (const [key, time] of this.state.entries(this.scope, this.prefix)) {
      if (typeof time === "number") this.keptAt.set(key.slice(this.prefix.length), time);
    }
  }

  protected get keys(): Iterable<string> {
    return this.keptAt.keys();
  }

  has(key: string): boolean {
    return this.now() - (this.keptAt.get(key) ?? Number.NEGATIVE_INFINITY) < REMEMBERED_MS;
  }

  keep(key: string): Promise<void> {
    return this.write(key, this.now());
  }

  async forget(key: string): Promise<void> {
    if (this.keptAt.has(key)) await this.write(key, undefined);
  }

  private async write(key: string, time: number | undefined): Promise<void> {
    await this.state.write(this.scope, new Map([[this.prefix + key, time]]));
    if (time === undefined) this.keptAt.delete(key);
    else this.keptAt.set(key, time);
  }
}

/**
 * Where a new file is private that doesn't say so. Another device may have moved or deleted a private note, and programs here
 * know nothing of that: what they go on writing makes a new file there. And what is made of a secret file is one, too.
 */
export class PrivatePlaces extends RecentKeys {
  /** What is about to be written there. */
  private readonly expected = new Map<string, string>();

  constructor(state: SyncStateStore, scope: string, now: () => number) {
    super(state, scope, STATE_KEYS.privatePlace, now);
  }

  /** Whether any of these places is that of a file that is no note. */
  get hasFiles(): boolean {
    for (const path of this.keys) if (canBeMarked(path)) return true;
    return false;
  }

  /** Before a file with these bytes goes from there. */
  async leave(path: string, bytes: Uint8Array): Promise<void> {
    if (isHiddenNote(path, bytes)) await this.keep(path);
  }

  expect(path: string, contentHash: string): void {
    this.expected.set(path, contentHash);
  }

  expectedAt(path: string): string | undefined {
    return this.expected.get(path);
  }

  /** It is known what lies there now. */
  settle(path: string): Promise<void> {
    this.expected.delete(path);
    return this.forget(path);
  }
}
