import { nextTurn } from "../../../shared/fs/next-turn";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { SettingField, SettingsDeclaration } from "../../records/plugin-api/settings";
import type { PluginHostDiagnostic } from "../contracts/errors";
import { PluginHostError } from "../contracts/errors";
import type { PluginCandidate, PluginInventory, PluginReview } from "../contracts/inventory";
import type { PackageRuntime } from "../contracts/runtime";
import type { PluginDataReview, PluginStorageService, StorageSession } from "../contracts/sessions";
import type { PluginManager } from "../host/plugin-manager";
import type { ThrownError, ThrownErrors } from "../host/thrown-errors";
import type { NetworkApprovalCandidate } from "../services/network/approvals";
import type { PluginServices } from "../services/plugin-services";
import { createDiagnosticReport, type PluginDiagnosticReport } from "./diagnostic-report";
import { type PackageReview, reviewPackage } from "./package-review";
import type { LiveRevisions } from "./revisions";

export interface PluginManagementOptions {
  readonly manager: PluginManager;
  readonly runtimes: readonly PackageRuntime[];
  readonly storage: PluginStorageService;
  readonly services: Pick<PluginServices, "secrets" | "approvals" | "jobs">;
  readonly thrownErrors: ThrownErrors;
  /** Of live plug-ins. */
  revisions(): LiveRevisions;
  /** Deletes what is installed under an id. */
  removePackage(plugin: PluginCandidate): Promise<void>;
}

/** The ids under which plug-ins have left something. */
export interface DataOwners {
  readonly data: readonly string[];
  readonly secrets: readonly string[];
}

const UNREADABLE = { present: false, corrupt: true };

function secretsIn(settings: SettingsDeclaration | null | undefined): readonly SettingField[] {
  return (settings?.sections ?? []).flatMap(({ fields }) => fields.filter(({ type }) => type === "secret"));
}

/** Everything that a person can do with plug-ins. Whoever owns the plug-in does the work. */
export class PluginManagementController {
  /** What people look after beside the plug-ins themselves. */
  readonly services: PluginManagementOptions["services"];
  private readonly manager: PluginManager;
  private readonly runtimes: readonly PackageRuntime[];
  private readonly storage: PluginStorageService;
  private readonly thrownErrors: ThrownErrors;
  private readonly removePackage: PluginManagementOptions["removePackage"];
  private readonly findRevisions: PluginManagementOptions["revisions"];
  private readonly listeners = new Set<(inventory: PluginInventory) => void>();

  constructor(options: PluginManagementOptions) {
    const { manager, runtimes, storage, services, thrownErrors, removePackage, revisions } = options;
    this.findRevisions = revisions;
    this.services = services;
    this.manager = manager;
    this.runtimes = runtimes;
    this.storage = storage;
    this.thrownErrors = thrownErrors;
    this.removePackage = removePackage;
  }

  get revisions(): LiveRevisions {
    return this.findRevisions();
  }

  get inventory(): PluginInventory {
    return this.manager.inventory;
  }

