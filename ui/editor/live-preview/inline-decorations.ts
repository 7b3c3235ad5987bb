import { syntaxTree } from "@codemirror/language";
import type { EditorState, Range } from "@codemirror/state";
import { Decoration, type DecorationSet, type EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import type { SyntaxNode, SyntaxNodeRef } from "@lezer/common";
import { buildElement } from "../../kit/build-element";
import { whenShown } from "../../kit/when-shown";
import { normalizeLinkAddress } from "../../note/links/link-addresses";
import { extractWikilinks } from "../../note/links/wikilinks";
import { findWebAddresses } from "../../note/locale/web-addresses";
import { findHighlights } from "../../note/text/highlights";
import { inlineMentionPattern, inlineTagPattern } from "../../note/text/inline-tags";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isDecorationRefresh, refreshDecorations } from "../kit/block-widgets";
import { caretPosition } from "../kit/caret";
import type { TextRange } from "../kit/contracts/view-modes";
import { DrawnLines } from "../kit/drawn-lines";
import { FOOTNOTE_DEFINITION, FOOTNOTE_REFERENCE } from "../kit/markdown/footnotes";
import { readHighlightColorMarker } from "../kit/markdown/highlight-markup";
import {
  isAssetLinkTarget,
  isImageTarget,
  linkStateTitle,
  lostLinkPath,
  relativeAssetLinkPath,
} from "../kit/preview/asset-links";
import { linkedTaskState } from "../kit/preview/task-links";
import { linkDisplayText, linkedNoteName, parseWikilinkParts } from "../kit/preview/wikilinks";
import { editorVault } from "../kit/state-values";
import { matchesOutsideRanges } from "../kit/structure/fenced-lines";
import { linkAddress } from "../kit/structure/link-definitions";
import type { TextInView } from "../kit/visible-lines";
import { markdownLinkTarget, resolveWikilinkBehavior, tagColorMark, wikilinkStateAttributes } from "./link-behavior";
import { changesPreview } from "./preview-changes";
import { whenVaultChanges } from "./vault-changes";
import { UnavailableWikilinkWidget, WikilinkLabelWidget } from "./wikilink-widgets";

/** Signs that only say how text looks. They show while the caret stands in what they surround. */
const SYNTAX_MARKS: Readonly<Record<string, string>> = {
  StrongEmphasis: "EmphasisMark",
  Emphasis: "EmphasisMark",
  Strikethrough: "StrikethroughMark",
  InlineCode: "CodeMark",
};

/** What stands in these is no Markdown. */
const VERBATIM = new Set([
  "FencedCode",
  "CodeBlock",
  "InlineCode",
  "InlineMath",
  "BlockMath",
  "HTMLTag",
  "Comment",
  "CommentBlock",
]);

/** In characters, more than any link has. */
const MARGIN = 2000;

const hidden = Decoration.replace({});
const inlineCode = Decoration.mark({ class: "cm-inline-code" });
/** Around all that is crossed out. Its words have a look of their own, and formulas get theirs from this. */
const crossedOut = Decoration.mark({ class: "cm-crossed-out" });
const tagPill = Decoration.mark({ class: "cm-tag-pill" });
const mentionPill = Decoration.mark({ class: "cm-mention-pill" });
const plainBrackets = Decoration.mark({ class: "cm-plain-brackets" });
const webAddress = Decoration.mark({ class: "cm-url-link" });

/** Draws links, tags, highlights and formatting in the lines in view. */
export const inlineDecorations = ViewPlugin.fromClass(
  class {
    readonly lines: DrawnLines;
    private readonly stopWatching: () => void;
    private stopWaiting = () => {};

    constructor(view: EditorView) {
      this.lines = new DrawnLines(view, buildInlineDecorations, isHighlight);
      this.stopWatching = whenVaultChanges(view.state.facet(editorVault), () => {
        this.stopWaiting();
        this.stopWaiting = whenShown(view.dom, () => view.dispatch({ effects: refreshDecorations.of(null) }));
      });
    }

    update(update: ViewUpdate): void {
      this.lines.update(update, changesPreview(update) || update.transactions.some(isDecorationRefresh));
    }

    destroy(): void {
      this.stopWatching();
      this.stopWaiting();
    }
  },
  { decorations: ({ lines }) => lines.decorations },
);

