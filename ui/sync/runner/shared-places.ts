import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf, isInFolder } from "../../../shared/fs/paths";
import type { SyncStateStore } from "../records/state-store";
import type { SyncedPathChange, SyncedVault } from "../records/synced-vault";
import { removeIfEmpty } from "../safety/empty-folders";
import type { OwnerShareDocument } from "../share/owner-shares";

/** Nobody can write to files while they move. */
const FILES_AT_ONCE = 50;

export interface SharedPlacesOptions {
  readonly vault: SyncedVault;
  readonly records: SyncStateStore;
  readonly localStateId: string;
}

/**
 * Where the owner's shared folders lie on this device. Once another device has renamed one, its files follow here: left
 * behind, they would count as new ones that nobody shares, and everybody would get them twice.
 */
export class SharedPlaces {
  private readonly scope: string;

  constructor(private readonly options: SharedPlacesOptions) {
    this.scope = `shared-places:${options.localStateId}`;
  }

  /** `release` ends whatever looks at a share's files: to it, those on their way would be deleted. */
  async follow({ spaces }: OwnerShareDocument, release: (shareSpaceId: string) => Promise<void>): Promise<void> {
    const { records, vault } = this.options;
    for (const [shareSpaceId, { roots }] of Object.entries(spaces)) {
      for (const [rootScopeId, { sourcePath }] of Object.entries(roots)) {
        const key = `${shareSpaceId}/${rootScopeId}`;
        const before = await records.get(this.scope, key);
        if (before === sourcePath) continue;
        if (typeof before === "string" && before !== "" && (await vault.fs.stat(before))) {
          await release(shareSpaceId);
          await this.move(before, sourcePath);
        }
        await records.write(this.scope, new Map([[key, sourcePath]]));
      }
    }
  }

  private async move(from: string, to: string): Promise<void> {
    const { vault } = this.options;
    const files: string[] = [];
    for await (const { path, kind } of vault.fs.walk(from)) {
      if (kind === "file" && !(isInFolder(to, from) && isInFolder(path, to))) files.push(path);
    }
    while (files.length > 0) {
      const places = files.splice(0, FILES_AT_ONCE).map((path) => [path, to + path.slice(from.length)] as const);
      await vault.inTurn(places.flat(), async () => {
        const changes: SyncedPathChange[] = [];
        for (const [path, next] of places) {
          if (await this.moveFile(path, next)) changes.push({ kind: "move", from: path, to: next });
        }
        await vault.changed(changes);
      });
      for (const folder of new Set(places.map(([path]) => folderOf(path)))) await removeIfEmpty(vault.fs, folder);
    }
  }

  /** False for a file that is gone, or whose new name another one has. */
  private async moveFile(from: string, to: string): Promise<boolean> {
    try {
      await this.options.vault.fs.rename(from, to, { isNew: true });
      return true;
    } catch (error) {
      const isTaken = isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError");
      if (isTaken || isMissingEntryError(error)) return false;
      throw error;
    }
  }
}
