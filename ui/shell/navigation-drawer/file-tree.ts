import { nextTurn } from "../../../shared/fs/next-turn";
import { buildElement, shownText } from "../../kit/build-element";
import type { PlacementParent } from "../../records/navigation/placements";
import type { DeviceStore } from "../../vault/startup/device-keys";
import { CanvasOutlines } from "./canvas-outline/canvas-outlines";
import { FileMarks } from "./file-marks";
import { FolderSorting } from "./folder-sorting";
import { createNameField, type NameCommit } from "./name-field";
import { type FileItem, folderKey, type PanelItem, renamedKey } from "./panel-items";
import type { PanelVault } from "./panel-vault";
import { isPlaced, type LinkItem, type PlacedItem, type PlacedItems, UNPLACED_KEY } from "./placed-items";
import { PlacementSource } from "./placement-source";
import { placementsOf } from "./placement-vault";
import { createRowElement, nameSlot, updateRowElement } from "./row-element";
import type { ContainerItem, SearchScope } from "./search-scope";
import { SharedFolders } from "./shared-folders";
import { isContainer, isFileItem, isSelectable, NEW_FOLDER_KEY, type TreeRow, treeRows } from "./tree-rows";
import { TreeSource } from "./tree-source";
import { currentSelectKey, type VaultTree } from "./vault-tree";
import { createViewState, expandPath, type FilePanelViewState, followFolder } from "./view-state";
import { VirtualRows } from "./virtual-rows";
import "./file-tree.css";

export interface FileTreeOptions {
  readonly canOpen: (item: PanelItem) => boolean;
  /** What the search box narrows the tree to, if it has anything. */
  readonly search: (root: ContainerItem, placed: PlacedItems | null) => SearchScope | null;
  /** Called after each drawing of the tree. */
  readonly onRendered: () => void;
  readonly onFolderMoved?: (from: string, to: string | null) => void;
}

interface NewFolderRequest {
  readonly parent: string;
  readonly create: NameCommit;
  readonly typed?: string;
}

/**
 * The vault as a tree: which rows there are, which are open, selected and focused. What the user does with them is
 * up to those who listen on `element`.
 */
export class FileTree {
  readonly element = buildElement("div", {
    id: "file-panel-tree",
    role: "tree",
    "aria-label": "Files",
    "aria-multiselectable": "true",
    tabindex: "0",
  });
  readonly rows: VirtualRows<TreeRow>;
  /** The canvases that are unfolded. */
  readonly outlines = new CanvasOutlines(() => this.render());
  /** What the files have to do with what the workspace shows. */
  readonly marks = new FileMarks(() => this.rows.redraw());
  private vault: PanelVault | null = null;
  private source: TreeSource | null = null;
  private placements: PlacementSource | null = null;
  private preparing: AbortController | null = null;
  private sorting: FolderSorting;
  private stopFollowing: (() => void) | undefined;
  private stopWatchingEditors: (() => void) | undefined;
  private readonly sharedFolders = new SharedFolders(() => this.render());
  private state = createViewState();
  private newFolder: NewFolderRequest | null = null;
  private currentKey: string | null = null;
  /** The keys that rows got with their last change of place or name, by those from before: the focus goes along. */
  private movedKeys: ReadonlyMap<string, string> = new Map();
  private listedKey: string | null = null;
  private activeKey: string | null = null;
  /** Where a selection of several rows begins. */
  private anchorKey: string | null = null;

