/*
 * Keeps versions of files under refs that are hashes of scope, file, revision and content. Each
 * ref has one record that describes it and, unless there was no file, one with its bytes; a list
 * for each file names its refs. Putting and releasing read that list before they write it, so
 * changes to a file take turns in its queue, while reads don't wait there. Writes of different
 * files are gathered into shared ones. With a key, new bytes are sealed before they are stored,
 * and older readable ones can be converted.
 */
import { holding, isSha256, isText, isWhole, listOf, oneOf, optional, orNull } from "../../../shared/account/checks";
import { hashOfFile, sha256Hex } from "../../../shared/json/digest";
import { SHORT_SLICE_MS, Slices } from "../../../shared/slices";
import { WriteQueues } from "../../../shared/write-queues";
import { STATE_KEYS } from "../../records/sync/constants";
import type { MergeAncestor } from "../../records/sync/remote-change";
import type { RevisionStore } from "../../records/sync/revision-store";
import type { SyncStateStore } from "../../records/sync/state-store";
import { openBase, sealBase } from "./sealed-base";

interface BaseInfo {
  readonly file: string;
  readonly revId: string;
  /** Null: there was no file. */
  readonly byteLength: number | null;
  /** Earlier versions of the application kept the bytes readable. */
  readonly isSealed?: true;
}

interface OldBase {
  readonly file: string;
  readonly ref: string;
  readonly byteLength: number;
}

/**
 * A record that fails this check is treated as if nothing were kept under its ref.
 */
const isBaseInfo = holding<BaseInfo>({
  file: isText,
  revId: isText,
  byteLength: orNull(isWhole),
  isSealed: optional(oneOf(true)),
});
const areRefs = listOf(isSha256);

/** Old versions that are sealed together: the disk takes about as long for one. */
const MAX_TOGETHER = 100;
/**
 * Checked before each addition, so a batch may exceed it: two files of 3 MiB still go together, as
 * the sum is 3 MiB when the second is considered.
 */
const MAX_BYTES_TOGETHER = 4 * 1024 * 1024;

