import { syntaxTree } from "@codemirror/language";
import type { EditorState, Extension } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  Direction,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from "@codemirror/view";
import type { SyntaxNode, Tree } from "@lezer/common";
import { buildElement } from "../../kit/build-element";
import { isDecorationRefresh, refreshDecorations } from "../kit/block-widgets";
import { selectionTouches, showSourceAt } from "../kit/caret";
import { DrawnLines } from "../kit/drawn-lines";
import { continueNumbers, countEquationNumbers } from "../kit/math/equation-numbers";
import { mathMacros } from "../kit/math/math-macros-store";
import {
  loadedMathTypesetter,
  loadMathTypesetter,
  type MathResult,
  showMathResult,
  typesetMath,
} from "../kit/math/math-typesetter";
import "../kit/math/math.css";
import type { TextInView } from "../kit/visible-lines";
import { type BlockNode, findBlockNodes } from "./block-nodes";
import { blockReplacements } from "./block-replacements";
import { changesPreview } from "./preview-changes";

/** A formula in the editor's text. */
export interface MathRange {
  readonly from: number;
  readonly to: number;
  /** TeX without its dollar signs and without the signs of a quote around it. */
  readonly source: string;
  readonly display: boolean;
  readonly block: boolean;
  /** How many numbers the formulas above have, if this one has some. */
  readonly numbersAbove?: number;
}

export function mathSourceWithoutQuoteMarks(state: EditorState, from: number, to: number): string {
  if (from >= to) return "";
  if (!isInQuote(syntaxTree(state).resolveInner(from, 1))) return state.sliceDoc(from, to);
  let text = "";
  let at = from;
  syntaxTree(state).iterate({
    from,
    to,
    enter(node) {
      if (node.name !== "QuoteMark" || node.from < at || node.to > to) return;
      text += state.sliceDoc(at, node.from);
      at = node.to;
    },
  });
  return text + state.sliceDoc(at, to);
}

function isInQuote(node: SyntaxNode): boolean {
  for (let outer: SyntaxNode | null = node; outer; outer = outer.parent) if (outer.name === "Blockquote") return true;
  return false;
}

/** The formula of a node of the syntax tree; null for a node without its opening sign. */
export function mathRangeOf(state: EditorState, node: SyntaxNode, block: boolean): MathRange | null {
  const { from, to, firstChild: open, lastChild: close } = node;
  if (open?.name !== "MathMark") return null;
  const end = close?.name === "MathMark" && close.from > open.from ? close.from : to;
  const source = mathSourceWithoutQuoteMarks(state, open.to, end).trim();
  return { from, to, source, display: block || open.to - open.from === 2, block };
}

/** The formulas within lines that are in view, but for those in quotes. */
export function collectInlineMath({ state, visibleRanges }: TextInView): MathRange[] {
  const found: MathRange[] = [];
  for (const { from, to } of visibleRanges) {
    syntaxTree(state).iterate({
      from,
      to,
      enter(node) {
        if (node.name === "Blockquote") return false;
        if (node.name !== "InlineMath") return true;
        const range = node.from >= (found.at(-1)?.to ?? 0) ? mathRangeOf(state, node.node, false) : null;
        if (range) found.push(range);
        return false;
      },
    });
  }
  return found;
}

interface ReadFormula {
  /** Its offsets count from the block's start. */
  readonly range: MathRange;
  readonly numbers: number;
}

/** What was read of blocks that are still the same. */
const knownBlocks = new WeakMap<Tree, readonly ReadFormula[]>();

/** The formulas that stand as blocks or go over several lines, and all of those in quotes. */
export function collectBlockMath(state: EditorState): MathRange[] {
  const found: MathRange[] = [];
  let numbersAbove = 0;
  for (const block of findBlockNodes(state)) {
    let formulas = knownBlocks.get(block.tree);
    if (!formulas) {
      formulas = readBlock(state, block);
      knownBlocks.set(block.tree, formulas);
    }
    for (const { range, numbers } of formulas) {
      const place = { from: block.from + range.from, to: block.from + range.to };
      found.push({ ...range, ...place, ...(numbers > 0 && { numbersAbove }) });
      numbersAbove += numbers;
    }
  }
  return found;
}

