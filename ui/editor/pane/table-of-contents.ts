/*
 * Draws a note's headings as a tree of rows inside a given element and turns clicks, keys and
 * drags into calls on the options. Refresh is the hub: it parses the content anew, rebuilds the
 * indexes and replaces the rows, so no change to the tree needs patching by hand. What must
 * outlive a redraw (folds, selection, active row) is held as line numbers, not as nodes or
 * elements. Moving and shifting headings is left to the callbacks, after which the view reads the
 * content again unless the answer was false.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon, type IconName } from "../../kit/icons";
import { openMenu } from "../../kit/menu";
import { headingPlainText } from "../../note/text/heading-plain-text";
import { type HeadingOutlineNode, parseHeadingOutline } from "../../note/text/headings";
import { remapCollapsedHeadings } from "./heading-identity";
import "./table-of-contents.css";

export type HeadingDropPosition = "before" | "after" | "child";

export interface HeadingTarget {
  readonly kind: HeadingOutlineNode["type"];
  readonly lineStart: number;
}

/** What a page does with headings. False as an answer: nothing moved. */
export interface HeadingMoves {
  /** 7 shows all. */
  readonly onFoldLevel?: (level: number) => void;
  /**
   * Gets the whole dragged group and takes precedence: when it is given, onMoveHeading isn't
   * called.
   */
  readonly onMoveHeadings?: (
    sources: readonly HeadingOutlineNode[],
    target: HeadingOutlineNode,
    position: HeadingDropPosition,
  ) => unknown;
  /**
   * Gets only the first of the dragged headings.
   */
  readonly onMoveHeading?: (
    source: HeadingOutlineNode,
    target: HeadingOutlineNode,
    position: HeadingDropPosition,
  ) => unknown;
  /** Raises (-1) or lowers a heading with all below it. */
  readonly onShiftHeading?: (heading: HeadingOutlineNode, step: 1 | -1) => unknown;
}

export interface TableOfContentsOptions extends HeadingMoves {
  readonly el: HTMLElement;
  /** Null while there is no text. */
  readonly getContent: () => string | null;
  readonly onScrollTo: (lineStart: number, target: HeadingTarget) => void;
  readonly onFocusNode?: (lineStart: number, target: HeadingTarget) => void;
  readonly emptyMessage?: string;
}

export interface TableOfContents {
  refresh(): void;
  destroy(): void;
}

/**
 * One more than the deepest heading level, so choosing it folds nothing.
 */
const ALL_LEVELS = 7;

export function createTableOfContents(options: TableOfContentsOptions): TableOfContents {
  return new ContentsView(options);
}

class ContentsView implements TableOfContents {
  /**
   * The outline as last parsed. It stays until the next refresh has carried the folds over from
   * it.
   */
  private tree: readonly HeadingOutlineNode[] = [];
  /**
   * Every heading by its line, including those below collapsed ones.
   */
  private readonly nodes = new Map<number, HeadingOutlineNode>();
  /**
   * Lines from top to bottom without those below collapsed headings. Arrow keys and pointer
   * selection step through this list, as the rows map also holds folded rows.
   */
  private visible: readonly number[] = [];
  /**
   * Lines of folded headings. An edit above a heading shifts its line, so refresh has these
   * remapped.
   */
  private readonly collapsed = new Set<number>();
  private readonly selected = new Set<number>();
  private readonly rows = new Map<number, HTMLElement>();
  private active: number | null = null;
  private level = ALL_LEVELS;
  private isDestroyed = false;
  /** Rows whose next click only ends a selection. */
  private readonly swallowed = new Set<number>();
  /**
   * The line where the mouse button went down, or null when no selection is being made.
   */
  private anchor: number | null = null;
  /**
   * Empty unless a drag began on a handle of this view, by which rows tell it from other drags.
   */
  private dragged: readonly HeadingOutlineNode[] = [];
  /**
   * A field rather than a method, so that the constructor and destroy pass the same function,
   * already bound.
   */
  private readonly stopSelecting = () => {
    this.anchor = null;
  };

