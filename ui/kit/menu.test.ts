// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from "vitest";
import { buildElement } from "./build-element";
import { openMenu } from "./menu";

let opener: HTMLButtonElement;
/**
 * The time each pressed key carries. Tests move it on instead of waiting out the 700 ms of the
 * letter search.
 */
let clock = 0;
const chosen = vi.fn();

const press = (...keys: string[]) => {
  for (const key of keys) {
    const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
    Object.defineProperty(event, "timeStamp", { value: clock });
    // Each key goes to whatever the one before it focused.
    document.activeElement!.dispatchEvent(event);
  }
  return document.activeElement?.textContent;
};

beforeEach(() => {
  // A menu left open by the last test has to close before its button is replaced.
  press("Escape");
  chosen.mockReset();
  clock = 0;
  opener = buildElement("button", { type: "button", text: "More", onClick: open });
  document.body.replaceChildren(opener);
  opener.focus();
});

function open() {
  const action = (label: string, more = {}) => ({
    label,
    // Records where the focus is at the moment of the choice.
    onSelect: () => chosen(label, document.activeElement),
    ...more,
  });
  openMenu({
    anchor: opener,
    label: "More",
    entries: [action("Rename"), action("Copy"), "separator", action("Restore", { disabled: true }), action("Move")],
  });
}

it("moves by arrows, wraps around and jumps to the ends", () => {
  opener.click();
  expect(document.activeElement?.textContent).toBe("Rename");
  expect(press("ArrowUp")).toBe("Move");
  // The separator doesn't count: from Move, (3 + 1) % 4 gives 0, Rename, and the second press
  // gives Copy.
  expect(press("ArrowDown", "ArrowDown")).toBe("Copy");
  expect(press("End")).toBe("Move");
  expect(press("Home")).toBe("Rename");
});

it("finds entries by their first letters", () => {
  opener.click();
  expect(press("r")).toBe("Restore");
  expect(press("r")).toBe("Rename");
  clock = 5000;
  // After the pause "r" leads from Rename to Restore. "re" would fit Rename too, but longer words
  // are searched from the present entry on, so the focus stays.
  expect(press("r", "e", "s")).toBe("Restore");
  clock = 10_000;
  expect(press("m")).toBe("Move");
});

it("gives the focus back before it acts, and does nothing for a disabled entry", () => {
  opener.click();
  // Restore can be focused although it is disabled. Enter leaves the menu open there, so the next
  // keys still reach it.
  press("End", "ArrowUp", "Enter");
  expect(chosen).not.toHaveBeenCalled();
  press("End", "Enter");
  expect(chosen).toHaveBeenCalledWith("Move", opener);
  expect(document.querySelector(".kit-menu")).toBeNull();
});

it("closes with a press elsewhere, and with a second click on its button", () => {
  const pointer = (type: string, target: Element) => target.dispatchEvent(new Event(type, { bubbles: true }));
  opener.click();
  pointer("pointerdown", document.body);
  expect(document.querySelector(".kit-menu")).toBeNull();
  opener.click();
  // A real click begins with this press, so both together must not open the menu again.
  pointer("pointerdown", opener);
  opener.click();
  expect(document.querySelector(".kit-menu")).toBeNull();
  expect(opener.getAttribute("aria-expanded")).toBe("false");
  opener.click();
  expect(document.querySelector(".kit-menu")).not.toBeNull();
});
