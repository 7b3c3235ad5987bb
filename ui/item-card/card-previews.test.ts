// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { clampPreviewParagraphs } from "../editor/kit/preview/clamp-blocks";
import { renderMarkdown } from "../editor/kit/preview/render-markdown";
import type { ItemTarget } from "../records/item-card/targets";
import type { NoteRecord } from "../vault/data-layer/operations/notes";
import type { NoteMeta } from "../vault/index/records";
import { loadItemCardData } from "./card-data";
import type { ItemCardDataApi } from "./contracts";
import { tagMarkdownSourceLines } from "./preview-blocks";

/**
 * The container is never attached to the document; the helpers under test get the element itself.
 */
function rendered(html: string): HTMLElement {
  const container = document.createElement("div");
  container.innerHTML = html;
  return container;
}

it("keeps the first blocks and the blank lines between them", () => {
  // With a limit of 2, the leading blank line goes because no kept block precedes it, the one
  // between 1 and 2 stays, and the third paragraph is dropped.
  const container = rendered('<i class="md-blank-line"></i><p>1</p><i class="md-blank-line"></i><p>2</p><p>3</p>');
  clampPreviewParagraphs(container, 2);
  expect(container.innerHTML).toBe('<p>1</p><i class="md-blank-line"></i><p>2</p>');
  // Works on what the first call left, and a limit of 0 empties it.
  clampPreviewParagraphs(container, 0);
  expect(container.innerHTML).toBe("");
});

it("marks what is shown with the lines of the text", () => {
  // The source has marks that the rendered text lacks: closing hashes, a checkbox, bold and a
  // block id. Lines count from 0 and blank ones are included, so "Call Ada" is on 2 and "first
  // line" on 5. The paragraph with a break yields two marked elements, one for each source line.
  const source = "## Plan ##\n\n- [x] **Call** Ada ^b12\n- later\n\nfirst line\nsecond line\n> said";
  const container = rendered(
    "<h2>Plan</h2><ul><li>Call Ada</li><li>later</li></ul><p>first line<br>second line</p><blockquote>said</blockquote>",
  );
  tagMarkdownSourceLines(container, source);
  const lines = [...container.querySelectorAll<HTMLElement>("[data-canvas-block-line]")];
  expect(lines.map((line) => [line.textContent, Number(line.dataset.canvasBlockLine)])).toEqual([
    ["Plan", 0],
    ["Call Ada", 2],
    ["later", 3],
    ["first line", 5],
    ["second line", 6],
    ["said", 7],
  ]);
});

it("knows the line of each item of a list, whatever is written in it", () => {
  const container = document.createElement("div");
  const source =
    "- [Site](https://example.org)\n- Site plan\n  - inner\n- [[Ada|her]] call\n- [ ] [[Ada]]\n\n1. $x$ a\n2. a";
  // The promise isn't awaited, so the list items have to be in the container by the time the call
  // returns.
  void renderMarkdown(container, source, { dataModule: { workspaceContext: { kind: "personal" } } });
  tagMarkdownSourceLines(container, source);
  const items = [...container.querySelectorAll<HTMLElement>(":scope > * > li")];
  expect(items.map(({ dataset }) => dataset.canvasBlockLine)).toEqual(["0", "1", "3", "4", "6", "7"]);
});

const NOTE: ItemTarget = { kind: "meta", id: "n" };
/**
 * The capital extension checks that file kinds are recognised whatever the case.
 */
const PDF: ItemTarget = { kind: "asset", path: "a/Plan.PDF" };

// After the name, a row gives the target, display mode, paragraph count, replaced operations,
// expected part of the result, and the default mocks that must have been called.
it.each<[string, ItemTarget | null, "card" | "preview", number, Partial<ItemCardDataApi>, object, string[]]>([
  ["a card without text reads no text", NOTE, "card", 0, {}, { missing: false }, []],
  ["a card with text", NOTE, "card", 1, {}, { note: { content: "text" } }, ["get"]],
  [
    "a locked note keeps its name",
    NOTE,
    "card",
    1,
    { get: vi.fn().mockRejectedValue(new Error("locked")) },
    { missing: true, meta: { title: "Plan" } },
    [],
  ],
  ["a file's card doesn't read it", PDF, "card", 3, {}, { missing: false, pdfUrl: null }, ["statFile"]],
  ["a file that is gone", PDF, "preview", 3, { statFile: async () => null }, { deletedTitle: "Plan.PDF" }, []],
  [
    "the pages of a PDF",
    PDF,
    "preview",
    3,
    {},
    { pdfUrl: expect.stringMatching(/^blob:/) },
    ["statFile", "readFileBytes"],
  ],
  ["an address of the web", { kind: "url", url: "https://a.example" }, "preview", 3, {}, { missing: true }, []],
])("loads %s", async (_, target, displayMode, previewParagraphs, replaced, expected, calls) => {
  const meta = { id: "n", type: "note", title: "Plan" } as NoteMeta;
  // A row's replacements are spread last and so win over the defaults.
  const api = {
    getMetaById: () => meta,
    get: vi.fn(async () => ({ content: "text" }) as NoteRecord),
    statFile: vi.fn(async () => ({})),
    readFileBytes: vi.fn(async () => new Uint8Array([1])),
    ...replaced,
  };
  const loading = { signal: new AbortController().signal, onObjectUrl: () => {} };
  const data = await loadItemCardData({ target, displayMode, previewParagraphs }, api, loading);
  // Compares just the listed fields. The locked note shows that a rejected read still resolves,
  // with `missing` set and the name kept.
  expect(data).toMatchObject({ loading: false, ...expected });
  // Replaced operations are skipped, since a row may supply a plain function that has no `mock` to
  // inspect. That is why the row of the file that is gone expects no calls, although `statFile`
  // runs.
  const used = (["get", "statFile", "readFileBytes"] as const).filter(
    (name) => !replaced[name] && vi.mocked(api[name]).mock.calls.length > 0,
  );
  expect(used).toEqual(calls);
});
