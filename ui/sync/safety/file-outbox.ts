import type { BlobErrorCode } from "../../../shared/account/codes";
import type {
  FileRevisionAck,
  FileRevisionConflict,
  FileRevisionRenameAck,
  PutError,
} from "../../../shared/account/vault-frames";
import {
  ANSWER_TIMEOUT_MS,
  FULL_ACCOUNT_RETRY_MS,
  MAX_IN_FLIGHT,
  MAX_IN_FLIGHT_BYTES,
  MAX_UPLOADS,
  RETRY_DELAY,
  ROOM_PROBE_MS,
  SEND_TIMEOUT_MS,
  SHORT_BYTES,
} from "../../records/sync/constants";
import type { ManifestStore } from "../../records/sync/manifest";
import {
  type FileOutboxEntry,
  isRefusedForGood,
  type OutboxBlockedReason,
  type OutgoingPut,
} from "../../records/sync/outbox";
import { metrics } from "../../vault/fs/metrics";
import { BlobRefusedError } from "./blobs";
import { EndpointDelivery, type SettleOutcome, WireCapacityError } from "./delivery";
import type { SealedBytes } from "./payload";

/** The server wants an entry later. */
export interface PutDelay {
  readonly type: "put-delayed";
  readonly clientSeq: number;
  readonly retryAfterMs: number;
}

/** The server has not taken an entry, since this person may not write there now. */
export interface PutForbidden {
  readonly type: "put-forbidden";
  readonly clientSeq: number;
}

/** What the server says of something that was sent. */
export type OutboxAnswer =
  FileRevisionAck | FileRevisionConflict | FileRevisionRenameAck | PutError | PutDelay | PutForbidden;

export interface FileOutboxState {
  readonly total: number;
  readonly inFlight: number;
  readonly retrying: number;
  readonly blocked: number;
}

/** Sealed content that lies on the server by itself. */
export type StoredBlob = Required<Pick<OutgoingPut, "blobRef" | "blobSize">>;

/** How the entries of an outbox are said to the server. */
export interface OutboxWire {
  /** Whether so many sealed bytes go beside the line. */
  travelsAsBlob(path: string, size: number): boolean;
  /** The message for an entry. Content is null for a deletion, a move, and whatever went beside the line. */
  encode(entry: FileOutboxEntry, content: Uint8Array | null): Promise<Uint8Array>;
  /** Brings an entry's content beside the line. */
  upload(entry: OutgoingPut, content: SealedBytes): Promise<StoredBlob>;
}

export interface FileOutboxOptions {
  readonly manifest: ManifestStore;
  readonly wire: OutboxWire;
  /** Resolves once the line has taken the message. */
  send(message: Uint8Array): Promise<void>;
  /** Whether the entry may leave now. One that may not stays, and is asked about again with each pass. */
  canPublish?(entry: FileOutboxEntry): boolean;
  now(): number;
  onStateChange?(): void;
  readonly setTimer?: (work: () => void, ms: number) => unknown;
  readonly clearTimer?: (timer: unknown) => void;
}

/** Brings what the manifest store holds ready to the server. Whoever seals an entry writes it there, and calls `drain`. */
export class FileOutbox {
  private readonly delivery: EndpointDelivery<FileOutboxEntry>;
  /** The versions that certainly never left, by file. Of all others the server may know. */
  private readonly unsent = new Map<string, number>();
  private readonly uploads = new Set<string>();
  /** What arrived beside the line, and isn't noted yet. */
  private readonly uploaded = new Map<number, StoredBlob>();
  /** How often in a row this device's storage couldn't note what became of a file's entry. */
  private readonly unnoted = new Map<string, number>();
  /** Such files for a while: their entries would leave again and again without a pause. */
  private readonly resting = new Set<string>();
  /** Files whose entries are being taken back. */
  private readonly withdrawn = new Set<string>();
  /** Versions that a full server had refused, and that were sent again. */
  private readonly retried = new Set<number>();
  /** When what waits for room was tried last, because the server had taken something. */
  private readonly lastRetryAt = { shortest: Number.NEGATIVE_INFINITY, all: Number.NEGATIVE_INFINITY };

