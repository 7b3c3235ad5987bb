import { isInFolder, splitPath } from "../../../shared/fs/paths";
import { asPlainObject } from "../../../shared/json/values";
import type { PlacementParent } from "../../records/navigation/placements";
import { validFolder } from "./folder-sorting";
import type { NavigatorSnapshot } from "./navigator/state";

/** What a view of the tree remembers. */
export interface FilePanelViewState {
  /** The folder that the tree is narrowed to; null shows the whole vault. */
  zoomedFolderPath: string | null;
  /** The same for a Collection. At most one of the two is set. */
  zoomedCollectionId: string | null;
  /** The vault's root, "", is always among them. */
  expandedFolders: Set<string>;
  /** By their ids. */
  expandedCollections: Set<string>;
  selectedFiles: ReadonlySet<string>;
  /** Keys of folders and Collections that were opened or closed by hand while a search is shown. */
  searchToggled: Set<string>;
}

export function createViewState(): FilePanelViewState {
  return {
    zoomedFolderPath: null,
    zoomedCollectionId: null,
    expandedFolders: new Set([""]),
    expandedCollections: new Set(),
    selectedFiles: new Set(),
    searchToggled: new Set(),
  };
}

/** The part of a view that outlives the window, and that saved sessions hold. */
export interface PanelFocus {
  readonly focused: PlacementParent | null;
  readonly expanded: { readonly folders: readonly string[]; readonly collections: readonly string[] };
}

export interface FileBrowserSessionState extends PanelFocus {
  readonly version: 3;
  readonly open: boolean;
  readonly pinned: boolean;
  /** What the notes list showed. */
  readonly navigator?: NavigatorSnapshot;
}

export function focusOf(view: FilePanelViewState): PanelFocus {
  const { zoomedFolderPath: path, zoomedCollectionId: id, expandedFolders, expandedCollections } = view;
  return {
    focused: path !== null ? { kind: "folder", path } : id !== null ? { kind: "collection", id } : null,
    expanded: { folders: [...expandedFolders], collections: [...expandedCollections] },
  };
}

export const NO_FOCUS: PanelFocus = { focused: null, expanded: { folders: [], collections: [] } };

/** A view that looks as it was stored: in a session, on this device, or by an older version of either. */
export function viewFromStored(value: unknown): FilePanelViewState {
  const view = createViewState();
  const stored = typeof value === "string" ? { zoomedFolderPath: value } : asPlainObject(value);
  const old = !("expanded" in stored) && !("focused" in stored) && !("kind" in stored);
  const folders = old ? stored["expandedFolderPaths"] : asPlainObject(stored["expanded"])["folders"];
  for (const folder of Array.isArray(folders) ? folders : []) {
    const path = validFolder(folder);
    if (path) view.expandedFolders.add(path);
  }
  const { collections } = asPlainObject(stored["expanded"]);
  for (const id of Array.isArray(collections) ? collections : []) {
    if (typeof id === "string" && id !== "") view.expandedCollections.add(id);
  }
  const focus = "kind" in stored ? stored : asPlainObject(stored["focused"]);
  const zoomed = old ? stored["zoomedFolderPath"] : focus["kind"] === "folder" ? focus["path"] : null;
  view.zoomedFolderPath = validFolder(zoomed);
  if (view.zoomedFolderPath) expandPath(view, view.zoomedFolderPath);
  if (focus["kind"] === "collection" && typeof focus["id"] === "string") view.zoomedCollectionId = focus["id"];
  return view;
}

/** Whether a stored session had the panel docked. Older ones don't say so, but only a docked panel had a focus. */
export function wasPinned(value: unknown): boolean {
  const { version, pinned, focused, zoomedFolderPath } = asPlainObject(value);
  return pinned === true || (version !== 3 && Boolean(focused || zoomedFolderPath));
}

/** Opens a folder and those it lies in. */
export function expandPath(view: FilePanelViewState, folder: string): void {
  for (let path = folder; path !== ""; path = splitPath(path).subdir) view.expandedFolders.add(path);
}

/** A folder has another path now, or none any more. */
export function followFolder(view: FilePanelViewState, from: string, to: string | null): void {
  const follow = (path: string) => (isInFolder(path, from) ? to && to + path.slice(from.length) : path);
  const paths = [...view.expandedFolders].map(follow);
  view.expandedFolders.clear();
  for (const path of paths) if (path !== null) view.expandedFolders.add(path);
  if (view.zoomedFolderPath !== null) view.zoomedFolderPath = follow(view.zoomedFolderPath);
}
