// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { RecipeDraft } from "../contracts/recipe-draft";
import { buildRecipeImportDraft } from "../operations/recipe-import/structured-recipe";
import { showRecipeImportDialog } from "./recipe-import-dialog";

it("creates no recipe when it is cancelled while the picture is being fetched", async () => {
  const draft = buildRecipeImportDraft({ name: "Soup", recipeIngredient: ["2 onions"] }, {});
  const data = { previewRecipeImport: () => draft, importRecipe: vi.fn(async () => "soup"), update: vi.fn() };
  let finish: (fetched: RecipeDraft) => void = () => {};
  const picture = new Promise<RecipeDraft>((resolve) => {
    finish = resolve;
  });
  const result = showRecipeImportDialog({ draft, data, localizeImage: () => picture });
  const press = (name: string) =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name)!.click();

  press("Create recipe");
  press("Cancel");
  finish(draft);

  expect(await result).toBeNull();
  await new Promise((resolve) => setTimeout(resolve));
  expect(data.importRecipe).not.toHaveBeenCalled();
});
