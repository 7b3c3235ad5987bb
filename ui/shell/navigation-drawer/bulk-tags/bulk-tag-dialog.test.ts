// @vitest-environment happy-dom
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { installEditorServices } from "../../../editor/kit/services";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { showBulkTagDialog } from "./bulk-tag-dialog";

// The dialog is put into the document's body, and the next case searches the whole document.
afterEach(() => document.body.replaceChildren());

// Each row gives the typed text, the number of Enters and the tag expected on the note. "proj"
// finds "project" by its beginning, while "new" matches nothing and is only ticked by the first
// Enter.
it.each([
  ["proj", 1, "project"],
  ["a", 1, "a"],
  ["new", 1, null],
  ["new", 2, "new"],
])("takes the tag that %j means at Enter (%i×), and makes no new one at the first", async (typed, times, added) => {
  const listTagsWithCounts = async () => ["project", "a"].map((tag) => ({ tag, count: 1 }));
  const tags = () => ({ listTagsWithCounts, getCachedTagRegistry: () => ({}) }) as never;
  onTestFinished(installEditorServices({ tags }));
  const { data, text } = await openTestVault({ "A.md": "Text.\n" });
  const id = await data.create("note", { title: "B", tags: ["b"] }, "Text.", "");
  showBulkTagDialog({ files: [{ id, tags: ["b"] }], skipped: 0, data });
  // The known tags arrive later than the dialog. Before that "proj" would match nothing and count
  // as a new tag.
  await vi.waitUntil(() => document.body.textContent!.includes("Add tags · 2"));
  const input = document.querySelector<HTMLInputElement>("input[type=search]")!;
  input.value = typed;
  input.dispatchEvent(new Event("input"));
  for (let time = 0; time < times; time += 1) input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  if (added === null) {
    expect(document.querySelector<HTMLInputElement>("[data-bulk-tag-create]")!.checked).toBe(true);
    expect(document.querySelector("[data-bulk-tag=new]")).toBeNull();
  } else await vi.waitUntil(() => document.querySelector(`[data-bulk-tag="${added}"]`));
  // Where nothing may be added, the file is searched for "new", which must not be in it.
  expect((await text("B.md"))!.includes(added ?? "new")).toBe(added !== null);
});
