// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createJoinedNotice } from "./joined-notice";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("names all that happened in one notice, and begins anew once somebody has closed it", () => {
  const tell = createJoinedNotice((names: readonly string[]) => ({ message: names.join(", ") }));
  const messages = () => {
    vi.runAllTimers();
    return [...document.querySelectorAll(".quimbel-toast-message")].map(({ textContent }) => textContent);
  };
  tell("one");
  // Replacing the first toast dismisses it as "programmatic", which keeps "one" in the list.
  tell("two", "three");
  expect(messages()).toEqual(["one, two, three"]);
  // A dismissal by hand has another reason and empties the list; otherwise the last notice would
  // read "one, two, three, four".
  document.querySelector<HTMLElement>("[aria-label='Dismiss']")!.click();
  tell("four");
  expect(messages()).toEqual(["four"]);
});
