import { expect, it } from "vitest";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createVaultAssistantData } from "./vault-data";

it("offers recipes of notes and files, but none that are private or locked", async () => {
  const { data } = await openTestVault({
    "Soup.md": "---\nid: soup\ntitle: Soup\ntype: recipe\n---\nLeek",
    "in/Cake.md": "---\ntype: recipe\n---\nFlour",
    "Text.md": "---\nid: text\ntitle: Text\n---\nWords",
    "Words.md": "Words",
    "Secret.md": "---\nid: secret\ntitle: Secret\ntype: recipe\nprivate: true\n---\nX",
    "Hidden.md": "---\ntype: recipe\nprivate: true\n---\nX",
    "Locked.md": "---\nid: locked\ntitle: Locked\ntype: recipe\nlocked: 1\nlockedKey: k\n---\nX",
  });
  expect(data.listAllMeta().map(({ id }) => id)).toContain("locked");
  const recipes = createVaultAssistantData(data).meals.getRecipes();
  expect([...recipes].map(([id, { title }]) => [id, title])).toEqual([
    ["soup", "Soup"],
    ["bare:in/Cake.md", "Cake"],
  ]);
  await data.shutdown();
});
