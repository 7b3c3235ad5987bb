import {
  definitionKey,
  type LinkDefinitions,
  LONGEST_NAME,
  NO_DEFINITIONS,
} from "../../../note/links/link-definitions";
import { WIKILINK_SOURCE } from "../../../note/links/wikilinks";
import { BacktickRuns } from "../../../note/text/inline-code";
import { inlineMentionPattern, inlineTagPattern } from "../../../note/text/inline-tags";

/** A construct within a line of Markdown. What it holds is plain text: constructs don't nest. */
export type InlineMarkup = { readonly from: number; readonly to: number } & (
  | { readonly type: "code" | "strong" | "strike" | "em"; readonly text: string }
  /** A sign that a backslash keeps from meaning anything. */
  | { readonly type: "escape"; readonly text: string }
  /** A colour marker may follow; it is not part of the range. */
  | { readonly type: "highlight"; readonly text: string }
  | { readonly type: "image"; readonly alt: string; readonly source: string }
  | { readonly type: "embed" | "wikilink"; readonly inner: string }
  | { readonly type: "link"; readonly label: string; readonly destination: string }
  | { readonly type: "tag" | "mention"; readonly name: string }
  /** What refers to a footnote, and what begins the line that explains it. */
  | { readonly type: "footnote" | "footnoteStart"; readonly label: string }
);

/** Every construct of a text in order. What lies between them is plain. */
export function scanInlineMarkup(text: string, definitions = NO_DEFINITIONS): InlineMarkup[] {
  return MAY_HOLD_MARKUP.test(text) ? new InlineMarkupScanner(text, definitions).scan() : [];
}

/** The picture or the embed that a link shows instead of words. */
export function scanPictureLabel(label: string, definitions = NO_DEFINITIONS) {
  const [markup] = label.startsWith("![") ? scanInlineMarkup(label, definitions) : [];
  if (markup?.from !== 0 || markup.to !== label.length) return null;
  return markup.type === "image" || markup.type === "embed" ? markup : null;
}

