import { compareText } from "../../../shared/json/values";
import { diffLists, mergeLists } from "./compare-lists";
import { diffTextToEdits } from "./diff-text";
import { hasReplacedWord, joinTyped, type TypedTogether } from "./typed-together";

/**
 * Lines on which both versions agree once merged, or those on which they can't. `both` gives all that either side wrote, for a
 * place where no clash can be marked.
 */
export type TextPart =
  | { readonly kind: "agreed"; readonly text: string }
  | { readonly kind: "clash"; readonly ours: string; readonly theirs: string; both(): string };

/**
 * Brings two versions of a text together, first by lines, then by the words of lines that both changed. Where both
 * changed the same words, both versions of the line come out. Without a base, whatever either version has stays.
 *
 * Exchanging the versions exchanges only the two sides of each clash, so that every device comes to the same text. Where
 * `areOursLater`, only one of them joins the two, and what both typed at one place stands in that order.
 */
export function reconcileText(
  base: string | null,
  ours: string,
  theirs: string,
  { areOursLater = false }: Pick<TypedTogether, "areOursLater"> = {},
): TextPart[] {
  if (ours === theirs || theirs === base) return [agreed(ours)];
  if (ours === base) return [agreed(theirs)];
  const merged = new PartsByLines(areOursLater);
  mergeTexts(merged, base, ours, theirs);
  const parts = merged.all();
  const last = parts.at(-1);
  if (last?.kind !== "agreed" || endsLine(base, ours, theirs, last.text)) return parts;
  return [...parts.slice(0, -1), agreed(withMarkerEnded(last.text.slice(0, -1)))];
}

/**
 * The text with a line break behind the marker that ends a clash, or columns, at its end. Else what somebody writes below
 * would be a part of the marker, or come above it.
 */
export function withMarkerEnded(text: string): string {
  const isMarker = text.endsWith("-->") && text.startsWith("<!-- quimbel:", text.lastIndexOf("\n") + 1);
  return isMarker ? `${text}\n` : text;
}

/** Takes in a merged text, piece by piece, and says what becomes of places that both have changed. */
export interface TextMerge extends TypedTogether {
  agree(text: string): void;
  /** Both changed the same words. `base` is what stood there, null where nobody knows. */
  clash(ours: string, theirs: string, base: string | null): void;
}

/** Merges two versions of a text. The last line gets a line break if it hasn't one: see `endsLine`. */
export function mergeTexts(merged: TextMerge, base: string | null, ours: string, theirs: string): void {
  // A line at the end is the same line once another follows it.
  const [left, right] = [linesOf(ours), linesOf(theirs)];
  const before = base === null ? null : withTakenIn(linesOf(base), left, right);
  const typed = before && joinTyped(merged, before.join(""), left.join(""), right.join(""));
  if (typed != null) {
    merged.agree(typed);
    return;
  }
  const regions = mergeLists(left, before ?? commonOf(left, right), right);
  for (const { ok, conflict } of regions) {
    if (ok) merged.agree(ok.join(""));
    else mergeLines(merged, before && conflict.o.join(""), conflict.a.join(""), conflict.b.join(""));
  }
}

/**
 * The base with the lines that both versions have added at one place, where one side has all that the other one wrote there: it
 * has taken that in before. Compared by words, a part of such a line could be taken for something else, and it would stand twice.
 */
function withTakenIn(base: readonly string[], ours: readonly string[], theirs: readonly string[]): readonly string[] {
  const [known, others] = [new Set(base), new Set(theirs)];
  if (!ours.some((line) => others.has(line) && !known.has(line))) return base;
  const changes = diffLists(base, theirs);
  const taken = diffLists(base, ours).flatMap(({ before: [from, removed], after: [start, added] }) =>
    changes.flatMap(({ before: [begin, gone], after: [first, count] }) => {
      const at = Math.max(from, begin);
      if (at > Math.min(from + removed, begin + gone)) return [];
      const [one, other] = [ours.slice(start, start + added), theirs.slice(first, first + count)];
      const [shorter, longer] = one.length <= other.length ? [one, other] : [other, one];
      return HAS_WORDS.test(shorter.join("")) && hasAllOf(longer, shorter) ? [{ at, lines: shorter }] : [];
    }),
  );
  let begun = 0;
  const parts = taken.flatMap(({ at, lines }) => {
    const from = begun;
    begun = at;
    return [...base.slice(from, at), ...lines];
  });
  return [...parts, ...base.slice(begun)];
}

