// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { leaveKeysToInputMethods } from "./composed-keys";

afterEach(() => document.body.replaceChildren());

it.each([
  ["Enter", true, 0],
  ["Escape", true, 0],
  ["ArrowDown", true, 0],
  ["に", true, 3],
  ["Enter", false, 3],
])("lets the page hear %s, while a word is composed: %s, %i times", (key, isComposing, times) => {
  const stop = leaveKeysToInputMethods();
  const heard = vi.fn();
  const field = document.createElement("input");
  document.body.append(field);
  // One keydown from the field bubbles through all three, so a key that isn't held back counts 3
  // and one that is counts 0.
  for (const target of [field, document.body, document]) target.addEventListener("keydown", heard);
  field.dispatchEvent(new KeyboardEvent("keydown", { key, isComposing, bubbles: true }));
  stop();
  // The document and its body outlast the test, unlike the field, so their listeners must be taken
  // off by hand.
  document.removeEventListener("keydown", heard);
  document.body.removeEventListener("keydown", heard);
  expect(heard).toHaveBeenCalledTimes(times);
});
