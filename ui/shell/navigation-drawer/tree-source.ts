import { nextTurn } from "../../../shared/fs/next-turn";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";
import { keyedChangesOf } from "../../vault/index/file-changes";
import type { FolderTreeNode } from "../../vault/index/listings";
import type { AssetMeta } from "../../vault/index/records";
import type { PanelVault } from "./panel-vault";
import { treeProperty } from "./tree-property";
import { type AheadOfDisk, moveFolderPath, VaultTree, type VaultTreeSources } from "./vault-tree";

const CHANGE_DELAY_MS = 150;
/** So many files that no tree has shown yet would hold up the window, if they were all taken in at once. */
const MANY_NEW_FILES = 2_000;

/** What a row of the tree shows of a note, or where, and what its menu and a new name ask of it. */
const ROW_KEYS: ReadonlySet<string> = new Set([
  "title",
  "type",
  "icon",
  "created",
  "subdir",
  "filename",
  "private",
  "locked",
]);

/** Whether a change of the vault may be seen in the tree. Each saved text has another "updated". */
export function needsTreeRefresh(event: VaultIndexChangeEvent, showsUpdated = false): boolean {
  if (event.fullReset || event.folderStructureChanged || event.assetIndexChanged) return true;
  const changes = keyedChangesOf(event);
  if (changes.length === 0) return event.indexChanged;
  const property = treeProperty()?.key;
  const isShown = (key: string) => ROW_KEYS.has(key) || key === property || (showsUpdated && key === "updated");
  return changes.some(({ kind, changedKeys }) => kind !== "updated" || !changedKeys || changedKeys.some(isShown));
}

/** Which lists have to be read again. Notes are at hand at any time. */
interface Parts {
  readonly folders: boolean;
  readonly assets: boolean;
}

const NOTHING: Parts = { folders: false, assets: false };
const EVERYTHING: Parts = { folders: true, assets: true };
const both = (a: Parts, b: Parts): Parts => ({ folders: a.folders || b.folders, assets: a.assets || b.assets });

export interface TreeSourceOptions {
  readonly vault: PanelVault;
  /** Does beforehand, without holding up the window, what showing a tree like this one would take long for. */
  readonly prepare: (tree: VaultTree) => Promise<void>;
  readonly onTree: (tree: VaultTree) => void;
  /** Whether some folder is sorted by when its notes were updated. */
  readonly showsUpdated?: () => boolean;
}

/** Keeps the tree of one vault up to date, and tells when there is another one. */
export class TreeSource {
  private current: VaultTree | null = null;
  private folders: readonly string[] = [];
  private assets: readonly AssetMeta[] = [];
  /** Folders made here that the vault doesn't list: a shared one leaves out those that are empty. */
  private made: readonly string[] = [];
  private ahead: readonly AheadOfDisk[] = [];
  /** Of `ahead`, what has been written or has failed: the next reading knows better. */
  private settled: readonly AheadOfDisk[] = [];
  private generation = 0;
  /** Since the last reading. Before the first one, and after a new scan, all files are new. */
  private changedFiles = MANY_NEW_FILES;
  private preparing: Promise<void> | null = null;
  private prepared: { readonly sources: VaultTreeSources; readonly tree: VaultTree } | null = null;
  /** What the running reading reads, or what one that failed to finish has left. */
  private stale = EVERYTHING;
  /** What changed since that reading began. */
  private pending = NOTHING;
  private timer: ReturnType<typeof setTimeout> | null = null;
  private isLarge: boolean;
  private readonly vault: PanelVault;
  private readonly stopListening: () => void;

  constructor(private readonly options: TreeSourceOptions) {
    this.vault = options.vault;
    this.isLarge = this.vault.listFiles().length >= MANY_NEW_FILES;
    this.stopListening = this.vault.onVaultChange((event) => this.vaultChanged(event));
    void this.refresh();
  }

  /** Null until the vault has been read. */
  get tree(): VaultTree | null {
    return this.current;
  }

  /** Reads the vault again, all of it unless told otherwise. Settles when the tree shows it. */
  async refresh(parts = EVERYTHING): Promise<void> {
    this.cancelTimer();
    // It stays stale until it has been read: a later refresh, which overtakes this one, then reads it too.
    const reading = both(both(this.stale, this.pending), parts);
    this.stale = reading;
    this.pending = NOTHING;
    const { settled } = this;
    const generation = ++this.generation;
    if (!this.current) await this.rest();
    if (generation !== this.generation) return;
    const [folders, assets] = await Promise.all([
      reading.folders ? this.readFolders() : null,
      reading.assets ? this.readAssets() : null,
    ]);
    if (generation !== this.generation) return;
    // One that overtakes this reading waits for the same work, so that it ends however long the changes go on.
    this.preparing ??= this.prepare(folders ?? this.folders, assets ?? this.assets).finally(() => {
      this.preparing = null;
    });
    await this.preparing;
    if (generation !== this.generation) return;
    this.stale = NOTHING;
    if (folders) this.folders = folders;
    if (assets) this.assets = assets;
    this.ahead = this.ahead.filter((change) => !settled.includes(change));
    this.settled = this.settled.filter((change) => !settled.includes(change));
    this.build();
    await this.rest();
    if (generation === this.generation) this.show();
  }