/** Keeps versions in the state of this device. Bytes lie apart from what is said of them, which is read without them. */
export class StoredRevisions implements RevisionStore {
  private readonly queues = new WriteQueues();
  private writing: Promise<void> = Promise.resolve();
  /** What goes to the disk after that, in one go: there, many files take about as long as one. */
  private waiting: { readonly changes: Map<string, unknown>; readonly written: Promise<void> } | null = null;

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    /** Without it, whatever is kept stays readable on the disk. */
    private readonly key?: Uint8Array,
  ) {}

  /**
   * Hashing and sealing happen before the queue is entered, so they don't hold up other changes to
   * the file. The same file, revision and content give the same ref, which is then listed once. An
   * empty file is kept with length 0, unlike a null one, which gets no bytes record.
   */
  async putBaseBytes(file: string, revId: string, bytes: Uint8Array | null, contentHash?: string): Promise<string> {
    const ref = this.refOf(file, revId, bytes && (contentHash ?? (await hashOfFile(bytes))));
    const sealed = bytes && this.key && (await sealBase(this.key, ref, bytes));
    await this.queues.run(file, async () => {
      const refs = await this.refsOf(file);
      const info: BaseInfo = { file, revId, byteLength: bytes?.length ?? null, ...(sealed && { isSealed: true }) };
      const changes = new Map<string, unknown>([[STATE_KEYS.baseInfo + ref, info]]);
      if (bytes) changes.set(STATE_KEYS.baseBytes + ref, sealed ?? bytes);
      if (!refs.includes(ref)) changes.set(STATE_KEYS.baseRefs + file, [...refs, ref]);
      await this.write(changes);
    });
    return ref;
  }

  /**
   * Sealed bytes are an array of parts, readable ones a single byte array. Sealed parts without a
   * key, missing bytes and a wrong length all end as unavailable, also when the version is
   * released between the two reads.
   */
  async getBaseBytes(ref: string): Promise<MergeAncestor> {
    const byteLength = await this.describeBaseBytes(ref);
    if (byteLength === undefined) return { kind: "unavailable" };
    if (byteLength === null) return { kind: "known", bytes: null };
    const kept = await this.state.get(this.scope, STATE_KEYS.baseBytes + ref);
    const bytes = Array.isArray(kept) && this.key ? await openBase(this.key, ref, kept, byteLength) : kept;
    const isWholeFile = bytes instanceof Uint8Array && bytes.length === byteLength;
    return isWholeFile ? { kind: "known", bytes } : { kind: "unavailable" };
  }

  /**
   * Undefined means that nothing is known of the ref, null that there was no file, and 0 that the
   * file was empty.
   */
  async describeBaseBytes(ref: string): Promise<number | null | undefined> {
    const info = await this.state.get(this.scope, STATE_KEYS.baseInfo + ref);
    return isBaseInfo(info) ? info.byteLength : undefined;
  }

  /**
   * Computes the ref again from the bytes that were read, so a version passes only if it belongs
   * to this very file and revision.
   */
  async getMergeBaseBytes(file: string, revId: string, ref: string): Promise<MergeAncestor> {
    const base = await this.getBaseBytes(ref);
    if (base.kind !== "known") return base;
    const contentHash = base.bytes && (await hashOfFile(base.bytes));
    return this.refOf(file, revId, contentHash) === ref ? base : { kind: "unavailable" };
  }

  /**
   * Whatever the list holds and the caller doesn't name is deleted, so every ref still needed has
   * to be passed. With a, b and c listed and b and x passed, b stays, a and c go, and x is
   * ignored.
   */
  retainBaseBytes(file: string, keepRefs: readonly string[]): Promise<void> {
    return this.queues.run(file, async () => {
      const refs = await this.refsOf(file);
      // A lost one counts as unavailable to whoever asks for it.
      const kept = new Set(keepRefs.filter((ref) => refs.includes(ref)));
      if (kept.size === refs.length) return;
      // Undefined removes the list itself once no version is left.
      const list = kept.size > 0 ? [...kept] : undefined;
      const changes = new Map<string, unknown>([[STATE_KEYS.baseRefs + file, list]]);
      for (const ref of refs) {
        if (kept.has(ref)) continue;
        changes.set(STATE_KEYS.baseBytes + ref, undefined);
        changes.set(STATE_KEYS.baseInfo + ref, undefined);
      }
      await this.write(changes);
    });
  }

  /**
   * The mark is written only after every batch has succeeded. If one fails, the next call scans
   * again and passes over what is sealed already.
   */
  async sealKept(): Promise<void> {
    const { state, scope, key } = this;
    if (!key || (await state.get(scope, STATE_KEYS.areBasesSealed)) === true) return;
    const old: OldBase[] = [];
    const slices = new Slices(SHORT_SLICE_MS);
    for await (const [name, info] of state.entries(scope, STATE_KEYS.baseInfo)) {
      if (slices.due()) await slices.rest();
      if (!isBaseInfo(info) || info.isSealed || info.byteLength === null) continue;
      old.push({ file: info.file, ref: name.slice(STATE_KEYS.baseInfo.length), byteLength: info.byteLength });
    }
    while (old.length > 0) {
      const together: OldBase[] = [];
      for (let size = 0; old.length > 0 && together.length < MAX_TOGETHER && size < MAX_BYTES_TOGETHER; ) {
        const next = old.pop()!;
        together.push(next);
        size += next.byteLength;
      }
      // Run together so that their writes can meet in one batch.
      await Promise.all(together.map((base) => this.sealOld(key, base)));
    }
    await state.write(scope, new Map([[STATE_KEYS.areBasesSealed, true]]));
  }

  /**
   * Reads both records again inside the queue, because the file's versions may have been released
   * or replaced since the scan. Both change in one write, so the description never disagrees with
   * the form of the bytes.
   */
  private sealOld(key: Uint8Array, { file, ref }: OldBase): Promise<void> {
    return this.queues.run(file, async () => {
      const [infoKey, bytesKey] = [STATE_KEYS.baseInfo + ref, STATE_KEYS.baseBytes + ref];
      const [info, bytes] = await Promise.all([infoKey, bytesKey].map((name) => this.state.get(this.scope, name)));
      // Nobody may need it any more by now.
      if (!isBaseInfo(info) || !(bytes instanceof Uint8Array)) return;
      const sealed = await sealBase(key, ref, bytes);
      await this.write(
        new Map<string, unknown>([
          [infoKey, { ...info, isSealed: true }],
          [bytesKey, sealed],
        ]),
      );
    });
  }

  /** Whatever waits is about different files: each has its queue. */
  private write(changes: ReadonlyMap<string, unknown>): Promise<void> {
    // The batch stays open while the previous write runs, and closes just before its own begins.
    // Later changes then start a new batch.
    if (!this.waiting) {
      const all = new Map<string, unknown>();
      const written = this.writing.then(() => {
        this.waiting = null;
        return this.state.write(this.scope, all);
      });
      // A failed write must not block those after it. Its own callers still get the error through
      // the promise they were given.
      this.writing = written.catch(() => {});
      this.waiting = { changes: all, written };
    }
    for (const [key, value] of changes) this.waiting.changes.set(key, value);
    return this.waiting.written;
  }

  private async refsOf(file: string): Promise<readonly string[]> {
    const refs = await this.state.get(this.scope, STATE_KEYS.baseRefs + file);
    return areRefs(refs) ? refs : [];
  }

  /**
   * JSON keeps the borders between the parts, so that "a", "bc" and "ab", "c" differ. Stored refs
   * are compared with this result, so order and form must stay.
   */
  private refOf(file: string, revId: string, contentHash: string | null): string {
    return sha256Hex(JSON.stringify([this.scope, file, revId, contentHash]));
  }
}
