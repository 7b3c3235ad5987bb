import {
  getDocument,
  type PageViewport,
  type PDFDocumentProxy,
  type PDFPageProxy,
  PDFWorker,
  type RenderTask,
  TextLayer,
} from "pdfjs-dist";
import { MAX_POINTS } from "../../../shared/pictures/picture-points";
import { LimitedPdfWorker } from "./limited-worker";

export type { PageViewport, PDFDocumentProxy, PDFPageProxy, RenderTask };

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

/** Starts to load while the file is still being read. Each PDF has one of its own, so that none can hold up another. */
export class PdfWorker {
  private readonly port = new LimitedPdfWorker();
  /** The library's types know of no port, which its documentation describes. */
  readonly reader = new PDFWorker({ port: this.port as unknown as null });
  hasEnded = false;

  constructor() {
    // One that isn't needed after all is ended before it has started, which is no failure of anybody's.
    this.reader.promise.catch(() => {});
  }

  /** Hears of a page that nobody could draw, counted from zero. The worker has ended then, and the PDF with it. */
  onTooComplexPage(listener: (pageIndex: number) => void): void {
    this.port.onExcess = (pageIndex) => {
      this.hasEnded = true;
      listener(pageIndex);
    };
  }

  destroy(): void {
    this.hasEnded = true;
    this.reader.destroy();
    this.port.terminate();
  }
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
    worker: worker.reader,
    maxImageSize: MAX_POINTS,
    cMapPacked: true,
    isEvalSupported: false,
    enableXfa: false,
    // Those of the system have other widths than the text was set in.
    useSystemFonts: false,
    verbosity: 0,
  });
  const destroy = async () => {
    const ending = task.destroy();
    // One that has ended doesn't say so any more.
    if (!worker.hasEnded) await ending;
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

/** Each takes an element. A PDF can claim to have more than anybody could count, by naming one of them again and again. */
const MAX_PAGES = 10_000;

/** How many pages are shown. */
export function pageCountOf({ numPages }: PDFDocumentProxy): number {
  return Math.min(numPages, MAX_PAGES);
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
