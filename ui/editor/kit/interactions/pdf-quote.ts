import { fileNameOf } from "../../../../shared/fs/paths";
import type { PdfAnnotation } from "./pdf-annotations";

export function newPdfAnnotationId(): string {
  return `pdf-${crypto.randomUUID()}`;
}

/** The address under which a note finds an annotation of a PDF. References let its path follow the file. */
export function pdfAnnotationAddress(pdfPath: string, annotationId: string): string {
  return `quimbel-pdf://open?${new URLSearchParams({ path: pdfPath, annotation: annotationId })}`;
}

/** What an annotation marks, as a quotation in Markdown that leads back to it. */
export function buildPdfAnnotationQuote(
  pdfPath: string,
  { id, text, pageIndex }: Pick<PdfAnnotation, "id" | "text" | "pageIndex">,
): string {
  const name = fileNameOf(pdfPath).replace(/[\\[\]|]/g, " ");
  const link = `[${name}, page ${pageIndex + 1}](${pdfAnnotationAddress(pdfPath, id)})`;
  return `> ${[escapeMarkup(text), link].filter(Boolean).join(" ")}`;
}

/** A quoted text says what it says in the PDF: nothing in it becomes emphasis, a link, a tag, a list or a heading. */
function escapeMarkup(text: string): string {
  return text
    .replace(/\s+/g, " ")
    .trim()
    .replace(/[\\`*_[\]<$~^]|==/g, (sign) => sign.replace(/./g, "\\$&"))
    .replace(/(^|\s)([#@])(?=\S)/g, "$1\\$2")
    .replace(/^(\d*)([#>]|[-+.)](?=\s))/, "$1\\$2");
}
