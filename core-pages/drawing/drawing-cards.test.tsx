// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { toStoredItemCard } from "../../ui/records/item-card/item-card";
import { DrawingCard, type DrawingCardPorts } from "./drawing-cards";

// Both rows draw the same card without a colour, so the button that clears one is in neither list.
it.each([
  [false, ["Card background colour", "Card settings", "Open"]],
  [true, ["Open"]],
])("offers what can be done with a card, read-only or not: %s", async (isReadOnly, expected) => {
  // React's act logs a warning unless this flag says that the environment is meant for it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const place = document.createElement("div");
  const root = createRoot(place);
  const card = toStoredItemCard({ target: { kind: "asset", path: "plan.pdf" } })!;
  // Only what the card reads while it renders is given. The other ports are called by presses, and
  // nothing is pressed here.
  const ports = { data: {}, isReadOnly, onHoverLink: null } as unknown as DrawingCardPorts;
  await act(() => root.render(<DrawingCard elementId="a" card={card} isNear={false} ports={ports} />));
  const offered = [...place.querySelectorAll("button")].map((button) => button.title);
  expect(offered).toEqual(expected);
  await act(() => root.unmount());
});