  constructor(
    private readonly options: FileTreeOptions,
    private readonly store: DeviceStore = localStorage,
  ) {
    this.sorting = new FolderSorting(store, "");
    const ports = {
      ...options,
      lookOfNote: (id: string) => this.vault?.getFile(id) ?? null,
      editorsOf: (id: string) => this.vault?.listNoteEditors(id) ?? [],
      isShared: (folder: string) => this.sharedFolders.has(folder),
      markOf: (file: FileItem) => this.marks.of(file),
      hasNamesake: (file: FileItem) => this.tree?.hasNamesake(file) === true,
    };
    this.rows = new VirtualRows<TreeRow>({
      container: this.element,
      createRow: (row) => {
        const element = createRowElement(row, ports);
        if (row.item.kind === "new-folder") this.fillNewFolder(element);
        return element;
      },
      updateRow: (element, row, previous) => updateRowElement(element, row, previous, ports),
    });
    this.element.addEventListener("focusin", ({ target }) => {
      const row = this.rowAt(target);
      if (row) this.setActive(row.key);
      else if (target === this.element) this.focus();
    });
  }

  /** Shows another vault, or none. */
  open(vault: PanelVault | null, vaultKey = ""): void {
    this.source?.dispose();
    this.placements?.dispose();
    this.stopFollowing?.();
    this.stopWatchingEditors?.();
    this.stopWatchingEditors = vault?.onNoteEditorsChange(() => this.render());
    this.stopFollowing = vault?.followFileOperations({
      name: "file-panel",
      planAfter: async () => ({}),
      plan: async ({ moves }) => (moves.some(({ from, to }) => from !== to) ? {} : null),
      apply: async ({ moves }) => {
        for (const { from, to } of moves) {
          if (this.tree?.folder(from) || this.tree?.folder(to)) this.folderMoved(from, to);
        }
        return undefined;
      },
    });
    this.vault = vault;
    this.sharedFolders.open(vault);
    this.outlines.setVault(vault);
    this.marks.open(vault);
    this.sorting = new FolderSorting(this.store, vaultKey);
    const showsUpdated = () => this.sorting.usesField("updated");
    const onTree = (tree: VaultTree) => {
      this.outlines.vaultChanged();
      this.render();
      this.preparing?.abort();
      this.preparing = new AbortController();
      const { signal } = this.preparing;
      // Not in the turn that draws. Called off by a newer tree, which does it again.
      nextTurn()
        .then(() => this.sorting.prepare(tree.allFolders(), signal))
        .catch(() => {});
    };
    this.preparing?.abort();
    const prepare = (tree: VaultTree) => {
      const { expandedFolders } = this.state;
      return this.sorting.prepare([...tree.allFolders()].filter(({ path }) => expandedFolders.has(path)));
    };
    this.source = vault && new TreeSource({ vault, prepare, onTree, showsUpdated });
    const placing = placementsOf(vault);
    this.placements = placing && new PlacementSource(placing, () => this.render());
    if (!vault) this.rows.setRows([]);
  }

  get tree(): VaultTree | null {
    return this.source?.tree ?? null;
  }

  /** Collections, shortcuts and Saved Views; null in a vault that has none. */
  get placed(): PlacedItems | null {
    const { tree } = this;
    return tree && this.placements ? this.placements.in(tree) : null;
  }

  get sorts(): FolderSorting {
    return this.sorting;
  }

  get view(): FilePanelViewState {
    return this.state;
  }

  set view(view: FilePanelViewState) {
    if (view !== this.state) this.outlines.clear();
    this.state = view;
    this.render();
  }

  /** What the tree shows the content of: the vault's root, or what it is narrowed to. */
  get root(): ContainerItem | null {
    const { tree, state } = this;
    if (!tree) return null;
    const { zoomedFolderPath: path, zoomedCollectionId: id } = state;
    const collection = id === null ? null : this.placed?.collection(id);
    if (!collection && this.placements?.isLoaded !== false) state.zoomedCollectionId = null;
    const folder = path === null ? null : tree.folder(path);
    if (!folder) state.zoomedFolderPath = null;
    return collection ?? folder ?? tree.root;
  }

  /** Where new things go that were asked for nowhere in particular: the folder or Collection that the tree shows. */
  get place(): PlacementParent {
    const { root } = this;
    if (root?.kind === "collection" && root.collection) return { kind: "collection", id: root.collection.id };
    const path = root?.kind === "folder" ? root.path : "";
    return { kind: "folder", path: this.vault?.getSubdirForType("note", path) ?? path };
  }

