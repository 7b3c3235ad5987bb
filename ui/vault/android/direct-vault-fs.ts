/*
 * Carries out a vault's file operations as calls to a native storage plugin, checking paths before
 * they go out and answers when they come back. File operations pass through `native`, which
 * refuses them while the storage is known to be away and turns native error codes into the vault's
 * own errors. Verified writes go to a temporary file first and are then committed through one
 * queue shared with verified copies. Storage health, both queues and the writer grant sit in one
 * object, which background scopes share with the adapter that made them. Activation and health
 * probes bypass `native`, so they still work while the storage is away.
 */
import { toBase64 } from "../../../shared/base64";
import {
  alreadyExistsError,
  fileNotFoundError,
  PathIdentityError,
  VaultStorageUnavailableError,
} from "../../../shared/fs/errors";
import { isPortableVaultPath } from "../../../shared/fs/paths";
import type {
  ExactStatObservation,
  IVaultFs,
  StorageAvailability,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultWriterGrant,
  VerifiedWriteResult,
} from "../../../shared/fs/types";
import { sha256Hex } from "../../../shared/json/digest";
import { WriteQueues } from "../../../shared/write-queues";
import { checkNotCancelled, checkReadRequest, checkReadSize, checkReplaced } from "../adapters/checks";
import { fromFileText } from "../adapters/file-text";
import { metrics } from "../fs/metrics";
import { StorageHealth } from "../fs/storage-health";
import {
  type DirectEntry,
  type DirectRootState,
  type DirectStat,
  type DirectStoragePlugin,
  type DirectWritten,
  scopeDirectStoragePlugin,
} from "./direct-plugin";
import { assertCanonicalPath, isCanonicalPath } from "./path-checks";
import { hasCode, isUnimplemented } from "./saf-plugin";
import { checkedSha256, verifiedTempWrite } from "./verified-temp-write";

/**
 * Shared by the stats of all folders, hence frozen: a caller can't change it for the others.
 */
const FOLDER: VaultFsStat = Object.freeze({ kind: "dir", size: 0, modifiedAt: 0 });
/**
 * The most paths that one batch call carries; `statManyExact` answers null above it.
 */
const PATHS_AT_ONCE = 32;
const STATES: readonly DirectRootState[] = ["temporarily-unavailable", "permission-lost", "recovery-required"];
/**
 * From 1 to 128 ASCII letters, digits or hyphens.
 */
const GRANT_ID = /^[A-Za-z0-9-]{1,128}$/;
/**
 * The one key under which commits and copies queue, so they wait for each other whatever their
 * paths are.
 */
const PUBLISHING = "publish";

/** What an adapter and its background scopes have in common. */
interface Shared {
  /**
   * Shared so that a loss noticed by one scope stops the calls of the others as well.
   */
  readonly health: StorageHealth;
  /** Only one file is put in its place at a time. */
  readonly publishes: WriteQueues;
  /** Changes of one file come one after the other. */
  readonly turns: WriteQueues;
  /**
   * Unset until a grant has been acquired; from then on it is the grant that the plugin scope
   * supplies.
   */
  writerGrantId?: string;
  /**
   * Set once the native side has turned out to lack `listDirs`, so that no scope asks for it
   * again.
   */
  hasNoListDirs: boolean;
}

/** A vault in a folder of Android's shared storage, which the native side reaches directly and confines every path to. */
export class AndroidDirectVaultFs implements IVaultFs {
  readonly enforcesVaultJail = true;
  readonly writesAreAtomicAndVerified = true;
  private readonly shared: Shared;
  private readonly plugin: DirectStoragePlugin;

  /**
   * With `shared` given, the plugin is taken as it is, because it was already scoped by the
   * adapter that passes it on.
   */
  constructor(
    plugin: DirectStoragePlugin,
    private readonly rootId: string,
    private readonly onUnreachable: (paths: readonly string[]) => void = () => {},
    shared?: Shared,
  ) {
    this.plugin = shared
      ? plugin
      : scopeDirectStoragePlugin(plugin, () => {
          // Reads `this.shared` when called and not when scoped, since the field is assigned only
          // below. It also picks up a grant that is acquired later.
          const { writerGrantId } = this.shared;
          return writerGrantId === undefined ? {} : { writerGrantId };
        });
    this.shared = shared ?? {
      health: new StorageHealth(() => this.askHealth()),
      publishes: new WriteQueues(),
      turns: new WriteQueues(),
      hasNoListDirs: false,
    };
  }

