import type { DesktopVaultPlatform } from "../../platform/desktop/desktop-vault-platform";
import type { FolderTreeNode } from "../../vault/index/listings";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { createConnectView } from "../connect-view";
import { buildElement } from "../kit/build-element";
import { createButton, createIconButton } from "../kit/controls";
import type { PageParams } from "../workspace-renderer/records/layout";
import type { ShellActions } from "../workspace-renderer/records/shell-actions";
import { FileTree } from "./file-tree";
import { listenForHovers } from "./hover-previews";
import { listenForMenuRequests } from "./menu-requests";
import { shownKeyOf } from "./open-items";
import { PanelActions } from "./panel-actions";
import type { FolderItem } from "./panel-items";
import { PanelMenus } from "./panel-menus";
import { PanelSearch } from "./panel-search";
import type { PanelVault } from "./panel-vault";
import { addResizeHandle } from "./panel-width";
import { PlacementActions } from "./placement-actions";
import { showFilePlacementPickerDialog, showFolderPickerDialog } from "./placement-picker";
import { placementsOf } from "./placement-vault";
import { listenForBands } from "./rubber-band";
import { listenToDrags } from "./tree-drag";
import { listenToTree } from "./tree-input";
import { createVaultHeader } from "./vault-header";
import {
  type FileBrowserSessionState,
  type FilePanelViewState,
  focusOf,
  NO_FOCUS,
  viewFromStored,
  wasPinned,
} from "./view-state";
import { createZoomBar } from "./zoom-bar";
import "./file-panel.css";

const PINNED_KEY = "file-panel-pinned";
const FOCUS_KEY = "quimbel:file-panel-focus:";
const FOCUS_SAVED_AFTER_MS = 400;
/** A docked panel would leave too little of a narrower window. */
const WIDE_ENOUGH = "(min-width: 44rem)";
/** Presses on these belong to the panel, though they are outside of it. */
const KEEPS_OPEN = '#file-panel, #icon-sidebar, .kit-popover, [data-quimbel-dialog="true"], .quimbel-toast';

export interface FilePanelPorts {
  readonly shell: ShellActions;
  hasPage(pageId: string): boolean;
  /** What the workspace's active pane shows. */
  activeParams(): PageParams;
  vaults(): DesktopVaultPlatform | null;
  chooseVaultFolder(): Promise<unknown>;
  /** Tells that the panel was opened or closed. */
  onToggled(): void;
  readonly store?: DeviceStore;
}

/**
 * The vault as a tree beside the workspace. Docked, it stays; otherwise it slides over the workspace and goes with the
 * next press beside it.
 */