  render(): void {
    const { root, state, placed } = this;
    if (!root) return;
    const rows = treeRows({
      root,
      view: state,
      sorting: this.sorting,
      placed,
      search: this.options.search(root, placed),
      newFolderIn: this.newFolder?.parent,
      currentKey: this.currentKey,
      listedKey: this.listedKey,
      outlines: this.outlines,
    });
    const hadFocus = this.element.contains(document.activeElement);
    const activeAt = this.activeKey === null ? -1 : this.rows.indexOf(this.activeKey);
    // A selection may go as a whole, with the rows right below the focus.
    const below = hadFocus && activeAt >= 0 ? this.rows.keysBelow(activeAt, state.selectedFiles.size + 1) : [];
    this.rows.setRows(rows);
    const shownKeys = (keys: Iterable<string>) =>
      [...keys]
        .map((key) => (this.rows.indexOf(key) < 0 && this.vault ? currentSelectKey(key, this.vault) : key))
        .filter((key) => this.rows.indexOf(key) >= 0);
    if (this.anchorKey !== null) this.anchorKey = shownKeys([this.anchorKey])[0] ?? null;
    // Whatever is done to the selection is done to what one sees of it.
    const selected = shownKeys(state.selectedFiles);
    const isSame =
      selected.length === state.selectedFiles.size && selected.every((key) => state.selectedFiles.has(key));
    if (!isSame) state.selectedFiles = new Set(selected);
    if (this.activeKey !== null && this.rows.indexOf(this.activeKey) < 0) {
      const renamed = this.rows.at(this.rows.indexOf(this.movedKeys.get(this.activeKey) ?? ""));
      const neighbour = this.rows.at(this.rows.indexOf(below.find((key) => this.rows.indexOf(key) >= 0) ?? ""));
      const next = renamed ?? neighbour ?? this.rows.at(Math.min(activeAt, rows.length - 1));
      this.activeKey = null;
      // The row with the focus went away: its neighbour takes over, so that the keyboard goes on from there.
      if (hadFocus && next && !this.element.contains(document.activeElement)) this.focusRow(next.key);
    }
    this.element.tabIndex = this.activeElement() ? -1 : 0;
    this.options.onRendered();
  }

  /** Reads the vault again and shows it. */
  async refresh(): Promise<void> {
    await this.source?.refresh();
  }

  /** Reads the vault again once a folder was made there. */
  async showMade(folder: string): Promise<void> {
    await this.source?.showMade(folder);
  }

  /** Shows a change of the tree while it is being made. */
  async showAhead<T>(change: Parameters<TreeSource["showAhead"]>[0], work: () => Promise<T>): Promise<T> {
    const folders = [...(change.folders ?? [])].map(([from, to]) => [folderKey(from), folderKey(to)] as const);
    const files = [...(change.names ?? [])].map(([key, name]) => [key, renamedKey(key, name)] as const);
    this.movedKeys = new Map([...folders, ...files]);
    return this.source ? this.source.showAhead(change, work) : work();
  }

  // Rows and the focus

  rowAt(target: EventTarget | null): TreeRow | null {
    const element = target instanceof Element ? target.closest<HTMLElement>(".fp-row") : null;
    return this.rows.at(this.rows.indexOf(element?.dataset.rowKey ?? "")) ?? null;
  }

  get activeRow(): TreeRow | null {
    return this.activeKey === null ? null : (this.rows.at(this.rows.indexOf(this.activeKey)) ?? null);
  }

  focusRow(key: string): void {
    this.setActive(key);
    this.rows.reveal(key)?.focus({ preventScroll: true });
    this.setActive(key);
  }

  focus(): void {
    const key = this.activeRow?.key ?? this.rows.at(0)?.key;
    if (key !== undefined) this.focusRow(key);
  }

