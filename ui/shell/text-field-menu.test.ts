// @vitest-environment happy-dom
import { expect, it, onTestFinished } from "vitest";
import { installTextFieldMenu } from "./text-field-menu";

it("leaves the browser's own menu, and with it the spelling of words, to a right click with Shift", () => {
  onTestFinished(installTextFieldMenu());
  const press = (init: MouseEventInit) =>
    document.body.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, ...init }));
  // `dispatchEvent` returns false when a listener has prevented the default, so false means that
  // the browser's menu is held back.
  expect(press({})).toBe(false);
  expect(press({ shiftKey: true })).toBe(true);

  document.body.contentEditable = "true";
  document.body.textContent = "It is teh word.";
  // Offset 7 lies inside "teh", between "t" and "e". The selection has to grow both ways, from 6
  // to 9.
  const place = { offsetNode: document.body.firstChild!, offset: 7, getClientRect: () => null };
  document.caretPositionFromPoint = () => place;
  document.body.dispatchEvent(new MouseEvent("mousedown", { bubbles: true, button: 2, shiftKey: true }));
  expect(String(getSelection())).toBe("teh");
});
