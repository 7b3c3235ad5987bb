// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { setTreeProperty } from "./tree-property";

// Confirming the untouched picker gives back the same text the tree made of the list, so
// setTreeProperty returns before it writes.
it("leaves several choices of a note as they are when no other is chosen", async () => {
  const { data } = await openTestVault({ "A.md": "---\nid: a\ntitle: A\nmood: [good, bad]\n---\n" });
  const definition = { type: "list", options: ["good", "bad"] };
  // Not awaited yet: it settles only after the dialog is answered, which the lines below do.
  const setting = setTreeProperty(data, { key: "mood", label: "Mood", definition }, data.getFile("a")!);
  const confirm = await vi.waitUntil(() =>
    document.querySelector<HTMLElement>('[data-testid="prompt-dialog-confirm"]'),
  );
  confirm.click();
  await setting;
  expect((await data.get("a"))?.customProperties["mood"]).toEqual(["good", "bad"]);
});
