import fs from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { vaultFolderGoneError } from "../errors";
import { joinPath, splitPath } from "../paths";
import { HeldFolder, missingError, realPathOfFile } from "./held-folder";
import { LetterCase } from "./letter-case";
import { codeOf, type EntryStats, isMissing, lstatMany } from "./lstat-many";

const open = promisify(fs.open);
const mkdir = promisify(fs.mkdir);
const readdir = promisify(fs.readdir);
const realpath = promisify(fs.realpath.native);

/** The path leads to an entry whose own path is another: through a link, or in other letter case. */
export class VaultPathIdentityError extends Error {
  override readonly name = "VaultPathIdentityError";

  /**
   * `vaultPath` is the folder or file that differs, which may lie above the one asked for. `actualPath` is how the entry
   * is spelled that has its name, or the name of a folder above.
   */
  constructor(
    readonly vaultPath: string,
    readonly actualPath: string | null = null,
  ) {
    super("Vault path does not match the exact on-disk path identity.");
  }
}

/** A name in a held folder. */
export interface FolderEntry {
  /** As stored, which may be another Unicode form of the name asked for. */
  readonly name: string;
  /** By which path to reach it. */
  readonly at: string;
  /** Of the entry itself, not of what a link leads to; `null` when nothing is there. */
  readonly stats: EntryStats | null;
}

export interface TreeEntry extends FolderEntry {
  readonly folder: HeldFolder;
}

/**
 * The folder of a vault, as seen by vault paths (NFC, "/" between the names, "" for the folder itself). A path
 * reaches the entry that is stored under exactly its names and nothing else: no link is followed, neither out of
 * the vault nor within it, also when somebody exchanges folders for links while an operation runs. Only the Unicode
 * form of a stored name doesn't matter.
 */
export class VaultTree {
  private letterCase: LetterCase;
  private rootStats: fs.Stats;

  /** `root` is a real path. */
  constructor(readonly root: string) {
    this.rootStats = fs.lstatSync(root);
    this.letterCase = new LetterCase(root);
  }

  get rootInode(): number {
    return this.rootStats.ino;
  }

  /** Runs `use` with the folder at `vaultPath`. `isListed` says that a listing has just shown it under this name. */
  async inFolder<T>(
    vaultPath: string,
    { isListed }: { readonly isListed?: boolean },
    use: (folder: HeldFolder) => Promise<T>,
  ): Promise<T> {
    const folder = await this.hold(vaultPath, false, isListed);
    try {
      return await use(folder);
    } finally {
      folder.close();
    }
  }

  /** Runs `use` with the entry at `vaultPath`, whether it exists or not. Its folder must exist, or is created. */
  async at<T>(
    vaultPath: string,
    options: { readonly createParents?: boolean; readonly anyCase?: boolean },
    use: (entry: TreeEntry) => Promise<T>,
  ): Promise<T> {
    const { subdir: parent, filename: name } = splitPath(vaultPath);
    const folder = await this.hold(parent, options.createParents === true);
    try {
      const found = await findEntry(folder, name);
      if (!found.stats) this.requireRoot();
      if (options.anyCase) await this.refuseLink(found, vaultPath);
      else await this.checkEntry(found, vaultPath, await this.namesIn(folder));
      const result = await use({ folder, ...found });
      // Tells a writer that its file is no longer where it was put.
      if (options.createParents) await this.check(await folder.realPath(), parent);
      return result;
    } finally {
      folder.close();
    }
  }

  /** What is stored in one folder under exactly these names; `null` for everything else. */
  atMany(folderPath: string, names: readonly string[]): Promise<(EntryStats | null)[]> {
    return this.inFolder(folderPath, {}, async (folder) => {
      const stored = await this.namesIn(folder);
      const statsOf = async (entry: FolderEntry, name: string) => {
        try {
          await this.checkEntry(entry, joinPath(folderPath, name), stored);
          return entry.stats;
        } catch (error) {
          if (isRefusal(error)) return null;
          throw error;
        }
      };
      const entries = await findEntries(folder, names);
      if (entries.some((entry) => !entry.stats)) this.requireRoot();
      return Promise.all(entries.map((entry, index) => statsOf(entry, names[index] as string)));
    });
  }

