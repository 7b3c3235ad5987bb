// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { keepFocusInPlace, rememberButton } from "./focus-place";

// Runs after a failed expectation too, so the fake clock of one case can't leak into the next
// test.
afterEach(() => vi.useRealTimers());

it.each([
  ["goes on beside a row that was deleted", "button", "Delete", "Second"],
  ["hands the keys on from a field that is done", "input", "Enter", "Second"],
  ["presses nothing with the next blank of somebody whose field went away", "input", "x", ""],
])("%s", (_, name, key, expected) => {
  vi.useFakeTimers();
  // With "button" both elements match the selector further down, and the row is found because it
  // stands first.
  document.body.innerHTML = `<main><${name} class="row"></${name}><button class="row">Second</button></main>`;
  const stop = keepFocusInPlace(() => {});
  const row = document.querySelector<HTMLElement>(name)!;
  row.focus();
  row.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  row.blur();
  row.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  row.remove();
  vi.runAllTimers();
  // With nothing focused the active element is the body, whose own text is "Second" too, so it has
  // to count as "".
  expect(document.activeElement === document.body ? "" : document.activeElement?.textContent).toBe(expected);
  stop();
});

it("is on the same button as soon as that was drawn anew", () => {
  document.body.innerHTML =
    '<main><button aria-label="New in A"></button><button aria-label="New in B"></button></main>';
  document.querySelectorAll("button")[1]?.focus();
  const returnToButton = rememberButton();
  const page = document.querySelector("main")!;
  // Clones carry the same labels but are other elements without the focus, so a kept reference to
  // the old button wouldn't do.
  page.replaceChildren(...[...page.children].map((button) => button.cloneNode(true)));
  returnToButton();
  expect(document.activeElement?.getAttribute("aria-label")).toBe("New in B");
});
