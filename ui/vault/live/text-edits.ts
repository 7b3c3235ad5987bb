/** One edit of a text. `position` counts 16-bit units of the text before all edits. */
export interface TextEdit {
  readonly position: number;
  readonly removed: string;
  readonly inserted: string;
}
