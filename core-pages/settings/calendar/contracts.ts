import type { CalendarIgnoredPolicy } from "../../../shared/account/calendar-calls";
import type { CalendarProvider } from "../../../shared/calendar/constants";
import type {
  CalendarHealth,
  CalendarProviderAvailability,
  CalendarProviderConnection,
  CalendarVaultHealth,
  CalendarVaultSettings,
  ProviderCalendar,
} from "../../../shared/calendar/service-records";
import type { CalendarReplicaManager } from "../../../ui/calendar/replica/calendar-manager";
import type { CalendarOAuthCoordinator } from "./sign-in";

/** What the section shows, as it was when it was last loaded. */
export interface CalendarSnapshot {
  readonly capabilities: readonly CalendarProviderAvailability[];
  readonly connections: readonly CalendarProviderConnection[];
  readonly settings: CalendarVaultSettings;
  readonly health: CalendarVaultHealth;
  readonly calendarHealth: readonly CalendarHealth[];
  readonly ignoredSeries: CalendarIgnoredPolicy;
  readonly calendars: ReadonlyMap<CalendarProvider, readonly ProviderCalendar[]>;
}

/** Something that the person has asked for, and that isn't over yet. */
export type CalendarWork =
  | { readonly kind: "connect" | "disconnect"; readonly provider: CalendarProvider }
  | { readonly kind: "full-reload" | "rebuild-cache" | "refresh" | "save" }
  | { readonly kind: "refresh-calendar"; readonly provider: CalendarProvider; readonly calendarId: string }
  | { readonly kind: "restore-series"; readonly ruleId: string };

export interface WorkTexts {
  /** Said while it runs, and once it is done. */
  readonly begun: string;
  readonly done: string;
}

/** What the cards work with. */
export interface CalendarSectionParts {
  readonly manager: CalendarReplicaManager;
  readonly coordinator: CalendarOAuthCoordinator | null;
  readonly snapshot: CalendarSnapshot;
  /** What runs at present; one thing at a time. */
  readonly work: CalendarWork | null;
  /** Nothing can be changed just now. */
  readonly isLocked: boolean;
  readonly showsAllSeries: boolean;
  toggleAllSeries(): void;
  /** Changes the settings; they are saved a moment later, together with what is changed until then. */
  edit(change: (settings: CalendarVaultSettings) => CalendarVaultSettings): void;
  /** Says why settings can't be taken over. */
  refuse(sentence: string): void;
  /** Runs it unless something else runs, tells how it goes, and shows what it led to. */
  run(work: CalendarWork, texts: WorkTexts, action: () => Promise<unknown>): Promise<void>;
  /** Goes on at a control that has come with the last change, if it is there. */
  focus(testId: string): void;
  confirm(question: { heading: string; message: string; confirmText: string; danger?: boolean }): Promise<boolean>;
}
