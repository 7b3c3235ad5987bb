/*
 * Binds the functions for recipes, meals, menus and shopping lists to the data layer, which they
 * reach through a port. mealOperations makes that port once and also hands it out as
 * _mealPlanningPort, so that work from both sides shares the same write queues. mealFollower uses
 * it when files are deleted or restored, to correct how many cooked meals a recipe counts.
 */
import { WriteQueues } from "../../../../shared/write-queues";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { isTemplate } from "../../index/templates";
import { listMeals, listRecipeMeals } from "../../meals/operations/meal-entries";
import {
  type CountedMeal,
  countedMealOf,
  recountMeal,
  setMealStatus,
  updateCountedMeal,
} from "../../meals/operations/meal-status";
import { applyMenu, listMenus, saveWeekAsMenu } from "../../meals/operations/menus";
import { planMeal, rateMeal, readExtras, updateExtras } from "../../meals/operations/planning";
import { importRecipe, previewRecipeImport } from "../../meals/operations/recipe-import/import-recipe";
import { getRecipeView } from "../../meals/operations/recipe-view";
import { saveScaledRecipeCopy } from "../../meals/operations/scaled-copy";
import {
  addRecipeToShoppingList,
  buildShoppingList,
  generateShoppingList,
  listShoppingLists,
  regenerateShoppingList,
  tellsPrivateNeeds,
} from "../../meals/operations/shopping/shopping-lists";
import type { DataLayerInternals } from "../internals";
import { resolveLinkedFile } from "../links/wikilink-resolution";
import type { FileFollower, TrashedFile } from "../operations/file-operations";
import type { MealNoteOperations, MealPlanningPort } from "../operations/meals";

export function mealOperations(data: DataLayerInternals): MealNoteOperations {
  // One port for all the operations: a second one would bring its own queues, and work on the same
  // note could then overlap.
  const port = mealPlanningPort(data);
  return {
    getRecipeView: (...args) => getRecipeView(port, ...args),
    saveScaledRecipeCopy: (...args) => saveScaledRecipeCopy(port, ...args),
    listMeals: (range) => listMeals(port, range),
    listRecipeMeals: (...args) => listRecipeMeals(port, ...args),
    planMeal: (...args) => planMeal(port, ...args),
    updateMeal: (...args) => updateCountedMeal(port, ...args),
    rateMeal: (...args) => rateMeal(port, ...args),
    setMealStatus: (...args) => setMealStatus(port, ...args),
    readMealExtras: (mealId) => readExtras(port, mealId),
    updateMealExtras: (...args) => updateExtras(port, ...args),
    listMenus: () => listMenus(port),
    saveWeekAsMenu: (...args) => saveWeekAsMenu(port, ...args),
    applyMenu: (...args) => applyMenu(port, ...args),
    listShoppingLists: () => listShoppingLists(port),
    buildShoppingList: (...args) => buildShoppingList(port, ...args),
    tellsPrivateNeeds: (need) => tellsPrivateNeeds(port, need),
    generateShoppingList: (...args) => generateShoppingList(port, ...args),
    regenerateShoppingList: (...args) => regenerateShoppingList(port, ...args),
    addRecipeToShoppingList: (...args) => addRecipeToShoppingList(port, ...args),
    previewRecipeImport: (...args) => previewRecipeImport(port, ...args),
    importRecipe: (...args) => importRecipe(port, ...args),
    _mealPlanningPort: () => port,
  };
}

/** Recipes count the meals that were cooked of them, as long as those are there. */
export function mealFollower(data: DataLayerInternals): FileFollower<{ readonly meals: readonly CountedMeal[] }> {
  // Files without a note id, and notes that are no counted meal, yield an empty array and so
  // vanish from the flat list.
  const countedAmong = (files: readonly TrashedFile[]) =>
    files.flatMap(({ noteId }) => (noteId && countedMealOf(data.getFile(noteId))) || []);
  // Goes one meal at a time, and a failure is caught for that meal alone, so the remaining ones
  // are still counted.
  const countAgain = async (meals: readonly CountedMeal[], isThere: boolean) => {
    for (const meal of meals) {
      // Tried once more, the others would be counted twice.
      await recountMeal(data._mealPlanningPort(), meal, isThere).catch((error: unknown) =>
        console.warn("A recipe could not count its meals", error),
      );
    }
  };
  return {
    name: "meals",
    // The deleted meals are noted down in the plan, for apply to use once their files are gone. Of
    // restored files it only asks whether any has a note id, as what they are is looked up in
    // apply.
    async plan({ deleted, restored }) {
      const meals = countedAmong(deleted);
      return meals.length > 0 || restored.some(({ noteId }) => noteId) ? { meals } : null;
    },
    async apply({ deleted, restored }, { meals }) {
      // Only meals that apply names as deleted are taken off: if the plan held two and one was
      // deleted, one is subtracted.
      const gone = new Set(deleted.map(({ noteId }) => noteId));
      await countAgain(
        meals.filter(({ id }) => gone.has(id)),
        false,
      );
      await countAgain(countedAmong(restored), true);
      return undefined;
    },
  };
}

function mealPlanningPort(data: DataLayerInternals): MealPlanningPort {
  const queues = new WriteQueues();
  return {
    get: (noteId) => data.get(noteId),
    create: (...args) => data.create(...args),
    // The undefined stands in the place of the text, so this changes fields and passes no new
    // body.
    update: (noteId, fields, { source, origin }) => data.update(noteId, fields, undefined, source, origin),
    // A file without an id gets one first, and the revision then goes to that id.
    reviseNote: async (noteId, { source, origin }, revise) =>
      data.reviseNote(await data.ensureId(noteId), source, revise, origin),
    delete_: (...args) => data.delete_(...args),
    textForNew: (...args) => data.textForNew(...args),
    // Queued by note id, so work on different notes doesn't wait for each other.
    inOrder: (noteId, work) => queues.run(noteId, work),
    listFilesOfType: (type) => data.listFilesOfType(type).filter((file) => !isTemplate(file)),
    getMeta: (noteId) => data.getFile(noteId),
    // Measured by what the assistant may read. A note that doesn't exist is not secret.
    isSecret(noteId) {
      const file = data.getFile(noteId);
      return file !== null && !data.mayRead(file, "assistant");
    },
    isForOthers: (noteId) => data.isForOthers(noteId),
    // Tries the file that the link leads to, then other notes of that title, and takes the first
    // that is a recipe. If "Soup" leads to a plain note while a recipe is called "Soup" too, the
    // recipe is found. Without one the answer is null.
    findRecipe(target, sourceNoteId) {
      const link = parseWikilinkTarget(target);
      const { key } = resolveLinkedFile(data, link, sourceNoteId ? { sourceNoteId } : {});
      // Another note of that name may be the nearer one.
      const namesakes = data.index.listFilesByTitle(link.target).map(({ id }) => id);
      const files = [key ?? "", ...namesakes].map((candidate) => data.getFile(candidate));
      return files.find((file) => file?.type === "recipe")?.id ?? null;
    },
    linkTextOf: (noteId) => data.getLinkText(noteId),
    ensureId: (noteId) => data.ensureId(noteId),
    async showAsImage(property) {
      // The recipe matters more than how its picture is shown.
      await data.registerPropertyDefs({ [property]: { type: "image", label: "Image" } }).catch((error: unknown) => {
        console.warn(`The property "${property}" could not be defined`, error);
      });
    },
    // A getter, so that each access reads the settings the data layer has then, not those from
    // when the port was made.
    get settings() {
      return data.deps.settings;
    },
    now: () => data.now(),
  };
}
