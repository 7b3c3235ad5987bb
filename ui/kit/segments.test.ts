// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { joinSegments } from "./segments";

it("brings whoever comes with the keyboard to the choice that holds, and makes one stop of the choices", () => {
  document.body.innerHTML = `<input><div class="kit-segmented">
    <button aria-checked="false">List</button><button aria-checked="true">Board</button><button>Cards</button></div>`;
  const stop = joinSegments();
  const [list, board, cards] = document.querySelectorAll("button");
  const stops = () => [...document.querySelectorAll("button")].map(({ tabIndex }) => tabIndex);
  const press = (type: string) => document.body.dispatchEvent(new KeyboardEvent(type, { key: "Tab", bubbles: true }));
  document.querySelector("input")!.focus();
  // The Tab press comes first, so that the focus landing on List right after counts as brought by
  // the keyboard.
  press("keydown");
  list!.focus();
  press("keyup");
  // List gets the focus first, but Board is checked, so the focus is handed on and only Board
  // keeps tabIndex 0.
  expect([document.activeElement, stops()]).toEqual([board, [-1, 0, -1]]);

  // Tab is up again, so Cards keeps the focus though it is not checked, and becomes the stop.
  document.querySelector("input")!.focus();
  cards!.focus();
  expect([document.activeElement, stops()]).toEqual([cards, [-1, -1, 0]]);
  stop();
});
