import { copyTemplateBlocks, type NoteBlocksData } from "../editor/kit/copy-blocks";
import type { FrontmatterValue, NoteFrontmatter } from "../note/text/records";
import { DEFAULT_PRIORITY } from "../note/types/builtins";
import { habitFieldsForNote } from "../records/routines/new-habit";
import type { CreateNoteOptions } from "../vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { createInkNote } from "./create-ink-note";
import type { QuickNoteResult } from "./dialogs/new-note-request";
import type { NoteTemplates } from "./templates";

export type NoteCreationData = NoteBlocksData &
  Pick<VaultDataLayer, "get" | "create" | "createDrawing" | "createInk" | "canWriteInk" | "putCanvas">;

export interface CreatedNote {
  readonly id: string;
  /** Where the template wants the caret, in the note's text. */
  readonly cursorOffset: number | null;
}

const EMPTY_CANVAS = { version: 1, nodes: [], edges: [] };
/** The vault gives these, or they belong to the template. */
const NOT_WRITTEN: ReadonlySet<string> = new Set([
  "id",
  "type",
  "created",
  "updated",
  "filename",
  "subdir",
  "template",
  "target-type",
]);

/** Makes the note that the new-note dialog asked for. */
export async function createRequestedNote(
  data: NoteCreationData,
  templates: Pick<NoteTemplates, "resolveAndApply">,
  request: QuickNoteResult,
  options: {
    /** For a text note that was named before. */
    readonly id?: string;
    readonly origin?: string;
    readonly body?: string;
    readonly firstLine?: string | undefined;
    /** For words of a private note. */
    readonly isPrivate?: boolean;
  } = {},
): Promise<CreatedNote> {
  const { type, title, subdir, scene, templateId, creationDraft } = request;
  const content = await templates.resolveAndApply({
    templateId,
    title,
    folder: subdir,
    existingFields: newFileDialogFields(request),
    protect: ["type"],
    ...(creationDraft && { creationDraft }),
  });
  const privacy = options.isPrivate ? { private: true } : {};
  // Who asks for a habit has said when it is due.
  const defaults = type === "habit" ? {} : newNoteFields(type);
  const fields = sanitizeCreationFields({ ...defaults, ...content.fields, title, ...privacy });
  if (type === "drawing") {
    const tags = Array.isArray(fields["tags"]) ? fields["tags"].map(String) : [];
    return {
      id: await data.createDrawing({ title, subdir, scene, tags, private: fields["private"] === true }),
      cursorOffset: null,
    };
  }
  if (type === "ink")
    return { id: await createInk(data, title, subdir, fields, options.firstLine), cursorOffset: null };
  const start = options.firstLine ? `${options.firstLine}\n\n` : "";
  const named = options.id === undefined ? fields : { ...fields, id: options.id };
  const headerOptions = await headerOfTemplate(data, content.applied ? templateId : null);
  const id = await data.create(
    type,
    named,
    start + (options.body ?? content.body),
    subdir,
    options.origin,
    headerOptions,
  );
  if (type === "canvas") await data.putCanvas(id, EMPTY_CANVAS);
  if (options.body === undefined) await copyTemplateBlocks(data, templateId, id, content.body);
  const { cursorOffset } = content;
  return { id, cursorOffset: options.body === undefined && cursorOffset !== null ? start.length + cursorOffset : null };
}

/** What a new task or habit has unless somebody says otherwise. */
export function newNoteFields(type: string, now = Date.now()): NoteFrontmatter {
  if (type === "task") return { status: "todo", priority: DEFAULT_PRIORITY };
  return type === "habit" ? (habitFieldsForNote({}, now) as unknown as NoteFrontmatter) : {};
}

/** Has a new note begin with its template's header: comments and maps in it are meant for the notes made from it. */
export async function headerOfTemplate(
  data: Pick<VaultDataLayer, "get">,
  templateId: string | null | undefined,
): Promise<CreateNoteOptions> {
  const template = templateId ? await data.get(templateId).catch(() => null) : null;
  return template ? { madeFrom: template.rawText } : {};
}

async function createInk(
  data: NoteCreationData,
  title: string,
  subdir: string,
  { title: _, tags, ...properties }: NoteFrontmatter,
  body: string | undefined,
): Promise<string> {
  const created = await createInkNote(data, {
    title,
    subdir,
    tags: Array.isArray(tags) ? tags.map(String) : [],
    properties,
    ...(body !== undefined && { body }),
  });
  if (created.status === "blocked") throw new Error(created.message);
  return created.noteId;
}

/** What was filled in, by the names of the properties. */
export function newFileDialogFields(request: QuickNoteResult): NoteFrontmatter {
  const { title, tags, extraFields, priority, due, repeat, status } = request;
  const { habitSchedule, habitMode, habitQuantity, habitUnit } = request;
  const own = { title, tags, priority, due, repeat, status, habitSchedule, habitMode, habitQuantity, habitUnit };
  // What was left out here may be among the further fields.
  const fields = [...Object.entries(extraFields ?? {}), ...Object.entries(own)];
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined)) as NoteFrontmatter;
}

/** The fields as a new note's file may hold them. One that was left empty isn't written. */
export function sanitizeCreationFields(fields: Readonly<Record<string, unknown>>): NoteFrontmatter {
  const kept = Object.entries(fields).filter(
    ([key, value]) => !NOT_WRITTEN.has(key) && value !== undefined && value !== "",
  );
  return Object.fromEntries(kept) as { [key: string]: FrontmatterValue };
}
