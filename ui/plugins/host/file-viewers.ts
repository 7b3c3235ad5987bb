/*
 * Shows vault files in viewers that plug-ins provide, and remembers for each file extension which
 * one the person chose. route() settles whether a plug-in's viewer is used at all; mount() then
 * reads the file, runs the plug-in's code under a time limit and wraps the result in a handle.
 * Open viewers are held in one set, through which a registry change invalidates those whose record
 * is gone. A signal joined from the plug-in's scope and the page's request ends a viewer both
 * while it opens and afterwards.
 */
import { lookupAssetViewers } from "../../../shared/asset-viewer-registry/built-in";
import { asPlainObject } from "../../../shared/json/values";
import type { FileViewerDeclaration } from "../../records/plugin-api/file-viewers";
import type { FileViewerInput, FileViewerInstance } from "../../records/plugin-api/native-api";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { PageParams } from "../../records/workspace/layout";
import { combineAbortSignals, wrapFileViewerInstance } from "../../shell/workspace-renderer/file-viewer-glue";
import { assetMimeTypeForPath } from "../../vault/fs/admission";
import { extensionOf } from "../../vault/fs/classification";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type {
  PluginFileViewers,
  PluginViewerChoice,
  PluginViewerHandle,
  PluginViewerRequest,
} from "../../viewers/plugin-file-viewers";
import { PluginContributionError, type ReportPluginError } from "../contracts/errors";
import type { ContributionLookup, FileViewerRecord } from "../contracts/registry";
import { admitViewerAssetContent } from "../services/asset-content";
import { ScopedVault } from "../services/scoped-vault";
import { PLUGIN_ROOT_ATTRIBUTE } from "./plugin-styles";
import { withTimeLimit } from "./time-limit";
import type { PluginTimers } from "./timers";
import { checkPluginViewState, cleanTitle } from "./view-state";

export interface FileViewerPorts {
  readonly registry: ContributionLookup;
  readonly store: DeviceStore;
  readonly reportError: ReportPluginError;
  readonly timers: PluginTimers;
}

/** Which viewer shows which kind of file on this device, as a JSON object by extension. */
const DEFAULTS_KEY = "quimbel:file-viewers";
/**
 * The timeout message in show() states this limit in words, so the two have to change together.
 */
const MOUNT_MS = 10_000;

interface MountedViewer {
  readonly record: FileViewerRecord;
  invalidate(): void;
}

/** Shows files of the vault with viewers of plug-ins. None is used that the person didn't choose. */
export class FileViewerRegistry implements PluginFileViewers {
  /**
   * Holds viewers from the end of their mount on. One that is still opening is stopped by its
   * signal or by requireCurrent() instead.
   */
  private readonly mounted = new Set<MountedViewer>();

  constructor(private readonly ports: FileViewerPorts) {}

  /** Call it when plug-ins came, went or changed. */
  notifyRegistryChanged(): void {
    // Goes through a copy, since invalidating a viewer can take it out of the set during the loop.
    for (const viewer of [...this.mounted]) if (!this.isCurrent(viewer.record)) viewer.invalidate();
  }

  private isCurrent(record: FileViewerRecord): boolean {
    // Compares the objects, not the ids: a plug-in that comes back with a new record under the
    // same id ends the viewers of the old one.
    return this.ports.registry.get("fileViewers", record.globalId) === record;
  }

  private recordsFor(path: string): readonly FileViewerRecord[] {
    const mediaType = assetMimeTypeForPath(path);
    // Choices, defaults, routes and mounts all start from this list, so without a workspace or a
    // known media type none of them finds a viewer.
    if (!mediaType || !ScopedVault.current()) return [];
    const extension = extensionOf(path);
    return this.ports.registry
      .list("fileViewers")
      .filter(({ extensions, mediaTypes }) => extensions.includes(extension) && mediaTypes.includes(mediaType));
  }

  candidates(path: string): readonly PluginViewerChoice[] {
    return this.recordsFor(path).map(({ globalId: id, title }) => ({ id, title }));
  }