  constructor(private readonly options: FileOutboxOptions) {
    const { manifest, now, setTimer, clearTimer } = options;
    this.delivery = new EndpointDelivery<FileOutboxEntry>({
      maxInFlight: MAX_IN_FLIGHT,
      maxInFlightBytes: MAX_IN_FLIGHT_BYTES,
      sendTimeoutMs: SEND_TIMEOUT_MS,
      ackTimeoutMs: ANSWER_TIMEOUT_MS,
      retryDelay,
      now,
      entries: () => this.shortFirst(),
      get: (file) => (this.withdrawn.has(file) ? undefined : manifest.outgoing(file)),
      id: ({ file }) => file,
      put: (entry) => this.store(entry),
      remove: (entry) => this.store(entry, null),
      // An account that was full is asked again after a while.
      blocked: ({ blockedReason }) => blockedReason !== undefined && blockedReason !== "storage-full",
      block: (entry, error) => this.blockedBy(entry, error),
      addresses: addressesOf,
      eligible: (entry) =>
        !this.uploads.has(entry.file) &&
        !this.resting.has(entry.file) &&
        (this.uploads.size < MAX_UPLOADS || !this.mayBeBlob(entry)) &&
        (options.canPublish?.(entry) ?? true),
      prepare: (entry) => this.prepare(entry),
      send: (bytes, { file }) => {
        this.unsent.delete(file);
        return options.send(bytes);
      },
      changed: () => options.onStateChange?.(),
      ...(setTimer && { setTimer }),
      ...(clearTimer && { clearTimer }),
    });
    manifest.onChange(({ outbox }) => {
      for (const [file, entry] of outbox ?? []) {
        // A version that was given up or replaced must not be waited for.
        if (!entry || entry.attempts === 0) this.delivery.release(file);
        if (!entry) this.unsent.delete(file);
        else if (entry.attempts === 0) this.unsent.set(file, entry.clientSeq);
      }
      if (outbox?.size) options.onStateChange?.();
    });
  }

  setConnected(connected: boolean): void {
    this.delivery.setConnected(connected);
  }

  drain(): Promise<void> {
    return this.delivery.drain();
  }

  /** Whether the server may have a file's entry. Until it answers, nothing else of the file moves. */
  mayHaveArrived(file: string): boolean {
    const entry = this.options.manifest.outgoing(file);
    return entry !== undefined && !entry.blockedReason && this.unsent.get(file) !== entry.clientSeq;
  }

  /** Takes back entries that never left. False, and nothing happens, when the server may know of one by now. */
  async withdraw(files: readonly string[]): Promise<boolean> {
    if (files.some((file) => this.mayHaveArrived(file))) return false;
    // None of them may leave until that is on the disk.
    for (const file of files) this.withdrawn.add(file);
    try {
      if (files.length > 0) await this.options.manifest.write({ outbox: new Map(files.map((file) => [file, null])) });
      return true;
    } finally {
      for (const file of files) this.withdrawn.delete(file);
    }
  }

  /** Whether anything is still to leave that the server hasn't refused. */
  get isSending(): boolean {
    for (const { blockedReason } of this.options.manifest.outbox()) if (!blockedReason) return true;
    return false;
  }

  state(): FileOutboxState {
    let [retrying, blocked] = [0, 0];
    for (const entry of this.options.manifest.outbox()) {
      if (entry.blockedReason) blocked += 1;
      else if (entry.attempts > 0 && !this.delivery.has(entry.file)) retrying += 1;
    }
    return { total: this.options.manifest.outboxSize, inFlight: this.delivery.inFlight, retrying, blocked };
  }

