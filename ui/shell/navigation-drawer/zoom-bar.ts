import { buildElement } from "../kit/build-element";
import { createIconButton } from "../kit/controls";

export interface ZoomBarPorts {
  zoomTo(folder: string | null): void;
  showMenu(event: MouseEvent): void;
}

/** Tells which folder the tree is narrowed to, with a way to each folder above it. */
export function createZoomBar(folder: string, { zoomTo, showMenu }: ZoomBarPorts): HTMLElement {
  const names = folder.split("/");
  const crumbs = names.map((name, index) => {
    if (index === names.length - 1) {
      return buildElement("span", { class: "fp-zoom-crumb fp-zoom-current", "aria-current": "true", text: name });
    }
    const path = names.slice(0, index + 1).join("/");
    return [
      buildElement("button", { type: "button", class: "fp-zoom-crumb", text: name, onClick: () => zoomTo(path) }),
      buildElement("span", { class: "fp-zoom-sep", "aria-hidden": "true", text: "/" }),
    ];
  });
  return buildElement(
    "div",
    { class: "fp-zoom-bar", title: folder, onContextmenu: showMenu },
    createIconButton({
      label: "Show all folders",
      icon: "arrow-left",
      onClick: () => zoomTo(null),
      attributes: { class: "kit-icon-button fp-zoom-back" },
    }),
    buildElement("div", { class: "fp-zoom-crumbs" }, crumbs),
  );
}
