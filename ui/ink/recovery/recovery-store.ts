/*
 * Keeps checkpoints in one IndexedDB object store that all vaults of the device share, with the
 * scope first in every key. Keys of three elements hold the byte parts, keys of two hold the
 * records that name them. Writing encodes first, then stores in one transaction the parts that are
 * new, removes those no longer named and puts the record. Reading collects the record with its
 * parts and hands them to the decoder. Ink that a new checkpoint doesn't follow, or that comes
 * from another vault, gets a longer place made of sheet id and checkpoint id.
 */
import { DeviceDatabase } from "../../platform/device-database";
import type {
  InkCheckpointInput,
  InkCheckpointParts,
  InkRecoveryEntry,
  InkRecoveryReadResult,
  InkRecoveryStore,
} from "../contracts/recovery";
import { decodeInkCheckpoint, InkCheckpointEncoder, type InkCheckpointPorts } from "./checkpoint-codec";
import { InkRecoveryError } from "./errors";

const DATABASE = "quimbel-ink-recovery-v1";
const STORE = "checkpoints";

/** A stored checkpoint. Its large parts have values of their own, so that a new stroke writes little. */
interface StoredCheckpoint {
  /**
   * The sheet's own id, even where the record lies at a longer place.
   */
  readonly sheetId: string;
  readonly checkpointId: string;
  /**
   * Repeats what the header says, so that `remove` can compare it without decoding anything.
   */
  readonly generation: number;
  readonly savedAt: number;
  readonly header: Uint8Array;
  /** Keys of parts. */
  readonly base: string;
  /**
   * In the order in which they are applied; the decoder depends on it.
   */
  readonly changes: readonly string[];
  /** Another vault has it as well. */
  readonly isTakenOver?: true;
}

export interface RecoveryStoreOptions extends InkCheckpointPorts {
  /** The `storageKey` of a recovery scope. */
  readonly key: string;
  /** Throws once the store may not be used any more. */
  assertActive(): void;
  readonly now?: () => number;
  readonly factory?: IDBFactory;
}

/** Keeps unsaved handwriting of one vault on this device, apart from the vault's folder. */
export function createRecoveryStore(options: RecoveryStoreOptions): InkRecoveryStore {
  return new RecoveryStore(options);
}

class RecoveryStore implements InkRecoveryStore {
  private readonly database: DeviceDatabase;
  /**
   * Remembers one base at a time. Checkpoints that alternate between sheets are encoded in full
   * each time.
   */
  private readonly encoder = new InkCheckpointEncoder();
  /** The keys of parts that were stored. The encoder gives the same object for the same part. */
  private readonly partKeys = new WeakMap<Uint8Array, string>();

  constructor(private readonly options: RecoveryStoreOptions) {
    this.database = new DeviceDatabase(DATABASE, STORE, options.factory);
  }

  async put(checkpoint: InkCheckpointInput, replaces: string | null): Promise<void> {
    const { key: scope, now = Date.now } = this.options;
    this.options.assertActive();
    // Stands before the transaction, so that a checkpoint which can't be encoded leaves the stored
    // one untouched.
    const parts = this.encoder.encode(checkpoint);
    const { sheetId, checkpointId, generation } = checkpoint;
    // The base goes first, which is why index 0 means the base further down.
    const [base = "", ...changes] = [parts.base, ...parts.changes].map((part) => this.keyOf(part));
    const stored: StoredCheckpoint = {
      sheetId,
      checkpointId,
      generation,
      savedAt: now(),
      header: parts.header,
      base,
      changes,
    };
    await this.database.run<void>("readwrite", (store) => {
      const place = [scope, sheetId];
      const request = store.get(place);
      request.onsuccess = () => {
        const present: StoredCheckpoint | undefined = request.result;
        // After "one" was stored, a checkpoint that replaces "one" follows it. One that replaces
        // null or "zero" doesn't.
        const isFollowed = present !== undefined && present.checkpointId === replaces;
        // Nobody has seen that ink: it waits beside the new one until somebody decides.
        if (present && !isFollowed) store.put(present, [scope, `${sheetId}\0${present.checkpointId}`]);
        // Stays empty when the new checkpoint doesn't follow, so that all its parts are written
        // and none of the former are deleted.
        const old = new Set(isFollowed ? [present.base, ...present.changes] : []);
        [parts.base, ...parts.changes].forEach((part, index) => {
          const key = index === 0 ? base : changes[index - 1]!;
          // `delete` returns true for a part that is stored already, which needs no second write.
          // With b, c1 and c2 stored and c3 new, only c3 is put.
          if (!old.delete(key)) store.put(part, [scope, "", key]);
        });
        // What remains belongs to changes that the new checkpoint no longer has, such as undone
        // ones.
        for (const key of old) store.delete([scope, "", key]);
        store.put(stored, place);
      };
    });
  }

