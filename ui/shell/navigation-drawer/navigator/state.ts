import { isInFolder } from "../../../../shared/fs/paths";
import { asPlainObject, cloneJson, isPlainObject } from "../../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";
import { type ListLayout, layoutOf, parsed, type SharedLayout } from "./layouts";

/** What the notes list and the file panel know of each other. */
export interface NavigatorState {
  readonly vaultReady: boolean;
  /** The notes list is wanted. Whether it shows is up to the file panel as well. */
  readonly enabled: boolean;
  /** The folder that it lists; empty for the vault's root, null before one was chosen. */
  readonly folder: string | null;
  readonly includeSubfolders: boolean;
  /** The layouts that folders have of their own, by their paths. */
  readonly folderViews: Readonly<Record<string, ListLayout>>;
  /** The file panel stands beside the workspace. Else it lies over it, or isn't there. */
  readonly panelDocked: boolean;
  readonly panelOpen: boolean;
  /** The id of what the workspace shows. */
  readonly activeItemId: string | null;
  /** Where there is no room for both, the list has come in front of the folders. */
  readonly inFront: boolean;
}

/** The state of the list as saved sessions hold it. */
export interface NavigatorSnapshot {
  readonly enabled: boolean;
  readonly folder: string | null;
  readonly includeSubfolders: boolean;
  readonly layoutScope: "folder" | "shared";
  readonly layout: ListLayout | null;
}

type Listener = (state: NavigatorState, previous: NavigatorState) => void;
type FocusTarget = "tree" | "list";

const LIST_KEY = "quimbel:notes-list:";
const VIEWS_KEY = "quimbel:notes-list-folders:";
const MAX_FOLDER_VIEWS = 500;

/** The one state of the notes list. The file panel drives it, the list's own pane follows it. */
export class Navigator {
  private current: NavigatorState = {
    vaultReady: false,
    enabled: false,
    folder: null,
    includeSubfolders: false,
    folderViews: {},
    panelDocked: false,
    panelOpen: false,
    activeItemId: null,
    inFront: false,
  };
  private readonly listeners = new Set<Listener>();
  private readonly focusTargets = new Map<FocusTarget, () => boolean>();
  private vaultKey = "";

  constructor(
    private readonly store: DeviceStore,
    readonly shared: SharedLayout,
  ) {}

  get state(): NavigatorState {
    return this.current;
  }

  subscribe(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  change(change: Partial<NavigatorState>): void {
    const previous = this.current;
    const isSame = (Object.keys(change) as (keyof NavigatorState)[]).every((key) => change[key] === previous[key]);
    if (isSame) return;
    this.current = { ...previous, ...change };
    if (this.vaultKey) this.keep();
    for (const listener of [...this.listeners]) listener(this.current, previous);
  }

  /** Follows another vault: each has a folder and layouts of its own. */
  openVault(vaultKey: string): void {
    this.vaultKey = "";
    const { enabled, folder, includeSubfolders } = asPlainObject(
      parsed(readDeviceKey(this.store, LIST_KEY + vaultKey)),
    );
    const views = Object.entries(asPlainObject(parsed(readDeviceKey(this.store, VIEWS_KEY + vaultKey))));
    this.change({
      vaultReady: true,
      enabled: enabled === true,
      folder: typeof folder === "string" ? folder : "",
      includeSubfolders: includeSubfolders === true,
      folderViews: Object.fromEntries(
        views.flatMap(([path, value]) => {
          const layout = layoutOf(value);
          return layout ? [[path, layout] as const] : [];
        }),
      ),
    });
    this.vaultKey = vaultKey;
  }

  setEnabled(enabled: boolean): void {
    this.change({ enabled, inFront: enabled });
  }

  /** Lists a folder, and shows the list in front where there is room for one alone. */
  setFolder(folder: string): void {
    this.change({ folder, inFront: true });
  }

  // Layouts

  /** The layout of a folder's own, or null. */
  folderView(folder: string | null): ListLayout | null {
    const { folderViews } = this.current;
    return folder !== null && Object.hasOwn(folderViews, folder) ? folderViews[folder]! : null;
  }

  /** The layout in which a folder is shown. */
  layoutFor(folder: string | null): ListLayout {
    return this.folderView(folder) ?? this.shared.get();
  }

  /** Gives a folder a layout of its own, or takes it away. */
  setFolderView(folder: string, layout: unknown): void {
    const { [folder]: known, ...others } = this.current.folderViews;
    if (layout === null) {
      if (known) this.storeViews(others);
      return;
    }
    const valid = layoutOf(layout);
    if (!valid || (!known && Object.keys(others).length >= MAX_FOLDER_VIEWS)) return;
    this.storeViews({ ...others, [folder]: cloneJson(valid) });
  }

  /** Takes the layouts of a folder, and of those in it, along to its new path. */
  renameFolderViews(from: string, to: string): void {
    if (from === "") return;
    const mapped = (path: string) => (isInFolder(path, from) ? to + path.slice(from.length) : path);
    const entries = Object.entries(this.current.folderViews);
    const moved = entries.filter(([path]) => isInFolder(path, from));
    if (moved.length > 0) {
      const stayed = entries.filter(([path]) => !isInFolder(path, from));
      this.storeViews(Object.fromEntries([...stayed, ...moved.map(([path, view]) => [mapped(path), view] as const)]));
    }
    const { folder } = this.current;
    if (folder) this.change({ folder: mapped(folder) });
  }

  // Sessions

  capture(): NavigatorSnapshot {
    const { enabled, folder, includeSubfolders } = this.current;
    const own = this.folderView(folder);
    const layout = cloneJson(own ?? this.shared.get());
    return { enabled, folder, includeSubfolders, layoutScope: own ? "folder" : "shared", layout };
  }

  restore(snapshot: unknown): void {
    if (!isPlainObject(snapshot) || snapshot["enabled"] !== true) {
      this.change({ enabled: false });
      return;
    }
    const folder = typeof snapshot["folder"] === "string" ? snapshot["folder"] : "";
    const layout = layoutOf(snapshot["layout"]);
    if (layout && snapshot["layoutScope"] === "folder") this.setFolderView(folder, layout);
    else if (layout) this.shared.set(cloneJson(layout));
    this.change({ enabled: true, folder, includeSubfolders: snapshot["includeSubfolders"] === true });
  }

  // The keyboard goes from the tree to the list and back

  registerFocusTarget(name: FocusTarget, focus: () => boolean): void {
    this.focusTargets.set(name, focus);
  }

  /** False when there is nothing to take the focus. */
  focus(name: FocusTarget): boolean {
    return this.focusTargets.get(name)?.() ?? false;
  }

  private storeViews(folderViews: NavigatorState["folderViews"]): void {
    this.change({ folderViews });
    if (this.vaultKey) writeDeviceKey(this.store, VIEWS_KEY + this.vaultKey, JSON.stringify(folderViews));
  }

  private keep(): void {
    const { enabled, folder, includeSubfolders } = this.current;
    writeDeviceKey(this.store, LIST_KEY + this.vaultKey, JSON.stringify({ enabled, folder, includeSubfolders }));
  }
}
