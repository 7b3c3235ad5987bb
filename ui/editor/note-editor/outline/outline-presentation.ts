/*
 * Draws the outline around the text and tells which row or guide lies at a point. Line decorations
 * and widget styles carry each depth to the style sheet, while two layers place the bullets and
 * guides from measured geometry. The rows come from one cache per view, which drawing and
 * hit-testing share. The guides are remembered as they are drawn, so a press is compared with what
 * is on screen. The hover state lives in a state field, whose changes bring the layers to draw
 * again.
 */
import { type Extension, type Range, RangeSet, StateEffect, StateField } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, type LayerMarker, layer, ViewPlugin } from "@codemirror/view";
import { listFoldedRanges, listHiddenRanges } from "../../kit/hidden-ranges";
import { getStructureIndex } from "../../kit/structure/structure-index";
import { type OutlineRow, outlineDepthOf } from "./outline-rows";
import { OutlineRowCache } from "./row-cache";
import "./outline.css";

/** In rem, as the style sheet has them. */
const STEP = 1.75;
/**
 * The width of the lane around a bullet, which is also the area that reacts to a press.
 */
const SLOT = 1.25;
const BULLET = 0.4;
const GUIDE_TOLERANCE_PX = 5;
/**
 * Shorter guides are neither drawn nor open to a press.
 */
const MIN_GUIDE_PX = 8;

/**
 * Keyed weakly by view, so that the rows can go when the editor does.
 */
const caches = new WeakMap<EditorView, OutlineRowCache>();
/** The guides drawn last, which presses are compared with. */
const guides = new WeakMap<EditorView, readonly OutlineGuideSegment[]>();

/**
 * Pixels from the corner of the scrolled content, not of the window, so a segment stays valid
 * while the text scrolls.
 */
export interface OutlineGuideSegment {
  readonly headingIndex: number;
  readonly x: number;
  readonly top: number;
  readonly bottom: number;
}

export function outlineRowsInView(view: EditorView): readonly OutlineRow[] {
  const cache = caches.get(view) ?? new OutlineRowCache();
  caches.set(view, cache);
  return cache.get(view);
}

const DEPTH = "--cm-outline-depth";

/**
 * Shared by all editors. A decoration depends only on its depth and lane flag, with keys such as
 * "2 true", so the map holds at most two entries for each depth.
 */
const lineDecorations = new Map<string, Decoration>();

function lineDecoration(depth: number, isLaned: boolean): Decoration {
  const key = `${depth} ${isLaned}`;
  let decoration = lineDecorations.get(key);
  if (!decoration) {
    decoration = Decoration.line({
      class: `cm-outline-line${isLaned ? " cm-outline-laned" : ""}`,
      attributes: { style: `${DEPTH}: ${depth}` },
    });
    lineDecorations.set(key, decoration);
  }
  return decoration;
}

/** Every line stands as deep as its heading says. What is indented within a list stays so. */
function outlineLineDecorations(view: EditorView): DecorationSet {
  const { state } = view;
  const index = getStructureIndex(state);
  // Lines of list items and of blocks within blocks; they get their depth but not the lane class.
  const nested = new Set<number>();
  const shifts = new Map<number, number>();
  for (const { kind, topLevel, lineStart, lineEnd, shift } of outlineRowsInView(view)) {
    // Top-level blocks other than list items need no entry: they carry no shift, as only lists are
    // shifted.
    if (kind !== "list-item" && topLevel) continue;
    for (let line = lineStart; line < lineEnd; line += 1) {
      nested.add(line);
      if (shift) shifts.set(line, shift);
    }
  }
  const ranges: Range<Decoration>[] = [];
  for (const { from, to } of view.visibleRanges) {
    // The end is inclusive, so an empty last line, where `from` equals `to`, is decorated too.
    for (let position = from; position <= to; ) {
      const line = state.doc.lineAt(position);
      // Under a heading of depth 0 a plain line has depth 1, and a list written directly below a
      // paragraph has 1 + 1 = 2.
      const depth = outlineDepthOf(index, line.number - 1) + (shifts.get(line.number - 1) ?? 0);
      ranges.push(lineDecoration(depth, !nested.has(line.number - 1)).range(line.from));
      position = line.to + 1;
    }
  }
  return RangeSet.of(ranges, true);
}