function readBlock(state: EditorState, { name, from, to }: BlockNode): ReadFormula[] {
  const found: ReadFormula[] = [];
  const add = (range: MathRange | null) => {
    if (!range) return;
    const numbers = range.display ? countEquationNumbers(range.source) : 0;
    found.push({ range: { ...range, from: range.from - from, to: range.to - from }, numbers });
  };
  syntaxTree(state).iterate({
    from,
    to,
    enter(node) {
      // The text may begin with one of the blocks around it.
      if (node.from < from || node.to > to) return true;
      if (node.name === "BlockMath") add(asWholeLines(state, mathRangeOf(state, node.node, true)));
      else if (node.name === "FencedCode") add(asWholeLines(state, mathFenceRange(state, node.node)));
      else if (node.name === "InlineMath") {
        const range = mathRangeOf(state, node.node, false);
        if (isOverLines(state, node)) add(asOwnLines(state, range));
        else if (name === "Blockquote") add(range);
      } else return true;
      return false;
    },
  });
  return found;
}

/**
 * A block takes the place of whole lines. Behind the sign of a list or a quote, `$$` stands in its line, which goes on
 * looking like one of them, and code stays code.
 */
function asWholeLines(state: EditorState, range: MathRange | null): MathRange | null {
  if (!range) return null;
  const line = state.doc.lineAt(range.from);
  const isCode = state.sliceDoc(range.from, range.from + 1) !== "$";
  const before = line.text.slice(0, range.from - line.from);
  if ((isCode ? /^[\s>]*$/ : /^\s*$/).test(before)) return { ...range, from: line.from };
  return isCode ? null : { ...range, block: false };
}

function isOverLines({ doc }: EditorState, { from, to }: { readonly from: number; readonly to: number }): boolean {
  return to > doc.lineAt(from).to;
}

/** A formula within a text that has lines to itself is drawn like a block. */
function asOwnLines(state: EditorState, range: MathRange | null): MathRange | null {
  if (!range?.display || range.to < state.doc.lineAt(range.to).to) return range;
  const whole = asWholeLines(state, { ...range, block: true });
  return whole?.block ? whole : range;
}

function mathFenceRange(state: EditorState, node: SyntaxNode): MathRange | null {
  const info = node.getChild("CodeInfo");
  if (!info || state.sliceDoc(info.from, info.to).trim().split(/\s/, 1)[0]!.toLowerCase() !== "math") return null;
  const code = node.getChildren("CodeText");
  const first = code[0];
  const source = first ? mathSourceWithoutQuoteMarks(state, first.from, code.at(-1)!.to).trim() : "";
  return { from: node.from, to: node.to, source, display: true, block: true };
}

/** Where the caret goes when a drawn formula is to be edited. */
export function mathEditPosition(state: EditorState, position: number): number {
  for (let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, 1); node; node = node.parent) {
    if (node.name === "InlineMath" || node.name === "BlockMath") return node.getChild("MathMark")?.to ?? node.from;
    if (node.name === "FencedCode" && mathFenceRange(state, node)) {
      return node.getChild("CodeText")?.from ?? state.doc.lineAt(node.from).to;
    }
  }
  return position;
}

/** Formulas as they were set last. Scrolling back to one costs nothing. */
const results = new Map<string, MathResult>();
/** The macros that they were set with. Another vault has others, under the same generation. */
let resultMacros = mathMacros.getSnapshot().macros;
const KEPT_RESULTS = 2000;

/** How high formulas were when last seen, so that the text doesn't jump when one comes back. */
const heights = new Map<string, number>();

export class MathWidget extends WidgetType {
  readonly generation = mathMacros.getSnapshot().generation;
  private readonly hasTypesetter = loadedMathTypesetter() !== null;

  constructor(
    readonly source: string,
    readonly display: boolean,
    readonly block: boolean,
    readonly numbersAbove = 0,
  ) {
    super();
  }

  private get key(): string {
    return `${this.generation} ${this.display} ${this.source}`;
  }

  override eq(other: MathWidget): boolean {
    const isSameFormula = this.key === other.key && this.numbersAbove === other.numbersAbove;
    return isSameFormula && this.hasTypesetter === other.hasTypesetter;
  }

  override get estimatedHeight(): number {
    return this.block ? (heights.get(this.source) ?? 56) : -1;
  }