  acknowledge(sheetId: string, checkpointId: string, generation: number): Promise<boolean> {
    // Both must match. Ink that was written while a save was under way has another id or
    // generation, and stays.
    return this.remove(sheetId, (stored) => stored.checkpointId === checkpointId && stored.generation === generation);
  }

  async read(sheetId: string): Promise<InkRecoveryReadResult> {
    const found = await this.load(sheetId);
    if (!found) return { status: "missing" };
    if (!found.parts) return { status: "corrupt" };
    try {
      // Takes the id from the record, because for ink put aside the argument is the longer place
      // and wouldn't match the header.
      return { status: "ready", record: decodeInkCheckpoint(found.parts, found.stored.sheetId, this.options) };
    } catch (error) {
      return { status: error instanceof InkRecoveryError ? error.code : "corrupt" };
    }
  }

  async list(): Promise<readonly InkRecoveryEntry[]> {
    const { key: scope } = this.options;
    this.options.assertActive();
    const entries = await this.database.run<InkRecoveryEntry[]>("readonly", (store, resolve) => {
      const found: InkRecoveryEntry[] = [];
      // The keys of parts stand before these.
      const request = store.openCursor(IDBKeyRange.bound([scope, "\0"], [scope, "\uffff"]));
      request.onsuccess = () => {
        const cursor = request.result;
        if (!cursor) return resolve(found);
        // Taken from the key, not the record, so that a caller can pass it to `read` and
        // `acknowledge` for ink put aside as well.
        const [, sheetId] = cursor.key as [string, string];
        const { checkpointId, savedAt } = cursor.value as StoredCheckpoint;
        found.push({ sheetId, checkpointId, savedAt });
        cursor.continue();
      };
    });
    // Decodes every checkpoint in full, so a list costs as much as reading all of them.
    const readable = await Promise.all(entries.map(async ({ sheetId }) => (await this.read(sheetId)).status));
    // A null id tells that the entry is there but can't be read.
    return entries.map((entry, index) => (readable[index] === "ready" ? entry : { ...entry, checkpointId: null }));
  }

  async takeOver(sheetIds: ReadonlySet<string>, isThere: (vaultKey: string) => Promise<boolean>): Promise<void> {
    const { key: scope } = this.options;
    this.options.assertActive();
    const keys = await this.database.run<IDBValidKey[]>("readonly", (store, resolve) => {
      const request = store.getAllKeys();
      request.onsuccess = () => resolve(request.result);
    });
    // Cuts "sheet\0one" down to "sheet", so that ink put aside in the other vault is found too.
    const ofSheets = (keys as [string, string][]).filter(
      ([other, sheetId]) => other !== scope && sheetIds.has(sheetId.split("\0")[0]!),
    );
    const left = new Set<string>();
    // Asks once for each vault, however many places it has. This happens between two transactions,
    // as IndexedDB would end one that waits for something else.
    for (const other of new Set(ofSheets.map(([key]) => key))) {
      if (!(await isThere(vaultKeyOf(other)))) left.add(other);
    }
    const places = ofSheets.filter(([other]) => left.has(other));
    if (places.length === 0) return;
    await this.database.run<void>("readwrite", (store) => {
      for (const place of places) {
        const request = store.get(place);
        request.onsuccess = () => {
          const stored: StoredCheckpoint | undefined = request.result;
          // Looked up again, because the record may have gone or been marked since the keys were
          // read.
          if (!stored || stored.isTakenOver) return;
          for (const key of [stored.base, ...stored.changes]) {
            // The part keeps its key, which is a random UUID, so the copied record can name it
            // unchanged. A part that is gone is skipped, and the copy then reads as "corrupt".
            const part = store.get([place[0], "", key]);
            part.onsuccess = () => part.result && store.put(part.result, [scope, "", key]);
          }
          // Beside what the page's editor keeps: this vault may be a copy, in which nobody wrote that.
          store.put(stored, [scope, `${stored.sheetId}\0${stored.checkpointId}`]);
          // For the same reason it stays where it is, but is offered once only.
          store.put({ ...stored, isTakenOver: true }, place);
        };
      }
    });
  }

