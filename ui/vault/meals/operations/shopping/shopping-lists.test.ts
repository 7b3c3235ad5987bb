/*
 * Tests shopping lists from end to end, on a vault built from a map of file names to Markdown. The
 * first tests plan meals and look at the merged lines through linesFor. The later ones generate a
 * list, edit its text as a person would with reviseNote, then regenerate it or add a recipe and
 * compare the Markdown. Several regenerate twice, because a second run without changes must move
 * nothing.
 */
import { afterEach, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../../../data-layer/test-vault";
import { defaultShoppingListTitle } from "./shopping-lists";

/**
 * Each test that opens a vault must assign it here and not to a variable of its own, since this is
 * the one that is shut down afterwards.
 */
let vault: TestVault;
afterEach(() => vault.data.shutdown());

const week = { from: "2026-05-04", to: "2026-05-10" };
/**
 * Answers every key with the same object, which is enough for code that asks for "mealPlanning".
 */
const settings = (mealPlanning: object) => ({ settings: { get: () => mealPlanning } });

/**
 * Returns a map with one file, so that several recipes can be spread into one vault. The file is
 * named after the title, so recipes in the same vault need different titles.
 */
function recipe(id: string, title: string, lines: readonly string[], header = "servings: 4") {
  // Only the start of each entry gets a dash. An entry with a line break, such as "Sauce:\n  -
  // oil", brings its own nested item.
  const items = lines.map((line) => `- ${line}\n`).join("");
  return {
    [`${title}.md`]: `---\nid: ${id}\ntype: recipe\ntitle: ${title}\n${header}\n---\n\n## Ingredients\n\n${items}`,
  };
}

/** Plans one meal of each recipe and gives the lines of their list. */
async function linesFor(files: Record<string, string>, recipeIds: readonly string[], mealPlanning: object = {}) {
  // Recipe names are turned off so that the texts hold nothing but the ingredients. A test can
  // still override this.
  vault = await openTestVault(files, settings({ shoppingProvenance: false, ...mealPlanning }));
  const { data } = vault;
  // The recipe id serves as the slot, which gives each meal of the day a slot of its own.
  for (const recipeId of recipeIds) await data.planMeal({ date: week.from, slot: recipeId, recipeId });
  const { sections, summary } = await data.buildShoppingList(data.listMeals(week));
  return { lines: sections.flatMap(({ items }) => items.map(({ text }) => text)), sections, summary };
}

// Each row holds the lines of recipe A, those of recipe B and the merged result. "Sauce:" is
// missing from the result of its row because it only labels what stands below it.
it.each([
  ["adds amounts", ["200 g flour"], ["100 g flour"], ["300 g flour"]],
  ["adds what is measured in several units", ["1 cup milk"], ["100 ml milk"], ["335 ml milk"]],
  ["keeps what has no amount apart", ["salt"], ["salt, to taste"], ["salt", "salt, to taste"]],
  ["takes words for the same in whichever case", ["Salt and pepper"], ["salt and pepper"], ["Salt and pepper"]],
  ["counts things", ["1 onion"], ["1 onion"], ["2 onions"]],
  ["buys what stands below another", ["Sauce:\n  - oil"], ["1 leek\n  - 1 lemon"], ["oil", "1 leek", "1 lemon"]],
  ["leaves the plurals of other languages alone", ["2 Eier"], ["3 Eier"], ["5 Eier"]],
  ["keeps ingredients of any script", ["200 г муки", "яйца"], ["100 г муки", "🌶"], ["300 г муки", "яйца", "🌶"]],
  ["is optional only when it always is", ["1 lime (optional)"], ["1 lime"], ["2 limes"]],
  ["buys as much as may be needed", ["2-3 eggs"], ["1 egg"], ["4 eggs"]],
])("%s", async (_, first, second, expected) => {
  const { lines } = await linesFor({ ...recipe("a", "A", first), ...recipe("b", "B", second) }, ["a", "b"]);
  // Both sides are sorted, because these rows are about merging and not about the order of aisles.
  expect(lines.sort()).toEqual([...expected].sort());
});

// Pizza takes 2 batches of Dough, which makes 2 × 100 g flour. Dough asks for Pizza again, which
// is still open, so that line stays as "2 Pizza" with a warning. No recipe is called Gone, so its
// line is kept with the link.
it("puts in what recipes are made of, once around", async () => {
  const files = {
    ...recipe("a", "Pizza", ["2 [[Dough]]", "1 batch [[Gone]]"]),
    ...recipe("b", "Dough", ["100 g flour", "1 [[Pizza]]"]),
  };
  const { lines, summary } = await linesFor(files, ["a"]);
  expect(lines.sort()).toEqual(["1 batch Gone — see [[Gone]]", "2 Pizza", "200 g flour"]);
  expect(summary.warnings).toEqual(['Sub-recipe cycle detected at "Pizza"; the link was kept as text.']);
});

// Gochujang is found through an alias of a note that has neither title nor id. Salt is a staple,
// so it starts ticked, and its wish for the aisle "Extra" leads to "Other", as "Extra" is kept for
// what people add themselves.
it("sorts by aisle, and knows what people noted of their ingredients", async () => {
  const files = {
    ...recipe("a", "A", ["1 onion", "100 g gochujang", "1 tsp salt", "1 tin tuna"]),
    "Chilli paste.md": "---\ntype: ingredient\naliases: [Gochujang]\naisle: pantry\n---\n",
    "Salt.md": "---\nid: s\ntype: ingredient\ntitle: Salt\nstaple: true\naisle: Extra\n---\n",
  };
  const { sections } = await linesFor(files, ["a"], { staplesMode: "preChecked" });
  expect(sections.map(({ heading, items }) => [heading, items.map(({ text, checked }) => [text, checked])])).toEqual([
    ["Produce", [["1 onion", false]]],
    ["Meat and fish", [["1 tin tuna", false]]],
    ["Pantry", [["100 g gochujang", false]]],
    ["Other", [["1 tsp salt", true]]],
  ]);
});

it("makes a list again, and keeps every tick and every word that somebody wrote", async () => {
  vault = await openTestVault(recipe("p", "Pancakes", ["200 g flour", "2 eggs", "1 lemon"]));
  const { data, text } = vault;
  // Four servings need 200 g flour and the later meal for two needs 100 g, hence 300 g. The four
  // open items are flour, eggs, lemon and the jam.
  const dinner = await data.planMeal({ date: "2026-05-04", slot: "dinner", recipeId: "p", extras: ["jam"] });
  await data.planMeal({ date: "2026-05-06", slot: "dinner", recipeId: "p", servings: 2 });
  const id = await data.generateShoppingList(week);
  const path = "shopping/Shopping 4–10 May.md";
  const generated = (await text(path))!;
  expect(generated).toContain("- [ ] 300 g flour · *Pancakes*");
  expect(data.listShoppingLists()).toMatchObject([{ id, from: week.from, to: week.to, openCount: 4 }]);

  // Plays a person at work on the list: text before and after it, a ticked line with a remark, a
  // note nested below the lemon, an item of their own among the generated ones, and a section of
  // their own.
  await data.reviseNote(id, "test", (body) => ({
    body: `Market day!\n\n${body}- [ ] candles\n\nFor Ann.\n`
      .replace("[ ] 300 g flour", "[x] 300 g flour (type 405)")
      .replace(/(.*lemon.*)\n/, "$1\n  - the yellow ones\n- [ ] soap\n")
      .replace("## Extra", "## Hardware\n\n- [x] screws\n\n## Extra"),
  }));
  // Only the meal for two remains, so the flour must drop to 100 g while its tick and remark stay.
  await data.delete_(dinner);
  expect(await data.regenerateShoppingList(id)).toEqual({ added: 0, removed: 0, moved: 3 });
  const renewed = (await text(path))!;
  expect(renewed).toContain("- [x] 100 g flour (type 405) · *Pancakes*");
  expect(renewed).toMatch(/lemon.*\n {2}- the yellow ones\n/);
  // Everything written by hand that belongs to no generated line is gathered under "Extra", with
  // the person's own heading one level deeper. The jam stays too, although its meal was deleted.
  const extra =
    "- [ ] candles\n\nFor Ann.\n\nMarket day!\n\n- [ ] soap\n- [ ] jam · *Pancakes*\n\n### Hardware\n\n- [x] screws\n";
  expect(renewed.slice(renewed.indexOf("## Extra"))).toBe(`## Extra\n\n${extra}`);
  expect(await data.regenerateShoppingList(id)).toEqual({ added: 0, removed: 0, moved: 0 });
  // Splitting at the frontmatter fences leaves the body at index 2, so only the body has to be the
  // same.
  expect((await text(path))!.split("---\n")[2]).toBe(renewed.split("---\n")[2]);
  // The first list already has this title, so the second gets a number.
  const second = await data.generateShoppingList(week);
  expect(data.index.getNoteMeta(second)?.title).toBe("Shopping 4–10 May (2)");
});

it("takes in meals that are planned later, unless some were left out", async () => {
  vault = await openTestVault(recipe("p", "Pancakes", ["2 eggs"]), settings({ shoppingProvenance: false }));
  const { data } = vault;
  const first = await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const second = await data.planMeal({ date: "2026-05-05", recipeId: "p" });
  // Leftovers need no shopping for their recipe, but their extras do. This meal is in none of the
  // id lists below, yet its jam is expected wherever the meal it comes from was chosen.
  await data.planMeal({ date: "2026-05-05", leftoversOf: first, extras: ["jam"] });
  const [all, part, none] = await Promise.all(
    [[first, second], [first], []].map((mealIds) => data.generateShoppingList({ ...week, mealIds })),
  );
  // Planned only after the lists were made, so it can get in by regenerating alone. The list with
  // both meals chosen grows to 3 × 2 = 6 eggs; the one that left a meal out stays at 2.
  await data.planMeal({ date: "2026-05-06", recipeId: "p" });
  const linesOf = async (id: string) => {
    await data.regenerateShoppingList(id);
    return (await data.get(id))!.content.match(/(?<=- \[ \] ).*/g);
  };
  expect(await linesOf(all!)).toEqual(["6 eggs", "jam"]);
  expect(await linesOf(part!)).toEqual(["2 eggs", "jam"]);
  // A match without results gives null, so this expects no open item at all.
  expect(await linesOf(none!)).toBeNull();
});

// The meal file has no id in its frontmatter, so it is chosen by one made from its path. Marking
// it as cooked changes the note in between, and the list must still find it: losing the meal would
// change the counts.
it("finds the chosen meals again that had no id when they were chosen", async () => {
  vault = await openTestVault({
    ...recipe("p", "Pancakes", ["2 eggs"]),
    "Dinner.md": "---\ntype: meal\ndate: 2026-05-04\nrecipe: p\n---\n",
  });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-05", recipeId: "p" });
  const id = await data.generateShoppingList({ ...week, mealIds: ["bare:Dinner.md"] });
  await data.setMealStatus("bare:Dinner.md", "cooked");
  expect(await data.regenerateShoppingList(id)).toEqual({ added: 0, removed: 0, moved: 0 });
});

it("adds a recipe to a list and leaves all other lines where they are", async () => {
  // The "*" bullet and the lemon under "Extra" are there to show that lines the recipe doesn't
  // touch keep their exact form and place.
  const list = [
    "## Pantry",
    "",
    "- [ ] 200 g flour · *Cake*",
    "* [ ] onions from Ann",
    "",
    "## Extra",
    "",
    "- [ ] 1 lemon",
    "",
  ].join("\n");
  vault = await openTestVault({
    ...recipe("p", "Pancakes", ["200 g flour", "2 eggs", "1 lemon"]),
    "List.md": `---\nid: l\ntype: shopping-list\ntitle: List\n---\n${list}`,
  });
  const { data, text } = vault;
  // Eight servings of a recipe for four double it: 400 g flour join the 200 g that are there, and
  // 2 lemons and 4 eggs get sections of their own. The handwritten lemon is not counted in.
  await data.addRecipeToShoppingList("l", "p", 8);
  expect((await text("List.md"))!.split("---\n")[2]).toBe(
    list
      .replace("200 g flour · *Cake*", "600 g flour · *Cake, Pancakes*")
      .replace(
        "## Pantry",
        "## Produce\n\n- [ ] 2 lemons · *Pancakes*\n\n## Dairy\n\n- [ ] 4 eggs · *Pancakes*\n\n## Pantry",
      ),
  );
  // The list has no from and to, so there are no meals to make it from. The id of a recipe is
  // refused as if there were no such list.
  await expect(data.regenerateShoppingList("l")).rejects.toThrow("This list has no date range to regenerate from");
  await expect(data.regenerateShoppingList("p")).rejects.toThrow("Shopping list not found: p");
});

it("writes what a recipe adds as one list in its order, and names the recipe once", async () => {
  vault = await openTestVault({
    ...recipe("s", "Soup", ["1 onion", "2 carrots", "1 leek"]),
    "List.md": "---\nid: l\ntype: shopping-list\ntitle: List\n---\n",
  });
  const { data, text } = vault;
  // Adding the soup twice must double the amounts on the same lines, not repeat the lines or the
  // recipe's name.
  for (let time = 0; time < 2; time += 1) await data.addRecipeToShoppingList("l", "s");
  const lines = ["2 onions", "4 carrots", "2 leeks"].map((item) => `- [ ] ${item} · *Soup*`);
  expect(await text("List.md")).toContain(`## Produce\n\n${lines.join("\n")}\n`);
});

// Runs with and without recipe names, since a remark then stands behind different text.
it.each([true, false])("lets nobody buy twice what has a remark behind it (recipes named: %s)", async (named) => {
  const files = recipe("p", "Pancakes", ["200 g flour", "2 eggs", "salt", "rice"]);
  vault = await openTestVault(files, settings({ shoppingProvenance: named }));
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const id = await data.generateShoppingList(week);
  const remarks = { flour: " from Ann", eggs: ", large", salt: " (coarse)" };
  // Indents and ticks three lines and puts a remark behind each. Rice becomes "rice vinegar",
  // which is something else and so must not stand for the rice that is needed.
  await data.reviseNote(id, "test", (body) => ({
    body: body
      .replace(
        /- \[ \] (.*(flour|eggs|salt).*)/g,
        (_, text, name: keyof typeof remarks) => `  - [x] ${text}${remarks[name]}`,
      )
      .replace(/rice.*/, "rice vinegar"),
  }));
  const bought = (await data.get(id))!.content.match(/(?<=\[x\] ).*/g);
  expect(bought).toHaveLength(3);
  // The first run moves one line and the second none. The ticked lines must be the same after
  // both.
  for (const moved of [1, 0]) {
    expect(await data.regenerateShoppingList(id)).toMatchObject({ moved });
    expect((await data.get(id))!.content.match(/(?<=\[x\] ).*/g)?.sort()).toEqual(bought!.sort());
  }
});

// The ticked "1 egg yolk" looks much like "1 egg", but the new item must start open.
it("takes nothing for bought that another recipe needs", async () => {
  vault = await openTestVault({ ...recipe("c", "Carbonara", ["1 egg yolk"]), ...recipe("p", "Pancakes", ["1 egg"]) });
  const { data } = vault;
  const dinner = await data.planMeal({ date: week.from, recipeId: "c" });
  const id = await data.generateShoppingList(week);
  await data.reviseNote(id, "test", (body) => ({ body: body.replace("[ ]", "[x]") }));
  await data.delete_(dinner);
  await data.planMeal({ date: week.from, recipeId: "p" });
  await data.regenerateShoppingList(id);
  expect((await data.get(id))!.content).toContain("- [ ] 1 egg · *Pancakes*");
});

it("keeps the recipes that were added to a list when it is made again", async () => {
  vault = await openTestVault({
    ...recipe("p", "Pancakes", ["200 g flour", "2 eggs"]),
    ...recipe("b", "Bread", ["500 g flour", "1 lemon"]),
  });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const id = await data.generateShoppingList(week);
  await data.addRecipeToShoppingList(id, "b", 2);
  await data.planMeal({ date: "2026-05-05", recipeId: "p" });
  // Two meals of pancakes need 400 g flour and 4 eggs. Bread for two out of four servings adds 250
  // g and half a lemon, hence 650 g. The bread was never planned, so it has to be remembered by
  // the list itself.
  expect(await data.regenerateShoppingList(id)).toEqual({ added: 0, removed: 0, moved: 0 });
  const { content } = (await data.get(id))!;
  expect(content.match(/(?<=- \[ \] )[^·]*(?= ·)/g)!.sort()).toEqual(["4 eggs", "650 g flour", "½ lemon"]);
});

it("leaves what somebody wants besides as much as it was, when a recipe comes to need some too", async () => {
  vault = await openTestVault({ ...recipe("p", "Pancakes", ["2 eggs"]), ...recipe("c", "Cake", ["200 ml milk"]) });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const id = await data.generateShoppingList(week);
  // "$&" puts the heading back, so the two new lines land directly below it, without a recipe's
  // name.
  await data.reviseNote(id, "test", (body) => ({
    body: body.replace("## Dairy\n\n", "$&- [ ] 6 eggs\n- [ ] 1 l milk\n"),
  }));
  await data.addRecipeToShoppingList(id, "c");
  await data.regenerateShoppingList(id);
  const { content } = (await data.get(id))!;
  // The handwritten 6 eggs and 1 l milk are not added to the amounts of the recipes, and don't
  // replace them either.
  expect(content.match(/(?<=^- \[ \] ).*/gm)).toEqual([
    "2 eggs · *Pancakes*",
    "200 ml milk · *Cake*",
    "6 eggs",
    "1 l milk",
  ]);
});

it("lets nobody forget what is needed after some of it was bought", async () => {
  vault = await openTestVault({
    ...recipe("p", "Pancakes", ["200 g flour"]),
    ...recipe("b", "Bread", ["500 g flour"]),
  });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  const id = await data.generateShoppingList(week);
  await data.reviseNote(id, "test", (body) => ({ body: body.replace("- [ ]", "- [x]") }));
  await data.addRecipeToShoppingList(id, "b", 4);
  const items = async () => (await data.get(id))!.content.match(/^- .*(?= ·)/gm);
  // The bought 200 g stay ticked and the bread gets an open line of its own. Regenerating joins
  // them into 700 g, which must be open because only part of it was bought.
  expect(await items()).toEqual(["- [x] 200 g flour", "- [ ] 500 g flour"]);
  await data.regenerateShoppingList(id);
  expect(await items()).toEqual(["- [ ] 700 g flour"]);
});

// The 2 kg flour name no recipe, so they count as the person's own wish and stay beside the 200 g
// that the pancakes need. The tick on the salt passes to the generated line.
it("leaves the amounts of a list that was written by hand, when it is made anew for the first time", async () => {
  vault = await openTestVault({
    ...recipe("p", "Pancakes", ["200 g flour", "salt"]),
    "List.md": `---\nid: l\ntype: shopping-list\ntitle: List\nfrom: ${week.from}\nto: ${week.to}\n---\n- [ ] 2 kg flour\n- [x] salt\n`,
  });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", recipeId: "p" });
  for (const moved of [1, 0]) {
    expect(await data.regenerateShoppingList("l")).toMatchObject({ moved });
    expect((await data.get("l"))!.content.match(/^- .*/gm)).toEqual([
      "- [ ] 200 g flour · *Pancakes*",
      "- [x] salt · *Pancakes*",
      "- [ ] 2 kg flour",
    ]);
  }
});

// Within one month the month is written once, at the end; across two months each day has its own.
it("names a list after its days", () => {
  expect(defaultShoppingListTitle("2026-09-14", "2026-09-20")).toBe("Shopping 14–20 Sep");
  expect(defaultShoppingListTitle("2026-09-28", "2026-10-04")).toBe("Shopping 28 Sep–4 Oct");
});