  constructor(private readonly options: TableOfContentsOptions) {
    // Listens on the document because the button may be released outside the rows.
    document.addEventListener("mouseup", this.stopSelecting);
    this.refresh();
  }

  refresh(): void {
    // A drop waits for its callback, and the view may be destroyed by the time that answers.
    if (this.isDestroyed) return;
    const { el, getContent, emptyMessage = "No headings" } = this.options;
    // Has to be read before the rows are cleared and replaced, since the element with the focus
    // goes with them.
    const focused = this.focusedLine();
    const content = getContent();
    const tree = content === null ? [] : parseHeadingOutline(content, { includeBulleted: true });
    // Needs the old outline beside the new one, so it comes before this.tree is overwritten, and
    // before the visible lines are worked out from the folds.
    remapCollapsedHeadings(this.collapsed, this.tree, tree);
    this.tree = tree;
    this.nodes.clear();
    this.rows.clear();
    this.register(tree);
    this.visible = this.visibleLines(tree);
    // The selection isn't remapped: a line stays selected as long as some heading starts there.
    for (const line of this.selected) if (!this.nodes.has(line)) this.selected.delete(line);
    el.classList.add("toc-container");
    if (tree.length === 0) {
      // Missing content leaves the paragraph blank; content without headings shows the message.
      el.replaceChildren(buildElement("p", { class: "toc-empty", text: content === null ? "" : emptyMessage }));
      return;
    }
    el.replaceChildren(
      buildElement(
        "div",
        { class: "toc-root" },
        tree.map((node) => this.renderNode(node)),
      ),
    );
    if (this.options.onFoldLevel) el.append(this.renderLevelBar());
    // Rendering has filled the rows again by now. If no heading starts at that line any more, the
    // focus is simply not restored.
    if (focused !== null) this.rows.get(focused)?.focus();
  }

  destroy(): void {
    this.isDestroyed = true;
    document.removeEventListener("mouseup", this.stopSelecting);
    this.options.el.replaceChildren();
  }

  private focusedLine(): number | null {
    for (const [line, row] of this.rows) if (row === document.activeElement) return line;
    return null;
  }

  private register(nodes: readonly HeadingOutlineNode[]): void {
    for (const node of nodes) {
      this.nodes.set(node.lineStart, node);
      this.register(node.children);
    }
  }

  private visibleLines(nodes: readonly HeadingOutlineNode[]): number[] {
    return nodes.flatMap((node) => [
      node.lineStart,
      ...(this.collapsed.has(node.lineStart) ? [] : this.visibleLines(node.children)),
    ]);
  }

  /**
   * Children of a folded heading are built as well and only marked by a class, so their rows exist
   * in the map while their lines are missing from visible.
   */
  private renderNode(node: HeadingOutlineNode): HTMLElement {
    const { lineStart, level, children } = node;
    const isCollapsed = this.collapsed.has(lineStart);
    const row = this.renderRow(node);
    const classes = ["toc-item"];
    if (children.length > 0) {
      classes.push("toc-item--has-children", isCollapsed ? "toc-item--collapsed" : "toc-item--expanded");
    }
    const item = buildElement("div", { class: classes.join(" "), "data-line-start": lineStart }, row);
    item.style.setProperty("--toc-depth", String(level - 1));
    if (children.length > 0) {
      const below = buildElement(
        "div",
        { class: `toc-children${isCollapsed ? " toc-children-collapsed" : ""}` },
        children.map((child) => this.renderNode(child)),
      );
      below.style.setProperty("--toc-guide-depth", String(level - 1));
      // Leaves room for the drag handle, which only movable headings have.
      below.style.setProperty("--toc-handle-offset", this.canMove(node) ? "22px" : "0px");
      item.append(below);
    }
    return item;
  }

