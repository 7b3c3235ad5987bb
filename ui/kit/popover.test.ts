// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { buildElement } from "./build-element";
import { openPopover } from "./popover";

it.each([
  ["closes what a click opened", false, 0],
  ["reaches a button whose details the pointer showed", true, 1],
])("a click on the anchor %s", (_, passive, expected) => {
  let clicks = 0;
  const anchor = buildElement("button", { onClick: () => clicks++ });
  document.body.replaceChildren(anchor);
  const popover = openPopover({ anchor, label: "Details", passive });
  // The press alone closes both popovers. Only the one that isn't passive also swallows the click
  // that follows, so the anchor's counter stays at 0.
  anchor.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  anchor.click();
  expect([popover.isClosed(), clicks]).toEqual([true, expected]);
});

it.each([
  ["below a button in sight", 100, 134],
  ["at the window's edge for a button that was scrolled away", -500, 8],
])("stands %s", (_, top, expected) => {
  const anchor = buildElement("button");
  document.body.replaceChildren(anchor);
  // The button ends at 130, and a gap of 4 gives 134. At -500 it ends at -470, out of sight, so
  // -466 is clamped to the margin of 8.
  anchor.getBoundingClientRect = () => new DOMRect(40, top, 80, 30);
  const popover = openPopover({ anchor, label: "Details" });
  expect(Number.parseFloat(popover.element.style.top)).toBe(expected);
  popover.close();
});
