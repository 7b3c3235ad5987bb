/*
 * File operations become calls on the host's bridge that carry the identity held in `session`, and
 * the answers are reshaped on the way back: stats are copied, packed readings unpacked, listings
 * filtered and yielded piece by piece. A writer grant changes that identity in place, so that
 * views from `createBackgroundIoScope`, which inherit from the storage, carry it as well. Failures
 * pass the wrapped bridge, which lets StorageHealth know when the folder seems gone; its probe
 * asks for the vault's root. Listings also report what they leave out, before they yield the first
 * entry.
 */
import { unpackReadings } from "../../../shared/bridge/packed-readings";
import type { VaultFileBridge } from "../../../shared/bridge/vault";
import { isVaultFolderGoneError, readCancelledError } from "../../../shared/fs/errors";
import { type LastWords, packWords } from "../../../shared/fs/last-words";
import { fileOfStub, folderOf, isHiddenVaultPath, isInFolder, isPortableVaultPath } from "../../../shared/fs/paths";
import type {
  FileReading,
  IVaultFs,
  StorageAvailability,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultNewFileOptions,
  VaultWriteOptions,
  VaultWriterGrant,
} from "../../../shared/fs/types";
import { Slices } from "../../../shared/slices";
import { getDesktopVaultBridge } from "../../platform/desktop/desktop-vault-platform";
import { rebuildVaultIpcError, wrapVaultBridge } from "../../platform/desktop/vault-bridge";
import { BatchedCalls } from "./batched-calls";
import { StorageHealth } from "./storage-health";

/**
 * The open vault's files, through the host. It serves one vault selection: once the host has switched vaults or
 * taken back the writer grant, every call fails as stale and the interface builds a new one.
 */
export class DesktopVaultFs implements IVaultFs {
  private readonly bridge: VaultFileBridge;
  /** What file calls carry, here and in every view of this storage; with a writer grant, it names that too. */
  private readonly session: { identity: string };
  /**
   * The arrow looks `bridge` up late: field initializers run before the constructor's body has set
   * it.
   */
  private readonly health = new StorageHealth(() => this.askStorage());
  readonly doubledNames = new Set<string>();
  /** What the host has of texts that aren't saved, by their files. */
  private readonly typed = new Map<string, string>();

  constructor(
    private readonly identity: string,
    bridge: VaultFileBridge = getDesktopVaultBridge(),
    /**
     * Hears of the entries that are left out of a listing because no path leads to them, because they are links, or because
     * their content lies with a cloud service.
     */
    private readonly onUnreachable: (
      paths: readonly string[],
      why: "name" | "double" | "link" | "cloud",
    ) => void = () => {},
  ) {
    requireVaultIdentity(identity);
    this.session = { identity };
    this.bridge = wrapVaultBridge(bridge, (error) => {
      // A gone folder is certain and noted at once. A string `code` such as EHOSTDOWN is only a
      // hint, since a full disk has one too, so the folder itself is asked. A DOMException's
      // built-in `code` is a number and starts no probe.
      if (isVaultFolderGoneError(error)) this.health.set(awayNow());
      // A network folder that doesn't answer fails in the system's own words.
      else if (typeof (error as { code?: unknown } | null)?.code === "string") void this.health.probe();
    });
  }

  async *list(folder: string, options?: VaultListOptions): AsyncGenerator<VaultFsEntry> {
    // Links are requested whatever the caller chose, since the spread comes first, so that the
    // ones left out can be reported.
    const entries = await this.bridge.list(this.session.identity, folder, { ...options, includeSymbolicLinks: true });
    const inCloud = entries.flatMap(({ path }) => fileOfStub(path) ?? []).filter((path) => !isHiddenVaultPath(path));
    if (inCloud.length > 0) this.onUnreachable(inCloud, "cloud");
    yield* this.reachable(options?.includeSymbolicLinks ? entries : this.withoutLinks(entries), (path) => {
      return folderOf(path) === folder;
    });
  }

  /**
   * Covers the whole subtree of `root`, so doubled names at any depth below it are renewed. Links
   * and cloud stubs get no report here.
   */
  async *walk(root = ""): AsyncGenerator<VaultFsEntry> {
    yield* this.reachable(await this.bridge.walk(this.session.identity, root), (path) => isInFolder(path, root));
  }

