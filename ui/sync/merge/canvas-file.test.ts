/*
 * Runs the canvas merge on canvases that hold a single annotation, encoded as JSON bytes. Two
 * edits of its text come out as one text, while two different font sizes end in a conflict.
 */
import { expect, it } from "vitest";
import { mergeCanvasFile } from "./canvas-file";

const bytes = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
const canvas = (text: string, more: object = {}) => {
  const size = { x: 0, y: 0, width: 200, height: 80 };
  const props = { text, fontFamily: "sans", fontSize: 16, ...more };
  return { version: 1, nodes: [{ id: "t", type: "annotation", ...size, props }], edges: [] };
};

it("joins the words that two devices have written into one text of a canvas", () => {
  const [base, ours, theirs] = ["Buy milk", "Buy milk and bread", "Please buy milk"].map((text) => bytes(canvas(text)));
  const merged = mergeCanvasFile({ base, ours, theirs } as unknown as Parameters<typeof mergeCanvasFile>[0]);
  expect(merged.kind).toBe("clean");
  const text = new TextDecoder().decode(merged.kind === "clean" ? merged.bytes : undefined);
  // Splitting gives two pieces when a word stands there exactly once, so a word that is lost or
  // doubled fails.
  for (const word of ["Please", "milk", "bread"]) expect(text.split(word)).toHaveLength(2);
});

it("asks where more than words is contested", () => {
  // Both sides leave 16 for different sizes.
  const [base, ours, theirs] = [16, 24, 32].map((fontSize) => bytes(canvas("Buy milk", { fontSize })));
  const merged = mergeCanvasFile({ base, ours, theirs } as unknown as Parameters<typeof mergeCanvasFile>[0]);
  expect(merged.kind).toBe("conflict");
});