  /**
   * Takes in what the server answered. `decide` stores what follows from it, best in one write with the entry's end.
   * False for an answer to something that was replaced since, or that is being looked at.
   */
  async answered(answer: OutboxAnswer, decide: (entry: FileOutboxEntry) => Promise<SettleOutcome>): Promise<boolean> {
    const entry = this.entryOf(answer);
    if (!entry) return false;
    const isAsked = ({ clientSeq }: FileOutboxEntry) => clientSeq === answer.clientSeq;
    if (answer.type === "put-delayed") {
      return this.delivery.settle(entry.file, isAsked, async (current) => {
        await this.store({ ...current, nextAttemptAt: this.options.now() + answer.retryAfterMs });
        return "keep";
      });
    }
    // The file is sealed anew once they may write again, however soon that is.
    if (answer.type === "put-forbidden") return this.delivery.settle(entry.file, isAsked, async () => "remove");
    if (answer.type !== "error") {
      const isSettled = await this.delivery.settle(entry.file, isAsked, decide);
      const hasContent = entry.kind === "put" && !entry.deleted;
      if (answer.type === "file-revision-ack" && hasContent) await this.tryRefused(entry);
      return isSettled;
    }
    return this.delivery.settle(entry.file, isAsked, async (current) => {
      if (answer.code === "blobMissing") {
        await this.store(withoutBlob(current));
        return "retry";
      }
      if (isKeptByMembers(current)) return "remove";
      await this.store(this.withoutRoom(current));
      return "keep";
    });
  }

  /** Tries again what was blocked: somebody asks for it, or there may be room again. */
  async unblock(reason?: OutboxBlockedReason): Promise<void> {
    const blocked = [...this.options.manifest.outbox()].filter(
      ({ blockedReason }) => blockedReason !== undefined && (reason === undefined || blockedReason === reason),
    );
    const free = blocked.map((refused) => {
      const { blockedReason: _, ...entry } = refused;
      // The file is sealed anew. Of any other the server has nothing: as long as it hasn't left again, it can be taken back.
      return [entry.file, isRefusedForGood(refused) ? null : { ...entry, attempts: 0, nextAttemptAt: 0 }] as const;
    });
    if (free.length > 0) await this.options.manifest.write({ outbox: new Map(free) });
    await this.drain();
  }

  /**
   * The server has taken this entry, so that it may have room again for what it refused: first for the shortest, and if it
   * takes that, for all.
   */
  private async tryRefused({ clientSeq }: OutgoingPut): Promise<void> {
    const { manifest, now } = this.options;
    const refused = [...manifest.outbox()].filter(
      (entry): entry is OutgoingPut => entry.kind === "put" && entry.blockedReason === "storage-full",
    );
    const which = this.retried.delete(clientSeq) ? "all" : "shortest";
    const [pause, since] = [which === "all" ? ANSWER_TIMEOUT_MS : ROOM_PROBE_MS, now() - this.lastRetryAt[which]];
    // Less than nothing has passed if the clock was set back.
    if (refused.length === 0 || (since >= 0 && since < pause)) return;
    this.lastRetryAt[which] = now();
    const due = which === "all" ? refused : refused.toSorted((a, b) => a.size - b.size).slice(0, 1);
    await Promise.allSettled(due.map((entry) => this.store(entry, { ...entry, nextAttemptAt: 0 })));
    this.delivery.schedule();
  }

  private *shortFirst(): Generator<FileOutboxEntry> {
    const { manifest } = this.options;
    const others: string[] = [];
    for (const entry of manifest.outbox()) {
      if (entry.kind === "put" && entry.size > SHORT_BYTES) others.push(entry.file);
      else yield entry;
    }
    for (const file of others) {
      // It may have changed since, or be gone.
      const entry = manifest.outgoing(file);
      if (entry) yield entry;
    }
  }

  /** Whether its content may be too long for the line. */
  private mayBeBlob(entry: FileOutboxEntry): boolean {
    if (entry.kind === "move" || entry.blobRef) return false;
    return this.options.wire.travelsAsBlob(entry.path, entry.size);
  }

  private entryOf(answer: OutboxAnswer): FileOutboxEntry | undefined {
    for (const entry of this.options.manifest.outbox()) if (entry.clientSeq === answer.clientSeq) return entry;
    return undefined;
  }

  /** Does nothing to an entry that was given up or replaced meanwhile. */
  private async store(entry: FileOutboxEntry, next: FileOutboxEntry | null = entry): Promise<void> {
    const { manifest } = this.options;
    try {
      await manifest.write(() => {
        const isCurrent = manifest.outgoing(entry.file)?.clientSeq === entry.clientSeq;
        return isCurrent ? { outbox: new Map([[entry.file, next]]) } : {};
      });
      this.unnoted.delete(entry.file);
    } catch (error) {
      this.rest(entry.file);
      throw error;
    }
  }