  override toDOM(view: EditorView): HTMLElement {
    const { source, display, block } = this;
    const place = block ? " cm-math-block" : "";
    const style = display ? " cm-math-display quimbel-math-display" : " cm-math-inline";
    const element = buildElement(block ? "div" : "span", {
      class: `cm-math${place}${style}`,
      contenteditable: "false",
      onClick: (event) => {
        if (event.button !== 0 || view.state.readOnly) return;
        event.preventDefault();
        event.stopPropagation();
        showSourceAt(view, mathEditPosition(view.state, positionOf(view, element)));
      },
    });
    continueNumbers(element, this.numbersAbove);
    const typesetter = loadedMathTypesetter();
    if (!typesetter) {
      element.classList.add("md-math-loading");
      element.textContent = source;
      return element;
    }
    const { macros } = mathMacros.getSnapshot();
    if (macros !== resultMacros) results.clear();
    resultMacros = macros;
    let result = results.get(this.key);
    if (!result) {
      result = typesetMath(typesetter, source, display, macros);
      if (results.size >= KEPT_RESULTS) results.clear();
      results.set(this.key, result);
    }
    showMathResult(element, result);
    if (block) {
      view.requestMeasure({
        key: this,
        read: () => element.offsetHeight,
        write: (height) => {
          if (height > 0) heights.set(source, height);
        },
      });
    }
    return element;
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

/** The start of the formula, past the signs of a quote in front of it. */
function positionOf(view: EditorView, element: HTMLElement): number {
  const position = view.posAtDOM(element);
  const line = view.state.doc.lineAt(position);
  const prefix = position === line.from ? /^[\s>]*/.exec(line.text)![0].length : 0;
  return Math.min(position + prefix, line.to);
}

const mathSource = Decoration.mark({ class: "cm-math-source", bidiIsolate: Direction.LTR });

/** Draws formulas, but for those that the selection touches. */
export function buildMathDecorations(state: EditorState, ranges: readonly MathRange[]): DecorationSet {
  return Decoration.set(
    ranges.map(({ from, to, source, display, block }) =>
      selectionTouches(state, from, to)
        ? mathSource.range(from, to)
        : Decoration.replace({ widget: new MathWidget(source, display, block), block }).range(from, to),
    ),
    true,
  );
}

const blockMath = blockReplacements<MathRange>({
  find: collectBlockMath,
  isRevealed: (state, { from, to }) => selectionTouches(state, from, to),
  createWidget: (_, { source, display, block, numbersAbove }) => new MathWidget(source, display, block, numbersAbove),
  sourceMark: mathSource,
  version: () => `${mathMacros.getSnapshot().generation} ${loadedMathTypesetter() !== null}`,
});

const inlineMath = ViewPlugin.fromClass(
  class {
    readonly lines: DrawnLines;
    private readonly stopListening: () => void;
    private isWaiting = false;
    private isGone = false;

    constructor(private readonly view: EditorView) {
      this.stopListening = mathMacros.subscribe(() => this.refresh());
      this.lines = new DrawnLines(view, (text) => this.build(text));
    }

    update(update: ViewUpdate): void {
      this.lines.update(update, changesPreview(update) || update.transactions.some(isDecorationRefresh));
    }

    destroy(): void {
      this.isGone = true;
      this.stopListening();
    }

    private build(text: TextInView): DecorationSet {
      const { state } = text;
      // Only the state may replace line breaks.
      const ranges = collectInlineMath(text).filter((range) => !isOverLines(state, range));
      if (ranges.length > 0 || state.field(blockMath).entries.length > 0) this.loadTypesetter();
      return buildMathDecorations(state, ranges);
    }

    private loadTypesetter(): void {
      if (this.isWaiting || loadedMathTypesetter()) return;
      this.isWaiting = true;
      loadMathTypesetter().then(
        () => this.refresh(),
        () => {},
      );
    }

    private refresh(): void {
      if (!this.isGone) this.view.dispatch({ effects: refreshDecorations.of(null) });
    }
  },
  {
    decorations: ({ lines }) => lines.decorations,
    // Lets the caret go through the source in its own order. Lines that are read from the left need no such look.
    provide: (plugin) =>
      EditorView.bidiIsolatedRanges.of((view) => {
        const mayDiffer = view.state.facet(EditorView.perLineTextDirection);
        return (mayDiffer && view.plugin(plugin)?.lines.decorations) || Decoration.none;
      }),
  },
);

/**
 * Shows formulas as they read, and their source while they are edited. What marks text goes around them if it comes
 * later.
 */
export const drawnMath: Extension = [blockMath, inlineMath];