const outlineLines = ViewPlugin.define(
  (view) => {
    const plugin = {
      decorations: outlineLineDecorations(view),
      update({
        docChanged,
        viewportChanged,
        startState,
        state,
      }: { docChanged: boolean; viewportChanged: boolean } & Record<"startState" | "state", EditorView["state"]>) {
        // The index is compared by identity, so a new one redraws the lines even when the text and
        // viewport stay the same.
        if (docChanged || viewportChanged || getStructureIndex(startState) !== getStructureIndex(state)) {
          plugin.decorations = outlineLineDecorations(view);
        }
      },
    };
    return plugin;
  },
  { decorations: (plugin) => plugin.decorations },
);

/** What is drawn in place of lines gets their depth. */
const outlineWidgets = ViewPlugin.define((view) => {
  // The key makes repeated requests before the next measurement collapse into one.
  const place = {
    key: "outline-widgets",
    // Measuring only reads the DOM and leaves changes to `write`, so that the browser need not lay
    // out the page in between. Direct children that are not lines are the block widgets.
    read() {
      const index = getStructureIndex(view.state);
      return [...view.contentDOM.children].flatMap((element) => {
        if (!(element instanceof HTMLElement) || element.classList.contains("cm-line")) return [];
        const line = view.state.doc.lineAt(view.posAtDOM(element)).number - 1;
        return { element, depth: String(outlineDepthOf(index, line)) };
      });
    },
    write(widgets: readonly { readonly element: HTMLElement; readonly depth: string }[]) {
      for (const { element, depth } of widgets) {
        // An element that CodeMirror has drawn anew lacks the property and so gets it again; the
        // others are left untouched.
        if (element.style.getPropertyValue(DEPTH) === depth) continue;
        element.classList.add("cm-outline-widget");
        element.style.setProperty(DEPTH, depth);
      }
    },
  };
  view.requestMeasure(place);
  return {
    update: ({ docChanged, viewportChanged, geometryChanged }) => {
      if (docChanged || viewportChanged || geometryChanged) view.requestMeasure(place);
    },
    // The editor can outlive this plugin, and the widgets would then keep an indentation that
    // nothing updates.
    destroy() {
      for (const element of view.contentDOM.querySelectorAll<HTMLElement>(".cm-outline-widget")) {
        element.classList.remove("cm-outline-widget");
        element.style.removeProperty(DEPTH);
      }
    },
  };
});

class OutlineMarker implements LayerMarker {
  constructor(
    private readonly className: string,
    private readonly box: {
      readonly left: number;
      readonly top: number;
      readonly width: number;
      readonly height: number;
    },
  ) {}

  /**
   * The layer asks this to find out whether anything moved; equal markers keep the elements they
   * have.
   */
  eq(other: LayerMarker): boolean {
    return (
      other instanceof OutlineMarker &&
      other.className === this.className &&
      Object.entries(this.box).every(([side, value]) => other.box[side as "left"] === value)
    );
  }

  draw(): HTMLElement {
    const element = document.createElement("div");
    element.className = this.className;
    // The keys of the box are CSS property names, so they are set as they stand.
    for (const [side, value] of Object.entries(this.box)) element.style.setProperty(side, `${value}px`);
    return element;
  }
}

/**
 * Positions within the scrolled content, in which the layers place their markers. `rem` is in
 * pixels.
 */
interface Geometry {
  /** From the layer's edge to that of the text's column. */
  readonly left: number;
  readonly rem: number;
  topOf(position: number): { readonly top: number; readonly bottom: number };
}

function outlineGeometry(view: EditorView): Geometry {
  const scroller = view.scrollDOM.getBoundingClientRect();
  const content = view.contentDOM.getBoundingClientRect();
  const padding = Number.parseFloat(getComputedStyle(view.contentDOM).paddingInlineStart) || 0;
  // `documentTop` is relative to the window. With the scroller at 100, scrolled by 300, and the
  // document top at -190, this gives -190 - 100 + 300 = 10.
  const above = view.documentTop - scroller.top + view.scrollDOM.scrollTop;
  return {
    left: content.left - scroller.left + view.scrollDOM.scrollLeft + padding,
    rem: Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || 16,
    // The heights of line blocks count from the top of the document, hence the added offset.
    topOf(position) {
      const { top, bottom } = view.lineBlockAt(position);
      return { top: top + above, bottom: bottom + above };
    },
  };
}