  /** Creates a folder with its missing parents. */
  async createFolder(vaultPath: string): Promise<void> {
    (await this.hold(vaultPath, true)).close();
  }

  /** Opens a file for reading. A pipe doesn't hold it up, a link isn't followed. */
  async openFile(vaultPath: string): Promise<number> {
    const flags = fs.constants.O_RDONLY | (fs.constants.O_NOFOLLOW ?? 0) | (fs.constants.O_NONBLOCK ?? 0);
    const direct = path.join(this.root, vaultPath);
    let handle: number;
    try {
      handle = await open(direct, flags);
    } catch (error) {
      // By this very path there is nothing, or a link. `at` finds other Unicode forms and tells links apart.
      if (!isMissing(error) && codeOf(error) !== "ELOOP") throw error;
      return this.at(vaultPath, {}, ({ at, stats }) => {
        if (!stats || stats.isSymbolicLink()) throw missingError(vaultPath);
        return open(at, flags);
      });
    }
    try {
      await this.check(await realPathOfFile(handle, direct), vaultPath);
      return handle;
    } catch (error) {
      fs.closeSync(handle);
      throw error;
    }
  }

  /** Refuses a path that names an existing entry in another letter case, on a volume where such names meet. */
  async checkSpelling(vaultPath: string): Promise<void> {
    if (vaultPath === "" || !(await this.ignoresCase())) return;
    let folder = this.root;
    for (const name of vaultPath.split("/")) {
      const names = await readdir(folder).catch(() => []);
      const stored = names.find((other) => other.normalize("NFC") === name);
      if (stored === undefined) {
        const folded = foldCase(name);
        const other = names.find((each) => foldCase(each) === folded);
        if (other === undefined) return;
        throw new VaultPathIdentityError(vaultPath, this.relative(path.join(folder, other)));
      }
      folder = path.join(folder, stored);
    }
  }

  /** Whether names that differ only in letter case meet in one entry. */
  ignoresCase(): Promise<boolean> {
    return this.letterCase.isIgnored();
  }

  private async hold(vaultPath: string, create: boolean, isListed = false): Promise<HeldFolder> {
    if (vaultPath === "") this.requireRoot();
    try {
      return await this.holdChecked(path.join(this.root, vaultPath), vaultPath, isListed);
    } catch (error) {
      if (!isMissing(error) || vaultPath === "") throw error;
    }
    // The folders above are looked at too, so that nobody learns through a link what exists outside.
    const { subdir: parent, filename: name } = splitPath(vaultPath);
    const above = await this.hold(parent, create);
    try {
      const found = await findEntry(above, name);
      if (!found.stats && create) {
        await mkdir(found.at).catch((error) => {
          if (codeOf(error) !== "EEXIST") throw error;
        });
        await above.flush();
      }
      return await this.holdChecked(found.at, vaultPath);
    } finally {
      above.close();
    }
  }

  private async holdChecked(at: string, vaultPath: string, isListed = false): Promise<HeldFolder> {
    const folder = await HeldFolder.open(at);
    try {
      await this.check(await folder.realPath(), vaultPath, isListed);
      return folder;
    } catch (error) {
      folder.close();
      throw error;
    }
  }

  private async check(real: string, vaultPath: string, isListed = false): Promise<void> {
    const found = this.relative(real);
    if (process.platform === "linux" && foldCase(found) === foldCase(vaultPath) && (await this.ignoresCase())) {
      // Linux names an entry there as it was asked for, which needn't be as it is stored.
      if (!isListed) await this.checkSpelling(vaultPath);
    } else if (found !== vaultPath) throw new VaultPathIdentityError(vaultPath);
  }

