/*
 * Puts a habit's target and the fate of its older recurrence rule into short texts. Both functions
 * take values of unknown shape and read them through tolerant helpers first.
 */
import { asPlainObject } from "../../../shared/json/values";
import { showNumber } from "../../note/properties/number-text";
import { habitTargetFromFields, normalizeHabitTarget } from "../../records/routines/habit-target";
import type { HabitTargetMode } from "../../records/routines/types";
import type { NoteMeta } from "../../vault/index/records";

export const TARGET_MODE_LABELS: Readonly<Record<HabitTargetMode, string>> = {
  doneOnly: "Done only",
  atLeast: "At least",
  exact: "Exactly",
  atMost: "At most",
};

/** What a habit has to reach, in a few words. */
export function habitTargetLabel(value: unknown): string {
  // The fields are read one by one only if the value as a whole yields no target.
  const { mode, quantity, unit } = normalizeHabitTarget(value).target ?? habitTargetFromFields(value);
  if (mode === "doneOnly") return TARGET_MODE_LABELS.doneOnly;
  // A missing quantity is shown as 1. Mode atLeast with 8 and "km" reads "At least 8 km"; an empty
  // unit leaves no space at the end.
  return `${TARGET_MODE_LABELS[mode]} ${showNumber(quantity ?? 1)}${unit === "" ? "" : ` ${unit}`}`;
}

type HabitRecord = Pick<
  NoteMeta,
  "habitScheduleSource" | "habitScheduleLegacyKind" | "habitScheduleLegacyReason" | "habitScheduleLegacyMapping"
>;

/** What became of the rule of a habit from before schedules; empty when there is nothing to say. */
export function habitLegacyScheduleNotice(habit: unknown): string {
  const record = asPlainObject(habit) as HabitRecord;
  const {
    habitScheduleSource: source,
    habitScheduleLegacyReason: reason,
    habitScheduleLegacyMapping: mapping,
  } = record;
  if (source !== "legacy" && source !== "invalid") return "";
  // Without a kind the source decides: "invalid" gives the invalid text, "legacy" the one about
  // not being representable. A mapped kind without a mapping ends there too.
  const kind = record.habitScheduleLegacyKind ?? source;
  if (kind === "mapped" && mapping) return `Legacy recurrence mapped as ${mapping}.`;
  const text = kind === "invalid" ? "Legacy recurrence is invalid" : "Legacy recurrence is not exactly representable";
  return reason ? `${text}: ${reason}.` : `${text}.`;
}