  /** Goes to the first thing found. The open folders above it only tell where it lies. */
  focusFound(): void {
    for (let at = 0; at < this.rows.length; at += 1) {
      const row = this.rows.at(at)!;
      if (row.expanded) continue;
      this.focusRow(row.key);
      return;
    }
    this.focus();
  }

  private setActive(key: string): void {
    this.activeElement()?.setAttribute("tabindex", "-1");
    this.activeKey = key;
    this.activeElement()?.setAttribute("tabindex", "0");
    this.element.tabIndex = this.activeElement() ? -1 : 0;
  }

  private activeElement(): HTMLElement | null {
    return this.activeKey === null ? null : this.rows.elementOf(this.activeKey);
  }

  /** Marks the file that the workspace shows. */
  setCurrent(key: string | null): void {
    if (key === this.currentKey) return;
    this.currentKey = key;
    // A file that was clicked long ago must not join what is selected now.
    const { anchorKey, vault, state } = this;
    if (anchorKey !== null && vault && state.selectedFiles.size === 0 && currentSelectKey(anchorKey, vault) !== key) {
      this.anchorKey = null;
    }
    // A menu marks its file as the shown one is marked, and would go on naming the wrong one.
    if (key !== null && state.selectedFiles.size === 1 && !this.isSelecting) state.selectedFiles = new Set();
    this.render();
  }

  /** Marks the folder whose notes are listed beside the tree. */
  setListed(key: string | null): void {
    if (key === this.listedKey) return;
    this.listedKey = key;
    this.render();
  }

  /** The folder itself, or one in it, if its owner shares that with others. */
  sharedWithin(folder: string): string | undefined {
    return this.sharedFolders.within(folder);
  }

  /** A folder has another path, or none any more: what is kept for it follows. */
  folderMoved(from: string, to: string | null): void {
    followFolder(this.state, from, to);
    this.sorting.folderMoved(from, to);
    this.options.onFolderMoved?.(from, to);
  }

  // Folders

  toggle(container: ContainerItem, open?: boolean): void {
    const { key } = container;
    const row = this.rows.at(this.rows.indexOf(key));
    const wanted = open ?? !row?.expanded;
    if (key === UNPLACED_KEY || (row && row.expanded === wanted)) return;
    const { expandedFolders, expandedCollections, searchToggled } = this.state;
    const searching = this.root && this.options.search(this.root, this.placed);
    if (searching) put(searchToggled, key, !searchToggled.has(key));
    else if (container.kind === "folder") put(expandedFolders, container.path, wanted);
    else put(expandedCollections, container.collection?.id ?? "", wanted);
    this.render();
    // What another program did there shows by itself; this only makes sure of it.
    if (wanted && container.kind === "folder") this.lookAt(container.path);
  }

  /** What a row lies in. */
  containerOf(row: TreeRow): ContainerItem | null {
    for (let index = this.rows.indexOf(row.key) - 1; index >= 0; index--) {
      const above = this.rows.at(index)!;
      if (above.level < row.level) return isContainer(above.item) ? above.item : null;
    }
    return this.root;
  }

  /** Takes in what has changed in a folder without a sign of it. */
  lookAt(folder: string): void {
    this.vault?.refreshFolderChildren(folder).catch((error: unknown) => {
      console.error("[file-panel] Failed to hydrate folder:", error);
    });
  }

  /** Closes everything, and shows what is left from its beginning: deep in a list of files no folder would be in sight. */
  collapseAll(): void {
    this.state.expandedFolders = new Set([""]);
    this.state.expandedCollections = new Set();
    this.render();
    this.element.scrollTop = 0;
  }

  /** Opens everything in what the tree shows. */
  expandAll(): void {
    const { root, placed, state } = this;
    const seen = new Set<string>();
    const rest = root ? [root] : [];
    for (let container = rest.pop(); container; container = rest.pop()) {
      if (seen.has(container.key)) continue;
      seen.add(container.key);
      if (container.kind === "folder") {
        state.expandedFolders.add(container.path);
        for (const child of container.folders) rest.push(child);
      } else if (container.collection) state.expandedCollections.add(container.collection.id);
      rest.push(...(placed?.in(container.key).collections ?? []));
    }
    this.render();
  }