/** Highlights tell those who change their colour where they stand. */
function isHighlight({ spec }: Decoration): boolean {
  return spec.attributes?.["data-highlight-from"] !== undefined;
}

/** Whether an embed names a file that only a page of its own can show. */
function isLinkedFile(raw: string, vault: VaultDataLayer | null): boolean {
  const { target } = parseWikilinkParts(raw, vault);
  return isAssetLinkTarget(target) && !isImageTarget(target);
}

function buildInlineDecorations({ state, visibleRanges }: TextInView): DecorationSet {
  const ranges: Range<Decoration>[] = [];
  let drawnTo = -1;
  for (const visible of visibleRanges) {
    // Links and highlights are found in whole lines, or in what is near where a line has no end in sight.
    const from = Math.max(state.doc.lineAt(visible.from).from, visible.from - MARGIN, drawnTo + 1);
    const to = Math.min(state.doc.lineAt(visible.to).to, visible.to + MARGIN);
    if (from <= to) new InlineDrawing(state, from, to, ranges).draw();
    drawnTo = Math.max(drawnTo, to);
  }
  return Decoration.set(ranges, true);
}

/**
 * What a press would reach where a range of the text is: a link, a tag or the mark of a footnote. It is drawn as it is
 * where nobody edits it, also when the caret shows its source. Null where there is none.
 */
export function pressableAt(state: EditorState, { from, to }: TextRange): HTMLElement | null {
  const line = state.doc.lineAt(from);
  const start = Math.max(line.from, from - MARGIN);
  const drawing = new InlineDrawing(state, start, Math.min(line.to, to + MARGIN), [], -1);
  drawing.draw();
  const found = drawing.pressables.find((pressable) => pressable.from <= from && pressable.to >= to);
  if (!found) return null;
  const { spec } = found.drawn.value;
  if (spec.widget instanceof WikilinkLabelWidget) return spec.widget.toDOM();
  const text = state.sliceDoc(found.drawn.from, found.drawn.to);
  return buildElement("span", { class: spec.class, ...spec.attributes, text });
}

/** With all the signs that belong to it. */
interface Pressable extends TextRange {
  readonly drawn: Range<Decoration>;
}

/** The marks that are told as links, by what they looked like before. */
const writtenLinks = new WeakMap<Decoration, Decoration>();
const readLinks = new WeakMap<Decoration, Decoration>();

/** Where nobody writes there is no caret to go to a link with, so Tab does. */
function toldAsLink(mark: Decoration, isRead: boolean): Decoration {
  const links = isRead ? readLinks : writtenLinks;
  let link = links.get(mark);
  if (!link) {
    const attributes = { ...mark.spec.attributes, role: "link", ...(isRead && { tabindex: "0" }) };
    link = Decoration.mark({ ...mark.spec, attributes });
    links.set(mark, link);
  }
  return link;
}

class InlineDrawing {
  readonly pressables: Pressable[] = [];
  private readonly text: string;
  /** Code, formulas and markup. */
  private readonly verbatim: TextRange[] = [];
  /** What has been drawn as a whole: nothing else is drawn within. */
  private readonly taken: TextRange[] = [];

  constructor(
    private readonly state: EditorState,
    private readonly from: number,
    private readonly to: number,
    private readonly ranges: Range<Decoration>[],
    private readonly caret = caretPosition(state),
  ) {
    this.text = state.sliceDoc(from, to);
  }

