import { CANONICAL_FRONTMATTER_KEYS } from "../frontmatter-keys";
import { indentOf, splitKeyLine, splitMapLine } from "./header-lines";
import type { FrontmatterMap, FrontmatterValue, NoteFrontmatter } from "./records";

/**
 * Writes a header afresh: the canonical keys first, then the others in the order of the map. Keys without a
 * value are left out. To change the header of a file that exists, use `patchNoteFile`.
 */
export function serializeFrontmatter(frontmatter: NoteFrontmatter): string {
  const lines = ["---"];
  for (const key of headerKeyOrder(frontmatter)) lines.push(...writeKey(key, frontmatter[key], 0));
  lines.push("---");
  return lines.join("\n");
}

/** The keys of a map in the order in which a header holds them. */
export function headerKeyOrder(frontmatter: NoteFrontmatter): string[] {
  const first = CANONICAL_FRONTMATTER_KEYS.filter(
    (key) => Object.hasOwn(frontmatter, key) && isCanonicalEntry(key, frontmatter[key]),
  );
  const taken = new Set(first);
  return [...first, ...Object.keys(frontmatter).filter((key) => !taken.has(key))];
}

/** Whether a key stands among the canonical ones. Being private is worth a place there, not being so isn't. */
export function isCanonicalEntry(key: string, value: FrontmatterValue | undefined): boolean {
  return CANONICAL_FRONTMATTER_KEYS.includes(key) && (key !== "private" || value === true);
}

/** The lines of one key, none when there is nothing to write. */
export function writeKey(key: string, value: FrontmatterValue | undefined, indent: number): string[] {
  if (value === null || value === undefined || (key === "tags" && !Array.isArray(value))) return [];
  return writeEntry(pad(indent), key, writeValue(key, value, indent));
}

/** A value as it stands behind its key, with the lines below. */
export interface ValueText {
  readonly inline: string;
  readonly below: readonly string[];
}

/** Writes the value of a key that is set in by `indent`. */
export function writeValue(key: string, value: FrontmatterValue | undefined, indent: number): ValueText {
  // A tag is a text, also one like 2024.
  if (key === "tags" && Array.isArray(value)) return { inline: writeScalar(value.map(tagText)), below: [] };
  return isCanonicalEntry(key, value) ? { inline: writeScalar(value), below: [] } : writeOwnValue(value, indent);
}

export function writeOwnValue(value: FrontmatterValue | undefined, indent: number): ValueText {
  if (Array.isArray(value) && isMap(value[0])) return { inline: "", below: writeObjectList(value, indent + 2) };
  if (typeof value === "string" && value.includes("\n") && readsBackAsBlock(value)) {
    // A text that ends with a line break keeps it only with the plus.
    const inline = value.endsWith("\n") ? "|+" : "|";
    return { inline, below: value.split("\n").map((line) => pad(indent + 2) + line) };
  }
  return { inline: writeScalar(value), below: [] };
}

export function writeEntry(lead: string, key: string, { inline, below }: ValueText): string[] {
  return [`${lead}${keyText(key)}:${inline === "" ? "" : ` ${inline}`}`, ...below];
}

/** The lines of a list with maps in it. */
export function writeObjectList(items: readonly FrontmatterValue[], indent: number): string[] {
  const lines: string[] = [];
  for (const item of items) {
    if (!isMap(item)) {
      lines.push(`${pad(indent)}- ${writeListItem(item)}`);
      continue;
    }
    Object.keys(item).forEach((key, position) => {
      const lead = pad(indent) + (position === 0 ? "- " : "  ");
      lines.push(...writeEntry(lead, key, writeOwnValue(item[key], indent + 2)));
    });
  }
  return lines;
}

/** A scalar on a line of its own after a dash, quoted where it would read as a map. */
export function writeListItem(value: FrontmatterValue | undefined): string {
  const text = writeScalar(value);
  return splitMapLine(text) === null ? text : JSON.stringify(text);
}

/**
 * Text between line breaks needs no quotes, but a reader takes the indentation of its first line for that of
 * the block, and forgets blanks on empty lines.
 */
function readsBackAsBlock(text: string): boolean {
  const lines = text.split("\n");
  const first = lines.find((line) => line.trim() !== "");
  return (
    first !== undefined &&
    indentOf(first) === 0 &&
    text.isWellFormed() &&
    !text.includes("\r") &&
    lines.every((line) => line === "" || line.trim() !== "")
  );
}

function writeScalar(value: FrontmatterValue | undefined): string {
  if (value === null || value === undefined) return "null";
  if (typeof value === "string") return needsQuotes(value) ? JSON.stringify(value) : value;
  if (typeof value === "number") return Object.is(value, -0) ? "-0" : String(value);
  if (typeof value === "boolean") return String(value);
  if (Array.isArray(value)) return `[${value.map(writeInlineItem).join(", ")}]`;
  return JSON.stringify(value);
}

/** An item of a list in brackets. */
export function writeInlineItem(value: FrontmatterValue | undefined): string {
  if (typeof value === "object" && value !== null) return JSON.stringify(JSON.stringify(value));
  const text = writeScalar(value);
  return typeof value === "string" && text === value && /[,[\]{}]/.test(text) ? JSON.stringify(text) : text;
}

export function tagText(value: FrontmatterValue): string {
  return typeof value === "string" ? value : writeScalar(value);
}

/** What reads as something else here, and what other YAML readers would stumble over. */
export function needsQuotes(text: string): boolean {
  if (text === "" || text.trim() !== text || !text.isWellFormed()) return true;
  if (/[\u0000-\u001f\u007f-\u009f\u2028\u2029\ufeff]/.test(text)) return true;
  if (/^(?:true|false|null|~)$/i.test(text) || !Number.isNaN(Number(text))) return true;
  if (text.startsWith("{") && isObjectText(text)) return false;
  return /^[,[\]{}#&*!|>'"%@`]|^[-?:](?:\s|$)|:(?:\s|$)|\s#/.test(text);
}

/** A map is kept as JSON text, and that text stays as it is when it comes back. */
function isObjectText(text: string): boolean {
  try {
    return isMap(JSON.parse(text));
  } catch {
    return false;
  }
}

/** In quotes where it would read as another one, and where three dashes would end the header. */
export function keyText(key: string): string {
  const isPlain = /^[\p{L}\p{N}_]/u.test(key) && !/[\r\n]|\s#/.test(key) && splitKeyLine(`${key}: x`)?.key === key;
  return isPlain ? key : JSON.stringify(key);
}

export function isMap(value: unknown): value is FrontmatterMap {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function pad(indent: number): string {
  return " ".repeat(indent);
}
