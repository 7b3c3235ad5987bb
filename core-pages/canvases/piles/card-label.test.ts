/*
 * Checks which source names a card when several are given.
 */
import { expect, it } from "vitest";
import { canvasCardLabel } from "./card-label";

// In the second row the note is unknown to the lookup, so the card's own title, trimmed, comes
// before its text.
it.each([
  ["its note", { title: "Own", target: { kind: "meta", id: "plan" } }, "Plan"],
  ["its own title", { title: " Own ", lastKnownText: "Text", target: { kind: "meta", id: "gone" } }, "Own"],
  ["its text", { lastKnownText: "\nFirst\nSecond", url: "https://example.com" }, "First"],
  ["its file", { target: { kind: "asset", path: "Letters/Hello.eml" } }, "Hello.eml"],
  ["nothing", {}, ""],
])("calls a card after %s", (_, props, label) => {
  expect(canvasCardLabel({ props }, (id) => (id === "plan" ? { title: "Plan" } : null))).toBe(label);
});
