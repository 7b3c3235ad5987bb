import { expect, it } from "vitest";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { READ_TOOLS } from "../tools/read-tools";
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

it("names files of other programs by their titles, but none that are private or locked", async () => {
  const { data } = await openTestVault({
    "Plan.md": "Words",
    "Home/Notes.md": "Words",
    "Work/Notes.md": "---\nid: notes\ntitle: Notes\n---\nWords",
    "Hidden.md": "---\nprivate: true\n---\nX",
    "Locked.md": "---\nid: locked\ntitle: Locked\nlocked: 1\nlockedKey: k\n---\nX",
  });
  const resolve = READ_TOOLS.find(({ name }) => name === "resolve_title")!;
  const context = { data: createVaultAssistantData(data) } as Parameters<typeof resolve.execute>[1];
  expect(await resolve.execute({ title: "Plan" }, context)).toBe("bare:Plan.md");
  expect(await resolve.execute({ title: "Notes" }, context)).toMatch(
    /notes \(in Work\)[\s\S]*bare:Home\/Notes.md \(in Home\)/,
  );
  for (const title of ["Hidden", "Locked"]) expect(await resolve.execute({ title }, context)).toMatch(/^No note/);
  await data.shutdown();
});
