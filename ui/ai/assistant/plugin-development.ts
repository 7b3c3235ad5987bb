import type { LivePluginBundle } from "../../records/plugin-api/live-bundle";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { LivePluginOperations } from "../../vault/data-layer/operations/live-plugins";

/** As a model wrote it, or as it gets an answer. */
type ModelInput = Readonly<Record<string, unknown>>;

/** Something that is wrong with a plug-in, for whoever writes it. */
export interface LiveDiagnostic {
  readonly stage: string;
  readonly code: string;
  readonly message: string;
  /** Where it stands in what was given. */
  readonly path?: string;
}

/** A plug-in that runs on trial, and shows itself in an element. */
export interface DisposablePreview {
  readonly element: HTMLElement;
  readonly messages: readonly string[];
  dispose(): void;
}

export interface LiveActivation {
  readonly status: "active" | "activation-failed";
  readonly diagnostic?: Pick<LiveDiagnostic, "code" | "message">;
}

/** What runs live plug-ins, for the assistant that writes them. */
export interface LivePluginHost {
  /** What keeps the content from running here. Nothing of it is run for that. `isNew`: nothing has its id yet. */
  check(content: LivePluginContent, isNew: boolean): Promise<readonly LiveDiagnostic[]>;
  /** Runs the content once. It reads the vault and changes nothing. */
  preview(content: LivePluginContent, signal: AbortSignal | null): Promise<DisposablePreview>;
  /** Runs a revision for good that the person has just approved. */
  activate(bundle: LivePluginBundle): Promise<LiveActivation>;
  /** What went wrong with the plug-in since the window opened. */
  diagnosticsOf(pluginId: string): Promise<readonly LiveDiagnostic[]>;
  /** The version of another device, where the person has yet to choose between that and the one here. */
  readOther(pluginId: string): Promise<LivePluginBundle | null>;
}

export type LivePluginStore = LivePluginOperations;

/** A change that waits for the person's answer. It is good for one `commit` or one `cancel`. */
export interface PreparedLiveChange {
  readonly status: "ready";
  readonly review: unknown;
  /** Beside the review: what the person sees of it. */
  readonly plan: unknown;
  commit(): Promise<ModelInput>;
  cancel(): void;
}

/** No change can be made, for a reason that the model is told. Nobody is asked. */
export interface LiveStatusRecord {
  readonly status: "already-exists" | "not-found" | "stale";
  readonly skipConfirmation: true;
}

/** How the assistant reads and changes live plug-ins. Inputs come as the model wrote them. */
export interface PluginDevelopment {
  plan(input: ModelInput): Promise<ModelInput>;
  get(input: ModelInput): Promise<ModelInput>;
  preview(input: ModelInput, options: LiveCallOptions): Promise<ModelInput>;
  prepareCreate(input: ModelInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord>;
  prepareUpdate(input: ModelInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord>;
  prepareRestore(input: ModelInput, options: LiveCallOptions): Promise<PreparedLiveChange | LiveStatusRecord>;
  diagnostics(input: ModelInput): Promise<ModelInput>;
}

export interface LiveCallOptions {
  readonly signal?: AbortSignal | undefined;
}
