import { commonPrefix, commonSuffix } from "../../../shared/common-parts";
import { compareText } from "../../../shared/json/values";
import { diffTextToEdits } from "./diff-text";

/** How to join what two sides wrote into a text. */
export interface TypedTogether {
  /** "Ours" are being typed right now. */
  readonly isTyping?: boolean;
  /** "Theirs" stood there first. Whoever wrote them goes on behind them, so that "ours" come in front. */
  readonly areOursLater?: boolean;
  /** Both added lines in the same place. */
  joinLines(ours: string, theirs: string): string;
}

/**
 * A text with all that two sides wrote into it, where neither took anything away, as people do who type at the same time: what
 * each of them writes stays in one piece, and takes nothing from the other. Null if it isn't so, or if one thing got two values.
 */
export function joinTyped(merge: TypedTogether, base: string, ours: string, theirs: string): string | null {
  const [mine, other] = [additionsTo(base, ours), additionsTo(base, theirs)];
  if (!mine || !other) return null;
  if (mine.some((one) => other.some((next) => one.at === next.at && isReadEarlier(one.text, next.text)))) return null;
  let [joined, at] = ["", 0];
  let last: Place | null = null;
  for (const place of placesOf(merge, base, mine, other)) {
    if (last && areInOneThing(base, last, place)) return null;
    const text = place.ours && place.theirs ? joinAtPlace(merge, base, place) : place.ours + place.theirs;
    if (text === null) return null;
    joined += base.slice(at, place.at) + text;
    at = place.at;
    last = place;
  }
  return joined + base.slice(at);
}

/** Something that one side wrote into a text. */
interface Written {
  readonly at: number;
  readonly text: string;
}

/**
 * The same, with all places at which it may have been. "at" behind "that" could as well have come before its last two letters:
 * the text is the same then.
 */
interface Addition extends Written {
  readonly first: number;
  readonly last: number;
  /** Where it begins if it may be whole lines, otherwise null. */
  readonly lineStart: number | null;
}

/** A place of a text, and what each side wrote there. */
interface Place {
  readonly at: number;
  readonly ours: string;
  readonly theirs: string;
}

/** Null if anything has gone. */
function additionsTo(base: string, text: string): readonly Addition[] | null {
  const written = writtenInto(base, text) ?? writtenAmongWords(base, text);
  if (!written) return null;
  return written.map((one, index) => {
    const { at, text: added } = one;
    const [from, to] = [written[index - 1]?.at ?? 0, written[index + 1]?.at ?? base.length];
    let [first, last] = [at, at];
    while (first > from && base[first - 1] === added.at(-1 - ((at - first) % added.length))) first -= 1;
    while (last < to && base[last] === added[(last - at) % added.length]) last += 1;
    if (isInCharacter(base, first)) first += 1;
    if (isInCharacter(base, last)) last -= 1;
    return { ...one, first, last, lineStart: lineStartIn(base, first, last) };
  });
}

/** What was written at one place or two, such as the end of a line and another one above it. Null if it was more than that. */
function writtenInto(base: string, text: string): readonly Written[] | null {
  const start = commonPrefix(base, text);
  const end = commonSuffix(base, text, start);
  const [between, changed] = [base, text].map((one) => one.slice(start, one.length - end)) as [string, string];
  const at = changed.indexOf(between);
  if (at < 0) return null;
  const written = [
    { at: start, text: changed.slice(0, at) },
    { at: start + between.length, text: changed.slice(at + between.length) },
  ];
  return written.filter((one) => one.text !== "");
}

/** Comparing more words takes too long. */
const MAX_PAIRS = 250_000;

/** The same at more places, found by comparing words. */
function writtenAmongWords(base: string, text: string): readonly Written[] | null {
  const written: Written[] = [];
  for (const { position, removed, inserted } of diffTextToEdits(base, text, MAX_PAIRS)) {
    const parts = writtenInto(removed, inserted);
    if (!parts) return null;
    written.push(...parts.map((part) => ({ ...part, at: position + part.at })));
  }
  return written;
}

/** All places at which anybody wrote, in their order. */
function* placesOf(
  merge: TypedTogether,
  base: string,
  ours: readonly Addition[],
  theirs: readonly Addition[],
): Generator<Place> {
  let [mine, other, last] = [0, 0, 0];
  while (mine < ours.length || other < theirs.length) {
    const [one, next] = [ours[mine], theirs[other]];
    const places = one && next ? placesOfBoth(merge, base, one, next) : [placeOf(one), placeOf(next)];
    const [left, right] = places.map((place) => Math.max(place, last)) as [number, number];
    const at = Math.min(left, right);
    yield { at, ours: left === at ? textAt(one!, at) : "", theirs: right === at ? textAt(next!, at) : "" };
    if (left === at) mine += 1;
    if (right === at) other += 1;
    last = at;
  }
}

