/*
 * Checks which shared folder whoGetsNewNote names for a path, both for folders that one shares
 * oneself and for those mounted from others.
 */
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
  // “team” stands beside the shared “Team”. It passes the comparison without letter case, but in
  // the tree the exact name wins, and that folder isn't shared: hence null.
  const { data } = await openTestVault({ "Recipes/Soup.md": "", "Team/Plan.md": "", "team/Own.md": "" });
  expect(await whoGetsNewNote(data, folder)).toBe(expected);
});

it("says it in somebody else's folder, too", async () => {
  const { data } = await openTestVault({ "Family/Plan.md": "" });
  const workspacePolicy = { ...data.workspacePolicy, roots: [{ localMountPath: "Family" }] };
  const member = { workspacePolicy, listFolderTree: () => data.listFolderTree() } as unknown as typeof data;
  expect(await whoGetsNewNote(member, "Family")).toBe("Everybody with whom “Family” is shared gets it.");
});
