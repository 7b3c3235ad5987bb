import { itemTypePresentation, type PresentableItem } from "../../note/types/presentation";
import { buildElement } from "../kit/build-element";
import { createIcon } from "../kit/icons";
import type { PanelItem } from "./panel-items";
import type { TreeRow } from "./tree-rows";

const ICON_SIZE = 14;

export interface RowElementPorts {
  /** Whether a click can show the file. */
  canOpen(item: PanelItem): boolean;
}

/** The element of a row. What it shows is filled in by `updateRowElement`. */
export function createRowElement(row: TreeRow, ports: RowElementPorts): HTMLElement {
  const { kind } = row.item;
  const isFolder = kind === "folder" || kind === "new-folder";
  const element = buildElement(
    "div",
    {
      class: isFolder ? "fp-row fp-folder-header" : "fp-row fp-file",
      role: "treeitem",
      tabindex: "-1",
      draggable: kind !== "new-folder" && "true",
    },
    buildElement("span", { class: "fp-arrow" }, isFolder && createIcon("chevron-right", 12)),
    buildElement("span", { class: isFolder ? "fp-folder-icon" : "fp-file-icon" }),
    buildElement("span", { class: isFolder ? "fp-folder-name" : "fp-file-name" }),
    kind === "folder" &&
      buildElement(
        "button",
        { type: "button", class: "fp-folder-actions", tabindex: "-1", "aria-hidden": "true", title: "New…" },
        createIcon("add", 14),
      ),
  );
  updateRowElement(element, row, null, ports);
  return element;
}

export function updateRowElement(
  element: HTMLElement,
  row: TreeRow,
  previous: TreeRow | null,
  ports: RowElementPorts,
): void {
  const { item, level, position, siblings, expanded, selected, current } = row;
  if (previous?.level !== level) {
    element.style.setProperty("--level", String(level - 1));
    element.setAttribute("aria-level", String(level));
  }
  if (previous?.position !== position) element.setAttribute("aria-posinset", String(position));
  if (previous?.siblings !== siblings) element.setAttribute("aria-setsize", String(siblings));
  element.classList.toggle("fp-selected", selected);
  if (current) element.setAttribute("aria-current", "page");
  else element.removeAttribute("aria-current");
  if (item.kind === "new-folder") {
    if (!previous) iconSlot(element).replaceChildren(createIcon("folder", ICON_SIZE));
    return;
  }

  if (item.kind === "folder") {
    const filled = item.folders.length + item.files.length > 0;
    element.classList.toggle("has-children", filled);
    element.setAttribute("aria-expanded", String(expanded));
    element.dataset.folderPath = item.path;
    const icon = expanded && filled ? "folder-open" : "folder";
    const slot = iconSlot(element);
    if (shownIcons.get(slot) !== icon) slot.replaceChildren(createIcon(icon, ICON_SIZE));
    shownIcons.set(slot, icon);
  } else element.setAttribute("aria-selected", String(selected));
  if (previous?.item === item) return;

  const name = nameSlot(element);
  // Somebody may be typing another name there.
  if (!name.querySelector("input")) name.textContent = item.name;
  if (item.kind === "folder") {
    element.setAttribute("aria-label", item.name);
    return;
  }
  const look = itemTypePresentation(presentable(item), ICON_SIZE);
  const openable = ports.canOpen(item);
  element.classList.toggle("fp-file--openable", openable);
  element.classList.toggle("fp-asset", item.kind === "asset");
  element.dataset.fileType = look.type;
  element.dataset.sourcePath = item.path;
  element.dataset.selectKey = item.key;
  if (item.kind === "note") element.dataset.noteId = item.meta.id;
  else delete element.dataset.noteId;
  element.setAttribute(
    "aria-label",
    openable ? `Open ${look.label}: ${item.name}` : `${look.label} asset: ${item.name}. Preview unavailable.`,
  );
  const slot = iconSlot(element);
  if (shownIcons.get(slot) === look.icon) return;
  shownIcons.set(slot, look.icon);
  slot.replaceChildren(iconFromMarkup(look.icon));
}

/** Most rows that take over an element have the same icon. */
const shownIcons = new WeakMap<Element, string>();

export function nameSlot(element: HTMLElement): HTMLElement {
  return element.querySelector<HTMLElement>(".fp-folder-name, .fp-file-name")!;
}

function iconSlot(element: HTMLElement): HTMLElement {
  return element.querySelector<HTMLElement>(".fp-folder-icon, .fp-file-icon")!;
}

function presentable(item: Exclude<PanelItem, { kind: "folder" }>): PresentableItem {
  if (item.kind === "note") return item.meta;
  return item.kind === "bare" ? { type: "note", ...item.meta } : { path: item.path };
}

const icons = new Map<string, Node>();

/** Parsed once for each look: thousands of rows share a few icons. */
function iconFromMarkup(markup: string): Node {
  const icon = icons.get(markup) ?? document.createRange().createContextualFragment(markup);
  icons.set(markup, icon);
  return icon.cloneNode(true);
}
