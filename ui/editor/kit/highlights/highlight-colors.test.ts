// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ColorInputEnhancement } from "../../properties/color-picker";
import { installHighlightActions } from "../hover-actions/highlight-actions";
import { installTagPillActions } from "../hover-actions/tag-pill-actions";
import { installEditorServices } from "../services";
import { openMarkedEditor, readMarked } from "../test-editor";
import { openHighlightColorPicker } from "./color-picker";
import { highlightColorTrigger } from "./color-trigger";

/**
 * What stands behind a closed highlight once #ff0000 has been chosen for it.
 */
const RED = "<!--quimbel-highlight:#ff0000-->";

/** The application's picker, as far as this module sees it. */
class FakePicker {
  /**
   * Null until a picker opens and again after `close`, which lets a test see that none has opened
   * since.
   */
  input: HTMLInputElement | null = null;
  options: ColorInputEnhancement = {};

  /**
   * Keeps the hidden input and the options, so that a test can act as the person choosing, and
   * returns a detach that does nothing.
   */
  readonly enhance = (input: HTMLInputElement, options: ColorInputEnhancement) => {
    this.input = input;
    this.options = options;
    return () => {};
  };

  /**
   * The value is set before the event, because the listener reads it from the input when "input"
   * arrives.
   */
  pick(color: string) {
    this.input!.value = color;
    this.input!.dispatchEvent(new Event("input"));
  }

  /**
   * This event makes `openHighlightColorPicker` finish and report; a colour that was merely picked
   * stays untold until then.
   */
  close() {
    this.input!.dispatchEvent(new CustomEvent("quimbel:color-picker-close"));
    this.input = null;
  }
}

let picker: FakePicker;

// Vitest moves this call above the imports, so the factory itself must not read `picker`. The
// arrow reads it at each call and gets the instance that `beforeEach` made last.
vi.mock("../../properties/color-picker", () => ({
  enhanceColorInput: (input: HTMLInputElement, options: ColorInputEnhancement) => picker.enhance(input, options),
}));

let uninstall: () => void;
const tags = {
  loadTagRegistry: async () => ({}),
  getCachedTagRegistry: () => ({}),
  ensureTagsRegistered: vi.fn(),
  listTagsWithCounts: vi.fn(),
  setTagColour: vi.fn(async () => {}),
  clearTagColour: vi.fn(async () => {}),
};

beforeEach(() => {
  // The pause before the picker and the deferred write are both timers, so the tests move the
  // clock themselves.
  vi.useFakeTimers();
  picker = new FakePicker();
  uninstall = installEditorServices({ tags: () => tags });
});

afterEach(() => {
  uninstall();
  vi.useRealTimers();
  document.body.replaceChildren();
});

/**
 * One transaction for each letter, marked "input.type": the trigger starts nothing on other
 * changes, and it checks the caret after each letter.
 */
function type(view: ReturnType<typeof openMarkedEditor>, text: string) {
  for (const letter of text) view.dispatch(view.state.replaceSelection(letter), { userEvent: "input.type" });
}

it("tells the last colour once, and none after Escape", () => {
  const open = () => {
    const onSelect = vi.fn();
    openHighlightColorPicker(document.body, { onSelect, initialColor: "#00ff00", allowDefault: true });
    return onSelect;
  };
  const chosen = open();
  picker.pick("#0000ff");
  picker.pick("#ff0000");
  expect(chosen).not.toHaveBeenCalled();
  picker.close();
  expect(chosen.mock.calls).toEqual([["#ff0000"]]);
  const cancelled = open();
  // A colour is picked before Escape, so that only the cancelling can keep `onSelect` from being
  // called.
  picker.pick("#ff0000");
  // The event does not bubble, but its capture phase still passes the window, where the picker
  // listens.
  document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  picker.close();
  expect(cancelled).not.toHaveBeenCalled();
  const cleared = open();
  // Clearing ends the picker by itself, without the close event.
  picker.options.onClear?.();
  expect(cleared).toHaveBeenCalledWith(null);
});

