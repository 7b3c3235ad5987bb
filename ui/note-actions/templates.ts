import { compareNames } from "../../shared/name-order";
import type { AppliedTemplate, TemplateItem, TemplateServices } from "../editor/kit/contracts/slash-services";
import { recordFrom } from "../note/properties/plain-data";
import type { FrontmatterValue } from "../note/text/records";
import { noteFromTemplate } from "../records/history/note-records";
import { expandTemplatePlaceholders } from "../records/note-actions/placeholders";
import type { LinkOperations, NewNoteText } from "../vault/data-layer/operations/links";
import { isTemplate } from "../vault/index/templates";
import { liveBodyText } from "../vault/live/file-bytes";

type Fields = { readonly [key: string]: FrontmatterValue | undefined };

/** What templates read of the vault. */
export interface TemplateData extends Pick<LinkOperations, "textForNew"> {
  listFiles(): Iterable<{
    readonly id: string;
    readonly locked?: unknown;
    readonly custom?: Readonly<Record<string, unknown>>;
  }>;
  get(noteId: string): Promise<{
    readonly title?: string;
    readonly content: string;
    readonly frontmatter: Fields;
    readonly customProperties: Fields;
  } | null>;
}

/** A note that was marked as reusable, as material for another one. */
export interface LoadedTemplate {
  readonly body: string;
  readonly frontmatter: Fields;
  /** The type of the notes that it is for; null for notes of any type. */
  readonly targetType: string | null;
}

export interface CreationTemplate extends LoadedTemplate {
  readonly id: string;
  /** Where the caret belongs, in the body. */
  readonly cursorOffset: number | null;
}

export interface TemplateTypes {
  readonly targetType?: string | null;
  readonly typeChain?: readonly string[];
  readonly targetTypes?: readonly string[];
}

export interface TemplateResolution {
  readonly status: "none" | "missing" | "incompatible" | "resolved";
  readonly templateId: string | null;
  readonly template: LoadedTemplate | null;
  readonly targetType: string | null;
  /** The person has to choose another template, or none. */
  readonly requiresDecision: boolean;
  readonly message?: string;
}

export interface TemplateMoment {
  readonly title?: string;
  readonly now?: Date;
  /** Of the note that gets the text: links and pictures of the template lead to the same files from there. */
  readonly folder?: string | undefined;
}

interface LoadOptions {
  /** Keeps built-in properties that the template holds without a value. */
  readonly preservePresence?: boolean;
}

export interface NoteTemplates extends TemplateServices {
  listTemplates(options?: Pick<TemplateTypes, "targetType" | "targetTypes">): Promise<readonly TemplateItem[]>;
  /** Null when there is no such note, or when it is no template. */
  loadTemplate(noteId: string, options?: LoadOptions): Promise<LoadedTemplate | null>;
  /** The same with its placeholders filled in. */
  applyTemplate(noteId: string, options?: TemplateMoment & LoadOptions): Promise<CreationTemplate | null>;
  loadTemplateForCreation(noteId: string, options?: TemplateMoment): Promise<CreationTemplate | null>;
  /** Tells whether a template fits the note that is being made. */
  resolveTemplateForType(
    options: TemplateTypes & { readonly templateId?: string | null; readonly template?: LoadedTemplate | null },
  ): Promise<TemplateResolution>;
  /** The fields and the text of a new note. A template that can't be used leaves the fields as they are. */
  resolveAndApply(
    request: TemplateMoment & {
      readonly templateId?: string | null;
      readonly existingFields?: Fields;
      readonly protect?: readonly string[];
      readonly creationDraft?: CreationDraftContent | null;
    },
  ): Promise<AppliedTemplate>;
}

/** What a planned note brings along. */
export interface CreationDraftContent {
  readonly fields?: Readonly<Record<string, unknown>>;
  readonly body?: string;
  readonly cursorOffset?: number | null;
  readonly templateStatus?: string;
}

