/*
 * Lets two overlapping tag writes meet a file that was changed outside the pane, and checks that
 * each applies only its own difference.
 */
import { expect, it } from "vitest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { writeNoteProperty } from "./note-property-write";
import { createPaneData } from "./vault-pane-data";

it("changes only the tags that were changed, also when others come meanwhile", async () => {
  const { data: vault, fs, text } = await openTestVault({ "A.md": noteText("a", "A", "text", "tags: [one, two]\n") });
  const data = createPaneData(vault);
  const write = (before: string[], after: string[]) =>
    writeNoteProperty("a", "tags", after, { data, currentValue: before });
  const theirs = (await text("A.md"))!.replace("[one, two]", "[one, two, theirs]");
  await fs.write("A.md", new TextEncoder().encode(theirs));
  // Both start from the same old list: the first adds three, the second takes two away and adds
  // four, so theirs stays though neither knew it.
  await Promise.all([write(["one", "two"], ["one", "two", "three"]), write(["one", "two"], ["one", "four"])]);
  expect(await text("A.md")).toContain("tags: [one, theirs, three, four]\n");
});
