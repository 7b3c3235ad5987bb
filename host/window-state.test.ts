/*
 * Pins down which window bounds are accepted, when they count as visible on the given screens, and
 * how they are written to a file and read back.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { expect, it } from "vitest";
import { isBoundsVisible, loadWindowBounds, parseWindowBounds, saveWindowBounds } from "./window-state";

/**
 * Lies on a screen to the left of the main one, so a negative x has to be valid.
 */
const usual = { x: -1920, y: 30, width: 1280, height: 800 };

it.each([
  ["smallest", { ...usual, width: 720, height: 520 }, true],
  ["largest", { ...usual, width: 16_384, height: 16_384 }, true],
  ["too narrow", { ...usual, width: 719 }, false],
  ["too high", { ...usual, height: 16_385 }, false],
  ["a fraction", { ...usual, x: 0.5 }, false],
  ["a missing member", { x: 0, y: 0, width: 1280 }, false],
  ["a list", [usual], false],
  ["nothing", null, false],
])("judges saved bounds: %s", (_, value, valid) => {
  expect(parseWindowBounds(value)).toEqual(valid ? value : null);
});

it("takes a window for visible when a corner of 80 by 80 can be reached", () => {
  const left = { x: -1920, y: 0, width: 1920, height: 1080 };
  const main = { x: 0, y: 0, width: 1920, height: 1040 };
  expect(isBoundsVisible(usual, [main, left])).toBe(true);
  // 1840 + 80 = 1920 and 960 + 80 = 1040 just fit the main screen. One further to the right or
  // down leaves only 79.
  expect(isBoundsVisible({ ...usual, x: 1840, y: 960 }, [main])).toBe(true);
  expect(isBoundsVisible({ ...usual, x: 1841, y: 960 }, [main])).toBe(false);
  expect(isBoundsVisible({ ...usual, x: 1840, y: 961 }, [main])).toBe(false);
  expect(isBoundsVisible(usual, [])).toBe(false);
});

it("remembers valid bounds only, and reads back what it wrote", () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), "quimbel-window-"));
  const file = path.join(folder, "window-state.json");
  expect(loadWindowBounds(file)).toBeNull();
  saveWindowBounds(file, usual);
  // A width of 10 is refused, and the earlier file must stay as it was.
  saveWindowBounds(file, { ...usual, width: 10 });
  expect(readFileSync(file, "utf8")).toBe('{"x":-1920,"y":30,"width":1280,"height":800}\n');
  expect(loadWindowBounds(file)).toEqual(usual);
  // Saving may leave nothing else behind in the folder.
  expect(readdirSync(folder)).toEqual(["window-state.json"]);
  rmSync(folder, { recursive: true });
});
