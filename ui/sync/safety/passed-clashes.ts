/*
 * Keeps the values of clashes that were passed on, so that they can still be read once their
 * file's entry is gone. Passing one on copies its bytes into revisions of its own and then writes
 * a record that refers to the copies. Loading brings the records back into memory at a start and
 * drops the old ones. Whoever settles a clash takes it up, which hides it from others until the
 * work ends, and it is forgotten if the work succeeded.
 */
import { exactly, holding, isSha256, isText, listOf, orNull } from "../../../shared/account/checks";
import { STATE_KEYS } from "../../records/sync/constants";
import type { PassedClashes, PassedClashStore } from "../../records/sync/passed-clashes";
import type { SyncStateStore } from "../../records/sync/state-store";
import { keptBytes } from "./kept-bytes";
import { StoredRevisions } from "./revision-store";

/** A deleted note comes back from the trash by then, if at all. */
const KEPT_MS = 31 * 24 * 60 * 60_000;

type StoredClashes = PassedClashes & { readonly passedAt: number };

/**
 * A record that fails this check is dropped on loading, just like one that is too old.
 */
const isStoredClashes = holding<StoredClashes>({
  id: isText,
  file: isText,
  noteId: orNull(isText),
  values: listOf(exactly<PassedClashes["values"][number]>({ member: listOf(isText), localBytesRef: isSha256 })),
  passedAt: Number.isFinite,
});

/** Keeps them in the state of this device, sealed as all that it keeps of files. */
export class StoredPassedClashes implements PassedClashStore {
  private readonly passed = new Map<string, PassedClashes>();
  /**
   * Held in memory only, so a clash whose work was cut off by the end of the app is offered again
   * after the next load.
   */
  private readonly takenUp = new Set<string>();
  private readonly revisions: StoredRevisions;
  private readonly listeners = new Set<() => void>();

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly now: () => number,
    key?: Uint8Array,
  ) {
    this.revisions = new StoredRevisions(state, scope, key);
  }

  async load(): Promise<void> {
    // Gathered first and forgotten after the loop, so that no record is deleted while the entries
    // are still being read.
    const old: string[] = [];
    for await (const [key, value] of this.state.entries(this.scope, STATE_KEYS.passedClashes)) {
      const id = key.slice(STATE_KEYS.passedClashes.length);
      if (isStoredClashes(value) && this.now() - value.passedAt < KEPT_MS) this.passed.set(id, value);
      else old.push(id);
    }
    for (const id of old) await this.forget(id);
  }

  all(): Iterable<PassedClashes> {
    return [...this.passed.values()].filter(({ id }) => !this.takenUp.has(id));
  }

  async pass(
    { id, file, noteId, values: given }: PassedClashes,
    read: (ref: string) => Promise<Uint8Array | null>,
  ): Promise<void> {
    const values: PassedClashes["values"][number][] = [];
    for (const { member, localBytesRef } of given) {
      const bytes = await read(localBytesRef);
      // A value whose bytes can't be read is left out, and the others are still kept. The new
      // reference points to the copy made here, not to the one that was given.
      if (bytes) values.push({ member, localBytesRef: await this.revisions.putBaseBytes(baseOf(id), id, bytes) });
    }
    if (values.length === 0) return;
    const stored: StoredClashes = { id, file, noteId, values, passedAt: this.now() };
    // The bytes are stored by now, so a record never names copies that are still to be written. If
    // this write fails, the clash isn't listed and no listener is told.
    await this.state.write(this.scope, new Map([[STATE_KEYS.passedClashes + id, stored]]));
    this.passed.set(id, stored);
    this.tell();
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }

  read(ref: string): Promise<Uint8Array | null> {
    return keptBytes({ revisions: this.revisions }, ref);
  }

  async takeUp(id: string, work: () => Promise<boolean>): Promise<void> {
    // A second caller returns without running its work.
    if (this.takenUp.has(id) || !this.passed.has(id)) return;
    this.takenUp.add(id);
    try {
      // When the work returns false or throws, the clash stays and can be taken up again.
      if (await work()) await this.forget(id);
    } finally {
      this.takenUp.delete(id);
      // Another engine may have the file by now.
      if (this.passed.has(id)) this.tell();
    }
  }

  private async forget(id: string): Promise<void> {
    // The record goes before its bytes: a stop in between leaves bytes that nothing names, not a
    // record without bytes.
    await this.state.write(this.scope, new Map([[STATE_KEYS.passedClashes + id, undefined]]));
    this.passed.delete(id);
    await this.revisions.retainBaseBytes(baseOf(id), []);
  }

  onPassed(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}

/** Among the kept versions, which are named by files. */
function baseOf(id: string): string {
  return `passed ${id}`;
}
