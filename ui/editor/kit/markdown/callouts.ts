import {
  Bug,
  Check,
  CircleQuestionMark,
  FileText,
  type IconNode,
  Info,
  Lightbulb,
  List,
  ListTree,
  OctagonAlert,
  Quote,
  SquareCheck,
  TriangleAlert,
  X,
} from "lucide";

export interface CalloutType {
  readonly type: string;
  readonly label: string;
  readonly icon: string;
}

/** The kinds of callouts, as menus list them. */
export const CALLOUT_TYPES: readonly CalloutType[] = Object.freeze(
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
  ].map(([type, label, icon]) => Object.freeze({ type: type!, label: label!, icon: icon! })),
);

const BY_TYPE = new Map(CALLOUT_TYPES.map((callout) => [callout.type, callout]));

const ICONS: Readonly<Record<string, IconNode>> = {
  note: FileText,
  list: List,
  info: Info,
  checkbox: SquareCheck,
  lightbulb: Lightbulb,
  check: Check,
  question: CircleQuestionMark,
  warning: TriangleAlert,
  x: X,
  danger: OctagonAlert,
  bug: Bug,
  example: ListTree,
  quote: Quote,
};

export interface CalloutHeader {
  /** As written. */
  readonly rawType: string;
  /** One of the known types; "note" for any other. */
  readonly type: string;
  /** "-" begins folded, "+" can be folded. */
  readonly suffix: "" | "+" | "-";
  readonly title: string;
}

export interface QuotePrefix {
  /** The number of quote signs. */
  readonly depth: number;
  /** Past the last of them and the blank behind it. */
  readonly prefixEnd: number;
}

/** The first line of a callout. Offsets are those within the line. */
export interface CalloutLine extends CalloutHeader, QuotePrefix {
  /** Where the title begins. */
  readonly markerEnd: number;
  readonly typeFrom: number;
  readonly typeTo: number;
}

const HEADER = /^(\[!([A-Za-z][\w-]*)\]([+-]?)(?:\s+|$))(.*)$/;

export function normalizeCalloutType(type: unknown): string {
  const name = String(type ?? "")
    .trim()
    .toLowerCase();
  return BY_TYPE.has(name) ? name : "note";
}

export function parseCalloutHeader(text: unknown): CalloutHeader | null {
  const match = HEADER.exec(String(text ?? "").trim());
  if (!match) return null;
  const rawType = match[2]!;
  return {
    rawType,
    type: normalizeCalloutType(rawType),
    suffix: match[3] as CalloutHeader["suffix"],
    title: match[4]!,
  };
}

export function parseQuotePrefix(line: string): QuotePrefix | null {
  const match = /^ {0,3}(?:> ?)+/.exec(line);
  return match && { depth: match[0].split(">").length - 1, prefixEnd: match[0].length };
}

export function parseCalloutLine(line: unknown): CalloutLine | null {
  const text = String(line ?? "");
  const prefix = parseQuotePrefix(text);
  if (!prefix) return null;
  const rest = text.slice(prefix.prefixEnd);
  const header = rest.includes("[!") ? parseCalloutHeader(rest) : null;
  if (!header) return null;
  const start = prefix.prefixEnd + rest.length - rest.trimStart().length;
  const typeFrom = start + 2;
  const typeTo = typeFrom + header.rawType.length;
  const marker = /^\][+-]?\s*/.exec(text.slice(typeTo))![0];
  return { ...header, ...prefix, markerEnd: typeTo + marker.length, typeFrom, typeTo };
}

/** The change that gives a callout another type; null when there is nothing to change. Offsets are in the line. */
export function calloutTypeChange(line: string, type: string): { from: number; to: number; insert: string } | null {
  const callout = parseCalloutLine(line);
  const insert = normalizeCalloutType(type);
  return callout && callout.rawType !== insert ? { from: callout.typeFrom, to: callout.typeTo, insert } : null;
}

export function calloutLabel(type: string): string {
  return BY_TYPE.get(normalizeCalloutType(type))!.label;
}

export function calloutIcon(type: string): string {
  return BY_TYPE.get(normalizeCalloutType(type))!.icon;
}

/** The icon of a type as markup, in the colour of the text around it. */
export function calloutIconSvg(type: string): string {
  const shapes = (ICONS[calloutIcon(type)] ?? FileText).map(
    ([tag, attributes]) =>
      `<${tag} ${Object.entries(attributes)
        .map(([name, value]) => `${name}="${value}"`)
        .join(" ")}/>`,
  );
  return (
    '<svg xmlns="http://www.w3.org/2000/svg" width="24" height="24" viewBox="0 0 24 24" fill="none" ' +
    'stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" ' +
    `focusable="false">${shapes.join("")}</svg>`
  );
}
