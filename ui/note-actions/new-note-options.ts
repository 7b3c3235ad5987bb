/*
 * Gathers what the new-note dialog works with into one options object. Folder defaults and
 * excluded types are worked out once, when the function is called, whereas the folder tree, the
 * readers of a folder and the templates are looked up through callbacks as the dialog asks.
 * Loading a template takes two steps in a fixed order, since its fit to the type is judged on the
 * loaded content.
 */
import { openWhenLoaded } from "../kit/keep-typing";
import { CREATABLE_NOTE_TYPES } from "../note/types/builtins";
import { getNoteTypeRegistry } from "../note/types/shared-registry";
import type { PageId } from "../records/workspace/core-pages";
import { PAGES_OF_TYPES } from "../records/workspace/item-identity";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { getSettings } from "../vault/settings/settings";
import type { QuickNoteOptions } from "./dialogs/new-note-request";
import { whoGetsNewNote } from "./places/who-gets-new-note";
import type { NoteTemplates } from "./templates";

/** What the new-note dialog knows of the open vault: its folders, its types and its templates. */
export function newNoteDialogOptions(
  data: VaultDataLayer,
  templates: NoteTemplates,
  hasPage: (pageId: PageId) => boolean,
): QuickNoteOptions {
  // A type in both lists does no harm: the names become keys of one object below, where the second
  // writes the same folder again.
  const types = [...CREATABLE_NOTE_TYPES, ...Object.keys(getNoteTypeRegistry().getNoteTypes())];
  const { recipeTemplate } = getSettings().mealPlanning;
  return {
    vault: data,
    ...(recipeTemplate && { defaultTemplates: { recipe: recipeTemplate } }),
    subdirDefaults: Object.fromEntries(types.map((type) => [type, data.getSubdirForType(type)])),
    generalNoteFolder: data.getSubdirForType("note"),
    excludeTypes: [
      ...[...PAGES_OF_TYPES].flatMap(([type, { pageId }]) => (hasPage(pageId) ? [] : [type])),
      // A journal is nobody's but one's own.
      ...(data.workspacePolicy.kind === "shared-workspace" ? ["journal"] : []),
    ],
    getFolderTree: () => data.listFolderTree(),
    whoGets: (folder) => whoGetsNewNote(data, folder),
    async editHabitSchedule({ schedule, target, title, saveLabel }) {
      const options = { schedule, target, title, saveText: saveLabel, allowArchive: false };
      const dialog = import("../routines/dialogs/schedule-dialog");
      const chosen = await openWhenLoaded(dialog, ({ showHabitScheduleDialog }) => showHabitScheduleDialog(options));
      // Null from a dialog that was closed goes through as it is.
      return chosen && { schedule: chosen.schedule, target: chosen.target };
    },
    listTemplates: ({ targetTypes }) => templates.listTemplates({ targetTypes }),
    // Null means no template at all. One that is missing or doesn't fit still gives its status and
    // message, but with a null template, so its content can't slip into the note.
    async loadTemplateForCreation({ templateId, title, typeChain }) {
      const template = await templates.loadTemplateForCreation(templateId, { title });
      const { status, targetType, message } = await templates.resolveTemplateForType({
        templateId,
        template,
        typeChain,
      });
      if (status === "none") return null;
      return { status, targetType, ...(message && { message }), template: status === "resolved" ? template : null };
    },
  };
}
