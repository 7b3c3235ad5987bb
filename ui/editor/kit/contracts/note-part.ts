/** The note around an editor that shows a part of it, such as a column or an embedded section. */
export interface NotePart {
  /** The whole note's text as it is now. */
  text(): string;
  /** Where the part begins in it. */
  from(): number;
}