  private withoutLinks(entries: readonly VaultFsEntry[]): readonly VaultFsEntry[] {
    const links = entries.filter(({ symbolicLink }) => symbolicLink);
    if (links.length === 0) return entries;
    const missed = links.filter(({ path }) => !isHiddenVaultPath(path));
    if (missed.length > 0) this.onUnreachable(pathsOf(missed), "link");
    return entries.filter(({ symbolicLink }) => !symbolicLink);
  }

  /** Whoever goes through a large vault holds nobody up. `isListed` tells what would be among the entries. */
  private async *reachable(
    entries: readonly VaultFsEntry[],
    isListed: (path: string) => boolean,
  ): AsyncGenerator<VaultFsEntry> {
    const slices = new Slices();
    const unreachable = pathsOf(entries.filter((entry) => entry.unreachable && !isHiddenVaultPath(entry.path)));
    // Forgotten before the refill below, so that a name mended since then doesn't linger. A Set
    // may lose the current item while it is iterated.
    for (const path of this.doubledNames) if (isListed(path)) this.doubledNames.delete(path);
    for (const why of ["name", "double"] as const) {
      const paths = unreachable.filter((path) => (path === path.normalize("NFC")) === (why === "name"));
      if (paths.length > 0) this.onUnreachable(paths, why);
      if (why === "double") for (const path of paths) this.doubledNames.add(path);
    }
    for (const entry of entries) {
      if (slices.due()) await slices.rest();
      if (!entry.unreachable) yield { ...entry };
    }
  }

  read(path: string): Promise<VaultBytes> {
    return this.bridge.read(this.session.identity, path);
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    // The signal isn't passed to the host: an abort beforehand saves the call, a later one just
    // discards the bytes when they arrive.
    if (signal?.aborted) throw readCancelledError();
    const bytes = await this.bridge.readBounded(this.session.identity, path, maxBytes);
    if (signal?.aborted) throw readCancelledError();
    return bytes;
  }

  async readMany(paths: readonly string[]): Promise<(FileReading | null)[]> {
    const readings = unpackReadings(await this.bridge.readMany(this.session.identity, paths));
    // A string is the text of a failure. It becomes null here, as does a file the host handed no
    // bytes for, so the two look alike to the caller.
    return readings.map((reading) => (typeof reading === "string" ? null : reading));
  }

  async summarizeMany(paths: readonly string[]): Promise<readonly unknown[] | null> {
    const text = await this.bridge.summarizeMany(this.session.identity, paths);
    return text && (JSON.parse(new TextDecoder().decode(text)) as unknown[]);
  }

  async writeNew(path: string, bytes: Uint8Array, { onWritten, ...rest }: VaultNewFileOptions = {}): Promise<void> {
    // `onWritten` stays on this side. It gets a copy of the stat before the promise resolves, and
    // if it throws, the call rejects although the file is written.
    const stat = await this.bridge.writeNew(this.session.identity, path, bytes, rest);
    if (stat) onWritten?.({ ...stat });
  }

  async write(path: string, bytes: Uint8Array, options: VaultWriteOptions = {}): Promise<void> {
    const { onWritten, ...rest } = options;
    const stat = await this.bridge.write(this.session.identity, path, bytes, rest);
    if (stat) onWritten?.({ ...stat });
  }

  allowWriting(path: string): Promise<void> {
    return this.bridge.allowWriting(this.session.identity, path);
  }

  async keepLastWords(path: string, words: LastWords | null): Promise<void> {
    // Packed against the text the host got last for this file. Without one, as on the first call
    // or after null, the words go whole.
    const packed = words && packWords(words, this.typed.get(path));
    // Noted before the await, so that a call made meanwhile packs against these words and not the
    // ones before.
    if (words) this.typed.set(path, words.typed);
    else this.typed.delete(path);
    try {
      await this.bridge.keepLastWords(this.session.identity, path, packed);
    } catch (error) {
      // The next ones are whole again.
      this.typed.delete(path);
      throw error;
    }
  }

  delete(path: string, condition?: VaultCondition): Promise<void> {
    return this.bridge.delete(this.session.identity, path, condition);
  }

  mkdir(path: string): Promise<void> {
    return this.bridge.mkdir(this.session.identity, path);
  }

  deleteDir(path: string, options?: VaultDeleteDirOptions): Promise<void> {
    return this.bridge.deleteDir(this.session.identity, path, options);
  }

  rename(from: string, to: string, options?: VaultMoveOptions): Promise<void> {
    return this.bridge.rename(this.session.identity, from, to, options);
  }

