import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import { reviseNoteTypes } from "../moves/new-note-folders";

/** The settings that name a template by its id. */
const TEMPLATE_SETTINGS = ["templates.todayJournalFooter", "templates.quickCapture", "mealPlanning.recipeTemplate"];

/** Has settings, note types, lists and imports go on with the note into which their template has gone. */
export async function redirectTemplate(data: DataLayerInternals, from: NoteMeta, to: NoteMeta): Promise<void> {
  const { settings } = data.deps;
  for (const name of TEMPLATE_SETTINGS) if (settings?.get(name) === from.id) settings.set?.(name, to.id);
  if (!data.workspace.isPersonal) return;
  await reviseNoteTypes(data, (type) => (type.template === from.id ? { ...type, template: to.id } : type));
  await data.renameInSearches({ of: "template", names: [{ from: from.id, to: to.id }] });
}
