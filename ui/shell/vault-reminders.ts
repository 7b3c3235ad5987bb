import { messageOf } from "../../shared/error-message";
import { patchNote, writeNoteProperty } from "../editor/pane/note-property-write";
import { createPaneData } from "../editor/pane/vault-pane-data";
import { showToast } from "../kit/toast";
import { shellActions } from "../records/workspace/shell-actions";
import { getReminderNotifier } from "../routines/reminders/notification-plan";
import { createReminderTray } from "../routines/reminders/reminder-tray";
import { remindAtKey } from "../routines/reminders/reminders";
import { watchTasks } from "../routines/watch-notes";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { getSettings } from "../vault/settings/settings";

/** Reminds of a vault's tasks when their time has come. The answer ends that. */
export function showVaultReminders(vault: VaultDataLayer): () => void {
  const data = createPaneData(vault);
  const writeRemindAt = async (taskId: string, value: string) => {
    const noteId = await vault.ensureId(taskId);
    // Of a repeating task that was done, the reminder is gone by then. It mustn't come back as an empty one.
    if (value === "") await patchNote(data, noteId, { [remindAtKey]: undefined });
    else await writeNoteProperty(noteId, remindAtKey, value, { data });
  };
  const tray = createReminderTray({
    openNote: (noteId) => shellActions.shellNavigate?.("notes", { noteId }),
    subscribeTasks: (listener) => watchTasks(vault, listener),
    writeRemindAt,
    async completeTask(task) {
      const id = await vault.ensureId(task.id);
      // The index knows too little of a rule to tell whether the task comes back.
      const note = await vault.get(id);
      if (!note) throw new Error("The task is no longer there.");
      const values = { ...note.customProperties, ...note.frontmatter, type: "task" };
      const written = await writeNoteProperty(id, "status", "done", { data, note: values });
      // Of an occurrence that is done, the vault tells itself.
      if (written.status !== "written" || written.occurrence) return;
      const name = `“${task.title || "Untitled task"}”`;
      const undo = async () => {
        try {
          await writeNoteProperty(id, "status", note.frontmatter["status"] ?? "todo", { data });
          await writeRemindAt(id, String(task.custom?.[remindAtKey] ?? ""));
        } catch (error) {
          showToast({ message: `${name} could not be reopened: ${messageOf(error)}` });
        }
      };
      showToast({ message: `${name} is done.`, action: { label: "Undo", onClick: () => void undo() } });
    },
    readDefaultPostpone: () => getSettings().general.reminderPostpone,
    showToast,
    notifier: getReminderNotifier(),
    isPublic: (noteId) => {
      const meta = vault.getFile(noteId);
      return meta != null && meta.private !== true;
    },
  });
  return () => tray.destroy();
}