  private rest(file: string): void {
    if (this.resting.has(file)) return;
    const failures = (this.unnoted.get(file) ?? 0) + 1;
    this.unnoted.set(file, failures);
    this.resting.add(file);
    const { setTimer = setTimeout } = this.options;
    setTimer(() => {
      this.resting.delete(file);
      this.delivery.schedule();
    }, retryDelay(failures));
  }

  private async prepare(refused: FileOutboxEntry) {
    const { blockedReason, ...entry } = refused;
    // From now on the server may have it after all.
    if (blockedReason) {
      this.retried.add(entry.clientSeq);
      await this.store(entry);
    }
    const { wire } = this.options;
    if (entry.kind === "move") return { bytes: await wire.encode(entry, null), entry };
    const hasContent = !entry.blobRef && (!entry.deleted || entry.trashed);
    const content = hasContent ? await this.options.manifest.sealedContent(entry.file) : null;
    if (hasContent && content === null) {
      // It is being replaced, or its content is gone: then the file is sealed anew.
      await this.store(entry, null);
      return null;
    }
    if (content instanceof Blob || (content && wire.travelsAsBlob(entry.path, content.length))) {
      void this.upload(entry, content);
      return null;
    }
    return { bytes: await wire.encode(entry, content), entry };
  }

  /** What the server will never take has to be told, and not tried for ever. */
  private blockedBy(entry: FileOutboxEntry, error: unknown): FileOutboxEntry | null {
    const code = error instanceof WireCapacityError || error instanceof BlobRefusedError ? error.code : "";
    if (code === ("blobLimitExceeded" satisfies BlobErrorCode)) return this.withoutRoom(entry);
    const isTooLarge = ["field-too-large", "blobTooLarge"].includes(code);
    if (!isTooLarge && !(error instanceof WireCapacityError)) return null;
    const blockedReason = isTooLarge ? "file-too-large" : "wire-limit";
    metrics.counter("sync.file_sync_outbox_blocked_size", { reason: blockedReason }).inc();
    return { ...entry, blockedReason };
  }

  /** An account that is full may have room another time. */
  private withoutRoom(entry: FileOutboxEntry): FileOutboxEntry {
    this.retried.delete(entry.clientSeq);
    return { ...entry, blockedReason: "storage-full", nextAttemptAt: this.options.now() + FULL_ACCOUNT_RETRY_MS };
  }

  /** Beside the line, so that a video holds up no note. */
  private async upload(entry: OutgoingPut, content: SealedBytes): Promise<void> {
    const { manifest, wire, now } = this.options;
    this.uploads.add(entry.file);
    const isCurrent = () => manifest.outgoing(entry.file)?.clientSeq === entry.clientSeq;
    try {
      const blob = this.uploaded.get(entry.clientSeq) ?? (await wire.upload(entry, content));
      this.uploaded.set(entry.clientSeq, blob);
      if (isCurrent()) await this.store({ ...entry, ...blob });
      this.uploaded.delete(entry.clientSeq);
    } catch (error) {
      const attempts = entry.attempts + 1;
      const blocked = this.blockedBy(entry, error);
      const next = blocked ?? { ...entry, attempts, nextAttemptAt: now() + retryDelay(attempts) };
      if (isCurrent()) await this.store(entry, blocked && isKeptByMembers(entry) ? null : next).catch(() => {});
    } finally {
      this.uploads.delete(entry.file);
      this.delivery.schedule();
    }
  }
}

/** Deleting makes room. It never waits for some: the deletion is sealed anew, without the content. */
function isKeptByMembers(entry: FileOutboxEntry): boolean {
  return entry.kind === "put" && entry.trashed === true;
}

/** The places on the server that an entry changes. */
export function addressesOf(entry: FileOutboxEntry): readonly string[] {
  return entry.kind === "put" ? [entry.path] : [entry.fromPath, entry.toPath];
}

function retryDelay(attempts: number): number {
  return Math.min(RETRY_DELAY.longestMs, RETRY_DELAY.firstMs * 2 ** (attempts - 1));
}

function withoutBlob(entry: FileOutboxEntry): FileOutboxEntry {
  if (entry.kind === "move") return entry;
  const { blobRef: _, blobSize: __, ...rest } = entry;
  return rest;
}
