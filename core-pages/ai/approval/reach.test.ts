import { expect, it } from "vitest";
import type { AssistantToolContext } from "../../../ui/ai/assistant/contracts";
import type { SearchReply } from "../../../ui/search/engine/options";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createVaultAssistantData } from "../context/vault-data";
import { ASSISTANT_TOOLS } from "../tools/tool-sets";
import { isReadByOthers } from "./reach";

const replace = (find: string, replace: string) => [{ op: "body_replace", find, replace }];
const board = (id: string) => ({ id, nodes: [], edges: [] });
const recipe = { name: "Soup", recipeIngredient: ["leek"], recipeInstructions: ["Boil."] };

it.each<[string, object, boolean]>([
  ["create_note", { title: "New" }, false],
  ["create_note", { title: "New", subdir: "Team old" }, false],
  ["create_note", { title: "New", subdir: "Team" }, true],
  ["create_note", { title: "New", subdir: "/team//Plans/" }, true],
  ["create_note", { title: "New", type: "Recipe" }, true],
  // Links in shared notes follow other names, and name the folder where two notes have one.
  ["create_note", { title: "Diary", subdir: "Rain" }, true],
  ["create_note", { title: "Diary.", subdir: "Rain" }, true],
  ["update_note", { id: "diary", body: "# Monday\nRain" }, false],
  ["update_note", { id: "plan", body: "Rain" }, true],
  ["update_note", { id: "diary", title: "Rain" }, true],
  ["update_note", { id: "diary", body: "# Rain\nSun" }, true],
  ["update_note", { id: "trip", title: "Rain" }, false],
  ["update_note", { id: "trip", title: "Plan" }, true],
  ["update_note", { id: "trip", body: "# Rain\nSea" }, false],
  ["update_canvas", board("diary"), false],
  ["update_canvas", board("plan"), true],
  ["vault_action", { filter: "", operations: replace("Sun", "Rain") }, false],
  ["vault_action", { filter: "", operations: replace("Dig", "Rain") }, true],
  ["vault_action", { filter: "", operations: replace("Monday", "Rain") }, true],
  ["vault_action", { filter: "Diary", operations: [{ op: "frontmatter_set", field: "title", value: "Rain" }] }, true],
  ["move_notes", { ids: ["diary"], target_folder: "Team" }, true],
  ["import_recipe", { recipe }, true],
])("knows what others get to read: %s %j", async (name, input, expected) => {
  const { data: vault } = await openTestVault(
    {
      "Diary.md": "---\nid: diary\ntitle: Diary\n---\n# Monday\nSun",
      "Trip.md": "---\nid: trip\ntitle: Trip\n---\n# Coast\nSea",
      "Packing.md": "---\nid: packing\ntitle: Packing\n---\nSee [[Trip#Coast]]",
      "Team/Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig as in [[Diary]]",
    },
    { settings: { get: (key: string) => (key === "mealPlanning.recipeFolder" ? "Team/Recipes" : undefined) } },
  );
  const search = async (query: string) => {
    const results = vault.listFiles().filter(({ title }) => title.includes(query));
    return { results, total: results.length } as unknown as SearchReply;
  };
  const data = { ...createVaultAssistantData(vault, () => ["Team"]), search };
  const context: AssistantToolContext = { data, workspaceContext: { kind: "personal" }, sessionId: "tab" };
  const tool = ASSISTANT_TOOLS.find((each) => each.name === name)!;
  const preparation = (await tool.prepare?.(input as never, context)) ?? {};
  expect(isReadByOthers(preparation, data)).toBe(expected);
  expect(expected && preparation.skipConfirmation === true).toBe(false);
  await vault.shutdown();
});
