// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { keepFocusInPlace, rememberButton, rememberFocus } from "./focus-place";

// The fake clocks are set inside single tests, so the real one comes back here even when an
// expectation has thrown.
afterEach(() => vi.useRealTimers());

// A Delete on the button and an Enter in the field both leave the watcher's typing flag false, so
// the neighbour gets the focus. The single character "x" sets it, and the last attempt then gives
// up, leaving the focus on the body.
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
  // Has to come while the row is still in the page: the listener on the document reads parent and
  // index now, and a removed row would have neither.
  row.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  row.remove();
  // Runs through the waits of 0, 30, 60 and 120 ms. The attempts before the last look only for the
  // same control; the fifth takes a neighbour.
  vi.runAllTimers();
  expect(document.activeElement === document.body ? "" : document.activeElement?.textContent).toBe(expected);
  // The listeners hang on the document that all cases share, and would act in the next one.
  stop();
});

// Without a label both buttons read "Remove", and the count falling from 2 to 1 tells that the
// remaining one is another. With "Remove B" the identities differ anyway. Either way the word at
// the start rules the button out, which leaves "B".
it.each(["", 'aria-label="Remove B"'])("goes on at what doesn't remove the next one, too: %s", (label) => {
  vi.useFakeTimers();
  const row = (name: string, attribute = "") => `<p><button>${name}</button><button ${attribute}>Remove</button></p>`;
  document.body.innerHTML = `<main>${row("A")}${row("B", label)}</main>`;
  const stop = keepFocusInPlace(() => {});
  const remove = document.querySelector<HTMLElement>("p :last-child")!;
  remove.focus();
  remove.blur();
  remove.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  remove.parentElement!.remove();
  vi.runAllTimers();
  expect(document.activeElement?.textContent).toBe("B");
  stop();
});

it("comes back to a button that is disabled until what its dialog has begun is done", async () => {
  document.body.innerHTML = "<main><button>Edit</button></main><input>";
  const [edit, field] = [document.querySelector("button")!, document.querySelector("input")!];
  edit.focus();
  const restoreFocus = rememberFocus();
  // Disabled before the focus is given back, so nothing in main can take it and an observer waits
  // for the attribute to change.
  edit.disabled = true;
  field.focus();
  field.remove();
  restoreFocus();
  edit.disabled = false;
  // Mutation observers report after the running code, so the focus can't be there yet on the line
  // before.
  await vi.waitFor(() => expect(document.activeElement).toBe(edit));
});

it.each([
  ["stays where it went to when the second press of two finds its button disabled", "button", "Next"],
  ["goes when somebody presses beside everything", "p", ""],
])("%s", (_, pressed, expected) => {
  vi.useFakeTimers();
  document.body.innerHTML = "<main><p></p><button disabled>Done</button><button>Next</button></main>";
  const stop = keepFocusInPlace(() => {});
  const next = document.querySelector<HTMLElement>("main :last-child")!;
  next.focus();
  // On the paragraph this marks a press, and the focusout after it is ignored. A disabled target
  // doesn't count as one, so "Next" gets its focus back.
  document.querySelector(pressed)!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  next.blur();
  next.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  vi.runAllTimers();
  expect(document.activeElement === document.body ? "" : document.activeElement?.textContent).toBe(expected);
  stop();
});

it("is on a button that was drawn anew before the next key comes", async () => {
  document.body.innerHTML = `<main><button class="row">First</button><button class="row">Second</button></main>`;
  const stop = keepFocusInPlace(() => {});
  const page = document.querySelector("main")!;
  const second = page.querySelector<HTMLElement>(":last-child")!;
  second.focus();
  second.blur();
  second.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  // "Second" moves from index 1 to 2, where "First" now has its old index: it must be found by
  // what it says.
  page.innerHTML = `<button class="row">New</button>${page.innerHTML}`;
  // One microtask is enough for a button; no timer has run yet.
  await Promise.resolve();
  expect(document.activeElement?.textContent).toBe("Second");
  stop();
});

// The first is told from its twin by its label. The second changes its label from "Turn on" to
// "Turn off" and is known by its id.
it.each(['[aria-label="New in B"]', "#switch"])(
  "is on the same control as soon as that was drawn anew: %s",
  (control) => {
    document.body.innerHTML = "<main></main>";
    const page = document.querySelector("main")!;
    const draw = (state: string) => {
      page.innerHTML = `<button aria-label="New in A"></button><button aria-label="New in B"></button>
      <input type="checkbox" id="switch" aria-label="Turn ${state}">`;
      return page.querySelector<HTMLElement>(control)!;
    };
    draw("on").focus();
    const returnToButton = rememberButton();
    const again = draw("off");
    returnToButton();
    expect(document.activeElement).toBe(again);
  },
);

it("leaves the same field of something else alone, which would take what is typed", () => {
  vi.useFakeTimers();
  const draw = (subject: string) => {
    document.body.innerHTML = `<main><div data-subject="${subject}"><textarea aria-label="Title"></textarea></div></main>`;
    return document.querySelector("textarea")!;
  };
  const stop = keepFocusInPlace(() => {});
  for (const [next, expected] of [
    ["a", true],
    ["b", false],
  ] as const) {
    const title = draw("a");
    title.focus();
    const main = title.closest("main")!;
    title.blur();
    title.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
    // Even with "a" again this makes new elements, so both rounds lose the old field and differ
    // only in the subject.
    main.innerHTML = main.innerHTML.replace('"a"', `"${next}"`);
    vi.runAllTimers();
    expect(document.activeElement === main.querySelector("textarea")).toBe(expected);
  }
  stop();
});
