/*
 * Checks that a PDF is destroyed exactly once when its signal is aborted while the first page is
 * being fetched.
 */
import { expect, it, vi } from "vitest";
import { mountPdfPages } from "./pdf-pages";

const pdf = vi.hoisted(() => ({ destroy: vi.fn(async () => {}), getPage: vi.fn() }));
vi.mock("./pdf-document", () => ({
  PdfWorker: class {
    onTooComplexPage() {}
  },
  openPdf: async () => ({ document: pdf, destroy: pdf.destroy }),
}));

it("lets go of a PDF whose card is gone before its first page was read", async () => {
  const life = new AbortController();
  pdf.getPage.mockImplementation(async () => {
    // The abort listener is already in place here, so this destroys the PDF before mounting goes
    // on.
    life.abort();
    return { getViewport: () => ({ width: 1, height: 1 }) };
  });
  await mountPdfPages({} as HTMLElement, new Uint8Array(), life.signal);
  expect(pdf.destroy).toHaveBeenCalledOnce();
});
