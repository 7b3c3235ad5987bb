/*
 * Shows the notes of the selected folder in a pane with a header, a search view and a handle for
 * its width. A change of the navigator's state or of the window's width runs `render`, which sets
 * classes and buttons and then hands the folder to `renderList`. The search view's code is loaded
 * the first time a list is needed, and later folders update the same view. Layout edits come back
 * from the view through `keepLayout`, and the keyboard passes between tree, list and page through
 * the navigator and the ports.
 */
import { splitPath } from "../../../../shared/fs/paths";
import { buildElement, shownText } from "../../../kit/build-element";
import { createButton, createIconButton } from "../../../kit/controls";
import { type SearchConfig, serializeSearchConfig } from "../../../records/search/search-config";
import type { ShellActions } from "../../../records/workspace/shell-actions";
import type {
  ListActions,
  ManualRanksStore,
  OpenRowOptions,
  SearchViewHandle,
  TopFilesStore,
} from "../../../results/contract/options";
import { queryForFolder } from "../../../search/language/folder-query";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";
import { createWidthHandle } from "../panel-width";
import { layoutOf } from "./layouts";
import type { Navigator, NavigatorState } from "./state";
import "./navigator-pane.css";

const WIDTH_KEY = "quimbel:notes-list-width";
const COLLAPSE_KEY = "quimbel:notes-list-collapse";
/** In a narrower window the list takes the place of the folders. */
const NARROW = "(max-width: 66rem)";

export interface NavigatorPanePorts {
  readonly shell: Pick<ShellActions, "openHoverFloat" | "scheduleTopHoverDismiss">;
  readonly store: DeviceStore;
  readonly topFiles: TopFilesStore;
  readonly manualRanks: ManualRanksStore;
  readonly listActions: ListActions;
  openNote(id: string, options?: OpenRowOptions): void;
  openAsset(path: string, options?: OpenRowOptions): void;
  /** Shows a note while the keyboard stays in the list. */
  preview(id: string): void;
  /** Hands the keyboard to the page in the middle. */
  focusPage(): void;
}

/** The notes of the folder that is selected in the file panel, beside it or in its place. */
export class NavigatorPane {
  readonly element: HTMLElement;
  private readonly title = buildElement("h2", { class: "navigator-pane-title", text: "Notes" });
  private readonly body = buildElement("div", { class: "navigator-pane-body" });
  private readonly back: HTMLButtonElement;
  private readonly subfolders: HTMLButtonElement;
  private readonly folderLayout: HTMLButtonElement;
  /**
   * This is a live query: `matches` is read in each render, and its change event starts one.
   */
  private readonly isNarrow = matchMedia(NARROW);
  private view: SearchViewHandle | null = null;
  /** The element that waits for the search view's code. */
  private pending: HTMLElement | null = null;
  /** What the list shows now. */
  private signature = "";