it("writes the colour behind a highlight once that is closed", () => {
  const view = openMarkedEditor("a |", highlightColorTrigger);
  view.focus = () => {};
  // There is no real layout here, and the trigger gives up when `coordsAtPos` returns null.
  view.coordsAtPos = () => ({ left: 0, right: 0, top: 0, bottom: 10 });
  type(view, "==");
  // Well past the pause of 450 ms, so the picker is open from here on.
  vi.advanceTimersByTime(1000);
  picker.pick("#ff0000");
  picker.close();
  type(view, "b==");
  // The marker is written by a timer without delay, which still needs the fake clock to be
  // advanced.
  vi.advanceTimersByTime(0);
  expect(readMarked(view)).toBe(`a ==b==${RED}|`);
  type(view, " ==c");
  // The "c" came before any fake time had passed, so the pause was cut off and `input` is still
  // null from the last `close`.
  vi.advanceTimersByTime(1000);
  expect(picker.input, "Who types on is not disturbed").toBeNull();
});

it("offers another colour for the highlight under the pointer, as long as it is the same text", () => {
  const view = openMarkedEditor("==one== ==two==|");
  const highlight = document.createElement("span");
  highlight.className = "cm-highlight";
  // The action reads its range from these attributes; 0 to 7 covers "==one==".
  Object.assign(highlight.dataset, { highlightFrom: "0", highlightTo: "7" });
  // Placed inside `view.dom`, since a highlight is accepted only when its nearest editor is the
  // given view.
  view.dom.append(highlight);
  const onChange = vi.fn();
  const onRemove = vi.fn();
  const remove = installHighlightActions(document.body, { getView: () => view, onChange, onRemove });
  highlight.dispatchEvent(new PointerEvent("pointerover", { bubbles: true }));
  const button = (name: string) => document.querySelector<HTMLElement>(`.cm-highlight-actions__${name}`)!;
  button("color").click();
  picker.pick("#ff0000");
  picker.close();
  expect(onChange).toHaveBeenCalledWith({ from: 0, to: 7, expectedSource: "==one==", color: "#ff0000", highlight });
  button("clear").click();
  expect(onRemove).toHaveBeenCalledWith({ from: 0, to: 7, expectedSource: "==one==", highlight });
  remove();
});

it("colours every pill of a tag, and no other's", async () => {
  // Two pills of one tag, one whose name merely begins with it, and one with the same name behind
  // another sign.
  document.body.innerHTML = ["#a", "#a", "#ab", "@a"].map((text) => `<i class="md-tag-pill">${text}</i>`).join("");
  const pills = [...document.querySelectorAll<HTMLElement>("i")];
  const onDelete = vi.fn();
  const remove = installTagPillActions(document.body, { onDelete });
  pills[0]!.dispatchEvent(new PointerEvent("pointerover", { bubbles: true }));
  expect(picker.options.isCleared, "Escape takes it back to none").toSatisfy((isCleared) => isCleared());
  picker.pick("#ff0000");
  expect(pills.map((pill) => pill.style.color !== "")).toEqual([true, true, false, false]);
  // The tag goes without its sign. The background is the same red with the hex alpha 26, which is
  // 38 of 255 or about 15 %.
  expect(tags.setTagColour).toHaveBeenCalledWith("a", { color: "#ff0000", bg: "#ff000026" });
  picker.options.onClear?.();
  expect(pills.some((pill) => pill.style.color !== "")).toBe(false);
  tags.setTagColour.mockRejectedValueOnce(new Error("The disk is full."));
  picker.pick("#00ff00");
  // Lets the rejected save settle, so that the colour has been taken back and the toast shown
  // before both are checked.
  await vi.advanceTimersByTimeAsync(0);
  expect(pills[0]!.style.color, "It could not be kept").toBe("");
  expect(document.querySelector(".quimbel-toast")?.textContent).toContain("The disk is full.");
  document.querySelector<HTMLElement>(".tag-pill-actions-delete")!.click();
  expect(onDelete).toHaveBeenCalledWith(expect.objectContaining({ tag: "a", token: "#a", pill: pills[0] }));
  remove();
});
