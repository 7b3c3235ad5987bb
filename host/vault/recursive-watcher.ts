import fs from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { LetterCase, StoredNames } from "../../shared/fs/node/letter-case";
import { type EntryStats, isMissing, lstatMany } from "../../shared/fs/node/lstat-many";
import { isLeftBehind } from "../../shared/fs/node/vault-tree";
import { folderOf, isInFolder, joinPath } from "../../shared/fs/paths";
import type { VaultWatchEvent } from "../../shared/fs/types";
import { DEFAULT_WRITE_STABILITY_THRESHOLD_MS } from "../../shared/fs/write-stability";

/** Hears that something happened at `name`, relative to the watched folder. `null` when the system doesn't say where. */
export type NoticeListener = (name: string | null, mayBeFolder: boolean) => void;

/** Watches one folder; the answer ends that. `failed` is called when the system gives up on it. */
export type WatchFactory = (folder: string, notice: NoticeListener, failed: () => void) => () => void;

export interface RecursiveWatcherOptions {
  readonly watchFactory?: WatchFactory;
  /** Whether one watch covers everything below its folder. */
  readonly watchesTrees?: boolean;
  readonly settleMs?: number;
  readonly rootCheckMs?: number;
  /** Whether the system tells of every change below a folder, whoever makes it. */
  readonly hearsAll?: (root: string) => boolean;
  readonly rescanMs?: number;
  /** Whether nobody wants to hear of a path, nor of what is below it. No watch is spent on it. */
  readonly leavesOut?: (name: string) => boolean;
  /**
   * Files that the application has written, until they have come to rest. Who knows of them hears that they are gone, also
   * when nobody has seen them here.
   */
  readonly written?: Set<string>;
}

/** How long until a tree is compared again of which not all changes are told. */
const RESCAN_MS = 30_000;
/** After a comparison that took ten seconds, as over a slow line, the next one waits for two minutes. */
const REST_FACTOR = 12;
/** How often to see whether the watched folder is still the same. No watch tells when a disk is mounted there. */
const ROOT_CHECK_MS = 5_000;

/**
 * Linux has no watch for a whole tree, and the stand-in that Node offers loses a file after its first atomic
 * replace. So each folder there has a watch of its own.
 */
const WATCHES_TREES = process.platform !== "linux";

/**
 * File systems of Linux that lie on other computers, by the numbers that the system has for them: SMB, NFS, 9P, Ceph,
 * VirtualBox, and what programs provide. Nobody tells of what is changed there.
 */
const ELSEWHERE = new Set([0xff534d42, 0xfe534d42, 0x517b, 0x6969, 0x01021997, 0x00c36400, 0x786f4256, 0x65735546]);

function isOnThisComputer(root: string): boolean {
  try {
    return process.platform !== "linux" || !ELSEWHERE.has(fs.statfsSync(root).type);
  } catch {
    return true;
  }
}

export const defaultWatchFactory: WatchFactory = (folder, notice, failed) => {
  const watch = fs.watch(folder, { recursive: WATCHES_TREES }, (type, name) => notice(name, type === "rename"));
  watch.on("error", failed);
  return () => watch.close();
};

/**
 * Reports every file below a folder that was created, changed or removed, once it has come to rest, and folders that
 * come empty or go.
 */
export class RecursiveWatcher {
  constructor(private readonly options: RecursiveWatcherOptions = {}) {}

  /**
   * Answers when every file there is known, so that no later change is missed. Paths of events start at `root`, in
   * the Unicode form in which they are stored.
   */
  async subscribe(root: string, listener: (event: VaultWatchEvent) => void): Promise<() => void> {
    const watch = new TreeWatch(root, listener, this.options);
    try {
      await watch.start();
    } catch (error) {
      watch.end();
      throw error;
    }
    return () => watch.end();
  }
}

interface FileRecord {
  readonly size: number;
  readonly mtimeMs: number;
  /** Some programs put the other time back, and two files of one size may exchange their names. */
  readonly ctimeMs: number;
}

interface FolderWatch {
  /** Tells a folder from another that took its place; `null` when its watch can't be relied on. */
  readonly ino: number | null;
  readonly close: () => void;
}

/** What a look at the disk has found below some path. */
interface Findings {
  readonly files: Map<string, FileRecord>;
  /** Folders that couldn't be read; what was known below them stays as it is. */
  readonly unreadable: string[];
}

/** The files that are known, by folder: there are far fewer of those to go through when one has moved. */
class FileRecords {
  private readonly folders = new Map<string, Map<string, FileRecord>>();

