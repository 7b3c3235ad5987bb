import { hasKnownDigest } from "../../shared/ai/local/catalogue-manifest";
import { canInstall, type DeviceFacts, labelModels } from "../../shared/ai/local/device-fit";
import {
  applyAction,
  createRecord,
  type InstallAction,
  type InstallEffect,
  type InstallRecord,
} from "../../shared/ai/local/install-state-machine";
import { decideIntegrityCheck, outcomeOfFullHash } from "../../shared/ai/local/integrity-policy";
import type { ManifestFile, ManifestModel, ModelManifest } from "../../shared/ai/local/manifest";
import type {
  CatalogueModel,
  InstalledModel,
  LocalModelManagerPort,
  ModelInstallState,
  ModelManagerEvent,
} from "../../shared/ai/local/ports";
import { type DownloadPorts, downloadModelFile } from "./download-model-file";
import type { InstalledModelFiles, PreparedModel } from "./installed-files";
import { DownloadError } from "./local-model-download-error";
import type { ModelFileStat, ModelFs } from "./local-model-fs-types";
import { parseRegistry, type RegistryRecord, serializeRegistry } from "./local-model-registry";
import { ModelManagerError } from "./model-manager-error";

const PROGRESS_EVENT_MS = 250;

export interface LocalModelManagerOptions extends DownloadPorts {
  readonly manifest: ModelManifest;
  readonly fs: ModelFs;
  readonly modelsDir: string;
  readonly registryPath: string;
  readonly appVersion: string;
  getDevice(): DeviceFacts;
  /** Hears fixed names, with ids, counts and codes. */
  log?(event: string, fields: Readonly<Record<string, string | number>>): void;
  now?(): number;
}

export interface InstallOptions {
  readonly wifiOnly?: boolean;
  /** Also where the device has too little memory. */
  readonly allowNoFit?: boolean;
  readonly licenceConfirmed?: boolean;
}

/** Something that works on a model's file until it ends or is stopped. */
interface Work {
  readonly abort: AbortController;
  reason: "pause" | "cancel" | null;
  /** The outcome is known and being carried out: it's too late to stop. */
  isEnding: boolean;
  readonly done: Promise<void>;
}

/** One model of the catalogue. */
interface Entry {
  readonly model: ManifestModel;
  readonly file: ManifestFile;
  readonly folder: string;
  readonly path: string;
  readonly partPath: string;
  install: InstallRecord;
  /** The file that is trusted. */
  trusted: RegistryRecord | null;
  licenceConfirmed: boolean;
  /** The last download failed for a reason that has nothing to do with what had arrived. */
  canGoOn: boolean;
  /** The download, or the check of the installed file. */
  work: Work | null;
  lastProgressAt: number;
  /** Ends with what was last asked for this model. */
  turn: Promise<unknown>;
}

/** Failures after which another try needs only what is missing. */
const GOES_ON_AFTER: ReadonlySet<string> = new Set(["network", "incomplete", "http-error", "insufficient-storage"]);

const PENDING: ReadonlySet<ModelInstallState> = new Set(["queued", "downloading", "paused", "verifying"]);

function isUsable({ install: { state } }: Entry): boolean {
  return state === "installed" || state === "update-available";
}

/**
 * Installs and removes the models of this device, one download at a time. A file is hashed as a whole before it is moved
 * to its place, and only then written down, so that a crash leaves a download that can go on, or a file that can be
 * checked again.
 */
export class LocalModelManager implements LocalModelManagerPort, InstalledModelFiles {
  private readonly entries: ReadonlyMap<string, Entry>;
  private readonly queue: { readonly entry: Entry; readonly kind: "start" | "resume" }[] = [];
  private isBusy = false;
  private reconciling: Promise<void> | null = null;
  private writes: Promise<unknown> = Promise.resolve();
  private readonly listeners = new Set<(event: ModelManagerEvent) => void>();

  constructor(private readonly options: LocalModelManagerOptions) {
    // A download that can't be verified is never offered.
    const models = options.manifest.models.filter(({ files }) => files.every(hasKnownDigest));
    this.entries = new Map(models.map((model) => [model.id, createEntry(model, options.modelsDir)]));
  }

  /** Looks at what is on the disk, once. Everything else waits for it. */
  init(): Promise<void> {
    this.reconciling ??= this.reconcile();
    return this.reconciling;
  }

