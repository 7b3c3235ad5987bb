import { utf8Length } from "../../../shared/fs/paths";
import { compareText } from "../../../shared/json/values";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { deepFreeze } from "../../note/properties/plain-data";
import type { LiveEnabledIntents } from "../../records/live-plugins/enabled-intent";
import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER, type PluginPlatform } from "../../records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import { liveCodeText } from "../../records/plugin-api/live-text";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { SettingsDeclaration } from "../../records/plugin-api/settings";
import { WorkspaceScopeError } from "../../vault/data-layer/workspace-scope";
import { PluginHostError } from "../contracts/errors";
import type {
  PluginCandidate,
  PluginInventory,
  PluginInventoryDiagnostic,
  PluginReview,
  PluginSnapshotLease,
} from "../contracts/inventory";
import {
  type EvaluatedPackage,
  type EvaluationPorts,
  evaluatePackage,
  identityOf,
  isReadPackage,
  isSameIdentity,
  judgePackage,
} from "./evaluate-package";
import { findEntryImports } from "./find-entry-imports";
import { asksForNothingNew, descendsFrom } from "./live-updates";
import type { PersonalPluginPackageSource } from "./package-source";
import { PluginSnapshotCache } from "./snapshot-cache";
import type { SnapshotResult } from "./snapshot-entries";
import type { ApprovedIdentity, PluginFailure, PluginStateRecord } from "./state-records";
import { PluginStateStore } from "./state-store";
import { explainStrayFolder } from "./stray-folders";

export interface PluginManagerOptions {
  readonly cache?: PluginSnapshotCache;
  readonly trustStore?: PluginStateStore;
  readonly platform?: PluginPlatform;
  /** Hears of every change. It may be called while a runtime waits for the manager, so it never waits for a runtime. */
  readonly onInventory?: (inventory: PluginInventory) => void;
  readonly findEntryImports?: EvaluationPorts["findEntryImports"];
  /** Without it, live plug-ins aren't there. */
  readonly checkLiveContent?: EvaluationPorts["checkLiveContent"];
}

/** The data layer lists no more. */
const MAX_CANDIDATES = 256;
/** Packages may be large: a few at a time are enough to keep the disk busy. */
const PACKAGES_AT_ONCE = 4;

const OVERFLOW: PluginInventoryDiagnostic = {
  code: "candidate-overflow",
  message: `Plugin discovery admits at most ${MAX_CANDIDATES} direct package candidates.`,
  details: { limit: MAX_CANDIDATES },
};

const collator = new Intl.Collator();

/** What is known of the packages in one vault. It stays when another vault is opened. */
interface VaultPackages {
  readonly candidates: Map<string, EvaluatedPackage>;
  /** Why folders are no packages, by their names. */
  readonly strays: Map<string, PluginInventoryDiagnostic>;
  /** What is wrong with the folder of all of them. */
  problems: readonly PluginInventoryDiagnostic[];
}

/** One vault, open at one time. Whatever began for another one is dropped. */
interface Attachment {
  readonly source: PersonalPluginPackageSource;
  readonly packages: VaultPackages;
  readonly readings: Map<string, JoinedRuns>;
  /** What the person wants of all their devices, by live plug-in. */
  liveIntents: LiveEnabledIntents;
  discovery: Promise<PluginInventory> | null;
}

/** Knows which packages are installed in the person's own vault, and what each may do on this device. */
export class PluginManager {
  private readonly cache: PluginSnapshotCache;
  private readonly trustStore: PluginStateStore;
  private readonly platform: PluginPlatform;
  private readonly onInventory: (inventory: PluginInventory) => void;
  private readonly findEntryImports: EvaluationPorts["findEntryImports"];
  private readonly checkLiveContent: EvaluationPorts["checkLiveContent"];
  private readonly vaults = new Map<string, VaultPackages>();
  private attached: Attachment | null = null;
  private current: PluginInventory = emptyInventory("unavailable");

  constructor(options: PluginManagerOptions = {}) {
    this.cache = options.cache ?? new PluginSnapshotCache();
    this.trustStore = options.trustStore ?? new PluginStateStore();
    this.platform = options.platform ?? "desktop";
    this.onInventory = options.onInventory ?? (() => undefined);
    this.findEntryImports = options.findEntryImports ?? findEntryImports;
    this.checkLiveContent = options.checkLiveContent ?? null;
  }