  draw(): void {
    const nodes: SyntaxNode[] = [];
    const escapes: TextRange[] = [];
    syntaxTree(this.state).iterate({
      from: this.from,
      to: this.to,
      enter: (node) => {
        if (VERBATIM.has(node.name)) this.verbatim.push({ from: node.from, to: node.to });
        if (node.name === "Link" || node.name === "Autolink") nodes.push(node.node);
        else if (node.name === "Escape") escapes.push({ from: node.from, to: node.to });
        else this.concealMarks(node);
        return !VERBATIM.has(node.name);
      },
    });
    this.drawWikilinks();
    for (const { from, to } of escapes) {
      if (!this.isEdited(from, to) && !this.isTaken(from, to)) this.hide(from, from + 1);
    }
    // To the parser, the inner brackets of each wikilink are a link, too. Both come in the order of the text.
    const wikilinks = [...this.taken];
    let next = 0;
    for (const node of nodes) {
      while (next < wikilinks.length && wikilinks[next]!.to <= node.from) next += 1;
      if (next === wikilinks.length || wikilinks[next]!.from >= node.to) this.drawLink(node);
    }
    this.drawHighlights();
    this.drawFootnotes();
    this.drawAddresses();
    this.drawPills(inlineTagPattern, tagPill, "cm-tag-pill", "");
    this.drawPills(inlineMentionPattern, mentionPill, "cm-mention-pill", "@");
  }

  /** Whether the caret stands at a range, so that its source shows. */
  private isEdited(from: number, to: number): boolean {
    return this.caret >= from && this.caret <= to;
  }

  private drawPressable(range: TextRange, from: number, to: number, decoration: Decoration): void {
    const told = decoration.spec.widget ? decoration : toldAsLink(decoration, this.state.readOnly);
    const drawn = told.range(from, to);
    this.pressables.push({ from: range.from, to: range.to, drawn });
    this.ranges.push(drawn);
  }

  /** Line breaks stay: a link's address may stand on a line of its own. */
  private hide(from: number, to: number): void {
    let at = from;
    while (at < to) {
      const end = Math.min(to, this.state.doc.lineAt(at).to);
      if (at < end) this.ranges.push(hidden.range(at, end));
      at = end + 1;
    }
  }

  private concealMarks(node: SyntaxNodeRef): void {
    if (node.name === "HeaderMark") {
      this.concealHeading(node);
      return;
    }
    if (node.name === "InlineCode") {
      const marks = node.node.getChildren("CodeMark");
      const [from, to] = [marks[0]?.to ?? node.from, marks.at(-1)?.from ?? node.to];
      if (from < to) this.ranges.push(inlineCode.range(from, to));
    }
    if (node.name === "Strikethrough") this.ranges.push(crossedOut.range(node.from, node.to));
    const mark = SYNTAX_MARKS[node.name];
    if (!mark || this.isEdited(node.from, node.to)) return;
    for (const { from, to } of node.node.getChildren(mark)) this.hide(from, to);
  }

  /** The signs of a heading go with the blank behind them, on every line but the writer's. */
  private concealHeading({ from, to, node }: SyntaxNodeRef): void {
    const line = this.state.doc.lineAt(from);
    if (!node.parent?.name.startsWith("ATXHeading") || this.isEdited(line.from, line.to)) return;
    const opens = node.parent.from === from;
    const blanks = /^[ \t]*/.exec(line.text.slice(to - line.from))![0].length;
    // A heading without a text keeps its signs: there is nothing else to see of it.
    if (opens && to + blanks < line.to) this.hide(from, to + blanks);
    else if (!opens) this.hide(from, to);
  }

  private drawWikilinks(): void {
    if (!this.text.includes("[[")) return;
    let at = this.from;
    // Line by line: what is in view may begin within fenced code, whose end would look like a beginning.
    for (const line of this.text.split("\n")) {
      for (const link of line.includes("[[") ? extractWikilinks(line) : []) {
        const from = at + link.start;
        const to = at + link.end;
        // Code and formulas between the brackets are part of the link.
        if (this.isVerbatim(from, from + 1) || this.isVerbatim(to - 1, to)) continue;
        this.taken.push({ from, to });
        // Embeds are drawn by those who know what they show. Of other files, a link leads to what shows them.
        if (!link.isTransclusion || isLinkedFile(link.raw, this.state.facet(editorVault)))
          this.drawWikilink(link.raw, from, to);
      }
      at += line.length + 1;
    }
  }

