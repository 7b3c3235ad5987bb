export type FormulaToken =
  | { readonly type: "number"; readonly value: number }
  | { readonly type: "string" | "ident" | "op" | "," | "(" | ")" | "eof"; readonly value: string };

const NUMBER = /\d+(?:\.\d*)?|\.\d+/y;
const IDENTIFIER = /[A-Za-z_][A-Za-z0-9_]*/y;
const OPERATOR = /==|!=|<=|>=|[+\-*/<>]/y;

/** Cuts a formula into words. Throws an error with a sentence about what can't be read. */
export function tokenizeFormula(text: string): FormulaToken[] {
  const tokens: FormulaToken[] = [];
  let at = 0;
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0];
    if (found !== undefined) at += found.length;
    return found;
  };
  while (at < text.length) {
    const char = text.charAt(at);
    if (/\s/.test(char)) {
      at += 1;
      continue;
    }
    if (char === '"' || char === "'") {
      const { value, end } = readString(text, at);
      tokens.push({ type: "string", value });
      at = end;
      continue;
    }
    if (char === "," || char === "(" || char === ")") {
      tokens.push({ type: char, value: char });
      at += 1;
      continue;
    }
    const number = take(NUMBER);
    if (number !== undefined) {
      tokens.push({ type: "number", value: Number(number) });
      continue;
    }
    const name = take(IDENTIFIER);
    const operator = name === undefined ? take(OPERATOR) : undefined;
    if (name !== undefined) tokens.push({ type: "ident", value: name });
    else if (operator !== undefined) tokens.push({ type: "op", value: operator });
    else throw new Error(`Unexpected character "${String.fromCodePoint(text.codePointAt(at)!)}"`);
  }
  tokens.push({ type: "eof", value: "" });
  return tokens;
}

const ESCAPES: Readonly<Record<string, string>> = { n: "\n", t: "\t" };

/** Reads the string that begins at `start`; `end` is behind its closing quote. */
function readString(text: string, start: number): { readonly value: string; readonly end: number } {
  const quote = text.charAt(start);
  let value = "";
  for (let at = start + 1; at < text.length; at++) {
    const char = text.charAt(at);
    if (char === quote) return { value, end: at + 1 };
    if (char !== "\\") {
      value += char;
      continue;
    }
    at += 1;
    if (at >= text.length) throw new Error("Unterminated string escape");
    const escaped = text.charAt(at);
    value += ESCAPES[escaped] ?? escaped;
  }
  throw new Error("Unterminated string");
}

/** A text as a formula writes it between single quotes. */
export function formulaString(text: string): string {
  const escaped = text.replace(/[\\'\n\t]/g, (char) => (char === "\n" ? "\\n" : char === "\t" ? "\\t" : `\\${char}`));
  return `'${escaped}'`;
}

/** The properties that a formula reads which doesn't compile: what can be told from its text. */
export function scanFormulaProperties(text: string): string[] {
  const names = new Set<string>();
  for (const match of text.matchAll(/\bprop\s*\(\s*(?=["'])/g)) {
    try {
      names.add(readString(text, match.index + match[0].length).value);
    } catch {
      // The name isn't finished.
    }
  }
  return [...names];
}
