/*
 * Builds the panel around the file tree and ties search, menus, moves, drags and the list of notes
 * to it. Commands come from the shell, and the tree calls back when it has rendered. Whatever
 * changes the mode, the vault or the window's width ends in applyMode, which alone decides whether
 * the panel is docked, lies over the workspace or is hidden. Whatever renders the tree ends in
 * treeRendered, which redraws the parts that depend on it and stores the view. The panel must be
 * mounted to be seen, and given a vault before it can dock.
 */
import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";
import { joinTabStops } from "../../kit/joined-stops";
import { onNoteTypesChange } from "../../note/types/shared-registry";
import { showFilePlacementPickerDialog, showFolderPickerDialog } from "../../note-actions/places/placement-picker";
import { isTouchPlatform } from "../../platform/touch-platform";
import type { PageId } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import type { ShellActions } from "../../records/workspace/shell-actions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { createConnectView } from "../connect-view";
import { itemIdOf } from "../page-navigation";
import type { RecentVaults } from "../vault-folder";
import type { Favourites } from "../workspace-renderer/ports";
import { listenToFieldDrops } from "./field-drops";
import { FileTree } from "./file-tree";
import { listenForHovers } from "./hover-previews";
import { listenForMenuRequests } from "./menu-requests";
import { PanelNavigator } from "./navigator/panel-navigator";
import { shownKeyOf } from "./open-items";
import { PanelActions } from "./panel-actions";
import { type FolderItem, type PanelItem, selectKeyOf } from "./panel-items";
import { PanelMenus } from "./panel-menus";
import { PanelSearch } from "./panel-search";
import { addResizeHandle } from "./panel-width";
import { isPlaced } from "./placed-items";
import { PlacementActions } from "./placement-actions";
import { placementsOf } from "./placement-vault";
import { listenForBands } from "./rubber-band";
import { SearchBox } from "./search-box";
import { createSharedVaultDetails } from "./shared-vault-details";
import { listenToDrags } from "./tree-drag";
import { listenToTree } from "./tree-input";
import { createVaultHeader } from "./vault-header";
import { type FileBrowserSessionState, focusOf, NO_FOCUS, viewFromStored, wasPinned } from "./view-state";
import { createZoomBar, folderCrumbs, type ZoomCrumb } from "./zoom-bar";
import "./file-panel.css";

/**
 * Holds "1" or "0". Only "0" starts the panel closed, so a device with nothing stored starts with
 * it pinned.
 */
const PINNED_KEY = "file-panel-pinned";
/**
 * The vault's key follows, so each vault keeps its own view.
 */
const FOCUS_KEY = "quimbel:file-panel-focus:";
/** In a narrower window a docked panel would leave too little of the text, so it lies over the workspace. */
const WIDE_ENOUGH = "(min-width: 50rem)";
/** Presses on these belong to the panel, though they are outside of it. */
const KEEPS_OPEN =
  '#file-panel, #navigator-pane, #icon-sidebar, .kit-popover, [data-quimbel-dialog="true"], .quimbel-toast';

export interface FilePanelPorts {
  readonly shell: ShellActions;
  readonly favourites: Favourites;
  hasPage(pageId: PageId): boolean;
  /** What the workspace's active pane shows. */
  activeParams(): PageParams;
  vaults(): RecentVaults | null;
  chooseVaultFolder(): Promise<unknown>;
  /** Tells that the panel was opened or closed. */
  onToggled(): void;
  /** Hands the keyboard to what the workspace shows. */
  focusPage(): void;
  readonly store?: DeviceStore;
}

/** Docked beside the workspace, over it until the next press beside the panel, or not there. */
type PanelMode = "pinned" | "temporary" | "closed";

