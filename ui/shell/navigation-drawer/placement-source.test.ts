// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { SAVED_VIEWS_PATH } from "../../records/search/constants";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { PlacementSource } from "./placement-source";
import { VaultTree } from "./vault-tree";

it("shows Collections where the Saved Views can't be read, and says what is missing", async () => {
  // The text is not valid JSON, so reading the Saved Views fails while the placements can still be
  // read.
  const { data } = await openTestVault({ [SAVED_VIEWS_PATH]: "{ torn" });
  const { id } = await data.createFileCollection("Trips", { kind: "folder", path: "" });
  const changed = vi.fn();
  const source = new PlacementSource(data, changed);
  // The constructor starts the first read without handing out a promise, so this callback is the
  // sign that it has settled; before it, no collection would be found.
  await vi.waitFor(() => expect(changed).toHaveBeenCalled());
  const tree = new VaultTree({ folders: [], notes: [], assets: [], unreadable: [] });
  expect(source.in(tree).collection(id)?.name).toBe("Trips");
  expect(document.querySelector(".quimbel-toast-message")?.textContent).toContain(SAVED_VIEWS_PATH);
  source.dispose();
});
