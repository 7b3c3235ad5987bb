// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { openTestVault } from "../vault/data-layer/test-vault";
import { getSettings, updateSettings } from "../vault/settings/settings";
import { followVaultSettings, vaultSettings } from "./vault-settings";

it("takes the settings that a vault brings, and gives it what is changed", async () => {
  const path = ".quimbel/general-settings.json";
  // “from.later” is a key this test makes up; beside it, the known setting must still be taken.
  const { data, text } = await openTestVault({ [path]: '{"general.weekStart":"monday","from.later":1}' });
  const before = getSettings().general.weekStart;
  await followVaultSettings(data);
  // The value before is checked as well, as the test would prove nothing if the window had started
  // with “monday”.
  expect([before, getSettings().general.weekStart]).toEqual(["sunday", "monday"]);
  updateSettings({ general: { weekStart: "sunday" } });
  // Changes are written to the vault later, so the file is read only after that has come to rest.
  await vaultSettings.settled();
  expect(JSON.parse((await text(path))!)).toMatchObject({ "general.weekStart": "sunday" });
});

it("says when the vault's settings can't be read, and leaves them as they are", async () => {
  const path = ".quimbel/general-settings.json";
  const { data, text } = await openTestVault({ [path]: '{"general.weekStart":' });
  await followVaultSettings(data);
  expect(document.querySelector(".quimbel-toast-message")?.textContent).toContain(path);
  updateSettings({ general: { weekStart: "monday" } });
  await vaultSettings.settled();
  // The change to “monday” applies to the window but must not replace the broken text, which its
  // owner may still want to repair.
  expect(await text(path)).toBe('{"general.weekStart":');
});