  get inventory(): PluginInventory {
    return this.current;
  }

  /** Takes over the packages of a vault, or of none. */
  setWorkspace(source: PersonalPluginPackageSource | null): void {
    const before = this.attached?.source ?? null;
    if (source === before) return;
    this.attached = source && {
      source,
      packages: this.packagesOf(source.vaultIdentity),
      readings: new Map(),
      liveIntents: new Map(),
      discovery: null,
    };
    if (source && before?.vaultIdentity === source.vaultIdentity) return;
    this.publish(
      source
        ? { ...emptyInventory("personal", source.vaultIdentity), isBeingRead: true }
        : emptyInventory("unavailable"),
    );
  }

  clearWorkspace(
    workspace: PluginInventory["workspace"] = "unavailable",
    diagnostics: readonly PluginInventoryDiagnostic[] = [],
  ): void {
    this.attached = null;
    this.publish({ ...emptyInventory(workspace), diagnostics });
  }

  private packagesOf(vaultIdentity: string): VaultPackages {
    const known = this.vaults.get(vaultIdentity) ?? { candidates: new Map(), strays: new Map(), problems: [] };
    this.vaults.set(vaultIdentity, known);
    return known;
  }

  /** Looks at every folder. Callers share one look, unless they ask for another (`repair`). */
  async discover({ repair = false }: { readonly repair?: boolean } = {}): Promise<PluginInventory> {
    const { attached } = this;
    if (!attached) return this.current;
    if (attached.discovery && !repair) return attached.discovery;
    const discovery = (attached.discovery ?? Promise.resolve()).then(() => this.runDiscovery(attached));
    attached.discovery = discovery;
    try {
      return await discovery;
    } finally {
      if (attached.discovery === discovery) attached.discovery = null;
    }
  }

  /** Resolves once nobody looks at the folders any more. */
  async whenDiscovered(): Promise<void> {
    await this.attached?.discovery;
  }

  private async runDiscovery(attached: Attachment): Promise<PluginInventory> {
    const { source, packages } = attached;
    await this.cache.initialize();
    let listing: Awaited<ReturnType<PersonalPluginPackageSource["listCandidates"]>>;
    try {
      listing = await source.listCandidates(MAX_CANDIDATES);
    } catch (error) {
      if (attached !== this.attached) return this.current;
      if (error instanceof WorkspaceScopeError) {
        this.clearWorkspace();
        return this.current;
      }
      packages.candidates.clear();
      packages.strays.clear();
      const { code } = error as { readonly code?: unknown };
      const message = "Plugin package discovery is unavailable.";
      packages.problems = [{ code: typeof code === "string" ? code : "discovery-unavailable", message }];
      return this.publishPackages();
    }
    if (attached !== this.attached) return this.current;
    const names = [...new Set(listing.candidates)].filter((name) => name !== "").sort(compareText);
    packages.problems = listing.overflow ? [OVERFLOW] : [];
    // After a listing that stopped early, a folder that it lacks may still be there.
    if (!listing.overflow) await this.forgetMissing(attached, new Set(names));
    await this.readLiveIntents(attached);
    await runWithConcurrency(names, PACKAGES_AT_ONCE, (name) => this.read(attached, name, false));
    if (attached !== this.attached) return this.current;
    return this.publishPackages();
  }

  /** What a folder held can't run from its copy once the folder has gone. */
  private async forgetMissing({ source, packages }: Attachment, names: ReadonlySet<string>): Promise<void> {
    const { vaultIdentity } = source;
    for (const [pluginId, { activeSnapshot }] of this.trustStore.list(vaultIdentity)) {
      if (activeSnapshot && !names.has(pluginId)) await this.forgetSnapshot(vaultIdentity, pluginId);
    }
    for (const known of [packages.candidates, packages.strays]) {
      for (const name of known.keys()) if (!names.has(name)) known.delete(name);
    }
  }

  private async forgetSnapshot(vaultIdentity: string, pluginId: string): Promise<void> {
    await this.cache.unpin(vaultIdentity, pluginId);
    try {
      this.trustStore.clearActiveSnapshot(vaultIdentity, pluginId);
    } catch {
      // Nothing runs from it: the plug-in is off, gone, or in another one's way, and will be found so again.
    }
  }

