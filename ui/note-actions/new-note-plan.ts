/*
 * Turns the choices, defaults, template and view behind a new note into one frozen plan. Values
 * are laid down in layers, a later one covering an earlier: defaults, template, view, then what
 * the person edited. Each write also notes its source, and keys that are identity, derived,
 * computed or read-only are kept out of the layers. Only the finished fields are checked against
 * their schemas, and the folder is decided apart from them. Problems don't throw here but gather
 * as diagnostics, from which the plan's validity and its open decisions are read.
 */
import {
  collectPropertyFieldSchemas,
  noteTypeChain,
  type PropertyEditingContext,
  propertyDefinitionsOf,
  resolveEditingNoteType,
  validatePropertyValue,
} from "../editor/properties/editing-schemas";
import { readFieldValue } from "../editor/properties/field-values";
import { isDerivedPropertyDefinition } from "../note/properties/derived";
import { fieldKindOf } from "../note/properties/field-kinds";
import { copyPlain, deepFreeze, ownValue, valueNamed } from "../note/properties/plain-data";
import type { ResolvedNoteType } from "../note/types/note-type";
import { getSettings } from "../vault/settings/settings";
import {
  incompatibleTemplateMessage,
  isTemplateCompatibleWithType,
  type LoadedTemplate,
  missingTemplateMessage,
  type TemplateResolution,
} from "./templates";

type Values = Readonly<Record<string, unknown>>;
export type ValueSource = "identity" | "default" | "template" | "query" | "user" | "provided";
type PlanTemplate = Partial<LoadedTemplate> & { readonly id?: string; readonly cursorOffset?: number | null };

/** What a note has to be so that the view it is made from shows it. */
export interface QueryDefaults {
  readonly noteType?: string;
  readonly queryType?: string;
  readonly subdir?: string;
  readonly values?: Values;
}

/**
 * Null, "" and undefined differ here: "" is a folder, the root, while undefined passes the
 * question on to the next source.
 */
export interface FolderSources {
  /** What the person chose. Null is the general folder, "" the vault's root. */
  readonly dialogFolder?: string | null;
  readonly viewNewRowSubdir?: string | null;
  readonly resolvedType?: Pick<ResolvedNoteType, "folder"> | null;
  readonly typeFolder?: string | null;
  readonly generalNoteFolder?: string | null;
  readonly workspaceKind?: string;
}

export interface FolderDecision {
  readonly folder: string;
  readonly subdir: string;
  readonly source: "dialog" | "view" | "type" | "general";
  /** The person chose it. */
  readonly explicit: boolean;
}

export interface NewNoteInput extends PropertyEditingContext, Omit<FolderSources, "resolvedType"> {
  readonly selectedType: string;
  readonly title?: string;
  readonly userEdits?: Values;
  /** What the person touched, also where they put back the old value. */
  readonly editedKeys?: Iterable<string>;
  /**
   * Read only for the title and for keys listed as edited that have no entry among the user edits;
   * anything else in it is ignored.
   */
  readonly previousFields?: Values;
  /** What was chosen beside the fields, such as tags. */
  readonly baseDefaults?: Values;
  readonly queryDefaults?: QueryDefaults | null;
  /** The person keeps the type although the view is about another. */
  readonly confirmTypeMismatch?: boolean;
  /** Null is no template; left out, the type decides. */
  readonly templateId?: string | null;
  readonly defaultTemplates?: Readonly<Record<string, string | null>>;
  readonly template?: PlanTemplate | null;
  readonly templateResolution?:
    | (Partial<Omit<TemplateResolution, "template">> & { template?: PlanTemplate | null })
    | null;
  readonly templateMode?: "none";
  readonly templateDecision?: "none" | "use-anyway";
}

