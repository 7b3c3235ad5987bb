// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { installVaultEditorServices } from "../../ui/shell/editor-services";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import type { MountedTab, SettingsPagePorts } from "./tab";
import { tagsTab } from "./tag-manager";

// The page is cast because it only holds what this path touches: a real test vault and a fake
// `navigate`.
it("finds the notes of a tag that is several words", async () => {
  const panel = document.body.appendChild(document.createElement("div"));
  onTestFinished(() => panel.remove());
  const { data } = await openTestVault({ "A.md": "---\nid: a\ntags: [to read]\n---\n" });
  onTestFinished(installVaultEditorServices(data));
  const navigate = vi.fn();
  const tab = tagsTab.mount(panel, { data, ctx: { navigate } } as unknown as SettingsPagePorts, {}) as MountedTab;
  onTestFinished(() => tab.destroy?.());
  // Rows appear once the tags have been counted. Until then the query finds nothing, the click
  // throws, and `waitFor` tries again.
  await vi.waitFor(() => panel.querySelector<HTMLElement>(".settings-manager-name")!.click());
  // The quotes keep both words in one value.
  expect(navigate).toHaveBeenCalledWith("search", { searchQuery: 'tag:"to read"' });
});
