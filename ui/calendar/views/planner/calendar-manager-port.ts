import type { CalendarProvider } from "../../../../shared/calendar/constants";
import type {
  CalendarHealthList,
  CalendarVaultSettings,
  ProviderCalendarList,
} from "../../../../shared/calendar/service-records";
import { Slot } from "../../../../shared/slot";
import type { CalendarManagerStatus } from "../../replica/contracts";

/** What imports the events of outside calendars, as the planner uses it. */
export interface CalendarManagerPort {
  status(): CalendarManagerStatus;
  onStatusChange(listener: (status: CalendarManagerStatus) => void): () => void;
  /** Those of the last time while nobody can ask the server. */
  knownSettings(): Promise<CalendarVaultSettings | null>;
  getCalendars(provider: CalendarProvider): Promise<ProviderCalendarList>;
  getCalendarHealth(): Promise<CalendarHealthList>;
  refresh(): Promise<void>;
  ignoreEventSeries(noteId: string): Promise<void>;
}

const installed = new Slot<CalendarManagerPort>();
const listeners = new Set<() => void>();

/** Sync puts its manager here while the open folder syncs. The answer takes it back. */
export function installCalendarManager(manager: CalendarManagerPort): () => void {
  const remove = installed.put(manager);
  for (const listener of [...listeners]) listener();
  return () => {
    remove();
    for (const listener of [...listeners]) listener();
  };
}

export function currentCalendarManager(): CalendarManagerPort | null {
  return installed.current;
}

/** Hears when there is another manager, or none any more. */
export function onCalendarManagerChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
