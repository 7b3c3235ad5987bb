/*
 * Builds the controllers that the plug-ins of a window share, connects them, and makes from them
 * the `open` function that gives a plug-in its services. The approvals are made before the network
 * controller, which takes them as a port. Control also runs backwards: changes in sync or secrets
 * notify the jobs, which ask for the combined readiness through a callback.
 */
import type { DeviceIdentity } from "../../platform/device-identity";
import type { SecretStore } from "../../platform/secrets/secret-store";
import type { IStateStore } from "../../platform/state-store";
import type { SyncHandle } from "../../records/sync/sync-handle";
import { SyncReadinessSource } from "../../sync/sync-readiness";
import type { ReportPluginError } from "../contracts/errors";
import type { OpenServices, PluginStorageService } from "../contracts/sessions";
import type { ManualJobRequest } from "./jobs/job-queue";
import type { PluginJobReadiness } from "./jobs/job-records";
import { PluginJobsController, type PluginJobsPorts } from "./jobs/jobs-controller";
import { PluginJobRunnerStore } from "./jobs/runner-record";
import { PluginNetworkApprovalController } from "./network/approvals";
import { PluginNetworkController } from "./network/network-controller";
import type { ChooseTransport } from "./network/transport";
import { createOpenServices } from "./open-services";
import { PluginSecretController } from "./secrets/secret-controller";
import type { PluginHostAdapter } from "./service-context";

export interface PluginServicesPorts {
  readonly host: PluginHostAdapter;
  readonly storage: PluginStorageService;
  readonly stateStore: IStateStore;
  readonly deviceSecrets: SecretStore;
  readonly sync: SyncHandle;
  readonly device: DeviceIdentity;
  readonly chooseTransport: ChooseTransport;
  readonly timers: PluginJobsPorts["timers"];
  readonly now: () => number;
  readonly reportError: ReportPluginError;
  confirmManual(request: ManualJobRequest): Promise<boolean>;
}

/** What all plug-ins of a window share, put together. */
export class PluginServices {
  readonly open: OpenServices;
  readonly secrets: PluginSecretController;
  readonly approvals: PluginNetworkApprovalController;
  readonly network: PluginNetworkController;
  readonly jobs: PluginJobsController;
  private readonly syncReadiness: SyncReadinessSource;

  constructor(ports: PluginServicesPorts) {
    const { host, storage, stateStore, deviceSecrets, sync, device, chooseTransport, timers, now, reportError } = ports;
    this.secrets = new PluginSecretController({ deviceSecrets, stateStore, sync });
    this.approvals = new PluginNetworkApprovalController(stateStore, now);
    this.network = new PluginNetworkController({ approvals: this.approvals, chooseTransport, timers, now });
    // The callbacks are only handed over here. `syncReadiness` is set further down, so
    // `getReadiness` must not be called while this constructor still runs.
    this.jobs = new PluginJobsController({
      ...{ device, timers, now, reportError, runnerStore: new PluginJobRunnerStore(stateStore) },
      getReadiness: () => this.readiness(),
      // Called on `ports` and not taken out of it like the others, since it is a method and may
      // need its `this`.
      confirmManual: (request) => ports.confirmManual(request),
    });
    this.syncReadiness = new SyncReadinessSource(sync, () => this.jobs.notifyReadinessChanged());
    // Secrets are half of what `readiness` looks at. Without this, jobs waiting for a migration to
    // end wouldn't be told of it.
    this.secrets.subscribe(() => this.jobs.notifyReadinessChanged());
    const { secrets, approvals, network, jobs } = this;
    this.open = createOpenServices({ host, storage, secrets, approvals, network, jobs });
  }

  /** To be called whenever another vault is open, before its plug-ins start. */
  vaultOpened(): void {
    const tellOfFailure = (error: unknown) => console.warn("[plugins] secrets are unavailable:", error);
    // Not awaited, so opening a vault doesn't wait for the secrets, and a failure ends in a
    // warning instead of an unhandled rejection.
    this.secrets.bindToVault().catch(tellOfFailure);
    void this.syncReadiness.folderOpened();
  }

  private readiness(): PluginJobReadiness {
    const { known, ...sync } = this.syncReadiness.get();
    const { available, migrationPending } = this.secrets.getStorageState();
    // Without sync this is true whatever the secret store says. With sync, the store must be
    // available and have no migration pending: available but still migrating gives false.
    const secretMigrationComplete = !sync.syncConfigured || (available && !migrationPending);
    return { ...sync, dataReady: known, secretMigrationComplete };
  }
}