  get(file: string): FileRecord | undefined {
    return this.folders.get(folderOf(file))?.get(file);
  }

  set(file: string, record: FileRecord): void {
    const folder = folderOf(file);
    const files = this.folders.get(folder) ?? new Map<string, FileRecord>();
    this.folders.set(folder, files.set(file, record));
  }

  delete(file: string): void {
    const folder = folderOf(file);
    const files = this.folders.get(folder);
    if (files?.delete(file) && files.size === 0) this.folders.delete(folder);
  }

  atOrBelow(start: string): string[] {
    const found = this.get(start) ? [start] : [];
    for (const [folder, files] of this.folders) {
      if (isInFolder(folder, start)) for (const file of files.keys()) found.push(file);
    }
    return found;
  }

  clear(): void {
    this.folders.clear();
  }
}

class TreeWatch {
  private readonly files = new FileRecords();
  private readonly folders = new Map<string, FolderWatch>();
  /** When each changing path comes to rest, the earliest first: the wait is the same for all. */
  private readonly settling = new Map<string, number>();
  /** Names that have appeared or gone, until somebody has looked what they are. */
  private readonly newNames = new Set<string>();
  private timer: NodeJS.Timeout | null = null;
  private rescan: NodeJS.Timeout | null = null;
  /** Everything that looks at the disk, one piece after another. */
  private work: Promise<void> = Promise.resolve();
  private rootStats: fs.Stats | null = null;
  private rootCheck: NodeJS.Timeout | undefined;
  /** The disk is pulled out, and the watches on it are dead. */
  private away = false;
  private ended = false;

  private letterCase: LetterCase;
  private readonly watchFactory: WatchFactory;
  private readonly watchesTrees: boolean;
  private readonly settleMs: number;
  private readonly rootCheckMs: number;
  private readonly hearsAll: boolean;
  private readonly rescanMs: number;
  private readonly leavesOut: (name: string) => boolean;
  private readonly written: Set<string>;

  constructor(
    private readonly root: string,
    private readonly listener: (event: VaultWatchEvent) => void,
    options: RecursiveWatcherOptions,
  ) {
    this.letterCase = new LetterCase(root);
    this.watchFactory = options.watchFactory ?? defaultWatchFactory;
    this.watchesTrees = options.watchesTrees ?? WATCHES_TREES;
    this.settleMs = options.settleMs ?? DEFAULT_WRITE_STABILITY_THRESHOLD_MS;
    this.rootCheckMs = options.rootCheckMs ?? ROOT_CHECK_MS;
    this.hearsAll = (options.hearsAll ?? isOnThisComputer)(root);
    this.rescanMs = options.rescanMs ?? RESCAN_MS;
    this.leavesOut = options.leavesOut ?? (() => false);
    this.written = options.written ?? new Set();
  }

  async start(): Promise<void> {
    this.rootStats = fs.lstatSync(this.root);
    const { files } = await this.look("", this.rootStats);
    for (const [file, record] of files) this.files.set(file, record);
    this.checkRootLater();
  }

  end(): void {
    this.ended = true;
    clearTimeout(this.rootCheck);
    if (this.timer) clearTimeout(this.timer);
    if (this.rescan) clearTimeout(this.rescan);
    for (const folder of this.folders.values()) folder.close();
    this.folders.clear();
    this.files.clear();
    this.settling.clear();
  }

  /** Something happened at a path: its wait starts anew. */
  private touch(changed: string): void {
    if (this.ended) return;
    // Moves it to the end.
    this.settling.delete(changed);
    this.settling.set(changed, performance.now() + this.settleMs);
    this.timer ??= setTimeout(() => this.settle(), this.settleMs);
  }

  private settle(): void {
    const now = performance.now();
    const rested: string[] = [];
    let next: number | undefined;
    for (const [changed, due] of this.settling) {
      // Timers may fire a little early.
      if (due > now + 1) {
        next = due;
        break;
      }
      rested.push(changed);
    }
    for (const changed of rested) this.settling.delete(changed);
    this.timer = next === undefined ? null : setTimeout(() => this.settle(), next - now);
    if (rested.length > 0) this.queue(() => this.compare(rested));
  }

  private queue(piece: () => Promise<void>): void {
    this.work = this.work.then(async () => {
      if (!this.ended) await piece();
    });
    // What couldn't be looked at is as it was known; the next notice brings another look.
    this.work = this.work.catch(() => {});
  }

