import { compareText, isPlainObject } from "./values";

/** No document of ours nests deeper; a value that does is refused before it can exhaust the stack. */
const MAX_CANONICAL_DEPTH = 512;

/** Why a value has no canonical text. */
export type CanonicalJsonProblem = "not-finite" | "not-json" | "too-deep";

export class CanonicalJsonError extends TypeError {
  override readonly name = "CanonicalJsonError";
  constructor(readonly code: CanonicalJsonProblem) {
    super(
      code === "not-finite"
        ? "A number in the value is not finite."
        : code === "not-json"
          ? "The value holds something that JSON cannot express."
          : "The value is nested too deeply.",
    );
  }
}

/**
 * The text by which two values are compared or hashed: no white space, members in code-unit order of their
 * names. Equal values give equal text on every device; a member without a value counts as missing.
 */
export function canonicalJson(value: unknown): string {
  return write(value, true, "", 0);
}

/**
 * The text of a document that people may open and whose bytes are hashed: two-space JSON, members in the order
 * in which the value carries them, no final newline. The format's own reader fixes that order, so that a
 * document read and written again keeps its hash.
 */
export function canonicalDocument(value: unknown): string {
  return write(value, false, "\n", 0);
}

/** `lineBreak` is empty for compact text, else the line feed with the indentation of the present level. */
function write(value: unknown, sorted: boolean, lineBreak: string, depth: number): string {
  switch (typeof value) {
    case "string":
    case "boolean":
      return JSON.stringify(value);
    case "number":
      if (!Number.isFinite(value)) throw new CanonicalJsonError("not-finite");
      return JSON.stringify(value);
    case "object":
      break;
    default:
      throw new CanonicalJsonError("not-json");
  }
  if (value === null) return "null";
  // A value that holds itself ends here too.
  if (depth >= MAX_CANONICAL_DEPTH) throw new CanonicalJsonError("too-deep");
  const inner = lineBreak && `${lineBreak}  `;
  const parts: string[] = [];
  if (Array.isArray(value)) {
    for (const item of value) parts.push(write(item, sorted, inner, depth + 1));
    return parts.length === 0 ? "[]" : `[${inner}${parts.join(`,${inner}`)}${lineBreak}]`;
  }
  if (!isPlainObject(value)) throw new CanonicalJsonError("not-json");
  const names = Object.keys(value);
  if (sorted) names.sort(compareText);
  const colon = lineBreak ? ": " : ":";
  for (const name of names) {
    const member = value[name];
    if (member === undefined) continue;
    parts.push(`${JSON.stringify(name)}${colon}${write(member, sorted, inner, depth + 1)}`);
  }
  return parts.length === 0 ? "{}" : `{${inner}${parts.join(`,${inner}`)}${lineBreak}}`;
}
