import { keepLast } from "../../../../shared/keep-last";
import { changedBy } from "../../index/changed-by";
import type { VaultChange } from "../../index/changes";
import { notePath, pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";

/** So many files that have come or gone may still be halves of a move. */
const MAX_KEPT = 1000;

/**
 * Finds the files without an id that other programs move. The index only tells that one is gone, and that another one is new,
 * in either order. What is moved keeps its name and the time at which it was changed.
 */
export class BareFileMoves {
  private readonly gone = new Map<string, string>();
  private readonly come = new Map<string, FileKey>();

  /** What a change is as the second half of a move. All others stay as they are. */
  joined(change: VaultChange): VaultChange {
    const { kind, id, meta, origin } = change;
    const isHalf = kind !== "updated" && meta !== null && pathOfFileKey(id) !== null;
    if (!isHalf || changedBy(origin).kind !== "program") return change;
    const traits = `${meta.lastModified} ${meta.filename}`;
    if (kind === "created") keepLast(this.come, traits, id, MAX_KEPT);
    else keepLast(this.gone, traits, notePath(meta), MAX_KEPT);
    const [to, oldPath] = [this.come.get(traits), this.gone.get(traits)];
    if (to === undefined || oldPath === undefined) return change;
    this.come.delete(traits);
    this.gone.delete(traits);
    return { ...change, kind: "updated", id: to, oldPath };
  }

  clear(): void {
    this.come.clear();
    this.gone.clear();
  }
}