  private renderRow(node: HeadingOutlineNode): HTMLElement {
    const { lineStart, level, type, children } = node;
    const isCollapsed = this.collapsed.has(lineStart);
    const row = buildElement(
      "div",
      {
        class: `toc-row toc-row--level-${level}`,
        tabindex: 0,
        role: "button",
        "aria-expanded": children.length > 0 && String(!isCollapsed),
        "data-structure-kind": type,
        "data-line-start": lineStart,
        title: level > 6 && `H${level}`,
        onClick: () => this.choose(node),
        onKeydown: (event: KeyboardEvent) => this.handleKey(event, node),
        onContextmenu: (event: MouseEvent) => this.showMenu(event, node),
        onMousedown: (event: MouseEvent) => this.startSelecting(event, lineStart),
        onMouseenter: () => this.extendSelection(lineStart),
        onDragover: (event: DragEvent) => this.dragOver(event, node),
        onDragleave: () => clearDropMark(row),
        onDrop: (event: DragEvent) => void this.drop(event, node),
      },
      this.canMove(node) && this.renderHandle(node),
      children.length > 0
        ? buildElement(
            "span",
            {
              class: `toc-chevron${isCollapsed ? "" : " toc-chevron-expanded"}`,
              "aria-hidden": "true",
              onClick: (event: MouseEvent) => {
                // Without this the click would reach the row too, and folding would also scroll
                // the note.
                event.stopPropagation();
                this.toggle(lineStart);
              },
            },
            createIcon("chevron-right", 12),
          )
        : buildElement("span", { class: "toc-chevron toc-chevron-leaf", "aria-hidden": "true" }),
      buildElement("span", { class: "toc-label", text: headingPlainText(node.text).trim() || "Untitled heading" }),
    );
    row.style.setProperty("--toc-depth", String(level - 1));
    // The row must be in the map before markRow, which looks it up there.
    this.rows.set(lineStart, row);
    this.markRow(lineStart);
    return row;
  }

  private markRow(line: number): void {
    const row = this.rows.get(line);
    row?.classList.toggle("toc-row--active", line === this.active);
    row?.classList.toggle("toc-row--selected", this.selected.has(line));
  }

  private markRows(): void {
    for (const line of this.rows.keys()) this.markRow(line);
  }

  private choose(node: HeadingOutlineNode): void {
    // Delete tells whether the line was in the set, so one step both checks the mark and uses it
    // up.
    if (this.swallowed.delete(node.lineStart)) return;
    this.active = node.lineStart;
    this.markRows();
    this.options.onScrollTo(node.lineStart, targetOf(node));
  }

  private toggle(line: number): void {
    // Delete answers false when the line wasn't folded, and then it is added.
    if (!this.collapsed.delete(line)) this.collapsed.add(line);
    this.refresh();
  }

  private handleKey(event: KeyboardEvent, node: HeadingOutlineNode): void {
    // Only keys pressed on the row itself count, not those bubbling up from something inside it.
    if (event.target !== event.currentTarget) return;
    const { key } = event;
    const isCollapsed = this.collapsed.has(node.lineStart);
    // The right arrow only opens a folded heading and the left one only folds an open one. Any
    // other key leaves before preventDefault and keeps its usual effect.
    if (key === "Enter" || key === " ") this.choose(node);
    else if (key === "ArrowDown" || key === "ArrowUp") this.moveFocus(node.lineStart, key === "ArrowDown" ? 1 : -1);
    else if (node.children.length > 0 && key === (isCollapsed ? "ArrowRight" : "ArrowLeft"))
      this.toggle(node.lineStart);
    else return;
    event.preventDefault();
  }

  private showMenu(event: MouseEvent, node: HeadingOutlineNode): void {
    const { onShiftHeading } = this.options;
    // Returning before preventDefault leaves the browser's own context menu in place.
    if (!onShiftHeading || node.type !== "heading") return;
    event.preventDefault();
    // The step must end between 1 and 6: raising level 1 would give 0 and lowering level 6 would
    // give 7, so those entries are disabled.
    const entryOf = (label: string, icon: IconName, step: 1 | -1) => ({
      label,
      icon,
      disabled: node.level + step < 1 || node.level + step > 6,
      onSelect: () => {
        if (onShiftHeading(node, step) !== false) this.refresh();
      },
    });
    openMenu({
      anchor: { x: event.clientX, y: event.clientY },
      label: "Heading",
      entries: [entryOf("Raise level", "arrow-left", -1), entryOf("Lower level", "arrow-right", 1)],
    });
  }

