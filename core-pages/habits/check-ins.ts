import { jsonEqual } from "../../shared/json/values";
import type { DateKey } from "../../ui/records/routines/date-keys";
import type { HabitOccurrence } from "../../ui/records/routines/types";
import type { HabitCompletionDialogResult } from "../../ui/routines/dialogs/completion-dialog";
import { mergeHabitRecentRecords } from "../../ui/routines/habits/history";
import type { HabitViewModel } from "../../ui/routines/habits/view-model";
import type { NoteMeta } from "../../ui/vault/index/records";

type Entries = ReadonlyMap<DateKey, HabitOccurrence | null>;

/** Check-ins that are shown before the index tells of them, so that a press answers at once. */
export class HabitCheckIns {
  /** By habit and day; null for one that is taken away. */
  private readonly entries = new Map<string, Entries>();
  private readonly writing = new Set<string>();
  private readonly versions = new Map<string, number>();

  /** Another number after each change of what `apply` adds to a habit. */
  versionOf(habitId: string): number {
    return this.versions.get(habitId) ?? 0;
  }

  isWriting(habitId: string, date?: DateKey): boolean {
    if (date !== undefined) return this.writing.has(`${habitId}:${date}`);
    return [...this.writing].some((key) => key.startsWith(`${habitId}:`));
  }

  /** The days of a habit that are being written, as one text. */
  writingDays(habitId: string): string {
    return [...this.writing].filter((key) => key.startsWith(`${habitId}:`)).join();
  }

  /** Shows a change while it is written; when that fails, the days are again what they were. */
  async write(habitId: string, changes: Entries, write: () => Promise<unknown>, render: () => void): Promise<void> {
    const before = this.entries.get(habitId);
    const keys = [...changes.keys()].map((date) => `${habitId}:${date}`);
    this.set(habitId, new Map([...(before ?? []), ...changes]));
    for (const key of keys) this.writing.add(key);
    render();
    try {
      await write();
    } catch (error) {
      const rest = new Map(this.entries.get(habitId));
      for (const date of changes.keys()) rest.delete(date);
      this.set(habitId, rest);
      throw error;
    } finally {
      for (const key of keys) this.writing.delete(key);
      render();
    }
  }

  /** The habit's record as it will be. */
  apply(habit: NoteMeta): NoteMeta {
    const entries = this.entries.get(habit.id);
    if (!entries) return habit;
    const { habitRecent } = habit;
    const dates = [...entries.keys()].sort();
    const records = [...entries.values()].filter((record) => record !== null);
    const others = habitRecent && {
      ...habitRecent,
      records: habitRecent.records.filter(({ date }) => !entries.has(date)),
    };
    const base = others ? { ...habit, habitRecent: others } : habit;
    return mergeHabitRecentRecords(base, records, { from: dates[0]!, to: dates.at(-1)! });
  }

  /** Lets go of what the index tells by now. */
  reconcile(habits: readonly NoteMeta[]): void {
    const byId = new Map(habits.map((habit) => [habit.id, habit]));
    for (const [habitId, entries] of this.entries) {
      const recent = byId.get(habitId)?.habitRecent;
      const open = [...entries].filter(([date, record]) => {
        if (!recent || date < recent.from || date > recent.to) return true;
        const told = recent.records.find((other) => other.date === date) ?? null;
        return !isSameCheckIn(record, told) && this.isWriting(habitId, date);
      });
      this.set(habitId, byId.has(habitId) ? new Map(open) : new Map());
    }
  }

  private set(habitId: string, entries: Entries): void {
    if (entries.size === 0 && !this.entries.has(habitId)) return;
    this.versions.set(habitId, this.versionOf(habitId) + 1);
    if (entries.size > 0) this.entries.set(habitId, entries);
    else this.entries.delete(habitId);
  }
}

function isSameCheckIn(a: HabitOccurrence | null, b: HabitOccurrence | null): boolean {
  const said = (record: HabitOccurrence | null) => record && [record.status, record.value, record.note, record.target];
  return jsonEqual(said(a) ?? null, said(b) ?? null);
}

/** A check-in as it will stand in the note. */
export function buildOptimisticHabitOccurrence(
  { id, target }: HabitViewModel,
  existing: HabitOccurrence | null,
  { date, status, value, note, targetOverride }: Extract<HabitCompletionDialogResult, { action: "set" }>,
  now: string,
): HabitOccurrence {
  return {
    id: `${id}:${date}`,
    date,
    status,
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
    ...(status === "completed"
      ? { completedAt: now, ...(value !== undefined && { value }), target: targetOverride ?? target }
      : { skippedAt: now }),
    ...(note !== "" && { note }),
  };
}
