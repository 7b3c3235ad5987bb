import { isHiddenVaultPath, isInFolder } from "../../../shared/fs/paths";
import { isTempFile } from "../../../shared/fs/temp-names";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { isMadeByFileManager } from "../../vault/data-layer/moves/folder-changes";
import type { SyncRemote } from "./remote";

/** Files of a shared folder that stay here whatever they hold, since their names say so. People look for them elsewhere. */
export class ExcludedByName {
  private found = new Map<string, ShareRefusal>();

  constructor(private readonly remote: Pick<SyncRemote, "refusalOfName">) {}

  /** Whether a file at this path would be one. */
  concerns(path: string): boolean {
    return this.reasonFor(path) !== null;
  }

  /** A file lies there that doesn't sync. */
  add(path: string): void {
    const reason = this.reasonFor(path);
    if (reason) this.found.set(path, reason);
  }

  /** Nothing lies there any more, be it a file or a folder. */
  forget(path: string): void {
    for (const file of this.found.keys()) if (isInFolder(file, path)) this.found.delete(file);
  }

  /** These are all that there are. */
  replace(paths: Iterable<string>): void {
    this.found = new Map();
    for (const path of paths) this.add(path);
  }

  list(): readonly { readonly path: string; readonly reason: ShareRefusal }[] {
    return [...this.found].map(([path, reason]) => ({ path, reason }));
  }

  /** Null also for what nobody misses. */
  private reasonFor(path: string): ShareRefusal | null {
    const reason = this.remote.refusalOfName(path);
    const isOfPrograms = isHiddenVaultPath(path) || isMadeByFileManager(path) || isTempFile(path);
    return reason === "conflict-report" || isOfPrograms ? null : reason;
  }
}