  async exportEvidence(sheetId: string): Promise<InkCheckpointParts | null> {
    const found = await this.load(sheetId);
    if (!found) return null;
    // Nothing is decoded, so damaged ink comes out as well. If even one part is gone, only the
    // header is given.
    return found.parts ?? { header: found.stored.header, base: new Uint8Array(), changes: [] };
  }

  async discardCorrupt(sheetId: string): Promise<boolean> {
    const { status } = await this.read(sheetId);
    // Readable ink is never removed here, and a missing checkpoint gives false.
    return status === "corrupt" || status === "capacity" ? this.remove(sheetId, () => true) : false;
  }

  close(): Promise<void> {
    return this.database.close();
  }

  /**
   * One key for each array object while this store lives. After a restart the map is empty, so the
   * first `put` writes all parts under new keys and, if it follows the stored checkpoint, deletes
   * the old ones.
   */
  private keyOf(part: Uint8Array): string {
    const known = this.partKeys.get(part);
    if (known !== undefined) return known;
    const key = crypto.randomUUID();
    this.partKeys.set(part, key);
    return key;
  }

  private remove(sheetId: string, isMeant: (stored: StoredCheckpoint) => boolean): Promise<boolean> {
    const { key: scope } = this.options;
    this.options.assertActive();
    return this.database.run<boolean>("readwrite", (store, resolve) => {
      const request = store.get([scope, sheetId]);
      request.onsuccess = () => {
        const stored: StoredCheckpoint | undefined = request.result;
        if (!stored || !isMeant(stored)) return resolve(false);
        // The parts go in the same transaction as the record, since nothing would lead to them
        // afterwards.
        for (const key of [stored.base, ...stored.changes]) store.delete([scope, "", key]);
        store.delete([scope, sheetId]);
        resolve(true);
      };
    });
  }

  /** Without `parts` some of them are gone. */
  private load(
    sheetId: string,
  ): Promise<{ readonly stored: StoredCheckpoint; readonly parts: InkCheckpointParts | null } | null> {
    const { key: scope } = this.options;
    this.options.assertActive();
    return this.database.run("readonly", (store, resolve) => {
      const request = store.get([scope, sheetId]);
      request.onsuccess = () => {
        const stored: StoredCheckpoint | undefined = request.result;
        if (!stored) return resolve(null);
        const keys = [stored.base, ...stored.changes];
        const parts: (Uint8Array | undefined)[] = [];
        keys.forEach((key, index) => {
          const part = store.get([scope, "", key]);
          part.onsuccess = () => {
            parts[index] = part.result;
            // Requests of one transaction finish in the order they were made, so the last one
            // finds all earlier results in place. There is at least the base, so a last one
            // exists.
            if (index < keys.length - 1) return;
            const [base, ...changes] = parts;
            const isWhole = parts.every((found) => found !== undefined);
            resolve({
              stored,
              parts: isWhole ? { header: stored.header, base: base!, changes: changes as Uint8Array[] } : null,
            });
          };
        });
      };
    });
  }
}

/** The vault in the `storageKey` of a recovery scope. */
function vaultKeyOf(storageKey: string): string {
  try {
    // A key such as `["a","b"]` gives "b". Text that isn't JSON ends in the catch, so that one odd
    // key doesn't stop the whole `takeOver`.
    return String(JSON.parse(storageKey)[1]);
  } catch {
    return "";
  }
}
