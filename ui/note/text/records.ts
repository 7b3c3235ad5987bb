/** A value under a frontmatter key. Maps stand only inside lists; anywhere else they are stored as JSON text. */
export type FrontmatterValue = null | boolean | number | string | FrontmatterValue[] | FrontmatterMap;

/** Keys come from people's files: `constructor` and `__proto__` are as good as any other. */
export interface FrontmatterMap {
  [key: string]: FrontmatterValue | undefined;
}

/**
 * The properties in a note's header, in the order in which the file holds them.
 * What `parseFrontmatter` gives has no prototype, so that reading a key never meets an inherited member.
 */
export type NoteFrontmatter = FrontmatterMap;

/** A note file taken apart. */
export interface ParsedNoteFile {
  /** Empty when the text has no header. */
  readonly data: NoteFrontmatter;
  /** The Markdown body, without the line breaks that stand between it and the header. */
  readonly content: string;
}
