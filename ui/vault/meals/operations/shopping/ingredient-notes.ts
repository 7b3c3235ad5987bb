/*
 * Reads the ingredient notes once into a map from canonical name to aisle and staple mark, and
 * answers lookups from it. Later changes to the notes need a new resolver.
 */
import { canonicalIngredientName } from "../../../../records/meals/ingredient-names";
import type { MealPlanningPort } from "../../../data-layer/operations/meals";

/** What people noted of their ingredients, by canonical name. */
export interface IngredientResolver {
  aisleFor(canonicalName: string): string | null;
  isStaple(canonicalName: string): boolean;
}

export function createIngredientResolver(port: Pick<MealPlanningPort, "listFilesOfType">): IngredientResolver {
  const notes = new Map<string, { readonly aisle: string | null; readonly isStaple: boolean }>();
  for (const { title, custom } of port.listFilesOfType("ingredient")) {
    const { aisle, aliases, staple } = custom ?? {};
    const note = { aisle: (typeof aisle === "string" && aisle.trim()) || null, isStaple: staple === true };
    // Aliases may be a list, a single value or absent. Whatever is no string becomes "" and is
    // skipped.
    for (const name of [title, ...(Array.isArray(aliases) ? aliases : [aliases])]) {
      const canonical = typeof name === "string" ? canonicalIngredientName(name) : "";
      // When two notes claim a name, the first one listed keeps it.
      if (canonical !== "" && !notes.has(canonical)) notes.set(canonical, note);
    }
  }
  return {
    // The name is looked up as given, so callers must pass it in canonical form.
    aisleFor: (name) => notes.get(name)?.aisle ?? null,
    isStaple: (name) => notes.get(name)?.isStaple ?? false,
  };
}
