// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { normalizeItemCard } from "../records/item-card/item-card";
import { ItemCard } from "./item-card";

it("says of no card out of view that its note is missing", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  // The empty `api` below can provide no note for this target.
  const card = normalizeItemCard({ target: { kind: "meta", id: "n" } });
  const show = (isVisible: boolean) =>
    act(async () => root.render(<ItemCard card={card} api={{}} isVisible={isVisible} />));
  // `itemCardTitle` gives an empty title while data is loading, so a hidden card claims nothing
  // yet.
  await show(false);
  expect(place.textContent).toBe("");
  // The same root draws again, so the mounted card itself has to react to coming into view.
  await show(true);
  expect(place.textContent).toContain("Missing note");
  await act(() => root.unmount());
});
