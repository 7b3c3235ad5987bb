import type { CalendarProvider } from "../../../../shared/calendar/constants";
import type {
  CalendarHealthList,
  CalendarVaultSettings,
  ProviderCalendarList,
} from "../../../../shared/calendar/service-records";
import { Slot } from "../../../../shared/slot";
import type { CalendarReplicaManager } from "../../replica/calendar-manager";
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

const installed = new Slot<CalendarReplicaManager>();
const listeners = new Set<() => void>();

/** Sync puts its manager here while the open folder syncs. The answer takes it back. */
export function installCalendarManager(manager: CalendarReplicaManager): () => void {
  const remove = installed.put(manager);
  for (const listener of [...listeners]) listener();
  return () => {
    remove();
    for (const listener of [...listeners]) listener();
  };
}

/** Null while the open folder has nothing to do with an account. */
export function currentCalendarManager(): CalendarReplicaManager | null {
  return installed.current;
}

/** Hears when there is another manager, or none any more. */
export function onCalendarManagerChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
