// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createStartupTracker } from "../../kit/startup/startup-tracker";
import { newNoteAheadIsWritten, showNewNoteAhead, type TypedNote } from "./new-note-ahead";

/**
 * Opens the window while the tracker is still loading. The module holds on to an open window
 * between tests, so each test has to end with it closed; otherwise the next one would get the old
 * window with the old ports.
 */
function askDuringStart() {
  document.body.replaceChildren();
  const startup = createStartupTracker();
  const write = vi.fn(async (_note: TypedNote) => {});
  const keep = vi.fn();
  const forget = vi.fn(async () => {});
  const ask = () => showNewNoteAhead({ startup, write, keep, forget });
  expect(ask()).toBe(true);
  const [title, text] = document.querySelectorAll<HTMLTextAreaElement>(".new-note-ahead textarea");
  // Types into whatever has the focus, so a test also fails when the focus is in the wrong field.
  // Setting a value fires no event by itself, hence the input event, which bubbles to the window's
  // root.
  const type = (words: string) => {
    const field = document.activeElement as HTMLTextAreaElement;
    field.value += words;
    field.dispatchEvent(new Event("input", { bubbles: true }));
  };
  const enter = () =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }),
    );
  return { startup, write, keep, forget, ask, type, enter, title: title!, text: text! };
}

const isShown = () => document.querySelector(".new-note-ahead") !== null;

it("writes what was typed during the start once the vault is open", async () => {
  const { startup, write, keep, forget, ask, type, enter, text } = askDuringStart();
  type("Plan");
  enter();
  type("First");
  // What opens behind it takes the focus.
  text.blur();
  // The focus is taken back in a microtask, which has run once this resolves.
  await Promise.resolve();
  expect(document.activeElement).toBe(text);
  type(" words");
  expect(write).not.toHaveBeenCalled();
  const note = { id: expect.any(String), title: "Plan", text: "First words", caret: expect.any(Number) };
  expect(keep).toHaveBeenLastCalledWith(note);
  expect(forget).not.toHaveBeenCalled();
  startup.finish();
  await vi.waitFor(() => expect(isShown()).toBe(false));
  expect(write.mock.calls).toEqual([[note]]);
  expect(forget).toHaveBeenCalledOnce();
  expect(ask()).toBe(false);
});

it("lets a title be finished when the vault opens meanwhile, unless the window closes", async () => {
  const { startup, write, type } = askDuringStart();
  type("Pl");
  startup.finish();
  // The vault is open by now, but the focus is still in the title, so the note is held back.
  type("an");
  expect(write).not.toHaveBeenCalled();
  // Somebody waiting counts as the end of the title, so no Enter is needed.
  await newNoteAheadIsWritten();
  expect(write).toHaveBeenCalledWith(expect.objectContaining({ title: "Plan", text: "" }));
  expect(isShown()).toBe(false);
});

it("keeps the words, and the window open, while the note can't be written", async () => {
  const { startup, write, type, enter, text } = askDuringStart();
  // Only the first attempt fails; the next falls back to the mock that resolves.
  write.mockRejectedValueOnce(new Error("The disk is full."));
  type("Plan");
  startup.finish();
  await expect(newNoteAheadIsWritten()).rejects.toThrow("The disk is full.");
  expect(document.querySelector("[role=status]")?.textContent).toContain("The disk is full.");
  // Moving to the text starts the second attempt at once. "words" comes while that one is under
  // way and starts no third, which is why two calls are expected.
  enter();
  type("words");
  await vi.waitFor(() => expect(isShown()).toBe(false));
  expect(text.value).toBe("words");
  expect(write).toHaveBeenCalledTimes(2);
});
