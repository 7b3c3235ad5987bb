import { COMPANION_ENDINGS } from "../files/companions";

// The limits of handwriting. A file within them can always be read: raising one is safe, lowering one is not.

const FILE_BYTES = 8 * 1024 * 1024;

export const INK_LIMITS = Object.freeze({
  /** The size of an ink file. */
  bytes: FILE_BYTES,
  jsonStringLength: 256 * 1024,
  depth: 16,
  // A value takes at least two bytes with its comma, so a file within its size never has too many of them.
  jsonNodes: FILE_BYTES / 2 + 1,
  jsonArrayLength: FILE_BYTES / 2,
  jsonObjectKeys: 100_000,

  paragraphs: 20_000,
  items: 50_000,
  figures: 20_000,
  strokes: 50_000,
  placements: 50_000,
  styles: 4_096,
  links: 10_000,
  bookmarks: 1_000,

  idLength: 128,
  orderKeyLength: 128,
  bookmarkNameLength: 200,
  urlLength: 2_048,
  colorLength: 64,

  samplesPerStroke: 65_536,
  /** Samples that decide where a piece of writing belongs. */
  samples: 262_144,
  /** In sheet units: the last row of the longest page at the greatest line height. */
  coordinate: 10_000_000,
  durationMs: 24 * 60 * 60 * 1000,
  rows: 10_000,
  blankRows: 1_000,
  minLineHeight: 10,
  maxLineHeight: 1_000,
});

/** Stored positions are whole numbers: so many to one sheet unit. */
export const INK_POINT_SCALE = 32;
export const INK_PRESSURE_SCALE = 1024;
export const INK_ALTITUDE_SCALE = 1024;
export const INK_AZIMUTH_SCALE = 4096;

/** In sheet units. */
export const DEFAULT_INK_PEN_WIDTH = 4;

/**
 * Names that no record and no identity has: any object would answer to them, so that a table could seem to hold
 * what it doesn't.
 */
export const RESERVED_INK_KEYS: ReadonlySet<string> = new Set([
  "__proto__",
  "constructor",
  "prototype",
  "hasOwnProperty",
  "isPrototypeOf",
  "propertyIsEnumerable",
  "toLocaleString",
  "toString",
  "valueOf",
  "__defineGetter__",
  "__defineSetter__",
  "__lookupGetter__",
  "__lookupSetter__",
]);

export const INK_SIDECAR_SUFFIX = COMPANION_ENDINGS.ink;
/** Further companions that an ink note may have beside its wrapper. */
export const INK_ATTACHMENT_SUFFIXES = [
  COMPANION_ENDINGS.blocks,
  COMPANION_ENDINGS.canvas,
  COMPANION_ENDINGS.links,
] as const;

/** Where a vault keeps, for each ink note, which operation moved its files last. */
export const INK_LIFECYCLE_FOLDER = ".quimbel/state/ink-lifecycle";
export const INK_LIFECYCLE_MAX_BYTES = 1024;

export const NOTE_TRASH_FOLDER = ".quimbel/trash";
/** Trashed ink notes, each with all its files in a folder named after the operation. */
export const INK_TRASH_FOLDER = `${NOTE_TRASH_FOLDER}/ink`;
export const INK_TRASH_OWNER_MAX_BYTES = 64 * 1024;
export const INK_TRASH_OWNER_MAX_TEXT = 4096;