/** The vault as a tree beside the workspace. */
export class FilePanel {
  readonly element: HTMLElement;
  readonly tree: FileTree;
  private readonly actions: PanelActions;
  private readonly placements: PlacementActions;
  private readonly menus: PanelMenus;
  private readonly notesList: PanelNavigator;
  private readonly search = new PanelSearch(
    () => this.vault,
    () => this.tree.render(),
  );
  private readonly searchBox: SearchBox;
  private readonly header: ReturnType<typeof createVaultHeader>;
  private readonly newButton: HTMLButtonElement = createIconButton({
    label: "New",
    icon: "add",
    // The menus are made later in the constructor, so they may only be reached from within the
    // handler.
    onClick: () => this.menus.openNew(this.tree.place, this.newButton),
    attributes: { id: "file-panel-new", "aria-haspopup": "menu" },
  });
  private readonly pinButton = createIconButton({
    label: "Pin file browser",
    icon: "pin",
    pressed: false,
    onClick: () => {
      // Unpinning leaves the panel open, but over the workspace, where the next press beside it
      // closes it.
      if (this.mode === "pinned") this.setMode("temporary");
      else this.dock();
    },
    attributes: { id: "file-panel-pin" },
  });
  private readonly zoomSlot = buildElement("div", { class: "fp-zoom-slot" });
  private readonly emptySlot = buildElement("div", { class: "fp-empty-slot" });
  private readonly overlay = buildElement("div", { id: "nav-overlay", hidden: true });
  private readonly store: DeviceStore;
  private mode: PanelMode;
  private readonly isWide = matchMedia(WIDE_ENOUGH);
  /** A docked panel of a narrow window lies over the workspace, until the next press beside it. */
  private isOver = false;
  /** How the panel opens next. */
  private opensAs: PanelMode = "pinned";
  /**
   * Null until the first open. Many helpers ask for it through a function, so that they follow a
   * change of vault.
   */
  private vault: VaultDataLayer | null = null;
  private vaultKey = "";
  /**
   * The view as it was last written, to spare the store a write on each render.
   */
  private savedFocus = "";

  constructor(private readonly ports: FilePanelPorts) {
    const { shell, hasPage } = ports;
    this.store = ports.store ?? localStorage;
    this.mode = readDeviceKey(this.store, PINNED_KEY) === "0" ? "closed" : "pinned";
    // The tree needs this answer and the actions need the tree, so the actions are looked up only
    // when asked. Nothing may ask before they are assigned below.
    const canOpen = (item: PanelItem) => this.actions.canOpen(item);
    const tree = new FileTree(
      {
        canOpen,
        search: (root, placed) => this.search.scopeIn(root, placed),
        onRendered: () => this.treeRendered(),
        onFolderMoved: (from, to) => {
          // Views kept for a folder go along to its new path. Without a new path there is nothing
          // to rename.
          if (to !== null) this.notesList.navigator.renameFolderViews(from, to);
        },
      },
      this.store,
    );
    this.tree = tree;
    // Read when a picker asks, so that it offers the folders of the tree as it is by then.
    const getFolderTree = () => folderTreeOf(tree.tree?.root);
    const closeTemporary = () => this.closeTemporary();
    const actions = new PanelActions({
      tree,
      vault: () => this.vault,
      shell,
      hasPage,
      closeTemporary,
      pickFolder: (options) => showFolderPickerDialog({ ...options, getFolderTree }),
    });
    this.actions = actions;
    // Without a vault, or with one that has no placements, pickers get an empty list of
    // collections.
    const getPlacements = () => placementsOf(this.vault)?.getFilePlacements() ?? { collections: [] };
    const placements = new PlacementActions({
      tree,
      actions,
      shell,
      vault: () => this.vault,
      hasPage,
      closeTemporary,
      closeSearch: () => this.searchBox.close(),
      pickPlacement: (options) => showFilePlacementPickerDialog({ ...options, getFolderTree, getPlacements }),
    });
    this.placements = placements;
    const menus = new PanelMenus({ favourites: ports.favourites, tree, actions, placements, hasPage });
    this.menus = menus;
    this.notesList = new PanelNavigator({
      tree,
      actions,
      menus,
      shell,
      store: this.store,
      focusPage: () => ports.focusPage(),
    });
    this.header = createVaultHeader({ vaults: ports.vaults, showRoot: () => tree.zoomTo(null) });
    this.searchBox = new SearchBox({
      vault: () => this.vault,
      setText: (text) => this.setSearchText(text),
      focusResults: () => tree.focusFound(),
      ...(hasPage("search") && { openSearchPage: (text) => shell.navigateToSearch?.(text) }),
    });
    this.element = this.createElement();

    addResizeHandle(this.element, this.store);
    listenToTree({
      ...{ tree, actions, menus, placements },
      listFolder: (path) => this.notesList.choose(path),
      enterFolder: (path) => this.notesList.enter(path),
      focusPage: () => ports.focusPage(),
    });
    listenToDrags({ tree, actions, placements });
    listenToFieldDrops(() => this.vault);
    listenForBands(tree);
    listenForMenuRequests({ tree, menus });
    listenForHovers(tree, shell, (item) => actions.hasPageFor(item));
    // Popovers, dialogs and toasts lie outside the panel's element. If they didn't count as part
    // of it, choosing from one of its menus would close the panel first.
    document.addEventListener("pointerdown", ({ target }) => {
      if (!(target instanceof Element && target.closest(KEEPS_OPEN))) this.closeTemporary();
    });
    // Widening the window docks a pinned panel that lay over the workspace. Narrowing it hides a
    // docked one until it is asked for again.
    this.isWide.addEventListener("change", () => {
      this.isOver = false;
      this.applyMode();
    });
    // Types are shared beyond the vault, so no change of the vault tells of them. The outlines
    // must hear of it before the rows are drawn.
    onNoteTypesChange(() => {
      tree.outlines.vaultChanged();
      tree.render();
    });
  }

