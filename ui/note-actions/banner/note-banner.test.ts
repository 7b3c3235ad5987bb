// @vitest-environment happy-dom
import { afterEach, expect, it } from "vitest";
import { vaultWith } from "../../editor/kit/test-editor";
import { createNoteBanner, type NoteBanner } from "./note-banner";
import { draggedPosition } from "./reposition";

// The default image of 400 × 400 fills a frame of 400 × 200 at scale 1, so 200 px are hidden.
// Dragging by 50 px takes 25 points off, from 50 to 25; 500 px would give -200 and stops at 0. The
// image of 400 × 50 is scaled by 4 to just 200 px, so nothing is hidden and the start is kept.
it.each([
  ["down shows more of the top", 50, 50, 25],
  ["never past the edge", 50, 500, 0],
  ["a lower image has nothing to show", 50, 50, 50, { width: 400, height: 50 }],
])("moves an image with the pointer: %s", (_, start, distance, expected, image = { width: 400, height: 400 }) => {
  expect(draggedPosition(start, distance, { width: 400, height: 200 }, image)).toBe(expected);
});

let banner: NoteBanner | undefined;
afterEach(() => banner?.destroy());

/**
 * The banner reads the very object passed in, so a test changes it and then calls change. Writes
 * land in written alone and never come back into values.
 */
function open(values: Record<string, unknown>) {
  let change = () => {};
  const written: Record<string, unknown> = {};
  const looks: Record<string, (url: string | null) => void> = {};
  banner = createNoteBanner({
    el: document.body,
    noteId: "n",
    vault: vaultWith({}),
    getFrontmatter: () => values,
    onFrontmatterChange(listener) {
      change = listener;
      return () => {};
    },
    isReadOnly: () => false,
    onReadOnlyChange: () => () => {},
    async write(key, value) {
      written[key] = value;
    },
    // Each look stays open until the test calls its resolver, which lets a test choose the order
    // of the answers.
    getAssetUrl: (reference) => new Promise((resolve) => (looks[reference] = resolve)),
  });
  return { change: () => change(), written, looks };
}
const button = (label: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label)!;
const press = (key: string, shiftKey = false) =>
  document.dispatchEvent(new KeyboardEvent("keydown", { key, shiftKey, bubbles: true }));

it("shows the image that the note names now, whichever is found first", async () => {
  const values = { banner: "old.png" };
  const { change, looks } = open(values);
  values.banner = "[[new.png|The coast]]";
  change();
  // The newer look is answered first. The older answer then carries an outdated number and must
  // not replace the image.
  looks["new.png"]?.("blob:new");
  looks["old.png"]?.("blob:old");
  await null;
  await null;
  await expect.poll(() => document.querySelector("img")?.getAttribute("src")).toBe("blob:new");
});

it("writes a new height once it is kept, and nothing that stayed as it was", async () => {
  const { written } = open({ banner: "a.png", bannerHeight: 790 });
  button("Reposition").click();
  press("Enter");
  expect(written).toEqual({});
  button("Reposition").click();
  press("ArrowUp");
  press("Escape");
  expect(written).toEqual({});
  button("Reposition").click();
  // With Shift a step is 20, so 790 would become 810; clampedHeight stops it at 800.
  press("ArrowDown", true);
  press("Enter");
  await expect.poll(() => written).toEqual({ bannerHeight: 800 });
});

it("takes no blank from whoever writes in the text before the banner has its place", () => {
  const { written } = open({ banner: "a.png" });
  const text = document.body.appendChild(document.createElement("textarea"));
  button("Reposition").click();
  const isTyped = [" ", "Home", "Enter"].map((key) =>
    text.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true })),
  );
  text.remove();
  // dispatchEvent gives false once a handler prevents the default, so true means that the key was
  // left to the textarea.
  expect(isTyped).toEqual([true, true, true]);
  expect(written).toEqual({});
});
