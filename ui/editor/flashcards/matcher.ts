import type { NoteListRow } from "../../vault/index/listings";
import { textOf } from "./meanings";
import { isWordLetter, normalizeText } from "./normalized-text";

const LONGEST_FRONT = 200;

/** A card as notes know it. */
export interface MatchCard {
  readonly id: string;
  readonly front: string;
  readonly back: string;
  readonly language: string;
  readonly subdir: string;
  /** A private card is shown, but nobody outside is asked about it. */
  readonly isPrivate: boolean;
}

export interface FlashcardMatch {
  readonly from: number;
  readonly to: number;
  /** All with this front. */
  readonly cards: readonly MatchCard[];
}

export interface FlashcardMatcher {
  /** Of the longest front, as it is written. */
  readonly maxPatternSourceLength: number;
  readonly patternCount: number;
  /** The fronts in a text, none inside another. `offset` is added to their places. */
  findMatches(text: string, offset?: number): readonly FlashcardMatch[];
}

/** Null for a card without a front. */
export function toMatchCard(
  note: Pick<NoteListRow, "id" | "title" | "subdir" | "custom">,
  isPrivate = false,
): MatchCard | null {
  const { id, title, subdir, custom } = note;
  const front = textOf(custom["front"]) || textOf(title);
  if (front === "") return null;
  return Object.freeze({
    id,
    front,
    back: textOf(custom["back"]),
    language: textOf(custom["language"]),
    subdir,
    isPrivate,
  });
}

interface Pattern {
  readonly cards: MatchCard[];
  /** Whether the text must not go on with a word behind it. */
  readonly endsWord: boolean;
}

/** Fronts that begin alike. */
interface Group {
  readonly patterns: Map<string, Pattern>;
  /** Longest first. */
  lengths: readonly number[];
}

/** Null when there is nothing to look for. */
export function buildFlashcardMatcher(cards: readonly MatchCard[]): FlashcardMatcher | null {
  const groups = new Map<string, Group>();
  let patternCount = 0;
  let maxPatternSourceLength = 0;
  for (const card of cards) {
    if (card.front.length > LONGEST_FRONT) continue;
    const front = normalizeText(card.front).text.replace(/ +/g, " ").trim();
    if (front === "") continue;
    const key = groupKey(front, 0);
    const group = groups.get(key) ?? { patterns: new Map<string, Pattern>(), lengths: [] };
    groups.set(key, group);
    const pattern = group.patterns.get(front);
    if (pattern) pattern.cards.push(card);
    else {
      group.patterns.set(front, { cards: [card], endsWord: isWordLetter(lastLetter(front, front.length)) });
      patternCount++;
    }
    maxPatternSourceLength = Math.max(maxPatternSourceLength, card.front.length);
  }
  if (patternCount === 0) return null;
  for (const group of groups.values()) {
    group.lengths = [...new Set([...group.patterns.keys()].map(({ length }) => length))].sort((a, b) => b - a);
  }

  return {
    maxPatternSourceLength,
    patternCount,
    findMatches(source, offset = 0) {
      const { text, sourceStart, sourceEnd } = normalizeText(source);
      const matches: FlashcardMatch[] = [];
      for (let at = 0; at < text.length; at++) {
        if (!groups.has(groupKey(text, at)) && !groups.has(text[at]!)) continue;
        if (isWordLetter(letterAt(text, at)) && isWordLetter(lastLetter(text, at))) continue;
        const found = longestAt(text, at, groups);
        if (!found) continue;
        const end = at + found.length;
        matches.push({ from: offset + sourceStart(at), to: offset + sourceEnd(end), cards: found.pattern.cards });
        at = end - 1;
      }
      return matches;
    },
  };
}

/** The first two signs tell most words apart. A front of a single sign has that alone. */
function groupKey(text: string, at: number): string {
  return text.slice(at, at + 2);
}

function longestAt(text: string, at: number, groups: ReadonlyMap<string, Group>) {
  for (const group of [groups.get(groupKey(text, at)), groups.get(text[at]!)]) {
    for (const length of group?.lengths ?? []) {
      const pattern = group?.patterns.get(text.slice(at, at + length));
      if (pattern && !(pattern.endsWord && isWordLetter(letterAt(text, at + length)))) return { pattern, length };
    }
  }
  return null;
}

function letterAt(text: string, at: number): string | undefined {
  const code = text.codePointAt(at);
  return code === undefined ? undefined : String.fromCodePoint(code);
}

/** The letter that ends at a place. */
function lastLetter(text: string, end: number): string | undefined {
  if (end === 0) return undefined;
  const isPair = end > 1 && /[\udc00-\udfff]/.test(text[end - 1]!);
  return text.slice(end - (isPair ? 2 : 1), end);
}
