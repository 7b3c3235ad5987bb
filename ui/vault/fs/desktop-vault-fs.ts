import type { VaultFileBridge } from "../../../shared/bridge/vault";
import { readCancelledError } from "../../../shared/fs/errors";
import { isPortableVaultPath } from "../../../shared/fs/paths";
import type {
  IVaultFs,
  VaultBytes,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultWriterGrant,
} from "../../../shared/fs/types";
import { getDesktopVaultBridge, wrapVaultBridge } from "./vault-bridge";

/**
 * The open vault's files, through the host. It serves one vault selection: once the host has switched vaults or
 * taken back the writer grant, every call fails as stale and the interface builds a new one.
 */
export class DesktopVaultFs implements IVaultFs {
  private readonly bridge: VaultFileBridge;
  /** The identity that file calls carry; with a writer grant, it names that too. */
  private activeIdentity: string;

  constructor(
    private readonly identity: string,
    bridge: VaultFileBridge = getDesktopVaultBridge(),
  ) {
    requireVaultIdentity(identity);
    this.activeIdentity = identity;
    this.bridge = wrapVaultBridge(bridge);
  }

  async *list(folder: string, options?: VaultListOptions): AsyncGenerator<VaultFsEntry> {
    for (const entry of await this.bridge.list(this.activeIdentity, folder, options)) yield { ...entry };
  }

  async *walk(root = ""): AsyncGenerator<VaultFsEntry> {
    for (const entry of await this.bridge.walk(this.activeIdentity, root)) yield { ...entry };
  }

  read(path: string): Promise<VaultBytes> {
    return this.bridge.read(this.activeIdentity, path);
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    if (signal?.aborted) throw readCancelledError();
    const bytes = await this.bridge.readBounded(this.activeIdentity, path, maxBytes);
    if (signal?.aborted) throw readCancelledError();
    return bytes;
  }

  writeNew(path: string, bytes: Uint8Array): Promise<void> {
    return this.bridge.writeNew(this.activeIdentity, path, bytes);
  }

  write(path: string, bytes: Uint8Array): Promise<void> {
    return this.bridge.write(this.activeIdentity, path, bytes);
  }

  delete(path: string): Promise<void> {
    return this.bridge.delete(this.activeIdentity, path);
  }

  mkdir(path: string): Promise<void> {
    return this.bridge.mkdir(this.activeIdentity, path);
  }

  deleteDir(path: string, options?: VaultDeleteDirOptions): Promise<void> {
    return this.bridge.deleteDir(this.activeIdentity, path, options);
  }

  rename(from: string, to: string): Promise<void> {
    return this.bridge.rename(this.activeIdentity, from, to);
  }

  renameDir(from: string, to: string): Promise<void> {
    return this.bridge.renameDir(this.activeIdentity, from, to);
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    const stat = await this.bridge.stat(this.activeIdentity, path);
    return stat ? { ...stat } : null;
  }

  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const pairs = await this.bridge.statMany(this.activeIdentity, paths);
    return new Map(pairs.map(([path, stat]) => [path, { ...stat }]));
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  canRepresentPath(path: string): boolean {
    const onWindows = /windows/i.test(globalThis.navigator?.userAgent ?? "");
    return !onWindows || isPortableVaultPath(path);
  }

  async acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    const { bridge, identity } = this;
    if (!bridge.acquireWriterGrant || !bridge.releaseWriterGrant) {
      throw new Error("Native writer grant is unavailable");
    }
    const grantId = await bridge.acquireWriterGrant(identity);
    if (grantId === null || grantId === undefined) return null;
    if (!/^[A-Za-z0-9-]{1,128}$/.test(grantId)) throw new Error("Invalid native writer grant");
    // The grant stays in the identity after its release, so that the host refuses whatever still comes from here.
    this.activeIdentity = `${identity}#writer:${grantId}`;
    let released: Promise<void> | null = null;
    return {
      release() {
        released ??= bridge.releaseWriterGrant(identity, grantId);
        return released;
      },
    };
  }
}

export function requireVaultIdentity(identity: string): void {
  if (typeof identity !== "string" || identity === "") throw new TypeError("The vault identity is required.");
}