/** Whether a merged text keeps the line break at its end. */
export function endsLine(base: string | null, ours: string, theirs: string, merged: string): boolean {
  const isEnded = (text: string) => text === "" || text.endsWith("\n");
  if (isEnded(ours) === isEnded(theirs) || base === null) return isEnded(ours) || isEnded(theirs);
  if (!isEnded(base)) return true;
  // Whoever writes a new last line took away no line break. Others may have come below it.
  const open = isEnded(ours) ? theirs : ours;
  const lastLine = `\n${open.slice(open.lastIndexOf("\n") + 1)}\n`;
  return !`\n${base}`.includes(lastLine) && !`\n${merged}`.endsWith(lastLine);
}

const agreed = (text: string): TextPart => ({ kind: "agreed", text });

function linesOf(text: string): string[] {
  const lines = text.match(/[^\n]*\n|[^\n]+/g) ?? [];
  if (lines.length > 0 && !text.endsWith("\n")) lines[lines.length - 1] += "\n";
  return lines;
}

/** What two versions have in common, in their order: all that can be said of a base that nobody has. */
function commonOf(ours: readonly string[], theirs: readonly string[]): string[] {
  const [one, other] = compareText(ours.join(""), theirs.join("")) <= 0 ? [ours, theirs] : [theirs, ours];
  let at = 0;
  const common = diffLists(one, other).flatMap(({ before: [from, count] }) => {
    const start = at;
    at = from + count;
    return one.slice(start, from);
  });
  return [...common, ...one.slice(at)];
}

/** Comparing the words of longer passages takes too long, and they have little in common. */
const MAX_COMPARED_LENGTH = 100_000;

function mergeLines(merged: TextMerge, base: string | null, ours: string, theirs: string): void {
  const joined = base === null ? null : (joinAround(merged, base, ours, theirs) ?? joinedBefore(base, ours, theirs));
  if (joined !== null) {
    merged.agree(joined);
    return;
  }
  if (base !== null && mergeIndented(merged, base, ours, theirs)) return;
  const hasLines = base !== null && base.indexOf("\n") < base.length - 1;
  const regions = hasLines ? lineRegions(base, ours, theirs) : [];
  if (regions.length > 1) {
    for (const { before, mine, other } of regions) {
      if (mine === null || other === null || mine === other) merged.agree(mine ?? other ?? before);
      else mergeLines(merged, before, mine, other);
    }
  } else if ((base?.length ?? 0) + ours.length + theirs.length <= MAX_COMPARED_LENGTH) {
    mergeWords(merged, base, ours, theirs);
  } else {
    const joined = base === null ? null : joinWritten(base, ours, theirs);
    if (joined === null) merged.clash(ours, theirs, base);
    else merged.agree(joined);
  }
}

/**
 * Lines that one side has indented, with others above or below them, such as tasks that came under a new one. Compared by
 * words, a task that was ticked on the other side could be the new one. False if that isn't what happened.
 */
function mergeIndented(merged: TextMerge, base: string, ours: string, theirs: string): boolean {
  const [mine, other] = [indentedIn(base, ours), indentedIn(base, theirs)];
  if (!mine && !other) return false;
  merged.agree(merged.joinLines(mine?.above ?? "", other?.above ?? ""));
  mergeLines(merged, base, mine?.lines ?? ours, other?.lines ?? theirs);
  merged.agree(merged.joinLines(mine?.below ?? "", other?.below ?? ""));
  return true;
}

/** To look for more lines takes long where many are the same. */
const MAX_INDENTED = 200;

