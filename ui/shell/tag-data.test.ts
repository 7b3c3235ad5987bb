import { expect, it } from "vitest";
import { TagRegistryCache } from "../note/tags/tag-registry-cache";
import { openTestVault } from "../vault/data-layer/test-vault";
import { tagDataOf } from "./tag-data";

it("finds the tags in texts of other programs' files before the search index is there", async () => {
  const { data } = await openTestVault({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\n#work\n",
    "Theirs.md": "At #work\n",
  });
  const tags = new TagRegistryCache({ data: tagDataOf(data), events: new EventTarget() });
  expect((await tags.collectTagUsage()).get("work")?.inlineNoteIds).toEqual(["plan", "bare:Theirs.md"]);
});