  /** Hears every inventory. The answer ends that. */
  subscribe(listener: (inventory: PluginInventory) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  publish(inventory: PluginInventory): void {
    for (const listener of [...this.listeners]) listener(inventory);
  }

  find(pluginId: string): PluginCandidate | null {
    return this.inventory.candidates.find(({ id }) => id === pluginId) ?? null;
  }

  /** Null while nothing here can run the plug-in. */
  private runtimeOf(pluginId: string): PackageRuntime | null {
    const runtime = this.find(pluginId)?.runtime;
    return this.runtimes.find(({ kinds }) => runtime && kinds.includes(runtime)) ?? null;
  }

  /** Looks at all packages again, for whoever has just changed them. */
  async rescanAll(): Promise<void> {
    await this.manager.discover({ repair: true });
  }

  /** Looks at what lies under an id that may be new. */
  async lookAt(pluginId: string): Promise<void> {
    await this.manager.validate(pluginId);
  }

  async rescanPlugin(pluginId: string): Promise<void> {
    const { directoryName } = this.find(pluginId) ?? {};
    if (!directoryName) throw new PluginHostError("plugin-rescan.not-found", "The plugin is no longer installed.");
    await this.manager.validate(directoryName);
  }

  /** Turns a package on. It starts if it is approved; otherwise the answer says that it waits for that. */
  async prepareEnable(pluginId: string): Promise<PluginCandidate | null> {
    const runtime = this.runtimeOf(pluginId);
    if (!runtime) {
      const message = "This version of Quimbel can’t run this kind of plugin.";
      throw new PluginHostError("plugin.runtime-unavailable", message);
    }
    if (this.manager.isOffEverywhere(pluginId)) await this.manager.setEnabledEverywhere(pluginId, true);
    await this.manager.setEnabled(pluginId, true);
    if (this.find(pluginId)?.executable) await runtime.start(pluginId);
    return this.find(pluginId);
  }

  /** What is to be approved, beside what was approved before. */
  review(pluginId: string): PackageReview | null {
    const candidate = this.find(pluginId);
    const manifest = this.manager.getValidatedManifest(pluginId);
    if (!candidate || !manifest) return null;
    const approved = this.manager.getApproved(pluginId);
    const codeOf = (digest: string | undefined) =>
      digest === undefined ? null : this.manager.getLiveCode(pluginId, digest);
    const text = codeOf(candidate.digest);
    const code = text === null ? null : { text, before: codeOf(approved?.identity.digest) };
    return reviewPackage(candidate, manifest, approved, code);
  }

  /** Approves exactly the package that was shown. It is refused if it changed meanwhile. */
  async approveAndEnable(pluginId: string, shown: PluginCandidate): Promise<void> {
    const { digest = "", version = "", runtime = "", permissions = [] } = shown;
    const review: PluginReview = { digest, version, runtime, permissions };
    await this.manager.approve(pluginId, review);
    const manifest = this.manager.getValidatedManifest(pluginId);
    // Where a live plug-in connects to is a part of what was shown. Packages ask for each address by itself.
    if (runtime === "live-sandboxed" && manifest && this.find(pluginId)?.digest === digest) {
      await this.services.approvals.approveNamed(this.networkCandidateOf(manifest, digest));
    }
    await this.runtimeOf(pluginId)?.start(pluginId);
  }

  async cancelEnable(pluginId: string): Promise<void> {
    await this.manager.setEnabled(pluginId, false);
  }

  async disable(pluginId: string): Promise<void> {
    const { jobs } = this.services;
    // Another device may take over the plug-in's jobs. Where that can't be written, the plug-in ends all the same.
    if (jobs.inspect(pluginId).active) await jobs.releaseRunner(pluginId).catch(() => undefined);
    const runtime = this.runtimeOf(pluginId);
    if (runtime) await runtime.disable(pluginId);
    else await this.manager.setEnabled(pluginId, false);
  }

  /** Ends a live plug-in on all devices of the person. What each has approved stays. */
  async disableEverywhere(pluginId: string): Promise<void> {
    await this.manager.setEnabledEverywhere(pluginId, false);
    await this.runtimeOf(pluginId)?.start(pluginId);
  }

  isOffEverywhere(pluginId: string): boolean {
    return this.manager.isOffEverywhere(pluginId);
  }

  async retry(pluginId: string): Promise<void> {
    const runtime = this.runtimeOf(pluginId);
    if (runtime) await runtime.retry(pluginId);
    else await this.manager.retry(pluginId);
  }

  /** Whether its code runs now, be it of an earlier package than the one in its folder. */
  isRunning(pluginId: string): boolean {
    return this.runtimeOf(pluginId)?.isRunning(pluginId) ?? false;
  }

  /** What can be set in the plug-in, as the package that runs declares it. */
  getSettingsContribution(pluginId: string): SettingsDeclaration | null {
    const manifest = this.runtimeOf(pluginId)?.activeManifest(pluginId) ?? this.manager.getValidatedManifest(pluginId);
    return manifest?.contributes.settings ?? null;
  }

  /** The values of these settings. */
  openSettings(pluginId: string): StorageSession["settings"] {
    return this.storage.open(pluginId, this.getSettingsContribution(pluginId)).settings;
  }

  /** A plug-in that runs, for whoever approves its connections. */
  networkCandidate(pluginId: string): NetworkApprovalCandidate {
    const manifest = this.runtimeOf(pluginId)?.activeManifest(pluginId);
    const digest = this.find(pluginId)?.activeSnapshot?.digest;
    if (!manifest || !digest) throw new PluginHostError("plugin.not-active", "The plugin doesn’t run.");
    return this.networkCandidateOf(manifest, digest);
  }

  private networkCandidateOf(manifest: PluginManifestV2, digest: string): NetworkApprovalCandidate {
    const { vaultIdentity, settings } = this.storage.open(manifest.id, manifest.contributes.settings ?? null);
    return { plugin: { ...manifest, digest }, manifest, vaultIdentity, settings };
  }

  /** The ids under which anything is stored, also of plug-ins that are gone. */
  async listDataOwners(): Promise<DataOwners> {
    // Only then can be told whose plug-in is gone. The look begins right after a vault's packages were taken over.
    await nextTurn();
    await this.manager.whenDiscovered();
    if (this.inventory.workspace !== "personal") return { data: [], secrets: [] };
    const secrets = await this.services.secrets.list();
    return { data: await this.storage.listOwners(), secrets: [...new Set(secrets.map(({ pluginId }) => pluginId))] };
  }

  /** What is stored under the id of a plug-in, whichever plug-in that was. */
  previewPluginDataRemoval(pluginId: string): Promise<PluginDataReview> {
    return this.storage.previewRemoval(pluginId);
  }

  /** Deletes what was reviewed. Fails when it has changed since. */
  removePluginData(
    pluginId: string,
    { reviewId }: PluginDataReview,
    options: { readonly keepsChoices?: boolean } = {},
  ): Promise<void> {
    return this.storage.removeAll(pluginId, reviewId, options);
  }

  private declaredSecrets(pluginId: string): readonly SettingField[] {
    return secretsIn(this.getSettingsContribution(pluginId));
  }

  hasSecrets(pluginId: string): boolean {
    return this.declaredSecrets(pluginId).length > 0;
  }

  /**
   * The secrets that a package would find once it is approved, and that no approved one before it asked for. One that
   * can't be looked at may be there.
   */
  async listInheritedSecrets(pluginId: string): Promise<readonly SettingField[]> {
    const { secrets } = this.services;
    const approved = secretsIn(this.manager.getApproved(pluginId)?.manifest?.contributes.settings);
    const isNew = ({ key }: SettingField) => !approved.some((known) => known.key === key);
    const wanted = secretsIn(this.manager.getSettingsContribution(pluginId)).filter(isNew);
    const found = await Promise.all(
      wanted.map(async (secret) => {
        const { present, corrupt } = await secrets.inspect(pluginId, secret.key).catch(() => UNREADABLE);
        return present || corrupt ? [secret] : [];
      }),
    );
    return found.flat();
  }

  /** Whether a plug-in that isn't there yet would find what another one has stored under its id. */
  async wouldInherit({ id, contributes }: Pick<PluginManifestV2, "id" | "contributes">): Promise<boolean> {
    const { synced, local, choices } = await this.previewPluginDataRemoval(id);
    const secrets = secretsIn(contributes.settings).map(({ key }) => this.services.secrets.inspect(id, key));
    // Where none can be read, nobody can use one.
    const found = await Promise.all(secrets).catch(() => []);
    return synced || local || choices || found.some(({ present, corrupt }) => present || corrupt);
  }

  /** Removes secrets of a plug-in from this device and from the vault: these, or all, also if it is gone. */
  async removePluginSecretData(pluginId: string, only?: readonly SettingField[]): Promise<void> {
    const { secrets } = this.services;
    const all = async () => (await secrets.list()).filter((each) => each.pluginId === pluginId);
    const wanted = only ?? [...this.declaredSecrets(pluginId), ...(await all())];
    for (const key of new Set(wanted.map((each) => each.key))) await secrets.remove(pluginId, key);
  }

  /** Whether live plug-ins may run on this device once they are approved. Their updates then start by themselves. */
  get allowsLive(): boolean {
    return this.manager.allowsLive;
  }

  setAllowsLive(isAllowed: boolean): Promise<void> {
    return this.manager.setAllowsLive(isAllowed);
  }

  /** Whether a live plug-in is off because all of them are. */
  isLiveOff(pluginId: string): boolean {
    return this.manager.isLiveOff(pluginId);
  }

  getRuntimeDiagnostics(pluginId: string): readonly PluginHostDiagnostic[] {
    return this.runtimeOf(pluginId)?.diagnosticsOf(pluginId) ?? [];
  }

  /** The plug-in's own words, for whoever writes it. */
  getThrownErrors(pluginId: string): readonly ThrownError[] {
    return this.thrownErrors.of(pluginId);
  }

  getPluginDiagnosticReport(
    pluginId: string,
    { appBuild }: { readonly appBuild?: string } = {},
  ): PluginDiagnosticReport | null {
    const candidate = this.find(pluginId);
    return candidate && createDiagnosticReport(candidate, this.getRuntimeDiagnostics(pluginId), appBuild);
  }

  /**
   * Ends the plug-in and deletes its package. What it stored stays, but for a live plug-in, which goes as a whole.
   * Whatever comes under its id next is new.
   */
  async uninstallPlugin(pluginId: string): Promise<void> {
    const candidate = this.find(pluginId);
    if (candidate?.directoryName !== pluginId) {
      throw new PluginHostError("uninstall.unavailable", "Plugin package uninstall is unavailable.");
    }
    // What it has left can be found later only by these names.
    this.services.secrets.declare(pluginId, this.getSettingsContribution(pluginId));
    await this.disable(pluginId);
    await this.removePackage(candidate);
    this.manager.withdrawApproval(pluginId);
    await this.manager.refreshCandidates([pluginId]);
    if (candidate.runtime !== "live-sandboxed") return;
    await this.removePluginSecretData(pluginId);
    await this.removePluginData(pluginId, await this.previewPluginDataRemoval(pluginId));
  }
}
