/*
 * Checks which texts cssColorOf lets into a style, and that withoutFalseColors applies the same
 * test throughout nested data.
 */
import { expect, it } from "vitest";
import { cssColorOf, withoutFalseColors } from "./color";

it.each(["#1e1e1e", "#10203040", "rebeccapurple", "rgb(0 0 0 / 50%)", "hsla(120, 100%, 50%, 0.3)"])(
  "lets a style have the colour %s",
  (color) => {
    expect(cssColorOf(` ${color} `)).toBe(color);
  },
);

it.each([
  "url(https://stranger.test/seen)",
  "url(//stranger.test/seen)",
  "var(--none, url(//stranger.test/seen))",
  "\\75rl(//stranger.test/seen)",
  "red; background: url(//stranger.test/seen)",
  "#12345",
  "",
  7,
])("keeps from styles what is no colour: %s", (value) => {
  expect(cssColorOf(value)).toBeNull();
});

it("leaves out false colours at any depth, and nothing else", () => {
  // The property itself is named "color", but its value is an object and stays. Only texts under
  // "color" or "bg" are tested, so "url(x)" survives under "value".
  const sound = { color: { type: "list", options: [{ value: "url(x)", color: "red" }] } };
  const options = [{ value: "url(x)", color: "red", bg: "url(x)" }];
  expect(withoutFalseColors({ color: { type: "list", options } })).toEqual(sound);
});
