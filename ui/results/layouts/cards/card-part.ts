/*
 * Bundles the card helpers for the search view; the root is read at each call, so the button is
 * looked up in the current one.
 */
import type { CardPart } from "../../contract/parts";
import type { SearchView } from "../../contract/view";
import { resolveCardCover } from "./card-cover";
import { releaseCardsIn } from "./card-endings";
import { syncExpandAllToggle } from "./card-expansion";

export function createCardPart(view: SearchView): CardPart {
  return {
    resolveCardImage: resolveCardCover,
    syncExpandAllToggle: () => syncExpandAllToggle(view.root),
    releaseCards: releaseCardsIn,
  };
}
