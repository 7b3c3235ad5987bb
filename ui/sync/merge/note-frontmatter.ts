import { compareText, jsonEqual } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { mergeLists } from "../../note/text/compare-lists";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { mergeJsonValues } from "./json-merge";

export type FrontmatterMerge =
  | { readonly kind: "clean"; readonly frontmatter: NoteFrontmatter }
  | { readonly kind: "conflict"; readonly reason: string };

const conflict = (reason: string): FrontmatterMerge => ({ kind: "conflict", reason });

/** Brings the properties of two versions of a note together. `isAccepted`: theirs is what every device will have. */
export function mergeNoteFrontmatter(
  base: NoteFrontmatter,
  ours: NoteFrontmatter,
  theirs: NoteFrontmatter,
  isAccepted = false,
): FrontmatterMerge {
  const id = ownValue(base, "id") ?? undefined;
  if (id !== undefined && !(jsonEqual(ownValue(ours, "id"), id) && jsonEqual(ownValue(theirs, "id"), id))) {
    return conflict("note identity changed");
  }
  const merged: [string, FrontmatterValue][] = [];
  for (const name of [...new Set([base, ours, theirs].flatMap(Object.keys))].sort(compareText)) {
    const versions = [ownValue(base, name), ownValue(ours, name), ownValue(theirs, name)] as const;
    const member = mergeJsonValues(...versions);
    const value = member.kind === "clean" ? member.value : settle(name, versions, isAccepted);
    if (member.kind === "conflict" && value === undefined) return conflict(`${name}: ${member.reason}`);
    if (value !== undefined) merged.push([name, value as FrontmatterValue]);
  }
  return { kind: "clean", frontmatter: recordFrom(merged) };
}

type Versions = readonly [base: unknown, ours: unknown, theirs: unknown];

/** What becomes of a property that both changed, where there is a rule for it. */
function settle(name: string, [base, ours, theirs]: Versions, isAccepted: boolean): unknown {
  switch (name) {
    case "id":
      // Two devices opened the same foreign file, and each gave it an id.
      if (base !== undefined || typeof ours !== "string" || typeof theirs !== "string") return undefined;
      return isAccepted || compareText(theirs, ours) < 0 ? theirs : ours;
    case "created":
      return base === undefined ? pickTime(ours, theirs, -1) : undefined;
    case "updated":
      return pickTime(ours, theirs, 1);
    case "tags": {
      const lists = [base ?? [], ours, theirs].map(asTexts);
      const [before, left, right] = lists;
      if (!before || !left || !right) return undefined;
      const [old, mine, other] = [new Set(before), new Set(left), new Set(right)];
      const kept = [...new Set([...left, ...right])].filter(
        (tag) => !old.has(tag) || (mine.has(tag) && other.has(tag)),
      );
      return kept.sort(compareText);
    }
    default:
      return undefined;
  }
}

function asTexts(value: unknown): string[] | null {
  return Array.isArray(value) && value.every((item) => typeof item === "string") ? value : null;
}

/** The later of two times, or with -1 the earlier; undefined unless both are times. */
function pickTime(ours: unknown, theirs: unknown, order: 1 | -1): unknown {
  const [left, right] = [parseStrictTimestamp(ours), parseStrictTimestamp(theirs)];
  if (left === null || right === null) return undefined;
  // One instant may be written in several ways.
  if (left === right) return compareText(ours as string, theirs as string) <= 0 ? ours : theirs;
  return (left - right) * order > 0 ? ours : theirs;
}

const TIMESTAMP = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/;

/** Milliseconds since the epoch; null for a text that names no instant, such as one on the 30th of February. */
export function parseStrictTimestamp(value: unknown): number | null {
  const match = typeof value === "string" ? TIMESTAMP.exec(value) : null;
  if (!match) return null;
  const [year, month, day, hour] = match.slice(1).map(Number) as [number, number, number, number];
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day);
  if (date.getUTCMonth() !== month - 1 || date.getUTCDate() !== day || hour > 23) return null;
  const instant = Date.parse(value as string);
  return Number.isNaN(instant) ? null : instant;
}

/** A note taken apart without losing a character: `header` has the line breaks before the body. */
export interface SplitNote {
  readonly header: string;
  readonly frontmatter: NoteFrontmatter;
  readonly body: string;
}

export function splitNote(text: string): SplitNote {
  const { data, content } = parseFrontmatter(text);
  return { header: text.slice(0, text.length - content.length), frontmatter: data, body: content };
}

/**
 * A note of merged parts. Of the header's lines those stay that either side wrote, with their comments, order and
 * quotes; only properties that neither side has like this are written anew.
 */
export function joinNote(headers: Headers, frontmatter: NoteFrontmatter, body: string): string {
  const [, ours, theirs] = headers;
  const text = body.replace(/^(?:\r?\n)+/, "");
  const merged = mergeHeaderLines(withOneTime(headers, frontmatter));
  // Lines of one side may not fit those of the other: then one side's header is the ground.
  for (const header of [merged, ...[ours, theirs].sort(compareText).reverse()]) {
    const note = patchNoteFile(header + body, frontmatter, body);
    const read = parseFrontmatter(note);
    if (read.content === text && jsonEqual(withoutEmpty(read.data), withoutEmpty(frontmatter))) return note;
  }
  return patchNoteFile(body, frontmatter, body);
}

type Headers = readonly [base: string, ours: string, theirs: string];

const TIME_LINE = /^updated:.*$/m;

/** Every save writes its time: that both sides did says nothing against what either has changed in the next lines. */
function withOneTime(headers: Headers, { updated }: NoteFrontmatter): Headers {
  const lines = headers
    .slice(1)
    .flatMap((header) => TIME_LINE.exec(header)?.[0] ?? [])
    .sort(compareText);
  const line = lines.find((text) => jsonEqual(parseFrontmatter(`---\n${text}\n---\n`).data["updated"], updated));
  if (line === undefined) return headers;
  return headers.map((header) => header.replace(TIME_LINE, () => line)) as unknown as Headers;
}

function mergeHeaderLines([base, ours, theirs]: Headers): string {
  const [before, left, right] = [base, ours, theirs].map((header) => header.split(/(?<=\n)/));
  const merged = mergeLists(left!, before!, right!).flatMap(({ ok, conflict }) => {
    if (ok) return ok;
    const sides = [conflict.a, conflict.b].sort((a, b) => compareText(a.join(""), b.join("")));
    const [other, taken] = sides as [string[], string[]];
    // The values are put right afterwards, but a remark stands nowhere else.
    return [...other.filter((line) => /^\s*#/.test(line) && ![...taken, ...conflict.o].includes(line)), ...taken];
  });
  return merged.join("");
}

function withoutEmpty(frontmatter: NoteFrontmatter): unknown {
  return Object.fromEntries(Object.entries(frontmatter).filter(([, value]) => value !== null && value !== undefined));
}
