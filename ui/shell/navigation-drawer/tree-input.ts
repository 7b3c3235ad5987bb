/*
 * Leads clicks, menus and key presses on the file tree to what they do there. Pointer events find
 * their row by the element they hit, while keys work on the tree's active row; both meet in act,
 * which opens, lists or toggles a row by its kind. Clicks, context menus and keys that come from a
 * text input are left to that input. Letters typed in quick succession add up to one search, and
 * that same memory decides whether a blank belongs to a name or presses the row.
 */
import { splitPath } from "../../../shared/fs/paths";
import { commandKey } from "../../kit/command-key";
import { showToast } from "../../kit/toast";
import { isCanvas } from "./canvas-outline/outline-items";
import type { FileTree } from "./file-tree";
import type { PanelActions } from "./panel-actions";
import type { PanelMenus } from "./panel-menus";
import { isLink, isPlaced } from "./placed-items";
import type { PlacementActions } from "./placement-actions";
import { fileOf, isContainer, isFileItem, isSelectable, type TreeRow } from "./tree-rows";

export interface TreeInputPorts {
  readonly tree: FileTree;
  readonly actions: PanelActions;
  readonly menus: PanelMenus;
  readonly placements: PlacementActions;
  /** Lists the notes of a folder beside the tree. True when its press has nothing left to do. */
  listFolder(path: string): boolean;
  /** Takes the keyboard to the notes of a folder that are listed beside the tree. False where there are none. */
  enterFolder(path: string): boolean;
  /** Hands the keyboard to what the workspace shows. */
  focusPage(): void;
}

/** Letters typed within this time search for one name. */
const TYPE_AHEAD_MS = 700;

