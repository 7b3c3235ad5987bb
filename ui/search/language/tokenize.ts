/*
 * Cuts the text of a query into tokens with offsets and then takes `sort:` words out of the token
 * list. Tokens come in the order of the text, and slicing the text by a token's range gives its
 * `raw` again, which lets callers edit a query in place. Neither step throws: problems are pushed
 * to the caller's `diagnostics` list and reading goes on.
 */
import { type QueryDiagnostic, SEARCH_SORTS, type SearchSort, type TextRange } from "./query";

export interface QueryToken extends TextRange {
  readonly type: "word" | "phrase" | "lparen" | "rparen";
  /** Exactly as it stands in the query. */
  readonly raw: string;
  /** Without quotes and escapes. */
  readonly value: string;
  /** On phrases: whether the closing quote is there. */
  readonly closed?: boolean;
}

/**
 * Copies just the two offsets, so a whole token can be passed as the range.
 */
export function queryError(code: string, message: string, { start, end }: TextRange): QueryDiagnostic {
  return { code, severity: "error", message, start, end };
}

const SPACE = /\s/;
/** What ends a word. */
export const WORD_END = /[\s"()]/;

/** Cuts a query into words, phrases and parentheses. */
export function tokenizeSearchQuery(text: string, diagnostics: QueryDiagnostic[]): QueryToken[] {
  const tokens: QueryToken[] = [];
  let at = 0;
  while (at < text.length) {
    const char = text.charAt(at);
    if (SPACE.test(char)) {
      at += 1;
      continue;
    }
    const start = at;
    if (char === '"') {
      const { value, end, closed } = readPhrase(text, start);
      tokens.push({ type: "phrase", raw: text.slice(start, end), value, start, end, closed });
      if (!closed) {
        diagnostics.push(queryError("unclosed-quote", "Quoted string is missing a closing quote.", { start, end }));
      }
      at = end;
      continue;
    }
    // The first character is taken unchecked, so each pass moves forward and a word is never
    // empty.
    at += 1;
    if (char === "(" || char === ")") {
      tokens.push({ type: char === "(" ? "lparen" : "rparen", raw: char, value: char, start, end: at });
      continue;
    }
    // A quote ends a word too: `tag:"so so"` gives the word `tag:` from 0 to 4 and a phrase from 4
    // to 11, which touch.
    while (at < text.length && !WORD_END.test(text.charAt(at))) at += 1;
    const raw = text.slice(start, at);
    tokens.push({ type: "word", raw, value: raw, start, end: at });
  }
  return tokens;
}

function readPhrase(text: string, start: number): { value: string; end: number; closed: boolean } {
  let value = "";
  for (let at = start + 1; at < text.length; at++) {
    const char = text.charAt(at);
    if (char === '"') return { value, end: at + 1, closed: true };
    // The character after a backslash is taken as it is, so `"a\"b"` has the value `a"b`. A
    // backslash at the very end of the text stands for itself.
    if (char === "\\" && at + 1 < text.length) at += 1;
    value += text.charAt(at);
  }
  return { value, end: text.length, closed: false };
}

/** Takes the order of the results out of a query. It holds for the whole query, so it can't stand in a group. */
export function extractSortDirective(
  tokens: readonly QueryToken[],
  diagnostics: QueryDiagnostic[],
): { readonly tokens: QueryToken[]; readonly sort: SearchSort | null } {
  const rest: QueryToken[] = [];
  let sort: SearchSort | null = null;
  let depth = 0;
  for (const token of tokens) {
    if (token.type === "lparen") depth += 1;
    // A stray closing parenthesis must not push the depth below zero, or a group opened later
    // would count as the top level.
    if (token.type === "rparen") depth = Math.max(0, depth - 1);
    // Phrases are left out, so `"sort:title"` in quotes remains a search for that text.
    const written = token.type === "word" ? /^sort:(.*)$/i.exec(token.value)?.[1] : undefined;
    if (written === undefined) {
      rest.push(token);
      continue;
    }
    const field = SEARCH_SORTS.find((name) => name === written.toLowerCase());
    if (depth > 0) {
      const message = "sort: is a query-level directive and cannot appear inside a boolean group.";
      diagnostics.push(queryError("sort-in-group", message, token));
    } else if (field) {
      // The last valid directive wins: `sort:title sort:relevance` ends as null.
      sort = field === "relevance" ? null : field;
    } else {
      diagnostics.push(queryError("invalid-sort", `Unknown sort value "${written}".`, token));
    }
  }
  return { tokens: rest, sort };
}
