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
  anchor.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  anchor.click();
  expect([popover.isClosed(), clicks]).toEqual([true, expected]);
});
