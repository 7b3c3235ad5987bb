/*
 * Turns drags by mouse and finger over the file tree into moves of files and new places for
 * shortcuts, Collections and saved views. What the tree itself drags is remembered from start to
 * end, as each hover finds the container under the pointer, decides on an effect and marks it. A
 * drop decides anew, clears that state and then starts the work without waiting for it. Items from
 * another list are read from the event at the drop, as startFilePanelDrag wrote them.
 */
import type { PlacementParent, PlacementTarget } from "../../records/navigation/placements";
import {
  hasVaultDragPayload,
  readVaultDragItems,
  type VaultDragItem,
  writeVaultDragPayload,
} from "../../records/navigation/vault-drag";
import { decideDropKind } from "./drop-rules";
import type { FileTree } from "./file-tree";
import { listenToFingers } from "./finger-drag";
import { movableInto } from "./moves";
import type { PanelActions } from "./panel-actions";
import { itemRefFromSelectKey, type PanelItem, refOf } from "./panel-items";
import { isPlaced, type PlacedItem } from "./placed-items";
import type { PlacementActions } from "./placement-actions";
import type { PlacementVault } from "./placement-vault";
import type { ContainerItem } from "./search-scope";
import { isContainer, type TreeRow } from "./tree-rows";

/** How long a drag rests on a closed folder before it opens. */
const OPEN_AFTER_MS = 600;

export interface TreeDragPorts {
  readonly tree: FileTree;
  readonly actions: PanelActions;
  readonly placements: PlacementActions;
}