  private drawWikilink(raw: string, from: number, to: number): void {
    const vault = this.state.facet(editorVault);
    const parts = parseWikilinkParts(raw, vault);
    const behavior = resolveWikilinkBehavior(this.state, parts);
    const isEdited = this.isEdited(from, to);
    if (behavior?.state === "unavailable") {
      const widget = new UnavailableWikilinkWidget(linkDisplayText(parts));
      if (!isEdited) this.ranges.push(Decoration.replace({ widget }).range(from, to));
      return;
    }
    const { className, attributes } = wikilinkStateAttributes(behavior);
    if (isEdited) {
      const source = Decoration.mark({ class: `cm-wikilink-source${className}`, attributes: { role: "link" } });
      this.ranges.push(source.range(from, to));
      return;
    }
    const bar = raw.indexOf("|");
    const target = bar < 0 ? raw : raw.slice(0, parts.escapedAlias ? bar - 1 : bar);
    const kind = parts.block ? "block" : parts.heading ? "heading" : "note";
    const noteId = behavior?.state === "target" ? behavior.target.noteId : "";
    const task = noteId ? linkedTaskState(noteId, vault) : null;
    const name = linkDisplayText(parts, linkedNoteName(parts.target, noteId, vault));
    const labelAt = raw.lastIndexOf(name);
    if (task || kind === "block" || labelAt < 0 || name === "") {
      const { block, heading } = parts;
      const unresolved = behavior?.state === "unresolved";
      const isRead = this.state.readOnly;
      const widget = new WikilinkLabelWidget(
        { target, name: parts.target, label: name, kind, block, heading, noteId, unresolved, task, isRead },
        vault,
      );
      this.drawPressable({ from, to }, from, to, Decoration.replace({ widget }));
      return;
    }
    // The label stands in the text itself, so the text stays and the rest goes.
    const labelFrom = to - 2 - raw.length + labelAt;
    const labelTo = labelFrom + name.length;
    const mark = Decoration.mark({
      class: `cm-wikilink${className}`,
      attributes: {
        "data-wikilink-target": target,
        "data-wikilink-raw": raw,
        "data-wikilink-note-target": parts.target,
        "data-wikilink-kind": kind,
        "data-wikilink-heading": parts.heading ?? "",
        ...(noteId && { "data-wikilink-note-id": noteId }),
        ...attributes,
      },
    });
    this.hide(from, labelFrom);
    this.drawPressable({ from, to }, labelFrom, labelTo, mark);
    this.hide(labelTo, to);
  }

  private drawLink(node: SyntaxNode): void {
    if (this.isTaken(node.from, node.to)) return;
    const marks = node.getChildren("LinkMark");
    const destination = linkAddress(this.state, node);
    if (destination === null) {
      // Words in brackets lead nowhere, as in "[sic]" or "a[i][j]". Notes at the foot have a look of their own.
      if (this.state.sliceDoc(node.from + 1, node.from + 2) !== "^") {
        this.ranges.push(plainBrackets.range(node.from, node.to));
      }
      return;
    }
    const { from, to } = node.name === "Link" ? { from: marks[0]!.to, to: marks[1]!.from } : node.getChild("URL")!;
    const attributes = linkAttributes(this.state, destination);
    if (!attributes || from >= to) return;
    this.taken.push({ from: node.from, to: node.to });
    this.drawPressable(node, from, to, Decoration.mark({ ...attributes, inclusive: true }));
    if (this.isEdited(node.from, node.to)) return;
    this.hide(node.from, from);
    this.hide(to, node.to);
  }

  private drawHighlights(): void {
    if (!this.text.includes("==")) return;
    const verbatim = this.verbatim.map(({ from, to }) => ({ from: from - this.from, to: to - this.from }));
    for (const highlight of findHighlights(this.text, verbatim)) {
      const from = this.from + highlight.from;
      const markupTo = this.from + highlight.to;
      const { color, markerLength } = readHighlightColorMarker(this.text, highlight.to);
      const to = markupTo + markerLength;
      const mark = Decoration.mark({
        class: color ? "cm-highlight cm-highlight--colored" : "cm-highlight",
        // It goes around formulas at its ends, too.
        inclusive: true,
        attributes: {
          "data-highlight-from": String(from),
          "data-highlight-to": String(to),
          ...(color && { "data-highlight-color": color, style: `--highlight-color: ${color}` }),
        },
      });
      this.ranges.push(mark.range(from + 2, markupTo - 2));
      // The marker of the colour says nothing to a reader, and is never typed by hand.
      this.hide(markupTo, to);
      if (this.isEdited(from, markupTo)) continue;
      this.hide(from, from + 2);
      this.hide(markupTo - 2, markupTo);
    }
  }

