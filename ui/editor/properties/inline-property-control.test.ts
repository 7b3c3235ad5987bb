// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { FrontmatterValue } from "../../note/text/records";
import type { PropertyPort, PropertyPortEvent, PropertyWriteResult } from "../kit/contracts/property-port";
import { createInlinePropertyControl } from "./inline-property-control";

const field: PropertyFieldSpec = { key: "room", label: "Room", type: "text" };

/**
 * Mounts a real control on a fake port. Each write takes the next entry of `answers`, so a test
 * has to push the answer before it causes the write. The fake never puts a written value into
 * `values`; only `changeElsewhere` alters what the port holds.
 */
function setUp() {
  let values: Record<string, FrontmatterValue> = { room: "A" };
  let revision = 1;
  const listeners = new Set<(event: PropertyPortEvent) => void>();
  const answers: PropertyWriteResult[] = [];
  const write = vi.fn(async (_key: string, _value: FrontmatterValue, _options?: object) => answers.shift()!);
  const port = {
    snapshot: () => ({ revision, values }),
    get: (key: string) => values[key],
    has: (key: string) => Object.hasOwn(values, key),
    authority: () => "writable",
    subscribe: (listener: (event: PropertyPortEvent) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    write,
  } as unknown as PropertyPort;
  const root = document.createElement("span");
  document.body.append(root);
  const binding = createInlinePropertyControl({ root, key: "room", field, port, context: { vault: null } });
  const input = root.querySelector("input")!;
  return {
    root,
    input,
    answers,
    write,
    binding,
    changeElsewhere(value: string) {
      // A new object, not a change to the old one: the control keeps earlier snapshots, and the
      // value it expects has to stay what it was when the typing began.
      values = { room: value };
      revision += 1;
      for (const listener of listeners) listener({ kind: "value", key: "room", snapshot: port.snapshot() });
    },
    // Focus comes first, because the control notes the state of the note when it is entered.
    // Setting `value` from a script fires no event, so the input event is sent by hand.
    type(text: string) {
      input.focus();
      input.value = text;
      input.dispatchEvent(new Event("input", { bubbles: true }));
    },
    // The answer passes through the promise of the write, its `catch` and an `await`, so a few
    // microtask turns have to go by before the outcome can be seen.
    async enter() {
      input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
      await Promise.resolve();
      await Promise.resolve();
      await Promise.resolve();
    },
    press: (name: string) =>
      [...root.querySelectorAll("button")].find((button) => button.textContent === name)?.click(),
  };
}

// Notices about unsaved values land in the body as well, and would otherwise still be found by the
// next test.
afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
});

it("writes half a text of somebody who types on, and the old one again on Escape", async () => {
  vi.useFakeTimers();
  const { input, answers, write, type, changeElsewhere } = setUp();
  answers.push({ status: "written", revision: 2 }, { status: "written", revision: 3 });
  type("half a");
  vi.advanceTimersByTime(600);
  type("half a wo");
  vi.advanceTimersByTime(600);
  // Two pauses of 600 ms give exactly one write, with the later text: the wait runs on from the
  // first input and isn't started anew by the second.
  expect(write).toHaveBeenCalledExactlyOnceWith("room", "half a wo", expect.anything());
  expect([document.activeElement, input.value]).toEqual([input, "half a wo"]);
  const giveUp = () => input.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  giveUp();
  // The note already holds "half a wo" by now, so giving up has to write "A" back, not just show
  // it.
  expect(write).toHaveBeenLastCalledWith("room", "A", expect.anything());
  await vi.advanceTimersByTimeAsync(5000);
  expect(write).toHaveBeenCalledTimes(2);

  // Whoever has given up sees again what others write.
  type("b");
  // Nothing was handed over this time, so Escape only shows the stored value and ends the change.
  // Without that, "C" would be held back as if somebody were still typing.
  giveUp();
  changeElsewhere("C");
  expect(input.value).toBe("C");
});

it("keeps what was typed when the property changed elsewhere, until the person decides", async () => {
  const { root, input, answers, write, changeElsewhere, type, enter, press, binding } = setUp();
  changeElsewhere("B");
  expect(input.value).toBe("B");
  type("mine");
  changeElsewhere("C");
  answers.push({ status: "conflict", current: "C" }, { status: "written", revision: 9 });
  await enter();
  // Typing began at revision 2 with "B". The later change to "C" made revision 3, but the write
  // still names what the person had seen, which is how the conflict comes to light.
  expect(write).toHaveBeenLastCalledWith("room", "mine", {
    source: "inline",
    expected: { revision: 2, value: "B" },
  });
  expect([root.dataset["propertyError"], input.value]).toEqual(["This property changed elsewhere.", "mine"]);
  press("Overwrite");
  // Overwriting names no expected value, so there is nothing left to compare.
  expect(write).toHaveBeenLastCalledWith("room", "mine", { source: "inline" });
  await vi.waitFor(() => expect(root.hasAttribute("aria-busy")).toBe(false));

  type("again");
  answers.push({ status: "conflict", current: "C" });
  await enter();
  press("Reload");
  // The empty class name shows that the marks for the conflict and for the pending write are both
  // gone.
  expect([input.value, root.className]).toEqual(["C", ""]);

  type("last");
  answers.push({ status: "conflict", current: "C" });
  await enter();
  binding.destroy();
  expect(document.body.textContent).toContain("“Room” was not saved. This property changed elsewhere.");
});

it("says why a value wasn't saved, and tries again", async () => {
  const { root, answers, write, type, enter, press, binding } = setUp();
  type("mine");
  answers.push({ status: "rejected", error: new Error("The disk is full.") }, { status: "written", revision: 2 });
  await enter();
  expect(root.textContent).toContain("The disk is full.");
  press("Retry");
  await vi.waitFor(() => expect(root.textContent).not.toContain("The disk is full."));
  // Retry repeats the value together with the expectation of the first attempt.
  expect(write.mock.calls[1]).toEqual(write.mock.calls[0]);
  binding.destroy();
  expect(root.childElementCount).toBe(0);
});

it("saves what was being typed in a field that is scrolled away, or tells that it couldn't", async () => {
  const { answers, write, type, binding } = setUp();
  type("half a wo");
  answers.push({ status: "rejected", error: new Error("The disk is full.") });
  // Destroying commits the typed text at once, but the refusal arrives when the field is already
  // gone, so it has to appear elsewhere in the document.
  binding.destroy();
  expect(write).toHaveBeenCalledWith("room", "half a wo", expect.anything());
  await vi.waitFor(() => expect(document.body.textContent).toContain("“Room” was not saved. The disk is full."));
});
