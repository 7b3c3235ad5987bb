/** Finds an element again in a page that was drawn anew. */
export interface ElementMark {
  readonly kind: string;
  /** What it says; null where its kind and place tell enough. */
  readonly words: string | null;
  /** Among those that are the same. */
  readonly index: number;
}

/** Where somebody was in a page: what had the focus, and how far its lists were scrolled. */
export interface PagePlace {
  readonly focus: ElementMark | null;
  readonly scrolls: readonly { readonly mark: ElementMark; readonly top: number; readonly left: number }[];
}