export interface PlanDiagnostic {
  /**
   * The first three can be settled by a decision of the person. An invalid value can't: it is an
   * error without a decision, and goes away only when the value changes.
   */
  readonly code: "missing-template" | "incompatible-template" | "query-type-mismatch" | "invalid-property-value";
  readonly severity: "error" | "info";
  readonly requiresDecision: boolean;
  readonly message: string;
  readonly key?: string;
  readonly value?: unknown;
  readonly templateId?: string | null;
  readonly targetType?: string | null;
  readonly selectedType?: string;
  readonly queryType?: string;
}

/** The new note itself, without how it came about. */
export interface NewNoteDraft {
  readonly type: string;
  readonly selectedType: string;
  readonly fields: Values;
  /**
   * The same object as the fields, under a second name.
   */
  readonly values: Values;
  readonly folder: string;
  readonly subdir: string;
  readonly templateId: string | null;
  readonly templateStatus: TemplateResolution["status"];
  readonly body: string;
  readonly cursorOffset: number | null;
}

export interface NewNotePlan extends NewNoteDraft {
  readonly draft: NewNoteDraft;
  readonly typeChain: readonly string[];
  readonly editedKeys: readonly string[];
  /** Where each value came from. */
  readonly provenance: Readonly<Record<string, ValueSource>>;
  readonly diagnostics: readonly PlanDiagnostic[];
  /** What the choices were made on. */
  readonly evidence: {
    readonly selectedType: string;
    readonly queryType: string | null;
    readonly typeMismatch: PlanDiagnostic | null;
    readonly templateTargetType: string | null;
    readonly templateChain: readonly string[];
    readonly folderSource: FolderDecision["source"];
  };
  /**
   * Not the opposite of valid: a bad property value alone makes a plan invalid while there is
   * nothing to decide.
   */
  readonly requiresDecision: boolean;
  readonly valid: boolean;
}

/** What a note is by itself. No template, view or field may change it. */
const IDENTITY: ReadonlySet<string> = new Set(["id", "type", "title", "created", "updated", "filename", "subdir"]);