const placeOf = (one: Addition | undefined) => one?.lineStart ?? one?.at ?? Number.POSITIVE_INFINITY;

/** Where each side wrote. Of the places at which it may have been, those count at which nobody's words are torn. */
function placesOfBoth(
  { isTyping }: TypedTogether,
  base: string,
  ours: Addition,
  theirs: Addition,
): readonly [ours: number, theirs: number] {
  const [first, last] = [Math.max(ours.first, theirs.first), Math.min(ours.last, theirs.last)];
  if (first > last) return [placeOf(ours), placeOf(theirs)];
  const areLines = ours.lineStart !== null || theirs.lineStart !== null;
  const start = lineStartIn(base, first, last) ?? (areLines ? null : wordsStartIn(base, first, last));
  if (start !== null) return [start, start];
  if (areLines) return [ours.lineStart ?? first, theirs.lineStart ?? first];
  if (ours.first === theirs.first && ours.last === theirs.last) return [last, last];
  // Whoever types has their own words before them, unless the others have just written in front of these.
  if (isTyping) return [last, wordsStartIn(base, theirs.first, theirs.first) ?? last];
  const at = spotsOf(base, ours).at(-1)!;
  return [at, spotsOf(base, theirs).find((spot) => spot !== at) ?? at];
}

/** Both ends of where it may have been, without one within a word if the other isn't. */
function spotsOf(base: string, { first, last }: Addition): readonly number[] {
  const spots = [first, last];
  const between = spots.filter((at) => !isInWord(base, at));
  return between.length > 0 ? between : spots;
}

const lineStartAt = (base: string, at: number) => (at === 0 ? 0 : base.lastIndexOf("\n", at - 1) + 1);

function lineEndAt(base: string, at: number): number {
  const end = base.indexOf("\n", at);
  return end < 0 ? base.length : end;
}

function lineStartIn(base: string, first: number, last: number): number | null {
  const start = lineStartAt(base, last);
  return start >= first ? start : null;
}

/** Signs with which a line begins before its first word. */
const LINE_SIGNS = /^(?:[\s>*+-]|\d+[.)]|#+|\[.\])*/;

/** The place of a line's first word. */
function wordsStartIn(base: string, first: number, last: number): number | null {
  const lineStart = lineStartAt(base, last);
  const start = lineStart + LINE_SIGNS.exec(base.slice(lineStart, last))![0].length;
  return start >= first ? start : null;
}

/** What was written, if it was at this one of its places. */
function textAt({ at, text }: Addition, place: number): string {
  const by = (((place - at) % text.length) + text.length) % text.length;
  return text.slice(by) + text.slice(0, by);
}

/** What stands there once both wrote at one place. Null if they can't have meant both. */
function joinAtPlace(merge: TypedTogether, base: string, { at, ours, theirs }: Place): string | null {
  if (ours === theirs) return ours;
  const begun = base.slice(lineStartAt(base, at), at);
  const [areLines, areOthers] = [ours, theirs].map((text) => begun === "" && text.endsWith("\n"));
  if (areLines && areOthers) return merge.joinLines(ours, theirs);
  if (areLines !== areOthers) return areLines ? ours + theirs : theirs + ours;
  const rest = base.slice(at, lineEndAt(base, at));
  if (rest.trim() === "" && LINE_SIGNS.exec(begun)![0] === begun) {
    // Both have begun the same empty line, or item.
    const lines = merge.joinLines(`${begun}${ours}\n`, `${begun}${theirs}\n`);
    return lines.startsWith(begun) ? lines.slice(begun.length, -1) : null;
  }
  if (!merge.isTyping && areForOneThing(base, at, ours, theirs)) return null;
  const [first, next] = areOursFirst(merge, base, at, ours, theirs) ? [ours, theirs] : [theirs, ours];
  // Two who go on with a line behind the same blank need another one.
  const areGlued = rest === "" && !isLetter(base.charAt(at - 1)) && isLetter(first.at(-1)!) && isLetter(next.charAt(0));
  return first + (areGlued ? " " : "") + next;
}

/**
 * Whether both went on with one thing: two numbers for a price, letters within one word, or a link that leads to one note. Of
 * a word, nobody knows then which one was meant.
 */
