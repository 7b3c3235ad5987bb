import type { AssistantTool } from "../../../ui/ai/assistant/contracts";
import { vaultAction } from "./bulk/vault-action";
import { updateCanvas } from "./canvas-tool";
import { LIVE_TOOLS } from "./live-tools";
import { importRecipe } from "./meals/import-recipe";
import { planMeals } from "./meals/plan-meals";
import { MEAL_READ_TOOLS } from "./meals/reading";
import { moveNotes } from "./move-tool";
import { createNote, updateNote } from "./note-tools";
import { READ_TOOLS } from "./read-tools";

const MEAL_TOOLS: readonly AssistantTool[] = [...MEAL_READ_TOOLS, planMeals, importRecipe];

/** What the model can do in the vault. */
export const ASSISTANT_TOOLS: readonly AssistantTool[] = [
  ...READ_TOOLS,
  createNote,
  updateNote,
  updateCanvas,
  vaultAction,
  moveNotes,
  ...MEAL_TOOLS,
  ...LIVE_TOOLS,
];

/** In a conversation about a note that others can write in: nothing here leaves the shared folder. */
export const SHARED_FOLDER_ASSISTANT_TOOLS: readonly AssistantTool[] = ASSISTANT_TOOLS.filter(
  (tool) => tool !== moveNotes && !MEAL_TOOLS.includes(tool) && !LIVE_TOOLS.includes(tool),
);

/** These only add, and read nothing: they ask for little. */
export const WEB_ONLY_ASSISTANT_TOOLS: readonly AssistantTool[] = [createNote, importRecipe];