  zoomTo(folder: string | null): void {
    this.state.zoomedFolderPath = folder || null;
    this.state.zoomedCollectionId = null;
    // On the way back it is open where it stands.
    if (folder) expandPath(this.state, folder);
    this.element.scrollTop = 0;
    this.render();
  }

  zoomToCollection(id: string): void {
    this.state.zoomedFolderPath = null;
    this.state.zoomedCollectionId = id;
    this.element.scrollTop = 0;
    this.render();
  }

  /** Opens the way to an item, selects a file, and scrolls to it. False when the tree can't show it. */
  reveal(key: string): boolean {
    const folder = this.tree?.folderOf(key);
    if (!folder) return false;
    const { state } = this;
    state.zoomedCollectionId = null;
    if (state.zoomedFolderPath !== folder.path) state.zoomedFolderPath = null;
    expandPath(state, folder.path);
    state.selectedFiles = new Set([key]);
    this.anchorKey = key;
    this.render();
    this.focusRow(key);
    return this.rows.indexOf(key) >= 0;
  }

  /** Opens a Collection with all that it lies in, and scrolls to it: also to one that was only just made. */
  async revealCollection(id: string): Promise<void> {
    await this.placements?.refresh();
    // A change that was heard of meanwhile is read in its place.
    if (!this.placed?.collection(id)) await this.placements?.refresh();
    const { state, placed } = this;
    let inner = placed?.collection(id)?.collection;
    for (const seen = new Set<string>(); inner && !seen.has(inner.id); ) {
      seen.add(inner.id);
      state.expandedCollections.add(inner.id);
      const { parent } = inner;
      if (parent.kind === "folder") expandPath(state, parent.path);
      inner = parent.kind === "collection" ? placed?.collection(parent.id)?.collection : undefined;
    }
    this.render();
    this.focusRow(`collection:${id}`);
  }

  // Selection

  /** The selected files and shortcuts in the order in which they stand. */
  selectedItems(): (FileItem | LinkItem)[] {
    const { state } = this;
    const keys = [...state.selectedFiles].sort((a, b) => this.rows.indexOf(a) - this.rows.indexOf(b));
    return keys.flatMap((key) => this.selectableAt(key) ?? []);
  }

  private selectableAt(key: string): FileItem | LinkItem | null {
    const file = this.tree?.file(key);
    if (file) return file;
    const item = this.rows.at(this.rows.indexOf(key))?.item;
    return item?.kind === "link" ? item : null;
  }

  /** What an act on a row is about: the whole selection when the row belongs to it, else the row alone. */
  itemsFor(row: TreeRow): (PanelItem | PlacedItem)[] {
    if (row.selected) return this.selectedItems();
    return row.item.kind === "new-folder" || row.item.kind === "outline" ? [] : [row.item];
  }

  select(keys: Iterable<string>): void {
    const selectable = [...keys].filter((key) => this.selectableAt(key));
    const { selectedFiles: before } = this.state;
    if (selectable.length === before.size && selectable.every((key) => before.has(key))) return;
    this.state.selectedFiles = new Set(selectable);
    this.render();
  }