  private moveFocus(line: number, step: 1 | -1): void {
    // There is no wrapping: from the first line, going up asks for index -1, which is undefined,
    // and the focus stays.
    const next = this.visible[this.visible.indexOf(line) + step];
    if (next !== undefined) this.rows.get(next)?.focus();
  }

  private renderLevelBar(): HTMLElement {
    const buttons = [1, 2, 3, 4, 5, 6, ALL_LEVELS].map((level) =>
      buildElement("button", {
        type: "button",
        class: `toc-level-btn${level === this.level ? " toc-level-btn--active" : ""}`,
        "data-level": level,
        "aria-pressed": String(level === this.level),
        title: level === ALL_LEVELS ? "Expand all headings" : `Collapse headings to level ${level}`,
        text: level === ALL_LEVELS ? "All" : `H${level}`,
        onClick: () => this.collapseTo(level),
      }),
    );
    return buildElement(
      "div",
      { class: "toc-level-bar" },
      buildElement("span", { class: "toc-level-label", text: "Collapse to" }),
      buttons,
    );
  }

  /**
   * Replaces all folds made one by one. Level 2 folds each heading with children from level 2
   * down, so level 1 stays open over closed level 2 headings. Deeper ones are folded too, so
   * opening one reveals a single step.
   */
  private collapseTo(level: number): void {
    this.level = level;
    this.collapsed.clear();
    for (const node of level === ALL_LEVELS ? [] : this.nodes.values()) {
      if (node.children.length > 0 && node.level >= level) this.collapsed.add(node.lineStart);
    }
    this.options.onFoldLevel?.(level);
    this.refresh();
  }

  // Selecting a run of headings with the pointer.

  private startSelecting(event: MouseEvent, line: number): void {
    // Handles and chevrons have their own use for a press, and other buttons don't select.
    if (event.button !== 0 || (event.target as Element).closest(".toc-drag-handle, .toc-chevron")) return;
    // Marks left from an earlier selection would otherwise eat the click that this press may
    // become.
    this.swallowed.clear();
    this.anchor = line;
    this.selected.clear();
    this.selected.add(line);
    this.markRows();
  }

  private extendSelection(line: number): void {
    // Entering the starting row while it alone is selected changes nothing, so a plain click still
    // counts. Coming back to it from a longer run does shrink the selection.
    if (this.anchor === null || (line === this.anchor && this.selected.size === 1)) return;
    // A press that wanders off and ends on its first row again still produces a click there, which
    // choose then ignores.
    this.swallowed.add(this.anchor).add(line);
    // Sorted so that dragging upwards works too. From index 4 up to index 1 gives 1 and 4, and the
    // slice up to 5 takes all four rows, because its end is exclusive.
    const [from, to] = [this.visible.indexOf(this.anchor), this.visible.indexOf(line)].sort((a, b) => a - b);
    this.selected.clear();
    for (const between of this.visible.slice(from, (to ?? 0) + 1)) this.selected.add(between);
    this.markRows();
  }

  // Moving headings.

  private canMove(node: HeadingOutlineNode): boolean {
    return node.type === "heading" && Boolean(this.options.onMoveHeadings || this.options.onMoveHeading);
  }

