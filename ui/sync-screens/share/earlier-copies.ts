import type { ShareSpace } from "../../../shared/account/share-records";
import { isErrorNamed } from "../../../shared/fs/errors";
import { isInFolder, joinPath } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import type { SharedWorkspaceRoot } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import { numberedPath } from "../../sync/apply/free-path";
import { readSyncBinding } from "../../sync/runner/binding-file";
import { unsharedFolder } from "../../sync/share/put-outside";
import { listUnsentFiles } from "../../sync/share/unsent-files";
import { readSharedWorkspaceMetadata } from "../../sync/share/workspace-metadata";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";

export interface EarlierCopiesPorts {
  readonly state: Pick<SyncStateStore, "entries">;
  /** The shares of others that this account is in. */
  listMemberships(): Promise<readonly Pick<ShareSpace, "shareSpaceId">[]>;
}

type Source = Pick<IVaultFs, "list" | "read" | "readBounded" | "stat">;

interface UnsentFile {
  readonly path: string;
  /** Null for one that can't be read: it stays where it is, and the new copy can be had all the same. */
  readonly read: () => Promise<Uint8Array | null>;
}

interface EarlierCopy {
  readonly originVaultId: string;
  readonly roots: readonly SharedWorkspaceRoot[];
  readonly unsent: readonly UnsentFile[];
}

/**
 * Copies of folders whose shares are over. If somebody accepts such a folder anew, it gets a place of its own. What they had
 * written in the old copy, and nobody else has, comes to lie beside the new one.
 */
export class EarlierCopies {
  private readonly found = new Map<string, EarlierCopy>();

  constructor(private readonly ports: EarlierCopiesPorts) {}

  /** Looks at a folder that may hold such a copy. One that is about to be closed can't be read later. */
  async note(fs: Source, isClosing: boolean): Promise<void> {
    await this.find(fs, isClosing).catch((error: unknown) => warn("An earlier copy", error));
  }

  private async find(fs: Source, isClosing: boolean): Promise<void> {
    const [read, metadata] = await Promise.all([readSyncBinding(fs), readSharedWorkspaceMetadata(fs)]);
    if (read.kind !== "binding" || read.binding.kind !== "shared-workspace" || !metadata) return;
    const { binding } = read;
    const memberships = await this.ports.listMemberships();
    if (memberships.some(({ shareSpaceId }) => shareSpaceId === binding.shareSpaceId)) return;
    const { originVaultId, roots } = metadata;
    const unsent: UnsentFile[] = [];
    for (const path of await listUnsentFiles(fs, this.ports.state, binding, roots)) {
      const readNow = () => fs.read(path).catch((error: unknown) => warn(path, error));
      const bytes = isClosing ? await readNow() : null;
      unsent.push({ path, read: isClosing ? async () => bytes : readNow });
    }
    this.found.set(binding.localStateId, { originVaultId, roots, unsent });
  }

  /** Gives the folder in which each file lies then. */
  async bringTo(fs: IVaultFs): Promise<ReadonlyMap<string, string>> {
    const brought = new Map<string, string>();
    const metadata = await readSharedWorkspaceMetadata(fs);
    for (const { originVaultId, roots, unsent } of this.found.values()) {
      if (originVaultId !== metadata?.originVaultId) continue;
      for (const { name, localMountPath } of roots) {
        const next = metadata.roots.find((root) => root.name === name);
        if (!next) continue;
        const beside = unsharedFolder(next.localMountPath);
        for (const { path, read } of unsent) {
          const inside = pathIn(localMountPath, path);
          const bytes = inside === null ? null : await read();
          if (bytes) brought.set(await putNew(fs, joinPath(beside, inside!), bytes), beside);
        }
      }
    }
    return brought;
  }
}

function warn(what: string, error: unknown): null {
  console.warn(`[sync] ${what} could not be read`, error);
  return null;
}

/** The path of a file in a shared folder, or in what lies beside that for nobody else. */
function pathIn(folder: string, path: string): string | null {
  const around = [folder, unsharedFolder(folder)].find((one) => isInFolder(path, one));
  return around === undefined ? null : path.slice(around.length + 1);
}

/** An earlier attempt may have got this far. */
async function putNew(fs: IVaultFs, path: string, bytes: Uint8Array): Promise<string> {
  for (let number = 1; ; number += 1) {
    const place = numberedPath(path, number);
    try {
      await fs.writeNew(place, bytes);
      return place;
    } catch (error) {
      if (!isErrorNamed(error, "AlreadyExistsError") && !isErrorNamed(error, "PathIdentityError")) throw error;
      const there = await readOrNull(fs, place).catch(() => null);
      if (there && sameBytes(there, bytes)) return place;
    }
  }
}
