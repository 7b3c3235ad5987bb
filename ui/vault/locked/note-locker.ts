import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import type { LockerKey } from "../../records/locked-notes/locked-note";
import { LockedNoteError } from "../../records/locked-notes/locked-note-error";
import {
  createLockerRecord,
  isKeyOf,
  LOCKER_FOLDER,
  LockerError,
  type LockerRecord,
  lockerRecordPath,
  newLockerKey,
  openLockerRecords,
  parseLockerRecord,
  type RecordSealing,
} from "./locker-record";

export interface LockerStatus {
  /** "unlocked" tells of the first key; notes of another one may be closed all the same, or open without it. */
  readonly state: "unconfigured" | "locked" | "unlocked";
  readonly keyId: string | null;
  /** Some notes can be read, if not those of the first key. */
  readonly isOpen: boolean;
}

export type LockerFs = Pick<IVaultFs, "read" | "stat" | "list" | "write"> & Partial<Pick<IVaultFs, "writeNew">>;

export class LockerExistsError extends Error {
  override readonly name = "LockerExistsError";
  constructor() {
    super("This vault has a password for locked notes already.");
  }
}

export class LockerPasswordError extends Error {
  override readonly name = "LockerPasswordError";
  constructor() {
    super("This password doesn't open the locked notes.");
  }
}

export class LockerNotUnlockedError extends Error {
  override readonly name = "LockerNotUnlockedError";
  constructor() {
    super("Enter your locked-notes password first.");
  }
}

/**
 * Holds the keys of locked notes while they are open. In the vault each key lies sealed under the person's password,
 * and nowhere else: without it neither key nor notes can be read again.
 */
export class NoteLocker {
  private records = new Map<string, LockerRecord>();
  private readonly keys = new Map<string, Uint8Array>();
  private readonly listeners = new Set<(status: LockerStatus) => void>();

  constructor(
    private readonly fs: LockerFs,
    private readonly sealing: RecordSealing,
  ) {}

  status(): LockerStatus {
    const keyId = [...this.records.keys()].sort()[0];
    const isOpen = this.keys.size > 0;
    if (keyId === undefined) return { state: "unconfigured", keyId: null, isOpen };
    return { state: this.keys.has(keyId) ? "unlocked" : "locked", keyId, isOpen };
  }

  onChange(listener: (status: LockerStatus) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Looks at the vault's files again. One that is damaged or misplaced counts for nothing. */
  async load(): Promise<LockerStatus> {
    const records = new Map<string, LockerRecord>();
    for (const path of await this.recordPaths()) {
      try {
        const record = parseLockerRecord(JSON.parse(new TextDecoder().decode(await this.fs.read(path))));
        if (lockerRecordPath(record.keyId) === path) records.set(record.keyId, record);
      } catch {
        // The others open their notes all the same.
      }
    }
    const before = this.status();
    for (const keyId of this.keys.keys()) if (!records.has(keyId)) this.drop(keyId);
    this.records = records;
    const status = this.status();
    if (status.state !== before.state || status.keyId !== before.keyId) this.tell();
    return status;
  }

  /** A copy of a key, which the caller wipes after use. Without an id it is one that is open, if not the first. */
  require(keyId = [...this.keys.keys()].sort()[0]): LockerKey {
    if (keyId === undefined || this.keys.size === 0) throw new LockerNotUnlockedError();
    const key = this.keys.get(keyId);
    if (!key) throw new LockedNoteError("wrong-locker");
    return { keyId, key: key.slice() };
  }

  exportKey(): Uint8Array {
    return this.require().key;
  }

  async setup(password: string): Promise<LockerStatus> {
    await this.load();
    if (this.records.size > 0) throw new LockerExistsError();
    const created = newLockerKey();
    const record = await createLockerRecord(created, password, this.sealing);
    const path = lockerRecordPath(record.keyId)!;
    await (this.fs.writeNew ? this.fs.writeNew(path, bytesOf(record)) : this.fs.write(path, bytesOf(record)));
    this.records.set(record.keyId, record);
    this.hold(record.keyId, created.key);
    this.tell();
    return this.status();
  }

  /** Opens everything that the password opens. */
  async unlock(password: string): Promise<LockerStatus> {
    await this.loadExisting();
    let isOpen = false;
    for await (const { keyId, key } of openLockerRecords(this.records.values(), password, this.sealing.derive)) {
      this.hold(keyId, key);
      isOpen = true;
    }
    if (!isOpen) throw new LockerPasswordError();
    this.tell();
    return this.status();
  }

  async unlockWithKey(key: Uint8Array): Promise<LockerStatus> {
    await this.loadExisting();
    const record = [...this.records.values()].find((known) => isKeyOf(known, key));
    if (!record) throw new LockerPasswordError();
    this.hold(record.keyId, key.slice());
    this.tell();
    return this.status();
  }

  /** Closes everything. False when nothing was open. */
  lock(): boolean {
    if (this.keys.size === 0) return false;
    for (const keyId of [...this.keys.keys()]) this.drop(keyId);
    this.tell();
    return true;
  }

  /** Seals the same keys under another password. The notes stay as they are. */
  async changePassword(oldPassword: string, newPassword: string): Promise<void> {
    await this.loadExisting();
    const opened: LockerKey[] = [];
    try {
      const keys = openLockerRecords(this.records.values(), oldPassword, this.sealing.derive);
      for await (const key of keys) opened.push(key);
      if (opened.length === 0) throw new LockerPasswordError();
      const changed = await Promise.all(opened.map((key) => createLockerRecord(key, newPassword, this.sealing)));
      for (const [index, record] of changed.entries()) {
        await this.fs.write(lockerRecordPath(record.keyId)!, bytesOf(record));
        this.records.set(record.keyId, record);
        this.hold(record.keyId, opened[index]!.key.slice());
      }
    } finally {
      for (const { key } of opened) key.fill(0);
    }
    this.tell();
  }

  /** Another device may have set the password, or another one, since the last look. */
  private async loadExisting(): Promise<void> {
    await this.load();
    if (this.records.size === 0) throw new LockerError("No locker has been set up.");
  }

  private async recordPaths(): Promise<string[]> {
    const paths: string[] = [];
    try {
      for await (const { kind, path } of this.fs.list(LOCKER_FOLDER)) {
        if (kind === "file" && path.endsWith(".json")) paths.push(path);
      }
    } catch (error) {
      if (!isMissingEntryError(error)) throw error;
    }
    return paths;
  }

  private hold(keyId: string, key: Uint8Array): void {
    this.drop(keyId);
    this.keys.set(keyId, key);
  }

  private drop(keyId: string): void {
    this.keys.get(keyId)?.fill(0);
    this.keys.delete(keyId);
  }

  private tell(): void {
    const status = this.status();
    for (const listener of [...this.listeners]) listener(status);
  }
}

function bytesOf(record: LockerRecord): Uint8Array {
  return new TextEncoder().encode(`${JSON.stringify(record, null, 2)}\n`);
}
