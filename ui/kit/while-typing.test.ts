// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { whileTyping } from "./while-typing";

afterEach(() => vi.useRealTimers());

it("hands over what somebody types without a pause, and nothing once it has ended", () => {
  vi.useFakeTimers();
  const field = document.createElement("input");
  const taken: string[] = [];
  const stop = whileTyping(field, () => taken.push(field.value));
  const type = (text: string) => {
    for (const letter of text) {
      field.value += letter;
      field.dispatchEvent(new Event("input"));
      vi.advanceTimersByTime(300);
    }
  };
  type("abcdefghi");
  expect(taken).toEqual(["abcd", "abcdefgh"]);
  vi.advanceTimersByTime(5000);
  expect(taken).toEqual(["abcd", "abcdefgh", "abcdefghi"]);
  type("j");
  stop();
  vi.advanceTimersByTime(5000);
  type("k");
  vi.advanceTimersByTime(5000);
  expect(taken.length).toBe(3);
});