  /** Looks again at the packages among changed paths of the vault. */
  async refreshChanges(
    changedPaths: readonly string[],
    { fullRescan = false }: { readonly fullRescan?: boolean } = {},
  ): Promise<PluginInventory> {
    if (fullRescan || changedPaths.includes(PLUGIN_FOLDER)) return this.discover({ repair: true });
    const prefix = `${PLUGIN_FOLDER}/`;
    const directories = changedPaths.flatMap((path) =>
      path.startsWith(prefix) ? [path.slice(prefix.length).split("/", 1)[0]!] : [],
    );
    return directories.length === 0 ? this.current : this.refreshCandidates(directories);
  }

  async refreshCandidates(
    directories: readonly string[],
    { selected = false }: { readonly selected?: boolean } = {},
  ): Promise<PluginInventory> {
    const { attached } = this;
    if (!attached) return this.current;
    const names = [...new Set(directories)].sort(compareText);
    await runWithConcurrency(names, PACKAGES_AT_ONCE, (name) => this.read(attached, name, selected));
    return this.attached ? this.publishPackages() : this.current;
  }

  validate(directoryName: string): Promise<PluginInventory> {
    return this.refreshCandidates([directoryName], { selected: true });
  }

  /** Reads one folder. Whoever asks while it is read gets the next reading: the running one may have missed a change. */
  private read(attached: Attachment, name: string, selected: boolean): Promise<void> {
    const readings =
      attached.readings.get(name) ?? new JoinedRuns((isSelected) => this.evaluate(attached, name, isSelected));
    attached.readings.set(name, readings);
    return readings.run(selected);
  }

  private async evaluate(attached: Attachment, name: string, selected: boolean): Promise<void> {
    const { source, packages } = attached;
    const found = await evaluatePackage(
      name,
      {
        source,
        cache: this.cache,
        platform: this.platform,
        stateOf: (pluginId) => this.stateIn(attached, pluginId),
        ...{ findEntryImports: this.findEntryImports, checkLiveContent: this.checkLiveContent },
      },
      { selected },
    );
    const stray = found ? null : await explainStrayFolder(name, source);
    if (attached !== this.attached) return;
    if (stray) packages.strays.set(name, stray);
    else packages.strays.delete(name);
    if (found) {
      const judged = (await this.continueApproved(source, found)) ?? found;
      if (attached === this.attached) packages.candidates.set(name, judged);
      return;
    }
    const gone = packages.candidates.get(name);
    packages.candidates.delete(name);
    if (gone?.activeSnapshot && gone.id === name) await this.forgetSnapshot(source.vaultIdentity, name);
  }

  /**
   * Approves an update of a live plug-in in the person's place, where these may run: the application wrote it on another
   * device of theirs, it goes back to what they approved and asks for nothing new. Null for everything else.
   */
  private async continueApproved(
    { vaultIdentity, readLiveParent, cameWithSync }: PersonalPluginPackageSource,
    found: EvaluatedPackage,
  ): Promise<EvaluatedPackage | null> {
    const isWaiting = found.status === "approval-required" && found.runtime === "live-sandboxed";
    if (!isWaiting || !isReadPackage(found) || !this.allowsLive) return null;
    const { manifest, digest } = found;
    const { id } = manifest;
    const approved = this.getApproved(id);
    if (!approved?.manifest || !asksForNothingNew(approved.manifest, manifest)) return null;
    try {
      const isNext =
        (await cameWithSync(id, digest)) &&
        (await descendsFrom(approved.identity.digest, digest, (revision) => readLiveParent(id, revision)));
      // Meanwhile somebody may have decided otherwise.
      if (!isNext || this.getApproved(id)?.identity.digest !== approved.identity.digest) return null;
      this.trustStore.approve(vaultIdentity, identityOf(manifest, digest));
    } catch {
      // It waits for the person, as it would have.
      return null;
    }
    return judgePackage(found, this.stateOf(id)!);
  }

  /** Whether live plug-ins may run on this device once they are approved, with their updates. */
  get allowsLive(): boolean {
    return this.trustStore.liveOffSince === null;
  }

  async setAllowsLive(isAllowed: boolean): Promise<void> {
    this.trustStore.setAllowsLive(isAllowed);
    await this.discover({ repair: true });
  }

  /** Whether a live plug-in is off because all of them are. */
  isLiveOff(pluginId: string): boolean {
    const vaultIdentity = this.attached?.source.vaultIdentity;
    return vaultIdentity !== undefined && this.isBeforeLiveOff(this.trustStore.get(vaultIdentity, pluginId));
  }

