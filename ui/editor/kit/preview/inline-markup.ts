import {
  definitionKey,
  type LinkDefinitions,
  LONGEST_NAME,
  NO_DEFINITIONS,
} from "../../../note/links/link-definitions";
import { WIKILINK_SOURCE } from "../../../note/links/wikilinks";
import { findHighlights } from "../../../note/text/highlights";
import { BacktickRuns, findCodeSpans, type TextSpan } from "../../../note/text/inline-code";
import { findInlineMathRegions, type MathRegion } from "../../../note/text/inline-math";
import { inlineMentionPattern, inlineTagPattern } from "../../../note/text/inline-tags";
import { type FormatSigns, readFormatSigns } from "../markdown/format-signs";
import { readHighlightColorMarker } from "../markdown/highlight-markup";

/** A piece of a text with the constructs in it, in order. What lies between them is plain. */
export interface MarkedText extends TextSpan {
  readonly markup: readonly InlineMarkup[];
}

/** A construct within a line of Markdown. */
export type InlineMarkup = TextSpan &
  (
    | FormattedText
    | { readonly type: "code"; readonly text: string }
    | { readonly type: "math"; readonly source: string; readonly display: boolean }
    /** What is shown in place of what was written: a sign that a backslash keeps from meaning anything. */
    | { readonly type: "escape"; readonly text: string }
    | { readonly type: "image"; readonly alt: string; readonly source: string }
    | { readonly type: "embed"; readonly inner: string }
    | { readonly type: "wikilink"; readonly inner: string }
    /** Its label may be formatted, and hold pictures. */
    | { readonly type: "link"; readonly label: string; readonly destination: string }
    | { readonly type: "tag" | "mention"; readonly name: string }
    /** What refers to a footnote, and what begins the line that explains it. */
    | { readonly type: "footnote" | "footnoteStart"; readonly label: string }
  );

/** Words that look different. They may hold all that a line can. */
export interface FormattedText {
  readonly type: "strong" | "em" | "strike" | "highlight";
  readonly content: MarkedText;
  /** Of a highlight, if it isn't the usual one. */
  readonly color: string | null;
}

export interface InlineScanOptions {
  readonly definitions?: LinkDefinitions | undefined;
  /** The words of a link: they hold no links themselves. */
  readonly isLabel?: boolean;
  /** More is to come. What is still open shows as it will once it is closed. */
  readonly isUnfinished?: boolean;
}

/** Reads the constructs of a text. */
export function scanInlineMarkup(text: string, options: InlineScanOptions = {}): MarkedText {
  return MAY_HOLD_MARKUP.test(text)
    ? new InlineMarkupScanner(text, options).scan()
    : { from: 0, to: text.length, markup: [] };
}

