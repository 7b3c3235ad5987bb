/*
 * Turns an updater's events and promises into one published state, and lets callers check,
 * download and install on top of it. The constructor's event listeners report most outcomes while
 * work runs; the methods publish the start of a check or download, and a success or failure that
 * no event has told of. Calls for the same operation share one promise, and on Windows an install
 * goes through a download first unless the state is already `ready`. On macOS download and install
 * only open the address found in the release record, so a check has to have found one before.
 */
import type { UpdateState } from "../../shared/bridge/updates";
import type { FileLogger } from "../file-logger";
import type { UpdatePreferences } from "./update-preferences";
import { classifyUpdateFailure, macDownloadUrl, notesText, type UpdateRecord, versionOf } from "./update-records";

export const UPDATE_CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;

export interface UpdaterEvents {
  "update-available": UpdateRecord;
  "update-not-available": undefined;
  "download-progress": { readonly percent?: unknown };
  "update-downloaded": UpdateRecord;
  error: unknown;
}

/** The platform's service that reads the feed, downloads and installs. */
export interface Updater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  /** The answer holds the download that it started by itself, if any. */
  checkForUpdates(): Promise<{ readonly downloadPromise?: Promise<unknown> | null } | null | undefined>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(silent: boolean, restart: boolean): void;
  on<K extends keyof UpdaterEvents>(event: K, listener: (value: UpdaterEvents[K]) => void): unknown;
}

export interface UpdateServicePorts {
  readonly updater: Updater;
  readonly platform: "win32" | "darwin";
  readonly preferences: UpdatePreferences;
  readonly logger: Pick<FileLogger, "error">;
  /** Where the maker's releases lie. */
  readonly releasesUrl: string;
  /** Lets the interface save everything; fails when it can't. */
  prepareToQuit(): Promise<void>;
  openExternal(url: string): Promise<unknown>;
  /** Calls again and again; the answer ends that. */
  repeat?(work: () => void, everyMs: number): () => void;
}

type Operation = "check" | "download" | "install";

/** Keeps the application up to date, and says how far that is as one state. */
export class UpdateService {
  private state: UpdateState = Object.freeze({ status: "none", manual: false });
  private readonly listeners = new Set<(state: UpdateState) => void>();
  /** At most one of each kind; a second call gets the running one. */
  private readonly running = new Map<Operation, Promise<void>>();
  /**
   * Outlives a failed download, so that it can be tried again without another check; cleared when
   * the updater reports no update.
   */
  private version: string | null = null;
  private macUrl: string | null = null;
  /** The person asked for the running check. */
  private isManualCheck = false;
  /**
   * Somebody waits for a download or install, so an error event in that time is published as
   * manual although nobody asked for a check.
   */
  private isInteractive = false;
  /**
   * Set by the error event, for the rejection of the same check that follows it: that one must not
   * turn `none` into an error.
   */
  private isFeedMissing = false;
  private stopRepeating: (() => void) | null = null;

  constructor(private readonly ports: UpdateServicePorts) {
    const { updater } = ports;
    this.configure();
    updater.autoInstallOnAppQuit = this.isWindows;
    updater.on("update-available", (record) => this.updateAvailable(record));
    updater.on("update-not-available", () => {
      this.version = null;
      this.macUrl = null;
      this.publish({ status: "none", manual: this.takeManual() });
    });
    updater.on("download-progress", ({ percent }) => {
      if (!this.version) return;
      // The value comes unchecked from the updater: 130 becomes 100, -5 becomes 0, and NaN or a
      // text counts as 0.
      const known = typeof percent === "number" && Number.isFinite(percent) ? percent : 0;
      this.publish({ status: "downloading", version: this.version, percent: Math.min(100, Math.max(0, known)) });
    });
    updater.on("update-downloaded", (record) => {
      this.version = versionOf(record) ?? this.version;
      if (this.version) this.publish({ status: "ready", version: this.version });
    });
    updater.on("error", (error) => this.updaterFailed(error));
  }

  getState(): UpdateState {
    return this.state;
  }

