/*
 * Moves a batch of notes into one folder, in two phases. Planning reads the ids, settles the
 * destination, collects the titles and asks the vault whether these notes may move, all before
 * anything changes. Execution takes that plan, or makes one when it was handed none, creates the
 * folder and then moves the notes. A note that fails doesn't hide the others: the report gives the
 * number moved and a reason for each failure.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { isPlainObject } from "../../../shared/json/values";
import type { AssistantTool, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import { requireNote, trimFolderPath } from "./input";

export const moveNotes: AssistantTool = {
  name: "move_notes",
  description:
    'Moves one or more notes to another folder. The ids come from "search_notes" or "resolve_title". The destination is a ' +
    "folder path such as Work/Archive, or an empty string for the vault's root; a folder that doesn't exist is created. " +
    'Call "list_folders" first when you aren\'t sure which folders there are. Links that name the folder follow by ' +
    "themselves. The notes' content is unchanged, so a move can't be taken back from the AI action history: move the notes " +
    "back instead. The user sees the move first and may decline.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      ids: { type: "array", items: { type: "string" }, description: "Ids of the notes to move." },
      target_folder: {
        type: "string",
        description: "Destination folder path relative to the vault root; the empty string moves to the root.",
      },
    },
    required: ["ids", "target_folder"],
  },
  async prepare(input, context) {
    return { plan: await planMove(input, context) };
  },
  async execute(input, context, preparation) {
    const { data } = context;
    const { ids, folder, titles } = (preparation?.plan as NoteMovePlan | undefined) ?? (await planMove(input, context));
    // Has to come before the move, which needs the folder. An empty path is the root, for which
    // there is nothing to create.
    if (folder !== "") await data.createFolder(folder);
    const failures = await data.moveFiles(ids, folder);
    // Worked out from the failures: with 5 ids of which 2 failed, the answer says 3 of 5.
    const moved = ids.filter((id) => !failures.some(({ item }) => item === id)).length;
    const lines = failures.map(({ item, reason }) => {
      return { ids: [item], text: `  - ${titles.get(item) ?? item}: ${reasonText(reason)}` };
    });
    return [
      `Moved ${moved} of ${countOf(ids.length, "note")} to ${folder || "(vault root)"}.`,
      ...(lines.length > 0 ? [`${lines.length} could not be moved:`, ...lines] : []),
    ];
  },
};

/** What "move_notes" will do. */
export interface NoteMovePlan {
  readonly kind: "move_notes";
  readonly ids: readonly string[];
  /** As the vault spells it; empty for its root. */
  readonly folder: string;
  /**
   * Title by id, gathered while planning, so that a note whose move fails can be named without
   * being read again.
   */
  readonly titles: ReadonlyMap<string, string>;
}

/** Fails for a move that the vault refuses, before anybody is asked about it. */
async function planMove(input: ToolInput, context: AssistantToolContext): Promise<NoteMovePlan> {
  const ids = readIds(input["ids"]);
  // Also reached when the input wasn't an array or held no usable id, since readIds gives an empty
  // list for both.
  if (ids.length === 0) throw new Error("ids must be a non-empty array of note ids.");
  const folder = context.data.findFolderForNew(trimFolderPath(input["target_folder"]));
  const titles = new Map<string, string>();
  // Notes are fetched one at a time, and an untitled one goes by its id.
  for (const id of ids) titles.set(id, (await requireNote(context, id)).title || id);
  context.data.assertMayChange(ids, "move");
  return { kind: "move_notes", ids, folder, titles };
}

/**
 * Drops entries that aren't text or are blank instead of failing on them. The ids that remain are
 * passed on untrimmed.
 */
function readIds(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((id): id is string => typeof id === "string" && id.trim() !== "") : [];
}

/**
 * A reason can be of any type. Nothing at all gets a fixed text, a plain object with a message
 * gives that message, and the rest is left to messageOf.
 */
function reasonText(reason: unknown): string {
  if (reason === undefined || reason === null) return "unknown error";
  return isPlainObject(reason) && typeof reason["message"] === "string" ? reason["message"] : messageOf(reason);
}