  private createElement(): HTMLElement {
    const { newButton } = this;
    const collapse = createIconButton({
      label: "Collapse all folders",
      icon: "chevron-up",
      onClick: () => this.tree.collapseAll(),
      attributes: { id: "file-panel-collapse-all" },
    });
    // A finger has no key to hold down while it chooses several files.
    const select = isTouchPlatform() && this.createSelectButton();
    const buttons = [select, this.searchBox.button, newButton, collapse, this.notesList.button, this.pinButton];
    const header = buildElement("div", { class: "fp-header" }, this.header.element, buttons);
    joinTabStops(header, "button");
    return buildElement(
      "aside",
      { id: "file-panel", "aria-label": "Files", onKeydown: (event) => this.keyPressed(event) },
      header,
      createSharedVaultDetails(),
      this.searchBox.elements,
      this.zoomSlot,
      buildElement("div", { class: "fp-body" }, this.tree.element, this.emptySlot),
    );
  }

  private createSelectButton(): HTMLButtonElement {
    const { tree } = this;
    const button = createIconButton({
      label: "Select files",
      icon: "tasks",
      pressed: false,
      onClick: () => {
        // Changes only how later clicks in the tree are taken. What is already selected stays as
        // it is here.
        tree.isSelecting = !tree.isSelecting;
        button.setAttribute("aria-pressed", String(tree.isSelecting));
      },
      attributes: { id: "file-panel-select" },
    });
    return button;
  }

  /** Puts the panel beside the icon sidebar. */
  mount(sidebar: HTMLElement): void {
    // The order in the page is icon sidebar, panel, list of notes, overlay. The mode is applied
    // here for the first time, since the constructor only reads it.
    sidebar.after(this.element, this.notesList.pane.element, this.overlay);
    this.applyMode();
  }

  /** Follows another vault. */
  open(vault: VaultDataLayer, vaultKey: string): void {
    // Whoever opened the panel to choose a vault wants to see it.
    if (!this.vault && this.mode === "temporary") this.mode = "pinned";
    // Vault and key are set before the tree opens, because a render stores its view under them.
    this.vault = vault;
    this.vaultKey = vaultKey;
    this.emptySlot.replaceChildren();
    // Read before the tree opens: a render in between could write over the stored view with the
    // one the tree has then.
    const view = viewFromStored(parseStored(readDeviceKey(this.store, FOCUS_KEY + vaultKey)));
    this.tree.open(vault, vaultKey);
    this.tree.view = view;
    this.notesList.openVault(vault, vaultKey);
    void this.header.open(vault);
    // Needed again now that there is a vault, since a pinned panel stays hidden without one.
    this.applyMode();
    this.update();
  }

  switchVault(): void {
    void this.header.choose();
  }

  get isOpen(): boolean {
    // The class is what applyMode decided. The mode alone doesn't tell, as a pinned panel can be
    // hidden in a narrow window.
    return this.element.classList.contains("open");
  }

  /** What the Notes icon does. */
  toggle(): void {
    // A pinned panel that lies over a narrow window is only put away and stays pinned; any other
    // open one is closed. A pinned panel that is hidden comes back over the workspace. Otherwise
    // it opens in its last open mode, or as a temporary one in a narrow window or without a vault.
    if (this.isOpen) {
      if (this.isOver) this.closeTemporary();
      else this.setMode("closed");
    } else if (this.vault && this.mode === "pinned") this.dock();
    else this.setMode(this.vault && this.isWide.matches ? this.opensAs : "temporary");
    if (this.isOpen) this.tree.focus();
  }

