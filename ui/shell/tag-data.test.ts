// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { TAG_REGISTRY_PATH } from "../note/registry-files";
import { TagRegistryCache } from "../note/tags/tag-registry-cache";
import { openTestVault } from "../vault/data-layer/test-vault";
import { tagDataOf } from "./tag-data";

// One note has an id in its front matter and the other has none. Both have to be found by their
// inline tag, the second under "bare:" and its path.
it("finds the tags in texts of other programs' files before the search index is there", async () => {
  const { data } = await openTestVault({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\n#work\n",
    "Theirs.md": "At #work\n",
  });
  const tags = new TagRegistryCache({ data: tagDataOf(data), events: new EventTarget() });
  expect((await tags.collectTagUsage()).get("work")?.inlineNoteIds).toEqual(["plan", "bare:Theirs.md"]);
});

it("takes in the colours that another device has given to tags", async () => {
  const { data, fs } = await openTestVault({ "Theirs.md": "---\ntags: [work]\n---\n" });
  const events = new EventTarget();
  const tags = new TagRegistryCache({ data: tagDataOf(data), events });
  await tags.listTagsWithCounts();
  // The listener is there before the write, or the event could pass before anybody waits for it.
  const told = new Promise((resolve) => events.addEventListener("quimbel:tagRegistryChanged", resolve));
  // Writes past the data layer, as a file from another device would come. The index therefore has
  // to be told of the change by hand on the next line.
  await fs.write(TAG_REGISTRY_PATH, new TextEncoder().encode('{"work":{"color":"#00ff00"}}'));
  data.index.notifyVaultFileChanged(TAG_REGISTRY_PATH);
  await told;
  expect(tags.getCachedTagRegistry()["work"]?.color).toBe("#00ff00");
  await tags.dispose();
});

it("says that a damaged registry takes the tags' colours, and still lists them", async () => {
  const { data } = await openTestVault({ "Theirs.md": "---\ntags: [work]\n---\n", [TAG_REGISTRY_PATH]: "{ torn" });
  const tags = new TagRegistryCache({ data: tagDataOf(data), events: new EventTarget() });
  // The torn JSON costs only the colours: the tag comes from the note's front matter and is still
  // counted once. The message has to name the damaged file.
  expect(await tags.listTagsWithCounts()).toEqual([{ tag: "work", count: 1 }]);
  expect(document.querySelector(".quimbel-toast-message")?.textContent).toContain(TAG_REGISTRY_PATH);
});
