import type { PlainObject } from "../../../../shared/json/values";

/**
 * A PDF as its annotations know it. They belong to its content, so they are found wherever another program has moved
 * it. Where the content has changed, `openPdfAnnotations` finds them by its place.
 */
export interface PdfIdentity {
  readonly path: string;
  /** SHA-256 in hexadecimal. */
  readonly contentHash: string;
}

export type PdfAnnotationChange =
  { readonly add: PlainObject & { readonly id: string } } | { readonly remove: { readonly id: string } };

/** What readers mark in PDFs. The PDFs themselves are never written. Records are given as they are stored. */
export interface PdfAnnotationOperations {
  /**
   * Those of a PDF that is being opened. Of one with new content they are those of the PDF that was there before, as far
   * as they `stillStand` in this one, whose own they are from then on.
   */
  openPdfAnnotations(pdf: PdfIdentity, stillStands: (record: unknown) => Promise<boolean>): Promise<readonly unknown[]>;
  /** In the order in which they were made. */
  readPdfAnnotations(pdf: PdfIdentity): Promise<readonly unknown[]>;
  /** Makes one change in what is stored by then, and gives all that is stored after it. */
  changePdfAnnotations(pdf: PdfIdentity, change: PdfAnnotationChange): Promise<readonly unknown[]>;
  /** Hears every change, whoever made it. */
  onPdfAnnotationsChange(pdf: PdfIdentity, listener: () => void): () => void;
}