/** What belongs to the template itself. */
const OWN_KEYS: readonly string[] = [
  "id",
  "title",
  "created",
  "updated",
  "filename",
  "subdir",
  "template",
  "target-type",
];

export function createTemplates(data: TemplateData): NoteTemplates {
  async function loadTemplate(noteId: string, { preservePresence = false }: LoadOptions = {}) {
    const note = await data.get(noteId);
    const custom = note?.customProperties;
    if (!note || custom?.["template"] !== true) return null;
    const written = recordFrom(Object.entries({ ...note.frontmatter, ...custom }));
    const given = noteFromTemplate({ frontmatter: written, content: note.content });
    const frontmatter: Record<string, FrontmatterValue | undefined> = {};
    for (const [key, value] of Object.entries(given.frontmatter)) {
      const isKept = Object.hasOwn(custom, key) || preservePresence || isSet(value);
      if (isKept && !OWN_KEYS.includes(key)) frontmatter[key] = Array.isArray(value) ? [...value] : value;
    }
    // Editors count a line end as one sign, and so must the caret's place.
    return { body: liveBodyText(given.content), frontmatter, targetType: textOrNull(custom["target-type"]) };
  }

  /** A template is there to be copied, also where it stays on this device itself. */
  function textFrom(template: string, text: string, folder: string): Promise<NewNoteText> {
    return data.textForNew(text, { from: template, folder, agreed: "kept-here" });
  }

  async function applyTemplate(
    noteId: string,
    { title = "", now = new Date(), folder, ...options }: TemplateMoment & LoadOptions = {},
  ): Promise<CreationTemplate | null> {
    const template = await loadTemplate(noteId, options);
    if (!template) return null;
    const frontmatter = Object.fromEntries(
      Object.entries(template.frontmatter).map(([key, value]) => [
        key,
        expandTemplatePlaceholders(value, { title, now }),
      ]),
    );
    const body = folder === undefined ? template.body : (await textFrom(noteId, template.body, folder)).text;
    const text = extractCursorMarker(expandTemplatePlaceholders(body, { title, now }));
    return { id: noteId, ...template, frontmatter, ...text };
  }

  return {
    loadTemplate,
    applyTemplate,
    loadTemplateForCreation: (noteId, moment) => applyTemplate(noteId, { ...moment, preservePresence: true }),

    async listTemplates({ targetType, targetTypes } = {}) {
      const marked = [...data.listFiles()].filter((file) => isTemplate(file) && !file.locked);
      const found = await Promise.all(
        marked.map(async ({ id }): Promise<TemplateItem | null> => {
          const note = await data.get(id);
          if (note?.customProperties["template"] !== true) return null;
          const target = textOrNull(note.customProperties["target-type"]);
          return { id, title: note.title ?? "", ...(target !== null && { targetType: target }) };
        }),
      );
      const allowed = targetTypes ?? (targetType ? [targetType] : null);
      return found
        .filter((item) => item !== null)
        .filter((item) => !item.targetType || !allowed || allowed.includes(item.targetType))
        .sort((a, b) => compareNames(a.title, b.title));
    },

    async resolveTemplateForType({ templateId = null, template: given = null, ...types }) {
      const none = { templateId, template: null, targetType: null };
      if (!given && !templateId) return { ...none, status: "none", requiresDecision: false };
      const template = given ?? (await loadTemplate(templateId!, { preservePresence: true }).catch(() => null));
      if (!template) {
        return { ...none, status: "missing", requiresDecision: true, message: missingTemplateMessage(templateId) };
      }
      const { targetType } = template;
      if (isTemplateCompatibleWithType(template, types)) {
        return { status: "resolved", templateId, template, targetType, requiresDecision: false };
      }
      const message = incompatibleTemplateMessage(templateId, targetType);
      return { ...none, status: "incompatible", targetType, requiresDecision: true, message };
    },

    async resolveAndApply({ templateId, existingFields = {}, title, now, folder, protect = [], creationDraft }) {
      const isFree = ([key]: readonly [string, unknown]) => !protect.includes(key);
      if (creationDraft) {
        const applied = creationDraft.templateStatus === "resolved";
        const { body = "", cursorOffset = null } = creationDraft;
        let text = { body, cursorOffset };
        // A plan may have been made for a view of notes that aren't private.
        let privacy: Fields = {};
        if (applied && templateId && folder !== undefined) {
          // Plans hold the template's own addresses of pictures. Others may move the caret's place.
          const marked = cursorOffset === null ? body : body.slice(0, cursorOffset) + CURSOR + body.slice(cursorOffset);
          const moved = await textFrom(templateId, marked, folder);
          text = cursorOffset === null ? { body: moved.text, cursorOffset } : extractCursorMarker(moved.text);
          privacy = moved.fields;
        }
        const fields = Object.fromEntries(Object.entries(creationDraft.fields ?? {}).filter(isFree));
        return { applied, fields: { ...fields, ...privacy }, ...text } as AppliedTemplate;
      }
      const unchanged = { applied: false, fields: existingFields, body: "", cursorOffset: null } as AppliedTemplate;
      if (!templateId) return unchanged;
      const known = existingFields["title"];
      const moment = { title: title ?? (typeof known === "string" ? known : ""), ...(now && { now }), folder };
      const template = await applyTemplate(templateId, moment).catch(() => null);
      if (!template) return unchanged;
      const offered = Object.fromEntries(Object.entries(template.frontmatter).filter(isFree));
      return {
        applied: true,
        fields: mergeFrontmatter(existingFields, offered),
        body: template.body,
        cursorOffset: template.cursorOffset,
      } as AppliedTemplate;
    },
  };
}