  async listCatalogue(): Promise<readonly CatalogueModel[]> {
    await this.ready();
    const fits = this.fits();
    return [...this.entries.values()].map(({ model, install: { state, bytesDownloaded, errorCode } }) => ({
      id: model.id,
      label: model.label,
      tier: model.tier,
      sizeBytes: model.files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
      fit: fits.get(model.id) ?? "no-fit",
      state,
      bytesDownloaded,
      ...(errorCode !== null && { errorCode }),
    }));
  }

  async listInstalled(): Promise<readonly InstalledModel[]> {
    await this.ready();
    return [...this.entries.values()].flatMap((entry) => {
      const { trusted } = entry;
      if (!trusted || !isUsable(entry)) return [];
      return [{ id: trusted.id, sizeBytes: trusted.sizeBytes, source: trusted.source, verified: true }];
    });
  }

  install(modelId: string, options: InstallOptions = {}): Promise<void> {
    return this.inTurn(modelId, async (entry) => {
      const { state } = entry.install;
      if (PENDING.has(state) || state === "installed") return;
      if (!options.allowNoFit && !canInstall(this.fits().get(modelId) ?? "no-fit")) {
        throw new ModelManagerError("no-fit");
      }
      entry.licenceConfirmed = options.licenceConfirmed ?? !entry.model.license.requiresAcceptance;
      const { sha256 } = entry.file;
      if (state === "update-available") await this.enqueue(entry, "start", { type: "update", sha256 });
      else await this.enqueue(entry, "start", { type: state === "failed" ? "retry" : "install" });
    });
  }

  pause(modelId: string): Promise<void> {
    return this.inTurn(modelId, async (entry) => {
      const { install, work } = entry;
      if (install.state === "queued") {
        this.unqueue(entry);
        await this.act(entry, { type: "pause" });
      } else if (install.state === "downloading" && work) await stop(work, "pause");
    });
  }

  resume(modelId: string): Promise<void> {
    return this.inTurn(modelId, async (entry) => {
      if (entry.install.state === "paused") await this.enqueue(entry, "resume", { type: "requeue" });
    });
  }

  cancel(modelId: string): Promise<void> {
    return this.inTurn(modelId, (entry) => this.cancelEntry(entry));
  }

  remove(modelId: string): Promise<void> {
    return this.inTurn(modelId, async (entry) => {
      await this.cancelEntry(entry);
      if (!isUsable(entry) && entry.install.state !== "failed") return;
      entry.trusted = null;
      await this.act(entry, { type: "remove" });
      this.tell({ type: "installed-changed" });
    });
  }

  /** Hashes an installed file. It counts as installed again when that is cancelled, or the file can't be read. */
  async verify(modelId: string): Promise<void> {
    await this.ready();
    const entry = this.find(modelId);
    if (entry.work && isUsable(entry)) return entry.work.done;
    if (!isUsable(entry)) throw new ModelManagerError("not-installed");
    await this.work(entry, async (work) => {
      const stat = await this.options.fs.stat(entry.path);
      if (!stat) return this.breakModel(entry, "file-missing");
      await this.act(entry, { type: "verify" });
      try {
        const actual = await this.hash(entry, entry.path, work.abort.signal);
        if (actual === null) return;
        work.isEnding = true;
        await this.endCheck(entry, actual, stat);
      } catch (error) {
        await this.act(entry, { type: "error", errorCode: "storage" });
        throw error;
      }
    });
  }