  /**
   * Yields entries as folders are read, one native call for each folder. Symbolic links are
   * yielded when asked for but never entered, so a link can't lead the walk in a circle.
   */
  async *list(folder: string, options: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    const { recursive = false, includeSymbolicLinks = false } = options;
    assertPath(folder, { allowRoot: true });
    const pending = [folder];
    // The array grows while it is walked, which gives a breadth-first order: with folders `a` and
    // `b` in the root, both are listed before anything inside `a/x`.
    for (const path of pending) {
      const list = () => this.plugin.listDir({ rootId: this.rootId, path, includeSymbolicLinks });
      for (const entry of this.mapEntries((await this.native("list_dir", list)).entries)) {
        yield entry;
        if (recursive && entry.kind === "dir" && !entry.symbolicLink) pending.push(entry.path);
      }
    }
  }

  walk(root = ""): AsyncGenerator<VaultFsEntry> {
    return this.list(root, { recursive: true });
  }

  /** The entries of several folders, in few calls. */
  async listMany(folders: readonly string[]): Promise<VaultFsEntry[][]> {
    // Checks every path before the first call, so a bad one fails the request before anything is
    // listed.
    for (const path of folders) assertPath(path, { allowRoot: true });
    const lists: VaultFsEntry[][] = [];
    for (const paths of batches(folders)) {
      // Batches run one after the other, and the results keep the order of `folders`. Without
      // batch support, the up to 32 folders of a batch are listed side by side.
      lists.push(...((await this.listBatch(paths)) ?? (await Promise.all(paths.map((path) => this.listOne(path))))));
    }
    return lists;
  }

  /** Null where the native side lists one folder at a time. */
  private async listBatch(paths: readonly string[]): Promise<VaultFsEntry[][] | null> {
    if (this.shared.hasNoListDirs) return null;
    try {
      const { results } = await this.native("list_dirs", () => this.plugin.listDirs({ rootId: this.rootId, paths }));
      // Results are matched to folders by position, so an answer in another order or of another
      // length would give a folder the entries of a different one.
      if (results.length !== paths.length || results.some(({ path }, index) => path !== paths[index])) {
        throw new Error("Invalid direct directory batch response");
      }
      return results.map(({ entries }) => this.mapEntries(entries));
    } catch (error) {
      // Other failures, a missing folder among them, reach the caller and leave batch listing
      // switched on.
      if (!isUnimplemented(error)) throw error;
      this.shared.hasNoListDirs = true;
      return null;
    }
  }

  private async listOne(path: string): Promise<VaultFsEntry[]> {
    const entries: VaultFsEntry[] = [];
    for await (const entry of this.list(path)) entries.push(entry);
    return entries;
  }

  /**
   * Leaves out entries whose path isn't canonical and reports them through `onUnreachable`. It
   * does so on each listing, so the same path can be reported repeatedly.
   */
  private mapEntries(entries: readonly DirectEntry[]): VaultFsEntry[] {
    // One odd name must not hide the whole folder.
    const unreachable = entries.filter(({ path }) => !isCanonicalPath(path));
    if (unreachable.length > 0) this.onUnreachable(unreachable.map(({ path }) => path));
    return entries
      .filter(({ path }) => isCanonicalPath(path))
      .map((entry) => ({
        path: entry.path,
        ...statOf(entry),
        ...(entry.symbolicLink && { symbolicLink: true as const }),
      }));
  }

  async read(path: string): Promise<VaultBytes> {
    assertPath(path);
    const read = () => this.plugin.readFile({ rootId: this.rootId, path });
    return fromFileText((await this.reading(path, () => this.native("read", read))).data);
  }

