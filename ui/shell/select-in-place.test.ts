// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { keepSelectionInPlace } from "./select-in-place";

it("selects what somebody reads, and neither lists nor the window around it", () => {
  document.body.innerHTML = `
    <nav><button>Settings</button></nav>
    <div role="tabpanel"><p tabindex="0">Words</p><table role="grid"><tr><td tabindex="0">Cell</td></tr></table><input></div>`;
  const stop = keepSelectionInPlace();
  // Clears the selection before each press, so that no result carries over from the one before.
  // Returns whether the browser's own action was prevented, and the role of the element in which
  // the selection starts.
  const press = (target: string) => {
    getSelection()?.removeAllRanges();
    const event = new KeyboardEvent("keydown", { key: "a", ctrlKey: true, bubbles: true, cancelable: true });
    document.querySelector(target)!.dispatchEvent(event);
    const selected = getSelection()?.anchorNode as Element | null;
    return [event.defaultPrevented, selected?.getAttribute?.("role") ?? null];
  };
  // The cell and the button prevent the browser's action yet select nothing: one lies in a grid,
  // the other outside of the panel. The input keeps the browser's own behaviour.
  expect(["p", "td", "button", "input"].map(press)).toEqual([
    [true, "tabpanel"],
    [true, null],
    [true, null],
    [false, null],
  ]);
  stop();
});