  /**
   * Selects the files of the folder in which a row is, or of the folder that it opens. Asked again, it selects all that
   * the tree shows: nobody should delete files of folders far out of sight with those at hand.
   */
  selectAll(row: TreeRow): void {
    const { rows } = this;
    const at = (index: number) => rows.at(index);
    const opens = isContainer(row.item) && row.expanded;
    const level = row.level + (opens ? 1 : 0);
    let first = rows.indexOf(row.key) + (opens ? 1 : 0);
    while (!opens && first > 0 && at(first - 1)!.level >= level) first -= 1;
    const inFolder: string[] = [];
    for (let index = first; (at(index)?.level ?? 0) >= level; index += 1) {
      const { key, level: own, item } = at(index)!;
      if (own === level && isFileItem(item)) inFolder.push(key);
    }
    const { selectedFiles } = this.state;
    const isAgain =
      inFolder.length > 0 && selectedFiles.size === inFolder.length && inFolder.every((key) => selectedFiles.has(key));
    const all = () =>
      Array.from({ length: rows.length }, (_, index) => at(index)!).flatMap(({ key, item }) =>
        isFileItem(item) ? [key] : [],
      );
    this.select(isAgain ? all() : inFolder);
  }

  /** Whether a press selects a file instead of opening it. */
  get isSelecting(): boolean {
    return this.element.classList.contains("fp-mobile-selection-mode");
  }

  set isSelecting(wanted: boolean) {
    this.element.classList.toggle("fp-mobile-selection-mode", wanted);
  }

  clearSelection(): void {
    this.select([]);
  }

  /** Adds a file to the selection, or takes it out. A selection that begins so can hold the file clicked before. */
  toggleSelected({ key }: TreeRow, { withAnchor = false } = {}): void {
    const keys = new Set(this.state.selectedFiles);
    if (withAnchor && keys.size === 0 && this.anchorKey !== null && this.anchorKey !== key) keys.add(this.anchorKey);
    if (!keys.delete(key)) keys.add(key);
    this.anchorKey = key;
    this.select(keys);
  }

  /** Selects the files from where the selection began to a row. */
  selectTo({ key }: TreeRow): void {
    const rows = this.rows.between(this.anchorKey ?? this.activeKey ?? key, key);
    this.select(rows.filter(({ item }) => isSelectable(item)).map((row) => row.key));
  }

  setAnchor(key: string): void {
    this.anchorKey = key;
  }

  // Names

  /** Puts a field in place of an item's name, with what was `typed` before. False when its row isn't there. */
  editName(key: string, label: string, commit: NameCommit, typed?: string): boolean {
    const row = this.rows.at(this.rows.indexOf(key));
    const element = this.rows.reveal(key);
    if (!row || !element || isPlaced(row.item)) return false;
    if (row.item.kind === "new-folder" || row.item.kind === "outline") return false;
    const slot = nameSlot(element);
    const { name } = row.item;
    const end = (shown: string) => {
      const hadFocus = element.contains(document.activeElement);
      slot.textContent = shownText(shown);
      element.draggable = true;
      if (hadFocus) this.focusRow(key);
    };
    const input = createNameField({
      label,
      value: name,
      typed,
      onCommit: (next, wentOn) => {
        end(next);
        commit(next, wentOn);
      },
      onCancel: () => end(this.tree?.file(key)?.name ?? name),
    });
    element.draggable = false;
    slot.replaceChildren(input);
    input.focus();
    input.select();
    return true;
  }

  /** Shows a row in which a new folder gets its name. */
  askForNewFolder(parent: string, create: NameCommit, typed?: string): void {
    this.newFolder = { parent, create, typed };
    expandPath(this.state, parent);
    this.render();
    this.rows.reveal(NEW_FOLDER_KEY)?.querySelector("input")?.focus();
  }

  private fillNewFolder(element: HTMLElement): void {
    element.classList.add("fp-create-folder-row");
    const end = () => {
      this.newFolder = null;
      this.render();
    };
    nameSlot(element).replaceChildren(
      createNameField({
        label: "New folder name",
        placeholder: "folder name",
        typed: this.newFolder?.typed,
        onCommit: (name, wentOn) => {
          const create = this.newFolder?.create;
          end();
          create?.(name, wentOn);
        },
        onCancel: end,
      }),
    );
  }
}

function put(set: Set<string>, value: string, wanted: boolean): void {
  if (wanted) set.add(value);
  else set.delete(value);
}
