/*
 * Turns a folder path into crumbs, and crumbs into a bar with a button for each place above the
 * current one. Each crumb carries its own callback, so the bar needs no knowledge of paths. It is
 * built once from the crumbs it gets, and nothing here updates it afterwards.
 */
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";

export interface ZoomCrumb {
  readonly name: string;
  zoom(): void;
}

export interface ZoomBarPorts {
  zoomOut(): void;
  showMenu(event: MouseEvent): void;
}

/** Tells what the tree is narrowed to, the last crumb, with a way to all that it lies in. */
export function createZoomBar(crumbs: readonly ZoomCrumb[], { zoomOut, showMenu }: ZoomBarPorts): HTMLElement {
  const parts = crumbs.map(({ name, zoom }, index) => {
    // The tree is already at the last crumb, so it is neither a button nor followed by a
    // separator.
    if (index === crumbs.length - 1) {
      return buildElement("span", { class: "fp-zoom-crumb fp-zoom-current", "aria-current": "true", text: name });
    }
    return [
      buildElement("button", { type: "button", class: "fp-zoom-crumb", text: name, onClick: zoom }),
      buildElement("span", { class: "fp-zoom-sep", "aria-hidden": "true", text: "/" }),
    ];
  });
  return buildElement(
    "div",
    { class: "fp-zoom-bar", title: crumbs.map(({ name }) => name).join("/"), onContextmenu: showMenu },
    createIconButton({
      label: "Show all folders",
      icon: "arrow-left",
      onClick: zoomOut,
      attributes: { class: "kit-icon-button fp-zoom-back" },
    }),
    buildElement("div", { class: "fp-zoom-crumbs" }, parts),
  );
}

/** A crumb for each folder of a path. */
export function folderCrumbs(path: string, zoomTo: (folder: string) => void): ZoomCrumb[] {
  const names = path === "" ? [] : path.split("/");
  // For "a/b/c" the crumb at index 1 is named "b" and zooms to "a/b".
  return names.map((name, index) => ({ name, zoom: () => zoomTo(names.slice(0, index + 1).join("/")) }));
}