  /** Closes the panel if it only lies over the workspace. */
  closeTemporary(): void {
    if (this.mode === "temporary") this.setMode("closed");
    else if (this.isOver) {
      this.isOver = false;
      // Sets the same mode again, which is "pinned", so the panel is hidden but stays pinned for a
      // wider window. Going through setMode also hands the focus on.
      this.setMode(this.mode);
    }
  }

  /** Marks what the workspace shows now. */
  update(): void {
    const params = this.ports.activeParams();
    this.tree.marks.follow(params);
    this.tree.setCurrent(shownKeyOf(params));
    this.notesList.navigator.change({ activeItemId: itemIdOf(params) });
  }

  /** Shows a note in its folder and selects it. Fails when the panel can't show it. */
  revealFile(noteId: string): Promise<void> {
    return this.revealItem(selectKeyOf(noteId));
  }

  /** Shows any file by the key that the tree knows it by. */
  async revealItem(key: string): Promise<void> {
    // A search or an old reading of the tree could keep the row from being there. So the search is
    // closed first, and the tree is read anew once if it doesn't know the key.
    this.dock();
    this.searchBox.close();
    if (!this.tree.tree?.file(key)) await this.tree.refresh();
    if (!this.tree.tree?.file(key)) throw new Error("The file is not available in the file browser.");
    if (!this.tree.reveal(key)) throw new Error("The file could not be found in its folder.");
  }

  /** Shows the files of the whole vault that a query finds. */
  find(query: string): void {
    this.dock();
    // A search looks within the folder that is zoomed to, so zooming out comes first.
    this.tree.zoomTo(null);
    this.searchBox.find(query);
  }

  /** Shows a folder, or with "" the whole vault. */
  async revealFolder(path: string): Promise<void> {
    this.dock();
    this.searchBox.close();
    // A folder made a moment ago may not be in the tree yet, so it is read once more before this
    // fails.
    if (!this.tree.tree?.folder(path)) await this.tree.refresh();
    if (!this.tree.tree?.folder(path)) throw new Error("The folder is not available in the file browser.");
    this.tree.zoomTo(path);
    this.tree.focus();
  }

  /** Asks where what is focused in the tree shall go, with all that is selected. False when the focus isn't there. */
  moveFocused(target: EventTarget | null): boolean {
    const { tree } = this;
    const row = target instanceof Node && tree.element.contains(target) ? tree.activeRow : null;
    if (!row) return false;
    const items = tree.itemsFor(row);
    // A selection can mix items placed in collections with plain files and folders. The focused
    // row decides which kind moves: with two placed and three plain items selected and the focus
    // on a placed one, the two move and the three stay.
    const placed = items.filter(isPlaced);
    if (isPlaced(row.item)) this.placements.move(placed);
    else void this.actions.moveTo(items.filter((item) => !isPlaced(item)));
    // Says that the request was taken up, not that anything has moved.
    return true;
  }

  /** Moves a note from wherever it is shown. Says where it went, and offers the way back. */
  async moveNote(noteId: string, folder: string): Promise<void> {
    // Looked up again after the refresh, which may bring a file that the tree didn't have before.
    const find = () => this.tree.tree?.file(selectKeyOf(noteId));
    if (!find()) await this.tree.refresh();
    const file = find();
    if (!file) throw new Error("It isn't there any more.");
    await this.actions.move([file], folder);
  }

  captureSessionState(): FileBrowserSessionState {
    // A temporary panel counts as closed, and its zoom and the like are left out. The list of
    // notes is kept either way.
    const pinned = this.mode === "pinned";
    const navigator = this.notesList.navigator.capture();
    return { version: 3, open: pinned, pinned, ...(pinned ? focusOf(this.tree.view) : NO_FOCUS), navigator };
  }

  restoreSessionState(state: unknown): void {
    if (typeof state !== "object" || state === null) return;
    const pinned = wasPinned(state);
    this.setMode(pinned ? "pinned" : "closed");
    // A session saved without a pinned panel has no view to give, so the tree keeps the one it
    // has.
    if (pinned) this.tree.view = viewFromStored(state);
    this.notesList.navigator.restore(asPlainObject(state)["navigator"]);
  }

