import { ArrowUpRight, Crosshair, type IconNode } from "lucide";
import { fileNameOf } from "../../../shared/fs/paths";
import { createListOptionMarker } from "../../editor/properties/list-option";
import { buildElement, shownText } from "../../kit/build-element";
import { createIcon, type IconName, iconFromMarkup } from "../../kit/icons";
import { itemTypePresentation, type PresentableItem } from "../../note/types/presentation";
import { baseNameOf } from "../../vault/index/path-rules";
import { type TargetLook, updateOutlineElement, updateOutlineToggle } from "./canvas-outline/outline-element";
import type { FileMark } from "./file-marks";
import { type FileItem, hasOtherFileName, type PanelItem } from "./panel-items";
import { UNPLACED_KEY } from "./placed-items";
import type { LeafItem } from "./search-scope";
import { treeOptionOf, treeProperty } from "./tree-property";
import { fileOf, isContainer, type TreeRow } from "./tree-rows";

const ICON_SIZE = 14;

export interface RowElementPorts {
  /** Whether a click can show the file. */
  canOpen(item: PanelItem): boolean;
  /** The note of an id, if the vault has it. */
  readonly lookOfNote?: TargetLook;
  /** The names of the others who write in a note now. */
  readonly editorsOf?: (noteId: string) => readonly string[];
  /** Whether others have a folder, too. */
  readonly isShared?: (folder: string) => boolean;
  readonly markOf?: (file: FileItem) => FileMark | null;
  /** Whether another file of its folder is shown with the same name. */
  readonly hasNamesake?: (file: FileItem) => boolean;
}

/** The element of a row. What it shows is filled in by `updateRowElement`. */
export function createRowElement(row: TreeRow, ports: RowElementPorts): HTMLElement {
  const { shape } = row;
  const isFile = shape === "file" || shape === "outline";
  const classes = isFile
    ? `fp-row ${shape === "outline" ? "fp-canvas-outline-row" : "fp-file"}`
    : `fp-row fp-folder-header${shape === "collection" ? " fp-collection-header" : ""}`;
  const element = buildElement(
    "div",
    {
      class: classes,
      role: "treeitem",
      tabindex: "-1",
      draggable: shape !== "new-folder" && shape !== "outline" && "true",
    },
    buildElement("span", { class: "fp-arrow" }, shape !== "file" && createIcon("chevron-right", 12)),
    buildElement("span", { class: isFile ? "fp-file-icon" : "fp-folder-icon" }),
    buildElement("span", { class: isFile ? "fp-file-name" : "fp-folder-name" }),
    isFile && buildElement("span", { class: "fp-file-mark", hidden: true }),
    shape === "file" && createFingerHandle(),
    shape === "folder" &&
      buildElement(
        "button",
        { type: "button", class: "fp-folder-actions", tabindex: "-1", "aria-hidden": "true", title: "New…" },
        createIcon("add", 14),
      ),
  );
  updateRowElement(element, row, null, ports);
  return element;
}

/** Moves the file by finger, where a finger on the row itself scrolls the tree. */
function createFingerHandle(): HTMLElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: "fp-mobile-drag-handle",
      tabindex: "-1",
      "aria-label": "Actions, or drag to move",
      "aria-haspopup": "menu",
      title: "Tap for actions, drag to move",
    },
    createIcon("drag", 14),
  );
}

/** Rows take over elements from others of their shape, so everything that tells them apart is set here. */
export function updateRowElement(
  element: HTMLElement,
  row: TreeRow,
  previous: TreeRow | null,
  ports: RowElementPorts,
): void {
  const { key, item, level, position, siblings, selected, current } = row;
  element.dataset.rowKey = key;
  if (previous?.level !== level) {
    element.style.setProperty("--level", String(level - 1));
    element.setAttribute("aria-level", String(level));
  }
  if (previous?.position !== position) element.setAttribute("aria-posinset", String(position));
  if (previous?.siblings !== siblings) element.setAttribute("aria-setsize", String(siblings));
  element.classList.toggle("fp-selected", selected);
  if (current) element.setAttribute("aria-current", "page");
  else element.removeAttribute("aria-current");

  if (item.kind === "new-folder") showIcon(element, "folder");
  else if (isContainer(item)) updateContainer(element, row);
  else if (item.kind !== "outline") {
    element.setAttribute("aria-selected", String(selected));
    updateOutlineToggle(element, item, row.expanded);
  }
  if (item.kind === "outline") {
    if (previous?.item !== item) updateOutlineElement(element, item, ports.lookOfNote);
    return;
  }
  if (item.kind === "new-folder") return;
  if (previous?.item !== item) {
    const name = element.querySelector(".fp-folder-name, .fp-file-name")!;
    // Somebody may be typing another name there.
    if (!name.querySelector("input")) name.textContent = shownText(item.name);
    if (isContainer(item)) element.setAttribute("aria-label", item.name);
    else updateLeaf(element, item, ports);
  }
  // A type can get another look while its notes stay the same.
  if (!isContainer(item)) showLook(element, item, ports);
  const option = isContainer(item) ? "" : showOption(element, item);
  const others = isContainer(item) ? showShared(element, item, ports) : showEditors(element, ports);
  const mark = isContainer(item) ? "" : showMark(element, item, ports);
  const called = isContainer(item) ? "" : showFileName(element, item, ports);
  const description = element.dataset.tooltip || [called, option, others, mark].filter(Boolean).join(". ");
  if (description) element.setAttribute("aria-description", description);
  else element.removeAttribute("aria-description");
}

