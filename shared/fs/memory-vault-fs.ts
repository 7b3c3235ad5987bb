import { sha256Hex } from "../json/digest";
import { atomicWrite } from "./atomic-write";
import {
  alreadyExistsError,
  fileChangedError,
  fileNotFoundError,
  PathIdentityError,
  readCancelledError,
} from "./errors";
import { fileNameOf, folderOf, MAX_COMPONENT_BYTES, utf8Length } from "./paths";
import type {
  IVaultFs,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
  VaultWriterGrant,
} from "./types";

/** One thing a storage does at once. A write takes several. */
export interface MemoryFsStep {
  /** Counts from 1 over the life of the port. */
  readonly index: number;
  readonly operation: string;
  readonly path: string;
}

export interface MemoryVaultFsOptions {
  /** Finds entries under any letter case, as the usual volumes of Windows and macOS do. */
  readonly caseFolding?: boolean;
  /** Renames files by writing a copy in place and deleting the source. */
  readonly renameCopies?: boolean;
  /** The time that written files get. */
  readonly now?: () => number;
}

type Node =
  | { readonly kind: "dir"; readonly path: string; readonly createdAt: number }
  | ({ readonly kind: "file"; readonly path: string; readonly bytes: VaultBytes } & Traits);

type Traits = Required<Pick<VaultFsStat, "modifiedAt" | "changedAt" | "inode" | "createdAt">>;

/** What outlives a process: the stored entries by their key, and whether a writer holds the vault. */
interface Disk {
  readonly nodes: WatchedNodes;
  writer: symbol | null;
}

class WatchedNodes extends Map<string, Node> {
  /** The last time that a file changed. */
  changedAt = 0;
  /** The last number that a file has got. */
  inode = 0;
  /** That of the last file which another one has replaced. */
  free: number | undefined;
  /** How many folders were made. */
  folders = 0;
  onFile: (path: string) => void = () => {};

  override set(key: string, node: Node): this {
    super.set(key, node);
    if (node.kind === "file") this.onFile(node.path);
    return this;
  }

  override delete(key: string): boolean {
    const node = this.get(key);
    const isDeleted = super.delete(key);
    if (node?.kind === "file") this.onFile(node.path);
    return isDeleted;
  }
}

/** A vault in memory, for tests: it keeps every rule of the port and can fail or stop at any step. */
export class MemoryVaultFs implements IVaultFs {
  /** Runs before every step; what it throws fails the step, and a promise that never settles stops the port. */
  beforeStep: ((step: MemoryFsStep) => void | Promise<void>) | null = null;
  /** How many steps were taken so far. */
  steps = 0;
  private disk: Disk = { nodes: new WatchedNodes(), writer: null };

  constructor(
    files: Readonly<Record<string, string | Uint8Array>> = {},
    private readonly options: MemoryVaultFsOptions = {},
  ) {
    for (const [path, content] of Object.entries(files)) this.putFile(path, toBytes(content));
  }

  /** Fails one step from now: the next for 1, the one after it for 2. */
  failAt(step: number, error: Error = new Error("The storage failed.")): void {
    const failing = this.steps + step;
    this.beforeStep = ({ index }) => {
      if (index === failing) throw error;
    };
  }

  /** Ends the process, as it were, before one step from now. The answer resolves when that has happened. */
  stopAt(step: number): Promise<void> {
    const last = this.steps + step;
    return new Promise((stopped) => {
      this.beforeStep = ({ index }) => {
        if (index < last) return;
        stopped();
        return new Promise(() => {});
      };
    });
  }

  /** The port of the next process over the same files. */
  restart(options: MemoryVaultFsOptions = this.options): MemoryVaultFs {
    const next = new MemoryVaultFs({}, options);
    next.disk = { nodes: this.disk.nodes, writer: null };
    return next;
  }

  /** Hears at once of each file that comes, changes or goes, whoever did it and through whichever port. */
  watch(listener: (path: string) => void): void {
    this.disk.nodes.onFile = listener;
  }

