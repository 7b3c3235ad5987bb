import { expect, it } from "vitest";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";
import { PluginNotices } from "./notices";
import { deviceStorage } from "./test-packages";

const snapshot = { digest: "old", handle: "old", version: "1", runtime: "native", permissions: [] };

function inventory(status: PluginCandidate["status"], digest: string): PluginInventory {
  const candidate = { directoryName: "a", id: "a", name: "A", status, digest, activeSnapshot: snapshot };
  const candidates = [{ ...candidate, executable: false, enabled: true, diagnostics: [] }];
  return { workspace: "personal", vaultIdentity: "v", candidates, diagnostics: [] };
}

it("tells once of an update that waits, and of a plug-in when it fails", () => {
  const store = deviceStorage();
  const told: string[] = [];
  let isSeen = true;
  const open = () =>
    new PluginNotices({
      store,
      showToast: ({ message }) => told.push(message),
      isSeen: () => isSeen,
      openDetails: () => undefined,
    });
  open().hear(inventory("approval-required", "new"));
  isSeen = false;
  for (const notices of [open(), open()]) notices.hear(inventory("approval-required", "new"));
  expect(told).toEqual(["“A” has changed and needs your OK to update."]);

  const notices = open();
  for (const status of ["failed", "admitted", "failed", "failed"] as const) notices.hear(inventory(status, "new"));
  expect(told.slice(1)).toEqual(["“A” failed and was stopped."]);
});