  /** Docks the panel and shows it, over the workspace if need be. */
  private dock(): void {
    // Set before the mode, which is applied at once and reads it. In a window of 60rem the panel
    // docks, in one of 40rem it lies over the workspace.
    this.isOver = !this.isWide.matches;
    this.setMode("pinned");
  }

  private setMode(mode: PanelMode): void {
    // Must be asked before the mode is applied: a panel that turns inert loses the focus, and
    // nobody could tell any more that it was there.
    const hadFocus = this.element.contains(document.activeElement);
    this.mode = mode;
    // Remembered for toggle, so that a panel that was closed while temporary opens as temporary
    // again.
    if (mode !== "closed") this.opensAs = mode;
    // A temporary panel is stored like a closed one, so the next start doesn't bring it back.
    writeDeviceKey(this.store, PINNED_KEY, mode === "pinned" ? "1" : "0");
    this.applyMode();
    // Otherwise the keyboard would be left on nothing once the panel is hidden.
    if (!this.isOpen && hadFocus) document.querySelector<HTMLElement>('#icon-sidebar [data-nav="notes"]')?.focus();
  }

  private applyMode(): void {
    const { element, mode } = this;
    // Before there is a vault, the page in the middle asks for one.
    const pinned = mode === "pinned" && this.vault !== null;
    // Lying over the workspace in this way belongs to a pinned panel with a vault, so the flag
    // falls with either.
    if (!pinned) this.isOver = false;
    const temporary = mode === "temporary" || this.isOver;
    // A temporary panel is shown at any width. A pinned one is shown docked if the window is wide,
    // and over the workspace only while isOver holds.
    const shown = temporary || (pinned && this.isWide.matches);
    document.body.classList.toggle("file-panel-pinned", shown && !temporary);
    document.body.classList.toggle("file-panel-temporary-open", temporary);
    element.classList.toggle("open", shown);
    element.classList.toggle("file-panel-temporary", temporary);
    element.dataset.browserView = shown ? (temporary ? "temporary" : mode) : "none";
    // Hidden from the eye isn't enough: this keeps the Tab key and clicks out of the closed panel.
    element.toggleAttribute("inert", !shown);
    if (shown) element.removeAttribute("aria-hidden");
    else element.setAttribute("aria-hidden", "true");
    this.overlay.hidden = !temporary;
    this.pinButton.setAttribute("aria-pressed", String(pinned));
    this.notesList.navigator.change({ panelOpen: shown && this.vault !== null, panelDocked: shown && !temporary });
    // Only a temporary panel gets here, since a pinned one isn't shown without a vault.
    if (shown && !this.vault) this.showConnectPrompt();
    // Called each time the mode is applied, also on mounting or when nothing has changed, so a
    // listener has to ask isOpen.
    this.ports.onToggled();
  }

  private showConnectPrompt(): void {
    const render = createConnectView({ chooseVaultFolder: this.ports.chooseVaultFolder, canChooseFolder: () => true });
    render(this.emptySlot, "Files", () => {});
  }

  private keyPressed(event: KeyboardEvent): void {
    // The overlay is there just while the panel lies over the workspace, so Escape leaves a docked
    // one alone. Whoever has already used the key, and prevented its default, keeps the panel
    // open.
    if (event.key !== "Escape" || event.defaultPrevented || this.overlay.hidden) return;
    event.preventDefault();
    this.closeTemporary();
  }

  private setSearchText(text: string): void {
    // What was folded or unfolded among the results of the old text means nothing for the new
    // ones, so it goes before the render.
    this.tree.view.searchToggled.clear();
    this.search.setText(text);
    this.tree.element.scrollTop = 0;
    this.tree.render();
  }