function areForOneThing(base: string, at: number, ours: string, theirs: string): boolean {
  if (isInLink(base, at, at) || (isNumber(ours) && isNumber(theirs))) return true;
  // Where one side has put others in place of a word, letters that the other one wrote into it belong to none of these.
  const isOfWord = (text: string) => hasReplacedWord(base, { at, text }) || !/\s/.test(text);
  if (isOfWord(ours) && isOfWord(theirs) && /\s/.test(ours + theirs)) return true;
  // Behind one of the two numbers, more may have been written.
  if ([base.charAt(at - 1), ours, theirs].every((text) => /^\d/.test(text))) return true;
  return isInWord(base, at) && !/\s/.test(ours + theirs);
}

/** The same of two places that follow each other. Letters may be added to one word at two places. */
function areInOneThing(base: string, one: Place, next: Place): boolean {
  const isOneSide = one.ours === "" ? next.ours === "" : one.theirs === "" && next.theirs === "";
  const between = base.slice(one.at, next.at);
  if (isOneSide || between.includes("\n")) return false;
  if (isInLink(base, one.at, next.at)) return true;
  if (/\s/.test(between)) return false;
  const written = [one, next].map(({ at, ours, theirs }) => ({ at, text: ours + theirs }));
  return written.every(({ text }) => isNumber(text)) || written.some((each) => hasReplacedWord(base, each));
}

const isNumber = (text: string) => /\d/.test(text) && !/\p{L}/u.test(text);

/** Links, boxes of tasks and code, which only change as a whole. */
const LINKS = /\[\[[^\]\n]*\]\]|\[[^\]\n]\]|`[^`\n]*`/g;

/** Whether two places are in one of these. */
function isInLink(base: string, from: number, to: number): boolean {
  const lineStart = lineStartAt(base, from);
  const links = base.slice(lineStart, lineEndAt(base, to)).matchAll(LINKS);
  return [...links].some(({ index, 0: { length } }) => {
    const start = lineStart + index;
    return start < from && to < start + length;
  });
}

/** Of longer words, nobody's other words begin and end with all letters. */
const SHORT_WORD = 5;

/** Whether several words stand in place of one with which they only begin and end alike: "Bring me" in place of "Be". */
export function hasReplacedWord(base: string, { at, text }: Written): boolean {
  const [begun] = /[\p{L}\p{N}_]*$/u.exec(base.slice(Math.max(0, at - SHORT_WORD), at))!;
  const [ended] = /^[\p{L}\p{N}_]*/u.exec(base.slice(at, at + SHORT_WORD))!;
  // What was written in front of the word, or behind it, may begin and end like it as well.
  const isBeside = text.endsWith(begun) || text.startsWith(ended) || /^\s|\s$/.test(text);
  return !isBeside && /\s/.test(text) && begun.length + ended.length < SHORT_WORD;
}

/** Two people may begin with so many equal letters by chance. */
const CHANCE = 2;

/** Whether one text is what somebody had typed of the other by then. */
function isReadEarlier(one: string, next: string): boolean {
  const [shorter, longer] = one.length <= next.length ? [one, next] : [next, one];
  return shorter !== longer && shorter.trim().length > CHANCE && longer.startsWith(shorter);
}

/** What goes on with the word before it comes first, and new lines last. */
function areOursFirst(
  { isTyping = false, areOursLater = false }: TypedTogether,
  base: string,
  at: number,
  ours: string,
  theirs: string,
): boolean {
  if (isTyping) return true;
  const isBehindWord = isLetter(base.charAt(at - 1));
  const rank = (text: string) => (text.startsWith("\n") ? 2 : Number(!isBehindWord || !isLetter(text.charAt(0))));
  const wordEnd = (text: string) => text.search(/[^\p{L}\p{N}]|$/u);
  // Every device comes to the same text where nobody knows who was first.
  const byWords = () => wordEnd(ours) - wordEnd(theirs) || compareText(ours, theirs);
  return (rank(ours) - rank(theirs) || (areOursLater ? -1 : byWords())) <= 0;
}

const isLetter = (sign: string) => /[\p{L}\p{N}]/u.test(sign);
const isInWord = (base: string, at: number) => isLetter(base.charAt(at - 1)) && isLetter(base.charAt(at));
/** Whether the second half of an emoji comes next. */
const isInCharacter = (base: string, at: number) => /[\uDC00-\uDFFF]/.test(base.charAt(at));