  async prepareForLoad(modelId: string, { onDemand = false } = {}): Promise<PreparedModel> {
    await this.ready();
    const entry = this.entries.get(modelId);
    // Somebody has the installed file checked; it can be used right after.
    if (entry?.install.verifyOrigin === "installed") await entry.work?.done;
    if (!entry?.trusted || !isUsable(entry)) return { ok: false, code: "not-installed" };
    const { fs, appVersion } = this.options;
    const { trusted } = entry;
    const stat = await fs.stat(entry.path);
    const { action, reason } = decideIntegrityCheck({
      record: trusted,
      stat: stat && { sizeBytes: stat.size, mtimeMs: stat.mtimeMs },
      appVersion,
      onDemand,
    });
    this.log("model_integrity", { modelId, action, reason });
    const isSame = () => entry.trusted === trusted && isUsable(entry);
    if (!stat) {
      if (isSame()) await this.breakModel(entry, "file-missing");
      return { ok: false, code: "not-installed" };
    }
    if (action === "full-hash") {
      const actual = await this.hash(entry, entry.path);
      // Somebody else may have checked, replaced or removed it meanwhile.
      if (!isSame()) return this.prepareForLoad(modelId);
      if (outcomeOfFullHash(trusted.sha256, actual ?? "") === "verification-failed") {
        await this.breakModel(entry, "hash-mismatch");
        return { ok: false, code: "verification-failed" };
      }
      entry.trusted = { ...trusted, ...integrityOf(stat), verifiedByAppVersion: appVersion };
      await this.save();
    }
    return isUsable(entry) ? { ok: true, path: entry.path } : { ok: false, code: "not-installed" };
  }

