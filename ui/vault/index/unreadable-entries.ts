import { messageOf } from "../../../shared/error-message";
import { isInFolder } from "../../../shared/fs/paths";
import { buildAssetMeta } from "./build-records";
import type { AssetMeta } from "./records";

/** A file or folder that is there, but of which nothing could be read. */
export interface UnreadableEntry extends AssetMeta {
  readonly kind: "file" | "dir";
  /** A sentence for people. */
  readonly reason: string;
}

/** What couldn't be read at the last look. It isn't kept between two runs: the first look at the vault fills it. */
export class UnreadableEntries {
  private readonly entries = new Map<string, UnreadableEntry>();
  private listed: readonly UnreadableEntry[] = [];
  /**
   * Files that the index may have as they were before their last change, since the last look at them failed. Whoever
   * searches the vault looks again, also where nothing seems to have changed: else they would stay in doubt.
   */
  readonly outdated = new Set<string>();

  /** True when that is new. */
  add(path: string, kind: UnreadableEntry["kind"], error: unknown): boolean {
    const reason = messageOf(error);
    const known = this.entries.get(path);
    if (known?.kind === kind && known.reason === reason) return false;
    this.entries.set(path, { ...buildAssetMeta(path, 0), kind, reason });
    this.changed();
    return true;
  }

  /** It was read, or is gone. True when that is new. */
  remove(path: string): boolean {
    if (!this.entries.delete(path)) return false;
    this.changed();
    return true;
  }

  removeFolder(folder: string): void {
    for (const { path } of this.listed) if (isInFolder(path, folder)) this.remove(path);
  }

  /** The same list until something changes. */
  list(): readonly UnreadableEntry[] {
    return this.listed;
  }

  clear(): void {
    this.entries.clear();
    this.outdated.clear();
    this.changed();
  }

  private changed(): void {
    this.listed = [...this.entries.values()];
  }
}
