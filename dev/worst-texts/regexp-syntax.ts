/** Whether an expression fits at the beginning of a text alone. */
export function isAnchored(part: Part): boolean {
  // `^a|^b` is anchored, `^a|b` isn't, as its second branch can match further on.
  if (part.kind === "choice") return part.parts.every(isAnchored);
  if (part.kind === "sequence") return part.parts.length > 0 && isAnchored(part.parts[0]!);
  // A repeat or a lookaround counts as not anchored, even with `^` in it. That costs further tries
  // but misses no match.
  return part.kind === "group" ? isAnchored(part.part) : part.kind === "place" && part.written === "^";
}

/** A regular expression as its parts. It comes from the engine, so it has no faults. */
export type Part =
  | { readonly kind: "choice" | "sequence"; readonly parts: readonly Part[] }
  /** One sign, or a class of them, as it is written. */
  | { readonly kind: "sign"; readonly written: string }
  | { readonly kind: "place"; readonly written: "^" | "$" | "\\b" | "\\B" }
  | { readonly kind: "group"; readonly index: number; readonly part: Part }
  | { readonly kind: "look"; readonly isBehind: boolean; readonly isNegative: boolean; readonly part: Part }
  | { readonly kind: "reference"; readonly group: number }
  | {
      readonly kind: "repeat";
      readonly part: Part;
      readonly least: number;
      readonly most: number;
      readonly isLazy: boolean;
    };

/**
 * Lookarounds are tried before names, or `(?<=` could be taken for the beginning of a name.
 */
const GROUP = /\((?:\?(?:<?[=!]|:|<([^>]*)>))?/y;
const PLACE = /\^|\$|\\[bB]/y;
const REFERENCE = /\\(?:([1-9]\d*)|k<([^>]*)>)/y;
const SIGN = /\[(?:\\.|[^\]\\])*\]|\\u\{[^}]*\}|\\u[\da-f]{4}|\\x[\da-f]{2}|\\[pP]\{[^}]*\}|\\c[a-z]|\\.|./isuy;
const TIMES = /(?:([*+?])|\{(\d+)(?:(,)(\d*))?\})(\??)/y;

export class RegExpReader {
  groups = 0;
  private at = 0;
  private readonly names: readonly string[];

  constructor(private readonly source: string) {
    // Names are gathered in advance, since `\k<b>` may stand before its group. Escapes and classes
    // are matched too, so that a bracket inside them isn't counted. `(a)(?<b>c)` gives "", "" and
    // "b", which makes b group 2.
    const opened = source.match(/\\.|\[(?:\\.|[^\]\\])*\]|\((?:\?<(?![=!])[^>]*|(?!\?))/gs) ?? [];
    this.names = ["", ...opened.filter((written) => written[0] === "(").map((written) => written.slice(3))];
  }

  /**
   * Stops at a closing bracket without taking it; `group` steps over it.
   */
  read(): Part {
    const parts = [this.sequence()];
    while (this.source[this.at] === "|") {
      this.at += 1;
      parts.push(this.sequence());
    }
    return parts.length === 1 ? parts[0]! : { kind: "choice", parts };
  }

  private sequence(): Part {
    const parts: Part[] = [];
    while (this.at < this.source.length && !"|)".includes(this.source[this.at]!))
      parts.push(this.repeated(this.term()));
    // An empty branch becomes a sequence without parts, for which no instruction is written.
    return parts.length === 1 ? parts[0]! : { kind: "sequence", parts };
  }

  private term(): Part {
    if (this.source[this.at] === "(") return this.group();
    // Places and references go before signs, whose pattern would take `\b` and `\1` as well.
    const place = this.take(PLACE);
    if (place) return { kind: "place", written: place[0] as "^" };
    const reference = this.take(REFERENCE);
    if (reference) {
      const [, number, name = ""] = reference;
      return { kind: "reference", group: number ? Number(number) : this.names.indexOf(name) };
    }
    return { kind: "sign", written: this.take(SIGN)![0] };
  }

  private group(): Part {
    const [opening, name] = this.take(GROUP)!;
    const isCaptured = opening === "(" || name !== undefined;
    // The number is given before the inside is read: in `((a)b)` the outer group is 1 and the
    // inner one 2.
    const index = isCaptured ? ++this.groups : 0;
    const part = this.read();
    this.at += 1;
    if (isCaptured) return { kind: "group", index, part };
    // Without a part of its own, `(?:a)*` becomes the same repeated sign as `a*`.
    if (opening === "(?:") return part;
    return { kind: "look", isBehind: opening.startsWith("(?<"), isNegative: opening.endsWith("!"), part };
  }

  private repeated(part: Part): Part {
    const times = this.take(TIMES);
    if (!times) return part;
    const [, sign, from, comma, to, lazy] = times;
    const least = sign ? Number(sign === "+") : Number(from);
    // `{2}` gives 2 for both bounds, `{2,}` gives 2 and infinity, `{2,5}` gives 2 and 5.
    const highest = comma ? (to ? Number(to) : Number.POSITIVE_INFINITY) : Number(from);
    const most = sign ? (sign === "?" ? 1 : Number.POSITIVE_INFINITY) : highest;
    return { kind: "repeat", part, least, most, isLazy: lazy === "?" };
  }

  private take(pattern: RegExp): RegExpExecArray | null {
    // The patterns are sticky and shared between readers, so each use sets the place first.
    // Without a match `at` stays, and another pattern can be tried there.
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.source);
    if (found) this.at = pattern.lastIndex;
    return found;
  }
}