  subscribe(listener: (event: ModelManagerEvent) => void): () => void {
    const entry = (event: ModelManagerEvent) => listener(event);
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  // ---- What is on the disk

  private async reconcile(): Promise<void> {
    const { fs, registryPath } = this.options;
    const { installed, pending } = parseRegistry(await fs.readText(registryPath));
    for (const entry of this.entries.values()) {
      const { id } = entry.model;
      const record = Object.hasOwn(installed, id) ? installed[id] : undefined;
      const file = await fs.stat(entry.path);
      const part = await fs.stat(entry.partPath);
      // An older release, unless the newer one has already taken its place.
      const isArrived = file?.size === entry.file.sizeBytes && record?.sizeBytes !== file.size;
      if (file && record && !isArrived) {
        const state = record.sha256 === entry.install.sha256 ? "installed" : "update-available";
        entry.trusted = record;
        entry.install = { ...entry.install, state, installedSha256: record.sha256 };
      } else if (file && isArrived) {
        // The application ended between moving a download to its place and writing that down. It is checked once more,
        // like any download that has just arrived.
        await fs.rename(entry.path, entry.partPath);
        entry.install = { ...entry.install, state: "paused", bytesDownloaded: file.size };
        entry.install = this.next(entry, { type: "requeue" })?.record ?? entry.install;
        this.queue.push({ entry, kind: "resume" });
        continue;
      } else if (file) await fs.remove(entry.path);
      if (part && pending.includes(id)) {
        entry.install = { ...entry.install, state: "paused", bytesDownloaded: part.size };
      } else if (part) await fs.remove(entry.partPath);
    }
    await this.save().finally(() => this.startNext());
  }

  /** Waits until the disk has been looked at. What went wrong there was reported to whoever started it. */
  private ready(): Promise<void> {
    return this.init().catch(() => {});
  }

  /** Writes down what is trusted and what is under way. */
  private save(): Promise<void> {
    const write = async () => {
      const entries = [...this.entries.values()];
      const installed = entries.flatMap(({ model, trusted }) => (trusted ? [[model.id, trusted] as const] : []));
      const pending = entries.filter(({ install }) => PENDING.has(install.state)).map(({ model }) => model.id);
      const text = serializeRegistry({ installed: Object.fromEntries(installed), pending });
      await this.options.fs.writeTextAtomic(this.options.registryPath, text);
    };
    const writing = this.writes.then(write, write);
    this.writes = writing;
    return writing;
  }

  /** Null when it was stopped. */
  private async hash(entry: Entry, path: string, signal?: AbortSignal): Promise<string | null> {
    try {
      return await this.options.fs.hashFile(path, signal);
    } catch (error) {
      if (signal?.aborted) return null;
      this.log("model_hash_failed", { modelId: entry.model.id });
      throw error;
    }
  }

  /** The installed file is gone, or no longer what it was. */
  private async breakModel(entry: Entry, errorCode: "file-missing" | "hash-mismatch"): Promise<void> {
    entry.trusted = null;
    await this.act(entry, { type: "file-changed", errorCode });
    await this.options.fs.remove(entry.path);
    this.tell({ type: "installed-changed" });
  }

  // ---- Downloads

  private async enqueue(entry: Entry, kind: "start" | "resume", action: InstallAction): Promise<void> {
    const before = entry.install;
    const step = this.next(entry, action);
    if (!step) return;
    entry.install = step.record;
    try {
      // All that this would do is to delete what has arrived.
      await this.carryOut(entry, entry.canGoOn ? [] : step.effects, null);
    } catch (error) {
      // It would seem to wait for a turn that never comes.
      entry.install = before;
      this.tellState(entry);
      throw error;
    }
    entry.canGoOn = false;
    this.queue.push({ entry, kind });
    this.startNext();
  }

  private unqueue(entry: Entry): void {
    const index = this.queue.findIndex((queued) => queued.entry === entry);
    if (index >= 0) this.queue.splice(index, 1);
  }

  private startNext(): void {
    const next = this.isBusy ? undefined : this.queue.shift();
    if (!next) return;
    this.isBusy = true;
    this.work(next.entry, (work) => this.download(next.entry, next.kind, work))
      .catch(() => this.log("model_job_aborted", { modelId: next.entry.model.id }))
      .finally(() => {
        this.isBusy = false;
        this.startNext();
      });
  }

  private async download(entry: Entry, kind: "start" | "resume", work: Work): Promise<void> {
    const modelId = entry.model.id;
    try {
      await this.act(entry, { type: kind });
      await downloadModelFile(this.options, {
        ...entry,
        signal: work.abort.signal,
        onProgress: (bytes) => this.progress(entry, bytes),
        onRetry: ({ number, delayMs, code }) => {
          this.log("model_download_retry", { modelId, retry: number, delayMs, code });
          this.tellState(entry, delayMs);
        },
      });
      if (!work.abort.signal.aborted) await this.verifyDownload(entry, work);
      else if (work.reason === "pause" && entry.install.state === "downloading") {
        await this.act(entry, { type: "pause" });
      }
    } catch (error) {
      if (work.reason === "cancel" || entry.install.state === "not-installed") return;
      const isKnown = error instanceof DownloadError || error instanceof ModelManagerError;
      const errorCode = isKnown ? error.code : "internal";
      entry.canGoOn = GOES_ON_AFTER.has(errorCode);
      this.log("model_install_failed", { modelId, code: errorCode });
      await this.act(entry, { type: "error", errorCode });
    }
  }

  private progress(entry: Entry, bytes: number): void {
    if (entry.install.state !== "downloading") return;
    entry.install = this.next(entry, { type: "progress", bytes })?.record ?? entry.install;
    const now = this.now();
    if (now - entry.lastProgressAt < PROGRESS_EVENT_MS) return;
    entry.lastProgressAt = now;
    this.tellState(entry);
  }

  private async verifyDownload(entry: Entry, work: Work): Promise<void> {
    await this.act(entry, { type: "downloaded" });
    const actual = await this.hash(entry, entry.partPath, work.abort.signal);
    if (actual === null || work.abort.signal.aborted) return;
    work.isEnding = true;
    const type = outcomeOfFullHash(entry.install.sha256, actual);
    if (type === "verified") {
      await this.options.fs.rename(entry.partPath, entry.path);
      entry.trusted = this.adopt(entry, await this.options.fs.stat(entry.path));
    }
    await this.act(entry, { type });
    this.tell({ type: "installed-changed" });
  }

  /** Draws the consequences of a full hash of the installed file. */
  private async endCheck(entry: Entry, actual: string, stat: ModelFileStat): Promise<void> {
    const { appVersion } = this.options;
    const type = outcomeOfFullHash(entry.install.installedSha256 ?? "", actual);
    const isTrusted = type === "verified" && entry.trusted;
    entry.trusted = isTrusted ? { ...isTrusted, ...integrityOf(stat), verifiedByAppVersion: appVersion } : null;
    await this.act(entry, { type });
    this.tell({ type: "installed-changed" });
  }

  private adopt({ model, file, licenceConfirmed }: Entry, stat: ModelFileStat | null): RegistryRecord {
    return {
      id: model.id,
      sha256: file.sha256,
      ...integrityOf(stat ?? { size: file.sizeBytes, mtimeMs: this.now() }),
      manifestVersion: this.options.manifest.version,
      installedAt: this.now(),
      source: "catalogue",
      licence: { spdx: model.license.spdx, confirmed: licenceConfirmed },
      verifiedByAppVersion: this.options.appVersion,
    };
  }

  private async cancelEntry(entry: Entry): Promise<void> {
    if (!PENDING.has(entry.install.state)) return;
    const { work } = entry;
    if (work?.isEnding) return work.done;
    this.unqueue(entry);
    const stopped = work && stop(work, "cancel");
    const step = this.next(entry, { type: "cancel" });
    if (step) entry.install = step.record;
    // Nothing may be written to a file once it is deleted.
    await stopped;
    if (step) await this.carryOut(entry, step.effects, null);
  }

  // ---- States

  /** Takes a model to its next state and draws the consequences. In a state where the action means nothing, nothing happens. */
  private async act(entry: Entry, action: InstallAction): Promise<void> {
    const { verifyOrigin } = entry.install;
    const step = this.next(entry, action);
    if (!step) return;
    entry.install = step.record;
    await this.carryOut(entry, step.effects, verifyOrigin);
  }

  /** Null when the model is in a state in which the action means nothing. */
  private next(entry: Entry, action: InstallAction) {
    const step = applyAction(entry.install, action);
    return step.ok ? step : null;
  }

  /** Deletes what a step no longer needs, writes down what is left, and tells. */
  private async carryOut(
    entry: Entry,
    effects: readonly InstallEffect[],
    verifyOrigin: InstallRecord["verifyOrigin"],
  ): Promise<void> {
    const { fs } = this.options;
    try {
      for (const effect of effects) {
        const isPart = effect === "delete-part" || (effect === "delete-file" && verifyOrigin === "download");
        if (isPart) await fs.remove(entry.partPath);
        else if (effect === "delete-file") await fs.remove(entry.path);
      }
      await this.save();
    } finally {
      this.tellState(entry);
    }
  }

  /** Runs what can be stopped. A model has only one such thing at a time. */
  private work(entry: Entry, run: (work: Work) => Promise<void>): Promise<void> {
    let settle = () => {};
    const done = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const work: Work = { abort: new AbortController(), reason: null, isEnding: false, done };
    entry.work = work;
    return run(work).finally(() => {
      entry.work = null;
      settle();
    });
  }

  /** Does one thing after the other with a model, so that a new download never meets the end of the old one. */
  private async inTurn(modelId: string, run: (entry: Entry) => Promise<void>): Promise<void> {
    await this.ready();
    const entry = this.find(modelId);
    const result = entry.turn.then(() => run(entry));
    entry.turn = result.catch(() => {});
    return result;
  }

  private find(modelId: string): Entry {
    const entry = this.entries.get(modelId);
    if (!entry) throw new Error("There is no such model.");
    return entry;
  }

  private fits() {
    const models = [...this.entries.values()].map(({ model }) => model);
    return labelModels(models, this.options.getDevice());
  }

  private tellState({ model, file, install }: Entry, retryInMs?: number): void {
    const { state, bytesDownloaded, errorCode } = install;
    this.tell({
      type: "state",
      modelId: model.id,
      state,
      bytesDownloaded,
      totalBytes: file.sizeBytes,
      ...(errorCode !== null && { errorCode }),
      ...(retryInMs !== undefined && { retryInMs }),
    });
  }

  private tell(event: ModelManagerEvent): void {
    for (const listener of [...this.listeners]) listener(event);
  }

  private log(event: string, fields: Readonly<Record<string, string | number>>): void {
    this.options.log?.(event, fields);
  }

  private now(): number {
    return this.options.now?.() ?? Date.now();
  }
}

function createEntry(model: ManifestModel, modelsDir: string): Entry {
  const file = model.files[0]!;
  const folder = `${modelsDir}/${model.id}`.replace(/\/+/g, "/");
  const path = `${folder}/${file.name}`;
  return {
    model,
    file,
    folder,
    path,
    partPath: `${path}.part`,
    install: createRecord(model.id, file.sha256),
    trusted: null,
    licenceConfirmed: !model.license.requiresAcceptance,
    canGoOn: false,
    work: null,
    lastProgressAt: 0,
    turn: Promise.resolve(),
  };
}

function integrityOf({ size, mtimeMs }: ModelFileStat) {
  return { sizeBytes: size, mtimeMs };
}

/** Settles once the work has ended. Whatever fails because of the stop finds its reason. */
function stop(work: Work, reason: "pause" | "cancel"): Promise<void> {
  work.reason = reason;
  work.abort.abort();
  return work.done;
}
