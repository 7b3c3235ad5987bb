import type { PluginPermission } from "../../../records/plugin-api/constants";
import type { PluginJobRunRecord, PluginJobStatus } from "../../../records/plugin-api/method-values";

/** Why the waiting requests of a job don't start. */
export type JobPause =
  | "capacity"
  | "app-suspended"
  | "vault-not-ready"
  | "approval-required"
  | "runner-not-designated"
  | "runner-taken-over"
  | "initial-catch-up"
  | "plugin-secret-migration"
  | "invalid-trigger-setting";

/** Why a run was told to stop: the reason on its signal. */
export type JobCancellation =
  | "cancelled"
  | "job-registration-disposed"
  | "app-suspended"
  | "plugin-disabled"
  | "scope-aborted"
  | "scope-disposed"
  | "controller-disposed"
  | "approval-lost"
  | "runner-designation-released"
  | "runner-takeover-observed";

export type JobFailure = NonNullable<PluginJobRunRecord["error"]>;

/** How far the vault and its sync have come. */
export interface PluginJobReadiness {
  readonly dataReady: boolean;
  readonly syncConfigured: boolean;
  /** Whether everything that other devices had sent before has arrived. */
  readonly initialCatchUpComplete: boolean;
  readonly secretMigrationComplete: boolean;
  readonly online: boolean;
}

/** Which device runs the jobs of a plug-in that writes or sends. */
export interface PluginJobRunnerStatus {
  readonly pluginId: string;
  /** Where it is false, each device runs the jobs. */
  readonly sideEffecting: boolean;
  /** Whether this device has been chosen, as far as it knows. */
  readonly localRunner: boolean;
  readonly runnerStateLoaded: boolean;
  readonly expectedRunner: {
    readonly label: string;
    readonly updatedAt: string;
    readonly isThisDevice: boolean;
  } | null;
}

/** The jobs of one plug-in as people see them. */
export interface PluginJobInspection {
  readonly pluginId: string;
  readonly active: boolean;
  readonly runner: PluginJobRunnerStatus | null;
  readonly statuses: readonly PluginJobStatus[];
}

const SIDE_EFFECTS: readonly PluginPermission[] = [
  "notes.write",
  "notes.properties.write",
  "notes.trash",
  "assets.write",
  "network.request",
];

/** Whether running the same job on two devices would do something twice. */
export function hasSideEffects(permissions: readonly PluginPermission[]): boolean {
  return SIDE_EFFECTS.some((permission) => permissions.includes(permission));
}
