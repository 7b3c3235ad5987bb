import { validateVaultRelativePath } from "../../../../shared/fs/paths";
import { isPlainObject, type PlainObject } from "../../../../shared/json/values";

/** A link into a PDF of the vault, to one of its annotations or to the whole. */
export interface PdfAnnotationLink {
  readonly pdfPath: string;
  readonly annotationId?: string;
}

export interface PdfAnnotation {
  readonly id: string;
  /** From 0. */
  readonly pageIndex: number;
  readonly text: string;
  /** As the viewer stores them. */
  readonly rects: readonly PlainObject[];
  readonly color: string;
  readonly createdAt: string;
  readonly updatedAt?: string;
}

/** Reads an address such as `quimbel-pdf://open?path=Book.pdf&annotation=a1`; null for any other. */
export function parsePdfAnnotationLink(address: string): PdfAnnotationLink | null {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (url?.protocol !== "quimbel-pdf:") return null;
  const pdfPath = validateVaultRelativePath(url.searchParams.get("path") ?? "");
  const annotationId = url.searchParams.get("annotation");
  return pdfPath ? { pdfPath, ...(annotationId && { annotationId }) } : null;
}

/** What a stored annotation means, or null when it has no place in its document. */
export function normalizePdfAnnotation(value: unknown): PdfAnnotation | null {
  if (!isPlainObject(value)) return null;
  const { id, pageIndex, text, rects, color, createdAt, updatedAt } = value;
  const rectangles = (Array.isArray(rects) ? rects : []).filter(isRectangle);
  if (typeof id !== "string" || id === "" || !Number.isFinite(pageIndex) || rectangles.length === 0) return null;
  return {
    id,
    pageIndex: Math.max(0, Math.floor(pageIndex as number)),
    text: typeof text === "string" ? text : "",
    rects: rectangles,
    color: typeof color === "string" && color ? color : "yellow",
    createdAt: typeof createdAt === "string" && createdAt ? createdAt : new Date().toISOString(),
    ...(typeof updatedAt === "string" && { updatedAt }),
  };
}

function isRectangle(value: unknown): value is PlainObject {
  return isPlainObject(value) && Object.values(value).filter((side) => Number.isFinite(side)).length >= 4;
}
