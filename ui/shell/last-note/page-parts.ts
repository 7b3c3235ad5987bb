/*
 * Reads the painted look of a page once, in the constructor, and keeps it as plain data: `styles`
 * holds distinct strings of CSS declarations, and `parts` holds entries of a style's number, a
 * place and a text. One walk in document order sends elements to `addBox`, text areas to
 * `addField` and text nodes to `addText`, which all end in `add`. There places become relative to
 * the page's corner and equal styles are shared. The walk ends early at the first text below the
 * page or at a widget whose size can't be relied on, and what was gathered until then stays.
 */
import type { FirstWordsPart, Place } from "../../kit/startup/first-words";

/**
 * The font family is left out here because `lettersOf` adds it in a shortened form.
 */
const LETTERS = [
  "color",
  "direction",
  "font-feature-settings",
  "font-size",
  "font-style",
  "font-variant",
  "font-weight",
  "letter-spacing",
  "text-transform",
  "white-space",
  "word-spacing",
];
const LINES = ["text-decoration", "text-underline-offset"];
const BOX = [
  "background-color",
  "border-color",
  "border-radius",
  "border-style",
  "border-width",
  "box-shadow",
  "rotate",
];
/**
 * Added only when the image passes `IS_GRADIENT`, so a background that loads a file never gets
 * into a style.
 */