  constructor(
    private readonly navigator: Navigator,
    private readonly ports: NavigatorPanePorts,
  ) {
    this.back = createIconButton({
      label: "Back to folders",
      icon: "arrow-left",
      onClick: () => this.toFolders(),
      attributes: { class: "kit-icon-button navigator-pane-back" },
    });
    this.folderLayout = createIconButton({
      label: "Remember layout for this folder",
      icon: "pin",
      pressed: false,
      onClick: () => this.toggleFolderLayout(),
      attributes: { class: "kit-icon-button navigator-pane-folder-layout" },
    });
    this.subfolders = createIconButton({
      label: "Include notes from subfolders",
      icon: "folder-open",
      pressed: false,
      onClick: () => navigator.change({ includeSubfolders: !navigator.state.includeSubfolders }),
      attributes: { class: "kit-icon-button navigator-pane-subfolders" },
    });
    const close = createIconButton({
      label: "Hide notes list",
      icon: "close",
      onClick: () => navigator.setEnabled(false),
      attributes: { class: "kit-icon-button navigator-pane-close" },
    });
    const header = buildElement(
      "header",
      { class: "navigator-pane-header" },
      this.back,
      this.title,
      this.folderLayout,
      this.subfolders,
      close,
    );
    this.element = buildElement(
      "section",
      { id: "navigator-pane", "aria-label": "Notes in folder", onKeydown: (event) => this.keyPressed(event) },
      header,
      this.body,
    );
    // The handle is added last because it takes the finished element. With no stored width it gets
    // 0, which is what `Number(null)` gives.
    this.element.append(
      createWidthHandle(this.element, {
        label: "Width of the notes list",
        variable: "--navigator-pane-width",
        least: 220,
        most: 560,
        stored: Number(readDeviceKey(ports.store, WIDTH_KEY)),
        save: (width) => writeDeviceKey(ports.store, WIDTH_KEY, String(width)),
      }),
    );
    // The navigator can send the keyboard here by the name "list", and the answer tells whether
    // the list takes it.
    navigator.registerFocusTarget("list", () => this.focusList());
    navigator.subscribe((state, previous) => {
      if (state.activeItemId !== previous.activeItemId) this.selectActive(state.activeItemId);
      this.render();
    });
    this.isNarrow.addEventListener("change", () => this.render());
    this.render();
  }

  /** Brings the pane in line with the state of the navigation. */
  render(state: NavigatorState = this.navigator.state): void {
    const { enabled, panelOpen, panelDocked, folder, includeSubfolders, inFront } = state;
    // A panel that isn't docked counts as narrow too, whatever the window's width. In the narrow
    // case the pane opens only with `inFront`; in the wide case `inFront` makes no difference.
    const isNarrow = this.isNarrow.matches || !panelDocked;
    const isOpen = enabled && panelOpen && (!isNarrow || inFront);
    const isDocked = isOpen && !isNarrow;
    document.body.classList.toggle("navigator-pane-open", isOpen);
    document.body.classList.toggle("navigator-pane-docked", isDocked);
    this.element.classList.toggle("open", isOpen);
    this.element.classList.toggle("temporary", isOpen && !panelDocked);
    // The closed pane stays in the document, so `inert` keeps focus and clicks out of it.
    this.element.toggleAttribute("inert", !isOpen);
    if (isOpen) this.element.removeAttribute("aria-hidden");
    else this.element.setAttribute("aria-hidden", "true");

    // No folder gives "Notes". The root is the empty path: it reads "All folders" with subfolders
    // included and "Vault root" without them.
    const name = folder === null ? "Notes" : splitPath(folder).filename || "All folders";
    this.title.textContent = shownText(folder === "" && !includeSubfolders ? "Vault root" : name);
    this.title.title = folder || (this.title.textContent ?? "");
    // Whether this button is hidden also serves `keyPressed` and `toTree` as the sign of the
    // narrow case.
    this.back.hidden = !isNarrow;
    this.subfolders.setAttribute("aria-pressed", String(includeSubfolders));
    this.subfolders.classList.toggle("active", includeSubfolders);
    this.showFolderLayout(folder);
    // A closed pane that has no view yet doesn't load one. Once there is a view, it follows the
    // folder even while the pane is closed.
    if (isOpen || this.view) this.renderList(state);
  }

  private showFolderLayout(folder: string | null): void {
    // Null from `folderView` means that the folder has no layout of its own and uses the shared
    // one.
    const isOn = this.navigator.folderView(folder) !== null;
    const label = isOn
      ? "This folder has its own layout. Click to use the shared layout"
      : "Remember layout for this folder";
    this.folderLayout.disabled = folder === null;
    this.folderLayout.setAttribute("aria-pressed", String(isOn));
    this.folderLayout.classList.toggle("active", isOn);
    this.folderLayout.setAttribute("aria-label", label);
    this.folderLayout.dataset.tooltip = label;
  }

