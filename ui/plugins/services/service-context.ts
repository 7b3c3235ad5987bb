import type { TypingPause } from "../../kit/typing-pause";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { PluginThemeState } from "../../records/plugin-api/method-values";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { ActivationRequest, StorageSession } from "../contracts/sessions";
import type { PluginCursorStore } from "./cursors";
import type { PluginJobsController } from "./jobs/jobs-controller";
import type { PluginNetworkApprovalController } from "./network/approvals";
import type { PluginNetworkController } from "./network/network-controller";
import type { QuestionPace } from "./question-pace";
import type { ScopedVault } from "./scoped-vault";
import type { PluginSecretController } from "./secrets/secret-controller";

/** What plug-ins can do to the window. */
export interface PluginHostAdapter {
  readonly navigation: {
    openNote(noteId: string, options?: { readonly newPane?: boolean }): void;
    openAsset(path: string, options?: { readonly newPane?: boolean }): void;
    openView(pluginId: string, viewId: string, state?: JsonValue | null): void;
    openSettings(pluginId: string, sectionId?: string): void;
  };
  readonly theme: {
    get(): PluginThemeState;
    subscribe(listener: (theme: PluginThemeState) => void): () => void;
  };
  readonly typing: Pick<TypingPause, "isInWord">;
}

/** What every service of one activation works with. */
export interface ServiceContext {
  readonly activation: ActivationRequest;
  readonly vault: ScopedVault;
  readonly storage: StorageSession;
  readonly host: PluginHostAdapter;
  readonly cursors: PluginCursorStore;
  readonly questions: QuestionPace;
  /** Of what leads somebody away from where they are. */
  readonly visits: QuestionPace;
  readonly secrets: PluginSecretController;
  readonly network: PluginNetworkController;
  readonly approvals: PluginNetworkApprovalController;
  readonly jobs: PluginJobsController;
}

/**
 * Gives some of the methods that plug-ins can call. The gate has asked for permission and looked at the arguments;
 * a service asks for what only it knows. Whatever it opens ends with `activation.scope`.
 */
export type PluginService = (context: ServiceContext) => Partial<PluginMethods>;

/** How History and the feed of changes name what a plug-in does. */
export function mutationOrigin({ activation }: ServiceContext, operation: string): string {
  return `plugin:${activation.plugin.id}/${operation}`;
}