/** Lets rows be dragged onto folders and Collections, and out of the panel. The answer ends that. */
export function listenToDrags({ tree, actions, placements }: TreeDragPorts): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const { element } = tree;
  /** What the panel itself drags: while a drag hovers, its content can't be read. */
  let dragged: readonly VaultDragItem[] | null = null;
  let target: ContainerItem | null = null;
  // The element that carries the drag-over class. It is kept apart from target, because the same
  // container can get another element.
  let marked: HTMLElement | null = null;
  let opening: ReturnType<typeof setTimeout> | undefined;

  // The capturing dragstart listener on the document runs before this one, so end clears the
  // previous drag first and start then fills dragged.
  element.addEventListener("dragstart", start, { signal });
  element.addEventListener("dragover", over, { signal });
  element.addEventListener("dragleave", left, { signal });
  element.addEventListener("drop", drop, { signal });
  // Listens on the document, so a drag that began in another list clears the marks here too.
  document.addEventListener("dragend", end, { signal });
  // Nobody hears of the end of a drag whose row has gone out of the document meanwhile.
  document.addEventListener("dragstart", end, { signal, capture: true });
  const stopFingers = listenToFingers(tree, {
    begin(row) {
      // The count tells the finger drag how much it carries. With 0 nothing is remembered.
      const items = itemsOf(row);
      if (items.length > 0) dragged = items;
      return items.length;
    },
    hover: (target) => void hover(target, false),
    drop: (target) => void letGo(target, dragged ?? [], false),
    end,
  });

  function itemsOf(row: TreeRow): readonly VaultDragItem[] {
    return tree.itemsFor(row).flatMap(dragItemOf);
  }

  function start(event: DragEvent): void {
    // While rows are ticked, a finger that rests on one isn't there to take it away.
    const row = tree.isSelecting ? null : tree.rowAt(event.target);
    const items = row ? itemsOf(row) : [];
    // An empty payload cancels the event, and the browser then starts no drag. This also covers
    // the time while rows are ticked, when items is empty.
    if (writeVaultDragPayload(event.dataTransfer, items).length === 0) {
      event.preventDefault();
      return;
    }
    dragged = items;
    // Allows both effects that over may choose later. A dropEffect outside of what is allowed here
    // would make the browser refuse the drop.
    event.dataTransfer!.effectAllowed = "all";
    document.body.classList.add("file-panel-external-drag");
  }

  /** Over a file it is what the file lies in, over empty space the folder that the tree shows. */
  function containerUnder(target: EventTarget | null): ContainerItem | null {
    if (!(target instanceof Node && element.contains(target))) return null;
    const row = tree.rowAt(target);
    if (!row) return tree.root;
    return isContainer(row.item) ? row.item : tree.containerOf(row);
  }

  /** What the drop would do there; "none" also for what would change nothing. */
  function effectOn(container: ContainerItem | null, copy: boolean): "none" | "move" | "link" {
    // A container whose Collection isn't there has no destination, and nothing can be dropped on
    // it.
    const destination = container && parentOf(container);
    if (!destination || (destination.kind === "collection" && !placements.isAvailable)) return "none";
    // For a drag from another list dragged is null, so the choice rests on an empty list and the
    // closer look below is skipped.
    const kind = decideDropKind(dragged ?? [], destination, copy && placements.isAvailable);
    if (kind !== "move" || !dragged || destination.kind === "collection") return kind;
    const { physical, placed } = sort(dragged);
    // One placed item is enough for a move. Files and folders count only if at least one of them
    // can go there, so a drop that would move nothing isn't offered.
    return placed.length > 0 || movableInto(tree, physical, destination.path).length > 0 ? "move" : "none";
  }

  function hover(under: EventTarget | null, copy: boolean): "none" | "move" | "link" {
    const container = containerUnder(under);
    const effect = effectOn(container, copy);
    aim(effect === "none" ? null : container, effect === "link");
    return effect;
  }

  function over(event: DragEvent): void {
    if (!hasVaultDragPayload(event.dataTransfer)) return;
    const effect = hover(event.target, event.altKey);
    if (effect === "none") return;
    // The browser allows a drop only where dragover was cancelled, so a place with the effect
    // "none" has to leave the event alone.
    event.preventDefault();
    event.dataTransfer!.dropEffect = effect;
  }

  function aim(container: ContainerItem | null, link = false): void {
    // This runs again and again while a drag rests on one row. The timer starts anew only when the
    // key changes, or a folder would not open under a drag that keeps reporting.
    if (container?.key !== target?.key) {
      clearTimeout(opening);
      target = container;
      if (container && container !== tree.root) opening = setTimeout(() => tree.toggle(container, true), OPEN_AFTER_MS);
    }
    const header = headerOf(target);
    // As the tree scrolls, rows take over elements from others.
    if (header !== marked) marked?.classList.remove("drag-over", "drag-over-link");
    marked = header;
    marked?.classList.add("drag-over");
    marked?.classList.toggle("drag-over-link", link);
  }

  function headerOf(container: ContainerItem | null): HTMLElement | null {
    if (!container) return null;
    // The root is marked on the whole tree, as it stands for the empty space too.
    return container.key === tree.root?.key ? element : tree.rows.elementOf(container.key);
  }

  function left(event: DragEvent): void {
    // Also fires when the pointer passes from one row to the next. Only when the element it enters
    // lies outside the tree, or there is none, does the mark go.
    if (!(event.relatedTarget instanceof Node && element.contains(event.relatedTarget))) aim(null);
  }

  function drop(event: DragEvent): void {
    // What was remembered at the start goes before the payload. If nothing can be dropped, the
    // event stays uncancelled for others to handle.
    if (!letGo(event.target, dragged ?? readVaultDragItems(event.dataTransfer), event.altKey)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  /** False where the items can't go. */
  function letGo(under: EventTarget | null, items: readonly VaultDragItem[], copy: boolean): boolean {
    const container = containerUnder(under);
    // Has to come before end, which empties dragged and with it the ground for this choice. The
    // items themselves survive as an argument.
    const effect = effectOn(container, copy);
    end();
    const destination = container && parentOf(container);
    if (!destination || effect === "none" || items.length === 0) return false;
    void execute(items, destination, effect === "link", copy);
    return true;
  }

  // Shortcuts are made first, then files are moved, then placed items. Take a note and a shortcut
  // dropped with the effect "link": without copy the note gets a shortcut and the old shortcut
  // moves; with copy both targets get a new shortcut and the old one stays.
  async function execute(
    items: readonly VaultDragItem[],
    destination: PlacementParent,
    link: boolean,
    copy: boolean,
  ): Promise<void> {
    const { physical, placed } = sort(items);
    // A shortcut that is dropped among files goes to its new place as it is. Only a copy leaves it where it was.
    const linked = link
      ? items.filter(({ kind }) => copy || kind !== "link").flatMap((item) => targetFor(item) ?? [])
      : [];
    const rest = copy ? placed.filter(({ kind }) => kind !== "link") : placed;
    if (linked.length > 0)
      await placements.attempt("complete drop", (vault) => vault.addFileLinks(linked, destination));
    // A folder can't be the target of a shortcut, so when a folder receives a link drop, the
    // folders among the items are moved instead. A Collection takes no files or folders
    // themselves.
    const folders = physical.filter(({ kind }) => kind === "folder");
    if (destination.kind === "folder") await actions.move(link ? folders : physical, destination.path);
    if (rest.length > 0) await placements.attempt("complete drop", (vault) => replace(vault, rest, destination));
  }

  async function replace(
    vault: PlacementVault,
    items: readonly VaultDragItem[],
    parent: PlacementParent,
  ): Promise<void> {
    const links = items.flatMap((item) => (item.kind === "link" ? [item.id] : []));
    if (links.length > 0) await vault.moveFileLinks(links, parent);
    for (const item of items) {
      if (item.kind === "collection") await vault.moveFileCollection(item.id, parent);
      if (item.kind !== "saved-view") continue;
      // Read anew for each view, so that the revision handed over is the one listed just before
      // its move. If a view is gone this throws, and what was moved before it stays moved.
      const view = (await vault.listSavedViews()).find(({ id }) => id === item.id);
      if (!view) throw new Error("Saved View is no longer available.");
      await vault.moveSavedView(view.id, view.revision, parent);
    }
  }

  // A note, file or folder that the tree doesn't know falls out of both lists. Placed items are
  // told by their kind alone and need no lookup.
  function sort(items: readonly VaultDragItem[]) {
    const physical = items.flatMap((item) => itemOf(item) ?? []);
    return { physical, placed: items.filter(({ kind }) => !["note", "file", "folder"].includes(kind)) };
  }

  function itemOf(item: VaultDragItem): PanelItem | null {
    const files = tree.tree;
    if (item.kind === "folder") return files?.folder(item.path) ?? null;
    const target = item.kind === "link" ? null : targetFor(item);
    return (target && files?.fileOf(target)) ?? null;
  }

  // A shortcut yields what it points to, so copying one makes a second shortcut to the same target
  // and not a shortcut to a shortcut. Folders, Collections and saved views yield null.
  function targetFor(item: VaultDragItem): PlacementTarget | null {
    if (item.kind === "note") return { kind: "note", id: item.id };
    if (item.kind === "file") return { kind: "file", path: item.path };
    return item.kind === "link" ? (tree.placed?.link(item.id)?.target ?? null) : null;
  }

  // Runs at the start and end of drags, at each drop and at the teardown, so it must bear being
  // called twice. Aiming at null also stops the timer that would open a folder.
  function end(): void {
    aim(null);
    dragged = null;
    document.body.classList.remove("file-panel-external-drag");
  }

  return () => {
    stopFingers();
    end();
    listeners.abort();
  };
}

function parentOf(container: ContainerItem): PlacementParent | null {
  if (container.kind === "folder") return { kind: "folder", path: container.path };
  return container.collection && { kind: "collection", id: container.collection.id };
}

/**
 * A list rather than null, so that flatMap drops a row whose Collection is missing.
 */
function dragItemOf(item: PanelItem | PlacedItem): VaultDragItem[] {
  if (!isPlaced(item)) return [refOf(item)];
  if (item.kind === "link") return [{ kind: "link", id: item.link.id }];
  if (item.kind === "saved-view") return [{ kind: "saved-view", id: item.view.id }];
  return item.collection ? [{ kind: "collection", id: item.collection.id }] : [];
}

/** Lets another list start a drag of vault items, named by their keys. False when none of the keys names one. */
export function startFilePanelDrag(event: DragEvent, keys: readonly string[]): boolean {
  // Keys that name nothing are left out and the rest still go along. On false the event isn't
  // cancelled here; that is left to the caller.
  const items = keys.flatMap((key) => itemRefFromSelectKey(key) ?? []);
  if (writeVaultDragPayload(event.dataTransfer, items).length === 0) return false;
  event.dataTransfer!.effectAllowed = "all";
  return true;
}
