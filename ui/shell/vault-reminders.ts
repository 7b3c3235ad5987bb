import { messageOf } from "../../shared/error-message";
import { writeNoteProperty } from "../editor/pane/note-property-write";
import { createPaneData } from "../editor/pane/vault-pane-data";
import { getReminderNotifier } from "../routines/reminders/notification-plan";
import { createReminderTray } from "../routines/reminders/reminder-tray";
import { remindAtKey } from "../routines/reminders/reminders";
import { watchTasks } from "../routines/watch-notes";
import type { VaultDataLayer } from "../vault/data-layer/internals";
import { adoptedNoteId } from "../vault/data-layer/notes/adopted-id";
import { getSettings } from "../vault/settings/settings";
import { showToast } from "./kit/toast";
import { shellActions } from "./workspace-renderer/records/shell-actions";

/** Reminds of a vault's tasks when their time has come. The answer ends that. */
export function showVaultReminders(vault: VaultDataLayer): () => void {
  const data = createPaneData(vault);
  const tray = createReminderTray({
    openNote: (id) =>
      void adoptedNoteId(vault, id).then(
        (noteId) => shellActions.shellNavigate?.("notes", { noteId }),
        (error: unknown) => showToast({ message: `The task could not be opened: ${messageOf(error)}` }),
      ),
    subscribeTasks: (listener) => watchTasks(vault, listener),
    writeRemindAt: async (taskId, value) => {
      const noteId = await adoptedNoteId(vault, taskId);
      if (value === "" && data.deleteProperty) await data.deleteProperty(noteId, remindAtKey);
      else await writeNoteProperty(noteId, remindAtKey, value, { data });
    },
    async completeTask(task) {
      const id = await adoptedNoteId(vault, task.id);
      // The index knows too little of a rule to tell whether the task comes back.
      const note = await vault.get(id);
      if (!note) throw new Error("The task is no longer there.");
      const values = { ...note.customProperties, ...note.frontmatter, type: "task" };
      return writeNoteProperty(id, "status", "done", { data, note: values });
    },
    readDefaultPostpone: () => getSettings().general.reminderPostpone,
    showToast,
    notifier: getReminderNotifier(),
    isPublic: (noteId) => {
      const meta = vault.getDerivedReadableMetaById(noteId);
      return meta != null && meta.private !== true;
    },
  });
  return () => tray.destroy();
}
