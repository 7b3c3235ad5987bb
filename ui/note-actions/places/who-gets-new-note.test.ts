import { expect, it, onTestFinished } from "vitest";
import { installEditorServices } from "../../editor/kit/services";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { whoGetsNewNote } from "./who-gets-new-note";

it.each([
  ["recipes", "Everybody with whom “Recipes” is shared gets it."],
  ["Recipes/Soups/New", "Everybody with whom “Recipes” is shared gets it."],
  ["Recipes of others", null],
  ["team", null],
])("says who gets a new note of the folder %s", async (folder, expected) => {
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Recipes", "Team"] }));
  const { data } = await openTestVault({ "Recipes/Soup.md": "", "Team/Plan.md": "", "team/Own.md": "" });
  expect(await whoGetsNewNote(data, folder)).toBe(expected);
});
