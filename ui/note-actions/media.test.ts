// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { classifyMediaUrl, isVaultImagePath } from "../note/links/media-url";
import { getReadingMode, onReadingModeChange, setReadingMode } from "./reading-mode";

// A time such as "1m30s" is counted in seconds, 60 + 30 = 90. The shorts link expects a start of 0
// in spite of its "t=5", and "12a" is no tweet, because its status isn't a plain number.
it.each([
  ["https://www.youtube.com/watch?v=abc_DEF-123&t=1m30s", { type: "youtube", id: "abc_DEF-123", start: 90 }],
  [" https://youtu.be/abc_DEF-123?start=12 ", { type: "youtube", id: "abc_DEF-123", start: 12 }],
  ["https://m.youtube.com/shorts/abc_DEF-123?t=5", { type: "youtube", start: 0 }],
  ["https://mobile.twitter.com/ann/status/123", { type: "tweet", id: "123" }],
  ["https://x.com/ann/status/12a", null],
  ["https://example.org/a/B.JPG?size=2", { type: "external-image" }],
  ["ftp://example.org/a.png", null],
  ["a.png", null],
])("knows what %s shows", (text, expected) => {
  const found = classifyMediaUrl(text);
  if (expected) expect(found).toMatchObject({ ...expected, url: text.trim() });
  else expect(found).toBeNull();
});

it("tells images of the vault from other files and from the web", () => {
  const paths = ["a/b.png#part", "https://example.org/a.png", "png", "b.md"];
  // A fragment after the extension doesn't matter, but "png" without a dot is no extension.
  expect(paths.map(isVaultImagePath)).toEqual([true, false, false, false]);
});

it("keeps the reading mode of each note, also where nothing can be stored", () => {
  const heard: boolean[] = [];
  const stop = onReadingModeChange((isReading) => heard.push(isReading), "a/b");
  setReadingMode(true, "a/b");
  setReadingMode(true, "other");
  // The listener belongs to "a/b", so the change of "other" adds nothing to `heard`.
  expect([getReadingMode("a/b"), getReadingMode("c"), heard]).toEqual([true, false, [true]]);
  expect(localStorage.getItem("quimbel-reading-mode:a%2Fb")).toBe("1");
  stop();
  vi.stubGlobal("localStorage", null);
  setReadingMode(false, "a/b");
  // Without storage, the modes are still remembered: "other" stays true though `localStorage` is
  // null. `heard` stays as it was because `stop` ran first.
  expect([getReadingMode("a/b"), getReadingMode("other"), heard]).toEqual([false, true, [true]]);
  vi.unstubAllGlobals();
});
