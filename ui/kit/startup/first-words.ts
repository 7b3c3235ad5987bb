/** The beginning of a note as it looked in the window: plain text, colours and places, and nothing that loads or runs. */
export interface FirstWords {
  /** The vault that the window must be about to open. */
  readonly vault: string;
  /** The window's stored theme. */
  readonly theme: string | null;
  /** The window's width and height. */
  readonly room: readonly [number, number];
  /** Where the page lies in the window. */
  readonly page: Place;
  /** Its colour. */
  readonly paper: string;
  /** Declarations that the parts share. */
  readonly styles: readonly string[];
  readonly parts: readonly FirstWordsPart[];
}

/** Left, top, width and height in pixels. */
export type Place = readonly [number, number, number, number];

/** The number of its style, its place in the page, and its text. A box has none. */
export type FirstWordsPart = readonly [number, Place, string];

/** Something that can be used has taken their place, or the person has to see what lies behind them. */
export function removeFirstWords(): void {
  document.getElementById("first-words")?.remove();
}