  // The list

  private renderList({ vaultReady, folder }: NavigatorState): void {
    if (!vaultReady || folder === null) {
      this.showMessage(vaultReady ? "Choose a folder in Files to list its notes." : "Opening vault…");
      return;
    }
    const config = this.configFor(folder);
    const text = serializeSearchConfig(config);
    // Renders also come from changes that don't touch the list, such as opening the panel. The
    // same text means the same query and layout, so the view is left alone.
    if (text === this.signature) return;
    this.signature = text;
    if (this.view) {
      this.view.update(config, text);
      return;
    }
    // A load that is already running is enough, because `mountList` reads the folder anew when the
    // code arrives.
    if (this.pending) return;
    const results = buildElement("div", { class: "navigator-pane-results" });
    this.pending = results;
    this.body.replaceChildren(results);
    Promise.all([import("../../../results/mount"), import("../../../results/layouts/list/list-layout")]).then(
      ([{ mountSearchView }, lists]) => {
        // `showMessage` clears `pending`, so a load whose element was replaced in the meantime
        // must not mount into it.
        if (this.pending !== results) return;
        this.pending = null;
        this.lists = lists;
        this.mountList(mountSearchView, results);
      },
      () => {
        // The message also clears `pending` and the signature. Without that, Retry would stop at
        // one of the two checks above and load nothing.
        if (this.pending === results) this.showMessage("The notes list could not load.", true);
      },
    );
  }

  /**
   * The layout comes from the folder or the shared store, but the query is made afresh from the
   * folder and the subfolder switch.
   */
  private configFor(folder: string): SearchConfig {
    const { includeSubfolders } = this.navigator.state;
    return {
      ...this.navigator.layoutFor(folder),
      query: queryForFolder(folder, { includeSubfolders }),
    } as SearchConfig;
  }

  private mountList(mount: typeof import("../../../results/mount").mountSearchView, results: HTMLElement): void {
    const { navigator, ports } = this;
    const { shell, topFiles, manualRanks, listActions } = ports;
    // The folder is read here and not handed over from `renderList`, since another may have been
    // chosen while the code was loading.
    const config = this.configFor(navigator.state.folder ?? "");
    this.signature = serializeSearchConfig(config);
    this.view = mount(results, config, (edited) => this.keepLayout(edited), this.signature, {
      queryReadOnly: true,
      includePrivate: true,
      fileContextMenuDetail: { top: true },
      topFiles,
      manualRanks,
      // This and `getSelectedId` are functions, so that the view, mounted once, sees the present
      // state and not the one at mounting.
      listFolderBase: () => navigator.state.folder,
      viewStateStorageKey: COLLAPSE_KEY,
      openNote: ports.openNote,
      openAsset: ports.openAsset,
      // The shell's own takes the pane that the preview belongs to before its options.
      openHoverFloat: (title, anchor, options) => shell.openHoverFloat?.(title, anchor, null, options),
      scheduleTopHoverDismiss: () => shell.scheduleTopHoverDismiss?.(),
      listActions,
      listKeyboard: {
        onKeyboardSelect: (id) => ports.preview(id),
        onKeyboardLeave: (direction) => {
          // Going back hands on whether the tree took the keyboard, while going forward always
          // counts as done.
          if (direction === "previous") return this.toTree();
          ports.focusPage();
          return true;
        },
        getSelectedId: () => navigator.state.activeItemId,
        openOnRowClick: true,
      },
    });
  }

  /** An edited layout belongs to the folder when that has one of its own, else to all. */
  private keepLayout(edited: SearchConfig): void {
    const { navigator } = this;
    const { folder } = navigator.state;
    const layout = layoutOf(edited);
    // An edit without views gives no layout, and then neither the signature nor a stored layout
    // changes.
    if (!layout) return;
    // The list shows it already.
    this.signature = serializeSearchConfig({ ...layout, query: edited.query });
    if (folder !== null && navigator.folderView(folder)) navigator.setFolderView(folder, layout);
    else navigator.shared.set(layout);
  }

