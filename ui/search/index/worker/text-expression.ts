import { foldText } from "../../fold-text";

/** A full-text expression taken apart. Values are folded. */
export type TextExpression =
  | { readonly type: "term"; readonly value: string; readonly titleOnly: boolean }
  | { readonly type: "and" | "or"; readonly children: readonly TextExpression[] };

const TOKEN = /\s*(?:"((?:[^"]|"")*)"|(title\s*:)|([()])|([^\s()":]+))/gy;

type Token = { readonly kind: "term" | "title" | "(" | ")" | "and" | "or"; readonly value: string };

/** Reads what queries hand to the index: quoted terms, `title :`, AND, OR and parentheses. Null when it is none. */
export function parseTextExpression(text: string): TextExpression | null {
  const tokens = tokenize(text);
  let at = 0;
  const junction = (type: "and" | "or", next: () => TextExpression | null): TextExpression | null => {
    const children: TextExpression[] = [];
    for (;;) {
      const child = next();
      if (!child) return null;
      children.push(child);
      const kind = tokens?.[at]?.kind;
      if (kind === type) at += 1;
      // Terms side by side mean both.
      else if (type === "or" || kind === undefined || kind === ")" || kind === "or") break;
    }
    return children.length === 1 ? children[0]! : { type, children };
  };
  const leaf = (): TextExpression | null => {
    const token = tokens?.[at++];
    if (token?.kind === "term") return { type: "term", value: token.value, titleOnly: false };
    if (token?.kind === "title") {
      const term = tokens?.[at++];
      return term?.kind === "term" ? { type: "term", value: term.value, titleOnly: true } : null;
    }
    if (token?.kind !== "(") return null;
    const inner = either();
    return tokens?.[at++]?.kind === ")" ? inner : null;
  };
  const both = () => junction("and", leaf);
  const either = (): TextExpression | null => junction("or", both);
  const expression = either();
  return tokens && at === tokens.length ? expression : null;
}

function tokenize(text: string): Token[] | null {
  const tokens: Token[] = [];
  TOKEN.lastIndex = 0;
  const end = text.trimEnd().length;
  while (TOKEN.lastIndex < end) {
    const match = TOKEN.exec(text);
    if (!match) return null;
    const [, quoted, title, paren, word] = match;
    if (quoted !== undefined) tokens.push({ kind: "term", value: foldText(quoted.replaceAll('""', '"')) });
    else if (title) tokens.push({ kind: "title", value: "" });
    else if (paren) tokens.push({ kind: paren as "(" | ")", value: "" });
    else if (word === "AND" || word === "OR") tokens.push({ kind: word === "AND" ? "and" : "or", value: "" });
    else tokens.push({ kind: "term", value: foldText(word!) });
  }
  return tokens;
}

const MAX_TRIGRAMS = 24;

/**
 * The question to the index of three-letter parts whose answer holds every match, and sometimes more. Null when it
 * can't narrow the search: one and two letters are in no part.
 */
export function trigramQuestion(expression: TextExpression): string | null {
  if (expression.type === "term") {
    const parts = new Set<string>();
    // What stands between the words of a phrase may be other signs in the text, as of a link that ends there.
    const isPhrase = /\s/.test(expression.value);
    const words = isPhrase ? expression.value.split(/[^\p{L}\p{N}\p{M}]+/u) : [expression.value];
    for (const letters of words.map((word) => [...word])) {
      for (let at = 0; at + 3 <= letters.length && parts.size < MAX_TRIGRAMS; at++) {
        const part = letters.slice(at, at + 3).join("");
        parts.add(`"${part.replaceAll('"', '""')}"`);
      }
    }
    return parts.size > 0 ? `(${[...parts].join(" AND ")})` : null;
  }
  const children = expression.children.map(trigramQuestion);
  const known = children.filter((child) => child !== null);
  if (known.length === 0 || (expression.type === "or" && known.length < children.length)) return null;
  return known.length === 1 ? known[0]! : `(${known.join(expression.type === "and" ? " AND " : " OR ")})`;
}
