// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { TestWorld } from "../../../shell/note-session/test-world";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../vault/data-layer/workspace-scope";
import { setNestedEditorExtensionsFactory } from "../../kit/nested-editors";
import { openMarkedEditor } from "../../kit/test-editor";
import { whenVaultChanges } from "../../live-preview/vault-changes";
import { EditorEmbedHost } from "./editor-host";
import { TransclusionCard } from "./transclusion-card";

vi.mock("../../../shell/note-session/note-sessions", () => ({
  acquireNoteSession: () => new TestWorld("bread").open(),
}));

it("shows a pressed file's editor only with the caret in it, however long the file takes to become a note", async () => {
  const { data } = await openTestVault({ "Old list.md": "bread" });
  installActiveDataLayer(data);
  setNestedEditorExtensionsFactory(() => []);
  let finish = () => {};
  const slow = new Promise<void>((resolve) => {
    finish = resolve;
  });
  vi.spyOn(data, "_upgradeFilePlacementTargets").mockReturnValue(slow);
  const place = { hostNoteId: null, depth: 0, ancestors: [], linkPolicy: null, behavior: null };
  const card = new TransclusionCard(new EditorEmbedHost(openMarkedEditor("|")), {
    ...place,
    reference: { title: "Old list" },
  });
  onTestFinished(() => card.destroy());
  document.body.append(card.element);
  await expect.poll(() => card.element.textContent).toContain("bread");

  const preview = card.element.querySelector<HTMLElement>(".cm-transclusion-text")!;
  const heard = new Promise<void>((resolve) => onTestFinished(whenVaultChanges(resolve)));
  preview.click();
  await heard;
  expect(preview.isConnected).toBe(true);
  finish();
  await expect.poll(() => document.activeElement?.getAttribute("aria-label")).toBe("Embedded text of Old list");
});