  private treeRendered(): void {
    const { tree, search, zoomSlot } = this;
    const { zoomedFolderPath, zoomedCollectionId } = tree.view;
    const crumbs = this.zoomCrumbs();
    // JSON drops the functions of the crumbs and keeps their names. The path and the id stand
    // beside them, so that going from one collection to another of the same name still makes a new
    // bar.
    const shown = JSON.stringify([zoomedFolderPath, zoomedCollectionId, crumbs]);
    // Renders are frequent. An unchanged bar is left in place, since replacing it would take the
    // focus from its buttons.
    if (zoomSlot.dataset.crumbs !== shown) {
      zoomSlot.dataset.crumbs = shown;
      zoomSlot.replaceChildren(...(crumbs.length > 0 ? [this.createZoomBar(crumbs)] : []));
    }
    const mayMake = this.actions.offersNew;
    this.newButton.hidden = !mayMake;
    this.element.classList.toggle("is-for-reading", !mayMake);
    this.searchBox.drawStatus(search.status);
    // Without a vault this slot holds the prompt to choose one, which a render must not wipe out.
    if (this.vault) this.emptySlot.replaceChildren(...this.createEmptyState());
    this.saveFocus();
  }

  /** Collections stand in folders or in each other. */
  private zoomCrumbs(): ZoomCrumb[] {
    const { tree } = this;
    const { zoomedFolderPath: path, zoomedCollectionId: id } = tree.view;
    const inFolder = (folder: string) => folderCrumbs(folder, (above) => tree.zoomTo(above));
    if (id === null) return inFolder(path ?? "");
    // Outermost first: collection B in A, which stands in the folder Work, gives the crumbs Work,
    // A, B. If the tree doesn't know the collection, the list is empty and the crumbs are those of
    // the vault's root.
    const collections = tree.placed?.pathTo(id) ?? [];
    const outer = collections[0]?.parent;
    return [
      ...inFolder(outer?.kind === "folder" ? outer.path : ""),
      ...collections.map((each) => ({ name: each.name, zoom: () => tree.zoomToCollection(each.id) })),
    ];
  }

  private createZoomBar(crumbs: readonly ZoomCrumb[]): HTMLElement {
    return createZoomBar(crumbs, {
      zoomOut: () => this.tree.zoomTo(null),
      // The panel's own menu replaces the browser's, and no listener further up gets to answer the
      // same click.
      showMenu: (event) => {
        event.preventDefault();
        event.stopPropagation();
        if (this.tree.root) this.menus.openContainer(this.tree.root, { x: event.clientX, y: event.clientY });
      },
    });
  }

  /** Nothing while the tree has rows, and for an empty vault. */
  private createEmptyState(): HTMLElement[] {
    const { search, searchBox, tree } = this;
    const { root } = tree;
    // An empty vault that isn't searched has its root shown and gets no message. A folder or
    // collection that is zoomed to does, and so does a search without results.
    if (tree.rows.length > 0 || (!search.isActive && root === tree.tree?.root)) return [];
    const kind = root?.kind === "collection" ? "collection" : "folder";
    const things = search.isQuery ? "files" : "files or folders";
    const found = search.isRunning ? "Searching…" : `No ${things} match “${searchBox.text}”.`;
    const newNote = createButton({
      label: "New note",
      small: true,
      // The place is asked for at the click, so the note goes where the tree stands by then.
      onClick: () => this.placements.newNote(tree.place),
    });
    newNote.classList.add("fp-empty-action");
    return [
      buildElement(
        "section",
        { class: "fp-empty", "aria-label": search.isActive ? "No search matches" : `Empty ${kind}` },
        buildElement("p", { text: search.isActive ? found : `This ${kind} is empty.` }),
        !search.isActive && this.actions.offersNew && newNote,
      ),
    ];
  }

  /** At once: what is stored while the window closes is lost. */
  private saveFocus(): void {
    // The view is compared as text, so a render that changed nothing in it writes nothing.
    const focus = JSON.stringify(focusOf(this.tree.view));
    if (!this.vault || focus === this.savedFocus) return;
    this.savedFocus = focus;
    writeDeviceKey(this.store, FOCUS_KEY + this.vaultKey, focus);
  }
}

function parseStored(text: string | null): unknown {
  try {
    // Nothing stored becomes null, as "null" is valid JSON.
    return JSON.parse(text ?? "null");
  } catch {
    // Text that isn't JSON is passed on as it is, so viewFromStored has to cope with a plain
    // string.
    return text;
  }
}

/** The folders of the panel, as pickers want them. */
function folderTreeOf(folder: FolderItem | undefined): FolderTreeNode {
  // Before the tree is read there is no folder, which gives one nameless root without children.
  // The files stay empty at each level, since only folders are carried over.
  const { name = "", path = "", folders = [] } = folder ?? {};
  return { name, path, children: folders.map(folderTreeOf), files: [] };
}
