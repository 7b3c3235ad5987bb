// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { vaultWith } from "../../kit/test-editor";
import { propertyConfigPanel } from "./property-config-panel";

it("makes the mark of templates something to tick, as a text would make none", async () => {
  const added = propertyConfigPanel(vaultWith({}))(new Set(), { initialName: "" });
  const name = document.querySelector<HTMLInputElement>('[role="combobox"]')!;
  name.value = "template";
  name.dispatchEvent(new Event("input"));
  document.querySelector<HTMLElement>('[data-testid="property-config-save"]')!.click();
  expect(await added).toMatchObject({ name: "template", def: { type: "checkbox" } });
});
