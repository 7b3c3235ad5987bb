import { asPlainObject } from "../../../../shared/json/values";
import { type DateKey, isDateKey } from "../../../records/routines/date-keys";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../../vault/startup/device-keys";
import type { PlannerView } from "./contracts";

export interface PlannerState {
  readonly view: PlannerView;
  readonly collapsed: boolean;
  /** The first days of what is shown; null is today. */
  readonly summaryDate: DateKey | null;
  readonly weekDate: DateKey | null;
  readonly monthDate: DateKey | null;
}

/** Reads how a planner was left. A month is kept for the day: the next morning begins with the present one. */
export function readPlannerState(
  store: DeviceStore,
  key: string,
  views: readonly PlannerView[],
  today: DateKey,
): PlannerState {
  let stored: unknown = null;
  try {
    stored = JSON.parse(readDeviceKey(store, key) ?? "{}");
  } catch {
    // As if it had never been stored.
  }
  const { view, collapsed, monthDate, monthSavedOn } = asPlainObject(stored);
  const wanted = view === "agenda" ? "summary" : view;
  return {
    view: views.find((known) => known === wanted) ?? views[0] ?? "summary",
    collapsed: collapsed === true,
    summaryDate: null,
    weekDate: null,
    monthDate: isDateKey(monthDate) && monthSavedOn === today ? monthDate : null,
  };
}

export function writePlannerState(store: DeviceStore, key: string, state: PlannerState, today: DateKey): void {
  const { view, collapsed, monthDate } = state;
  const monthSavedOn = monthDate && today;
  writeDeviceKey(store, key, JSON.stringify({ view, collapsed, monthDate, monthSavedOn }));
}