/** What the pointer is over: the guide of a heading, or an empty line. */
interface OutlineHover {
  readonly headingIndex: number | null;
  readonly blankFrom: number | null;
}

const NOWHERE: OutlineHover = { headingIndex: null, blankFrom: null };

const moveHover = StateEffect.define<OutlineHover>();

const outlineHover = StateField.define<OutlineHover>({
  create: () => NOWHERE,
  update(hover, { docChanged, effects }) {
    const moved = effects.find((effect) => effect.is(moveHover));
    // After an edit the heading index and line start may mean something else, so the hover is
    // dropped unless the same transaction sets a new one.
    return moved?.value ?? (docChanged ? NOWHERE : hover);
  },
  provide: (field) =>
    EditorView.contentAttributes.from(field, ({ headingIndex }): { class?: string } =>
      headingIndex === null ? {} : { class: "cm-outline-guide-hover" },
    ),
});

/** Shows what a press would fold, and the bullet of an empty line. Without a point, the pointer is elsewhere. */
export function hoverOutline(view: EditorView, point: { readonly x: number; readonly y: number } | null): void {
  const before = view.state.field(outlineHover, false);
  // The field is missing where the outline is not installed, and there is nothing to show then.
  if (!before) return;
  const isOnRow = point !== null && outlineRowAtPoint(view, point) !== null;
  const headingIndex = point && !isOnRow ? (outlineGuideAt(view, point)?.headingIndex ?? null) : null;
  // Takes the height below the top of the document, so the horizontal position plays no part: an
  // empty line is hovered anywhere along its width.
  const line = point && view.state.doc.lineAt(view.lineBlockAtHeight(point.y - view.documentTop).from);
  const blankFrom = line?.text.trim() === "" ? line.from : null;
  // Without this, every pixel of pointer movement would dispatch a transaction.
  if (headingIndex === before.headingIndex && blankFrom === before.blankFrom) return;
  view.dispatch({ effects: moveHover.of({ headingIndex, blankFrom }) });
}

/** The row whose bullet, or the lane that it stands in, is at a point of the window. */
export function outlineRowAtPoint(view: EditorView, { x, y }: { readonly x: number; readonly y: number }) {
  const geometry = outlineGeometry(view);
  const position = view.lineBlockAtHeight(y - view.documentTop).from;
  const line = view.state.doc.lineAt(position).number - 1;
  // Nested rows are left out, since they have no bullet. A block of several lines answers along
  // its whole height.
  const row = outlineRowsInView(view).findLast(
    ({ topLevel, lineStart, lineEnd }) => topLevel && lineStart <= line && line < lineEnd,
  );
  if (!row) return null;
  const at = x - view.scrollDOM.getBoundingClientRect().left + view.scrollDOM.scrollLeft;
  // Half a slot to either side, which is 0.625 rem, or 10 pixels at a font size of 16.
  return Math.abs(at - laneCentre(geometry, row.depth)) <= (SLOT / 2) * geometry.rem ? row : null;
}

/** Where the bullets of a depth stand. */
function laneCentre({ left, rem }: Geometry, depth: number): number {
  // For depth 2 with `left` at 0 and a rem of 16 this is (3.5 + 0.625) * 16 = 66 pixels.
  return left + (depth * STEP + SLOT / 2) * rem;
}

function outlineBullets(view: EditorView): readonly LayerMarker[] {
  const geometry = outlineGeometry(view);
  const { state } = view;
  const hidden = listHiddenRanges(state);
  const folded = listFoldedRanges(state);
  // Empty lines show a bullet only where the caret or the pointer is.
  const shownBlanks = [state.doc.lineAt(state.selection.main.head).from, state.field(outlineHover).blankFrom];
  return outlineRowsInView(view).flatMap((row) => {
    const { kind, topLevel, from, to, depth } = row;
    // List items are skipped even at the top level.
    if (!topLevel || kind === "list-item" || (kind === "blank" && !shownBlanks.includes(from))) return [];
    if (hidden.some((range) => range.from <= from && to <= range.to)) return [];
    // A heading from 10 to 20 with a fold from 20 to 80 is collapsed: the fold begins no later
    // than the heading's end and reaches past it.
    const isCollapsed = kind === "heading" && folded.some((range) => range.from <= to && to < range.to);
    const { top, bottom } = geometry.topOf(from);
    const size = BULLET * geometry.rem;
    // Null when the position is not drawn; the bullet then goes to the middle of the block.
    const line = view.coordsAtPos(from, 1);
    // Half the height of the first visual line, so that the bullet of a wrapped paragraph stands
    // beside its first line and not halfway down.
    const first = line ? (line.bottom - line.top) / 2 : (bottom - top) / 2;
    // The space between the top of the block and its first text, such as padding above a heading.
    const offset = line ? line.top - view.documentTop - view.lineBlockAt(from).top : 0;
    return new OutlineMarker(
      `cm-outline-bullet cm-outline-bullet--${kind}${isCollapsed ? " cm-outline-bullet--collapsed" : ""}`,
      { left: laneCentre(geometry, depth) - size / 2, top: top + offset + first - size / 2, width: size, height: size },
    );
  });
}

