import type { PlainObject } from "../../../../shared/json/values";

/**
 * A PDF as its annotations know it. They belong to its content, so they are found wherever another program has moved
 * it; where the content has changed, they are found by its place.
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
  /** In the order in which they were made. */
  readPdfAnnotations(pdf: PdfIdentity): Promise<readonly unknown[]>;
  /** Makes one change in what is stored by then, and gives all that is stored after it. */
  changePdfAnnotations(pdf: PdfIdentity, change: PdfAnnotationChange): Promise<readonly unknown[]>;
  /** Hears every change, whoever made it. */
  onPdfAnnotationsChange(pdf: PdfIdentity, listener: () => void): () => void;
}
