/*
 * Asks for confirmation, has the current calendar manager ignore the series by the id of the
 * event's note, and reports the outcome in a toast.
 */
import { showConfirmDialog } from "../../../kit/dialogs";
import { showToast } from "../../../kit/toast";
import type { CalendarRow } from "../calendar-rows";
import { currentCalendarManager } from "./calendar-manager-port";

/** Asks whether the series of an imported event is to be hidden, and does it. */
export async function ignoreCalendarSeries({ title, noteId }: Pick<CalendarRow, "title" | "noteId">): Promise<void> {
  const isWanted = await showConfirmDialog({
    heading: "Ignore recurring series?",
    message: `“${title}” and future occurrences will be hidden from Quimbel. Your provider calendar will not be changed. You can restore the series from Calendar settings.`,
    confirmText: "Ignore series",
  });
  if (!isWanted) return;
  try {
    // Looked up after the answer, since the manager may change while the dialog is open. Having
    // none ends in the same toast as a failed request.
    const manager = currentCalendarManager();
    if (!manager) throw new Error("No calendar is imported.");
    await manager.ignoreEventSeries(noteId);
    showToast({ message: "Recurring series ignored. Existing Quimbel events were cleared." });
  } catch {
    showToast({ message: "The recurring series could not be ignored." });
  }
}
