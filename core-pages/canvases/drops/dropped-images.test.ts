import { afterEach, expect, it, vi } from "vitest";
import { cleanMarkdownLine } from "./clean-markdown-line";
import { fetchDroppedImage } from "./dropped-images";

afterEach(() => vi.unstubAllGlobals());

const answer = (contentType: string) =>
  vi.stubGlobal("quimbelNative", { fetchImage: async () => ({ bytes: new Uint8Array([1]), contentType }) });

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

it.each([
  ["Intro <!--mm:ab12 bg=#aabbcc--> text ^id-1 ", false, "Intro text"],
  ["# Head <!--^=abcdefgh12-->\r\n\r\nbody  here", true, "# Head \n\nbody here"],
  [`${"a".repeat(59)}😀`, false, "a".repeat(59)],
])("reads the words of a block: %s", (text, keepLineBreaks, expected) => {
  expect(cleanMarkdownLine(text, keepLineBreaks)).toBe(expected);
});
