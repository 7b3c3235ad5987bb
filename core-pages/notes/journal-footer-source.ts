/*
 * Joins the data layer, the settings and the templates into the single source that a journal
 * footer reads from. Values are fetched at each call instead of being kept here, and the
 * subscriptions pass listeners straight on, except that vault events are first turned into lists
 * of file changes.
 */
import type { JournalFooterSource } from "../../ui/editor/pane/today-journal-footer";
import { createTemplates } from "../../ui/note-actions/templates";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { subscribeWorkspaceContext } from "../../ui/vault/data-layer/workspace-scope";
import { fileChangesOf } from "../../ui/vault/index/file-changes";
import { getSettings, onChange } from "../../ui/vault/settings/settings";

/** The template that the settings name for the place under today's journal entry. */
export function createJournalFooterSource(data: VaultDataLayer): JournalFooterSource {
  const templates = createTemplates(data);
  return {
    vault: data,
    getTemplateId: () => getSettings().templates.todayJournalFooter,
    async get(noteId) {
      const note = await data.get(noteId);
      // A missing note is handed on as it came. Otherwise the date is lifted out of the
      // frontmatter, undefined if there is none.
      return note && { ...note, date: note.frontmatter["date"] };
    },
    applyTemplate: async (templateId, about) => (await templates.applyTemplate(templateId, about))?.body ?? null,
    isWorkspaceReadOnly: () => data.workspacePolicy.kind !== "personal",
    onSettingsChange: onChange,
    onWorkspaceChange: subscribeWorkspaceContext,
    onVaultChange: (listener) => data.onVaultChange((event) => listener(fileChangesOf(event))),
  };
}
