import type { AssistantTool } from "../../../ui/ai/assistant/contracts";
import { vaultAction } from "./bulk/vault-action";
import { updateCanvas } from "./canvas-tool";
import { moveNotes } from "./move-tool";
import { createNote, updateNote } from "./note-tools";
import { READ_TOOLS } from "./read-tools";

/** What the model can do in the vault. Tools for meals and for plug-ins join at the end, each family as a list. */
export const ASSISTANT_TOOLS: readonly AssistantTool[] = [
  ...READ_TOOLS,
  createNote,
  updateNote,
  updateCanvas,
  vaultAction,
  moveNotes,
];

/** In a conversation about a note that others can write in: nothing here leaves the shared folder. */
export const SHARED_FOLDER_ASSISTANT_TOOLS: readonly AssistantTool[] = ASSISTANT_TOOLS.filter(
  (tool) => tool !== moveNotes,
);

/** These write without asking: they only add, and read nothing. */
export const WEB_ONLY_ASSISTANT_TOOLS: readonly AssistantTool[] = [createNote];