const GRADIENT = ["background-image", "background-position", "background-repeat", "background-size"];
/** The only picture that comes from nowhere. */
const IS_GRADIENT = /^linear-gradient\((?:(?!url)[^"'])*\)$/;

const WIDGET = '.cm-content [contenteditable="false"]';
/** Parts of the text that look the same without the open vault, and before anything more is loaded. */
const STEADY_WIDGET =
  ".cm-bullet, .cm-task-checkbox, .cm-list-guides, .cm-list-indentation, .cm-fold-toggle, .cm-indent-fold-toggle, " +
  ".cm-callout-icon, .cm-callout-fold-toggle, .cm-code-copy-controls, .cm-table-widget-host";

/**
 * Takes down what a page shows: letters and boxes, each with its place in it. Whoever draws them gets the same look
 * without any of the page's own elements, style sheets or scripts.
 */
export class PageParts {
  readonly styles: string[] = [];
  /**
   * The first item of each part is an index into `styles`, so neither list may be reordered alone.
   */
  readonly parts: FirstWordsPart[] = [];
  private readonly area: DOMRect;
  private readonly fonts = new Map<string, string>();

  /** @param length of all that the page holds, which its scroll bar tells. */
  constructor(page: HTMLElement, length: number) {
    this.area = page.getBoundingClientRect();
    const { left, top } = this.area;
    // This part has no look of its own. It comes first, so the empty style is number 0, and its
    // height makes the parts reach as far down as the whole content.
    this.add("", { left, top, width: 1, height: length }, "");
    // Rejecting an element skips everything inside it too. Widgets are let through even when
    // hidden, so that the loop can decide whether the walk has to end at them.
    const walker = document.createTreeWalker(page, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
      !(node instanceof Element) || node.matches(WIDGET) || isShown(node)
        ? NodeFilter.FILTER_ACCEPT
        : NodeFilter.FILTER_REJECT,
    );
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Text) {
        if (!this.addText(node)) return;
      } else if (node instanceof HTMLTextAreaElement) this.addField(node);
      else if (node instanceof HTMLElement) {
        // What follows a picture or a formula lies wherever that leaves room.
        if (node.matches(WIDGET) && !node.matches(STEADY_WIDGET) && node.offsetHeight > 0 && node.offsetWidth > 0)
          return;
        // Asked again because widgets pass the filter without this check.
        if (isShown(node)) this.addBox(node);
      }
    }
  }

  private addBox(element: HTMLElement): void {
    const style = getComputedStyle(element);
    if (isPainted(style)) {
      // Cells that share their borders have half of each.
      const shared = style.borderCollapse === "collapse" ? Number.parseFloat(style.borderWidth) / 2 : 0;
      // An inline element that wraps has one rectangle for each of its lines, and each becomes a
      // box.
      for (const { left, top, width, height } of element.getClientRects()) {
        // With a collapsed border of 1px, `shared` is 0.5: a cell at left 20 with a width of 100
        // is kept at 19.5 with a width of 101.
        const place = {
          left: left - shared,
          top: top - shared,
          width: width + 2 * shared,
          height: height + 2 * shared,
        };
        this.add(boxOf(style), place, "");
      }
    }
    // Pseudo-elements can't be asked for their rectangles. Only absolutely positioned ones are
    // taken, whose computed offsets and sizes can be read as pixels.
    for (const pseudo of ["::before", "::after"]) {
      const own = getComputedStyle(element, pseudo);
      if (own.content === "none" || own.position !== "absolute" || !isPainted(own)) continue;
      // An absolute pseudo-element is placed from its own element only if that is positioned
      // itself, otherwise from the nearest ancestor that is.
      const holder = style.position === "static" ? element.offsetParent : element;
      if (!(holder instanceof HTMLElement)) continue;
      const { left, top } = holder.getBoundingClientRect();
      // Offsets count from inside the holder's border: a holder at 100 with a border of 2 and an
      // offset of 8 gives 110.
      const place = {
        left: left + holder.clientLeft + Number.parseFloat(own.left),
        top: top + holder.clientTop + Number.parseFloat(own.top),
        width: Number.parseFloat(own.width),
        height: Number.parseFloat(own.height),
      };
      this.add(boxOf(own), place, "");
    }
  }

  /** False below the page's end. */
  private addText(node: Text): boolean {
    const element = node.parentElement!;
    const style = this.lettersOf(getComputedStyle(element)) + linesOf(element);
    const range = document.createRange();
    const shift = shiftWithin(element);
    // Tabs and line breaks separate the pieces and don't get into a part. `index` keeps each
    // piece's position in the node, which the ranges need.
    for (const { 0: words, index } of node.data.matchAll(/[^\t\n]+/g)) {
      let from = index;
      const end = index + words.length;
      // One part for each line as it is wrapped on the screen. `endOfLine` returns at least `from
      // + 1`, so the loop moves on every time.
      while (from < end) {
        const to = endOfLine(node, from, end);
        range.setStart(node, from);
        range.setEnd(node, to);
        const rect = range.getBoundingClientRect();
        if (rect.top > this.area.bottom) return false;
        const { left, width, height } = rect;
        const place = { left, top: rect.top + shift, width, height };
        // Text without width, such as collapsed spaces, is passed over but still advances `from`.
        if (width > 0) this.add(style, place, node.data.slice(from, to));
        from = to;
      }
    }
    return true;
  }

  private addField(field: HTMLTextAreaElement): void {
    const style = getComputedStyle(field);
    const { left, top } = field.getBoundingClientRect();
    const [above, beside] = [Number.parseFloat(style.paddingTop), Number.parseFloat(style.paddingLeft)];
    // The client width includes the padding but not the border: 300 with 10 on both sides leaves
    // 280 for the text.
    const place = {
      left: left + field.clientLeft + beside,
      top: top + field.clientTop + above,
      width: field.clientWidth - beside - Number.parseFloat(style.paddingRight),
      height: Number.parseFloat(style.lineHeight),
    };
    this.add(`${this.lettersOf(style)}width:${place.width}px;`, place, field.value);
  }

  private lettersOf(style: CSSStyleDeclaration): string {
    const { fontFamily } = style;
    // Finding the present fonts takes several measurements, so each font list is measured once per
    // instance.
    const present = this.fonts.get(fontFamily) ?? withoutMissingFonts(fontFamily);
    this.fonts.set(fontFamily, present);
    return `${declarations(style, LETTERS)}font-family:${present};`;
  }

  private add(
    style: string,
    { left, top, width, height }: Pick<DOMRect, "left" | "top" | "width" | "height">,
    text: string,
  ) {
    const known = this.styles.indexOf(style);
    // `push` returns the new length: the third style makes it 3 and gets number 2.
    const number = known < 0 ? this.styles.push(style) - 1 : known;
    const place: Place = [left - this.area.left, top - this.area.top, width, height];
    this.parts.push([number, place, text]);
  }
}

/**
 * An element with `display: contents` has no box, and `checkVisibility` would call it invisible
 * although its children may be seen.
 */
function isShown(element: Element): boolean {
  const hasBox = getComputedStyle(element).display !== "contents";
  return !hasBox || element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
}

function boxOf(style: CSSStyleDeclaration): string {
  return declarations(style, IS_GRADIENT.test(style.backgroundImage) ? [...BOX, ...GRADIENT] : BOX);
}

function isPainted(style: CSSStyleDeclaration): boolean {
  if (IS_GRADIENT.test(style.backgroundImage)) return true;
  // Sides that differ are listed one by one, so a lone bottom border reads "0px 0px 1px" and still
  // counts.
  const hasBorder = style.borderWidth !== "0px" && /solid|dashed|dotted|double/.test(style.borderStyle);
  return hasBorder || !/^(?:transparent|rgba\(0, 0, 0, 0\))$/.test(style.backgroundColor) || style.boxShadow !== "none";
}

/**
 * The fixed order of names gives equal looks equal strings, on which the lookup in `add` relies.
 */
function declarations(style: CSSStyleDeclaration, names: readonly string[]): string {
  return names.map((name) => `${name}:${style.getPropertyValue(name)};`).join("");
}

const SAMPLE = "Hamburgefonstiv AVATAR 0123456789 éß";

/** Each font that a system doesn't have costs the first frame some milliseconds. */
function withoutMissingFonts(list: string): string {
  const canvas = document.createElement("canvas").getContext("2d");
  if (!canvas) return list;
  // Quoted names are matched whole, so a comma within quotes doesn't split them. Blank pieces are
  // dropped.
  const fonts = list.match(/"[^"]*"|[^",]+/g)?.flatMap((font) => font.trim() || []) ?? [];
  const look = (from: number) => {
    canvas.font = `100px ${fonts.slice(from).join()}`;
    const { width, actualBoundingBoxAscent, fontBoundingBoxAscent } = canvas.measureText(SAMPLE);
    return [width, actualBoundingBoxAscent, fontBoundingBoxAscent].join();
  };
  const wanted = look(0);
  let first = 0;
  // If the list measures the same without its first font, that font isn't needed. With Foo
  // missing, "Foo, Arial, serif" becomes "Arial,serif". The last font always stays.
  while (first + 1 < fonts.length && look(first + 1) === wanted) first++;
  return fonts.slice(first).join();
}

