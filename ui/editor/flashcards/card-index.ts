import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { isTemplate } from "../../vault/index/templates";
import { isWithheld } from "../../vault/index/withheld";
import { buildFlashcardMatcher, type FlashcardMatcher, type MatchCard, toMatchCard } from "./matcher";

/** The vault's cards, and what finds their fronts in a text. */
export interface FlashcardIndex {
  readonly cards: readonly MatchCard[];
  /** Null when there is nothing to find. */
  readonly matcher: FlashcardMatcher | null;
}

const NO_CARDS: FlashcardIndex = Object.freeze({ cards: [], matcher: null });

type CardVault = Pick<VaultDataLayer, "subscribeWithHints" | "getFile">;

/** One for all editors of a vault, which is there only while somebody listens. */
const indexes = new WeakMap<CardVault, CardIndex>();

/** Told now and whenever a card's words change. */
export function subscribeFlashcardIndex(
  vault: CardVault | null,
  listener: (index: FlashcardIndex) => void,
): () => void {
  if (!vault) {
    listener(NO_CARDS);
    return () => {};
  }
  const index = indexes.get(vault) ?? new CardIndex(vault);
  indexes.set(vault, index);
  return index.subscribe(listener);
}

class CardIndex {
  private index = NO_CARDS;
  private stopFollowing = () => {};
  private readonly listeners = new Set<(index: FlashcardIndex) => void>();

  constructor(private readonly vault: CardVault) {}

  subscribe(listener: (index: FlashcardIndex) => void): () => void {
    const entry = (next: FlashcardIndex) => listener(next);
    this.listeners.add(entry);
    if (this.listeners.size === 1) this.follow();
    else entry(this.index);
    return () => {
      if (!this.listeners.delete(entry) || this.listeners.size > 0) return;
      this.stopFollowing();
      this.index = NO_CARDS;
    };
  }

  private follow(): void {
    const { vault } = this;
    this.stopFollowing = vault.subscribeWithHints({ types: ["flashcard"] }, (notes) => {
      const cards = notes.flatMap((note) => {
        if (isTemplate(note)) return [];
        const meta = vault.getFile(note.id);
        return toMatchCard(note, meta !== null && isWithheld(meta)) ?? [];
      });
      this.take(cards.sort((a, b) => (a.id < b.id ? -1 : 1)));
    });
  }

  /** A card that was only reviewed has the same words as before. */
  private take(cards: readonly MatchCard[]): void {
    const known = this.index.cards;
    const isSame = cards.length === known.length && cards.every((card, at) => isSameCard(card, known[at]!));
    if (!isSame) this.index = Object.freeze({ cards, matcher: buildFlashcardMatcher(cards) });
    else if (cards.length > 0) return;
    for (const listener of [...this.listeners]) listener(this.index);
  }
}

function isSameCard(a: MatchCard, b: MatchCard): boolean {
  return (Object.keys(a) as (keyof MatchCard)[]).every((key) => a[key] === b[key]);
}
