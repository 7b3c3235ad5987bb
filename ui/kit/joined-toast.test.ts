// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { JoinedToast } from "./joined-toast";

beforeEach(() => {
  // Microtasks stay real, as the toast is drawn in one; only what waits for setTimeout is run by
  // hand.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
});
afterEach(() => {
  // Has to come before the real timers return, or what is still pending would never run.
  vi.runAllTimers();
  vi.useRealTimers();
  document.body.replaceChildren();
});

async function messages(): Promise<(string | null)[]> {
  // The drawing was queued before this await, so it is done by the time the next line runs.
  await Promise.resolve();
  vi.runAllTimers();
  return [...document.querySelectorAll(".quimbel-toast-message")].map(({ textContent }) => textContent);
}

it("says in one message what is of a kind, as long as there is any", async () => {
  const toast = new JoinedToast<string>((names) => ({ message: names.join(", ") }));
  const takePlan = toast.add("plan", "Plan");
  toast.add("trip", "Trip");
  expect(await messages()).toEqual(["Plan, Trip"]);
  // Takes the place of the earlier "trip". With the removal of "plan" in the same turn it makes
  // one drawing.
  const takeTrip = toast.add("trip", "Trip again");
  takePlan();
  expect(await messages()).toEqual(["Trip again"]);
  takeTrip();
  expect(await messages()).toEqual([]);
});

it("doesn't repeat what somebody has answered, and lets an answer end what it is about", async () => {
  const ends: (() => void)[] = [];
  const retryAll = () => {
    // The list is emptied as it is read, so that no item is ended twice.
    for (const end of ends.splice(0)) end();
  };
  const toast = new JoinedToast<string>((names) => ({
    message: names.join(", "),
    action: { label: "Try again", onClick: retryAll },
  }));
  const answer = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
  ends.push(toast.add("plan", "Plan"), toast.add("trip", "Trip"));
  await messages();
  answer(".quimbel-toast-action");
  expect(await messages()).toEqual([]);
  toast.add("list", "List");
  expect(await messages()).toEqual(["List"]);
  // Nobody ends "List" itself; closing the message clears it, and "Book" then stands alone.
  answer(".quimbel-toast-close");
  toast.add("book", "Book");
  expect(await messages()).toEqual(["Book"]);
});
