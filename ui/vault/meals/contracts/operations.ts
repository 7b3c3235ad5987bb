import type { MealOperations } from "./meals";
import type { MenuOperations } from "./menus";
import type { RecipeImportOperations } from "./recipe-draft";
import type { RecipeViewOperations } from "./recipe-view";
import type { ShoppingOperations } from "./shopping";

/** All that is done with recipes and meals. The open vault's data layer has it. */
export interface MealPlanningOperations
  extends RecipeViewOperations,
    MealOperations,
    MenuOperations,
    ShoppingOperations,
    RecipeImportOperations {}
