import { compareText, jsonEqual } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { readProperties } from "../../note/properties/read-properties";
import { mergeLists } from "../../note/text/compare-lists";
import { usualLineEnd } from "../../note/text/line-ends";
import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { mergeJsonValues, mergePlainLists } from "./json-merge";
import { withLaterRoutineStep } from "./routine-steps";

export type FrontmatterMerge =
  | {
      readonly kind: "clean";
      readonly frontmatter: NoteFrontmatter;
      /** Properties that both changed to different values. Those of `theirs` are here. */
      readonly clashes: readonly string[];
    }
  | { readonly kind: "conflict"; readonly reason: string };

const conflict = (reason: string): FrontmatterMerge => ({ kind: "conflict", reason });

/** Brings the properties of two versions of a note together. `isAccepted`: theirs is what every device will have. */
export function mergeNoteFrontmatter(
  base: NoteFrontmatter,
  mine: NoteFrontmatter,
  other: NoteFrontmatter,
  isAccepted = false,
): FrontmatterMerge {
  const [ours, theirs] = withLaterRoutineStep(base, mine, other);
  const id = ownValue(base, "id") ?? undefined;
  if (id !== undefined && !(jsonEqual(ownValue(ours, "id"), id) && jsonEqual(ownValue(theirs, "id"), id))) {
    return conflict("note identity changed");
  }
  const merged: [string, FrontmatterValue][] = [];
  const clashes: string[] = [];
  for (const name of [...new Set([base, ours, theirs].flatMap(Object.keys))].sort(compareText)) {
    const versions = [ownValue(base, name), ownValue(ours, name), ownValue(theirs, name)] as const;
    const member = mergeJsonValues(...versions);
    let value = member.kind === "clean" ? member.value : settle(name, versions, isAccepted);
    if (member.kind === "conflict" && value === undefined) {
      if (name === "id") return conflict(`${name}: ${member.reason}`);
      const [, mine, other] = versions;
      // Whoever changes a property still wants it.
      value = other ?? mine;
      if (mine != null && other != null) clashes.push(name);
    }
    if (value !== undefined) merged.push([name, value as FrontmatterValue]);
  }
  return { kind: "clean", frontmatter: recordFrom(merged), clashes };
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
    case "generatedAt":
      return pickTime(ours, theirs, 1);
    // A recipe has neither of them once its only meal was taken back.
    case "lastCooked": {
      const [left = "", right = ""] = [ours, theirs];
      return typeof left === "string" && typeof right === "string" ? [left, right].sort(compareText)[1] : undefined;
    }
    case "timesCooked": {
      const [left = 0, right = 0] = [ours, theirs];
      if (typeof left !== "number" || typeof right !== "number") return undefined;
      return typeof base === "number" ? Math.max(0, left + right - base) : Math.max(left, right);
    }
    case "shoppingRecipes": {
      // Each adds what they want to cook. The same recipe may be there twice.
      const [before, left, right] = [base ?? [], ours, theirs].map(asTexts);
      if (!before || !left || !right) return undefined;
      return mergeLists(left, before, right).flatMap(
        ({ ok, conflict }) => ok ?? inOneOrder(conflict.a, conflict.b).flat(),
      );
    }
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
    case "private":
      // What somebody keeps to themselves stays so.
      return [ours, theirs].includes(true) ? true : undefined;
    default:
      return mergePlainLists(base, ours, theirs) ?? undefined;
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
  const { own, content } = readProperties(text);
  return { header: text.slice(0, text.length - content.length), frontmatter: own, body: content };
}

/**
 * A note of merged parts. Of the header's lines those stay that either side wrote, with their comments, order and
 * quotes; only properties that neither side has like this are written anew.
 */
export function joinNote(headers: Headers, frontmatter: NoteFrontmatter, body: string): string {
  const [, ours, theirs] = headers;
  const text = body.replace(/^(?:\r?\n)+/, "");
  // Lines of one side may not fit those of the other: then one side's header is the ground.
  for (const header of [mergeHeaderLines(headers), ...[ours, theirs].sort(compareText).reverse()]) {
    // Where one side had left nothing but the header, its last line may have no end.
    const lineEnd = body === "" || /\n$|^$/.test(header) ? "" : usualLineEnd(header);
    const note = patchNoteFile(header + lineEnd + body, frontmatter, body);
    const read = readProperties(note);
    if (read.content === text && jsonEqual(withoutEmpty(read.own), withoutEmpty(frontmatter))) return note;
  }
  return patchNoteFile(body, frontmatter, body);
}

type Headers = readonly [base: string, ours: string, theirs: string];

/**
 * Each property comes from the side that changed it, with what is nested below it: lines of two properties next to each
 * other, or with the same names inside, have nothing to do with each other.
 */
function mergeHeaderLines(headers: Headers): string {
  const [base, ours, theirs] = headers.map(linesByProperty) as [Parts, Parts, Parts];
  const isChanged = (side: Parts, name: string) =>
    side.has(name) && side.get(name)!.join("") !== base.get(name)!.join("");
  // What one side removed and the other changed counts as new there, so that it stays.
  const known = [...base.keys()].filter(
    (name) => (ours.has(name) || !isChanged(theirs, name)) && (theirs.has(name) || !isChanged(ours, name)),
  );
  const order = mergeLists([...ours.keys()], known, [...theirs.keys()]).flatMap(
    ({ ok, conflict }) => ok ?? inOneOrder(conflict.a, conflict.b).flat(),
  );
  const merged = [...new Set(order)].flatMap((name) => {
    const [before, left, right] = [base, ours, theirs].map((parts) => parts.get(name) ?? []);
    return mergeLists(left!, before!, right!).flatMap(({ ok, conflict }) => {
      if (ok) return ok;
      const [other, taken] = inOneOrder(conflict.a, conflict.b);
      // The values are put right afterwards, but a remark stands nowhere else.
      return [...other.filter((line) => /^\s*#/.test(line) && ![...taken, ...conflict.o].includes(line)), ...taken];
    });
  });
  return merged.join("");
}

/** The same on every device, whichever side is its own. */
function inOneOrder(...sides: [string[], string[]]): [string[], string[]] {
  return sides.sort((a, b) => compareText(a.join(""), b.join("")));
}

type Parts = ReadonlyMap<string, readonly string[]>;

/** A rule, or the key of a property that isn't nested in another one. */
const OUTER_LINE = /^(?:---|\.\.\.|[^\s#=-][^=]*?:)(?=\s|$)/;

/** The lines of each property, with the remarks above it. */
function linesByProperty(header: string): Parts {
  let part: string[] = [];
  let remarks: string[] = [];
  const parts = new Map([["", part]]);
  for (const line of header.split(/(?<=\n)/)) {
    if (/^\s*(?:#|$)/.test(line)) {
      remarks.push(line);
      continue;
    }
    let name = OUTER_LINE.exec(line)?.[0];
    if (name !== undefined) {
      while (parts.has(name)) name += ":";
      part = [];
      parts.set(name, part);
    }
    part.push(...remarks, line);
    remarks = [];
  }
  return parts.set("#", remarks);
}

function withoutEmpty(frontmatter: NoteFrontmatter): unknown {
  return Object.fromEntries(Object.entries(frontmatter).filter(([, value]) => value !== null && value !== undefined));
}