  /**
   * Writes a file as another program does: at once, and without a step. Some give it a time of their own. Refuses a name
   * under which it would lie elsewhere, since its folder has another letter case.
   */
  put(path: string, content: string | Uint8Array, modifiedAt?: number): void {
    this.checkIdentity("write", path);
    const present = this.find(path);
    this.putFile(path, toBytes(content), modifiedAt, present?.kind === "file" ? present : undefined);
  }

  /**
   * The same for a program that puts a new file in the place of the one before. As on some disks, it gets the number of the last
   * file that was replaced like this.
   */
  replace(path: string, content: string): void {
    const { nodes } = this.disk;
    const present = this.find(path);
    const inode = nodes.free ?? ++nodes.inode;
    if (present?.kind === "file") nodes.free = present.inode;
    this.putFile(path, toBytes(content), undefined, { inode });
  }

  /** Every file with its content as text, in the order of their paths. */
  texts(): Record<string, string> {
    const files = [...this.disk.nodes.values()].filter((node) => node.kind === "file");
    files.sort((a, b) => (a.path < b.path ? -1 : 1));
    return Object.fromEntries(files.map((file) => [file.path, new TextDecoder().decode(file.bytes)]));
  }

  async *list(folder: string, options: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    await this.step("list", folder);
    const parent = normalize(folder);
    if (parent !== "" && this.find(parent)?.kind !== "dir") throw fileNotFoundError(folder);
    const prefix = parent === "" ? "" : `${parent}/`;
    // Parents are stored before what they hold.
    for (const node of [...this.disk.nodes.values()]) {
      if (!node.path.startsWith(prefix)) continue;
      if (options.recursive || !node.path.includes("/", prefix.length)) yield { path: node.path, ...statOf(node) };
    }
  }

  walk(root = ""): AsyncGenerator<VaultFsEntry> {
    return this.list(root, { recursive: true });
  }

