/** The files that belong to a note and stand beside it: Board.canvas.json is the canvas of Board.md. Fixed for ever. */
export const COMPANION_ENDINGS = {
  canvas: ".canvas.json",
  blocks: ".blocks.json",
  outline: ".outline.json",
  links: ".links.json",
  drawing: ".excalidraw",
  ink: ".ink.json",
} as const;

/** Notes of these types are more than their text. */
export const TYPES_WITH_OWN_FILES: ReadonlySet<string> = new Set(["canvas", "drawing", "ink"]);
