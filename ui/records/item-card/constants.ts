/** Version of the item card record inside a drawing. A record of another version is left alone. */
export const ITEM_CARD_VERSION = 1;

/** How many paragraphs of a note a new card previews. */
export const DEFAULT_CARD_PREVIEW_PARAGRAPHS = 3;

/** The most paragraphs a card previews; 0 shows none. */
export const MAX_CARD_PREVIEW_PARAGRAPHS = 20;

/** The most properties one card shows. */
export const MAX_CARD_PROPERTIES = 100;