/** Lines below and through letters come from any element around them. */
function linesOf(element: Element): string {
  for (let each: Element | null = element; each && !each.matches(".cm-content"); each = each.parentElement) {
    const style = getComputedStyle(each);
    if (style.textDecorationLine !== "none") return declarations(style, LINES);
  }
  return "";
}

/** Letters in a box within a line are drawn from a whole pixel of that box. */
function shiftWithin(element: Element): number {
  for (let each: Element | null = element; each; each = each.parentElement) {
    const style = getComputedStyle(each);
    if (style.display !== "inline") return 0;
    const top = each.getClientRects()[0]?.top ?? 0;
    // The nearest painted inline box decides: a top of 10.4 gives a shift of -0.4, one of 10.6
    // gives 0.4.
    if (isPainted(style)) return Math.round(top) - top;
  }
  return 0;
}

/** Where the line ends on which a text goes on at `from`. */
function endOfLine(node: Text, from: number, end: number): number {
  const range = document.createRange();
  range.setStart(node, from);
  // The bottom of the range can only move down as `to` grows, which is what allows the search by
  // halves below.
  const lowestOf = (to: number) => {
    range.setEnd(node, to);
    return range.getBoundingClientRect().bottom;
  };
  const first = lowestOf(from + 1);
  let [low, high] = [from + 1, end];
  // Spares the search when all the rest is on one line. A difference of up to 1px counts as the
  // same line.
  if (lowestOf(high) <= first + 1) return high;
  while (low < high) {
    // Rounded up, since with `low` 3 and `high` 4 a middle of 3 would leave `low` where it is and
    // the loop would never end.
    const middle = (low + high + 1) >> 1;
    if (lowestOf(middle) <= first + 1) low = middle;
    else high = middle - 1;
  }
  return low;
}
