import type { AssistantTool } from "../../../ui/ai/assistant/contracts";
import { NOTE_TOOLS } from "./note-tools";
import { READ_TOOLS } from "./read-tools";

const [createNote] = NOTE_TOOLS;

/**
 * What the model can do in the vault. Families of tools are lists of their own: those for meals and for plug-ins join
 * here.
 */
export const ASSISTANT_TOOLS: readonly AssistantTool[] = [...READ_TOOLS, ...NOTE_TOOLS];

/** In a conversation about a note that others can write in. Nothing here leaves the shared folder. */
export const SHARED_FOLDER_ASSISTANT_TOOLS: readonly AssistantTool[] = [...READ_TOOLS, ...NOTE_TOOLS];

/** These write without asking: they only add, and read nothing. */
export const WEB_ONLY_ASSISTANT_TOOLS: readonly AssistantTool[] = createNote ? [createNote] : [];
