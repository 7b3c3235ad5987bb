import type { VaultWatchEvent } from "../../../shared/fs/types";
import { canonicalPath, isTemporaryPath } from "./path-rules";
import type { ObservedChange } from "./ports";

/**
 * What a watcher reported, until it is taken in: each path once, in the order of its first event. A rename stands at
 * the new path, and whatever follows, its old path is looked at too.
 */
export class ChangeQueue {
  private changes = new Map<string, ObservedChange>();

  get size(): number {
    return this.changes.size;
  }

  add(event: VaultWatchEvent): void {
    if (event.type !== "renamed") {
      this.addChange(canonicalPath(event.path), event.type);
      return;
    }
    const [from, to] = [canonicalPath(event.from), canonicalPath(event.to)];
    // Programs write a file under another name first, and may move the old one out of the way.
    if (isTemporaryPath(from)) this.addChange(to, "modified");
    else if (isTemporaryPath(to)) this.addChange(from, "deleted");
    else this.addRename(from, to);
  }

  /** Puts a path back that nothing else was reported of. */
  addAgain(path: string): void {
    if (!this.changes.has(path)) this.changes.set(path, "modified");
  }

  /** Hands everything over and starts anew. */
  take(): Map<string, ObservedChange> {
    const { changes } = this;
    this.changes = new Map();
    return changes;
  }

  private addChange(path: string, change: "created" | "modified" | "deleted"): void {
    if (isTemporaryPath(path)) return;
    // The text of a moved file is read in any case.
    if (typeof this.changes.get(path) !== "object" || change === "deleted") this.replace(path, change);
  }

  private addRename(from: string, to: string): void {
    const queued = this.changes.get(from);
    const origin = typeof queued === "object" ? queued.renamed.from : from;
    this.changes.delete(from);
    if (origin !== from) this.changes.set(from, "deleted");
    this.replace(to, origin === to ? "modified" : { renamed: { from: origin, to } });
  }

  private replace(path: string, change: ObservedChange): void {
    const old = this.changes.get(path);
    this.changes.set(path, change);
    if (typeof old === "object" && !this.changes.has(old.renamed.from)) this.changes.set(old.renamed.from, "deleted");
  }
}
