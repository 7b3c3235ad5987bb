import { asPlainObject } from "../../../shared/json/values";
import type { MenuEntry } from "../../kit/menu";
import { fileKeyOf } from "../../vault/index/path-rules";
import type { FileTree } from "./file-tree";
import { selectKeyOf } from "./panel-items";
import type { PanelMenus } from "./panel-menus";

export interface MenuRequestPorts {
  readonly tree: FileTree;
  readonly menus: PanelMenus;
}

/**
 * Answers "quimbel:file-contextmenu", by which other lists of files ask for the menu that the file has here. `kind` is
 * "meta" with an `id` or "file" with a `path`, `x` and `y` say where, and `items` are entries that come first. A
 * request that is taken is marked as handled.
 */
export function listenForMenuRequests({ tree, menus }: MenuRequestPorts): () => void {
  const listener = (event: Event) => {
    const { kind, id, path, x, y, items } = asPlainObject((event as CustomEvent).detail);
    if (!Number.isFinite(x) || !Number.isFinite(y)) return;
    const keys =
      kind === "meta" ? [selectKeyOf(`${id}`)] : kind === "file" ? [`raw:${path}`, fileKeyOf(`${path}`)] : [];
    const file = keys.map((key) => tree.tree?.file(key)).find(Boolean);
    // Who asks for a file that the tree doesn't know yet may have a menu of their own.
    if (!file) return;
    event.preventDefault();
    const before = (Array.isArray(items) ? items : []) as readonly MenuEntry[];
    menus.openFile(file, { x: x as number, y: y as number }, before);
  };
  window.addEventListener("quimbel:file-contextmenu", listener);
  return () => window.removeEventListener("quimbel:file-contextmenu", listener);
}
