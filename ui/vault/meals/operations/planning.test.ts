/*
 * Checks the life of meals through the data layer: planning, moving, extras, ratings, and how
 * often a recipe counts as cooked. It also covers what private notes may tell others, and notes
 * written without an id. Each test opens its own vault into the shared variable, and the hook
 * shuts it down. Expectations come from the index, from the files' text, or from both.
 */
import { afterEach, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../../data-layer/test-vault";

let vault: TestVault;
afterEach(() => vault.data.shutdown());

/**
 * The header lines go into the front matter and must end with a line break, or the closing dashes
 * would join the last one.
 */
const pancakes = (header = "") => `---\nid: p\ntype: recipe\ntitle: Pancakes\nservings: 4\n${header}---\n\n- 2 eggs\n`;
const week = { from: "2026-05-04", to: "2026-05-10" };

it("plans meals, moves them and reads their names back", async () => {
  vault = await openTestVault({ "recipes/Pancakes.md": pancakes() });
  const { data, text, paths } = vault;
  // The servings aren't given, so the recipe's 4 are expected below, and the slot comes back in
  // the settings' spelling.
  const dinner = await data.planMeal({ date: "2026-05-04", slot: "Dinner", recipeId: "p", extras: ["cream"] });
  const lunch = await data.planMeal({ date: "2026-05-05", slot: "lunch", leftoversOf: dinner });
  // Runs of blanks shrink to one, and the dot inside the text must not be taken for the one that
  // parts slot and name in a title.
  const out = await data.planMeal({ date: "2026-05-06", text: "  Out ·  with Ann " });
  expect(data.listMeals(week)).toMatchObject([
    { id: dinner, label: "Pancakes", kind: "recipe", slot: "dinner", servings: 4, extrasCount: 1, status: "planned" },
    { id: lunch, label: "Leftovers · Pancakes", kind: "leftovers", leftoversTitle: "Pancakes", servings: null },
    { id: out, label: "Out · with Ann", kind: "note", slot: "" },
  ]);
  // Both changes count, though neither waits for the other.
  await Promise.all([
    data.updateMeal(out, { date: "2026-05-08" }),
    data.updateMeal(out, { text: "At a/b", slot: "x" }),
  ]);
  expect(data.listMeals(week).at(-1)).toMatchObject({ date: "2026-05-08", slot: "x", label: "At a/b" });
  // Null removes the servings, unlike leaving them out. The file's name follows the new date.
  await data.updateMeal(dinner, { date: "2026-05-09", servings: null });
  expect(await paths()).toContain("meals/2026-05-09 dinner · Pancakes.md");
  expect(await text("meals/2026-05-09 dinner · Pancakes.md")).not.toContain("servings");

  expect(await data.readMealExtras(dinner)).toEqual(["cream"]);
  await data.updateMealExtras(dinner, ["cream", "bread", "tea"]);
  // The last argument is the list that the caller started from. Against ["cream"] it adds only
  // tea, so the bread, which it never saw, stays.
  await data.updateMealExtras(dinner, ["cream", "tea"], "test", ["cream"]);
  expect(await data.readMealExtras(dinner), "others wrote the bread and the tea meanwhile").toEqual([
    "cream",
    "tea",
    "bread",
  ]);
  await data.rateMeal(dinner, { rating: 4, note: "More salt" });
  // The second note looks like a list item. It has to land under its own heading, or it would
  // count as an extra.
  await data.rateMeal(dinner, { rating: 4, note: "- less garlic" });
  await data.updateMealExtras(dinner, ["jam"]);
  expect(data.listMeals(week).at(-1)).toMatchObject({ rating: 4, extrasCount: 1 });
  expect(await text("meals/2026-05-09 dinner · Pancakes.md")).toMatch(
    /- jam\n\nMore salt\n\n## Notes\n\n- less garlic\n$/,
  );
});

it("tells nobody else what a private recipe is called, by meals, leftovers, menus or shopping lists", async () => {
  vault = await openTestVault({
    "recipes/Cake.md": "---\nid: c\ntype: recipe\ntitle: Surprise cake\nprivate: true\n---\n\n- 2 eggs\n",
    "recipes/Pancakes.md": pancakes(),
  });
  const { data, fs } = vault;
  const cake = await data.planMeal({ date: "2026-05-04", recipeId: "c", extras: ["candles"] });
  // Leftovers carry the name of their dish, so they could give the cake away as well.
  await data.planMeal({ date: "2026-05-05", leftoversOf: cake });
  await data.saveWeekAsMenu(week, "Birthday");
  const list = await data.generateShoppingList(week);
  // In the order of the answers below. The last range is still empty at this point, so it must be
  // asked before the pancakes are planned.
  const needs = [
    week,
    { listId: list },
    { recipeId: "c" },
    { recipeId: "p" },
    { from: "2026-05-06", to: "2026-05-10" },
  ];
  expect(await Promise.all(needs.map((need) => data.tellsPrivateNeeds(need)))).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
  const later = await data.planMeal({ date: "2026-05-06", recipeId: "p" });
  expect(data.mayRead(data.getFile(later)!, "assistant")).toBe(true);
  // Looks at the whole text of each file that the assistant may read, front matter included.
  const readable = data.listFiles().filter((file) => data.mayRead(file, "assistant"));
  const told = readable.map(({ subdir, filename }) => fs.texts()[`${subdir}/${filename}`]).join("\n");
  // Makes sure that the list is among the readable files. Without this the next check could pass
  // on too little text.
  expect(told).toContain("candles");
  expect(told).not.toContain("Surprise");
  expect(readable.map(({ id }) => id)).toContain(list);

  // The meal itself isn't touched: it can't be read any more because its recipe has become
  // private.
  await data.update("p", { private: true });
  expect(data.mayRead(data.getFile(later)!, "assistant")).toBe(false);
});

it("plans a recipe that another program wrote", async () => {
  vault = await openTestVault({ "Soup.md": "---\ntype: recipe\nservings: 2\n---\n\n- 1 onion\n" });
  // The recipe has neither id nor title, so it goes by its path, and its name comes from the file.
  await vault.data.planMeal({ date: "2026-05-04", recipeId: "bare:Soup.md" });
  expect(vault.data.listMeals(week)).toMatchObject([{ recipeTitle: "Soup", servings: 2 }]);
});

// The last case names a note that exists but is a recipe, and there are no leftovers of a recipe.
it.each([
  [{ date: "2026-02-30", text: "x" }, "A meal needs a YYYY-MM-DD date"],
  [{ date: "2026-05-04", text: " " }, "A note meal needs some text"],
  [{ date: "2026-05-04", recipeId: "gone" }, "planMeal requires an existing recipe"],
  [{ date: "2026-05-04", leftoversOf: "p" }, "planMeal leftovers need an existing meal"],
])("refuses a meal that is none: %o", async (input, message) => {
  vault = await openTestVault({ "Pancakes.md": pancakes() });
  await expect(vault.data.planMeal(input)).rejects.toThrow(message);
  // The refusal must come before anything is written.
  expect(await vault.paths()).not.toContainEqual(expect.stringMatching(/^meals/));
});

it("takes back what marking a meal as cooked added, and nothing that somebody keeps by hand", async () => {
  // The 12 times and the date stand for what somebody wrote by hand, and must be there again at
  // the end of each undoing.
  vault = await openTestVault({ "Pancakes.md": pancakes("timesCooked: 12\nlastCooked: 2026-01-05\n") });
  const { data } = vault;
  const cooked = () => {
    const { timesCooked, lastCooked } = data.index.getNoteMeta("p")!.mealPlanning!;
    return [timesCooked, lastCooked];
  };
  const first = await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const second = await data.planMeal({ date: "2026-05-06", recipeId: "p" });
  // Both change the same recipe at once. If they didn't wait for each other, one count could be
  // lost and 13 would come out instead of 14.
  await Promise.all([data.setMealStatus(first, "cooked"), data.setMealStatus(second, "cooked")]);
  expect(await data.setMealStatus(second, "cooked")).toEqual({ recipeUpdated: false });
  expect(cooked()).toEqual([14, "2026-05-06"]);
  await data.setMealStatus(first, "planned");
  // The last date belongs to the second meal, which still counts, so only the number goes down.
  expect(cooked()).toEqual([13, "2026-05-06"]);
  expect(await data.setMealStatus(second, "skipped")).toEqual({ recipeUpdated: true });
  // No counted meal is left, so the date comes from what the meal noted when it was marked: the
  // day before all of them.
  expect(cooked()).toEqual([12, "2026-01-05"]);
  expect(data.listRecipeMeals("p").map(({ id }) => id)).toEqual([second, first]);

  await data.setMealStatus(second, "cooked");
  await data.updateMeal(second, { date: "2026-05-03" });
  expect(cooked(), "it was cooked on another day").toEqual([13, "2026-05-03"]);
  // Changes the status past the counting, as an edit by hand does. The meal keeps its mark of
  // having been counted, so marking it again adds nothing.
  await data.update(second, { mealStatus: "planned" });
  await data.setMealStatus(second, "cooked");
  expect(cooked(), "it was marked twice, and cooked once").toEqual([13, "2026-05-03"]);
  await data.delete_(second);
  expect(cooked(), "a deleted meal doesn't count").toEqual([12, "2026-01-05"]);
  // The second meal is the only note deleted here, so it is the first entry of the trash.
  await data.restoreTrashEntry((await data.listTrash())[0]!);
  expect(cooked()).toEqual([13, "2026-05-03"]);
});

it.each([
  ["others see", "Team/Pancakes.md", undefined],
  ["nobody else sees", "Pancakes.md", 1],
])("counts a private meal for a recipe that %s", async (_, path, times) => {
  // "Team" is a shared folder, so a count there would tell its members of the private meal.
  vault = await openTestVault({ [path]: pancakes() }, { listSharedFolders: async () => ["Team"] });
  const { data } = vault;
  const recipe = () => data.index.getNoteMeta("p")!.mealPlanning;
  const dinner = await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  await data.update(dinner, { private: true });
  expect(await data.setMealStatus(dinner, "cooked")).toEqual({ recipeUpdated: times === 1 });
  await data.updateMeal(dinner, { date: "2026-05-05" });
  // When the recipe isn't counted, the move must not add a date either, so both values are
  // undefined.
  expect([recipe()?.timesCooked, recipe()?.lastCooked]).toEqual([times, times && "2026-05-05"]);
  expect(data.listMeals(week)).toMatchObject([{ status: "cooked" }]);
  await data.setMealStatus(dinner, "planned");
  // Going from 1 to none removes the field instead of writing 0, so both cases end alike.
  expect(recipe()?.timesCooked).toBeUndefined();
});

it("knows meals, menus and lists that other programs wrote, and leaves them as they are until they change", async () => {
  const files = {
    "Soup.md": "---\ntype: recipe\nservings: 2\n---\n\n## Ingredients\n\n- 2 eggs\n",
    "Dinner.md": "---\ntype: meal\ndate: 2026-05-04\nslot: dinner\n---\n",
    "Week.md": "---\ntype: menu\n---\n- Day 1 · dinner: [[Soup]]\n",
    "Shop.md": "---\ntype: shopping-list\n---\n",
  };
  vault = await openTestVault(files);
  const { data, fs } = vault;
  expect(data.listMeals(week)).toMatchObject([{ id: "bare:Dinner.md", slot: "dinner" }]);
  expect(data.listMenus()).toMatchObject([{ id: "bare:Week.md" }]);
  expect(data.listShoppingLists()).toMatchObject([{ id: "bare:Shop.md" }]);
  expect(await data.getRecipeView("bare:Soup.md")).toMatchObject({ title: "Soup", servings: 2 });
  expect(await data.applyMenu("bare:Week.md", "2026-06-01", { dryRun: true })).toMatchObject({ toCreate: 1 });
  // Reading and a dry run write nothing, so the files are still the same to the letter.
  expect(fs.texts()).toMatchObject(files);
  await data.setMealStatus("bare:Dinner.md", "cooked");
  // The first real change gives the note an id of its own in place of the one made from its path.
  expect(data.listMeals(week)).toMatchObject([{ id: "id-1", status: "cooked" }]);
  await data.addRecipeToShoppingList("bare:Shop.md", "bare:Soup.md");
  expect((await data.get("bare:Shop.md"))?.content).toContain("2 eggs");
});

it("counts every time that a dish of many years was cooked", async () => {
  const meal = (_: unknown, at: number) => {
    // Just the first file is planned. All share one day, so the status alone decides that it comes
    // last.
    const status = at === 0 ? "planned" : "cooked";
    return [`${at}.md`, `---\ntype: meal\ndate: 2026-05-04\nrecipe: p\nmealStatus: ${status}\n---\n`];
  };
  vault = await openTestVault({
    "Pancakes.md": pancakes(),
    ...Object.fromEntries(Array.from({ length: 120 }, meal)),
  });
  const meals = vault.data.listRecipeMeals("p");
  expect([meals.length, meals.at(-1)?.status]).toEqual([120, "planned"]);
});

it("marks a meal whose recipe is locked, and leaves the recipe alone", async () => {
  const locked = "---\nid: s\ntype: recipe\ntitle: Secret\nlocked: 1\nlockedKey: k\n---\nsealed\n";
  vault = await openTestVault({ "Secret.md": locked });
  const { data, text } = vault;
  const dinner = await data.planMeal({ date: "2026-05-04", recipeId: "s" });
  expect(await data.setMealStatus(dinner, "cooked")).toEqual({ recipeUpdated: false });
  await data.updateMeal(dinner, { date: "2026-05-05" });
  expect(data.listMeals(week)).toMatchObject([{ status: "cooked", date: "2026-05-05", recipeTitle: "Secret" }]);
  // Sets the mark of a counted meal by hand, as if the recipe had been locked after counting it.
  await data.reviseNote(dinner, "test", () => ({ fields: { cookedAfter: "never" } }));
  await data.setMealStatus(dinner, "planned");
  // The count in a locked recipe can't be taken back. The mark has to stay, or the meal would be
  // counted a second time later.
  expect((await data.get(dinner))?.customProperties, "the recipe still counts it").toMatchObject({
    cookedAfter: "never",
  });
  expect(await text("Secret.md")).toBe(locked);
});
