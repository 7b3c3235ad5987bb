import {
  Bug,
  Check,
  CircleAlert,
  CircleQuestionMark,
  Flame,
  type IconNode,
  Info,
  Lightbulb,
  List,
  Quote,
  SquareCheck,
  StickyNote,
  TriangleAlert,
  X,
} from "lucide";

export interface CalloutType {
  readonly type: string;
  readonly label: string;
  readonly icon: string;
}

export const CALLOUT_TYPES: readonly CalloutType[] = Object.freeze(
  (
    [
      ["note", "Note", "note"],
      ["abstract", "Abstract", "list"],
      ["info", "Info", "info"],
      ["todo", "Todo", "checkbox"],
      ["tip", "Tip", "lightbulb"],
      ["success", "Success", "check"],
      ["question", "Question", "question"],
      ["warning", "Warning", "warning"],
      ["failure", "Failure", "x"],
      ["danger", "Danger", "danger"],
      ["bug", "Bug", "bug"],
      ["example", "Example", "example"],
      ["quote", "Quote", "quote"],
    ] as const
  ).map(([type, label, icon]) => Object.freeze({ type, label, icon })),
);

const BY_TYPE = new Map(CALLOUT_TYPES.map((row) => [row.type, row]));

/** The first line of a callout after its quote marks: `[!type]+ Title`. */
export interface CalloutHeader {
  /** As the author wrote it. */
  readonly rawType: string;
  readonly type: string;
  /** Whether the callout can be folded, and how it starts. */
  readonly suffix: "" | "+" | "-";
  readonly title: string;
}

/** Offsets are those within the line. */
export interface CalloutLine extends CalloutHeader {
  readonly depth: number;
  /** Where the quote marks end. */
  readonly prefixEnd: number;
  /** Where the title begins. */
  readonly markerEnd: number;
  readonly typeFrom: number;
  readonly typeTo: number;
}

/** The callout type that a text names. One that isn't known counts as a note. */
export function normalizeCalloutType(type: unknown): string {
  const wanted = String(type ?? "")
    .trim()
    .toLowerCase();
  return BY_TYPE.has(wanted) ? wanted : "note";
}

export function parseCalloutHeader(text: string): CalloutHeader | null {
  const match = HEADER.exec(text.trim());
  if (!match) return null;
  const [, rawType = "", suffix = "", title = ""] = match;
  return {
    rawType,
    type: normalizeCalloutType(rawType),
    suffix: suffix as CalloutHeader["suffix"],
    title: title.trim(),
  };
}

/** How deep a line is quoted, and where the marks end. */
export function parseQuotePrefix(line: string): { depth: number; prefixEnd: number } | null {
  const match = /^ {0,3}((?:> ?)+)/.exec(line);
  if (!match) return null;
  return { depth: match[1]!.split(">").length - 1, prefixEnd: match[0].length };
}

export function parseCalloutLine(line: string): CalloutLine | null {
  const prefix = parseQuotePrefix(line);
  if (!prefix) return null;
  const rest = line.slice(prefix.prefixEnd);
  const header = parseCalloutHeader(rest);
  if (!header) return null;
  const start = prefix.prefixEnd + rest.length - rest.trimStart().length;
  const typeFrom = start + 2;
  const typeTo = typeFrom + header.rawType.length;
  const afterMarker = line.slice(typeTo + 1 + header.suffix.length);
  const markerEnd = line.length - afterMarker.trimStart().length;
  return { ...header, ...prefix, markerEnd, typeFrom, typeTo };
}

/** The edit within a line that gives its callout another type; null when there is nothing to change. */
export function calloutTypeChange(line: string, type: string): { from: number; to: number; insert: string } | null {
  const callout = parseCalloutLine(line);
  const insert = normalizeCalloutType(type);
  if (!callout || callout.rawType === insert) return null;
  return { from: callout.typeFrom, to: callout.typeTo, insert };
}

export function calloutLabel(type: string): string {
  return BY_TYPE.get(normalizeCalloutType(type))?.label ?? "Note";
}

export function calloutIcon(type: string): string {
  return BY_TYPE.get(normalizeCalloutType(type))?.icon ?? "note";
}

/** The drawing of a callout's icon, for `createIcon`. */
export function calloutIconNode(type: string): IconNode {
  return DRAWINGS[calloutIcon(type)] ?? StickyNote;
}

/** The drawing as markup. It holds nothing that comes from a note. */
export function calloutIconSvg(type: string): string {
  const shapes = calloutIconNode(type).map(([tag, attributes]) => {
    const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`);
    return `<${tag}${written.join("")}/>`;
  });
  return `<svg viewBox="0 0 24 24" width="24" height="24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" focusable="false">${shapes.join("")}</svg>`;
}

const HEADER = /^\[!([a-z][\w-]*)\]([+-]?)(?:\s+(.*))?$/i;

const DRAWINGS: Readonly<Record<string, IconNode>> = {
  note: StickyNote,
  list: List,
  info: Info,
  checkbox: SquareCheck,
  lightbulb: Lightbulb,
  check: Check,
  question: CircleQuestionMark,
  warning: TriangleAlert,
  x: X,
  danger: Flame,
  bug: Bug,
  example: CircleAlert,
  quote: Quote,
};
