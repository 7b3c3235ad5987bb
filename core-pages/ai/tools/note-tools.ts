import type { AssistantData, AssistantTool, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import { newNoteFields } from "../../../ui/note-actions/create-note";
import { reachOfChanges, reachOfNewNote } from "../approval/reach";
import { carryChange } from "../context/carry-change";
import { typeNamed } from "../context/type-names";
import { assertRead, bringsPictures, optionalText, requireNote, textInput, trimFolderPath, writeSource } from "./input";

/** What "update_note" will do, worked out from what the note holds. */
export interface NoteUpdatePlan {
  readonly kind: "update_note";
  readonly noteId: string;
  readonly type: string;
  readonly title: string;
  /** Empty at the vault's root. */
  readonly subdir: string;
  /** Only when it changes. */
  readonly newTitle?: string;
  readonly body: string;
  /** Only when it changes. */
  readonly newBody?: string;
}

/** What "create_note" will make. */
export interface NewNotePlan {
  readonly kind: "create_note";
  readonly title: string;
  readonly type: string;
  readonly body: string;
  /** As the vault spells it; empty for its root. */
  readonly folder: string;
}

export const createNote: AssistantTool = {
  name: "create_note",
  description: "Creates a note. The user sees it before it is saved, and may decline.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      type: {
        type: "string",
        description: 'The note\'s type, such as "task", or one of the user\'s own. "note" unless given.',
      },
      title: { type: "string" },
      subdir: {
        type: "string",
        description: "The folder, such as Work/Archive. Leave it out unless the user names one: there is a default.",
      },
      body: { type: "string", description: "The text, in Markdown, without the title." },
    },
    required: ["title"],
  },
  async prepare(input, { data }) {
    const plan = planNewNote(input, data);
    const { title, body, folder } = plan;
    return { plan, bringsPictures: bringsPictures({ body }), ...reachOfNewNote(title, folder, data) };
  },
  async execute(input, context, preparation) {
    const plan = (preparation?.plan as NewNotePlan | undefined) ?? planNewNote(input, context.data);
    const { title, type, body, folder } = plan;
    const id = await context.data.create(type, { ...newNoteFields(type), title }, body, folder, writeSource(context));
    context.actionTracker?.recordNote(id, title, "create");
    context.lastRead?.bodies.set(id, body);
    return [{ ids: [id], text: `Created "${title}" (id: ${id}).` }];
  },
};

function planNewNote(input: ToolInput, data: AssistantData): NewNotePlan {
  const type = typeNamed(optionalText(input, "type")?.trim() || "note");
  const folder = optionalText(input, "subdir");
  return {
    kind: "create_note",
    title: textInput(input, "title").trim(),
    type,
    body: optionalText(input, "body") ?? "",
    // The folder that is shown: in a shared one, the vault's own default lies outside.
    folder: data.findFolderForNew(folder === undefined ? data.defaultFolder(type) : trimFolderPath(folder)),
  };
}

export const updateNote: AssistantTool = {
  name: "update_note",
  description:
    'Gives a note a new title, a new text, or both. Read the note with "read_note" first, and give the whole new text: ' +
    "what you leave out is deleted. The user sees the change before it happens, and may decline. The note as it was " +
    "is kept, so that the user can take the change back.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      id: { type: "string", description: "The note's id." },
      title: { type: "string", description: "A new title, if it changes." },
      body: { type: "string", description: "The whole new text, in Markdown, if it changes." },
    },
    required: ["id"],
  },
  async prepare(input, context) {
    const plan = await planNoteUpdate(input, context);
    const { noteId, newTitle, body, newBody } = plan;
    const preparation = {
      plan,
      bringsPictures: newBody !== undefined && bringsPictures({ body: newBody }, { body }),
      ...(await reachOfChanges([{ ...plan, id: noteId }], context.data)),
    };
    // A new title changes the links in other notes, too.
    return newTitle === undefined ? { ...preparation, noteId, skipConfirmation: newBody === undefined } : preparation;
  },
  async execute(input, context, preparation) {
    const plan = (preparation?.plan as NoteUpdatePlan | undefined) ?? (await planNoteUpdate(input, context));
    const { noteId, title, newTitle, body, newBody } = plan;
    if (newTitle === undefined && newBody === undefined) {
      return [{ ids: [noteId], text: `"${title}" is like that already.` }];
    }
    const id = await context.data.update(
      noteId,
      {
        ...(newTitle !== undefined && { title: newTitle }),
        ...(newBody !== undefined && { body: (current: string) => carryChange(body, newBody, current) }),
      },
      writeSource(context),
    );
    context.actionTracker?.recordNote(id, title, "update");
    // Its own text is all that the model knows. What was typed meanwhile would go with the next one otherwise.
    const given = optionalText(input, "body");
    // A file that got its id only now goes on by its old name, too.
    if (given !== undefined) for (const name of [noteId, id]) context.lastRead?.bodies.set(name, given);
    return [{ ids: [id], text: `Updated "${newTitle ?? title}" (id: ${id}).` }];
  },
};

export async function planNoteUpdate(input: ToolInput, context: AssistantToolContext): Promise<NoteUpdatePlan> {
  const noteId = textInput(input, "id");
  const newTitle = optionalText(input, "title")?.trim();
  const given = optionalText(input, "body");
  if (newTitle === "") throw new Error("A note can't be without a title. Leave the title out to keep it.");
  if (newTitle === undefined && given === undefined) throw new Error("Give a new title, a new body, or both.");
  const { type, title = "", subdir, content } = await requireNote(context, noteId);
  context.data.assertMayChange([noteId], "update");
  if (given !== undefined) assertRead(context, "bodies", noteId);
  // The model's text was made from what it read. What was typed since then stays.
  const newBody =
    given === undefined ? content : carryChange(context.lastRead?.bodies.get(noteId) ?? content, given, content);
  // Somebody may have taken back what the model wrote: it isn't "like that already".
  if (newTitle === undefined && given !== content && newBody === content) {
    throw new Error('The note has changed since you read it, so nothing was written. Call "read_note" first.');
  }
  return {
    kind: "update_note",
    noteId,
    type,
    title,
    subdir,
    ...(newTitle !== undefined && newTitle !== title && { newTitle }),
    body: content,
    ...(newBody !== content && { newBody }),
  };
}
