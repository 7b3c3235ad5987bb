import { jsonEqual } from "../../../shared/json/values";
import type { HabitSchedule } from "../../records/routines/types";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { HabitViewModel } from "../habits/view-model";
import { type HabitScheduleDialogResult, showHabitScheduleDialog, shownLifecycle } from "./schedule-dialog";

type EditedHabit = Pick<HabitViewModel, "id" | "row" | "schedule" | "target" | "lifecycle">;

/** Lets the person change when a habit is due, what it has to reach and whether it rests. Null when cancelled. */
export async function editHabit(
  data: VaultDataLayer,
  { id, row, schedule, target, lifecycle: before }: EditedHabit,
  source: string,
): Promise<HabitSchedule | null> {
  const options = { source };
  const shown = shownLifecycle(row, schedule);
  // What a try has written before it failed is no longer what the dialog was opened with.
  const known = { schedule, target, lifecycle: before };
  let present: HabitSchedule | null = null;
  const save = async (result: HabitScheduleDialogResult) => {
    const { status, pausedUntil } = result.lifecycle;
    const isRestSame =
      status === shown && pausedUntil === (shown === "paused" ? (schedule?.pausedUntil ?? null) : null);
    // What was left as it was here may have changed elsewhere while the dialog stood open.
    if (result.replaceLegacy || !jsonEqual(result.schedule, known.schedule)) {
      const present = data.getFile(id)?.habitSchedule;
      const pause = isRestSame && present ? { pausedUntil: present.pausedUntil } : {};
      await data.updateHabitSchedule(id, { ...result.schedule, ...pause }, options);
      known.schedule = result.schedule;
    }
    if (!jsonEqual(result.target, known.target)) {
      await data.updateHabitTarget(id, result.target, options);
      known.target = result.target;
    }
    present = isRestSame ? (data.getFile(id)?.habitSchedule ?? result.schedule) : result.schedule;
    if (isRestSame) return;
    if (status === "archived") await data.archiveHabit(id, options);
    else {
      if (known.lifecycle === "archived") await data.unarchiveHabit(id, options);
      known.lifecycle = "active";
      if (status === "active") await data.resumeHabit(id, options);
      // Without an end it rests already, and goes on.
      else if (pausedUntil) await data.pauseHabitUntil(id, pausedUntil, options);
    }
  };
  const result = await showHabitScheduleDialog({ habit: row, schedule, target, title: "Edit habit", save });
  return result && present;
}

/** The same for a habit that is shown elsewhere, by its id. */
export async function editHabitById(
  data: VaultDataLayer,
  noteId: string,
  source: string,
): Promise<HabitSchedule | null> {
  const row = data.getFile(noteId);
  return row ? editHabit(data, new HabitViewModel(row, { now: Date.now() }), source) : null;
}
