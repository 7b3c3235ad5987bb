/*
 * Checks menus through the data layer of a vault made for each test: saving a week as a menu,
 * applying it to other days, and what happens to lines that can't be planned as they stand. The
 * tests share the `vault` variable, which each sets first and the hook shuts down afterwards.
 */
import { afterEach, expect, it } from "vitest";
import { openTestVault, type TestVault } from "../../data-layer/test-vault";

let vault: TestVault;
afterEach(() => vault.data.shutdown());

const recipe = (id: string) => `---\nid: ${id}\ntype: recipe\ntitle: Lasagne\nservings: 4\n---\n`;
const menu = (...lines: string[]) => `---\nid: m\ntype: menu\ntitle: Week\n---\n${lines.join("\n")}\n`;

it("saves a week as a menu and plans it again, with the same recipe among namesakes", async () => {
  // Both recipes have the same title, so a menu that noted the title alone could not tell which
  // one was meant.
  vault = await openTestVault({ "a/Lasagne.md": recipe("a"), "b/Lasagne.md": recipe("b") });
  const { data } = vault;
  const dinner = await data.planMeal({ date: "2026-05-04", slot: "dinner", recipeId: "b", servings: 6 });
  await data.planMeal({ date: "2026-05-05", slot: "lunch", leftoversOf: dinner });
  // Two meals on one day without a slot. Both must survive, since lines of one menu don't push
  // each other out.
  for (const text of ["Out", "Salad"]) await data.planMeal({ date: "2026-05-06", text });
  const menuId = await data.saveWeekAsMenu({ from: "2026-05-04", to: "2026-05-10" }, " My  week ");
  expect(data.listMenus()).toEqual([{ id: menuId, title: "My week" }]);

  // Takes the place of the menu's first line, though its slot is written with a capital. Three of
  // the four lines are left to plan.
  await data.planMeal({ date: "2026-06-01", slot: "Dinner", text: "Guests" });
  const result = await data.applyMenu(menuId, "2026-06-01");
  expect(result).toMatchObject({ toCreate: 3, skipped: ["Day 1 · dinner"], replaced: [], warnings: [] });
  // The week now holds the guests and the three meals just planned, so four would go and four
  // would come. The dry run creates none.
  const replacing = await data.applyMenu(menuId, "2026-06-01", { replace: true, dryRun: true });
  expect([replacing.toCreate, replacing.replaced.length, replacing.created]).toEqual([4, 4, []]);
  await data.applyMenu(menuId, "2026-06-01", { replace: true });
  const meals = data.listMeals(result);
  // The leftovers must belong to the new dinner, not to the one of the week that was saved.
  expect(meals).toMatchObject([
    { recipeId: "b", servings: 6, slot: "dinner" },
    { leftoversOf: meals[0]!.id, slot: "lunch" },
    { label: "Out" },
    { label: "Salad" },
  ]);
});

it("keeps the week when the menu has a line that can't be planned", async () => {
  vault = await openTestVault({ "Week.md": menu("- Day 1 · dinner: [[Gone]]", "- Day 2 · dinner:") });
  const { data } = vault;
  await data.planMeal({ date: "2026-05-04", slot: "dinner", text: "Soup" });
  // The missing recipe alone would become a note. The empty second line fails the whole menu,
  // before the soup is deleted.
  await expect(data.applyMenu("m", "2026-05-04", { replace: true })).rejects.toThrow("Day 2 · dinner says no meal");
  expect(data.listMeals({ from: "2026-05-04", to: "2026-05-05" })).toMatchObject([{ label: "Soup" }]);
});

it("plans as notes what it doesn't find, and says so", async () => {
  vault = await openTestVault({ "Week.md": menu("- Day 1 · dinner: [[Gone]]", "- Day 2 · lunch: leftovers of Day 3") });
  const { created, warnings } = await vault.data.applyMenu("m", "2026-05-04");
  expect(created).toHaveLength(2);
  expect(warnings).toEqual([
    'Day 1 · dinner: recipe "Gone" was not found; added as a note.',
    "Day 2 · lunch: nothing planned on Day 3 to have leftovers of; added as a note.",
  ]);
});

it("plans private meals of a private menu, whatever they are made of", async () => {
  const lines = ["- Day 1 · dinner: Surprise for Cleo", "- Day 2 · dinner: [[Lasagne]]", "- Day 3 · dinner: [[Gone]]"];
  const party = menu(...lines, "- Day 4 · lunch: leftovers of Day 2").replace("title:", "private: true\ntitle:");
  // The first "m" in the text is the menu's id, so the replacement gives the open menu the id "w".
  vault = await openTestVault({
    "a/Lasagne.md": recipe("a"),
    "Party.md": party,
    "Week.md": menu(...lines).replace("m", "w"),
  });
  const { data } = vault;
  // Applies a menu and tells which of its meals the assistant may read. The two start dates lie
  // far enough apart that the menus don't meet.
  const readable = async (menuId: string, start: string) => {
    const result = await data.applyMenu(menuId, start);
    const isReadable = result.created.map((id) => data.mayRead(data.getFile(id)!, "assistant"));
    return { isPrivate: result.private, isReadable };
  };
  expect(await readable("m", "2026-05-04")).toEqual({ isPrivate: true, isReadable: [false, false, false, false] });
  expect(await readable("w", "2026-06-01")).toEqual({ isPrivate: false, isReadable: [true, true, true] });
});