const MAY_HOLD_MARKUP = /[`*_~=![#@\\]/;
const NEXT_SIGN = /[`*_~=![#@\\]/g;
const ESCAPABLE = /[!-/:-@[-`{-~]/;
const TAG_HERE = new RegExp(inlineTagPattern.source, "uy");
const MENTION_HERE = new RegExp(inlineMentionPattern.source, "uy");
const HIGHLIGHT_HERE = /==((?:[^=]|=(?!=))+)==/y;
const WIKILINK_HERE = new RegExp(WIKILINK_SOURCE, "y");
const FOOTNOTE_HERE = /\[\^([^[\]\s]+)\](:?)/y;
const WORD = /[\p{L}\p{N}]/u;
const SPACE = /\s/;

/** As deep as parentheses may be nested in an address. Without a limit, open ones cost quadratic time. */
const MAX_ADDRESS_NESTING = 32;

class InlineMarkupScanner {
  private backticks: BacktickRuns | null = null;
  /** For each opening bracket, where the one stands that closes it. Made when the first is met. */
  private brackets: Map<number, number> | null = null;
  /** Signs without a partner further on, so that hostile text costs linear time. */
  private readonly unclosed = new Set<string>();

  constructor(
    private readonly text: string,
    private readonly definitions: LinkDefinitions,
  ) {}

  scan(): InlineMarkup[] {
    const found: InlineMarkup[] = [];
    let at = 0;
    while (true) {
      NEXT_SIGN.lastIndex = at;
      const next = NEXT_SIGN.exec(this.text);
      if (!next) return found;
      const markup = this.read(next.index, next[0]);
      if (markup) found.push(markup);
      at = markup ? markup.to : this.past(next.index);
    }
  }

  /** Past a sign that opens nothing, with the same signs after it. */
  private past(at: number): number {
    return "`*_~".includes(this.text[at]!) ? this.runEnd(at) : at + 1;
  }

  private read(at: number, sign: string): InlineMarkup | null {
    const { text } = this;
    switch (sign) {
      case "\\":
        return ESCAPABLE.test(text[at + 1] ?? "")
          ? { type: "escape", from: at, to: at + 2, text: text[at + 1]! }
          : null;
      case "`":
        return this.code(at);
      case "*":
      case "_":
        return this.runEnd(at) - at >= 2 ? this.delimited("strong", at, 2) : this.delimited("em", at, 1);
      case "~":
        return this.runEnd(at) - at === 2 ? this.delimited("strike", at, 2) : null;
      case "=":
        return this.highlight(at);
      case "!":
        return text[at + 1] === "[" ? (this.wiki("embed", at, at + 1) ?? this.image(at)) : null;
      case "[":
        return this.wiki("wikilink", at, at) ?? this.link(at) ?? this.footnote(at);
      case "#":
        return this.name("tag", TAG_HERE, at);
      default:
        return this.name("mention", MENTION_HERE, at);
    }
  }

  private runEnd(at: number): number {
    let end = at;
    while (this.text[end] === this.text[at]) end += 1;
    return end;
  }

  private code(at: number): InlineMarkup | null {
    this.backticks ??= new BacktickRuns(this.text);
    const inner = this.backticks.runEnd(at);
    const to = this.backticks.skip(at);
    if (to === inner) return null;
    const text = this.text.slice(inner, to - (inner - at)).replaceAll("\n", " ");
    // The blanks that keep a backtick inside from the signs around it are no code.
    const isPadded = text.startsWith(" ") && text.endsWith(" ") && text.trim() !== "";
    return { type: "code", from: at, to, text: isPadded ? text.slice(1, -1) : text };
  }

  /** Text between two equal runs of signs, which touch it. Underscores within a word are part of the word. */
  private delimited(type: "strong" | "em" | "strike", at: number, length: number): InlineMarkup | null {
    const { text } = this;
    const sign = text[at]!;
    const start = at + length;
    if (start >= text.length || SPACE.test(text[start]!)) return null;
    if (sign === "_" && this.isWord(at - 1)) return null;
    const key = sign + length;
    if (this.unclosed.has(key)) return null;
    let closing = text.indexOf(sign, this.runEnd(at));
    while (closing >= 0) {
      const end = this.runEnd(closing);
      const fits = length === 1 ? end - closing === 1 : end - closing >= length;
      if (fits && text[closing - 1] !== "\\") {
        const touches = !SPACE.test(text[closing - 1]!);
        const opens = end < text.length && !SPACE.test(text[end]!);
        const inWord = sign === "_" && this.isWord(closing - 1) && this.isWord(end);
        if (touches && !inWord) {
          const to = end;
          return { type, from: at, to, text: text.slice(start, to - length) };
        }
        // It begins something of its own.
        if (opens && !inWord) return null;
      }
      closing = text.indexOf(sign, end);
    }
    this.unclosed.add(key);
    return null;
  }

  private isWord(at: number): boolean {
    return WORD.test(this.text[at] ?? "");
  }

  private highlight(at: number): InlineMarkup | null {
    HIGHLIGHT_HERE.lastIndex = at;
    if (this.text[at + 1] !== "=" || this.unclosed.has("==")) return null;
    const match = HIGHLIGHT_HERE.exec(this.text);
    if (match) return { type: "highlight", from: at, to: at + match[0].length, text: match[1]! };
    if (this.text.indexOf("==", at + 2) < 0) this.unclosed.add("==");
    return null;
  }

  private wiki(type: "embed" | "wikilink", at: number, open: number): InlineMarkup | null {
    if (!this.text.startsWith("[[", open) || this.closingBracket(open) === undefined) return null;
    WIKILINK_HERE.lastIndex = open;
    const inner = WIKILINK_HERE.exec(this.text)?.[1];
    return inner?.trim() ? { type, from: at, to: open + inner.length + 4, inner } : null;
  }

  private image(at: number): InlineMarkup | null {
    const parts = this.labelAndAddress(at + 1);
    return parts && { type: "image", from: at, to: parts.to, alt: parts.label, source: parts.address };
  }

  private link(at: number): InlineMarkup | null {
    const parts = this.labelAndAddress(at);
    return parts?.label
      ? { type: "link", from: at, to: parts.to, label: parts.label, destination: parts.address }
      : null;
  }

  private labelAndAddress(open: number): { label: string; address: string; to: number } | null {
    const close = this.closingBracket(open);
    if (close === undefined) return null;
    const address = this.text[close + 1] === "(" ? this.address(close + 2) : this.definedAddress(open, close);
    return address && { label: withoutEscapes(this.text.slice(open + 1, close)), ...address };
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