  private drawFootnotes(): void {
    if (!this.text.includes("[^")) return;
    for (const match of this.freeMatches(FOOTNOTE_REFERENCE)) {
      const from = this.from + match.index;
      this.drawFootnote("cm-footnote-ref", from, match[1]!);
    }
    let at = this.from;
    for (const line of this.text.split("\n")) {
      const definition = FOOTNOTE_DEFINITION.exec(line);
      if (definition && !this.isVerbatim(at, at + 1)) {
        this.drawFootnote("cm-footnote-backref", at + line.indexOf("["), definition[1]!);
      }
      at += line.length + 1;
    }
  }

  private drawFootnote(className: string, from: number, label: string): void {
    const to = from + label.length + 3;
    this.taken.push({ from, to });
    const mark = Decoration.mark({
      class: className,
      attributes: { "data-footnote-label": label, "aria-label": `Footnote ${label}` },
    });
    if (this.isEdited(from, to)) {
      // Whoever came here by a press stands right before the mark, and the next press leads back.
      if (this.caret === from) this.drawPressable({ from, to }, from, to, mark);
      return;
    }
    this.hide(from, from + 2);
    this.drawPressable({ from, to }, from + 2, to - 1, mark);
    this.hide(to - 1, to);
  }

  private drawAddresses(): void {
    if (!this.text.includes("://")) return;
    for (const address of findWebAddresses(this.text)) {
      const from = this.from + address.from;
      const to = this.from + address.to;
      if (this.isTaken(from, to) || this.isVerbatim(from, to)) continue;
      this.taken.push({ from, to });
      this.drawPressable({ from, to }, from, to, webAddress);
    }
  }

  private drawPills(pattern: RegExp, fallback: Decoration, className: string, sign: string): void {
    for (const match of this.freeMatches(pattern)) {
      const from = this.from + match.index;
      const to = from + match[0].length;
      // While it is typed it is text like any other.
      if (this.caret === to) continue;
      this.drawPressable({ from, to }, from, to, tagColorMark(sign + match[1]!, fallback, className));
    }
  }

  /** Matches outside code, formulas and links. */
  private freeMatches(pattern: RegExp): Iterable<RegExpExecArray> {
    return matchesOutsideRanges(pattern, this.text, this.from, [...this.verbatim, ...this.taken]);
  }

  private isVerbatim(from: number, to: number): boolean {
    return this.verbatim.some((range) => range.from < to && range.to > from);
  }

  private isTaken(from: number, to: number): boolean {
    return this.taken.some((range) => range.from < to && range.to > from);
  }
}

/** How the label of a Markdown link is marked, or null when the link leads nowhere. */
function linkAttributes(
  state: EditorState,
  destination: string,
): { class: string; attributes: Record<string, string> } | null {
  if (/^quimbel-pdf:/i.test(destination)) {
    return { class: "cm-md-link cm-pdf-annotation-jump", attributes: { "data-href": destination } };
  }
  const target = markdownLinkTarget(state, destination);
  if (target) return { class: "cm-wikilink", attributes: { "data-wikilink-target": target } };
  const path = relativeAssetLinkPath(destination);
  if (path && /\.html?$/i.test(path)) {
    return { class: "cm-md-link cm-html-file-link", attributes: { "data-html-path": path } };
  }
  if (path) return { class: "cm-wikilink cm-wikilink--asset", attributes: { "data-wikilink-target": path } };
  const address = normalizeLinkAddress(destination);
  if (address !== null) return { class: "cm-md-link", attributes: { "data-href": address, title: address } };
  const lost = lostLinkPath(destination);
  if (lost === null) return null;
  const attributes = { "data-lost-path": lost, title: linkStateTitle("asset", "missing") };
  return { class: "cm-wikilink cm-wikilink--unresolved", attributes };
}
