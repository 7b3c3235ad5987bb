// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { PlaceFollower, returnToPlace } from "./page-place";

/**
 * All rows share one tag and class, so only their words tell them apart. Without names just the
 * input is left.
 */
const page = (names: string) =>
  `<input>${names.replace(/\w+/g, (name) => `<article><button class="row">${name}</button></article>`)}`;

it.each([
  ["the control one was at, once the page has drawn it again", "", false, "Second"],
  ["nowhere when one has gone on meanwhile", "x", false, ""],
  ["nowhere else when a screen reader has gone on from there", "", true, "New"],
])("leads back to %s", async (_, key, goesOn, expected) => {
  const container = document.createElement("main");
  document.body.replaceChildren(container);
  const follower = new PlaceFollower(container);
  container.innerHTML = page("First Second");
  container.querySelectorAll("button")[1]!.focus();
  const place = follower.take();

  vi.useFakeTimers();
  container.innerHTML = page("");
  container.querySelector("input")!.focus();
  returnToPlace(container, place, true);
  // Lets the listeners be set and the first attempts fail; a key pressed earlier would go
  // unnoticed.
  vi.advanceTimersByTime(60);
  if (key) document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  container.insertAdjacentHTML("beforeend", page("New First Second"));
  if (goesOn) {
    // The clock doesn't move, so it is the observer, not a later attempt, that focuses "Second"
    // here. The attempts still to come must then leave "New" alone.
    await vi.advanceTimersByTimeAsync(0);
    container.querySelector("button")!.focus();
  }
  vi.runAllTimers();
  vi.useRealTimers();
  expect(document.activeElement?.textContent).toBe(expected);
});
