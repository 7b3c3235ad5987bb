import type { StandInCalendar } from "./calendars";
import type { ChangeLog } from "./change-log";

export interface ProviderContext {
  readonly calendars: readonly StandInCalendar[];
  readonly log: ChangeLog;
  /** However many a reader asks for. */
  readonly pageSize: number;
  /** Where the provider's calendars lie, as the reader knows it. */
  readonly address: string;
}
