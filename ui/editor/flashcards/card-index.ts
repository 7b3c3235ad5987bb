import { getWorkspaceScope, whenDataLayerInstalled } from "../../vault/data-layer/workspace-scope";
import { isWithheld } from "../../vault/index/withheld";
import { buildFlashcardMatcher, type FlashcardMatcher, type MatchCard, toMatchCard } from "./matcher";

/** The vault's cards, and what finds their fronts in a text. */
export interface FlashcardIndex {
  readonly cards: readonly MatchCard[];
  /** Null when there is nothing to find. */
  readonly matcher: FlashcardMatcher | null;
}

const NO_CARDS: FlashcardIndex = Object.freeze({ cards: [], matcher: null });

let index = NO_CARDS;
let stopFollowing = () => {};
const listeners = new Set<(index: FlashcardIndex) => void>();

/**
 * Told now and whenever a card's words change. All editors share one index, which is there only while somebody
 * listens.
 */
export function subscribeFlashcardIndex(listener: (index: FlashcardIndex) => void): () => void {
  const entry = (next: FlashcardIndex) => listener(next);
  listeners.add(entry);
  if (listeners.size === 1) follow();
  else entry(index);
  return () => {
    if (!listeners.delete(entry) || listeners.size > 0) return;
    stopFollowing();
    index = NO_CARDS;
  };
}

/** Follows the open vault, and the next one when another opens. */
function follow(): void {
  const data = getWorkspaceScope().dataLayer;
  const stopCards = data?.subscribeWithHints({ types: ["flashcard"] }, (notes) => {
    const cards = notes.flatMap((note) => {
      const meta = data.getFile(note.id);
      return toMatchCard(note, meta !== null && isWithheld(meta)) ?? [];
    });
    take(cards.sort((a, b) => (a.id < b.id ? -1 : 1)));
  });
  if (!data) take([]);
  const stopWaiting = whenDataLayerInstalled(() => {
    stopFollowing();
    follow();
  });
  stopFollowing = () => {
    stopCards?.();
    stopWaiting();
  };
}

/** A card that was only reviewed has the same words as before. */
function take(cards: readonly MatchCard[]): void {
  const isSame = cards.length === index.cards.length && cards.every((card, at) => isSameCard(card, index.cards[at]!));
  if (!isSame) index = Object.freeze({ cards, matcher: buildFlashcardMatcher(cards) });
  else if (cards.length > 0) return;
  for (const listener of [...listeners]) listener(index);
}

function isSameCard(a: MatchCard, b: MatchCard): boolean {
  return (Object.keys(a) as (keyof MatchCard)[]).every((key) => a[key] === b[key]);
}