/** Works out a new note from all that has a say in it. Reads nothing, and reports problems as diagnostics. */
export function planNewNote(input: NewNoteInput): NewNotePlan {
  const type = input.selectedType;
  const resolvedType = resolveEditingNoteType(input, type);
  const schemas = collectPropertyFieldSchemas(input, type, resolvedType);
  const typeChain = noteTypeChain(type, resolvedType, input);
  const definitions = propertyDefinitionsOf(input);
  const { userEdits = {}, previousFields = {}, baseDefaults = {} } = input;
  // Keys that were touched come first, then those with an edit, each once. Touched ["due"] with
  // edits to "due" and "status" gives ["due", "status"].
  const editedKeys = [...new Set([...(input.editedKeys ?? []), ...Object.keys(userEdits)])];
  const fields: Record<string, unknown> = {};
  const provenance: Record<string, ValueSource> = {};
  const diagnostics: PlanDiagnostic[] = [];

  // Layers, defaults and identity all write through here, so a key in the fields has a source as
  // well.
  const put = (key: string, value: unknown, source: ValueSource) => {
    fields[key] = copyPlain(value);
    provenance[key] = source;
  };
  // A key without any schema is let through, so a template may bring properties nobody has
  // defined. A schema that is present but null refuses its key.
  const isRefused = (key: string) => {
    const field = schemas.get(key);
    return (
      IDENTITY.has(key) ||
      isDerivedPropertyDefinition(valueNamed(definitions, key)) ||
      (field ? field.readOnly === true || fieldKindOf(field).isComputed : field === null)
    );
  };
  // An undefined value leaves the lower layer standing, while null, "" and false cover it. Tags
  // are joined instead of covered, except by the person's own: ["a"] from the base and ["b", "a"]
  // from the template give ["a", "b"], and an edit to ["c"] then leaves just ["c"]. That is how a
  // tag can be taken away. Joined tags carry the source of the last layer.
  const layer = (values: Values, source: ValueSource) => {
    for (const [key, value] of Object.entries(values)) {
      if (isRefused(key) || value === undefined) continue;
      // Tags that were typed stand beside those of the template and of the view.
      const known = source === "user" || key !== "tags" ? null : fields[key];
      const isJoined = Array.isArray(known) && Array.isArray(value);
      put(key, isJoined ? [...new Set([...known, ...value])] : value, source);
    }
  };

  // Title and type are put directly because a layer would refuse them. An empty title counts as
  // given; only null and undefined go on to the next source.
  const title = input.title ?? userEdits["title"] ?? previousFields["title"];
  if (title !== undefined) put("title", title, "identity");
  put("type", type, "identity");
  for (const [key, field] of schemas) {
    // The default of the definition comes before that of the schema, and false, 0 or "" from it
    // count as defaults too.
    const value = valueNamed(definitions, key)?.defaultValue ?? field?.default;
    if (value !== undefined && !isRefused(key)) put(key, value, "default");
  }
  layer(baseDefaults, "default");
  const template = resolvePlanTemplate(input, resolvedType, typeChain, diagnostics);
  layer(template.content?.frontmatter ?? {}, "template");
  const typeMismatch = checkQueryType(input);
  if (typeMismatch) diagnostics.push(typeMismatch);
  layer(input.queryDefaults?.values ?? {}, "query");
  // A key that was touched but has no edit takes its previous value, so putting back the old value
  // still wins over the template and the view. If there is none either, the layer skips it.
  const edits = editedKeys.map((key) => [key, Object.hasOwn(userEdits, key) ? userEdits[key] : previousFields[key]]);
  layer(Object.fromEntries(edits), "user");

  // Runs after the last layer, so a bad default that something later covered isn't reported.
  // Fields that never got a value are skipped, not reported as empty. The value as read replaces
  // the raw one, and a message about it names what the plan really holds.
  for (const [key, field] of schemas) {
    if (!field || !Object.hasOwn(fields, key) || isRefused(key)) continue;
    const value = readFieldValue(field, fields[key]);
    fields[key] = value;
    const message = validatePropertyValue(field, value, input);
    if (message) {
      const code = "invalid-property-value";
      diagnostics.push({ code, severity: "error", requiresDecision: false, message, key, value });
    }
  }

  const { folder, source: folderSource } = resolveNewNoteFolder({ ...input, resolvedType });
  const draft: NewNoteDraft = {
    type,
    selectedType: type,
    fields,
    values: fields,
    folder,
    subdir: folder,
    templateId: template.id,
    templateStatus: template.status,
    body: template.content?.body ?? "",
    cursorOffset: template.content?.cursorOffset ?? null,
  };
  return deepFreeze({
    ...draft,
    draft,
    typeChain: [...typeChain],
    editedKeys,
    provenance,
    diagnostics,
    evidence: {
      selectedType: type,
      queryType: typeMismatch?.queryType ?? input.queryDefaults?.noteType ?? null,
      typeMismatch,
      templateTargetType: template.content?.targetType ?? null,
      templateChain: [...typeChain],
      folderSource,
    },
    requiresDecision: diagnostics.some((diagnostic) => diagnostic.requiresDecision),
    valid: !diagnostics.some(({ severity }) => severity === "error"),
  });
}

/** Where a new note goes: what the person chose, else the view's folder, the type's, or that for all notes. */
export function resolveNewNoteFolder(sources: FolderSources): FolderDecision {
  const { dialogFolder, viewNewRowSubdir, resolvedType, typeFolder, workspaceKind = "personal" } = sources;
  // A function, so that the settings are asked only when no other source decides and no general
  // folder was handed in.
  const general = () => sources.generalNoteFolder ?? defaultNoteFolder(workspaceKind);
  const decide = (folder: string, source: FolderDecision["source"]): FolderDecision => ({
    folder,
    subdir: folder,
    source,
    explicit: source === "dialog",
  });
  // Null from the dialog leads to the general folder but still counts as an explicit choice, with
  // "dialog" as its source.
  if (dialogFolder !== undefined) return decide(dialogFolder ?? general(), "dialog");
  if (typeof viewNewRowSubdir === "string") return decide(viewNewRowSubdir, "view");
  // A resolved type has the last word even without a folder: the note then goes to the general
  // one, and the separate type folder isn't looked at.
  const own = resolvedType ? resolvedType.folder : typeFolder;
  return typeof own === "string" ? decide(own, "type") : decide(general(), "general");
}