/** The icon of what a note has in the property that people chose for it, or its place. The answer tells it in words. */
function showOption(element: HTMLElement, item: LeafItem): string {
  const property = treeProperty();
  if (!property && !element.dataset.option) return "";
  const file = item.kind === "link" ? item.target : item;
  const option =
    property && (file?.kind === "note" || file?.kind === "bare") ? treeOptionOf(property, file.meta) : null;
  const shown = property ? JSON.stringify(option?.look ?? null) : "";
  const words = property && option?.text ? `${property.label}: ${option.text}` : "";
  if (shown !== (element.dataset.option ?? "")) {
    element.dataset.option = shown;
    element.querySelector(".fp-file-option")?.remove();
    const marker = property && createListOptionMarker({ ...option?.look, className: "fp-file-option" });
    if (marker) element.querySelector(".fp-file-icon")!.after(marker);
  }
  const marker = element.querySelector<HTMLElement>(".fp-file-option");
  if (marker) marker.title = words;
  return words;
}

/** What stands beside the title of a note that has a namesake. The answer tells it in words. */
function showFileName(element: HTMLElement, item: LeafItem, ports: RowElementPorts): string {
  const name = nameBesideTitle(item, ports);
  const shown = element.querySelector<HTMLElement>(".fp-file-called");
  if (name === "" || item.kind !== "note") {
    shown?.remove();
    return "";
  }
  const called = shown ?? buildElement("span", { class: "fp-file-called" });
  const words = wordsOfFileName(item);
  called.textContent = shownText(name);
  called.title = words;
  if (!shown) nameSlot(element).after(called);
  return words;
}

/**
 * What tells a note from another one with its title in the same folder: the name of its file, or how that goes on after the title.
 * Empty for others.
 */
function nameBesideTitle(item: LeafItem, { hasNamesake }: RowElementPorts): string {
  if (item.kind !== "note" || hasNamesake?.(item) !== true) return "";
  const name = baseNameOf(item.meta.filename);
  return name.startsWith(item.name) ? name.slice(item.name.length).trim() : name;
}

/** The name of the one who writes in a note, or how many do. The answer tells it in words. */
function showEditors(element: HTMLElement, { editorsOf }: RowElementPorts): string {
  const { noteId } = element.dataset;
  const names = (noteId !== undefined && editorsOf?.(noteId)) || [];
  element.classList.toggle("fp-file--being-edited", names.length > 0);
  const shown = element.querySelector<HTMLElement>(".fp-edit-presence-marker");
  if (names.length === 0) {
    shown?.remove();
    return "";
  }
  const marker = shown ?? buildElement("span", { class: "fp-edit-presence-marker" });
  const words = `${names.join(", ")} ${names.length === 1 ? "is" : "are"} editing`;
  marker.textContent = shownText(names.length === 1 ? names[0]! : String(names.length));
  marker.title = words;
  if (!shown) element.append(marker);
  return words;
}

interface MarkLook {
  /** The classes of a marked row and of the sign in it. */
  readonly row: string;
  readonly marker: string;
  readonly icon: IconName | IconNode;
  readonly words: string;
  /** What the pointer can do there. */
  readonly hint?: string;
}

const MARKS: Readonly<Record<FileMark, MarkLook>> = {
  "on-canvas": {
    row: "fp-file--on-active-canvas",
    marker: "fp-canvas-presence-marker",
    icon: Crosshair,
    words: "On active canvas",
    hint: "; click to locate, double-click to open",
  },
  linked: {
    row: "fp-file--linked-from-active-note",
    marker: "fp-note-link-presence-marker",
    icon: "link",
    words: "Linked from active note",
  },
};

/** A sign on what lies on the open canvas or is linked from the open note. The answer tells it in words. */
function showMark(element: HTMLElement, item: LeafItem, { markOf }: RowElementPorts): string {
  const file = fileOf(item);
  const mark = (file && markOf?.(file)) ?? null;
  for (const [name, { row, marker, icon, words, hint = "" }] of Object.entries(MARKS)) {
    const isOn = name === mark;
    if (element.classList.contains(row) === isOn) continue;
    element.classList.toggle(row, isOn);
    if (isOn) element.append(buildElement("span", { class: marker, title: words + hint }, createIcon(icon, 12)));
    else element.querySelector(`.${marker}`)?.remove();
  }
  return mark ? MARKS[mark].words : "";
}