function indentedIn(base: string, text: string): Record<"above" | "lines" | "below", string> | null {
  const [wanted, lines] = [linesOf(base), linesOf(text)];
  const isHere = (at: number) => wanted.every((line, index) => line.trimStart() === lines[at + index]?.trimStart());
  const mayBe = lines.length > wanted.length && wanted.length <= MAX_INDENTED;
  const at = mayBe ? lines.findIndex((_, index) => isHere(index)) : -1;
  if (at < 0) return null;
  const part = (from: number, to?: number) => lines.slice(from, to).join("");
  return { above: part(0, at), lines: part(at, at + wanted.length), below: part(at + wanted.length) };
}

/** Changes of neighbouring lines, each by one side, such as a task that was removed above one that was ticked. */
function lineRegions(base: string, ours: string, theirs: string): Region[] {
  const [before, left, right] = [linesOf(base), linesOf(ours), linesOf(theirs)];
  const changesIn = (lines: string[], side: Change["side"]) =>
    diffLists(before, lines).map(({ before: [from, removed], after: [start, added] }) => ({
      ...{ side, from, to: from + removed, start, end: start + added },
    }));
  const changes = [...changesIn(left, "ours"), ...changesIn(right, "theirs")];
  return [...regionsOf(before, left, right, changes, true)];
}

/**
 * Both versions of some lines, where at least one side only wrote above or below them. Compared by words, what it wrote
 * could end up in the middle of what the other side did, such as a block of code. Null if both changed the lines.
 */
function joinAround(merged: TextMerge, base: string, ours: string, theirs: string): string | null {
  const isWritten = (text: string) => ITEM.test(text) && HAS_WORDS.test(text);
  // Two things that were written into an empty item are two items.
  const areItems = EMPTY_ITEM.test(base) && isWritten(ours) && isWritten(theirs);
  if (base.trim() === "" || areItems) return merged.joinLines(ours, theirs);
  // Whoever removed the empty item, or ended the list there, did nothing to what was written into it.
  if (EMPTY_ITEM.test(base) && isWritten(theirs) && ENDS_LIST.test(ours)) return theirs + ours;
  if (EMPTY_ITEM.test(base) && isWritten(ours) && ENDS_LIST.test(theirs)) return ours + theirs;
  const [mine, other] = [linesAround(base, ours), linesAround(base, theirs)];
  if (mine && other)
    return merged.joinLines(mine.above, other.above) + base + merged.joinLines(mine.below, other.below);
  const added = mine ?? other;
  if (!added) return null;
  const changed = mine ? theirs : ours;
  const missing = (lines: string) => (hasLinesOf(changed, lines) ? "" : lines);
  return missing(added.above) + changed + missing(added.below);
}

/**
 * The version that has all that the other one wrote in place of some lines, besides words of its own: both were joined
 * there before. Compared by words, what both have could stand twice. Null if it isn't so.
 */
function joinedBefore(base: string, ours: string, theirs: string): string | null {
  const [shorter, longer] = bySize(ours, theirs);
  if (!HAS_WORDS.test(shorter) || !hasLinesOf(longer, shorter)) return null;
  const replaced = new Set(linesOf(base));
  return linesOf(longer).some((line) => HAS_WORDS.test(line) && replaced.has(line)) ? null : longer;
}

/** What a text has above and below the given lines. Null if it hasn't all of them. */
function linesAround(lines: string, text: string): { readonly above: string; readonly below: string } | null {
  const at = `\n${text}`.indexOf(`\n${lines}`);
  return at < 0 ? null : { above: text.slice(0, at), below: text.slice(at + lines.length) };
}

/** Both added lines in the same place: all of them stay. */
function joinAdditions(ours: string, theirs: string): string {
  const [one, other] = compareText(ours, theirs) <= 0 ? [ours, theirs] : [theirs, ours];
  return joinAdded(linesOf(one), linesOf(other)).join("");
}