/** The folder for notes that have no other. Shared workspaces have no inbox. */
export function defaultNoteFolder(workspaceKind = "personal"): string {
  return workspaceKind === "personal" ? getSettings().general.inboxFolder : "";
}

interface TemplateChoice {
  readonly id: string | null;
  readonly status: TemplateResolution["status"];
  readonly content: PlanTemplate | null;
}

function resolvePlanTemplate(
  input: NewNoteInput,
  resolvedType: ResolvedNoteType,
  typeChain: readonly string[],
  diagnostics: PlanDiagnostic[],
): TemplateChoice {
  const { templateResolution: resolution, templateDecision } = input;
  // The template named for this note comes first, then the default set for its type, then the
  // type's own. A null in either of the first two is a choice as well and means no template, so
  // the type's own isn't tried.
  const byType = ownValue(input.defaultTemplates, input.selectedType);
  const isChosen = input.templateId !== undefined || byType !== undefined;
  const chosen = isChosen ? (input.templateId !== undefined ? input.templateId : byType) : resolvedType.template;
  const content = input.template ?? resolution?.template ?? null;
  const none: TemplateChoice = { id: null, status: "none", content: null };
  if (input.templateMode === "none" || (isChosen && !chosen) || resolution?.status === "none") return none;
  // Content handed in without a chosen id still counts, and then lends its own id.
  if (!chosen && !content) return none;
  const id = chosen ?? content?.id ?? resolution?.templateId ?? null;

  // The id stays in the plan so that the person can be asked about it, but without content nothing
  // of the template reaches the fields or the body. Once they decided for none, there is no
  // diagnostic either.
  const refuse = (status: "missing" | "incompatible", targetType: string | null, message: string): TemplateChoice => {
    if (templateDecision === "none") return none;
    const code = `${status}-template` as const;
    diagnostics.push({ code, severity: "error", requiresDecision: true, message, templateId: id, targetType });
    return { id, status, content: null };
  };
  if (resolution?.status === "missing")
    return refuse("missing", null, resolution.message ?? missingTemplateMessage(id));
  if (resolution?.status === "incompatible") {
    const type = typeChain.at(-1) ?? "this note type";
    const message = resolution.message ?? `The selected template is not compatible with ${type}.`;
    return refuse("incompatible", resolution.targetType ?? null, message);
  }
  if (!content) return refuse("missing", null, missingTemplateMessage(id));
  const targetType = content.targetType ?? null;
  // Deciding to use it anyway skips this check, and the template then counts as resolved like one
  // that fits.
  if (!isTemplateCompatibleWithType({ targetType }, { typeChain }) && templateDecision !== "use-anyway") {
    return refuse("incompatible", targetType, incompatibleTemplateMessage(id, targetType));
  }
  return { id, status: "resolved", content };
}

function checkQueryType(input: NewNoteInput): PlanDiagnostic | null {
  const { selectedType, queryDefaults: query, confirmTypeMismatch = false } = input;
  // The view may name its type in three places, and the first that isn't null or undefined counts.
  // Only the same name agrees: a view about "task" differs from a note of a type built on it.
  const queryType = query?.noteType ?? query?.queryType ?? query?.values?.["type"];
  if (typeof queryType !== "string" || queryType === "" || queryType === selectedType) return null;
  // After the person confirms, the mismatch stays in the plan as information but no longer makes
  // it invalid.
  return {
    code: "query-type-mismatch",
    severity: confirmTypeMismatch ? "info" : "error",
    requiresDecision: !confirmTypeMismatch,
    message: `This search finds “${queryType}”, but the new note is a “${selectedType}”.`,
    selectedType,
    queryType,
  };
}