  private isBeforeLiveOff({ approval }: PluginStateRecord): boolean {
    const { liveOffSince } = this.trustStore;
    return liveOffSince !== null && (approval?.approvedAt ?? 0) <= liveOffSince;
  }

  private publishPackages(): PluginInventory {
    const { source, packages } = this.attached!;
    const strays = [...packages.strays].sort(([a], [b]) => collator.compare(a, b)).map(([, stray]) => stray);
    const diagnostics = [...packages.problems, ...strays];
    const found = [...packages.candidates.values()].sort((a, b) => collator.compare(a.directoryName, b.directoryName));
    const isShared = (key: "id" | "digest") => {
      const values = found.flatMap((candidate) => candidate[key] ?? []);
      return new Set(values.filter((value, index) => values.indexOf(value) !== index));
    };
    const [sharedIds, sharedDigests] = [isShared("id"), isShared("digest")];
    const candidates = found.map(({ manifest: _manifest, ...candidate }): PluginCandidate => {
      const { id, digest, directoryName } = candidate;
      const published = { ...candidate, directoryName: cutToBytes(directoryName, PLUGIN_LIMITS.pathSegmentBytes) };
      const conflict = sharedIds.has(id!)
        ? { code: "duplicate-plugin-id", message: `Plugin ID "${id}" is declared by more than one package.` }
        : sharedDigests.has(digest!)
          ? { code: "duplicate-package-digest", message: "More than one package produced the same content digest." }
          : null;
      if (!conflict) return published;
      // Nobody can say which of them was approved, so that none runs.
      if (id !== undefined) void this.forgetSnapshot(source.vaultIdentity, id);
      const { activeSnapshot: _snapshot, ...rest } = published;
      return { ...rest, status: "invalid", executable: false, diagnostics: [conflict] };
    });
    return this.publish({ ...emptyInventory("personal", source.vaultIdentity), candidates, diagnostics });
  }

  private publish(inventory: PluginInventory): PluginInventory {
    this.current = deepFreeze(inventory);
    this.onInventory(this.current);
    return this.current;
  }

  private find(pluginId: string): EvaluatedPackage | null {
    const candidates = [...(this.attached?.packages.candidates.values() ?? [])].filter(({ id }) => id === pluginId);
    return candidates.find(({ directoryName }) => directoryName === pluginId) ?? candidates[0] ?? null;
  }

  private findPublished(pluginId: string): PluginCandidate | null {
    return this.current.candidates.find(({ id }) => id === pluginId) ?? null;
  }

  getValidatedManifest(pluginId: string): PluginManifestV2 | null {
    return this.find(pluginId)?.manifest ?? null;
  }

  getSettingsContribution(pluginId: string): SettingsDeclaration | null {
    return this.getValidatedManifest(pluginId)?.contributes.settings ?? null;
  }

  /** Notes a decision about a plug-in that is there. Its files are read only if nobody did so before. */
  private async decide(
    pluginId: string,
    decide: (vaultIdentity: string) => void | Promise<void>,
    { selected = true } = {},
  ): Promise<PluginInventory> {
    const { attached } = this;
    if (!attached || !this.find(pluginId)) return this.current;
    const { vaultIdentity } = attached.source;
    await decide(vaultIdentity);
    const found = this.find(pluginId);
    if (attached !== this.attached || !found) return this.current;
    if (!isReadPackage(found)) return this.refreshCandidates([found.directoryName], { selected });
    attached.packages.candidates.set(found.directoryName, judgePackage(found, this.stateIn(attached, pluginId)));
    return this.publishPackages();
  }

  setEnabled(pluginId: string, enabled: boolean): Promise<PluginInventory> {
    const decide = async (vaultIdentity: string) => {
      this.trustStore.setEnabled(vaultIdentity, pluginId, enabled);
      if (!enabled) await this.forgetSnapshot(vaultIdentity, pluginId);
    };
    return this.decide(pluginId, decide, { selected: enabled });
  }

