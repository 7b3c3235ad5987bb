// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { isTypingKept, keepTyping } from "./keep-typing";

afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

it("gives the keyboard back, and what was typed, where something never comes", () => {
  // Must come before the typing is kept, which starts its 30 second timeout at once.
  vi.useFakeTimers();
  const handOver = keepTyping();
  const press = () => {
    const event = new KeyboardEvent("keydown", { key: "a", cancelable: true });
    // Events made by a script are untrusted, and those are let through unheld.
    Object.defineProperty(event, "isTrusted", { value: true });
    window.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect(press()).toBe(true);
  vi.advanceTimersByTime(60_000);
  expect([isTypingKept(), press()]).toEqual([false, false]);
  // The timeout has already emptied the kept keys, so this late answer shows no second toast.
  handOver(false);
  expect(document.querySelectorAll(".quimbel-toast").length).toBe(1);
  expect(document.body.textContent).toContain("What you typed was not written: “a”");
});