/** Lets the pointer and the keyboard work on the tree. The answer ends that. */
export function listenToTree({
  tree,
  actions,
  menus,
  placements,
  listFolder,
  enterFolder,
  focusPage,
}: TreeInputPorts): () => void {
  const listeners = new AbortController();
  const options = { signal: listeners.signal };
  const { element, rows } = tree;
  let typed = "";
  // Lies infinitely far back, so the first letter always begins a new search.
  let typedAt = Number.NEGATIVE_INFINITY;

  element.addEventListener("click", clicked, options);
  element.addEventListener("auxclick", auxClicked, options);
  element.addEventListener("contextmenu", contextMenu, options);
  element.addEventListener("keydown", keyPressed, options);
  element.addEventListener("pointerover", showCutName, options);

  function clicked(event: MouseEvent): void {
    const row = tree.rowAt(event.target);
    if (!row) {
      // A press on empty space takes the selection away, but not one into a text field.
      if (!isInField(event)) tree.clearSelection();
      return;
    }
    if (isInField(event)) return;
    // Buttons inside a row are asked for first and end the handling, or their press would open or
    // close the row as well.
    const button = (event.target as Element).closest(".fp-folder-actions");
    if (button && row.item.kind === "folder") {
      menus.openNew({ kind: "folder", path: row.item.path }, button);
      return;
    }
    if (isCanvas(row.item) && (event.target as Element).closest(".fp-canvas-outline-toggle")) {
      tree.outlines.toggle(row.item);
      return;
    }
    // The order counts. Lines of an outline come before all selecting, and while rows are being
    // ticked a click with Shift ticks one row instead of choosing a range.
    if (row.item.kind === "outline") openLine(row, event.ctrlKey || event.metaKey);
    else if (isSelectable(row.item) && tree.isSelecting) tree.toggleSelected(row);
    else if (isSelectable(row.item) && (event.ctrlKey || event.metaKey)) tree.toggleSelected(row, { withAnchor: true });
    else if (event.shiftKey) tree.selectTo(row);
    else {
      // detail counts clicks in quick succession. For an ordinary file 1 opens and 2 passes again
      // as true. For a file on the canvas 1 only finds it, and 2 passes again as false, so that it
      // is opened like by a first click.
      const file = fileOf(row.item);
      const isOnCanvas = file !== null && tree.marks.of(file) === "on-canvas";
      // The first click finds it there, and the second opens it.
      if (isOnCanvas && event.detail < 2) {
        tree.setAnchor(row.key);
        actions.findOnCanvas(file);
      } else act(row, event.detail === 2 && !isOnCanvas);
    }
  }

  /** What lies on a canvas is shown beside it; with a modifier, or where there is no note to show, in its place there. */
  function openLine({ item }: TreeRow, onCanvas = false): void {
    if (item.kind !== "outline") return;
    // A line that tells of an error loads its outline again. A line with expanded set folds or
    // unfolds, unless a modifier asks for its place on the canvas.
    const { canvas, state, expanded } = item;
    if (state === "error") void tree.outlines.load(canvas.meta.id);
    else if (expanded !== undefined && !onCanvas) tree.outlines.toggleFrame(item);
    else if (item.row) actions.openOnCanvas(canvas, item.row, onCanvas);
  }

  // again marks the second click of a pair, whose first click has already acted on the row. The
  // keyboard leaves it false.
  function act(row: TreeRow, again = false): void {
    const { item } = row;
    if (item.kind === "outline") {
      openLine(row);
      return;
    }
    tree.setAnchor(row.key);
    if (item.kind === "folder") {
      tree.clearSelection();
      // The first click has listed or toggled the folder, and the second makes it the one that the
      // tree shows.
      if (again) tree.zoomTo(item.path);
      else if (!listFolder(item.path)) tree.toggle(item);
    } else if (isPlaced(item)) {
      if (again && item.kind === "collection") tree.zoomToCollection(item.collection?.id ?? "");
      else if (again) focusPage();
      else placements.open(item);
    } else if (isFileItem(item)) {
      // The second click of a pair has nothing left to open. It only took the keyboard back from what the first one opened.
      if (again) {
        if (actions.canOpen(item)) focusPage();
        return;
      }
      if (actions.canOpen(item)) void actions.open(item);
      else tree.select([row.key]);
      // By now it may be readable: other programs give permissions without a sign.
      if ("unreadable" in item) tree.lookAt(splitPath(item.path).subdir);
    }
  }

  /** A name that has no room is told in full. */
  function showCutName({ target }: Event): void {
    const name = target instanceof Element ? target.closest<HTMLElement>(".fp-file-name, .fp-folder-name") : null;
    // Measured at each pointerover, since the room for a name can change. The empty title removes
    // one that was set while the name was cut.
    if (name) name.title = name.scrollWidth > name.clientWidth ? (name.textContent ?? "") : "";
  }

  function auxClicked(event: MouseEvent): void {
    const row = tree.rowAt(event.target);
    // Button 1 is the middle one. Rows that aren't files ignore it.
    if (event.button === 1 && row && isFileItem(row.item)) void actions.open(row.item, "new-tab");
  }

  function contextMenu(event: MouseEvent): void {
    if (isInField(event)) return;
    event.preventDefault();
    const at = { x: event.clientX, y: event.clientY };
    const row = tree.rowAt(event.target);
    // Beside the rows, and on the row of a folder that is just being named, the menu is that of
    // the folder or Collection the tree shows.
    if (!row || row.item.kind === "new-folder") {
      if (tree.root) menus.openContainer(tree.root, at);
      return;
    }
    // The focus moves even to a line of an outline, which then gets no menu.
    tree.focusRow(row.key);
    if (row.item.kind === "outline") return;
    // A menu on a row beside the selection is about that row alone.
    if (!row.selected) tree.select([row.key]);
    if (isPlaced(row.item) && row.item.kind !== "link") placements.openMenuFor(row.item, at);
    else menus.openFor(row.item, at);
  }

  function keyPressed(event: KeyboardEvent): void {
    const row = tree.activeRow;
    // A press that another handler has already used, or that goes into a name being typed, must
    // not move the tree.
    if (event.defaultPrevented || isInField(event) || !row) return;
    if (!handleKey(event, row)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  // True means that the key is used up, even if nothing moved. False leaves it to the browser and
  // to handlers further out.
  function handleKey(event: KeyboardEvent, row: TreeRow): boolean {
    const { key, altKey, shiftKey } = event;
    const mod = event.ctrlKey || event.metaKey;
    const index = rows.indexOf(row.key);
    if (altKey) {
      if (mod || (key !== "ArrowDown" && key !== "ArrowUp")) return false;
      return goTo(sibling(row, key === "ArrowDown" ? 1 : -1), row);
    }
    if (mod) {
      if (key === " " && isSelectable(row.item)) tree.toggleSelected(row);
      else if (commandKey(event) === "a") tree.selectAll(row);
      else return false;
      return true;
    }
    if (shiftKey && (key === "ArrowDown" || key === "ArrowUp")) {
      const next = rows.at(index + (key === "ArrowDown" ? 1 : -1));
      // At the first and the last row the key is used up without effect, so the page doesn't
      // scroll instead.
      if (!next || (index === 0 && key === "ArrowUp")) return true;
      // Unlike goTo this leaves the anchor alone. The range keeps its start while its other end
      // follows the keyboard.
      tree.focusRow(next.key);
      tree.selectTo(next);
      return true;
    }
    switch (key) {
      case "ArrowDown":
        return goTo(rows.at(index + 1), row);
      case "ArrowUp":
        return goTo(index > 0 ? rows.at(index - 1) : undefined, row);
      case "Home":
        return goTo(rows.at(0), row);
      case "End":
        return goTo(rows.at(rows.length - 1), row);
      case "PageDown":
        // Stops at the last row: from index 10 of 20 rows, 25 is cut to 19.
        return goTo(rows.at(Math.min(rows.length - 1, index + 15)), row);
      case "PageUp":
        return goTo(rows.at(Math.max(0, index - 15)), row);
      case "ArrowLeft":
        return closeOrLeave(row);
      case "ArrowRight":
        return openOrEnter(row, rows.at(index + 1));
      // Within the time for typing, a blank leaves the switch and joins the search below. Later it
      // presses the row like Enter.
      case " ":
        // Names have blanks too.
        if (isTyping(event)) break;
        act(row);
        return true;
      case "Enter":
        act(row);
        return true;
      case "Escape":
        // With nothing selected Escape stays free for whatever surrounds the tree.
        if (tree.view.selectedFiles.size === 0) return false;
        tree.clearSelection();
        return true;
      case "F2":
        // These rows have no name to change here, but the key still counts as used.
        if (row.item.kind === "new-folder" || row.item.kind === "outline") return true;
        if (isPlaced(row.item)) placements.rename(row.item);
        else actions.rename(row.item);
        return true;
      case "Delete":
        if (row.item.kind === "new-folder" || row.item.kind === "outline") return true;
        // Shortcuts and files are removed together with the others that itemsFor gives, filtered
        // to their own kind. Other placed items and folders go one at a time.
        if (row.item.kind === "link") placements.removeShortcuts(tree.itemsFor(row).filter(isLink));
        else if (isPlaced(row.item)) placements.delete(row.item);
        else if (row.item.kind !== "folder") void actions.delete(tree.itemsFor(row).filter(isFileItem));
        else if (actions.isEmpty(row.item)) void actions.deleteFolder(row.item);
        else showToast({ message: "Only an empty folder can be deleted. Move or delete what it holds first." });
        return true;
    }
    return searchTyped(event, index);
  }

  // Answers true even without a row to go to, so at either end of the tree an arrow key is still
  // used up.
  function goTo(row: TreeRow | undefined, from: TreeRow): boolean {
    if (row && row !== from) {
      tree.setAnchor(row.key);
      tree.focusRow(row.key);
    }
    return true;
  }

  // The first press closes an open row and a later one leaves it for the row that holds it. With
  // the levels 1, 2, 3, 3, the last row skips its neighbour at 3 and goes to the row at 2.
  function closeOrLeave(row: TreeRow): boolean {
    if (row.expanded && setOpen(row, false)) return true;
    let above = rows.indexOf(row.key) - 1;
    while (above >= 0 && rows.at(above)!.level >= row.level) above -= 1;
    return goTo(rows.at(above) ?? rows.at(rows.indexOf(tree.root?.key ?? "")), row);
  }

  // A closed row only opens, and the next press goes in. The notes listed beside the tree come
  // before rows below it, and a row without anything inside still uses up the key.
  function openOrEnter(row: TreeRow, next: TreeRow | undefined): boolean {
    if (!row.expanded) setOpen(row, true);
    else if (row.item.kind === "folder" && enterFolder(row.item.path)) return true;
    else if (next && next.level > row.level) goTo(next, row);
    return true;
  }

  // False for a row that can't be opened or closed, which lets closeOrLeave go on to the row
  // above.
  function setOpen({ item }: TreeRow, wanted: boolean): boolean {
    if (isContainer(item)) tree.toggle(item, wanted);
    else if (isCanvas(item)) tree.outlines.toggle(item, wanted);
    else if (item.kind === "outline" && item.expanded !== undefined) tree.outlines.toggleFrame(item, wanted);
    else return false;
    return true;
  }

  /** The next row at the same level; from a folder the next folder. */
  function sibling(row: TreeRow, step: 1 | -1): TreeRow | undefined {
    // Deeper rows are passed over, and a shallower one ends the search because it closes the
    // group. With the levels 1, 2, 2, 1, a step down from the first row lands on the last; from a
    // folder, files at its level are skipped as well.
    for (let index = rows.indexOf(row.key) + step; index >= 0; index += step) {
      const next = rows.at(index);
      if (!next || next.level < row.level) return undefined;
      if (next.level === row.level && (row.item.kind !== "folder" || next.item.kind === "folder")) return next;
    }
    return undefined;
  }

  function isTyping({ timeStamp }: KeyboardEvent): boolean {
    return timeStamp - typedAt <= TYPE_AHEAD_MS;
  }

  function searchTyped(event: KeyboardEvent, index: number): boolean {
    // Keys with a name, such as Tab, are longer than one character and remain with the browser.
    if (event.key.length !== 1) return false;
    const fresh = !isTyping(event);
    typed = (fresh ? "" : typed) + event.key.toLocaleLowerCase();
    typedAt = event.timeStamp;
    // A new search begins after the current row, so the same letter typed after a pause goes on to
    // the next match. A continued one begins at the current row, which may still fit the longer
    // text. The count wraps around: from index 3 of 5 rows a new search looks at 4, 0, 1 and 2.
    for (let step = fresh ? 1 : 0; step < rows.length; step++) {
      const row = rows.at((index + step) % rows.length)!;
      if (row.item.kind !== "new-folder" && row.item.name.toLocaleLowerCase().startsWith(typed)) {
        goTo(row, rows.at(index)!);
        break;
      }
    }
    return true;
  }

  // One abort takes off all five listeners, as they share its signal.
  return () => listeners.abort();
}

function isInField(event: Event): boolean {
  return event.target instanceof HTMLInputElement;
}
