import {
  GlobalWorkerOptions,
  getDocument,
  type PageViewport,
  type PDFDocumentProxy,
  type PDFPageProxy,
  PDFWorker,
  type RenderTask,
  TextLayer,
} from "pdfjs-dist";
import workerAddress from "pdfjs-dist/build/pdf.worker.min.mjs?url";

export type { PageViewport, PDFDocumentProxy, PDFPageProxy, RenderTask };

GlobalWorkerOptions.workerSrc = workerAddress;

/** What the reader needs while it draws lies in the application: no request leaves the machine. */
const RESOURCES = {
  cMapUrl: "/pdfjs/cmaps/",
  standardFontDataUrl: "/pdfjs/standard_fonts/",
  wasmUrl: "/pdfjs/wasm/",
  iccUrl: "/pdfjs/iccs/",
} as const;

export interface OpenedPdf {
  readonly document: PDFDocumentProxy;
  /** Lets go of the document and everything that was worked out of it. */
  destroy(): Promise<void>;
}

export type PdfWorker = PDFWorker;

/** Starts to load while the file is still being read. Each PDF has one of its own, so that none can hold up another. */
export function startPdfWorker(): PdfWorker {
  const worker = new PDFWorker();
  // One that isn't needed after all is ended before it has started, which is no failure of anybody's.
  worker.promise.catch(() => {});
  return worker;
}

/** Opens a PDF from bytes, which the reader takes over: they are no longer the caller's. Nothing in a PDF runs. */
export async function openPdf(
  worker: PdfWorker,
  bytes: Uint8Array,
  { password, signal }: { readonly password: string; readonly signal: AbortSignal },
): Promise<OpenedPdf> {
  const task = getDocument({
    ...RESOURCES,
    data: bytes,
    ...(password !== "" && { password }),
    worker,
    cMapPacked: true,
    isEvalSupported: false,
    enableXfa: false,
    // Those of the system have other widths than the text was set in.
    useSystemFonts: false,
    verbosity: 0,
  });
  const destroy = async () => {
    await task.destroy();
    worker.destroy();
  };
  const stop = () => void destroy();
  signal.addEventListener("abort", stop);
  try {
    const document = await task.promise;
    return { document, destroy };
  } catch (error) {
    await destroy().catch(() => {});
    throw explainPdfError(error);
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

/** A PDF that opens with a password alone. */
export class PdfPasswordError extends Error {
  override readonly name = "PdfPasswordError";
}

function explainPdfError(error: unknown): unknown {
  const name = error instanceof Error ? error.name : "";
  if (name === "PasswordException") return new PdfPasswordError("It is protected with a password.", { cause: error });
  if (name === "InvalidPDFException") return new Error("It is damaged, or no PDF at all.", { cause: error });
  return error;
}

export function wasRenderingCancelled(error: unknown): boolean {
  return error instanceof Error && error.name === "RenderingCancelledException";
}

/** Lays selectable text over a drawn page. */
export async function createTextLayer(page: PDFPageProxy, viewport: PageViewport): Promise<HTMLElement> {
  const container = document.createElement("div");
  container.className = "textLayer pdf-text-layer";
  await new TextLayer({
    textContentSource: page.streamTextContent({ includeMarkedContent: true }),
    container,
    viewport,
  }).render();
  return container;
}
