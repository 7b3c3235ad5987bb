import { createIconButton } from "../../../kit/controls";
import type { ShellActions } from "../../../records/workspace/shell-actions";
import type { DeviceStore } from "../../../vault/startup/device-keys";
import type { FileTree } from "../file-tree";
import type { PanelActions } from "../panel-actions";
import { type FileItem, folderKey, selectKeyOf } from "../panel-items";
import type { PanelMenus } from "../panel-menus";
import type { PanelVault } from "../panel-vault";
import { placementsOf } from "../placement-vault";
import { startFilePanelDrag } from "../tree-drag";
import { SharedLayout } from "./layouts";
import { ListPlacements, type RankedVault } from "./list-stores";
import { NavigatorPane } from "./navigator-pane";
import { Navigator } from "./state";

export interface PanelNavigatorPorts {
  readonly tree: FileTree;
  readonly actions: PanelActions;
  readonly menus: PanelMenus;
  readonly shell: ShellActions;
  readonly store: DeviceStore;
  focusPage(): void;
}

/** Holding an arrow key down goes through a list; only where it stops is a note opened, or a folder listed. */
const PREVIEW_DELAY_MS = 150;

/** The notes list as a part of the file panel: its state, its pane, and the button that shows it. */
export class PanelNavigator {
  readonly navigator: Navigator;
  readonly pane: NavigatorPane;
  readonly button: HTMLButtonElement;
  private readonly placements = new ListPlacements();
  private previewing: ReturnType<typeof setTimeout> | undefined;
  private following: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly ports: PanelNavigatorPorts) {
    const { tree, store, shell } = ports;
    const navigator = new Navigator(store, new SharedLayout(store));
    this.navigator = navigator;
    this.button = createIconButton({
      label: "Show notes list",
      icon: "list",
      pressed: false,
      onClick: () => navigator.setEnabled(!navigator.state.enabled),
      attributes: { id: "file-panel-navigator" },
    });
    navigator.registerFocusTarget("tree", () => {
      const { folder } = navigator.state;
      const key = folder ? folderKey(folder) : null;
      if (key !== null && tree.rows.indexOf(key) >= 0) tree.focusRow(key);
      else tree.focus();
      return tree.rows.length > 0;
    });
    tree.element.addEventListener("focusin", (event) => this.follow(event));
    navigator.subscribe(() => this.showState());
    this.pane = new NavigatorPane(navigator, {
      shell,
      store,
      topFiles: this.placements.topFiles,
      manualRanks: this.placements.manualRanks,
      openNote: (id, options) => this.open(id, options?.newPane === true),
      openAsset: (path, options) => this.open(`asset:${path}`, options?.newPane === true),
      preview: (id) => this.preview(id),
      focusPage: ports.focusPage,
      listActions: {
        onSelectionChange: () => {},
        onSelectionContextMenu: (event, ids) => {
          ports.menus.openFiles(
            ids.flatMap((id) => this.fileOf(id) ?? []),
            { x: event.clientX, y: event.clientY },
          );
        },
        onDragStart: (event, ids) => startFilePanelDrag(event, ids.map(keyOfRow)),
      },
    });
  }

  openVault(vault: PanelVault, vaultKey: string): void {
    this.navigator.openVault(vaultKey);
    this.placements.open(placementsOf(vault) as RankedVault | null);
  }

  /** A press on a folder lists it. True when the press has done all it was meant to do. */
  choose(folder: string): boolean {
    const { enabled, folder: listed } = this.navigator.state;
    if (!enabled || listed === folder) {
      // Pressed again, it may be wanted in front once more.
      this.navigator.change({ inFront: enabled });
      return false;
    }
    this.navigator.setFolder(folder);
    return this.ports.tree.view.expandedFolders.has(folder);
  }

  /** Goes on by keyboard from a folder to its notes. False when there are none, or they aren't listed. */
  enter(folder: string): boolean {
    if (!this.navigator.state.enabled) return false;
    this.navigator.setFolder(folder);
    return this.navigator.focus("list");
  }

  /** Lists the folder to which somebody has gone by keyboard. A press says itself what it is for. */
  private follow({ target }: FocusEvent): void {
    clearTimeout(this.following);
    const row = this.ports.tree.rowAt(target);
    if (row?.item.kind !== "folder" || !this.navigator.state.enabled) return;
    const { path } = row.item;
    this.following = setTimeout(() => {
      const focused = document.activeElement;
      if (focused?.matches(":focus-visible") && this.ports.tree.rowAt(focused)?.key === row.key) {
        this.navigator.change({ folder: path });
      }
    }, PREVIEW_DELAY_MS);
  }

  private showState(): void {
    const { enabled, folder } = this.navigator.state;
    const label = enabled ? "Hide notes list" : "Show notes list";
    this.button.setAttribute("aria-pressed", String(enabled));
    this.button.setAttribute("aria-label", label);
    this.button.dataset.tooltip = label;
    this.ports.tree.setListed(enabled && folder ? folderKey(folder) : null);
  }

  private fileOf(rowId: string): FileItem | null {
    return this.ports.tree.tree?.file(keyOfRow(rowId)) ?? null;
  }

  private open(rowId: string, newPane: boolean): void {
    clearTimeout(this.previewing);
    const file = this.fileOf(rowId);
    if (file) void this.ports.actions.open(file, newPane ? "new-tab" : "here");
    else this.ports.shell.navigateToNote?.(rowId);
  }

  private preview(rowId: string): void {
    clearTimeout(this.previewing);
    this.previewing = setTimeout(() => {
      // The keyboard stays in the list for the next arrow.
      const file = this.fileOf(rowId);
      if (file) void this.ports.actions.open(file, "preview");
      else this.ports.shell.shellNavigate?.("notes", { noteId: rowId }, { keepsFocus: true });
    }, PREVIEW_DELAY_MS);
  }
}

/** The key under which the tree knows a row of the list. */
function keyOfRow(id: string): string {
  const path = /^asset:(.+)$/s.exec(id)?.[1];
  return path === undefined ? selectKeyOf(id) : `raw:${path}`;
}
