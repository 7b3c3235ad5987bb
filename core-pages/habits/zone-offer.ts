import { countOf } from "../../shared/count-of";
import { wallTimeInZone } from "../../shared/day-keys";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { systemTimeZone } from "../../ui/records/routines/habit-today";
import { placeOfTimeZone } from "../../ui/records/routines/time-zones";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../../ui/vault/index/records";
import { readDeviceKey, writeDeviceKey } from "../../ui/vault/startup/device-keys";
import { HABITS_SOURCE } from "./bulk-edits";

/** Changes habits one by one, and says which couldn't be changed. */
type ChangeHabits = (habitIds: readonly string[], write: (habitId: string) => Promise<unknown>) => Promise<void>;

/**
 * A habit's days begin in the time zone in which it was made. Whoever has moved would check in for the wrong day, and is
 * offered the new zone, once for each move.
 */
export class ZoneOffer {
  readonly element = buildElement("div", { class: "kit-notice habits-zone", role: "status", hidden: true });
  private readonly key: string;
  private shown: readonly NoteMeta[] = [];
  private text = "";

  constructor(
    private readonly data: VaultDataLayer,
    private readonly change: ChangeHabits,
  ) {
    this.key = `quimbel-habits-zone:${data.getLocalSettingsScopeKey()}`;
  }

  update(habits: readonly NoteMeta[], now: number): void {
    const here = systemTimeZone();
    const clock = wallTimeInZone(now, here);
    const elsewhere = habits.filter(
      ({ habitTimezone: zone, habitLifecycle }) =>
        zone !== undefined && habitLifecycle !== "archived" && wallTimeInZone(now, zone) !== clock,
    );
    const answered = readDeviceKey(localStorage, this.key);
    // Who is home again is asked once more on the next journey.
    if (elsewhere.length === 0 && answered !== null && answered !== here) writeDeviceKey(localStorage, this.key, null);
    // What others share has the days of whoever made it.
    const isOffered = elsewhere.length > 0 && answered !== here && this.data.workspacePolicy.kind === "personal";
    this.element.hidden = !isOffered;
    this.shown = elsewhere;
    if (isOffered) this.show(here);
  }

  private show(here: string): void {
    const { shown } = this;
    const zones = [...new Set(shown.map(({ habitTimezone }) => placeOfTimeZone(habitTimezone!)))];
    const which =
      shown.length === 1
        ? `“${shown[0]!.title}” still counts its`
        : `${countOf(shown.length, "habit")} still count their`;
    const where = zones.length === 1 ? `${zones[0]} time` : "other time zones";
    const text = `This computer is in ${placeOfTimeZone(here)} time now. ${which} days in ${where}.`;
    if (text === this.text) return;
    this.text = text;
    this.element.replaceChildren(
      buildElement("p", { text }),
      createButton({
        label: `Use ${placeOfTimeZone(here)} time`,
        kind: "primary",
        small: true,
        onClick: () => void this.move(here),
      }),
      createButton({ label: "Leave as it is", small: true, onClick: () => this.answer(here) }),
    );
  }

  private answer(here: string): void {
    writeDeviceKey(localStorage, this.key, here);
    this.element.hidden = true;
  }

  private async move(here: string): Promise<void> {
    const habits = this.shown.map(({ id }) => id);
    this.answer(here);
    await this.change(habits, (id) => {
      const { habitSchedule, habitScheduleSource } = this.data.getFile(id) ?? {};
      // A rule from before schedules stays as it is. The zone beside it counts.
      return habitSchedule && habitScheduleSource === "canonical"
        ? this.data.updateHabitSchedule(id, { ...habitSchedule, timezone: here }, { source: HABITS_SOURCE })
        : this.data.setValues(id, () => ({ timezone: here }), { source: HABITS_SOURCE });
    });
  }
}