  /** Brings the records of rested paths in line with the disk and reports the differences. */
  private async compare(rested: readonly string[]): Promise<void> {
    const found = await this.examine(rested);
    const missing = rested.filter((_, index) => !found[index]);
    if (missing.length > 0 && !this.rootStands()) return;
    const back = await this.whichAreBack(missing);
    for (const [index, stats] of found.entries()) {
      const changed = rested[index] as string;
      if (stats instanceof Error || back.has(changed)) continue;
      if (stats?.isDirectory() || this.folders.has(changed)) await this.compareTree(changed, stats);
      else this.update(changed, stats?.isFile() ? recordOf(stats) : null);
    }
  }

  /**
   * A disk may be away for just the moment of a look, and back by the time somebody asks for it. So what was missing is
   * looked for again. What is there then has its turn once more, and the watches may be dead.
   */
  private async whichAreBack(missing: readonly string[]): Promise<ReadonlySet<string>> {
    const found = await this.examine(missing);
    const back = new Set(missing.filter((_, index) => found[index]));
    for (const each of back) this.touch(each);
    if (back.size > 0) this.away = true;
    return back;
  }

  /** What is at these paths. Where letter case is ignored, an entry that was renamed is still found by its old name. */
  private async examine(paths: readonly string[]): ReturnType<typeof lstatMany> {
    const found = await lstatMany(paths.map((each) => path.join(this.root, each)));
    if (!(await this.letterCase.isIgnored())) return found;
    const stored = new StoredNames(this.root);
    return Promise.all(
      found.map(async (stats, index) => (stats && !(await stored.has(paths[index] as string)) ? null : stats)),
    );
  }

  private async compareTree(folder: string, stats: EntryStats | null): Promise<void> {
    const wasFolder = this.folders.has(folder);
    const { files, unreadable } = await this.look(folder, stats);
    if (this.ended || !this.rootStands()) return;
    const gone = this.files
      .atOrBelow(folder)
      .filter((known) => !files.has(known) && !unreadable.some((closed) => isInFolder(known, closed)));
    const back = await this.whichAreBack(gone);
    for (const known of gone) if (!this.settling.has(known) && !back.has(known)) this.update(known, null);
    for (const [file, record] of files) if (!this.settling.has(file)) this.update(file, record);
    if (folder === "") return;
    // That a folder came is told by its files, if it has any.
    if (stats && files.size === 0 && unreadable.length === 0) this.listener({ type: "created", path: folder });
    if (!stats && wasFolder) this.listener({ type: "deleted", path: folder });
  }

  private update(file: string, now: FileRecord | null): void {
    const before = this.files.get(file);
    if (now) this.files.set(file, now);
    else this.files.delete(file);
    const isKnown = this.written.delete(file) || before !== undefined;
    if (this.ended || (!isKnown && !now)) return;
    if (before && now && this.areSame(before, now)) return;
    this.listener({ type: !now ? "deleted" : before ? "modified" : "created", path: file });
  }

  /** Storages that don't tell of every change are compared as a whole, and some name another time at each look. */
  private areSame(before: FileRecord, now: FileRecord): boolean {
    const isTouched = this.hearsAll && before.ctimeMs !== now.ctimeMs;
    return before.size === now.size && before.mtimeMs === now.mtimeMs && !isTouched;
  }

  /** A new name may be a folder, which must be watched at once: what is put into it may still be changing. */
  private discover(name: string): void {
    if (this.newNames.size === 0) {
      this.queue(async () => {
        const names = [...this.newNames];
        this.newNames.clear();
        const found = await this.examine(names);
        for (const [index, stats] of found.entries()) {
          const folder = names[index] as string;
          if (!stats || stats instanceof Error || !stats.isDirectory()) continue;
          if (this.folders.get(folder)?.ino === stats.ino) continue;
          const { files } = await this.look(folder, stats);
          for (const file of files.keys()) this.touch(file);
        }
      });
    }
    this.newNames.add(name);
  }

