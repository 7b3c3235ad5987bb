/*
 * Lets the person pick a template and puts it into the note being edited. The typed command text
 * goes first, then the picker opens, and the chosen template is resolved against the note's
 * present fields. Changed fields are stored before the text is inserted, so a refusal or failure
 * over privacy stops the insertion while the note is still untouched by the template.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showConfirmDialog } from "../../../kit/dialogs";
import { keepTyping, openWhenLoaded } from "../../../kit/keep-typing";
import { showToast } from "../../../kit/toast";
import type { NoteFrontmatter } from "../../../note/text/records";
import { CALENDAR_MANAGED_KEYS } from "../../../note/types/builtins";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { whatHidingDoes } from "../../kit/agree-to-carry";
import type { AppliedTemplate, TemplateServices } from "../../kit/contracts/slash-services";
import { copyTemplateBlocks } from "../../kit/copy-blocks";
import { insertLate } from "../../kit/late-change";
import { editorServices } from "../../kit/services";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";

/** Puts a template's text at the caret, and its fields into the note where the note has none. */
export async function insertTemplateAtCaret(view: EditorView, start: number): Promise<void> {
  const { head } = view.state.selection.main;
  // Removed before the picker opens, so the command text stays gone even when nothing is chosen.
  // An empty range dispatches nothing.
  if (start < head) view.dispatch({ changes: { from: start, to: head }, userEvent: "delete" });
  view.focus();
  const { templates, pickItem } = editorServices();
  // Whoever knows the template types its name at once, and then the words that follow it.
  const listing = Promise.resolve(templates?.listTemplates()).then((items = []) => (items.length > 0 ? items : null));
  // A missing template service and an empty list both arrive as null and lead to the notice, whose
  // own null answer then ends the insertion below.
  const chosen = await openWhenLoaded(listing, (items) => (items ? (pickItem?.(items) ?? null) : tellNoTemplates()));
  if (!templates || !chosen) return;
  const handOverWords = keepTyping();
  try {
    await insertTemplate(view, templates, chosen.id);
  } finally {
    // Runs on every way out, including early returns and errors, so the words typed meanwhile are
    // always handed over.
    handOverWords(view.hasFocus);
  }
}

async function tellNoTemplates(): Promise<null> {
  await showConfirmDialog({
    heading: "No templates yet",
    message: "Create a note with template set to true (and optionally a target-type) to use it here.",
    confirmText: "OK",
    cancelText: "",
  });
  return null;
}

async function insertTemplate(view: EditorView, templates: TemplateServices, templateId: string): Promise<void> {
  const noteId = view.state.facet(editorSourceNoteId);
  const data = view.state.facet(editorVault);
  const note = noteId ? await data?.get(noteId) : null;
  // Tags and privacy get explicit defaults, so a template that says private: false changes nothing
  // in a note that doesn't mention it.
  const existingFields = { ...note?.frontmatter, tags: [...(note?.tags ?? [])], private: note?.private ?? false };
  const title = note?.title ?? "";
  const folder = noteId ? data?.getFile(noteId)?.subdir : undefined;
  const result = await templates.resolveAndApply({ templateId, existingFields, title, folder });
  if (!result.applied) return;

  const isManaged = note?.type === "event" && note.customProperties["calendarManaged"] === true;
  const fields = newFields(result, existingFields, isManaged);
  // True only when the note isn't private yet: an equal value has already been filtered out of the
  // fields.
  const becomesPrivate = fields["private"] === true;
  if (noteId && data && becomesPrivate && !(await mayHide(data, noteId))) return;
  if (noteId && Object.keys(fields).length > 0) {
    try {
      await data?.update(noteId, fields, undefined, "template");
    } catch (error) {
      // The text is what the person asked for, but that of a private template is for a private note.
      if (becomesPrivate) return void showToast({ message: `The template can’t be inserted: ${messageOf(error)}` });
    }
  }
  if (noteId && data) await copyTemplateBlocks(data, templateId, noteId, result.body);
  // Read after all the waiting above, since the caret may have moved since the command was typed.
  const at = view.state.selection.main.head;
  // The length is taken from the editor's text, which counts each line break as one position. At
  // 20 with a length of 50, a cursor offset of 80 is held to 70; without an offset the caret lands
  // at the end.
  const insert = view.state.toText(result.body);
  await insertLate(view, result.body, {
    changes: { from: at, insert },
    selection: { anchor: at + Math.min(result.cursorOffset ?? insert.length, insert.length) },
    scrollIntoView: true,
    userEvent: "input",
  });
  view.focus();
}

/** Whoever shares the note is asked before others lose it. */
async function mayHide(data: VaultDataLayer, noteId: string): Promise<boolean> {
  const { message, isShared } = await whatHidingDoes(data, noteId);
  const question = { message: `This template is private. ${message}`, confirmText: "Insert", cancelText: "Cancel" };
  return !isShared || showConfirmDialog({ heading: "Make this note private?", ...question, careful: true });
}

/** What the template adds. The calendar's own fields stay with the calendar. */
function newFields(
  { fields, setsType = false }: AppliedTemplate,
  existing: NoteFrontmatter,
  isManaged: boolean,
): NoteFrontmatter {
  return Object.fromEntries(
    Object.entries(fields).filter(([key, value]) => {
      // In an event that the calendar manages, its keys are dropped; in other notes only the type
      // is, unless the template sets it.
      if (isManaged ? CALENDAR_MANAGED_KEYS.has(key) : key === "type" && !setsType) return false;
      // Compared as JSON, so lists with equal members in the same order count as unchanged.
      return JSON.stringify(value) !== JSON.stringify(existing[key]);
    }),
  );
}
