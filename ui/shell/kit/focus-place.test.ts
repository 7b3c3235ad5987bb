// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { keepFocusInPlace } from "./focus-place";

afterEach(() => vi.useRealTimers());

it.each([
  ["goes on beside a row that was deleted", "button", "Delete", "Second"],
  ["hands the keys on from a field that is done", "input", "Enter", "Second"],
  ["presses nothing with the next blank of somebody whose field went away", "input", "x", ""],
])("%s", (_, name, key, expected) => {
  vi.useFakeTimers();
  document.body.innerHTML = `<main><${name} class="row"></${name}><button class="row">Second</button></main>`;
  const stop = keepFocusInPlace(() => {});
  const row = document.querySelector<HTMLElement>(name)!;
  row.focus();
  row.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  row.blur();
  row.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  row.remove();
  vi.runAllTimers();
  expect(document.activeElement === document.body ? "" : document.activeElement?.textContent).toBe(expected);
  stop();
});