function outlineGuideSegments(view: EditorView): readonly OutlineGuideSegment[] {
  const { state, viewport } = view;
  const geometry = outlineGeometry(view);
  const folded = listFoldedRanges(state);
  const hidden = listHiddenRanges(state);
  const segments: OutlineGuideSegment[] = [];
  const firstLine = state.doc.lineAt(viewport.from).number;
  for (const { index, depth, lineNumber, sectionEnd, from, to } of getStructureIndex(state).headings) {
    // `sectionEnd` counts from 0 and document lines from 1. A section without lines below its
    // heading is dropped by the next check.
    const lastLine = Math.min(sectionEnd + 1, state.doc.lines);
    if (lastLine < firstLine || lastLine <= lineNumber) continue;
    // Headings come in document order, so none after this one can begin in the viewport.
    if (to > viewport.to) break;
    // A collapsed section has nothing for a guide to run along.
    if (folded.some((range) => range.from <= to && to < range.to)) continue;
    if (hidden.some((range) => range.from <= from && to <= range.to)) continue;
    // The guide runs from the lower edge of the heading to that of the section's last line.
    const { bottom: top } = geometry.topOf(to);
    const { bottom } = geometry.topOf(state.doc.line(lastLine).from);
    if (bottom - top >= MIN_GUIDE_PX) {
      segments.push({ headingIndex: index, x: laneCentre(geometry, depth), top, bottom });
    }
  }
  // Stored even when empty, or presses would still find guides that are gone.
  guides.set(view, segments);
  return segments;
}

/** The guide at a point of the window: of several, the nearest. */
export function outlineGuideAt(view: EditorView, { x, y }: { readonly x: number; readonly y: number }) {
  const scroller = view.scrollDOM.getBoundingClientRect();
  // Moves the window point into the coordinates of the stored segments.
  const at = {
    x: x - scroller.left + view.scrollDOM.scrollLeft,
    y: y - scroller.top + view.scrollDOM.scrollTop,
  };
  // With guides 4 and 2 pixels away the second is taken; at equal distance the earlier one stays.
  const distance = (segment: OutlineGuideSegment) => Math.abs(segment.x - at.x);
  return (guides.get(view) ?? [])
    .filter((segment) => segment.top <= at.y && at.y <= segment.bottom && distance(segment) <= GUIDE_TOLERANCE_PX)
    .reduce<OutlineGuideSegment | null>(
      (nearest, segment) => (nearest && distance(nearest) <= distance(segment) ? nearest : segment),
      null,
    );
}

function outlineGuides(view: EditorView): readonly LayerMarker[] {
  const hovered = view.state.field(outlineHover).headingIndex;
  return outlineGuideSegments(view).map(({ headingIndex, x, top, bottom }) => {
    const className = `cm-outline-guide${headingIndex === hovered ? " cm-outline-guide--active" : ""}`;
    return new OutlineMarker(className, { left: x, top, width: 1, height: bottom - top });
  });
}

/**
 * Folds, hover, caret and line heights all move markers, so both layers compute theirs anew at
 * each view update. Comparing the markers keeps that from redrawing unchanged ones.
 */
const isOutOfDate = () => true;

export const outlinePresentation: Extension = [
  EditorView.editorAttributes.of({ class: "cm-outline-on" }),
  outlineLines,
  outlineWidgets,
  outlineHover,
  layer({ above: false, class: "cm-outline-guides", update: isOutOfDate, markers: outlineGuides }),
  layer({ above: true, class: "cm-outline-bullets", update: isOutOfDate, markers: outlineBullets }),
];