  defaultFor(path: string): string | null {
    const id = this.readDefaults()[extensionOf(path)];
    // A stored id counts only while a fitting viewer has it. The store isn't touched, so the
    // choice holds again once the plug-in is back.
    return this.recordsFor(path).some(({ globalId }) => globalId === id) ? (id as string) : null;
  }

  setDefault(path: string, viewerId: string | null): void {
    // Null skips this check, so a default can be cleared even when its viewer is gone.
    if (viewerId !== null && !this.candidates(path).some(({ id }) => id === viewerId)) {
      const message = "The selected viewer does not match this asset type.";
      throw new PluginContributionError("file-viewer.invalid-default", message);
    }
    // Takes out only the entry of this extension: from {csv: "a", tsv: "b"}, null for a csv file
    // leaves {tsv: "b"}.
    const { [extensionOf(path)]: _, ...others } = this.readDefaults();
    const next = viewerId === null ? others : { ...others, [extensionOf(path)]: viewerId };
    writeDeviceKey(this.ports.store, DEFAULTS_KEY, JSON.stringify(next));
  }

  private readDefaults(): Readonly<Record<string, unknown>> {
    try {
      return asPlainObject(JSON.parse(readDeviceKey(this.ports.store, DEFAULTS_KEY) ?? "{}"));
    } catch {
      // Unreadable text counts as no choices at all, and the next setDefault() writes over it.
      return {};
    }
  }

  /** With what the preview page shows a file in a plug-in's viewer; null when one of the application's own shows it. */
  route(path: string, viewerId: string | null): PageParams | null {
    const pluginViewers = this.recordsFor(path).map((record) => ({
      ...record,
      id: record.globalId,
      label: record.title,
    }));
    if (pluginViewers.length === 0) return null;
    // A viewer that was asked for is passed alone, without the stored default, so the lookup can
    // tell "explicit" from "default".
    const choice = viewerId === null ? { defaultViewerId: this.defaultFor(path) } : { selectedViewerId: viewerId };
    const { viewer } = lookupAssetViewers({ path }, { pluginViewers, ...choice });
    if (viewer?.origin !== "plugin") return null;
    return { path, pluginViewerId: viewer.id, pluginViewerSelection: viewer.selection };
  }

  async mount(request: PluginViewerRequest): Promise<PluginViewerHandle> {
    const { viewerId, path } = request;
    const vault = ScopedVault.current();
    // This refusal and the next come before the try, so they reach the caller without being
    // reported as errors of a plug-in.
    if (!vault) throw refusal("workspace-unavailable", "Plugin viewers are available only in a personal workspace.");
    const record = this.recordsFor(path).find(({ globalId }) => globalId === viewerId);
    if (!record) throw refusal("not-found", "The selected file viewer is no longer available.");
    const signal = combineAbortSignals(record.scopeSignal, request.signal);
    try {
      return await this.show(record, vault, request, signal);
    } catch (error) {
      // An abort is an ordinary end and isn't reported against the plug-in. The caller gets the
      // error either way.
      if (!signal.aborted) this.ports.reportError(error, { pluginId: record.pluginId, phase: "file-viewer" });
      throw error;
    }
  }

  private async show(
    record: FileViewerRecord,
    vault: ScopedVault,
    request: PluginViewerRequest,
    signal: AbortSignal,
  ): Promise<PluginViewerHandle> {
    const { path, container, setTitle } = request;
    const { pluginId } = record;
    // Called before the file is read and again after it, as the plug-in can go during the wait;
    // its code must not be started then.
    const requireCurrent = () => {
      if (signal.aborted || !this.isCurrent(record)) throw refusal("cancelled", "The file viewer was cancelled.");
    };
    requireCurrent();
    const file = await readViewerFile(vault, path, record, signal);
    requireCurrent();
    const input = Object.freeze<FileViewerInput>({
      ...file,
      initialState: stateOf(request.initialState) ?? null,
      selection: request.selection === "default" ? "default" : "explicit",
    });
    container.setAttribute(PLUGIN_ROOT_ATTRIBUTE, pluginId);
    const host = Object.freeze({
      signal,
      publishState(state: unknown) {
        // Undefined stands for anything that can't be kept, null included, so a viewer can't clear
        // its state by publishing null.
        const kept = stateOf(state);
        if (kept !== undefined) request.publishState(kept);
      },
      setTitle(title: unknown) {
        const shown = cleanTitle(title);
        // A title with nothing left after cleaning is ignored, and the page keeps the one it had.
        if (shown) setTitle(shown);
      },
    });
    // Within the async function, a mount that throws at once becomes a rejection like a later one,
    // and a mount that returns nothing gives an empty instance.
    const mounting = (async () => ((await record.mount(container, input, host)) ?? {}) as FileViewerInstance)();
    // The limit ends only the waiting. The plug-in's mount runs on, which is why the original
    // promise is kept to destroy a late instance.
    const instance = await withTimeLimit(mounting, {
      timers: this.ports.timers,
      limitMs: MOUNT_MS,
      code: "file-viewer.mount-timeout",
      message: "The file viewer took longer than 10 seconds to open.",
      signal,
    }).catch((error: unknown) => {
      // Whatever still comes has no place any more.
      void mounting.then((late) => late.destroy?.()).catch(() => undefined);
      throw error;
    });
    return this.keep(record, instance, request, signal);
  }

