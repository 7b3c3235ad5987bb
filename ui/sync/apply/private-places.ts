import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";
import { isHiddenNote } from "./private-note";

/** By then, whoever still wrote there has found the note's new place, or begun another one. */
const REMEMBERED_MS = 30 * 24 * 60 * 60_000;

/**
 * Where private notes lay that another device has moved or deleted. Programs here know nothing of that: what they go on
 * writing makes a new file there, which doesn't say that it is private.
 */
export class PrivatePlaces {
  private readonly leftAt = new Map<string, number>();

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly now: () => number,
  ) {}

  async load(): Promise<void> {
    for await (const [key, time] of this.state.entries(this.scope, STATE_KEYS.privatePlace)) {
      if (typeof time === "number") this.leftAt.set(key.slice(STATE_KEYS.privatePlace.length), time);
    }
  }

  has(path: string): boolean {
    return this.now() - (this.leftAt.get(path) ?? Number.NEGATIVE_INFINITY) < REMEMBERED_MS;
  }

  /** Before a file with these bytes goes from there. */
  async leave(path: string, bytes: Uint8Array): Promise<void> {
    if (isHiddenNote(path, bytes)) await this.write(path, this.now());
  }

  /** It is known what lies there now. */
  async settle(path: string): Promise<void> {
    if (this.leftAt.has(path)) await this.write(path, undefined);
  }

  private async write(path: string, time: number | undefined): Promise<void> {
    await this.state.write(this.scope, new Map([[STATE_KEYS.privatePlace + path, time]]));
    if (time === undefined) this.leftAt.delete(path);
    else this.leftAt.set(path, time);
  }
}
