import type { CalendarReconcileOperation } from "../../../shared/calendar/operations";
import type { CalendarError } from "../../../shared/calendar/service-records";
import type { AuthSessionStore } from "../../records/sync/auth-session";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { CalendarApiClient } from "../../sync/account/calendar-client";
import type { ConnectivitySignal } from "../../sync/account/signals";
import type { CalendarReconcileResult } from "../../vault/data-layer/operations/calendar-events";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** The calls of the account server that concern calendars. */
export type CalendarCalls = Pick<CalendarApiClient, keyof CalendarApiClient>;

export interface CalendarReplicaStatus {
  readonly phase: "stopped" | "starting" | "bootstrapping" | "syncing" | "idle" | "offline" | "error";
  /** Up to here the vault has what the feed said. */
  readonly checkpoint: number;
  /** The newest place of the feed that this device has heard of. */
  readonly highWaterVersion: number;
  readonly lastSuccessAt: string | null;
  readonly nextRetryAt: string | null;
  readonly error: CalendarError | null;
  /** The notes of events that are left alone, because somebody made them their own or something else is in their place. */
  readonly leftAlone: readonly string[];
}

export interface CalendarReplicaPorts {
  readonly client: Pick<
    CalendarCalls,
    "getCalendarAuthorities" | "getCalendarBootstrapPage" | "getCalendarIncrementalPage" | "openCalendarFeedStream"
  >;
  readonly session: Pick<AuthSessionStore, "withSession">;
  readonly state: SyncStateStore;
  /** Under which the device keeps what belongs to the folder. */
  readonly localStateId: string;
  /** The account's vault whose feed this is. */
  readonly serverVaultId: string;
  /** Brings the vault in line with some events. */
  reconcile(operations: readonly CalendarReconcileOperation[]): Promise<CalendarReconcileResult>;
  readonly network: ConnectivitySignal;
  readonly foreground: ConnectivitySignal;
  readonly now: () => number;
  readonly random: () => number;
  onStatus?(status: CalendarReplicaStatus): void;
  /** The person ignores other series than before. */
  onPolicyChange?(policyVersion: number): void;
}

/** What the feed says can't be true, or can't be done. Messages are for the console. */
export class CalendarFeedFailure extends Error {
  override readonly name = "CalendarFeedFailure";

  constructor(
    readonly code:
      | "calendar-bootstrap-invalid"
      | "calendar-bootstrap-snapshot-mismatch"
      | "calendar-bootstrap-order-invalid"
      | "calendar-bootstrap-too-long"
      | "calendar-incremental-invalid"
      | "calendar-reconcile-not-durable"
      | "calendar-authority-invalid"
      | "calendar-authority-reconcile-not-durable",
    message: string,
  ) {
    super(message);
  }
}

/** The open folder, as far as it takes in events. */
export interface CalendarScope extends Pick<CalendarReplicaPorts, "localStateId" | "serverVaultId"> {
  readonly data: Pick<
    VaultDataLayer,
    "getCalendarEventKey" | "getFile" | "onVaultChange" | "reconcileCalendarEvents" | "setCalendarEventRetentionDays"
  >;
}

export type CalendarUnavailableReason =
  "inactive" | "local-only" | "shared-workspace" | "signed-out" | "workspace-unavailable";

/** The import of outside calendars, as pages see it. */
export interface CalendarManagerStatus extends Omit<CalendarReplicaStatus, "phase"> {
  readonly phase: Exclude<CalendarReplicaStatus["phase"], "idle"> | "ready" | "unavailable";
  readonly available: boolean;
  /** Null while it is available. */
  readonly unavailableReason: CalendarUnavailableReason | null;
  /** Whether the person imports anything at all, as far as this device knows. */
  readonly hasCalendars: boolean;
}