function joinAdded(one: readonly string[], other: readonly string[]): readonly string[] {
  // One side may have taken in the other's before.
  if (hasAllOf(one, other)) return one;
  if (hasAllOf(other, one)) return other;
  const [first, begin] = [one, other].map((lines) => lines.findIndex((line) => line.trim() !== "")) as [number, number];
  const ends = one[first] === other[begin] && sectionEnds([one, first], [other, begin]);
  // Both began the same day, or the same list.
  if (ends) {
    const under = joinAdded(one.slice(first + 1, ends[0]), other.slice(begin + 1, ends[1]));
    return [...one.slice(0, first + 1), ...under, ...joinAdded(one.slice(ends[0]), other.slice(ends[1]))];
  }
  const common = commonOf(one, other);
  if (isOneText(common, one, other)) {
    return mergeLists(one, common, other).flatMap(({ ok, conflict }) => ok ?? [...conflict.a, ...conflict.b]);
  }
  // What one side wrote on above stays there, and doesn't come under the other side's new heading.
  const [top, start] = [headingIn(one), headingIn(other)];
  if (top + start > 0 && (top < one.length || start < other.length)) {
    const above = joinAdded(one.slice(0, top), other.slice(0, start));
    return [...above, ...joinAdded(one.slice(top), other.slice(start))];
  }
  // A blank line before both lists stands before the one that they become.
  const kinds = new Set([one[first], one.at(-1), other[begin]].map((line) => kindOf(line ?? "")));
  const isOneList = first === begin && kinds.size === 1 && ITEM.test(one[first] ?? "");
  return [...one, ...other.slice(isOneList ? begin : 0)];
}

const ITEM = /^[ \t]*(?:[-*+]|\d+[.)])[ \t]/;
const EMPTY_ITEM = /^[ \t]*(?:[-*+]|\d+[.)])[ \t]*(?:\[ \][ \t]*)?\n$/;
const ENDS_LIST = /^(?:[ \t]*\n|$)/;
const HAS_WORDS = /[\p{L}\p{N}]/u;

/** Whatever ends with a line of its own, and tables. */
const BEGINS_BLOCK = /^[\s>*+-]*(?:```|~~~|\$\$|<|\|)/;

/** Where each text ends what stands under one of its lines. Null if nothing does, or if it is hard to tell. */
function sectionEnds(
  ...places: readonly (readonly [lines: readonly string[], at: number])[]
): readonly [number, number] | null {
  const ends = places.map(([lines, at]) => {
    if (at < 0 || lines.some((line) => BEGINS_BLOCK.test(line))) return null;
    const [level, indent] = [levelOf(lines[at]!), indentOf(lines[at]!)];
    const isBeyond = (line: string) =>
      level > 0 ? levelOf(line) > 0 && levelOf(line) <= level : line.trim() !== "" && indentOf(line) <= indent;
    const next = lines.findIndex((line, index) => index > at && isBeyond(line));
    let end = next < 0 ? lines.length : next;
    while (end > at + 1 && lines[end - 1]!.trim() === "") end -= 1;
    return level > 0 || end > at + 1 ? end : null;
  });
  return ends.includes(null) ? null : (ends as [number, number]);
}

/** Where the first heading begins, with the blank lines above it. There may be others in what is a block of its own. */
function headingIn(lines: readonly string[]): number {
  let at = lines.findIndex((line) => levelOf(line) > 0 || BEGINS_BLOCK.test(line));
  if (at < 0 || levelOf(lines[at]!) === 0) return lines.length;
  while (at > 0 && lines[at - 1]!.trim() === "") at -= 1;
  return at;
}

/** Of a heading, otherwise 0. */
const levelOf = (line: string) => /^#{1,6}(?=[ \t]+\S)/.exec(line)?.[0].length ?? 0;
const indentOf = (line: string) => /^[ \t]*/.exec(line)![0].length;

/**
 * Whether two additions with common lines are one list or passage, in which each of these stands once. Of plain lines, the
 * first may say what the others are about: two days with the same tasks stay apart.
 */
function isOneText(common: readonly string[], one: readonly string[], other: readonly string[]): boolean {
  const kinds = new Set([...one, ...other].map((line) => (line.trim() === "" ? "blank" : kindOf(line))));
  const isList = ITEM.test(one[0] ?? "") || common[0] === one[0] || common[0] === other[0];
  return kinds.size === 1 && isList && common.some((line) => HAS_WORDS.test(line));
}

/** Its indentation and the marker with which it begins. */
const kindOf = (line: string) => /^[ \t]*(?:[-*+>|]|#+|\d+(?=[.)])|```|~~~|\$\$|<)?/.exec(line)![0].replace(/\d+/, "1");

