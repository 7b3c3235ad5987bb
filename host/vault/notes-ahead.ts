import { readdir } from "node:fs/promises";
import path from "node:path";
import type { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { prepareToLook } from "../../shared/fs/node/lstat-many";
import { isMarkdownPath, joinPath } from "../../shared/fs/paths";
import { MAX_READ_MANY_PATHS, type VaultBytes } from "../../shared/fs/types";
import { Turns } from "./turns";

/** As many groups as there are threads to read them, and one that waits for each. */
const GROUPS_AT_ONCE = 8;
/** Disks that keep whole seconds can't tell whether a file has changed again since it was read. */
const SETTLED_MS = 3_000;
/** Nobody asks for them any more: the window has found an index, or has read the notes itself. */
const KEPT_MS = 60_000;

/** What was made of some files, once it is there. */
interface Group {
  readonly isRead: Promise<void>;
  summaries: readonly (VaultBytes | null)[];
}

/**
 * Takes apart the notes of a vault that has no index yet, while its window still opens. The window compares each with
 * what it finds on the disk then, and has changed ones read again.
 */
export class NotesAhead {
  private readonly places = new Map<string, { readonly group: Group; readonly at: number }>();
  private readonly turns = new Turns(GROUPS_AT_ONCE);
  private isOver = false;

  constructor(private readonly fs: HostVaultFs) {}

  /** Resolves once everything is read. */
  async start(): Promise<void> {
    setTimeout(() => this.end(), KEPT_MS).unref();
    prepareToLook();
    const settled = Date.now() - SETTLED_MS;
    const groups: Group[] = [];
    const notes: string[] = [];
    const read = () => groups.push(this.read(notes.splice(0), settled));
    // In the order in which the window asks for them, or it would wait for nearly all before it gets the first.
    const folders = [""];
    for (const folder of folders) {
      if (this.isOver) break;
      // Names are enough: the threads look at each file that they read, and pass over what is none of the vault's.
      const entries = await readdir(path.join(this.fs.root, folder), { withFileTypes: true }).catch(() => []);
      for (const entry of entries) {
        if (/^(?:\.|node_modules$)/.test(entry.name)) continue;
        const place = joinPath(folder, entry.name.normalize("NFC"));
        if (entry.isDirectory()) folders.push(place);
        else if (entry.isFile() && isMarkdownPath(place)) notes.push(place);
        if (notes.length === MAX_READ_MANY_PATHS) read();
      }
    }
    read();
    await Promise.all(groups.map(({ isRead }) => isRead));
  }

  /** Each is given once. `null` for those that nobody has read. */
  async take(paths: readonly string[]): Promise<(VaultBytes | null)[]> {
    const taken = paths.map((path) => this.places.get(path));
    for (const path of paths) this.places.delete(path);
    await Promise.all(new Set(taken.map((place) => place?.group.isRead)));
    return taken.map((place) => place?.group.summaries[place.at] ?? null);
  }

  end(): void {
    this.isOver = true;
    this.places.clear();
  }

  private read(paths: readonly string[], settled: number): Group {
    const reading = this.turns.run(async () =>
      this.isOver ? null : this.fs.summarizeManyAsJson(paths, settled).catch(() => null),
    );
    const keep = (summaries: Group["summaries"] | null) => {
      group.summaries = summaries ?? [];
    };
    const group: Group = { isRead: reading.then(keep), summaries: [] };
    for (const [at, path] of paths.entries()) this.places.set(path, { group, at });
    return group;
  }
}
