import type { LiveEnabledIntents } from "../../../records/live-plugins/enabled-intent";
import type { LivePluginBundle } from "../../../records/plugin-api/live-bundle";
import type { LivePluginProvenance } from "../../../records/plugin-api/live-content";
import type { KeptLiveRevision } from "../../../records/plugin-api/live-records";

export type LivePluginAuthor = Pick<LivePluginProvenance, "authorKind" | "actorId" | "toolId">;

export type LivePluginChange =
  | {
      readonly status: "created" | "updated" | "restored";
      readonly bundle: LivePluginBundle;
      readonly previousRevision: string | null;
    }
  /** Without a revision, a package has the id. */
  | { readonly status: "already-exists"; readonly actualRevision: string | null }
  | { readonly status: "not-found" }
  | { readonly status: "stale"; readonly expectedRevision: string; readonly actualRevision: string };

/** A file that somebody has damaged has no revision. */
export type LivePluginDeletion =
  | { readonly status: "deleted"; readonly previousRevision: string | null }
  | { readonly status: "not-found" }
  | { readonly status: "stale"; readonly expectedRevision: string | null; readonly actualRevision: string | null };

interface Target {
  readonly pluginId: string;
  /** The revision that whoever asks has seen. Another one stays as it is. */
  readonly expectedRevision: string;
}

/** Plug-ins that are scripts kept in the person's own vault, revision by revision. */
export interface LivePluginOperations {
  readLivePlugin(pluginId: string): Promise<LivePluginBundle | null>;
  /** The one that is there, or one that it has replaced. */
  readLivePluginRevision(pluginId: string, revision: string): Promise<LivePluginBundle | null>;
  /** Those that can be taken back, and the one that is there. The newest first. */
  listLivePluginRevisions(pluginId: string): Promise<readonly KeptLiveRevision[]>;
  createLivePlugin(
    request: { readonly pluginId: string; readonly content: unknown },
    author?: LivePluginAuthor,
  ): Promise<LivePluginChange>;
  updateLivePlugin(request: Target & { readonly patch: unknown }, author?: LivePluginAuthor): Promise<LivePluginChange>;
  /** Makes a new revision with the content of an earlier one. */
  restoreLivePlugin(
    request: Target & { readonly revision: string },
    author?: LivePluginAuthor,
  ): Promise<LivePluginChange>;
  /** Puts a version that came another way among those that can be taken back. */
  keepLivePluginRevision(bundle: LivePluginBundle): Promise<void>;
  /** A revision has started. It can be taken back until another one does. */
  rememberWorkingLivePlugin(pluginId: string, revision: string): Promise<void>;
  /** With null, it deletes only a file that can't be read as a plug-in. */
  deleteLivePlugin(request: {
    readonly pluginId: string;
    readonly expectedRevision: string | null;
  }): Promise<LivePluginDeletion>;

  /**
   * Whether a revision came from another device of the person, where the application wrote it, while this vault is open.
   * Anybody who may write into the folder, here or there, can put one into it.
   */
  cameLivePluginWithSync(pluginId: string, revision: string): Promise<boolean>;

  /** What the person wants of all their devices. Whether a plug-in may run, each device decides for itself. */
  getLivePluginEnabledIntents(): Promise<LiveEnabledIntents>;
  setLivePluginEnabledIntent(request: { readonly pluginId: string; readonly enabledIntent: boolean }): Promise<void>;
  onLivePluginEnabledIntentChange(listener: () => void): () => void;
}
