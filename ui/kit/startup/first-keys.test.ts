// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { shellActions } from "../../records/workspace/shell-actions";
import { isTypingKept } from "../keep-typing";
import { keepFirstKeys, takeFirstKeys } from "./first-keys";

it("gives the first keys to what a start shows, unless somebody has begun something else", () => {
  keepFirstKeys();
  expect(isTypingKept()).toBe(true);
  // Only the body is active here, so the focus is free, and taking the keys ends the keeping.
  expect(takeFirstKeys(true)).toBe(true);
  expect(isTypingKept()).toBe(false);

  keepFirstKeys();
  const search = document.body.appendChild(document.createElement("input"));
  // The focusin listener ends the keeping by itself. The later take then finds the input active
  // and answers false.
  search.focus();
  expect(isTypingKept()).toBe(false);
  expect(takeFirstKeys(true)).toBe(false);
});

it("gives commands to the shell that came before it was loaded, also those that a browser would answer", async () => {
  keepFirstKeys();
  const early = new KeyboardEvent("keydown", {
    key: "t",
    code: "KeyT",
    ctrlKey: true,
    bubbles: true,
    cancelable: true,
  });
  document.body.dispatchEvent(early);
  // Marks the old event as dealt with. The handler is given a new one built from it, whose
  // defaultPrevented is false again.
  early.preventDefault();
  const heard = vi.fn();
  // Set only after the key press, because a command is not kept once the shell has a handler. The
  // replay looks the handler up anew.
  shellActions.handleGlobalKeydown = heard;
  takeFirstKeys(false);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledOnce());
  expect(heard.mock.lastCall?.[0]).toMatchObject({ code: "KeyT", ctrlKey: true, defaultPrevented: false });
});