  /** Approves a package exactly as it was shown. If it changed meanwhile, the answer is no. */
  async approve(pluginId: string, review: PluginReview | null = null): Promise<PluginInventory> {
    const { attached } = this;
    const before = this.find(pluginId);
    if (before) await this.validate(before.directoryName);
    const { manifest, digest } = this.find(pluginId) ?? {};
    if (attached === null || attached !== this.attached || !manifest || digest === undefined) {
      throw new PluginHostError("validation-required", "Plugin must validate before approval.");
    }
    const identity = identityOf(manifest, digest);
    const shown = review && { ...review, pluginId, permissions: [...(review.permissions ?? [])].sort(compareText) };
    if (shown && !isSameIdentity(shown, identity)) {
      const message = "The plugin package changed after the trust review. Review the new package before enabling it.";
      throw new PluginHostError("approval-review-stale", message);
    }
    return this.decide(pluginId, (vaultIdentity) => void this.trustStore.approve(vaultIdentity, identity));
  }

  /** What was approved last, with its manifest if this device still has it. An update is compared with it. */
  getApproved(
    pluginId: string,
  ): { readonly identity: ApprovedIdentity; readonly manifest: PluginManifestV2 | null } | null {
    const identity = this.stateOf(pluginId)?.approval;
    if (!identity) return null;
    const lease = this.lease(pluginId, identity.digest);
    lease?.release();
    return { identity, manifest: lease?.manifest ?? null };
  }

  /** The code of a live plug-in as this device has it, for somebody who reads it first. */
  getLiveCode(pluginId: string, digest: string): string | null {
    const lease = this.lease(pluginId, digest);
    const bytes = lease?.paths.includes(LIVE_BUNDLE_FILE) ? lease.getFile(LIVE_BUNDLE_FILE) : null;
    lease?.release();
    if (!bytes) return null;
    return liveCodeText(JSON.parse(new TextDecoder().decode(bytes)) as LivePluginContent);
  }

  /** Forgets that a plug-in was ever approved: whatever comes under its id next is new. */
  withdrawApproval(pluginId: string): void {
    if (this.attached) this.trustStore.clearApproval(this.attached.source.vaultIdentity, pluginId);
  }

  recordFailure(pluginId: string, failure: Partial<PluginFailure>): Promise<PluginInventory> {
    return this.decide(pluginId, (vaultIdentity) => {
      this.trustStore.recordFailure(vaultIdentity, pluginId, failure);
    });
  }

  retry(pluginId: string): Promise<PluginInventory> {
    return this.decide(pluginId, (vaultIdentity) => void this.trustStore.retry(vaultIdentity, pluginId));
  }

  /** The bytes of an admitted package, for a runtime. Whoever gets them releases them. */
  acquireSnapshot(pluginId: string, handle: string): PluginSnapshotLease | null {
    const candidate = this.findPublished(pluginId);
    const isAdmitted = candidate?.status === "admitted" && candidate.executable && candidate.snapshotHandle === handle;
    return isAdmitted && this.mayRun(pluginId) ? this.lease(pluginId, handle) : null;
  }

  /** The bytes from which an enabled plug-in ran last, whatever its folder holds now. */
  acquireActiveSnapshot(pluginId: string): PluginSnapshotLease | null {
    const handle = this.findPublished(pluginId) && this.stateOf(pluginId)?.activeSnapshot?.handle;
    return handle && this.mayRun(pluginId) ? this.lease(pluginId, handle) : null;
  }

  private stateOf(pluginId: string): PluginStateRecord | null {
    return this.attached && this.stateIn(this.attached, pluginId);
  }

  /** What this device decided, unless the plug-in is off on all of them, or all live ones are off here. */
  private stateIn({ source, liveIntents }: Attachment, pluginId: string): PluginStateRecord {
    const state = this.trustStore.get(source.vaultIdentity, pluginId);
    const isLiveOff = state.approval?.runtime === "live-sandboxed" && this.isBeforeLiveOff(state);
    return isLiveOff || liveIntents.get(pluginId) === false ? { ...state, enabled: false } : state;
  }

  /** Whether the person turned a live plug-in off on all of their devices. */
  isOffEverywhere(pluginId: string): boolean {
    return this.attached?.liveIntents.get(pluginId) === false;
  }

  /** Has all devices run a live plug-in that approved it, or none. */
  async setEnabledEverywhere(pluginId: string, isEnabled: boolean): Promise<void> {
    await this.attached?.source.writeLiveIntent(pluginId, isEnabled);
    await this.refreshLiveIntents();
  }

