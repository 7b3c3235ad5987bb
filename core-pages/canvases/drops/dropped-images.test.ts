/*
 * These tests cover what becomes of dropped content: the name and type of a fetched picture, the
 * cards of saved files, and the shortened text of a block. Pictures come from a stubbed native
 * bridge, files go into a test vault.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import type { CanvasEditorInternals } from "../contracts/editor";
import { cleanMarkdownLine } from "./clean-markdown-line";
import { addFileCards } from "./dropped-cards";
import { fetchDroppedImage } from "./dropped-images";

afterEach(() => vi.unstubAllGlobals());

/**
 * The bridge returns one byte for whatever address, so only the address and the content type shape
 * the result.
 */
const answer = (contentType: string) =>
  vi.stubGlobal("quimbelNative", { fetchImage: async () => ({ bytes: new Uint8Array([1]), contentType }) });

// Escapes are decoded and the query is dropped. An address without a file name, or with a broken
// escape, falls back to "image" and an ending taken from the type.
it.each([
  ["https://example.org/pics/My%20Cat.webp?size=2", "image/webp; charset=x", "My Cat.webp"],
  ["https://example.org/", "image/svg+xml", "image.svg"],
  ["https://example.org/%E0%A4%A.png", "image/png", "image.png"],
])("names a picture of the web after its address: %s", async (url, type, name) => {
  answer(type);
  expect(await fetchDroppedImage(url)).toMatchObject({ name, type: type.split(";")[0] });
});

it("takes no page for a picture", async () => {
  answer("text/html");
  await expect(fetchDroppedImage("https://example.org/a.png")).rejects.toThrow("did not return an image");
});

it("gives the files that are dropped together with a folder their cards", async () => {
  const { data } = await openTestVault();
  const addNodes = vi.fn();
  const editor = { data, canvasId: "c", addNodes, flushSaves: async () => {} } as unknown as CanvasEditorInternals;
  // The unreadable entry stands between two good files, which shows that saving goes on after a
  // failure.
  const arrayBuffer = async () => Promise.reject(new Error("It can't be read."));
  const folder = Object.assign(new File([], "Holiday"), { arrayBuffer });
  const files = [new File(["x"], "a.pdf"), folder, new File(["x"], "b.pdf")];
  await expect(addFileCards(editor, files, { x: 0, y: 0 })).rejects.toThrow("“Holiday”: It can't be read.");
  const cards = addNodes.mock.calls[0]?.[0] as readonly CanvasNode[];
  expect(cards.map(({ props }) => props["target"])).toEqual([
    { kind: "asset", path: "assets/a.pdf" },
    { kind: "asset", path: "assets/b.pdf" },
  ]);
  await data.shutdown();
});

// In the last case 59 letters and an emoji make 61 code units. The cut at 60 splits the emoji, and
// its left half is removed, leaving 59.
it.each([
  ["Intro <!--mm:ab12 bg=#aabbcc--> text ^id-1 ", false, "Intro text"],
  ["# Head <!--^=abcdefgh12-->\r\n\r\nbody  here", true, "# Head \n\nbody here"],
  [`${"a".repeat(59)}😀`, false, "a".repeat(59)],
])("reads the words of a block: %s", (text, keepLineBreaks, expected) => {
  expect(cleanMarkdownLine(text, keepLineBreaks)).toBe(expected);
});
