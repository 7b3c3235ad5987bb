/*
 * Makes new notes for a search view so that they fit what it searches for. One way goes through
 * the application's dialog, the other straight from the line under a table. Both begin with the
 * context of the view, which gives the type, the query and the values it asks for, and both end in
 * createRequestedNote. Before that, questions may come up about a type or a folder that doesn't
 * fit, and a refusal ends the way with nothing made. Answers can be remembered in the
 * configuration of the view.
 */
import { openWhenLoaded } from "../../kit/keep-typing";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { type CreatedNote, createRequestedNote } from "../../note-actions/create-note";
import type { QuickNoteResult } from "../../note-actions/dialogs/new-note-request";
import { newNoteDialogOptions } from "../../note-actions/new-note-options";
import { type NewNotePlan, planNewNote } from "../../note-actions/new-note-plan";
import { createTemplates } from "../../note-actions/templates";
import { localDateKey } from "../../records/routines/completion-inputs";
import { hasPage } from "../../records/workspace/workspace-state";
import type { SearchView } from "../contract/view";
import { type FieldValues, mergeFieldSets, type NewRowContext, newRowContext, resolveNewRowFolder } from "./defaults";
import { confirmWithReminder } from "./reminder-dialog";

/** Asks before a note is made whose type the view's query leaves out. False when it isn't to be made. */
export async function confirmTypeMismatch(view: SearchView, { type, valid, query }: NewRowContext): Promise<boolean> {
  const { queryType } = query;
  // An invalid context is refused without a question.
  if (!valid) return false;
  // A type finds the notes of those that extend it.
  const isFound = queryType === null || getNoteTypeRegistry().resolve(type).chain.includes(queryType);
  // If the view searches for "task" and the new type extends it, the chain holds "task" and nobody
  // is asked.
  if (isFound || queryType === type || view.config.suppressTypeMismatchConfirm) return true;
  const { confirmed, dontRemind } = await confirmWithReminder({
    heading: "Type mismatch",
    message: `This view searches for “${queryType}”, but new items are set to “${type}”. The selected type will be kept. Continue?`,
    confirmText: "Use selected type",
    cancelText: "Cancel",
  });
  // Remembered only together with a yes. Once the setting is stored this function answers true, so
  // a remembered no would turn into consent. The type is stored in the same patch, since the
  // consent was given for it.
  if (confirmed && dontRemind && view.isEditing)
    view.applyConfigPatch({ suppressTypeMismatchConfirm: true, newRowType: type });
  return confirmed;
}

/** Asks where a new note goes that would otherwise land in another folder than its type's. */
export async function confirmFolder(view: SearchView, type: string, folder: string): Promise<boolean> {
  const { newRowSubdir, suppressFolderConfirm } = view.config;
  const usual = view.data.getSubdirForType(type);
  // No question for an empty folder, the type's usual one, or one the view already names for new
  // rows.
  if (folder === "" || folder === usual || newRowSubdir === folder || suppressFolderConfirm) return true;
  const { confirmed, dontRemind } = await confirmWithReminder({
    heading: "Save location",
    message: `This note will be saved to "${folder}/" so it appears in this view. Continue?`,
    confirmText: "Create here",
    cancelText: "Cancel",
  });
  // As with the type, a refusal is not remembered, because the setting means yes from then on.
  if (confirmed && dontRemind && view.isEditing)
    view.applyConfigPatch({ suppressFolderConfirm: true, newRowSubdir: folder });
  return confirmed;
}

/** Opens the application's dialog for new notes with what the view needs of them. The answer makes the note. */
export async function askForNewNote(
  view: SearchView,
  groupDefaults: FieldValues = {},
): Promise<(() => Promise<CreatedNote>) | null> {
  // A group of a folder says where the note goes, and one of a type what it is: neither is a property of it.
  const { folder: groupFolder, type: groupType, ...groupValues } = groupDefaults;
  const context = newRowContext(view, groupType);
  // The view may have been closed while the question was open.
  if (!(await confirmTypeMismatch(view, context)) || view.isDestroyed) return null;
  const { type, query } = context;
  const { defaultTemplate } = view.config;
  const values = mergeFieldSets(context.values, groupValues);
  const templates = createTemplates(view.data);
  // Loading starts here, while the options are still being put together; openWhenLoaded receives
  // the promise.
  const dialog = import("../../note-actions/dialogs/new-note-dialog");
  // The folder of a group wins over the one worked out from the query, even when it is the empty
  // string.
  const options = {
    ...newNoteDialogOptions(view.data, templates, hasPage),
    defaultType: type,
    defaultSubdir: typeof groupFolder === "string" ? groupFolder : resolveNewRowFolder(view, type, query).folder,
    queryDefaults: { ...queryDefaultsOf(context), values },
    confirmTypeMismatch: true,
    showInsertLinkOption: false,
    ...(typeof values["title"] === "string" && { defaultTitle: values["title"] }),
    ...(defaultTemplate && { defaultTemplates: { [type]: defaultTemplate } }),
  };
  const request = await openWhenLoaded(dialog, ({ showQuickNoteDialog }) => showQuickNoteDialog(options));
  // Closing the dialog without a request gives null. Otherwise nothing is written until the caller
  // calls the function it gets.
  return request && (() => createRequestedNote(view.data, templates, withValues(request, values)));
}