  /** Call it when another device may have turned live plug-ins off or on. */
  async refreshLiveIntents(): Promise<void> {
    const { attached } = this;
    if (!attached) return;
    const before = attached.liveIntents;
    await this.readLiveIntents(attached);
    const ids = [...new Set([...before.keys(), ...attached.liveIntents.keys()])];
    const changed = ids.filter((id) => before.get(id) !== attached.liveIntents.get(id) && this.find(id));
    if (changed.length > 0) await this.refreshCandidates(changed);
  }

  private async readLiveIntents(attached: Attachment): Promise<void> {
    try {
      attached.liveIntents = await attached.source.readLiveIntents();
    } catch (error) {
      // Each device goes on with what was decided there.
      console.warn("[plugins] what is wanted of all devices could not be read:", error);
    }
  }

  /** Whether it is on and didn't fail. The inventory says so too, but a little later. */
  mayRun(pluginId: string): boolean {
    const state = this.stateOf(pluginId);
    return Boolean(state?.enabled && !state.failure);
  }

  private lease(pluginId: string, handle: string): PluginSnapshotLease | null {
    const vaultIdentity = this.attached?.source.vaultIdentity;
    if (vaultIdentity === undefined || this.cache.metadata(vaultIdentity, handle)?.pluginId !== pluginId) return null;
    return this.cache.acquire(vaultIdentity, handle);
  }

  async acquireValidatedSnapshot(pluginId: string): Promise<PluginSnapshotLease | null> {
    const acquire = () => {
      const handle = this.findPublished(pluginId)?.snapshotHandle;
      return handle === undefined ? null : this.acquireSnapshot(pluginId, handle);
    };
    const lease = acquire();
    const candidate = this.find(pluginId);
    if (lease || !candidate) return lease;
    await this.validate(candidate.directoryName);
    return acquire();
  }

  /** Gives up a copy whose bytes are no longer those of the package. */
  async discardSnapshot(digest: string): Promise<void> {
    if (this.attached) await this.cache.discard(this.attached.source.vaultIdentity, digest);
  }

  /** Notes the package that a plug-in runs from, so that it goes on from there when its folder changes. */
  async promoteActiveSnapshot(
    pluginId: string,
    digest: string,
  ): Promise<SnapshotResult | { readonly ok: false; readonly code: "workspace-unavailable" | "snapshot-mismatch" }> {
    const { attached } = this;
    if (!attached) return { ok: false, code: "workspace-unavailable" };
    const { manifest, digest: found, snapshotHandle } = this.find(pluginId) ?? {};
    if (!manifest || found !== digest || snapshotHandle !== digest) return { ok: false, code: "snapshot-mismatch" };
    const { vaultIdentity } = attached.source;
    const pinned = await this.cache.pin(vaultIdentity, pluginId, digest);
    if (!pinned.ok) return pinned;
    // Another vault may be open by now; what it decided is none of this one's.
    if (attached !== this.attached) return { ok: false, code: "workspace-unavailable" };
    const snapshot = { ...identityOf(manifest, digest), handle: digest };
    const activeSnapshot = this.trustStore.setActiveSnapshot(vaultIdentity, pluginId, snapshot);
    const candidates = this.current.candidates.map((candidate) =>
      candidate.id === pluginId ? { ...candidate, activeSnapshot } : candidate,
    );
    this.publish({ ...this.current, candidates });
    return { ok: true };
  }
}

/** Runs of one piece of work, one at a time. Whoever asks during a run shares the next one. */
class JoinedRuns {
  private running: Promise<void> = Promise.resolve();
  private next: Promise<void> | null = null;
  private isSelected = false;

  constructor(private readonly work: (selected: boolean) => Promise<void>) {}

  run(selected: boolean): Promise<void> {
    this.isSelected ||= selected;
    this.next ??= this.start();
    return this.next;
  }

  private async start(): Promise<void> {
    await this.running.catch(() => undefined);
    const selected = this.isSelected;
    this.isSelected = false;
    this.running = this.next!;
    this.next = null;
    await this.work(selected);
  }
}

function emptyInventory(workspace: PluginInventory["workspace"], vaultIdentity: string | null = null): PluginInventory {
  return { workspace, vaultIdentity, candidates: [], diagnostics: [] };
}

/** As much of a name as fits, without half a character at its end. */
function cutToBytes(text: string, maxBytes: number): string {
  let cut = text;
  while (utf8Length(cut) > maxBytes) cut = [...cut].slice(0, -1).join("");
  return cut;
}