  onState(listener: (state: UpdateState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Looks now and every few hours. */
  start(): void {
    // A second timer would replace the first one's stop function, and the first could no longer be
    // ended.
    if (this.stopRepeating) return;
    const repeat = this.ports.repeat ?? repeatByTimer;
    this.stopRepeating = repeat(() => void this.check(false), UPDATE_CHECK_INTERVAL_MS);
    void this.check(false);
  }

  dispose(): void {
    this.stopRepeating?.();
    this.stopRepeating = null;
    this.listeners.clear();
  }

  /** Never fails: the outcome is the state. */
  check(manual = true): Promise<void> {
    const running = this.running.get("check");
    if (running) {
      // The running check becomes a manual one, so its outcome is published as such. The state is
      // told again only while it still says `checking`; an event may have moved it on.
      if (manual) {
        this.isManualCheck = true;
        if (this.state.status === "checking") this.publish({ status: "checking", manual: true });
      }
      return running;
    }
    this.isManualCheck = manual;
    this.isFeedMissing = false;
    this.configure();
    this.publish({ status: "checking", manual });
    return this.run("check", async () => {
      try {
        const found = await this.ports.updater.checkForUpdates();
        // Entered as the running download, so that `install` waits for it and starts no second
        // one.
        if (found?.downloadPromise) this.followDownload(found.downloadPromise);
      } catch {
        // The updater may have told of this failure by its event already; then it is neither
        // logged nor published twice.
        if (this.state.status !== "error" && !this.isFeedMissing) {
          this.fail("desktop_update_check_failed", this.takeManual());
        }
      }
    });
  }

  download(interactive = true): Promise<void> {
    if (!this.isWindows) return this.openDownloadPage();
    if (this.state.status === "ready") return Promise.resolve();
    const running = this.running.get("download");
    if (running) return running;
    const { version } = this;
    if (!version) return Promise.reject(new Error("No desktop update is available."));
    if (interactive) this.isInteractive = true;
    this.publish({ status: "downloading", version, percent: 0 });
    return this.run("download", async () => {
      try {
        await this.ports.updater.downloadUpdate();
        if (!this.has("ready")) this.publish({ status: "ready", version });
      } catch {
        if (!this.has("error")) this.fail("desktop_update_download_failed", interactive);
        throw new Error("The desktop update could not be downloaded.");
      } finally {
        // An install that waits for this download still needs the flag, and clears it itself.
        if (!this.running.has("install")) this.isInteractive = false;
      }
    });
  }

  /** Quits and installs, once everything is saved. */
  install(): Promise<void> {
    if (!this.isWindows) return this.openDownloadPage();
    return (
      this.running.get("install") ??
      this.run("install", async () => {
        this.isInteractive = true;
        try {
          // Joins a download that already runs, also one the updater started. If it fails, neither
          // saving nor quitting is reached.
          if (!this.has("ready")) await this.download(true);
          await this.ports.prepareToQuit();
          this.ports.updater.quitAndInstall(true, true);
        } catch {
          if (!this.has("error")) this.fail("desktop_update_prepare_failed", true);
          throw new Error("Quimbel could not safely restart for the update.");
        } finally {
          this.isInteractive = false;
        }
      })
    );
  }

  async openDownloadPage(): Promise<void> {
    if (this.isWindows || !this.macUrl) throw new Error("No macOS update download is available.");
    try {
      await this.ports.openExternal(this.macUrl);
    } catch {
      this.fail("desktop_update_open_download_failed", true);
      throw new Error("The update download could not be opened.");
    }
  }

  getAutoDownload(): boolean {
    return this.ports.preferences.getAutoDownload();
  }

  async setAutoDownload(enabled: boolean): Promise<boolean> {
    const saved = await this.ports.preferences.setAutoDownload(enabled);
    this.configure();
    // An update already found would otherwise wait for a request or a later check. The caller
    // isn't held up by the download, whose failure shows in the state.
    if (this.isWindows && saved && this.state.status === "available") this.download(false).catch(() => {});
    return saved;
  }

  private get isWindows(): boolean {
    return this.ports.platform === "win32";
  }

  /** After an await the state may be any. */
  private has(status: UpdateState["status"]): boolean {
    return this.state.status === status;
  }

  private configure(): void {
    this.ports.updater.autoDownload = this.isWindows && this.ports.preferences.getAutoDownload();
  }

  private updateAvailable(record: UpdateRecord): void {
    const { platform, releasesUrl } = this.ports;
    // Taken before any branch, so the flag is cleared also where the published state doesn't carry
    // it.
    const manual = this.takeManual();
    const version = versionOf(record);
    if (!version) {
      this.fail("desktop_update_invalid_metadata", manual);
      return;
    }
    this.version = version;
    this.macUrl = platform === "darwin" ? macDownloadUrl(record, releasesUrl) : null;
    if (platform === "darwin" && !this.macUrl) this.fail("desktop_update_missing_dmg", manual);
    else if (this.isWindows && this.getAutoDownload()) this.publish({ status: "downloading", version, percent: 0 });
    else this.publish({ status: "available", platform, version, notes: notesText(record) });
  }

  private updaterFailed(error: unknown): void {
    const manual = this.isManualCheck || this.isInteractive;
    const failure = classifyUpdateFailure(error);
    this.isManualCheck = false;
    // Only during a check does a missing feed mean that there is no update: a 404 then gives
    // `none`, while the same error during a download gives `error`.
    if (failure === "feed_missing" && this.state.status === "checking") {
      this.ports.logger.error("desktop_update_failed_feed_missing");
      this.isFeedMissing = true;
      this.publish({ status: "none", manual });
    } else this.fail(`desktop_update_failed_${failure}`, manual);
  }

  /** The updater downloads by itself; whoever installs waits for that. */
  private followDownload(download: Promise<unknown>): void {
    if (this.running.has("download")) return;
    this.run("download", async () => {
      try {
        await download;
      } catch (error) {
        if (!this.has("error")) this.fail("desktop_update_download_failed", false);
        // Passed on for an `install` that waits on the same promise; the catch at the end only
        // covers the case that nobody does.
        throw error;
      }
    }).catch(() => {});
  }

  private run(operation: Operation, work: () => Promise<void>): Promise<void> {
    // `work` runs up to its first await before the entry is made, but `finally` calls back later
    // still, so the entry is never deleted before it is set.
    const result = work().finally(() => this.running.delete(operation));
    this.running.set(operation, result);
    return result;
  }

  private takeManual(): boolean {
    const manual = this.isManualCheck;
    this.isManualCheck = false;
    return manual;
  }

  private fail(event: string, manual: boolean): void {
    this.ports.logger.error(event);
    this.publish({ status: "error", manual });
  }

  private publish(state: UpdateState): void {
    // Stored before anybody hears of it, so a listener that calls `getState` gets the new state.
    this.state = Object.freeze(state);
    // A copy, so listeners that are added or removed during the round don't change it.
    for (const listener of [...this.listeners]) {
      try {
        listener(this.state);
      } catch {
        // One that fails keeps nobody else from hearing.
      }
    }
  }
}

function repeatByTimer(work: () => void, everyMs: number): () => void {
  const timer = setInterval(work, everyMs);
  return () => clearInterval(timer);
}