  private renderHandle(node: HeadingOutlineNode): HTMLElement {
    const { onFocusNode } = this.options;
    // Kept for each handle: set when a drag starts and reset by the next press, so a click
    // following a drag doesn't focus the heading.
    let wasDragged = false;
    return buildElement(
      "span",
      {
        class: "toc-drag-handle",
        draggable: "true",
        title: onFocusNode ? "Click to focus · Drag to reorder" : "Drag to reorder",
        onMousedown: () => {
          wasDragged = false;
        },
        onClick: (event: MouseEvent) => {
          event.stopPropagation();
          if (wasDragged || !onFocusNode) return;
          this.active = node.lineStart;
          this.markRows();
          onFocusNode(node.lineStart, targetOf(node));
        },
        onDragstart: (event: DragEvent) => {
          wasDragged = true;
          // The drag's data carries only the heading texts for other targets; dragOver and drop
          // work from this field.
          this.dragged = this.draggedWith(node);
          event.dataTransfer?.setData("text/plain", this.dragged.map(({ text }) => text).join("\n"));
          if (event.dataTransfer) event.dataTransfer.effectAllowed = "move";
          this.rows.get(node.lineStart)?.classList.add("toc-dragging");
        },
        onDragend: () => {
          this.rows.get(node.lineStart)?.classList.remove("toc-dragging");
          this.endDrag();
        },
      },
      createIcon("drag", 14),
    );
  }

  /** A selected heading takes the others along; those below a selected one go with it anyway. */
  private draggedWith(node: HeadingOutlineNode): readonly HeadingOutlineNode[] {
    // Dragging a heading outside the selection makes it the selection, so what is highlighted is
    // what moves.
    if (!this.selected.has(node.lineStart)) {
      this.selected.clear();
      this.selected.add(node.lineStart);
      this.markRows();
      return [node];
    }
    // Doesn't descend below a selected heading, so no heading is handed over both by itself and
    // within its parent. The result is in document order.
    const topmost = (nodes: readonly HeadingOutlineNode[]): HeadingOutlineNode[] =>
      nodes.flatMap((each) => (this.selected.has(each.lineStart) ? [each] : topmost(each.children)));
    const found = topmost(this.tree);
    return found.length > 0 ? found : [node];
  }

  private dragOver(event: DragEvent, node: HeadingOutlineNode): void {
    // Without preventDefault the browser refuses the drop, so foreign drags and the dragged
    // headings themselves aren't accepted here.
    if (this.dragged.length === 0 || this.dragged.includes(node)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "move";
    const row = event.currentTarget as HTMLElement;
    // The pointer can pass between the halves of one row, so the old mark has to go before the new
    // one is set.
    for (const other of this.rows.values()) clearDropMark(other);
    row.classList.add(`toc-drop-${dropPosition(event, row)}`);
  }

  private async drop(event: DragEvent, target: HeadingOutlineNode): Promise<void> {
    // Held locally because the end of the drag empties this.dragged while the callback is still
    // being awaited.
    const sources = this.dragged;
    const [first] = sources;
    if (!first || sources.includes(target)) return;
    event.preventDefault();
    // Has to be worked out before the await: the event's currentTarget is gone once dispatching is
    // over.
    const position = dropPosition(event, event.currentTarget as HTMLElement);
    const { onMoveHeadings, onMoveHeading } = this.options;
    try {
      const moved = onMoveHeadings
        ? await onMoveHeadings(sources, target, position)
        : await onMoveHeading?.(first, target, position);
      // Only a literal false means that nothing moved; a callback that returns nothing counts as a
      // move.
      if (moved === false) return;
      // The selected lines belong to the order before the move and could now point at other
      // headings.
      this.selected.clear();
      this.refresh();
    } finally {
      // Runs after a refusal and a rejection too, so no drop mark is left behind.
      this.endDrag();
    }
  }

  private endDrag(): void {
    this.dragged = [];
    for (const row of this.rows.values()) clearDropMark(row);
  }
}

function targetOf({ type, lineStart }: HeadingOutlineNode): HeadingTarget {
  return { kind: type, lineStart };
}

/**
 * The right half means child, whatever the height. For a row at left 0, top 40, 200 wide and 20
 * high, x 150 gives child, x 50 with y 45 gives before, and y 50, exactly the middle, gives after.
 */
function dropPosition({ clientX, clientY }: MouseEvent, row: HTMLElement): HeadingDropPosition {
  const { left, top, width, height } = row.getBoundingClientRect();
  if (clientX > left + width / 2) return "child";
  return clientY < top + height / 2 ? "before" : "after";
}

function clearDropMark(row: HTMLElement): void {
  row.classList.remove("toc-drop-child", "toc-drop-before", "toc-drop-after");
}