  async read(path: string): Promise<VaultBytes> {
    await this.step("read", path);
    const node = this.find(path);
    if (node?.kind !== "file") throw fileNotFoundError(path);
    return node.bytes.slice();
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) {
      throw new TypeError("maxBytes must be a non-negative safe integer");
    }
    if (signal?.aborted) throw readCancelledError();
    const node = this.find(path);
    if (node?.kind === "file" && node.bytes.length > maxBytes) {
      throw new RangeError(`File exceeds the ${maxBytes}-byte read limit`);
    }
    const bytes = await this.read(path);
    if (signal?.aborted) throw readCancelledError();
    return bytes;
  }

  async writeNew(path: string, bytes: Uint8Array): Promise<void> {
    await this.step("writeNew", path);
    this.checkIdentity("write", path);
    if (this.find(path)) throw alreadyExistsError();
    this.putFile(path, toBytes(bytes));
  }

  async write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    this.checkIdentity("write", path);
    const steps = {
      rename: (from: string, to: string) => this.rename(from, to, condition),
      delete: (temp: string) => this.delete(temp),
    };
    await atomicWrite(steps, (temp, data) => this.rawWrite(temp, data), path, bytes);
  }

  /** Grows the file step by step, as a real storage does. */
  async rawWrite(path: string, bytes: Uint8Array): Promise<void> {
    this.checkIdentity("write", path);
    for (const length of new Set([0, bytes.length >> 1, bytes.length])) {
      await this.step("rawWrite", path);
      this.putFile(path, toBytes(bytes.subarray(0, length)));
    }
  }

  async delete(path: string, condition?: VaultCondition): Promise<void> {
    await this.step("delete", path);
    const node = this.find(path);
    if (node?.kind === "dir") throw new Error(`Not a file: ${path}`);
    if (!node) return;
    this.checkCondition(path, condition);
    this.disk.nodes.delete(this.key(path));
  }

  async mkdir(path: string): Promise<void> {
    await this.step("mkdir", path);
    this.checkIdentity("write", path);
    this.putFolder(normalize(path));
  }

  async deleteDir(path: string, options: VaultDeleteDirOptions = {}): Promise<void> {
    if (normalize(path) === "") throw new Error("Cannot delete vault root");
    await this.step("deleteDir", path);
    const folder = this.find(path);
    if (!folder) return;
    if (folder.kind !== "dir") throw new Error(`Not a folder: ${path}`);
    const below = this.below(folder.path);
    if (below.length > 0 && !options.recursive) throw new Error(`Folder is not empty: ${path}`);
    for (const node of [folder, ...below]) this.disk.nodes.delete(this.key(node.path));
  }

  async rename(from: string, to: string, condition: VaultCondition & VaultMoveOptions = {}): Promise<void> {
    const source = this.checkMove("rename", from, to);
    if (source.kind !== "file") throw new Error(`Not a file: ${from}`);
    if (this.options.renameCopies) {
      this.checkCondition(to, condition);
      await this.rawWrite(to, source.bytes);
      await this.delete(from);
      return;
    }
    await this.step("rename", from);
    // Others may have come to the folder since.
    this.checkMove("rename", from, to);
    this.checkCondition(to, condition);
    if (condition.isNew && this.key(from) !== this.key(to) && this.find(to)) throw alreadyExistsError();
    if (this.key(from) !== this.key(to) && this.find(to)?.kind === "dir") throw new Error(`Not a file: ${to}`);
    // With what was written to it until this step.
    const present = this.find(from);
    if (present?.kind !== "file") throw fileNotFoundError(from);
    const { bytes, modifiedAt } = present;
    // Fails where a file has the place of a folder, with the source still there.
    this.putFolder(folderOf(normalize(to)));
    this.disk.nodes.delete(this.key(from));
    this.putFile(to, bytes, modifiedAt, present);
  }

  async renameDir(from: string, to: string): Promise<void> {
    const folder = this.checkMove("rename-dir", from, to);
    await this.step("renameDir", from);
    const target = normalize(to);
    const sameKey = this.key(from) === this.key(to);
    if (folder.kind !== "dir") throw new Error(`Not a folder: ${from}`);
    if (target.startsWith(`${folder.path}/`)) throw new Error(`A folder can't move into itself: ${from}`);
    if (!sameKey && this.find(to) && (this.find(to)?.kind === "file" || this.below(target).length > 0)) {
      throw new Error(`Folder is not empty: ${to}`);
    }
    const moved = [folder, ...this.below(folder.path)];
    for (const node of moved) this.disk.nodes.delete(this.key(node.path));
    this.putFolder(target);
    for (const node of moved) {
      const path = target + node.path.slice(folder.path.length);
      this.disk.nodes.set(this.key(path), { ...node, path });
    }
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    await this.step("stat", path);
    if (normalize(path) === "") return { kind: "dir", size: 0, modifiedAt: 0 };
    const node = this.find(path);
    return node ? statOf(node) : null;
  }

  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const stats = new Map<string, VaultFsStat>();
    for (const path of paths) {
      const stat = await this.stat(path);
      if (stat) stats.set(path, stat);
    }
    return stats;
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  async acquireWriterGrant(): Promise<VaultWriterGrant | null> {
    await this.step("acquireWriterGrant", "");
    if (this.disk.writer) return null;
    const writer = Symbol("writer");
    this.disk.writer = writer;
    return {
      release: async () => {
        if (this.disk.writer === writer) this.disk.writer = null;
      },
    };
  }

  /** Counts one step and lets `beforeStep` fail or stop it. Public, so that a test can count steps of its own. */
  async step(operation: string, path: string): Promise<void> {
    await this.beforeStep?.({ index: ++this.steps, operation, path });
  }

  private key(path: string): string {
    const normal = normalize(path);
    return this.options.caseFolding ? normal.toLowerCase() : normal;
  }

  /** The entry of exactly this name; one that differs in letter case is no answer. */
  private find(path: string): Node | null {
    const node = this.disk.nodes.get(this.key(path));
    return node?.path === normalize(path) ? node : null;
  }

  private checkCondition(path: string, { replaces }: VaultCondition = {}): void {
    const node = this.find(path);
    if (replaces && (node?.kind !== "file" || sha256Hex(node.bytes) !== replaces.sha256)) throw fileChangedError();
  }

  private checkIdentity(operation: string, path: string): void {
    const segments = normalize(path).split("/");
    for (let length = 1; length <= segments.length; length++) {
      const requested = segments.slice(0, length).join("/");
      const actual = this.disk.nodes.get(this.key(requested));
      if (actual && actual.path !== requested) {
        throw new PathIdentityError({
          operation,
          requestedPath: path,
          actualPath: actual.path,
          message: `Vault ${operation} target differs in case or form from an existing entry: ${path}`,
        });
      }
    }
  }

  private checkMove(operation: "rename" | "rename-dir", from: string, to: string): Node {
    this.checkIdentity(operation, from);
    // A move may change the letter case of the entry itself.
    const movesCaseOnly = this.key(from) === this.key(to);
    this.checkIdentity(operation, movesCaseOnly ? folderOf(normalize(to)) : to);
    const source = this.find(from);
    if (!source) throw fileNotFoundError(from);
    return source;
  }

  private below(folder: string): Node[] {
    return [...this.disk.nodes.values()].filter((node) => node.path.startsWith(`${folder}/`));
  }

  private now(): number {
    return this.options.now?.() ?? Date.now();
  }

  private putFolder(path: string): void {
    if (path === "") return;
    this.putFolder(folderOf(path));
    const present = this.disk.nodes.get(this.key(path));
    if (present?.kind === "file") throw systemError("ENOTDIR", `Not a folder: ${path}`);
    if (!present) this.disk.nodes.set(this.key(path), { kind: "dir", path, createdAt: ++this.disk.nodes.folders });
  }

  private putFile(
    path: string,
    bytes: VaultBytes,
    modifiedAt = this.now(),
    { inode, createdAt }: Partial<Pick<Traits, "inode" | "createdAt">> = {},
  ): void {
    const normal = normalize(path);
    if (utf8Length(fileNameOf(normal)) > MAX_COMPONENT_BYTES)
      throw systemError("ENAMETOOLONG", `Name too long: ${path}`);
    this.putFolder(folderOf(normal));
    if (this.find(path)?.kind === "dir") throw new Error(`Not a file: ${path}`);
    // No two changes have the same time.
    this.disk.nodes.changedAt = Math.max(this.disk.nodes.changedAt + 1, this.now());
    if (inode === undefined) this.disk.nodes.inode += 1;
    const { changedAt } = this.disk.nodes;
    const traits = {
      ...{ modifiedAt, changedAt },
      ...{ inode: inode ?? this.disk.nodes.inode, createdAt: createdAt ?? changedAt },
    };
    this.disk.nodes.set(this.key(path), { kind: "file", path: normal, bytes, ...traits });
  }
}

function statOf(node: Node): VaultFsStat {
  if (node.kind === "dir") return { kind: "dir", size: 0, modifiedAt: 0, createdAt: node.createdAt };
  const { bytes, modifiedAt, changedAt, inode, createdAt } = node;
  return { kind: "file", size: bytes.length, modifiedAt, changedAt, inode, createdAt };
}

function systemError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

/** One entry, whichever Unicode form its name was typed in. */
function normalize(path: string): string {
  if (path !== "" && /(^|\/)\.{0,2}(\/|$)/.test(path)) {
    throw new TypeError("Vault path must be normalized and remain inside the vault.");
  }
  return path.normalize("NFC");
}

function toBytes(content: string | Uint8Array): VaultBytes {
  return typeof content === "string" ? new TextEncoder().encode(content) : new Uint8Array(content);
}
