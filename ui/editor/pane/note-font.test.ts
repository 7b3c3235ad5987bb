/*
 * Checks that each handwriting file listed for notes exists at its path in the installed
 * Excalidraw package.
 */
import { existsSync } from "node:fs";
import { expect, it } from "vitest";
import { HANDWRITING_FILES, handwritingPath } from "./note-font";

it.each(HANDWRITING_FILES)("finds the file of its handwriting among the fonts of drawings: %s", (file) => {
  expect(existsSync(`node_modules/@excalidraw/excalidraw/dist/prod${handwritingPath(file)}`)).toBe(true);
});
