export const INBOX_SETTING = "general.inboxFolder";

/** The settings that say where new notes of a type go. Where one is empty, the note types of the vault do. */
export const FOLDER_SETTINGS: Readonly<Record<string, string>> = {
  flashcard: "general.flashcardFolder",
  recipe: "mealPlanning.recipeFolder",
  meal: "mealPlanning.mealFolder",
  menu: "mealPlanning.menuFolder",
  "shopping-list": "mealPlanning.shoppingFolder",
  ingredient: "mealPlanning.ingredientFolder",
};