  /**
   * The limit is checked twice: by the native side, which gets `maxBytes`, and here on the decoded
   * bytes.
   */
  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    assertPath(path);
    checkReadRequest(maxBytes, signal);
    const read = () => this.plugin.readFile({ rootId: this.rootId, path, maxBytes });
    const { data } = await this.reading(path, () => this.native("read_bounded", read)).catch((error: unknown) => {
      // The native side doesn't tell the real size, so infinity stands for it: it exceeds any
      // finite limit, and the caller gets the same kind of error as from the check below.
      if (hasCode(error, "read-limit")) checkReadSize(Number.POSITIVE_INFINITY, maxBytes);
      throw error;
    });
    // The signal isn't handed to the native call, so a cancellation during the read is noticed
    // only once the data has arrived.
    checkNotCancelled(signal);
    const bytes = fromFileText(data);
    checkReadSize(bytes.length, maxBytes);
    return bytes;
  }

  /**
   * Gives the two failures peculiar to reading an error that names the path. It must wrap `native`
   * from outside, because the `NotFoundError` it looks for is made there.
   */
  private async reading<T>(path: string, read: () => Promise<T>): Promise<T> {
    try {
      return await read();
    } catch (error) {
      if ((error as Error).name === "NotFoundError") throw fileNotFoundError(path);
      if (!hasCode(error, "changed-during-read")) throw error;
      throw new DOMException(`The file changed while it was read: ${path}`, "InvalidModificationError");
    }
  }

  /**
   * Takes no turn and checks no condition; `writeVerified` uses it for the temporary file while it
   * already holds the turn of the destination.
   */
  async rawWrite(path: string, bytes: Uint8Array): Promise<void> {
    assertPath(path);
    const request = { rootId: this.rootId, path, data: toBase64(bytes) };
    await this.native("write_temp", () => this.plugin.writeFile(request));
  }

  /**
   * Leaves the check for an existing file to the native side through `createOnly`, so no separate
   * `stat` is needed before it. An `already-exists` code becomes the vault's own error in
   * `native`.
   */
  async writeNew(path: string, bytes: Uint8Array): Promise<void> {
    assertPath(path);
    const request = { rootId: this.rootId, path, data: toBase64(bytes), createOnly: true } as const;
    await this.shared.turns.run(path, () => this.native("write_new", () => this.plugin.writeFile(request)));
  }

  /**
   * Takes the digest from the bytes in hand, so the check covers what happens to them from here
   * on.
   */
  async write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    await this.writeVerified(path, bytes, sha256Hex(bytes), condition);
  }

  /**
   * Holds the turn of `path` from the temporary file to the commit, so a second write or a delete
   * of the same path waits for the whole sequence. The publish queue is entered only for the
   * commit, which lets temporary files of different paths be written at the same time.
   */
  async writeVerified(
    path: string,
    bytes: Uint8Array,
    expected: string,
    condition?: VaultCondition,
  ): Promise<VerifiedWriteResult> {
    assertPath(path);
    const expectedSha256 = checkedSha256(expected);
    const { plugin, rootId } = this;
    const steps = {
      writeTemp: (temp: string, content: Uint8Array) => this.rawWrite(temp, content),
      // Uses `remove`, for which a temporary file that is already gone is no failure.
      delete: (temp: string) => this.remove(temp),
      commit: (tempPath: string, destinationPath: string) =>
        this.publish("verified_commit", "write", destinationPath, expectedSha256, async () => {
          // The condition is checked inside the publish queue, right before the commit. Checked
          // earlier, it could be outdated by a copy to the same path that was queued ahead.
          await checkReplaced(() => this.read(path), condition);
          const request = { rootId, tempPath, destinationPath, expectedSha256 };
          return this.native("verified_commit", () => plugin.commitVerifiedWrite(request));
        }),
    };
    return this.shared.turns.run(path, () => verifiedTempWrite(steps, path, bytes));
  }

  /**
   * Needs no temporary file here: the native side copies and answers with the digest. It shares
   * the publish queue with commits but takes no turn in `turns`.
   */
  async copyVerified(sourcePath: string, destinationPath: string, expected: string): Promise<VerifiedWriteResult> {
    assertPath(sourcePath);
    assertPath(destinationPath);
    const expectedSha256 = checkedSha256(expected);
    const { plugin, rootId } = this;
    const request = { rootId, sourcePath, destinationPath, expectedSha256 };
    return this.publish("verified_copy", "copy", destinationPath, expectedSha256, () =>
      this.native("verified_copy", () => plugin.copyVerifiedFile(request)),
    );
  }

  /**
   * Metrics are recorded before the digests are compared, so a mismatch is counted too. The
   * comparison follows the native call, so its error reports the mismatch and undoes nothing.
   */
  private async publish(
    operation: "verified_commit" | "verified_copy",
    verb: "write" | "copy",
    path: string,
    expectedSha256: string,
    call: () => Promise<DirectWritten>,
  ): Promise<VerifiedWriteResult> {
    const written = await this.shared.publishes.run(PUBLISHING, call);
    recordDirectPublishMetrics(operation, written);
    const result = resultOf(written);
    if (result.sha256 !== expectedSha256) throw new Error(`Direct verified ${verb} hash mismatch for ${path}`);
    return result;
  }

  async hashFile(path: string): Promise<VerifiedWriteResult> {
    assertPath(path);
    return resultOf(await this.native("hash", () => this.plugin.hashFile({ rootId: this.rootId, path })));
  }

  async delete(path: string, condition?: VaultCondition): Promise<void> {
    assertPath(path);
    await this.shared.turns.run(path, async () => {
      // With `replaces` set, a file that is already gone counts as deleted; reading it for the
      // comparison would fail with a not-found error instead.
      if (condition?.replaces && !(await this.stat(path))) return;
      await checkReplaced(() => this.read(path), condition);
      await this.remove(path);
    });
  }

  /**
   * The bare deletion, without turn or condition. Deleting what doesn't exist succeeds, so it can
   * be repeated.
   */
  private async remove(path: string): Promise<void> {
    const remove = () => this.plugin.deletePath({ rootId: this.rootId, path });
    await this.native("delete", remove).catch(ignoreMissing);
  }

  async mkdir(path: string): Promise<void> {
    // The root has no name of its own to create, so asking for it succeeds without a call.
    if (path === "") return;
    assertPath(path);
    await this.native("mkdir", () => this.plugin.mkdir({ rootId: this.rootId, path }));
  }

  async deleteDir(path: string, { recursive }: VaultDeleteDirOptions = {}): Promise<void> {
    if (path === "") throw new Error("Cannot delete vault root");
    assertPath(path);
    try {
      // The first entry found ends the loop with the error. A missing folder makes `list` throw a
      // `NotFoundError`, which is ignored below, so the deletion counts as done.
      if (!recursive) for await (const _ of this.list(path)) throw new Error("Folder is not empty");
      const request = { rootId: this.rootId, path, ...(recursive && { recursive }) };
      await this.native("delete_dir", () => this.plugin.deletePath(request));
    } catch (error) {
      ignoreMissing(error);
    }
  }

  async rename(from: string, to: string, options: VaultCondition & VaultMoveOptions = {}): Promise<void> {
    assertPath(from);
    assertPath(to);
    // Must come before the `isNew` check, which would otherwise find the file itself at the target
    // and report that it already exists.
    if (from === to) return;
    if (options.isNew && (await this.stat(to))) throw alreadyExistsError();
    // The condition concerns the target that would be replaced, not the file being moved.
    await checkReplaced(() => this.read(to), options);
    await this.native("rename", () => this.plugin.rename({ rootId: this.rootId, oldPath: from, newPath: to }));
  }

  renameDir(from: string, to: string): Promise<void> {
    return this.rename(from, to);
  }

  /**
   * Null means that nothing is there; a storage that is away throws instead. The root may be asked
   * about as an empty path.
   */
  async stat(path: string): Promise<VaultFsStat | null> {
    assertPath(path, { allowRoot: true });
    const { entry } = await this.native("stat", () => this.plugin.stat({ rootId: this.rootId, path }));
    return entry ? statOf(entry) : null;
  }

  /**
   * Null means that the request wasn't made, because it was empty or held more than 32 paths.
   * Otherwise each distinct path has exactly one observation, or the call throws.
   */
  async statManyExact(paths: readonly string[]): Promise<Map<string, ExactStatObservation> | null> {
    if (paths.length === 0 || paths.length > PATHS_AT_ONCE) return null;
    for (const path of paths) assertPath(path);
    const ask = () => this.plugin.statManyExact({ rootId: this.rootId, paths });
    const { observations } = await this.native("stat_many_exact", ask);
    const found = new Map<string, ExactStatObservation>();
    for (const { path, kind, size = 0, lastModified = 0 } of observations) {
      // Refuses a path that wasn't asked for and a second answer for the same one.
      if (!paths.includes(path) || found.has(path)) throw new Error("Invalid direct exact stat batch response");
      const isEntry = kind === "file" || kind === "dir";
      // Kinds other than file and folder are passed on without a stat, so that callers can tell
      // them apart.
      found.set(path, isEntry ? { kind: "entry", stat: statOf({ kind, size, lastModified }) } : { kind });
    }
    // Counts distinct paths, since a request for `a`, `a` and `b` is fully answered by two
    // observations.
    if (found.size < new Set(paths).size) throw new Error("Incomplete direct exact stat batch");
    return found;
  }

  /**
   * Paths without an entry are left out of the map. Repeated paths are asked about once, and
   * `batches` keeps each request within the limit of `statManyExact`.
   */
  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const stats = new Map<string, VaultFsStat>();
    for (const batch of batches([...new Set(paths)])) {
      const found = await this.statManyExact(batch);
      for (const path of batch) {
        const observed = found?.get(path);
        if (observed?.kind === "identity-mismatch") {
          const message = "Ambiguous direct storage path";
          // One ambiguous path fails the whole call, because leaving it out would look the same as
          // a missing file.
          throw new PathIdentityError({ operation: "stat", requestedPath: path, message });
        }
        if (observed?.kind === "entry") stats.set(path, observed.stat);
      }
    }
    return stats;
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  canRepresentPath(path: string): boolean {
    return isCanonicalPath(path) && isPortableVaultPath(path);
  }

  /**
   * Null means that the native side granted nothing. Calls the plugin directly, so it isn't held
   * back by the storage's health.
   */
  async acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    const { plugin, rootId, shared } = this;
    if (!plugin.acquireWriterGrant || !plugin.releaseWriterGrant) throw new Error("Native writer grant is unavailable");
    const { version, grantId } = await plugin.acquireWriterGrant({ rootId, version: 1 });
    const isNone = grantId === undefined || grantId === null;
    if (version !== 1 || !(isNone || GRANT_ID.test(grantId))) throw new Error("Invalid native writer grant");
    if (isNone) return null;
    // Kept in the shared state, from which the plugin's scope reads it for the adapter and its
    // background scopes alike.
    shared.writerGrantId = grantId;
    let releasing: Promise<void> | null = null;
    return {
      release() {
        // The promise is kept, so repeated calls release once and share the outcome, even a
        // failure.
        releasing ??= Promise.resolve(plugin.releaseWriterGrant?.({ rootId, grantId })).then(() => {});
        return releasing;
      },
    };
  }

  createBackgroundIoScope(): AndroidDirectVaultFs {
    // Wraps the plugin that is already scoped, so the background mark comes on top of the writer
    // grant.
    const plugin = scopeDirectStoragePlugin(this.plugin, () => ({ background: true }));
    return new AndroidDirectVaultFs(plugin, this.rootId, this.onUnreachable, this.shared);
  }

  storageAvailability(): StorageAvailability {
    return this.shared.health.current;
  }

  onStorageAvailabilityChange(listener: (availability: StorageAvailability) => void): () => void {
    return this.shared.health.onChange(listener);
  }

  async initializeStorageHealth(): Promise<StorageAvailability> {
    const activate = () => this.plugin.activateRoot({ rootId: this.rootId });
    // A failed activation without a known state as its code counts as `recovery-required`, whereas
    // a failed probe counts as `temporarily-unavailable`.
    return this.shared.health.set(await askState(activate, "recovery-required"));
  }

  probeStorageAvailability(): Promise<StorageAvailability> {
    return this.shared.health.probe();
  }

  private askHealth(): Promise<StorageAvailability> {
    return askState(() => this.plugin.probeRootHealth({ rootId: this.rootId }), "temporarily-unavailable");
  }

  /** Runs a call of a file operation, unless the storage is known to be away. */
  private async native<T>(operation: string, call: () => Promise<T>): Promise<T> {
    const { health } = this.shared;
    // Fails before the timer starts, so refused calls appear in no metric.
    if (health.current.kind !== "available") throw new VaultStorageUnavailableError(health.current);
    const startedAt = performance.now();
    try {
      const answer = await call();
      metrics.counter(`fs.direct_${operation}_calls`).inc();
      return answer;
    } catch (error) {
      metrics.counter("fs.direct_native_failure", { operation, code: codeOf(error) }).inc();
      const lost = availabilityOf(codeOf(error));
      // Comes first, so that a lost storage is never mistaken for a missing file. Recording it
      // makes later calls fail at once, until an activation or a probe sets another state.
      if (lost) throw new VaultStorageUnavailableError(health.set(lost));
      if (hasCode(error, "not-found")) throw new DOMException("Storage path was not found", "NotFoundError");
      if (hasCode(error, "already-exists")) throw alreadyExistsError();
      throw error;
    } finally {
      const elapsed = Math.max(0, Math.round(performance.now() - startedAt));
      // Time is added for failures too, while the call counter above grows only on success.
      metrics.counter(`fs.direct_${operation}_ms_total`).inc(elapsed);
    }
  }
}

