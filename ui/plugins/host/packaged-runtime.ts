import { WriteQueues } from "../../../shared/write-queues";
import { PLUGIN_RUNTIMES } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { PluginHostDiagnostic, ReportPluginError } from "../contracts/errors";
import type { PluginInventory, PluginSnapshotLease } from "../contracts/inventory";
import type { CommandRecord } from "../contracts/registry";
import type { PackageRuntime } from "../contracts/runtime";
import type { PluginActivationController } from "./activation-controller";
import { describeFailure, refusalOf } from "./diagnostics";
import type { LoadPlugin, PreparedPlugin } from "./loaded-plugin";
import type { PluginManager } from "./plugin-manager";
import {
  type VerifiedLiveSnapshot,
  type VerifiedPluginSnapshot,
  verifyLiveSnapshot,
  verifyPluginSnapshot,
} from "./snapshot-check";
import type { StartNotes } from "./start-notes";
import type { PluginFailure } from "./state-records";
import { activationCancelled } from "./time-limit";

export interface PackagedRuntimeOptions {
  readonly manager: PluginManager;
  readonly host: PluginActivationController;
  readonly loader: { prepare(snapshot: VerifiedPluginSnapshot | VerifiedLiveSnapshot): Promise<PreparedPlugin> };
  readonly starts: StartNotes;
  readonly reportError: ReportPluginError;
}

/** Keeps the plug-ins that run in line with what is installed, approved and turned on. */
export class PackagedPluginRuntime implements PackageRuntime {
  readonly kinds = PLUGIN_RUNTIMES;
  readonly host: PluginActivationController;
  private readonly manager: PluginManager;
  private readonly loader: PackagedRuntimeOptions["loader"];
  private readonly starts: StartNotes;
  private readonly reportError: ReportPluginError;
  /** By plug-in, so that one that hangs holds up no other. */
  private readonly queues = new WriteQueues();
  private readonly preparing = new WriteQueues();
  /** Packages that failed here, by plug-in. The same bytes are tried again only when somebody asks for it. */
  private readonly failed = new Map<string, string>();
  private vault: string | null | undefined;
  private entering: Promise<void> = Promise.resolve();

  constructor(options: PackagedRuntimeOptions) {
    this.manager = options.manager;
    this.host = options.host;
    this.loader = options.loader;
    this.starts = options.starts;
    this.reportError = options.reportError;
  }

  /**
   * Starts, updates and ends plug-ins until all is as the inventory says. Call it for every inventory that is
   * published, and don't wait for it there: inventories are published from in here as well.
   */
  async reconcile(): Promise<void> {
    await this.enterVault(this.manager.inventory);
    const running = this.host.states().filter(({ state }) => state === "active");
    const installed = this.manager.inventory.candidates.flatMap(({ id = [] }) => id);
    const ids = new Set([...running.map(({ pluginId }) => pluginId), ...installed]);
    await Promise.all([...ids].map((id) => this.inTurn(id, () => this.settle(id))));
  }

  /** Ends everything when another vault is there, or none. */
  private enterVault({ workspace, vaultIdentity }: PluginInventory): Promise<void> {
    if (this.vault !== vaultIdentity) {
      this.vault = vaultIdentity;
      this.failed.clear();
      this.entering = this.host.transitionWorkspace(workspace);
    }
    return this.entering;
  }

  private async settle(pluginId: string): Promise<void> {
    const candidate = this.manager.inventory.candidates.find(({ id }) => id === pluginId);
    const running = this.host.activeDigest(pluginId);
    // Approved code runs on when its package changes, until the new one is approved.
    const wanted = candidate?.executable ? candidate : candidate?.activeSnapshot;
    if (!candidate?.enabled) {
      if (running !== null) await this.host.disable(pluginId);
      return;
    }
    if (running !== null && wanted?.digest === running) {
      // Its copy was given up while another package had its id.
      if (!candidate.activeSnapshot) await this.manager.promoteActiveSnapshot(pluginId, running);
      return;
    }
    if (!wanted?.digest || wanted.digest === this.failed.get(pluginId)) return;
    if (this.starts.takeSuspect(pluginId)) {
      await this.noteFailure(pluginId, { ...HUNG, digest: wanted.digest });
      return;
    }
    const lease = candidate.executable
      ? await this.manager.acquireValidatedSnapshot(pluginId)
      : this.manager.acquireActiveSnapshot(pluginId);
    if (lease) await this.run(pluginId, lease);
  }

  private async run(pluginId: string, lease: PluginSnapshotLease): Promise<void> {
    const { vault } = this;
    const { digest } = lease;
    const failure = await this.tryToRun(pluginId, lease);
    // What happened in another vault says nothing about the plug-ins of this one.
    if (vault !== this.vault || failure?.code === "plugin.activation-cancelled") return;
    if (!failure) await this.manager.promoteActiveSnapshot(pluginId, digest);
    else if (this.host.activeDigest(pluginId) === null) await this.noteFailure(pluginId, { ...failure, digest });
    else this.failed.set(pluginId, digest);
  }

  private async noteFailure(
    pluginId: string,
    failure: Failure & Pick<PluginFailure, "hadStarted"> & { readonly digest: string },
  ): Promise<void> {
    this.failed.set(pluginId, failure.digest);
    await this.manager.recordFailure(pluginId, failure);
  }

