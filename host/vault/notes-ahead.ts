import type { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { isMarkdownPath } from "../../shared/fs/paths";
import { MAX_READ_MANY_PATHS, MAX_SUMMARIZED_FILE_BYTES, type VaultBytes } from "../../shared/fs/types";
import { Turns } from "./turns";

/** As many groups as there are threads to read them, and one that waits for each. */
const GROUPS_AT_ONCE = 8;
/** Disks that keep whole seconds can't tell whether a file has changed again since it was read. */
const SETTLED_MS = 3_000;
/** Nobody asks for them any more: the window has found an index, or has read the notes itself. */
const KEPT_MS = 60_000;

/**
 * Takes apart the notes of a vault that has no index yet, while its window still opens. The window compares each with
 * what it finds on the disk then, and has changed ones read again.
 */
export class NotesAhead {
  private readonly summaries = new Map<string, Promise<VaultBytes | null>>();
  private readonly turns = new Turns(GROUPS_AT_ONCE);
  private isOver = false;

  constructor(private readonly fs: HostVaultFs) {}

  /** Resolves once everything is read. */
  async start(): Promise<void> {
    setTimeout(() => this.end(), KEPT_MS).unref();
    const settled = Date.now() - SETTLED_MS;
    const reads: Promise<unknown>[] = [];
    let group: string[] = [];
    const folders = [""];
    for (let folder = folders.pop(); folder !== undefined && !this.isOver; folder = folders.pop()) {
      for await (const { kind, path, size, modifiedAt } of this.fs.list(folder)) {
        if (/(?:^|\/)(?:\.|node_modules$)/.test(path)) continue;
        if (kind === "dir") folders.push(path);
        else if (isMarkdownPath(path) && size <= MAX_SUMMARIZED_FILE_BYTES && modifiedAt < settled) {
          group.push(path);
        }
        if (group.length < MAX_READ_MANY_PATHS) continue;
        reads.push(this.read(group));
        group = [];
      }
    }
    await Promise.all([...reads, this.read(group)]);
  }

  /** Each is given once. `null` for those that nobody has read. */
  async take(paths: readonly string[]): Promise<(VaultBytes | null)[]> {
    const taken = paths.map((path) => this.summaries.get(path) ?? null);
    for (const path of paths) this.summaries.delete(path);
    return Promise.all(taken);
  }

  end(): void {
    this.isOver = true;
    this.summaries.clear();
  }

  private read(paths: readonly string[]): Promise<unknown> {
    const all = this.turns.run(async () => (this.isOver ? null : this.fs.summarizeManyAsJson(paths)));
    for (const [at, path] of paths.entries()) {
      this.summaries.set(
        path,
        all.then((summaries) => summaries?.[at] ?? null),
      );
    }
    return all;
  }
}