/** Whether a text has all lines of another one, in their order. */
export function hasLinesOf(text: string, other: string): boolean {
  return hasAllOf(linesOf(text), linesOf(other));
}

function hasAllOf(lines: readonly string[], others: readonly string[]): boolean {
  let found = 0;
  for (const line of lines) if (line === others[found]) found += 1;
  return found === others.length;
}

/**
 * What only changes as a whole: links, boxes of tasks, code, and everything between two blanks, such as dates, numbers
 * and addresses. Half of one date and half of another make a third that nobody wrote.
 */
const WORDS = /\[\[[^\]\n]*\]\]|\[[^\]\n]\]|`[^`\n]*`|\n|[^\S\n]+|[^\s`[]+|./gu;
/** Some scripts have no blanks between words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u;
const CHARACTERS = new RegExp(`${UNSPACED.source}|(?:(?!${UNSPACED.source}).)+`, "gsu");

function wordsOf(text: string): string[] {
  const words = text.match(WORDS) ?? [];
  if (!UNSPACED.test(text)) return words;
  return words.flatMap((word) => (/^(?:\[\[|`)/.test(word) ? word : (word.match(CHARACTERS) ?? [])));
}

function mergeWords(merged: TextMerge, base: string | null, ours: string, theirs: string): void {
  const [left, right] = [wordsOf(ours), wordsOf(theirs)];
  const words = base === null ? commonOf(left, right) : wordsOf(base);
  const changes = [...changesOf(words, left, "ours"), ...changesOf(words, right, "theirs")];
  const regions = [...regionsOf(words, left, right, changes)];
  const results = regions.map((region) => joinRegion(merged, words, region, base !== null));
  // Where the same words come again and again, it's hard to tell which of them are new.
  const joined = base !== null && results.includes(null) ? joinWritten(base, ours, theirs) : null;
  if (joined !== null) {
    merged.agree(joined);
    return;
  }
  for (const [index, result] of results.entries()) {
    const { before, mine, other } = regions[index]!;
    if (result === null) merged.clash(mine!, other!, base === null ? null : before);
    else merged.agree(result);
  }
}

/** What becomes of words that one side or both have changed. Null where they clash. */
function joinRegion(
  merged: TextMerge,
  words: readonly string[],
  { from, to, before, mine, other }: Region,
  hasBase: boolean,
): string | null {
  if (mine === null || other === null || mine === other) return mine ?? other ?? before;
  // Where only the space between the words differs, none of them is at stake.
  if (mine.trim() === other.trim()) return compareText(mine, other) > 0 ? mine : other;
  if (from === to && hasBase && areWholeLines(words, to, mine, other)) return merged.joinLines(mine, other);
  const [shorter, longer] = bySize(mine, other);
  if (!hasBase) return isTypedOn(shorter, longer) ? longer : null;
  if (isReadEarlier(before, shorter, longer)) return longer;
  return joinWritten(before, mine, other) ?? joinLinks(before, mine, other);
}

const LINKS = /(\[\[[^\]\n]*\]\])/;

/**
 * Links of which one side changed the note, and the other its heading or what they show: both follow what was renamed. Null
 * if anything else has changed.
 */
function joinLinks(...versions: [before: string, ours: string, theirs: string]): string | null {
  const [before, ours, theirs] = versions.map((text) => text.split(LINKS).flatMap(linkParts)) as [
    string[],
    string[],
    string[],
  ];
  if (ours.length !== before.length || theirs.length !== before.length) return null;
  let joined = "";
  for (const [index, part] of before.entries()) {
    const [mine, other] = [ours[index]!, theirs[index]!];
    const isInLink = index % 4 !== 0;
    if (mine !== other && (!isInLink || (mine !== part && other !== part))) return null;
    joined += mine === part ? other : mine;
  }
  return joined;
}

