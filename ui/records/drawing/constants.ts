import { COMPANION_ENDINGS } from "../files/companions";

/** The ending of a drawing's scene file. */
export const DRAWING_FILE_SUFFIX = COMPANION_ENDINGS.drawing;

/** What new scenes name as their origin. Nothing is ever fetched from it. */
export const DRAWING_SOURCE = "https://quimbel.invalid";

/** The limits of a scene file. Its embedded images make it large. */
export const DRAWING_FILE_BOUNDS = { maxBytes: 256 * 1024 * 1024, maxDepth: 64 } as const;

/** The element type that stands for an item card. */
export const DRAWING_CARD_TYPE = "embeddable";
/** Where an element keeps the record of its card. */
export const DRAWING_CARD_KEY = "quimbelItemCard";
/** Begins the link by which a card names itself. Files hold it: it never changes. */
export const DRAWING_CARD_LINK_PREFIX = "quimbel://drawing-card/";
export const MAX_DRAWING_ELEMENT_ID_LENGTH = 256;

/** The size of a new card, in scene units. */
export const DRAWING_CARD_SIZE = { width: 320, height: 220 } as const;