const MAY_HOLD_MARKUP = /[`*_~=![#@\\$<]/;
const NEXT_SIGN = /[`*_~=![#@\\$<]/g;
const ESCAPABLE = /[!-/:-@[-`{-~]/;
const TAG_HERE = new RegExp(inlineTagPattern.source, "uy");
const MENTION_HERE = new RegExp(inlineMentionPattern.source, "uy");
const WIKILINK_HERE = new RegExp(WIKILINK_SOURCE, "y");
/** An address in angle brackets, as Markdown has them. */
const BARE_LINK_HERE = /<([a-z][a-z\d+.-]{1,31}:[^\s<>]+)>/iy;
const FOOTNOTE_HERE = /\[\^([^[\]\s]+)\](:?)/y;
const WORD = /[\p{L}\p{N}]/u;
/** The part of a web address in which a sign may stand. */
const ADDRESS = /:\/\/\S*[\p{L}\p{N}/]/uy;
const SPACE = /\s/;

/** As deep as parentheses may be nested in an address. Without a limit, open ones cost quadratic time. */
const MAX_ADDRESS_NESTING = 32;
/** Nobody formats words in more ways at once. Whoever draws a text goes into each in turn. */
const MOST_OPEN = 20;
const MOST_SIGNS = 6;

const NEITHER: FormatSigns = { opens: false, closes: false };
const UNFINISHED_SIGNS = /(?<![*_~=`])[*_~=`]+$/;
const NO_COLOR = { color: null, markerLength: 0 };

/** Signs that begin formatted words if others close them. */
interface OpenSigns {
  readonly from: number;
  /** Those nearest to the words are used first. */
  to: number;
  readonly length: number;
  /** They could close others, too. */
  readonly closes: boolean;
  /** How many constructs stand before them. */
  readonly before: number;
}

class InlineMarkupScanner {
  private readonly definitions: LinkDefinitions;
  private readonly isLabel: boolean;
  private readonly isUnfinished: boolean;
  private readonly backticks: BacktickRuns;
  private readonly math: ReadonlyMap<number, MathRegion>;
  /** For each opening bracket, where the one stands that closes it. Made when the first is met. */
  private brackets: Map<number, number> | null = null;
  /** Where the next web address begins, or -1, and where the last one ended. */
  private nextAddress: number;
  private addressEnd = 0;

  /** What the signs of highlights do, by where they stand. Made when the first are met. */
  private highlightSigns: Map<number, FormatSigns> | null = null;

  private readonly markup: InlineMarkup[] = [];
  private readonly open: OpenSigns[] = [];

  constructor(
    private readonly text: string,
    { definitions = NO_DEFINITIONS, isLabel = false, isUnfinished = false }: InlineScanOptions,
  ) {
    this.definitions = definitions;
    this.isLabel = isLabel;
    this.isUnfinished = isUnfinished;
    this.backticks = new BacktickRuns(text);
    this.math = new Map((text.includes("$") ? findInlineMathRegions(text) : []).map((region) => [region.from, region]));
    this.nextAddress = text.indexOf("://");
  }

  scan(): MarkedText {
    const { text, isUnfinished } = this;
    // The last signs may still become others.
    const to = isUnfinished ? text.replace(UNFINISHED_SIGNS, "").length : text.length;
    for (let at = 0; ; ) {
      NEXT_SIGN.lastIndex = at;
      const next = NEXT_SIGN.exec(text);
      if (!next || next.index >= to) break;
      at = this.read(next.index, next[0]);
    }
    if (isUnfinished) this.closeAll(to);
    return { from: 0, to, markup: this.markup };
  }

  /** Reads what stands at a sign, and gives the place behind it. */
  private read(at: number, sign: string): number {
    if ("*_~=".includes(sign)) return this.isInAddress(at) ? this.runEnd(at) : this.format(at, sign);
    const markup = this.construct(at, sign);
    if (markup) this.markup.push(markup);
    return markup?.to ?? (sign === "`" ? this.runEnd(at) : at + 1);
  }

  private construct(at: number, sign: string): InlineMarkup | null {
    const { text } = this;
    if (sign === "\\") {
      return ESCAPABLE.test(text[at + 1] ?? "") ? { type: "escape", from: at, to: at + 2, text: text[at + 1]! } : null;
    }
    if (sign === "`") return this.code(at);
    if (sign === "$") return this.formula(at);
    if (sign === "!") return text[at + 1] === "[" ? (this.wiki("embed", at, at + 1) ?? this.image(at)) : null;
    if (this.isLabel) return null;
    if (sign === "<") return this.bareLink(at);
    if (sign === "#") return this.name("tag", TAG_HERE, at);
    if (sign === "@") return this.name("mention", MENTION_HERE, at);
    return this.wiki("wikilink", at, at) ?? this.link(at) ?? this.footnote(at) ?? this.unfinishedLink(at);
  }

  private runEnd(at: number): number {
    let end = at;
    while (this.text[end] === this.text[at]) end += 1;
    return end;
  }

  /** Underscores and asterisks within a web address are part of it. */
  private isInAddress(at: number): boolean {
    while (this.nextAddress >= 0 && this.nextAddress < at) {
      ADDRESS.lastIndex = this.nextAddress;
      if (ADDRESS.test(this.text)) this.addressEnd = ADDRESS.lastIndex;
      this.nextAddress = this.text.indexOf("://", Math.max(this.addressEnd, this.nextAddress + 3));
    }
    return at < this.addressEnd;
  }

  /** Reads signs that may begin and end formatted words. */
  private format(at: number, sign: string): number {
    const end = this.runEnd(at);
    const length = end - at;
    const isPair = sign === "~" || sign === "=";
    if (isPair ? length !== 2 : length > MOST_SIGNS) return end;
    const { opens, closes } = sign === "=" ? this.readHighlightSigns(at) : readFormatSigns(this.text, at, end);
    let from = at;
    while (closes && from < end) {
      const index = this.findOpen(sign, length, opens);
      if (index < 0) break;
      from += this.wrap(index, from, end);
    }
    if (from < end && opens) {
      if (this.open.length === MOST_OPEN) this.open.shift();
      this.open.push({ from, to: end, length, closes, before: this.markup.length });
    }
    return Math.max(end, this.markup.at(-1)?.to ?? 0);
  }

  private readHighlightSigns(at: number): FormatSigns {
    if (!this.highlightSigns) {
      const { text, isUnfinished } = this;
      const verbatim = [...findCodeSpans(text), ...this.math.values()].sort((a, b) => a.from - b.from);
      // What is still open will be closed.
      const whole = isUnfinished ? `${text.replace(UNFINISHED_SIGNS, "")}==` : text;
      this.highlightSigns = new Map();
      for (const { from, contentTo } of findHighlights(whole, verbatim)) {
        this.highlightSigns.set(from, { opens: true, closes: false });
        this.highlightSigns.set(contentTo, { opens: false, closes: true });
      }
    }
    return this.highlightSigns.get(at) ?? NEITHER;
  }

  /** The place of the last open signs that closing ones belong to, or -1. */
  private findOpen(sign: string, length: number, opens: boolean): number {
    return this.open.findLastIndex((signs) => {
      if (this.text[signs.from] !== sign) return false;
      // In `*a**b*`, the two within close nothing.
      const isAmbiguous = (opens || signs.closes) && (signs.length + length) % 3 === 0;
      return !isAmbiguous || length % 3 === 0;
    });
  }

  /** Formats what stands between open signs and those that close them. Gives how many of either it used. */
  private wrap(index: number, from: number, end: number): number {
    const { text, markup, open } = this;
    const signs = open[index]!;
    const sign = text[signs.from]!;
    const used = Math.min(signs.to - signs.from, end - from, 2);
    const to = from + used;
    const { color, markerLength } = sign === "=" ? readHighlightColorMarker(text, to) : NO_COLOR;
    const content = { from: signs.to, to: from, markup: markup.splice(signs.before) };
    const type = sign === "=" ? "highlight" : sign === "~" ? "strike" : used === 2 ? "strong" : "em";
    markup.push({ type, from: signs.to - used, to: to + markerLength, content, color });
    signs.to -= used;
    // Signs in between that found no partner are plain text.
    open.length = signs.to === signs.from ? index : index + 1;
    return used;
  }

  /** Closes at the end of an unfinished text what it will most likely close itself. */
  private closeAll(to: number): void {
    const { text, open } = this;
    for (let signs = open.at(-1); signs; signs = open.at(-1)) {
      // A single sign within a word is more often a product than the beginning of anything.
      const isMeant = /\S/.test(text[signs.to] ?? "") && (signs.length > 1 || !WORD.test(text[signs.from - 1] ?? ""));
      if (isMeant && signs.to < to) this.wrap(open.length - 1, to, text.length + 2);
      else open.pop();
    }
  }

  private code(at: number): InlineMarkup | null {
    const inner = this.backticks.runEnd(at);
    const isOpen = this.backticks.skip(at) === inner;
    if (isOpen && !this.isUnfinished) return null;
    const to = isOpen ? this.text.length : this.backticks.skip(at);
    const text = this.text.slice(inner, isOpen ? to : to - (inner - at)).replaceAll("\n", " ");
    // The blanks that keep a backtick inside from the signs around it are no code.
    const isPadded = text.startsWith(" ") && text.endsWith(" ") && text.trim() !== "";
    return { type: "code", from: at, to, text: isPadded ? text.slice(1, -1) : text };
  }

  private formula(at: number): InlineMarkup | null {
    const region = this.math.get(at);
    if (region) {
      const { from, to, display } = region;
      const width = display ? 2 : 1;
      return { type: "math", from, to, source: this.text.slice(from + width, to - width), display };
    }
    const to = this.text.length;
    const isOpen = this.isUnfinished && /^\$+[^\s\d$]/.test(this.text.slice(at, at + 3));
    return isOpen ? { type: "escape", from: at, to, text: this.text.slice(at) } : null;
  }

  private wiki(type: "embed" | "wikilink", at: number, open: number): InlineMarkup | null {
    if (!this.text.startsWith("[[", open) || this.closingBracket(open) === undefined) return null;
    WIKILINK_HERE.lastIndex = open;
    const inner = WIKILINK_HERE.exec(this.text)?.[1];
    return inner?.trim() ? { type, from: at, to: open + inner.length + 4, inner } : null;
  }

  private image(at: number): InlineMarkup | null {
    const parts = this.labelAndAddress(at + 1);
    return parts && { type: "image", from: at, to: parts.to, alt: withoutEscapes(parts.label), source: parts.address };
  }

  private link(at: number): InlineMarkup | null {
    const parts = this.labelAndAddress(at);
    return parts?.label
      ? { type: "link", from: at, to: parts.to, label: parts.label, destination: parts.address }
      : null;
  }

  private bareLink(at: number): InlineMarkup | null {
    BARE_LINK_HERE.lastIndex = at;
    const address = BARE_LINK_HERE.exec(this.text)?.[1];
    if (address === undefined) return null;
    return { type: "link", from: at, to: at + address.length + 2, label: address, destination: address };
  }

  private labelAndAddress(open: number): { label: string; address: string; to: number } | null {
    const close = this.closingBracket(open);
    if (close === undefined) return null;
    const address = this.text[close + 1] === "(" ? this.address(close + 2) : this.definedAddress(open, close);
    return address && { label: this.text.slice(open + 1, close), ...address };
  }

  /** The address that stands elsewhere, by the name in the next brackets or by the label itself. */
  private definedAddress(open: number, close: number): { address: string; to: number } | null {
    const { text, definitions } = this;
    if (definitions.size === 0) return null;
    const next = text[close + 1] === "[" ? this.closingBracket(close + 1) : undefined;
    const [from, to] = next === undefined || next === close + 2 ? [open + 1, close] : [close + 2, next];
    const address = to - from > LONGEST_NAME ? undefined : definitions.get(definitionKey(text.slice(from, to)));
    // The definition itself is no link.
    const isDefinition = text[close + 1] === ":" && /(?:^|\n) {0,3}$/.test(text.slice(Math.max(0, open - 4), open));
    return address === undefined || isDefinition ? null : { address, to: (next ?? close) + 1 };
  }

  /** The address that begins behind an open parenthesis, a title after it left out. */
  private address(start: number): { address: string; to: number } | null {
    const { text } = this;
    if (text[start] === "<") {
      const match = /<([^<>\n]{1,4096})>\s*(?:"[^"\n]{0,1000}"\s*)?\)/y;
      match.lastIndex = start;
      const address = match.exec(text)?.[1];
      return address === undefined ? null : { address, to: match.lastIndex };
    }
    let nesting = 0;
    let at = start;
    for (; at < text.length && !SPACE.test(text[at]!); at += 1) {
      if (text[at] === "\\") at += 1;
      else if (text[at] === "(") nesting += 1;
      else if (text[at] === ")") {
        if (nesting === 0) break;
        nesting -= 1;
      }
      if (nesting > MAX_ADDRESS_NESTING) return null;
    }
    if (at === start) return null;
    const address = withoutEscapes(text.slice(start, at));
    if (text[at] === ")") return { address, to: at + 1 };
    const title = /\s+(?:"[^"\n]{0,1000}"|'[^'\n]{0,1000}')\s*\)/y;
    title.lastIndex = at;
    return title.test(text) ? { address, to: title.lastIndex } : null;
  }

  private footnote(at: number): InlineMarkup | null {
    FOOTNOTE_HERE.lastIndex = at;
    const match = this.text[at + 1] === "^" ? FOOTNOTE_HERE.exec(this.text) : null;
    if (!match) return null;
    const label = match[1]!;
    const range = { from: at, to: at + label.length + 3 };
    if (match[2] === "") return { type: "footnote", ...range, label };
    const isLineStart = /(?:^|\n) {0,3}$/.test(this.text.slice(Math.max(0, at - 4), at));
    return isLineStart ? { type: "footnoteStart", ...range, label } : null;
  }

  /** The words of a link whose end is still to come. */
  private unfinishedLink(at: number): InlineMarkup | null {
    if (!this.isUnfinished) return null;
    const { text } = this;
    const close = this.closingBracket(at) ?? text.length;
    const isOpen = close >= text.length - 1 || (text[close + 1] === "(" && !text.includes(")", close));
    if (!isOpen) return null;
    const words = text.slice(at, close).replace(/^\[\^.*|^\[+(?:[^\]|]*\|)?|\]$|[`*]/g, "");
    return { type: "escape", from: at, to: text.length, text: words };
  }

  private closingBracket(open: number): number | undefined {
    if (!this.brackets) {
      this.brackets = new Map();
      const stack: number[] = [];
      for (let at = this.text.indexOf("["); at >= 0 && at < this.text.length; at += 1) {
        const char = this.text[at];
        if (char === "\\") at += 1;
        else if (char === "[") stack.push(at);
        else if (char === "]" && stack.length > 0) this.brackets.set(stack.pop()!, at);
      }
    }
    return this.brackets.get(open);
  }

  private name(type: "tag" | "mention", pattern: RegExp, at: number): InlineMarkup | null {
    pattern.lastIndex = at;
    const match = pattern.exec(this.text);
    return match && { type, from: at, to: at + match[0].length, name: match[1]! };
  }
}

function withoutEscapes(text: string): string {
  return text.replace(/\\([!-/:-@[-`{-~])/g, "$1");
}