export function missingTemplateMessage(templateId: string | null): string {
  return `The selected template “${templateId}” is unavailable.`;
}

export function incompatibleTemplateMessage(templateId: string | null, targetType: string | null): string {
  return `The template “${templateId}” is for notes of the type “${targetType}”.`;
}

/** Whether a template is for notes of a type, or of one that it extends. */
export function isTemplateCompatibleWithType(
  template: Pick<LoadedTemplate, "targetType"> | string | null,
  { targetType, typeChain = [], targetTypes = [] }: TemplateTypes,
): boolean {
  const target = typeof template === "object" ? template?.targetType : template;
  if (!target) return true;
  const chain = typeChain.length > 0 ? typeChain : targetTypes;
  return chain.length > 0 ? chain.includes(target) : target === targetType;
}

/** Fills what a new note leaves empty, and joins the tags. False, 0 and an empty list are values. */
export function mergeFrontmatter(existing: Fields = {}, template: Fields = {}): Fields {
  const merged: Record<string, FrontmatterValue | undefined> = { ...existing };
  for (const [key, value] of Object.entries(template)) {
    if (["id", "created", "updated", "title"].includes(key)) continue;
    // Also where the note says that it isn't private: that was said of its own words.
    if (key === "private" && value === true) merged[key] = true;
    const known = Object.hasOwn(merged, key) ? merged[key] : undefined;
    if (key === "tags" && Array.isArray(known) && Array.isArray(value)) {
      merged[key] = [...new Set([...known, ...value])] as FrontmatterValue;
      continue;
    }
    if (known === undefined || known === null || known === "") merged[key] = value;
  }
  return merged;
}

const CURSOR = "{{cursor}}";

function extractCursorMarker(text: string): { readonly body: string; readonly cursorOffset: number | null } {
  const at = text.indexOf(CURSOR);
  return at < 0
    ? { body: text, cursorOffset: null }
    : { body: text.slice(0, at) + text.slice(at + CURSOR.length), cursorOffset: at };
}

function isSet(value: unknown): boolean {
  return value !== undefined && value !== null && value !== false && !(Array.isArray(value) && value.length === 0);
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" && value !== "" ? value : null;
}