/** The note, the heading and the alias of a link. Whatever stands between links is one part. */
function linkParts(text: string, index: number): string[] {
  if (index % 2 === 0) return [text];
  const [, note = "", heading = "", rest = ""] = /^([^#|]*)(#[^|]*)?(.*)$/s.exec(text.slice(0, -2))!;
  return [note, heading, `${rest}]]`];
}

/** A text with what either side wrote into it. Null if anything of it has gone, or if they were at work in the same words. */
function joinWritten(before: string, ours: string, theirs: string): string | null {
  const written = writtenByBoth(before, ours, theirs);
  return written && areApart(before, written) ? withWritten(before, written) : null;
}

/** Something that one side wrote into a text. */
interface Written {
  readonly side: "ours" | "theirs";
  readonly at: number;
  readonly text: string;
}

/**
 * What both sides wrote into some words, in its order. Whoever types in front of a word has no blank behind their own at times:
 * for a moment both look like one word, which seems changed once they have gone on. Null if anything has gone.
 */
function writtenByBoth(before: string, ours: string, theirs: string): readonly Written[] | null {
  const written: Written[] = [];
  for (const [side, text] of [
    ["ours", ours],
    ["theirs", theirs],
  ] as const) {
    for (const { position, removed, inserted } of diffTextToEdits(before, text)) {
      const one = removed === "" ? { to: 0, text: inserted } : insertionIn(removed, inserted);
      if (!one) return null;
      written.push({ side, at: position + one.to, text: one.text });
    }
  }
  // At the end of a word, letters belong to it; in front of another one without a blank, those who end theirs first have
  // begun it.
  const rank = ({ at, text }: Written) => {
    const isAtEnd = !areLetters(before.charAt(at)) && areLetters(before.charAt(at - 1));
    return isAtEnd ? Number(!areLetters(text.charAt(0))) : text.search(/[^\p{L}\p{N}]|$/u);
  };
  written.sort((a, b) => a.at - b.at || rank(a) - rank(b) || compareText(a.text, b.text));
  return written.some((one) => hasReplacedWord(before, one)) ? null : written;
}

const areLetters = (...signs: readonly string[]) => signs.every((sign) => /[\p{L}\p{N}]/u.test(sign));

/** The text with all that was written into it. */
function withWritten(before: string, written: readonly Written[]): string {
  let [joined, at] = ["", 0];
  for (const one of written) {
    joined += before.slice(at, one.at) + one.text;
    at = one.at;
  }
  return joined + before.slice(at);
}

/**
 * Whether the sides were at work in different words, or each wrote words of its own. In one word, half of one number and half
 * of another make a third; in one place, there may be two values for one thing.
 */
function areApart(before: string, written: readonly Written[]): boolean {
  return written.every((one, index) => {
    const next = written[index + 1];
    if (!next || next.side === one.side || hasBlank(before, one.at, next.at)) return true;
    if (/[[`]/.test(before)) return false;
    const isSame = one.at === next.at && (one.text.startsWith(next.text) || next.text.startsWith(one.text));
    if (isSame) return false;
    const areWords = [one, next].every(({ text }) => /\p{L}/u.test(text));
    const areSeveral = [one, next].some(({ text }) => /\s/.test(text));
    if (one.at < next.at) return areSeveral;
    // Only what is still being typed has no blank behind it.
    const isBegun = areSeveral && [one, next].some(({ text }) => areLetters(text.at(-1)!, before.charAt(one.at)));
    return areWords && (isBegun || !areLetters(one.text.at(-1)!, next.text.charAt(0)));
  });
}

/** Whether there is a blank between two places of a text: those in links and code are a part of these. */
function hasBlank(text: string, from: number, to: number): boolean {
  let at = 0;
  for (const word of from < to ? wordsOf(text) : []) {
    const end = at + word.length;
    if (from <= at && end <= to && word.trim() === "") return true;
    at = end;
  }
  return false;
}

/** What was written into a word, behind its first `to` letters. Null if any of these has gone. */
function insertionIn(before: string, text: string): { readonly to: number; readonly text: string } | null {
  const added = text.length - before.length;
  if (added <= 0) return null;
  let [to, end] = [0, 0];
  while (to < before.length && before[to] === text[to]) to += 1;
  while (end < before.length && before.at(-1 - end) === text.at(-1 - end)) end += 1;
  return before.length - end <= to ? { to, text: text.slice(to, to + added) } : null;
}

/** A part of the base, and what became of it on each side: null if nothing did. */
interface Region {
  readonly from: number;
  readonly to: number;
  readonly before: string;
  readonly mine: string | null;
  readonly other: string | null;
}

/**
 * The base in its order, cut where changes begin and end. Those that touch are one region. `isByItems` keeps them apart
 * where one begins at the end of another, unless something was only added there: that may belong to either.
 */
function* regionsOf(
  before: readonly string[],
  left: readonly string[],
  right: readonly string[],
  changes: Change[],
  isByItems = false,
): Generator<Region> {
  const unchanged = (from: number, to: number) => ({
    ...{ from, to, before: before.slice(from, to).join(""), mine: null, other: null },
  });
  changes.sort((a, b) => a.from - b.from);
  let at = 0;
  for (let index = 0; index < changes.length; ) {
    const first = changes[index]!;
    const touching = [first];
    let end = first.to;
    for (let next = changes[++index]; next && next.from <= end; next = changes[++index]) {
      const isAddition = [next, ...touching].some(({ from, to }) => from === end && to === end);
      if (isByItems && next.from === end && !isAddition) break;
      touching.push(next);
      end = Math.max(end, next.to);
    }
    const versionOf = (side: Change["side"], words: readonly string[]) => {
      const own = touching.filter((change) => change.side === side);
      const [start, stop] = [own[0], own.at(-1)];
      if (!start || !stop) return null;
      return words.slice(start.start - (start.from - first.from), stop.end + (end - stop.to)).join("");
    };
    if (at < first.from) yield unchanged(at, first.from);
    const text = before.slice(first.from, end).join("");
    yield { from: first.from, to: end, before: text, mine: versionOf("ours", left), other: versionOf("theirs", right) };
    at = end;
  }
  if (at < before.length) yield unchanged(at, before.length);
}

const bySize = (ours: string, theirs: string): [shorter: string, longer: string] =>
  ours.length <= theirs.length ? [ours, theirs] : [theirs, ours];

/** Somebody was in the middle of a word when one version was taken. A number with more digits is another number. */
function isTypedOn(shorter: string, longer: string): boolean {
  return longer.startsWith(shorter) && /\p{L}$/u.test(shorter) && /^\p{L}/u.test(longer.slice(shorter.length));
}

/** Whether one version is what somebody had typed of the other by then: nobody else begins with the same few words. */
function isReadEarlier(...versions: [before: string, shorter: string, longer: string]): boolean {
  return hasTypedOn(...versions) || hasTypedOn(...withoutCommonEnd(versions));
}

function hasTypedOn(before: string, shorter: string, longer: string): boolean {
  const goesOn = isTypedOn(shorter, longer) || (longer.startsWith(shorter) && /^\s/.test(longer.slice(shorter.length)));
  return goesOn && shorter.startsWith(before) && /\S\s+\S+\s+\S/.test(shorter.slice(before.length));
}

/** Somebody may be typing in front of a word, without a blank so far. */
function withoutCommonEnd([before, shorter, longer]: [string, string, string]): [string, string, string] {
  let length = 0;
  const isCommon = (at: number) => before.at(at) === shorter.at(at) && before.at(at) === longer.at(at);
  while (length < before.length && isCommon(-1 - length)) length += 1;
  const cut = (text: string) => text.slice(0, text.length - length);
  return [cut(before), cut(shorter), cut(longer)];
}

function areWholeLines(before: readonly string[], at: number, ours: string, theirs: string): boolean {
  return (at === 0 || before[at - 1] === "\n") && ours.endsWith("\n") && theirs.endsWith("\n");
}

/** The words from `from` to `to` of the base became those from `start` to `end` of a version. */
interface Change {
  readonly side: "ours" | "theirs";
  readonly from: number;
  readonly to: number;
  readonly start: number;
  readonly end: number;
}

/** Changed words with only blanks between them are one change: a sentence that was written anew stays in one piece. */
function changesOf(before: string[], after: string[], side: Change["side"]): Change[] {
  const changes: Change[] = [];
  for (const {
    before: [from, removed],
    after: [start, added],
  } of diffLists(before, after)) {
    const change = { side, from, to: from + removed, start, end: start + added };
    const last = changes.at(-1);
    const isSamePhrase = last && before.slice(last.to, change.from).every((word) => /^[^\S\n]+$/.test(word));
    if (isSamePhrase) changes[changes.length - 1] = { ...change, from: last.from, start: last.start };
    else changes.push(change);
  }
  return changes;
}

/** Puts the merged text together, with clashes widened to whole lines. */
class PartsByLines implements TextMerge {
  private readonly parts: TextPart[] = [];
  private text = "";
  private open: { ours: string; theirs: string; pieces: (string | Clash)[] } | null = null;

  constructor(readonly areOursLater: boolean) {}

  agree(text: string): void {
    if (!this.open) {
      this.text += text;
      return;
    }
    const isAtLineStart = [this.open.ours, this.open.theirs].every(
      (version) => version === "" || version.endsWith("\n"),
    );
    const lineEnd = isAtLineStart ? 0 : text.indexOf("\n") + 1 || text.length;
    this.open.ours += text.slice(0, lineEnd);
    this.open.theirs += text.slice(0, lineEnd);
    this.open.pieces.push(text.slice(0, lineEnd));
    if (!isAtLineStart && !text.slice(0, lineEnd).endsWith("\n")) return;
    this.close(this.open);
    this.open = null;
    this.text = text.slice(lineEnd);
  }

  joinLines(ours: string, theirs: string): string {
    return joinAdditions(ours, theirs);
  }

  clash(ours: string, theirs: string, base: string | null): void {
    if (!this.open) {
      const lineStart = this.text.lastIndexOf("\n") + 1;
      const begun = this.text.slice(lineStart);
      if (lineStart > 0) this.parts.push(agreed(this.text.slice(0, lineStart)));
      this.text = "";
      this.open = { ours: begun, theirs: begun, pieces: [begun] };
    }
    this.open.ours += ours;
    this.open.theirs += theirs;
    this.open.pieces.push({ ours, theirs, base });
  }

  all(): TextPart[] {
    if (this.open) this.close(this.open);
    else if (this.text !== "") this.parts.push(agreed(this.text));
    return this.parts;
  }

  private close({ ours, theirs, pieces }: NonNullable<PartsByLines["open"]>): void {
    this.parts.push({ kind: "clash", ours, theirs, both: () => joinPieces(pieces) ?? joinBelow(ours, theirs) });
  }
}

interface Clash {
  readonly ours: string;
  readonly theirs: string;
  readonly base: string | null;
}

/** Lines with what both sides wrote into them. Null if either did more than that. */
function joinPieces(pieces: readonly (string | Clash)[]): string | null {
  let joined = "";
  for (const piece of pieces) {
    if (typeof piece === "string") joined += piece;
    else {
      const written = piece.base === null ? null : writtenByBoth(piece.base, piece.ours, piece.theirs);
      if (!written) return null;
      joined += withWritten(piece.base!, written);
    }
  }
  return joined;
}

/** Both versions of some lines, below each other. */
function joinBelow(ours: string, theirs: string): string {
  const [one, other] = compareText(ours, theirs) <= 0 ? [ours, theirs] : [theirs, ours];
  return one + (one === "" || one.endsWith("\n") ? "" : "\n") + other;
}
