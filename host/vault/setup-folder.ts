import path from "node:path";
import type { VaultSelection } from "../../shared/bridge/vault";
import { isDistant } from "./distant-folder";
import type { ShareFolderStore } from "./share-folder-store";
import type { ServedFiles } from "./vault-files";
import type { VaultHost } from "./vault-host";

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
    const host = this.ports.host.another();
    const selection = await host.open(root, { create: true });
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
    if (shares === null) return;
    const removed = this.inFolder(shares, async (files) => {
      const names = path.relative(files.root, root).split(path.sep);
      if (names.length !== 2 || names[0] === "..") return;
      // What has something in it stays.
      await files.deleteDir(names.join("/"));
      await files.deleteDir(names[0]);
    });
    // Nobody waits for a drive that may be gone.
    if (!(await isDistant(shares))) await removed;
  }

  /** The host that serves calls with this identity, if they mean the prepared folder. */
  hostOf(identity: unknown): VaultHost | null {
    if (typeof identity !== "string" || !this.pending) return null;
    return identity.split("#writer:")[0] === this.pending.identity ? this.pending.host : null;
  }

  private async sharesRoot(): Promise<string | null> {
    const stored = await this.ports.shareFolder.read();
    if (stored !== null && (await this.inFolder(stored, async () => {}))) return stored;
    const chosen = await this.ports.pickSetupRoot();
    if (chosen !== null) await this.ports.shareFolder.write(chosen);
    return chosen;
  }

  /** Whether `work` could be done with the files of a folder. */
  private async inFolder(folder: string, work: (files: ServedFiles) => Promise<void>): Promise<boolean> {
    const host = this.ports.host.another();
    try {
      const { identity } = await host.open(folder);
      await host.withIdentity(identity, work);
      return true;
    } catch {
      return false;
    } finally {
      host.close();
    }
  }
}

function assertShareFolderSegments(value: unknown): asserts value is [string, string] {
  const isSegment = (segment: unknown) =>
    typeof segment === "string" && /^[^/\\\0]{1,120}$/.test(segment) && segment !== "." && segment !== "..";
  if (!Array.isArray(value) || value.length !== 2 || !value.every(isSegment)) {
    throw new TypeError("Invalid share folder.");
  }
}