  renameDir(from: string, to: string): Promise<void> {
    return this.bridge.renameDir(this.session.identity, from, to);
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    const stat = await this.bridge.stat(this.session.identity, path);
    return stat ? { ...stat } : null;
  }

  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const pairs = await this.bridge.statMany(this.session.identity, paths);
    return new Map(pairs.map(([path, stat]) => [path, { ...stat }]));
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  canRepresentPath(path: string): boolean {
    const onWindows = /windows/i.test(globalThis.navigator?.userAgent ?? "");
    return !onWindows || isPortableVaultPath(path);
  }

  storageAvailability(): StorageAvailability {
    return this.health.current;
  }

  probeStorageAvailability(): Promise<StorageAvailability> {
    return this.health.probe();
  }

  onStorageAvailabilityChange(listener: (availability: StorageAvailability) => void): () => void {
    return this.health.onChange(listener);
  }

  private async askStorage(): Promise<StorageAvailability> {
    try {
      await this.bridge.stat(this.session.identity, "");
      return { kind: "available" };
    } catch (error) {
      // Any other failure tells nothing of the folder.
      return isVaultFolderGoneError(error) ? awayNow() : this.health.current;
    }
  }

  /** The same storage for whoever reads many files. A single one takes a little longer here. */
  createBackgroundIoScope(): IVaultFs {
    // Paths asked for in one turn share a call, up to 128. One rejected promise among the answers
    // fails just its own path, and null makes the file be read by itself.
    const reads = new BatchedCalls<VaultBytes>(async (paths) => {
      const readings = unpackReadings(await this.bridge.readMany(this.session.identity, paths));
      return readings.map((reading, index) => {
        if (typeof reading === "string") return Promise.reject(rebuildVaultIpcError(new Error(reading)));
        return reading?.bytes.slice() ?? this.read(paths[index]!);
      });
    });
    const statOf = async (path: string) => (await this.statMany([path])).get(path) ?? null;
    const stats = new BatchedCalls<VaultFsStat | null>(async (paths) => {
      try {
        const found = await this.statMany(paths);
        return paths.map((path) => found.get(path) ?? null);
      } catch (error) {
        // Asking path by path would fail the same way, for up to 128 more calls.
        if (isVaultFolderGoneError(error)) throw error;
        // A folder that is closed to this user says nothing of the others.
        return paths.map(statOf);
      }
    });
    // TypeScript's `private` fields are plain properties, so the inherited methods find them
    // through the prototype, and `session` is the same object in both. `readBounded` and the other
    // methods still call the host one by one.
    return Object.create(this, {
      read: { value: (path: string) => reads.ask(path) },
      stat: { value: (path: string) => stats.ask(path) },
    }) as IVaultFs;
  }

  async acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    const { bridge, identity } = this;
    if (!bridge.acquireWriterGrant || !bridge.releaseWriterGrant) {
      throw new Error("Native writer grant is unavailable");
    }
    const grantId = await bridge.acquireWriterGrant(identity);
    if (grantId === null || grantId === undefined) return null;
    // The id becomes part of the identity, as in `desktop:1a2b#writer:grant-1`, so it may hold
    // only letters, digits and hyphens. Until this check has passed, `session` is unchanged.
    if (!/^[A-Za-z0-9-]{1,128}$/.test(grantId)) throw new Error("Invalid native writer grant");
    // The grant stays in the identity after its release, so that the host refuses whatever still comes from here.
    this.session.identity = `${identity}#writer:${grantId}`;
    let released: Promise<void> | null = null;
    const release = () => {
      // Later calls get the first one's promise, so the host is asked once, even if that release
      // failed.
      released ??= bridge.releaseWriterGrant!(identity, grantId);
      return released;
    };
    return {
      release,
      letGo: () => {
        // Set back before the release is sent, so that calls from here on carry the plain identity
        // instead of a spent grant.
        this.session.identity = identity;
        return release();
      },
    };
  }
}

function pathsOf(entries: readonly VaultFsEntry[]): readonly string[] {
  return entries.map(({ path }) => path);
}

function awayNow(): StorageAvailability {
  return { kind: "temporarily-unavailable", since: Date.now() };
}

export function requireVaultIdentity(identity: string): void {
  if (typeof identity !== "string" || identity === "") throw new TypeError("The vault identity is required.");
}