export class FilePanel {
  readonly element: HTMLElement;
  readonly tree: FileTree;
  private readonly actions: PanelActions;
  private readonly search: PanelSearch;
  private readonly header: ReturnType<typeof createVaultHeader>;
  private readonly pinButton: HTMLButtonElement;
  private readonly searchButton: HTMLButtonElement;
  private readonly searchBox: HTMLElement;
  private readonly searchInput: HTMLInputElement;
  private readonly status = buildElement("div", { id: "file-panel-search-status", role: "status", hidden: true });
  private readonly zoomSlot = buildElement("div", { class: "fp-zoom-slot" });
  private readonly emptySlot = buildElement("div", { class: "fp-empty-slot" });
  private readonly overlay = buildElement("div", { id: "nav-overlay", hidden: true });
  private readonly store: DeviceStore;
  private pinned: boolean;
  private temporary = false;
  /** How the panel opens next. */
  private docks = true;
  private pinnedView: FilePanelViewState = viewFromStored(null);
  private vaultKey = "";
  private vault: PanelVault | null = null;
  private savingFocus: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly ports: FilePanelPorts) {
    const { shell, hasPage } = ports;
    this.store = ports.store ?? localStorage;
    this.pinned = readDeviceKey(this.store, PINNED_KEY) !== "0";
    this.search = new PanelSearch(() => this.tree.render());
    this.tree = new FileTree(
      {
        canOpen: (item) => this.actions.canOpen(item),
        search: (root, placed) => this.search.scopeIn(root, placed),
        onVaultRead: () => this.search.refresh(),
        onRendered: () => this.treeRendered(),
      },
      this.store,
    );
    this.actions = new PanelActions({
      tree: this.tree,
      vault: () => this.vault,
      shell,
      hasPage,
      closeTemporary: () => this.closeTemporary(),
      pickFolder: (options) =>
        showFolderPickerDialog({ ...options, getFolderTree: () => folderTreeOf(this.tree.tree?.root) }),
    });
    const placements = new PlacementActions({
      tree: this.tree,
      actions: this.actions,
      shell,
      vault: () => placementsOf(this.vault),
      hasPage,
      closeTemporary: () => this.closeTemporary(),
      pickPlacement: (options) =>
        showFilePlacementPickerDialog({
          ...options,
          getFolderTree: () => folderTreeOf(this.tree.tree?.root),
          getPlacements: () => placementsOf(this.vault)?.getFilePlacements() ?? { collections: [] },
        }),
    });
    const menus = new PanelMenus({ tree: this.tree, actions: this.actions, placements, hasPage });
    this.header = createVaultHeader({ vaults: ports.vaults, showRoot: () => this.tree.zoomTo(null) });

    const newButton = createIconButton({
      label: "New",
      icon: "add",
      onClick: () => menus.openNew(this.tree.root?.path ?? "", newButton),
      attributes: { id: "file-panel-new", "aria-haspopup": "menu" },
    });
    this.searchButton = createIconButton({
      label: "Search files and folders",
      icon: "search",
      onClick: () => (this.searchBox.hidden ? this.openSearch() : this.closeSearch()),
      attributes: { id: "file-panel-search-toggle", "aria-expanded": "false", "aria-controls": "file-panel-search" },
    });
    this.pinButton = createIconButton({
      label: "Pin file browser",
      icon: "pin",
      pressed: this.pinned,
      onClick: () => this.setMode(this.pinned && !this.temporary ? "temporary" : "pinned"),
      attributes: { id: "file-panel-pin" },
    });
    this.searchInput = buildElement("input", {
      type: "text",
      id: "file-panel-search-input",
      class: "kit-input",
      placeholder: "Search names, or type:task #tag…",
      "aria-label": "Search files and folders",
      autocomplete: "off",
      spellcheck: "false",
      onInput: () => this.setSearchText(this.searchInput.value),
      onKeydown: (event) => this.searchKey(event),
    });
    this.searchBox = buildElement(
      "div",
      { id: "file-panel-search", role: "search", hidden: true },
      this.searchInput,
      createIconButton({
        label: "Clear search",
        icon: "close",
        onClick: () => {
          this.searchInput.value = "";
          this.setSearchText("");
          this.searchInput.focus();
        },
        attributes: { id: "file-panel-search-clear" },
      }),
    );
    this.element = buildElement(
      "aside",
      { id: "file-panel", "aria-label": "Files", onKeydown: (event) => this.keyPressed(event) },
      buildElement("div", { class: "fp-header" }, this.header.element, [
        this.searchButton,
        newButton,
        createIconButton({
          label: "Collapse all folders",
          icon: "chevron-up",
          onClick: () => this.tree.collapseAll(),
          attributes: { id: "file-panel-collapse-all" },
        }),
        this.pinButton,
      ]),
      this.searchBox,
      this.status,
      this.zoomSlot,
      buildElement("div", { class: "fp-body" }, this.tree.element, this.emptySlot),
    );
    addResizeHandle(this.element, this.store);
    listenToTree({ tree: this.tree, actions: this.actions, menus, placements });
    listenToDrags({ tree: this.tree, actions: this.actions, placements });
    listenForBands(this.tree);
    listenForMenuRequests({ tree: this.tree, menus });
    listenForHovers(this.tree, shell, (item) => this.actions.canOpen(item));
    document.addEventListener("pointerdown", ({ target }) => {
      if (this.temporary && !(target instanceof Element && target.closest(KEEPS_OPEN))) this.closeTemporary();
    });
    window.addEventListener("pagehide", () => this.saveFocus());
    this.showMenuOfRoot = (event) => {
      event.preventDefault();
      event.stopPropagation();
      if (this.tree.root) menus.openFolder(this.tree.root, { x: event.clientX, y: event.clientY });
    };
  }

  private readonly showMenuOfRoot: (event: MouseEvent) => void;

  /** Puts the panel beside the icon sidebar. */
  mount(sidebar: HTMLElement): void {
    sidebar.after(this.element, this.overlay);
    this.applyMode();
  }

  /** Follows another vault. */
  open(vault: PanelVault, vaultKey: string): void {
    this.saveFocus();
    this.vault = vault;
    this.vaultKey = vaultKey;
    const stored = readDeviceKey(this.store, FOCUS_KEY + vaultKey);
    this.pinnedView = viewFromStored(parseStored(stored));
    this.tree.view = this.pinnedView;
    this.tree.open(vault, vaultKey);
    this.emptySlot.replaceChildren();
    void this.header.update();
    this.applyMode();
    this.update();
  }

  get isOpen(): boolean {
    return this.pinned || this.temporary;
  }

  /** What the Notes icon does. */
  toggle(): void {
    if (this.isOpen) this.setMode("closed");
    else this.setMode(this.docks && matchMedia(WIDE_ENOUGH).matches ? "pinned" : "temporary");
    if (this.isOpen) this.tree.focus();
  }

  closeTemporary(): void {
    if (this.temporary) this.setMode(this.pinned ? "pinned" : "closed");
  }

  /** Marks what the workspace shows now. */
  update(): void {
    this.tree.setCurrent(shownKeyOf(this.ports.activeParams()));
  }

  /** Shows a note in its folder and selects it. Fails when the panel can't show it. */
  async revealFile(noteId: string): Promise<void> {
    const key = `meta:${noteId}`;
    this.setMode("pinned");
    this.closeSearch();
    if (!this.tree.tree?.file(key)) await this.tree.refresh();
    if (!this.tree.tree?.file(key)) throw new Error("The note is not available in the file browser.");
    if (!this.tree.reveal(key)) throw new Error("The note could not be found in its folder.");
  }

  /** Shows a folder, or with "" the whole vault. */
  async revealFolder(path: string): Promise<void> {
    this.setMode("pinned");
    this.closeSearch();
    if (!this.tree.tree?.folder(path)) await this.tree.refresh();
    if (!this.tree.tree?.folder(path)) throw new Error("The folder is not available in the file browser.");
    this.tree.zoomTo(path);
    this.tree.focus();
  }

  captureSessionState(): FileBrowserSessionState {
    const { pinned } = this;
    return { version: 3, open: pinned, pinned, ...(pinned ? focusOf(this.pinnedView) : NO_FOCUS) };
  }

  restoreSessionState(state: unknown): void {
    if (typeof state !== "object" || state === null) return;
    this.temporary = false;
    if (wasPinned(state)) {
      this.pinnedView = viewFromStored(state);
      this.setMode("pinned");
      this.tree.view = this.pinnedView;
    } else this.setMode("closed");
  }

  private setMode(mode: "pinned" | "temporary" | "closed"): void {
    const hadFocus = this.element.contains(document.activeElement);
    this.pinned = mode === "pinned";
    this.temporary = mode === "temporary";
    if (mode !== "closed") this.docks = this.pinned;
    writeDeviceKey(this.store, PINNED_KEY, this.pinned ? "1" : "0");
    this.applyMode();
    if (mode === "closed" && hadFocus) document.querySelector<HTMLElement>('#icon-sidebar [data-nav="notes"]')?.focus();
  }

  private applyMode(): void {
    const { element, isOpen, pinned, temporary } = this;
    // Before there is a vault, the page in the middle asks for one.
    const shown = isOpen && (this.vault !== null || temporary);
    document.body.classList.toggle("file-panel-pinned", pinned && shown);
    document.body.classList.toggle("file-panel-temporary-open", temporary);
    element.classList.toggle("open", shown);
    element.classList.toggle("file-panel-temporary", temporary);
    element.dataset.browserView = temporary ? "temporary" : pinned ? "pinned" : "none";
    element.toggleAttribute("inert", !shown);
    if (shown) element.removeAttribute("aria-hidden");
    else element.setAttribute("aria-hidden", "true");
    this.overlay.hidden = !temporary;
    this.pinButton.setAttribute("aria-pressed", String(pinned));
    if (shown && !this.vault) this.showConnectPrompt();
    this.ports.onToggled();
  }

  private showConnectPrompt(): void {
    const render = createConnectView({ chooseVaultFolder: this.ports.chooseVaultFolder, canChooseFolder: () => true });
    render(this.emptySlot, "Files", () => {});
  }

  private keyPressed(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.defaultPrevented || !this.temporary) return;
    event.preventDefault();
    this.closeTemporary();
  }

  // Search

  private openSearch(): void {
    this.searchBox.hidden = false;
    this.searchButton.setAttribute("aria-expanded", "true");
    this.searchInput.focus();
  }

  private closeSearch(): void {
    if (this.searchBox.hidden) return;
    this.searchBox.hidden = true;
    this.searchButton.setAttribute("aria-expanded", "false");
    this.searchInput.value = "";
    this.setSearchText("");
  }

  private setSearchText(text: string): void {
    this.tree.view.searchToggled.clear();
    this.search.setText(text);
    this.tree.element.scrollTop = 0;
    this.tree.render();
  }

  private searchKey(event: KeyboardEvent): void {
    if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === "Escape") {
      this.closeSearch();
      this.searchButton.focus();
    } else if (event.key === "ArrowDown") this.tree.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  // What stands around the tree

  private treeRendered(): void {
    const { tree, search } = this;
    const zoomed = tree.view.zoomedFolderPath;
    if (this.zoomSlot.dataset.path !== (zoomed ?? "")) {
      this.zoomSlot.dataset.path = zoomed ?? "";
      const ports = { zoomTo: (path: string | null) => tree.zoomTo(path), showMenu: this.showMenuOfRoot };
      this.zoomSlot.replaceChildren(...(zoomed === null ? [] : [createZoomBar(zoomed, ports)]));
    }
    this.drawStatus();
    this.drawEmptyState(zoomed, search);
    clearTimeout(this.savingFocus);
    this.savingFocus = setTimeout(() => this.saveFocus(), FOCUS_SAVED_AFTER_MS);
  }

  private drawStatus(): void {
    const status = this.search.status;
    this.status.hidden = !status;
    this.status.classList.toggle("file-panel-search-status-error", status?.isError ?? false);
    this.status.replaceChildren(
      ...(status ? [buildElement("span", { class: "file-panel-search-status-text", text: status.text })] : []),
      ...(status?.canOpenSearch && this.ports.hasPage("search")
        ? [
            buildElement("button", {
              type: "button",
              class: "file-panel-search-open",
              text: "Open in Search",
              title: "See every match in the Search view, which also pages the results",
              onClick: () => this.ports.shell.navigateToSearch?.(this.searchInput.value.trim()),
            }),
          ]
        : []),
    );
  }

  private drawEmptyState(zoomed: string | null, search: PanelSearch): void {
    if (!this.vault) return;
    const text = this.searchInput.value.trim();
    let message: string | null = null;
    if (this.tree.rows.length > 0) message = null;
    else if (search.isRunning) message = "Searching…";
    else if (search.isActive) message = `No files or folders match “${text}”.`;
    else if (zoomed !== null) message = "This folder is empty.";
    this.emptySlot.replaceChildren(
      ...(message === null
        ? []
        : [
            buildElement(
              "section",
              { class: "fp-empty", "aria-label": search.isActive ? "No search matches" : "Empty folder" },
              [
                buildElement("p", { text: message }),
                !search.isActive &&
                  createButton({
                    label: "New note",
                    small: true,
                    onClick: () => this.actions.newNote(zoomed ?? ""),
                    attributes: { class: "kit-button kit-button--secondary kit-button--small fp-empty-action" },
                  }),
              ],
            ),
          ]),
    );
  }

  private saveFocus(): void {
    clearTimeout(this.savingFocus);
    if (this.vault) writeDeviceKey(this.store, FOCUS_KEY + this.vaultKey, JSON.stringify(focusOf(this.pinnedView)));
  }
}

function parseStored(text: string | null): unknown {
  try {
    return JSON.parse(text ?? "null");
  } catch {
    return text;
  }
}

/** The folders of the panel, as pickers want them. */
function folderTreeOf(folder: FolderItem | undefined): FolderTreeNode {
  const { name = "", path = "", folders = [] } = folder ?? {};
  return { name, path, children: folders.map(folderTreeOf), files: [] };
}