  private showMessage(text: string, canRetry = false): void {
    // Everything about the old list goes together: the view, a load still running and the
    // signature. The next render with a folder then builds a new list, even for the same folder as
    // before.
    this.view?.destroy();
    this.view = null;
    this.pending = null;
    this.signature = "";
    const retry = createButton({
      label: "Retry",
      small: true,
      onClick: () => this.render(),
      attributes: { class: "kit-button kit-button--secondary kit-button--small navigator-pane-retry" },
    });
    this.body.replaceChildren(
      buildElement("div", { class: "navigator-pane-empty" }, buildElement("p", { text }), canRetry && retry),
    );
  }

  private toggleFolderLayout(): void {
    const { navigator } = this;
    const { folder } = navigator.state;
    // Switching on starts the folder with a copy of what the shared layout holds now, and
    // switching off passes null, which gives the folder back to the shared one.
    if (folder !== null) navigator.setFolderView(folder, navigator.folderView(folder) ? null : navigator.shared.get());
  }

  // The keyboard

  private keyPressed(event: KeyboardEvent): void {
    // Escape counts only in the narrow case, where there are folders to go back to, and only if
    // nothing inside the pane has used the key already.
    if (event.key === "Escape" && !event.defaultPrevented && !this.back.hidden) {
      event.preventDefault();
      event.stopPropagation();
      this.toFolders();
      return;
    }
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    const { target } = event;
    // Arrows pressed on a header button, for example, lead into the list. Rows, fields and
    // popovers keep the arrows for themselves.
    const isElsewhere =
      target instanceof Element &&
      !target.closest(".quimbel-search-list-item, input, textarea, select, [contenteditable], .kit-popover");
    if (isElsewhere && this.focusList()) event.preventDefault();
  }

  private toFolders(): void {
    // In the narrow case this closes the pane, and the keyboard goes to the tree after that.
    this.navigator.change({ inFront: false });
    this.navigator.focus("tree");
  }

  private toTree(): boolean {
    // In the wide case both stand side by side, so `inFront` is left as it is and only the
    // keyboard moves.
    if (!this.back.hidden) this.navigator.change({ inFront: false });
    return this.navigator.focus("tree");
  }

  private focusList(): boolean {
    // False tells the caller that the keyboard stayed where it was, because the pane is closed or
    // the list's code hasn't arrived.
    if (!this.element.classList.contains("open") || !this.lists) return false;
    if (!this.isSearching()) return this.lists.focusList(this.body);
    // The answer is true before the focus has moved; the move follows when the search is done.
    void this.focusOnceFound();
    return true;
  }

  /** Until then, the list has the notes of the folder before, and whoever went to one of them would lose the keys. */
  private async focusOnceFound(): Promise<void> {
    const before = document.activeElement;
    // It looks again once per frame. If the focus moves elsewhere in the meantime, the wait ends
    // and the list doesn't take it back.
    while (this.isSearching() && document.activeElement === before) await new Promise(requestAnimationFrame);
    if (document.activeElement === before) this.lists?.focusList(this.body);
  }

  private isSearching(): boolean {
    // The search view marks its root as busy while it looks for notes, and without a view the
    // answer is false.
    return this.body.querySelector('.quimbel-search-root[aria-busy="true"]') !== null;
  }

  /** The list's own module, once it is there. */
  private lists: typeof import("../../../results/layouts/list/list-layout") | null = null;

  /**
   * Follows a change of the active item from outside the list. Before the list's code is there
   * this does nothing, and the view asks `getSelectedId` for the item itself.
   */
  private selectActive(id: string | null): void {
    // Whoever is choosing in the list knows better.
    if (!this.body.contains(document.activeElement)) this.lists?.selectInList(this.body, id);
  }
}
