import { foldText } from "./ingredient-names";

export type RecipeSectionKind = "ingredients" | "method" | "notes" | "other";

/** What people call the sections of a recipe, in the languages that they collect recipes in. */
const NAMES: Readonly<Record<Exclude<RecipeSectionKind, "other">, readonly string[]>> = {
  ingredients: [
    "Ingredient, Ingredients, Zutaten, Zutat, Ingrédients, Ingredientes, Ingredienti, Ingrediënten",
    "Ingredienser, Ainekset, Składniki, Ингредиенты",
  ],
  method: [
    "Method, Instruction, Instructions, Direction, Directions, Preparation, Steps",
    "Zubereitung, Anleitung, Arbeitsschritte, Schritte, Préparation, Étapes",
    "Preparación, Elaboración, Instrucciones, Pasos, Preparazione, Procedimento, Preparação, Modo de preparo",
    "Bereiding, Bereidingswijze, Fremgangsmåte, Fremgangsmåde, Tillagning, Gör så här, Valmistus, Ohje",
    "Przygotowanie, Sposób przygotowania, Приготовление",
  ],
  notes: [
    "Note, Notes, Tip, Tips, Notizen, Anmerkungen, Hinweise, Tipp, Tipps, Remarques, Astuces, Conseils",
    "Notas, Consejos, Dicas, Consigli, Notities, Opmerkingen, Notater, Noter, Anteckningar, Notatki, Примечания",
  ],
};

const KINDS: ReadonlyMap<string, RecipeSectionKind> = new Map(
  (Object.keys(NAMES) as (keyof typeof NAMES)[]).flatMap((kind) =>
    NAMES[kind].flatMap((line) => line.split(", ").map((name) => [foldText(name), kind] as const)),
  ),
);

/** What stands under a heading, whose words may be followed by a colon or a remark: "Ingredients (for 4)". */
export function recipeSectionKind(heading: string): RecipeSectionKind {
  // One step after the other: a single pattern for all of it takes for ever with many blanks.
  const name = heading
    .trim()
    .replace(/:$/, "")
    .trimEnd()
    .replace(/\([^()]*\)$/, "");
  return KINDS.get(foldText(name.trim())) ?? "other";
}