  /** Shows a folder that was just made, also while it is empty. */
  async showMade(folder: string): Promise<void> {
    this.made = [...this.made, folder];
    await this.refresh();
  }

  /** Shows a change at once and makes it then. It settles when the tree shows what the vault has become. */
  async showAhead<T>(change: AheadOfDisk, work: () => Promise<T>): Promise<T> {
    this.ahead = [...this.ahead, change];
    if (this.current) {
      this.build();
      this.show();
    }
    try {
      const result = await work();
      this.made = this.made.map((folder) => moveFolderPath(folder, change));
      return result;
    } finally {
      this.settled = [...this.settled, change];
      // Listing all folders takes longest in a large vault, and only a folder's own move changes them.
      await this.refresh({ folders: change.folders !== undefined, assets: true });
    }
  }

  dispose(): void {
    this.generation++;
    this.cancelTimer();
    this.stopListening();
  }

  private vaultChanged(event: VaultIndexChangeEvent): void {
    const all = event.fullReset;
    this.changedFiles += all ? MANY_NEW_FILES : event.paths.length;
    // Each changed file has another record. Many that no row tells apart would cost whoever needs the tree next.
    const isMany = this.current !== null && this.changedFiles >= MANY_NEW_FILES;
    if (!isMany && !needsTreeRefresh(event, this.options.showsUpdated?.())) return;
    const parts = { folders: all || event.folderStructureChanged, assets: all || event.assetIndexChanged };
    this.pending = both(this.pending, parts);
    // A burst is read once, and a change that comes later never puts that off.
    this.timer ??= setTimeout(() => void this.refresh(NOTHING), CHANGE_DELAY_MS);
  }

  private cancelTimer(): void {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }

  private async prepare(folders: readonly string[], assets: readonly AssetMeta[]): Promise<void> {
    const isMany = this.changedFiles >= MANY_NEW_FILES;
    this.changedFiles = 0;
    if (!isMany) return;
    await this.rest();
    const sources = this.sources(folders, assets);
    const tree = await VaultTree.inSlices(sources);
    await this.rest();
    await this.options.prepare(tree);
    this.prepared = { sources, tree };
    await this.rest();
  }

  /** In a large vault, what came before, each step of reading it and drawing the tree are enough for a turn each. */
  private async rest(): Promise<void> {
    if (this.isLarge) await nextTurn();
  }

  private build(): void {
    const sources = this.sources(this.folders, this.assets);
    const { prepared } = this;
    this.prepared = null;
    const isReady = prepared && this.ahead.length === 0 && isSame(prepared.sources, sources);
    this.current = isReady ? prepared.tree : new VaultTree(sources, this.ahead);
  }

  private sources(folders: readonly string[], assets: readonly AssetMeta[]): VaultTreeSources {
    const notes = this.vault.listFiles();
    this.isLarge = notes.length >= MANY_NEW_FILES;
    return { folders, assets, notes, unreadable: this.vault.listUnreadable() };
  }

  private show(): void {
    if (this.current) this.options.onTree(this.current);
  }

  private async readFolders(): Promise<readonly string[] | null> {
    try {
      const folders = foldersOf(await this.vault.listFolderTree());
      return this.made.length === 0 ? folders : [...folders, ...(await this.keepMade(new Set(folders)))];
    } catch (error) {
      console.error("[file-panel] Failed to load folder tree:", error);
      return null;
    }
  }

  private async keepMade(listed: ReadonlySet<string>): Promise<readonly string[]> {
    const unlisted = this.made.filter((folder) => !listed.has(folder));
    const isThere = (folder: string) => this.vault.refreshFolderChildren(folder).then(({ exists }) => exists);
    const found = await Promise.all(unlisted.map((folder) => isThere(folder).catch(() => false)));
    this.made = this.made.filter((folder) => !unlisted.includes(folder) || found[unlisted.indexOf(folder)]);
    return unlisted.filter((_, index) => found[index]);
  }

  private async readAssets(): Promise<readonly AssetMeta[] | null> {
    try {
      return await this.vault.listAssets();
    } catch (error) {
      console.error("[file-panel] Failed to load the vault's files:", error);
      return null;
    }
  }
}

/** The vault gives the same lists until they change. */
function isSame(one: VaultTreeSources, other: VaultTreeSources): boolean {
  const { folders, notes, assets, unreadable } = other;
  return one.folders === folders && one.notes === notes && one.assets === assets && one.unreadable === unreadable;
}

function foldersOf(root: FolderTreeNode): string[] {
  const folders: string[] = [];
  const rest = [...root.children];
  for (let node = rest.pop(); node; node = rest.pop()) {
    folders.push(node.path);
    for (const child of node.children) rest.push(child);
  }
  return folders;
}
