// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { vaultWith } from "../../kit/test-editor";
import { propertyConfigPanel } from "./property-config-panel";

// The vault has no files, so the typed name can only match a candidate that the panel brings along
// itself. Its checkbox definition then comes back as the result.
it("makes the mark of templates something to tick, as a text would make none", async () => {
  const added = propertyConfigPanel(vaultWith({ listFiles: () => [] }))(new Set(), { initialName: "" });
  const name = document.querySelector<HTMLInputElement>('[role="combobox"]')!;
  name.value = "template";
  name.dispatchEvent(new Event("input"));
  document.querySelector<HTMLElement>('[data-testid="property-config-save"]')!.click();
  expect(await added).toMatchObject({ name: "template", def: { type: "checkbox" } });
});

it("offers what notes call the same but for capitals, instead of making a second property", async () => {
  const listFiles = () => [{ custom: { price: 5 } }];
  const added = propertyConfigPanel(vaultWith({ listFiles }))(new Set(), { initialName: "" });
  const name = document.querySelector<HTMLInputElement>('[role="combobox"]')!;
  // Properties that nobody defined reach the suggestions asynchronously, so each try types the
  // name again until the option shows up. Saving before that would take “Price” as a new name and
  // not the found “price”, whose number type comes from the value 5.
  await vi.waitFor(() => {
    name.value = "Price";
    name.dispatchEvent(new Event("input"));
    expect(document.querySelector('[role="option"]')?.textContent).toContain("price");
  });
  document.querySelector<HTMLElement>('[data-testid="property-config-save"]')!.click();
  expect(await added).toMatchObject({ name: "price", def: { type: "number" } });
});