async function askState(
  ask: () => Promise<{ readonly state: DirectRootState }>,
  otherwise: Exclude<DirectRootState, "available">,
): Promise<StorageAvailability> {
  try {
    return availabilityOf((await ask()).state) ?? { kind: "available" };
  } catch (error) {
    // An error's code may itself name a state, and then it decides; `otherwise` is for the rest.
    return availabilityOf(codeOf(error)) ?? { kind: otherwise, since: Date.now() };
  }
}

/** Null for what says nothing of a lost storage. */
function availabilityOf(state: string): StorageAvailability | null {
  // `STATES` doesn't hold `available`, so that comparison below only narrows the type. The same
  // lookup serves reported states and error codes.
  const kind = STATES.find((known) => known === state);
  return kind === undefined || kind === "available" ? null : { kind, since: Date.now() };
}

function codeOf(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown };
  // Cut to 40 characters, since it becomes a metric label.
  return typeof code === "string" ? code.slice(0, 40) : "other";
}

function recordDirectPublishMetrics(
  operation: string,
  { publishAttempts = 0, publishReconciled }: DirectWritten,
): void {
  // A missing count defaults to 0 and is skipped here, as are counts above 16. Three attempts add
  // 3 to the attempts and 2 to the retries.
  if (!Number.isSafeInteger(publishAttempts) || publishAttempts < 1 || publishAttempts > 16) return;
  metrics.counter("fs.direct_publish_attempts_total", { operation }).inc(publishAttempts);
  if (publishAttempts > 1) metrics.counter("fs.direct_publish_retries_total", { operation }).inc(publishAttempts - 1);
  if (publishReconciled) metrics.counter("fs.direct_publish_reconciled_total", { operation }).inc();
}

/**
 * An empty path stands for the root and passes only where the caller allows it.
 */
function assertPath(path: string, { allowRoot = false } = {}): void {
  if (!allowRoot || path !== "") assertCanonicalPath("write", path, "Direct storage");
}

function statOf({ kind, size, lastModified }: DirectStat): VaultFsStat {
  // Size and time reported for a folder are dropped.
  return kind === "dir" ? FOLDER : { kind, size, modifiedAt: lastModified };
}

function resultOf({ size, lastModified, sha256 }: DirectWritten): VerifiedWriteResult {
  // Digests are lowered so that the comparison in `publish` doesn't hinge on the case the native
  // side uses.
  return { size, modifiedAt: lastModified, sha256: sha256.toLowerCase() };
}

/**
 * Recognises the error by the name that `native` gives it, so it works only on errors that have
 * passed through there.
 */
function ignoreMissing(error: unknown): void {
  if ((error as Error).name !== "NotFoundError") throw error;
}

/**
 * 70 paths give slices of 32, 32 and 6; no paths give no slice at all.
 */
function* batches(paths: readonly string[]): Generator<readonly string[]> {
  for (let start = 0; start < paths.length; start += PATHS_AT_ONCE) yield paths.slice(start, start + PATHS_AT_ONCE);
}
