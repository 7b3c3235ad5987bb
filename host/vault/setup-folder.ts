import { mkdir, realpath, rmdir, stat } from "node:fs/promises";
import path from "node:path";
import type { VaultSelection } from "../../shared/bridge/vault";
import type { ShareFolderStore } from "./share-folder-store";
import { VaultHost } from "./vault-host";

export interface SetupFolderPorts {
  readonly host: VaultHost;
  readonly shareFolder: ShareFolderStore;
  /** Asks where shared files go; `null` when the dialog was dismissed. */
  readonly pickSetupRoot: () => Promise<string | null>;
}

/**
 * The folder in which the window prepares a shared workspace before it becomes the open vault. It has a vault host of
 * its own, so that the open vault stays as it is until then.
 */
export class SetupFolder {
  private pending: { readonly root: string; readonly host: VaultHost; readonly identity: string } | null = null;

  constructor(private readonly ports: SetupFolderPorts) {}

  /** Prepares the folder named by two segments, and gives up the one prepared before. */
  async pick(segments: unknown): Promise<VaultSelection | null> {
    assertShareFolderSegments(segments);
    const shares = await this.sharesRoot();
    if (shares === null) return null;

    const root = path.join(shares, ...segments);
    await mkdir(root, { recursive: true });
    const host = new VaultHost();
    const selection = await host.open(root, false);
    if (selection.identity === this.ports.host.status()?.identity) {
      host.close();
      const message = "That folder is the vault you have open. Choose a different shares folder.";
      throw Object.assign(new Error(message), { code: "folder-open" });
    }
    this.cancel();
    this.pending = { root, host, identity: selection.identity };
    return selection;
  }

  async activate(identity: unknown): Promise<VaultSelection> {
    const { pending } = this;
    if (!pending || pending.identity !== identity) throw new Error("That set-up folder is no longer prepared.");
    const selection = await this.ports.host.open(pending.root);
    if (this.pending === pending) this.cancel();
    return selection;
  }

  cancel(): void {
    this.pending?.host.close();
    this.pending = null;
  }

  /** A folder that was made here goes once nothing is in it any more, and so does that of the person who had shared it. */
  async removeEmptied(root: string): Promise<void> {
    const shares = await this.ports.shareFolder.read();
    const person = path.dirname(root);
    if (shares === null || path.dirname(person) !== (await realpath(shares).catch(() => null))) return;
    try {
      await rmdir(root);
      await rmdir(person);
    } catch {
      // The system removes no folder that has something in it.
    }
  }

  /** The host that serves calls with this identity, if they mean the prepared folder. */
  hostOf(identity: unknown): VaultHost | null {
    if (typeof identity !== "string" || !this.pending) return null;
    return identity.split("#writer:")[0] === this.pending.identity ? this.pending.host : null;
  }

  private async sharesRoot(): Promise<string | null> {
    const stored = await this.ports.shareFolder.read();
    if (stored !== null && (await isFolder(stored))) return stored;
    const chosen = await this.ports.pickSetupRoot();
    if (chosen !== null) await this.ports.shareFolder.write(chosen);
    return chosen;
  }
}

function assertShareFolderSegments(value: unknown): asserts value is [string, string] {
  const isSegment = (segment: unknown) =>
    typeof segment === "string" && /^[^/\\\0]{1,120}$/.test(segment) && segment !== "." && segment !== "..";
  if (!Array.isArray(value) || value.length !== 2 || !value.every(isSegment)) {
    throw new TypeError("Invalid share folder.");
  }
}

async function isFolder(folder: string): Promise<boolean> {
  return stat(folder).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}