  /** The names that are stored in a folder, where the system itself doesn't tell how an entry is spelled. */
  private async namesIn(folder: HeldFolder): Promise<ReadonlySet<string> | null> {
    return process.platform === "linux" && (await this.ignoresCase()) ? new Set(await readdir(folder.entry())) : null;
  }

  /** Refuses an entry that is a link or is stored in another letter case. */
  private async checkEntry(entry: FolderEntry, vaultPath: string, stored: ReadonlySet<string> | null): Promise<void> {
    await this.refuseLink(entry, vaultPath);
    if (!entry.stats || entry.stats.isSymbolicLink() || vaultPath === "") return;
    if (process.platform !== "linux") await this.check(await realpath(entry.at), vaultPath);
    else if (stored?.has(entry.name) === false) throw new VaultPathIdentityError(vaultPath);
  }

  private async refuseLink({ at, stats }: FolderEntry, vaultPath: string): Promise<void> {
    if (!stats?.isSymbolicLink()) return;
    let target: string;
    try {
      target = await realpath(at);
    } catch (error) {
      // Leads nowhere, so there is nothing to protect; whatever is done is done to the link itself.
      if (isMissing(error)) return;
      throw error;
    }
    this.relative(target);
    throw new VaultPathIdentityError(vaultPath);
  }

  /**
   * With its disk pulled out, a vault isn't an empty one. Nothing in it counts as absent then: its notes would be taken
   * for deleted, here and on every other device.
   */
  requireRoot(): void {
    let now: fs.Stats;
    try {
      now = fs.lstatSync(this.root);
      if (now.ino === this.rootStats.ino && now.dev === this.rootStats.dev) return;
      // Its disk is back, or a folder was put in its place.
      if (isLeftBehind(fs.readdirSync(this.root))) throw vaultFolderGoneError();
    } catch {
      // Systems have many words for a network folder that doesn't answer.
      throw vaultFolderGoneError();
    }
    this.rootStats = now;
    this.letterCase = new LetterCase(this.root);
  }

  /** The vault path of a real path, which must lie inside. */
  private relative(real: string): string {
    const relative = path.relative(this.root, real);
    if (relative === ".." || relative.startsWith(`..${path.sep}`) || path.isAbsolute(relative)) {
      throw new TypeError("Vault path resolves outside the selected root.");
    }
    return relative.split(path.sep).join("/").normalize("NFC");
  }
}

/**
 * Whether a folder with these entries is what remains of a vault whose disk was pulled out. Our own records may have
 * got there when the vault was opened without its disk.
 */
export function isLeftBehind(names: readonly string[]): boolean {
  return names.every((name) => name === ".quimbel");
}

/** Whether an error says that a path leads to an entry, but not to one that it may name. */
export function isRefusal(error: unknown): boolean {
  return error instanceof VaultPathIdentityError || error instanceof TypeError;
}

/** Looks for names as they are, then for other Unicode forms of those that aren't there. */
async function findEntries(folder: HeldFolder, names: readonly string[]): Promise<FolderEntry[]> {
  const found = await statEntries(folder, names);
  if (!found.some((entry) => !entry.stats && hasOtherForms(entry.name))) return found;
  const stored = new Map((await readdir(folder.entry())).map((name) => [name.normalize("NFC"), name]));
  return statEntries(
    folder,
    found.map((entry) => (entry.stats ? entry.name : (stored.get(entry.name) ?? entry.name))),
  );
}

async function findEntry(folder: HeldFolder, name: string): Promise<FolderEntry> {
  const [entry] = await findEntries(folder, [name]);
  return entry as FolderEntry;
}

export async function statEntries(folder: HeldFolder, names: readonly string[]): Promise<FolderEntry[]> {
  const paths = names.map((name) => folder.entry(name));
  const found = await lstatMany(paths);
  return found.map((stats, index) => {
    if (stats instanceof Error) throw stats;
    return { name: names[index] as string, at: paths[index] as string, stats };
  });
}

function hasOtherForms(name: string): boolean {
  return name.normalize("NFD") !== name;
}

function foldCase(name: string): string {
  return name.normalize("NFC").toLowerCase();
}
