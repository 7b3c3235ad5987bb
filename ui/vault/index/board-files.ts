import { isHiddenVaultPath, isInFolder } from "../../../shared/fs/paths";
import { sidecarKindOf } from "../fs/classification";
import { isTemporaryPath } from "./path-rules";

/**
 * The files that hold canvases and drawings. Nearly each belongs to a note; this tells which others are there, as
 * another program leaves them. It isn't kept between two runs: the first look at the vault fills it.
 */
export class BoardFiles {
  private readonly modifiedAt = new Map<string, number>();

  /** Takes in a file that is there. True for a canvas or a drawing that wasn't known. */
  see(path: string, modifiedAt: number): boolean {
    if (!isBoardFile(path)) return false;
    const isNew = !this.modifiedAt.has(path);
    this.modifiedAt.set(path, modifiedAt);
    return isNew;
  }

  /** True for one that was known. */
  forget(path: string): boolean {
    return this.modifiedAt.delete(path);
  }

  forgetFolder(folder: string): void {
    for (const path of [...this.modifiedAt.keys()]) if (isInFolder(path, folder)) this.modifiedAt.delete(path);
  }

  /** Each path with the time of its last change. */
  entries(): Iterable<readonly [path: string, modifiedAt: number]> {
    return this.modifiedAt;
  }

  clear(): void {
    this.modifiedAt.clear();
  }
}

function isBoardFile(path: string): boolean {
  const kind = sidecarKindOf(path);
  return (kind === "canvas" || kind === "drawing") && !isHiddenVaultPath(path) && !isTemporaryPath(path);
}