/** A sign on folders that others have, too. The answer tells it in words. */
function showShared(element: HTMLElement, item: TreeRow["item"], { isShared }: RowElementPorts): string {
  const shown = element.querySelector(".fp-shared-marker");
  if (item.kind !== "folder" || !isShared?.(item.path)) {
    shown?.remove();
    return "";
  }
  const words = "Shared with others";
  if (!shown)
    nameSlot(element).after(buildElement("span", { class: "fp-shared-marker", title: words }, createIcon("share", 12)));
  return words;
}

export function nameSlot(element: HTMLElement): HTMLElement {
  return element.querySelector<HTMLElement>(".fp-folder-name, .fp-file-name")!;
}

/** What can't be read is greyed, and says why. */
function showUnreadable(element: HTMLElement, item: LeafItem | TreeRow["item"] | null): void {
  const reason = item && "unreadable" in item ? item.unreadable : undefined;
  element.classList.toggle("fp-unreadable", reason !== undefined);
  if (reason === undefined) delete element.dataset.tooltip;
  else element.dataset.tooltip = `It can't be read. ${reason}`;
}

function updateContainer(element: HTMLElement, { item, expanded, filled }: TreeRow): void {
  showUnreadable(element, item);
  element.classList.toggle("has-children", filled);
  element.setAttribute("aria-expanded", String(expanded));
  if (item.kind === "folder") {
    element.dataset.folderPath = item.path;
    showIcon(element, expanded && filled ? "folder-open" : "folder");
  } else if (item.kind === "collection") {
    element.dataset.collectionId = item.collection?.id ?? "";
    showIcon(element, item.key === UNPLACED_KEY ? "warning" : "board");
  }
}

function updateLeaf(element: HTMLElement, item: LeafItem, ports: RowElementPorts): void {
  const { classList, dataset } = element;
  const file = fileOf(item);
  showUnreadable(element, file);
  classList.toggle("fp-file--openable", isOpenable(item, ports));
  classList.toggle("fp-asset", file?.kind === "asset");
  classList.toggle("fp-saved-view", item.kind === "saved-view");
  classList.toggle("fp-linked-file", item.kind === "link");
  classList.toggle("fp-broken-link", item.kind === "link" && !file);
  // Commands on the focused row mean this note.
  if (file && file.kind !== "asset") dataset.noteId = file.meta.id;
  else delete dataset.noteId;
  if (file) dataset.sourcePath = file.path;
  else delete dataset.sourcePath;
  const mark = element.querySelector<HTMLElement>(".fp-file-mark")!;
  mark.hidden = file === null || !hasOtherFileName(file);
  if (file && !mark.hidden) mark.dataset.tooltip = wordsOfFileName(file);
}

function wordsOfFileName({ path }: FileItem): string {
  return `Its file is called “${fileNameOf(path)}”`;
}

function isOpenable(item: LeafItem, { canOpen }: RowElementPorts): boolean {
  const file = fileOf(item);
  return item.kind === "saved-view" || (file !== null && canOpen(file));
}

/** What kind of file it is, as an icon and in words. */
function showLook(element: HTMLElement, item: LeafItem, ports: RowElementPorts): void {
  const file = fileOf(item);
  if (!file) {
    element.setAttribute("aria-label", item.kind === "saved-view" ? `Open Saved View: ${item.name}` : item.name);
    showIcon(element, item.kind === "saved-view" ? "filter" : "warning");
    return;
  }
  const look = itemTypePresentation(presentable(file), ICON_SIZE);
  element.dataset.fileType = look.type;
  const action = item.kind === "link" ? "Open linked" : "Open";
  const name = [item.name, nameBesideTitle(item, ports)].filter(Boolean).join(" ");
  element.setAttribute(
    "aria-label",
    isOpenable(item, ports) ? `${action} ${look.label}: ${name}` : `${look.label} asset: ${name}. Preview unavailable.`,
  );
  if (item.kind === "link") showIcon(element, `link:${look.icon}`, () => shortcutIcon(look.icon));
  else showIcon(element, look.icon, () => iconFromMarkup(look.icon));
}

/** A shortcut looks like its file, with an arrow to it. */
function shortcutIcon(markup: string): Node {
  const icon = document.createDocumentFragment();
  icon.append(
    iconFromMarkup(markup),
    buildElement("span", { class: "fp-link-badge", "aria-hidden": "true" }, createIcon(ArrowUpRight, 9)),
  );
  return icon;
}

function presentable(item: FileItem): PresentableItem {
  return item.kind === "asset" ? { path: item.path } : item.meta;
}

/** Most rows that take over an element have the same icon. */
const shownIcons = new WeakMap<Element, string>();

function showIcon(
  element: HTMLElement,
  name: string,
  create = () => createIcon(name as IconName, ICON_SIZE) as Node,
): void {
  const slot = element.querySelector(".fp-folder-icon, .fp-file-icon")!;
  if (shownIcons.get(slot) === name) return;
  shownIcons.set(slot, name);
  slot.replaceChildren(create());
}