  /** Gives what went wrong. */
  private async tryToRun(pluginId: string, lease: PluginSnapshotLease): Promise<Failure | null> {
    const { vault } = this;
    let code: PreparedPlugin | null = null;
    try {
      // One after the other, and before the plug-in's own time begins: many large packages at once would outlast it.
      code = await this.preparing.run("", async () => this.loader.prepare(await this.verify(lease)));
      // Meanwhile somebody may have turned it off or opened another vault.
      if (vault !== this.vault || !this.manager.mayRun(pluginId) || !this.host.acceptingWork) {
        return activationCancelled();
      }
      this.starts.begin(pluginId);
      return await this.activate(pluginId, () => code!.load());
    } catch (error) {
      return this.host.reportContributionDiagnostic(pluginId, error, "activation");
    } finally {
      this.starts.end(pluginId);
      void code?.release();
    }
  }

  private async verify(lease: PluginSnapshotLease): Promise<VerifiedPluginSnapshot | VerifiedLiveSnapshot> {
    try {
      const { runtime } = lease.manifest;
      return await (runtime === "live-sandboxed"
        ? verifyLiveSnapshot(lease)
        : verifyPluginSnapshot(lease, { runtime }));
    } catch (error) {
      // Whoever tries again gets the package as it lies in its folder.
      await this.manager.discardSnapshot(lease.digest);
      throw error;
    } finally {
      lease.release();
    }
  }

  /** Runs a package, as an update when another version runs. */
  private async activate(pluginId: string, load: LoadPlugin): Promise<Failure | null> {
    if (this.host.activeDigest(pluginId) !== null) {
      const staged = await this.host.stageUpdate(pluginId, load);
      if (!staged.ok) return staged.diagnostic;
      await staged.commit();
      return null;
    }
    const hasFailed = this.host.state(pluginId).state === "failed";
    const { state, diagnostics } = await (hasFailed
      ? this.host.retry(pluginId, load)
      : this.host.activatePlugin(pluginId, load));
    return state === "active" ? null : (diagnostics.at(-1) ?? describeFailure(pluginId, null, "activation"));
  }

  /** It ends at once, even while it starts, and whether or not that can be noted. */
  async disable(pluginId: string): Promise<PluginInventory> {
    void this.host.disable(pluginId);
    try {
      return await this.manager.setEnabled(pluginId, false);
    } finally {
      await this.host.disable(pluginId);
    }
  }

  async retry(pluginId: string): Promise<void> {
    this.failed.delete(pluginId);
    await this.manager.retry(pluginId);
    await this.start(pluginId);
  }

  start(pluginId: string): Promise<void> {
    return this.inTurn(pluginId, () => this.settle(pluginId));
  }

  isRunning(pluginId: string): boolean {
    return this.host.activeDigest(pluginId) !== null;
  }

  activeManifest(pluginId: string): PluginManifestV2 | null {
    return this.host.activeManifest(pluginId);
  }

  diagnosticsOf(pluginId: string): readonly PluginHostDiagnostic[] {
    return this.host.diagnostics.filter((diagnostic) => diagnostic.pluginId === pluginId);
  }

  /**
   * Runs a command of a plug-in. When the plug-in's own code fails, the plug-in ends. It goes on when it was refused
   * something, which the error tells then.
   */
  async invokeCommand(commandId: string, input: unknown = null): Promise<unknown> {
    const { registries } = this.host;
    const record = registries.get("commands", commandId);
    try {
      return await registries.invokeCommand(commandId, input);
    } catch (error) {
      const refusal = refusalOf(error);
      if (record && !refusal) await this.failCommand(record, error);
      throw refusal ?? error;
    }
  }

  /** Ends a plug-in whose own code has stopped. */
  fail(pluginId: string, error: Failure): Promise<void> {
    return this.inTurn(pluginId, async () => {
      const digest = this.host.activeDigest(pluginId);
      if (digest === null) return;
      await this.host.failPlugin(pluginId, error);
      await this.noteFailure(pluginId, { ...error, digest, hadStarted: true });
    });
  }

  private failCommand({ pluginId, globalId, generationId }: CommandRecord, error: unknown): Promise<void> {
    return this.inTurn(pluginId, async () => {
      const digest = this.host.activeDigest(pluginId);
      // It may have been turned off or updated meanwhile.
      const isCurrent = this.host.registries.get("commands", globalId)?.generationId === generationId;
      if (digest === null || !isCurrent) return;
      await this.host.failPlugin(pluginId, error);
      const failure = { code: "plugin.command-failed", message: "Plugin command failed." };
      await this.noteFailure(pluginId, { ...failure, digest, hadStarted: true });
    });
  }

  private inTurn(pluginId: string, work: () => Promise<void>): Promise<void> {
    return this.queues
      .run(pluginId, work)
      .catch((error: unknown) => this.reportError(error, { pluginId, phase: "reconcile" }));
  }
}

type Failure = Pick<PluginHostDiagnostic, "code" | "message">;

const HUNG: Failure = {
  code: "plugin.window-failed",
  message: "The window stopped responding while this plugin started.",
};
