import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startStandIn } from "../../dev/ai-provider/server";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/** One grey dot. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==",
  "base64",
);
const STRUCTURED = {
  "@type": "Recipe",
  name: "Flatbread",
  image: "/bread.png",
  recipeIngredient: ["1 lb flour", "salt"],
  recipeInstructions: ["Bake at 350°F."],
};
const READ_BY_MODEL = { name: "Onion soup", recipeIngredient: ["2 onions"], recipeInstructions: ["Fry them."] };

it("takes a recipe with its picture off a page, and has a model read a page that only has text", async () => {
  // The model gives this one answer whatever it is asked. "Fry them." can therefore only come from
  // the model, since the soup page itself says "Fry two onions."
  const web = await startStandIn({
    answer: () => ({ steps: [{ text: JSON.stringify(READ_BY_MODEL) }] }),
    pages: {
      "https://food.example/bread": {
        type: "text/html",
        body: `<script type="application/ld+json">${JSON.stringify(STRUCTURED)}</script>`,
      },
      "https://food.example/bread.png": { type: "image/png", body: PICTURE },
      "https://food.example/soup": { type: "text/html", body: "<main>Fry two onions.</main>" },
    },
  });
  onTestFinished(() => web.close());
  const app = await Application.start({ files: { "Plan.md": "" }, env: { QUIMBEL_STAND_IN: web.origin } });
  const { page } = app;
  await pickVault(page);
  await page.getByRole("treeitem").first().waitFor();
  const openAddress = async (address: string) => {
    await page.keyboard.press("Control+k");
    await page.keyboard.type("import a recipe");
    await page.getByRole("option", { name: "Import a recipe from the web" }).click();
    await page.getByLabel("Page address").fill(address);
    await page.keyboard.press("Enter");
  };
  const recipe = (title: string) => readFile(path.join(app.vault, `recipes/${title}.md`), "utf8");

  await openAddress("food.example/bread");
  // A pound is about 453.6 g and is shown as 455, so conversion is on at first. Unchecking it
  // keeps "1 lb flour" and "350°F" as the page had them.
  await page.getByRole("cell", { name: "455" }).waitFor();
  await page.getByLabel("Convert units").uncheck();
  await page.getByRole("button", { name: "Create recipe" }).click();
  await page.locator(".cm-line", { hasText: "Bake at 350°F." }).waitFor();
  // With an empty folder the default "" makes the match below fail plainly. The page's PNG is
  // expected as a .jpg.
  const [picture = ""] = await readdir(path.join(app.vault, "assets"));
  expect(picture).toMatch(/^recipe-flatbread-\w{8}\.jpg$/);
  expect(await recipe("Flatbread")).toContain(`image: ${picture}\n`);
  expect(await recipe("Flatbread")).toContain("- 1 lb flour\n");

  await page.keyboard.press("Control+k");
  await page.keyboard.type("api key");
  await page.getByRole("option", { name: /Settings: AI/ }).click();
  await page.getByLabel("Anthropic", { exact: true }).fill("any");
  await page.keyboard.press("Tab");
  await openAddress("food.example/soup");
  await page.getByRole("button", { name: "Extract with AI…" }).click();
  await expect.poll(() => page.getByLabel("Recipe text").inputValue()).toBe("Fry two onions.");
  await page.getByRole("button", { name: "Extract", exact: true }).click();
  await page.getByText("Extracted by AI — check quantities").waitFor();
  await page.getByRole("button", { name: "Create recipe" }).click();
  await page.locator(".cm-line", { hasText: "Fry them." }).waitFor();
  expect(await recipe("Onion soup")).toContain("sourceUrl: https://food.example/soup\n");
});
