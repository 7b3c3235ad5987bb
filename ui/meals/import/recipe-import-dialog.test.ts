// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { vaultWith } from "../../editor/kit/test-editor";
import type { RecipeDraft } from "../../vault/meals/contracts/recipe-draft";
import { buildRecipeImportDraft } from "../../vault/meals/operations/recipe-import/structured-recipe";
import { type RecipeImportData, showRecipeImportDialog } from "./recipe-import-dialog";

it("creates no recipe when it is cancelled while the picture is being fetched", async () => {
  const draft = buildRecipeImportDraft({ name: "Soup", recipeIngredient: ["2 onions"] }, {});
  const importRecipe = vi.fn(async () => "soup");
  const data = { previewRecipeImport: () => draft, importRecipe } as unknown as RecipeImportData;
  // Handed out of the promise so that the test decides when the picture arrives.
  let finish: (fetched: RecipeDraft) => void = () => {};
  const picture = new Promise<RecipeDraft>((resolve) => {
    finish = resolve;
  });
  const result = showRecipeImportDialog({ draft, data, localizeImage: () => picture });
  const press = (name: string) =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name)!.click();

  // The order is the point of the test: the first click leaves the dialog waiting for the picture,
  // the second closes it, and only then does the picture come.
  press("Create recipe");
  press("Cancel");
  finish(draft);

  expect(await result).toBeNull();
  // Gives the interrupted saving time to run on. Without this pause, the next line could pass
  // before a late import had its chance.
  await new Promise((resolve) => setTimeout(resolve));
  expect(importRecipe).not.toHaveBeenCalled();
});

it("stores a photo once, however often the recipe has to be saved", async () => {
  const draft = buildRecipeImportDraft({ name: "Soup", recipeIngredient: ["2 onions"] }, {});
  const saveAsset = vi.fn(async () => {});
  const vault = vaultWith({ saveAsset, resolveAssetPath: async () => null, listAssets: async () => [] });
  // The first import fails after the photo has been stored, and the second succeeds.
  const importRecipe = vi.fn(async () => "soup").mockRejectedValueOnce(new Error("The disk is full."));
  const data = { ...vault, previewRecipeImport: () => draft, importRecipe } as unknown as RecipeImportData;
  const photo = { blob: new Blob(["x"], { type: "image/png" }), filename: "soup.png" };
  // The draft passes through unchanged, so the photo is the only picture that can reach saveAsset.
  const result = showRecipeImportDialog({ draft, data, photo, localizeImage: async (each) => each });
  const save = () =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Create recipe")!;
  const keep = [...document.querySelectorAll("label")].find(({ textContent }) =>
    textContent?.startsWith("Keep the photo"),
  );
  // Set without an event, as the dialog reads the box only when it saves.
  keep!.querySelector("input")!.checked = true;
  save().click();
  // The button is disabled while saving, and a click would do nothing. It is enabled again in the
  // same step that shows this message.
  await vi.waitFor(() => expect(document.body.textContent).toContain("The disk is full."));
  save().click();
  expect(await result).toBe("soup");
  // Two tries, one stored file: the second must reuse the first one's photo.
  expect(saveAsset).toHaveBeenCalledOnce();
});
