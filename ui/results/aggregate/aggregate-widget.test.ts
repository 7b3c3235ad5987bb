// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PropertyDefinitions } from "../../note/properties/definition";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { installPropertyServices } from "../../note/properties/services";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { mountAggregateWidget } from "./aggregate-widget";

// Each note yields Price times Count, and the card sums the products: 2 × 5 + 3 × 1 = 13. Once the
// Count of b is 4, the sum is 2 × 5 + 3 × 4 = 22.
it("adds up what a formula gives for each note, and follows what that reads", async () => {
  const { data } = await openTestVault({
    "a.md": noteText("a", "a", "", "Price: 2\nCount: 5\n"),
    "b.md": noteText("b", "b", "", "Price: 3\nCount: 1\n"),
  });
  const definitions: PropertyDefinitions = {
    Total: { type: "calculated", expression: "prop('Price') * prop('Count')" },
  };
  // Serves the formula from memory; the two writing methods are there to complete the interface
  // and change nothing.
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => definitions,
    changePropertyDefs: async () => ({}),
    registerPropertyDefs: async () => [],
  });
  // The definitions must be loaded before the card mounts, since the card asks them whether Total
  // is a formula.
  await store.loadDefs();
  onTestFinished(installPropertyServices({ store, currentTheme: () => "light" }));
  const config = { query: "type:note", metrics: [{ id: "m", source: { kind: "property", key: "Total" }, fn: "sum" }] };
  const card = document.createElement("div");
  const widget = mountAggregateWidget(card, { config, workspaceScope: { dataLayer: data } });
  onTestFinished(() => widget.destroy());
  const value = () => card.querySelector(".quimbel-aggregate-value")?.textContent;
  await vi.waitFor(() => expect(value()).toBe("13"));
  // Total itself isn't written. The card has to notice a change to Count, a property that its
  // configuration doesn't name.
  await data.setValues("b", () => ({ Count: 4 }), { source: "test" });
  await vi.waitFor(() => expect(value()).toBe("22"));
});
