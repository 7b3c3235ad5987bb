/*
 * Drives the running application through its pages to plan meals, shop for them, and scale and
 * cook a recipe. Both tests begin with openPancakes, which gives the vault one recipe, and then
 * compare what the page shows with what lies on the disk. Reads of files that are about to change
 * are polled, because a press returns before its file is written. A plain expect stands where a
 * file must have stayed as it was.
 */
import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { Application } from "./application";

/**
 * The numbers carry both tests: 200 g for 4 servings makes 600 g for three planned meals and 400 g
 * for 8 servings. The timer of step 2 is short enough for a test to wait until it ends.
 */
const PANCAKES = `---
id: pancakes
title: Pancakes
type: recipe
servings: 4
---
## Ingredients

- 200 g flour
- 2 eggs

## Method

1. Whisk flour and eggs.
2. Simmer for 2 seconds.
3. Serve.
`;

async function openPancakes(): Promise<Application> {
  const application = await Application.visit({ "Pancakes.md": PANCAKES });
  await application.page.getByRole("treeitem", { name: "Pancakes" }).waitFor();
  return application;
}

it("plans meals with few presses, moves one, and shops for them without losing what was written", async () => {
  const application = await openPancakes();
  const { page } = application;
  // The folder may not exist before its first file is written, so a failed read counts as empty
  // and a poll can go on.
  const filesIn = (folder: string) => readdir(path.join(application.vault, folder)).catch(() => []);
  await page.getByRole("button", { name: "Meals", exact: true }).click();
  await page.locator(".meal-cell").first().waitFor();
  // One date per cell, in page order. The move by ArrowRight further down needs entries 3 and 4 to
  // be neighbouring days.
  const days = await page.locator(".meal-cell").evaluateAll((cells) => cells.map((cell) => cell.dataset["date"]!));
  const cell = (day: number, slot: string) => page.locator(`.meal-cell[data-date="${days[day]}"][data-slot="${slot}"]`);
  // Typing is not counted. Three meals at three presses each and two for the list make 11, which
  // leaves four to spare below the limit of 15.
  let presses = 0;
  const press = async (name: string) => {
    presses += 1;
    await page.getByRole("button", { name, exact: true }).click();
  };
  for (const [day, slot] of [
    [1, "dinner"],
    [2, "lunch"],
    [3, "dinner"],
  ] as const) {
    presses += 1;
    await cell(day, slot).locator(".meal-add").click();
    await page.getByRole("searchbox", { name: "Search recipes" }).fill("panc");
    presses += 1;
    await page.getByRole("listbox", { name: "Recipe" }).getByRole("option").click();
    await press("Plan meal");
    await cell(day, slot)
      .getByRole("button", { name: /^Pancakes/ })
      .waitFor();
  }
  await press("Shopping list");
  await press("Create list");
  expect(presses).toBeLessThanOrEqual(15);
  // Beside it lies the file that it is written from.
  await expect.poll(async () => (await filesIn("shopping")).join()).toMatch(/^[^,]+\.md$/);
  const list = `shopping/${(await filesIn("shopping"))[0]}`;
  await expect.poll(() => application.read(list)).toMatch(/- \[ \] 600 g flour/);
  const text = (await application.read(list))!;

  // One is moved by mouse, and one by keys; both keep their place among the files.
  const meal = cell(1, "dinner").locator(".meal-card");
  await meal.dragTo(cell(4, "lunch"));
  await cell(4, "lunch").locator(".meal-card:focus, .meal-card").waitFor();
  await cell(3, "dinner").locator(".meal-card").focus();
  await page.keyboard.press("Control+Shift+ArrowRight");
  await cell(4, "dinner").locator(".meal-card:focus").waitFor();
  // The dragged meal went to lunch and the other to dinner of the same day, so two file names
  // carry that date.
  await expect.poll(async () => (await filesIn("meals")).filter((name) => name.includes(days[4]!))).toHaveLength(2);

  // With flour ticked and candles added by hand, eggs and candles remain, which are the "2 to
  // buy". Regenerating has to keep both edits.
  const shopped = text.replace("[ ] 600 g", "[x] 600 g").trimEnd();
  await writeFile(path.join(application.vault, list), `${shopped}\n\n- [ ] candles\n`);
  await page.getByRole("tab", { name: "Shopping" }).click();
  await page.getByText("2 to buy").waitFor();
  await page.getByRole("button", { name: /^Regenerate/ }).click();
  await page.getByText(/^Regenerated/).waitFor();
  await expect.poll(() => application.read(list)).toMatch(/\[x\] 600 g flour[\s\S]*## Extra[\s\S]*\[ \] candles/);
});

it("scales a recipe without touching its file, and leads back to the step whose timer rang", async () => {
  const application = await openPancakes();
  const { page } = application;
  await page.getByRole("treeitem", { name: "Pancakes" }).click();
  // Four presses on top of 4 servings make 8, which doubles 200 g to 400 g.
  for (let more = 0; more < 4; more += 1) await page.getByRole("button", { name: "More servings" }).click();
  await page.getByText("400 g flour").waitFor();
  expect(await application.read("Pancakes.md")).toBe(PANCAKES);
  await page.getByRole("button", { name: "Save scaled copy" }).click();
  await expect.poll(() => application.read("recipes/Pancakes (8 servings).md")).toContain("scaledFrom: pancakes");

  await page.getByRole("region", { name: "Recipe" }).getByRole("button", { name: "Cook", exact: true }).click();
  await page.getByText("Step 1 of 3").waitFor();
  await page.getByText("was 200 g").waitFor();
  // ArrowRight goes to step 2, t starts its timer, and Space goes on to step 3, so the timer rings
  // while another step is shown.
  for (const key of ["ArrowRight", "t", "Space"]) await page.keyboard.press(key);
  await page.getByText("Step 3 of 3").waitFor();
  await page.getByRole("button", { name: "Go to step 2" }).click();
  await page.getByRole("button", { name: "2 seconds timer: 0:00, done" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("region", { name: "Cook mode" }).waitFor({ state: "detached" });
  expect(await application.read("Pancakes.md")).toBe(PANCAKES);

  // What nobody scaled follows the recipe.
  await page.getByRole("button", { name: "Reset" }).click();
  // Reset has dropped the scaling, so the 6 servings written here have to reach the page.
  await writeFile(path.join(application.vault, "Pancakes.md"), PANCAKES.replace("servings: 4", "servings: 6"));
  await page.getByRole("group", { name: "Servings" }).getByText("6", { exact: true }).waitFor();
  expect(await page.getByText("Scaled ingredients").count()).toBe(0);
});