/** The dialog shows only some of what the view asks for. What the person filled in goes before it. */
function withValues(request: QuickNoteResult, values: FieldValues): QuickNoteResult {
  // A request with a draft is passed on as it is; the view's values already went into the dialog
  // with the query defaults.
  if (request.creationDraft) return request;
  const { title: _, type: __, tags, ...others } = values;
  const given = Object.fromEntries(
    Object.entries(others).filter(([key]) => {
      // An empty field takes the view's value, except for the due date: left empty, it stays
      // empty. With "high" asked for, an empty priority becomes "high", but an empty due date gets
      // no date.
      const own = (request as unknown as FieldValues)[key];
      return own === undefined || (own === "" && key !== "due");
    }),
  );
  // A task that nobody said more about is open.
  if (request.type === "task" && !request.status && given["status"] === undefined) given["status"] = "todo";
  // The person's tags come first and doubles are dropped: "a, b" with "b, c" gives "a, b, c".
  const merged = [...new Set([...(request.tags ?? []), ...(Array.isArray(tags) ? tags.map(String) : [])])];
  // The request's own extra fields are spread last and so win over those of the view.
  return {
    ...request,
    ...(merged.length > 0 && { tags: merged }),
    extraFields: { ...given, ...request.extraFields },
  };
}

/**
 * What the query doesn't say is left out rather than passed as null. An empty subdir is kept,
 * since only undefined counts as unsaid.
 */
function queryDefaultsOf({ query }: NewRowContext) {
  return {
    ...(query.noteType !== null && { noteType: query.noteType }),
    ...(query.queryType !== null && { queryType: query.queryType }),
    ...(query.subdir !== undefined && { subdir: query.subdir }),
  };
}

export interface EntryLineNote {
  readonly title: string;
  /** What the view asks for, and what was filled in. */
  readonly values: FieldValues;
  /**
   * Tells which of the values somebody filled in, as the values alone don't show it.
   */
  readonly editedKeys: Iterable<string>;
}

/**
 * Covers the expected ends only. An error while the note is being made is thrown to the caller.
 */
export type EntryLineOutcome =
  | { readonly status: "created"; readonly id: string }
  | { readonly status: "cancelled" }
  | { readonly status: "invalid"; readonly message: string };

/** Makes the note of the line under a table. */
export async function createFromEntryLine(view: SearchView, note: EntryLineNote): Promise<EntryLineOutcome> {
  // No group is involved here, so the type comes from the view alone. This way asks only about the
  // folder.
  const context = newRowContext(view);
  const { type, resolvedType, query } = context;
  const { title, editedKeys } = note;
  const templates = createTemplates(view.data);
  // The view's template goes before that of the type.
  const templateId = view.config.defaultTemplate ?? resolvedType.template;
  let draft: NewNotePlan | undefined;
  // Only custom types are planned beforehand; the others go on without a draft.
  if (resolvedType.custom) {
    // A template that can't be loaded doesn't stop the note: the plan is then made with null in
    // its place.
    const template = templateId
      ? await templates.loadTemplateForCreation(templateId, { title }).catch(() => null)
      : null;
    // Copied into a set because the keys are needed twice, and an iterable may be used up after
    // one pass.
    const edited = new Set(editedKeys);
    draft = planNewNote({
      selectedType: type,
      resolvedType,
      title,
      propertyDefinitions: currentPropertyDefinitions(),
      userEdits: Object.fromEntries(Object.entries(note.values).filter(([key]) => edited.has(key))),
      editedKeys: edited,
      queryDefaults: { ...queryDefaultsOf(context), values: context.values },
      confirmTypeMismatch: true,
      templateId,
      template,
    });
    // Checked before the folder question, so nobody confirms a place for a note that can't be
    // made. Lesser diagnostics don't stop it.
    const problem = draft.diagnostics.find(({ severity }) => severity === "error");
    if (problem) return { status: "invalid", message: problem.message };
  }
  const { folder } = resolveNewRowFolder(view, type, query);
  if (!(await confirmFolder(view, type, folder))) return { status: "cancelled" };
  // Title and type are passed on by themselves, so they must not turn up again among the extra
  // fields.
  const { title: _, type: __, tags, ...extraFields } = note.values;
  const { id } = await createRequestedNote(view.data, templates, {
    title,
    type,
    subdir: folder,
    templateId,
    insertLink: false,
    ...(Array.isArray(tags) && { tags: tags.map(String) }),
    extraFields: type === "habit" ? habitFields(extraFields) : extraFields,
    ...(draft && { creationDraft: draft }),
  });
  return { status: "created", id };
}

/** A habit that nobody said more about is for every day. */
function habitFields(fields: FieldValues): FieldValues {
  // A field left blank counts as not given; null does not count as empty.
  const isEmpty = (key: string) => fields[key] === undefined || fields[key] === "";
  // The day is the local one, and the repetition starts on the same day.
  const due = isEmpty("due") ? localDateKey(Date.now()) : fields["due"];
  const repeat = {
    version: 1,
    enabled: true,
    frequency: "daily",
    interval: 1,
    scheduleFrom: "due",
    start: due,
    end: { type: "never" },
    count: 0,
    completedUntil: null,
  };
  // The order matters. Quantity and mode stand before the given fields, which may replace them.
  // Due date, status and repetition stand after, since a blank field would otherwise overwrite the
  // default: a quantity of 3 with a blank status gives 3 and "active".
  return {
    habitQuantity: 1,
    habitMode: "atLeast",
    ...fields,
    due,
    ...(isEmpty("status") && { status: "active" }),
    ...(isEmpty("repeat") && { repeat }),
  };
}