  /** Finds the files at and below a path, watching each folder before it is read. */
  private async look(start: string, startStats: EntryStats | null): Promise<Findings> {
    const findings: Findings = { files: new Map(), unreadable: [] };
    const started = performance.now();
    const visit = async (folder: string, stats: EntryStats): Promise<void> => {
      if (this.ended) return;
      this.watch(folder, stats.ino);
      let names: string[];
      try {
        names = await readdir(path.join(this.root, folder));
      } catch (error) {
        if (!isMissing(error)) findings.unreadable.push(folder);
        return;
      }
      const found = await lstatMany(names.map((name) => path.join(this.root, folder, name)));
      const below: [name: string, stats: EntryStats][] = [];
      for (const [index, entry] of found.entries()) {
        const name = joinPath(folder, names[index] as string);
        if (this.leavesOut(name)) continue;
        if (entry instanceof Error) findings.unreadable.push(name);
        else if (entry?.isDirectory()) below.push([name, entry]);
        else if (entry?.isFile()) findings.files.set(name, recordOf(entry));
      }
      // One after another: the host answers the window in between.
      for (const [name, each] of below) await visit(name, each);
    };

    if (startStats?.isDirectory()) await visit(start, startStats);
    else {
      this.unwatch(start);
      if (startStats?.isFile()) findings.files.set(start, recordOf(startStats));
    }
    if (start === "" && !this.hearsAll) this.rescanLater((performance.now() - started) * REST_FACTOR);
    return findings;
  }

  private watch(folder: string, ino: number): void {
    const known = this.folders.get(folder);
    if (known?.ino === ino) return;
    if (known && known.ino !== null) this.distrust(folder);
    if (this.watchesTrees && folder !== "") {
      this.folders.set(folder, { ino, close: () => {} });
      return;
    }
    const notice: NoticeListener = (name, mayBeFolder) => {
      if (this.ended) return;
      if (name === null) return this.touch(folder);
      const changed = joinPath(folder, name.split(path.sep).join("/"));
      if (this.leavesOut(changed)) return;
      this.touch(changed);
      if (!mayBeFolder) return;
      this.discover(changed);
      // This is also how a folder tells that it was moved or removed itself. What else its old watch had to say is
      // lost, so the whole folder is compared.
      if (name === path.basename(path.join(this.root, folder))) {
        this.distrust(folder);
        this.touch(folder);
        this.discover(folder);
      }
    };
    try {
      const close = this.watchFactory(path.join(this.root, folder), notice, () => {
        this.distrust(folder);
        this.rescanLater();
      });
      this.folders.set(folder, { ino, close });
    } catch {
      // Gone already, or the system allows no more watches.
      this.folders.set(folder, { ino: null, close: () => {} });
      this.rescanLater();
    }
  }

  private unwatch(folder: string): void {
    this.distrust(folder);
    for (const watched of this.folders.keys()) if (isInFolder(watched, folder)) this.folders.delete(watched);
  }

  /** The next look at the folder, and at those below it, watches them anew. */
  private distrust(folder: string): void {
    for (const [watched, { close }] of this.folders) {
      if (!isInFolder(watched, folder)) continue;
      close();
      // It stays known as a folder: when it turns out to be gone, so is every file in it.
      this.folders.set(watched, { ino: null, close: () => {} });
    }
  }

  private rescanLater(rest = 0): void {
    if (this.ended) return;
    const compareAll = () => {
      this.rescan = null;
      this.touch("");
    };
    this.rescan ??= setTimeout(compareAll, Math.max(rest, this.rescanMs));
  }

  private checkRootLater(): void {
    if (this.ended) return;
    this.rootCheck = setTimeout(() => {
      this.checkRoot()
        .catch(() => {})
        .then(() => this.checkRootLater());
    }, this.rootCheckMs);
    this.rootCheck.unref();
  }

  /** Goes on watching when the disk is back, or another folder was put in the place of this one. */
  private async checkRoot(): Promise<void> {
    const now = await lstat(this.root).catch(() => null);
    const isSame = now?.ino === this.rootStats?.ino && now?.dev === this.rootStats?.dev;
    if (!isSame) this.away = true;
    if (!this.away || !now?.isDirectory()) return;
    if (!isSame && isLeftBehind(await readdir(this.root))) return;
    this.away = false;
    this.rootStats = now;
    this.letterCase = new LetterCase(this.root);
    this.distrust("");
    this.touch("");
  }

  /** With its disk pulled out, a vault isn't a vault whose files were deleted. */
  private rootStands(): boolean {
    try {
      const { ino, dev } = fs.lstatSync(this.root);
      if (ino === this.rootStats?.ino && dev === this.rootStats.dev) return true;
    } catch {
      // Nothing is there at all.
    }
    // It may be back before the next look at it. What has changed, and which watches are dead, is found then.
    this.away = true;
    return false;
  }
}

function recordOf({ size, mtimeMs, ctimeMs }: EntryStats): FileRecord {
  return { size, mtimeMs, ctimeMs };
}