  private keep(
    record: FileViewerRecord,
    instance: FileViewerInstance,
    { onInvalidated }: PluginViewerRequest,
    signal: AbortSignal,
  ): PluginViewerHandle {
    // Uses handle, which is declared further down. That works because nothing calls this before
    // the viewer is registered at the end.
    const destroyQuietly = () =>
      void handle
        .destroy()
        .catch((error: unknown) => this.ports.reportError(error, { pluginId: record.pluginId, phase: "file-viewer" }));
    const viewer: MountedViewer = {
      record,
      // Doesn't use `this`, so it can serve as the abort listener as it stands. The page is told
      // without waiting for destroy to finish.
      invalidate() {
        destroyQuietly();
        onInvalidated();
      },
    };
    // The callback undoes both registrations below, so that a viewer that has ended isn't
    // invalidated by a later change or abort.
    const handle = wrapFileViewerInstance(instance, () => {
      this.mounted.delete(viewer);
      signal.removeEventListener("abort", viewer.invalidate);
    });
    this.mounted.add(viewer);
    signal.addEventListener("abort", viewer.invalidate, { once: true });
    return handle;
  }
}

/** A file of the vault as a viewer gets it that declared its kind. Fails with what keeps the viewer from showing it. */
export async function readViewerFile(
  vault: ScopedVault,
  path: string,
  viewer: Pick<FileViewerDeclaration, "extensions" | "mediaTypes" | "maxBytes" | "content">,
  signal: AbortSignal,
): Promise<Pick<FileViewerInput, "asset" | "content">> {
  const { maxBytes } = viewer;
  // The size is asked for first, so a file that is too large is refused without reading it. One of
  // exactly maxBytes is accepted.
  const stat = await vault.run((data) => data.statIndexedPluginAsset(path, { signal }));
  if (!stat) throw refusal("unavailable", "The selected asset or viewer is no longer available.");
  if (stat.size > maxBytes) throw refusal("size-limit", "The asset exceeds the selected viewer byte cap.");
  // The limit is passed along again, because the file may have grown since its size was looked up.
  const bytes = await vault.run((data) => data.readIndexedPluginAsset(path, { maxBytes, signal }));
  const { content, ...kind } = admitViewerAssetContent(path, bytes, viewer);
  const updatedAt = new Date(stat.lastModified).toISOString();
  // The size is that of the bytes read, while the time comes from the earlier look at the file.
  return { asset: Object.freeze({ path, ...kind, sizeBytes: bytes.byteLength, updatedAt }), content };
}

/** What may be stored of a viewer; undefined for anything else. */
function stateOf(state: unknown): JsonValue | undefined {
  try {
    // Null counts as no state. A failing check ends in undefined too, so callers needn't handle
    // errors.
    return state === undefined || state === null ? undefined : checkPluginViewState(state);
  } catch {
    return undefined;
  }
}

/**
 * Puts the problem into the code: "size-limit" becomes "file-viewer.size-limit".
 */
function refusal(problem: string, message: string): PluginContributionError {
  return new PluginContributionError(`file-viewer.${problem}`, message);
}
