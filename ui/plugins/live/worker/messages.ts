import type { LiveErrorRecord } from "../evaluator-error";
import type { LiveMountEvent, LiveUiActionEvent } from "../ui-records";

/** The messages between the window and the worker of a live plug-in. Each has its version. */
export const LIVE_WORKER_PROTOCOL_VERSION = 1;

/**
 * A lifecycle is one user of the running plug-in: the plug-in itself, or a view of it. What it asks for goes over a port
 * of its own, whose other end knows who asks.
 */
export interface LiveLifecyclePort {
  readonly lifecycleId: string;
  readonly port: MessagePort;
}

export type LiveUiMethod = "ui.setView" | "ui.updateView" | "ui.clearView";

export type ToLiveWorker =
  | { readonly type: "load"; readonly requestId: string; readonly source: string }
  | { readonly type: "activate"; readonly requestId: string; readonly controller: LiveLifecyclePort }
  | ({ readonly type: "attach" } & LiveLifecyclePort)
  | { readonly type: "detach"; readonly requestId: string; readonly lifecycleId: string }
  | { readonly type: "ui-mount"; readonly requestId: string; readonly event: LiveMountEvent }
  | { readonly type: "ui-action"; readonly event: LiveUiActionEvent }
  | { readonly type: "ui-response"; readonly requestId: string; readonly error: LiveErrorRecord | null };

export type FromLiveWorker =
  /** What "load", "activate", "detach" and "ui-mount" wait for. */
  | { readonly type: "done"; readonly requestId: string; readonly error: LiveErrorRecord | null }
  /** The plug-in can't go on. */
  | { readonly type: "failure"; readonly error: LiveErrorRecord }
  | {
      readonly type: "ui-request";
      readonly requestId: string;
      readonly lifecycleId: string;
      readonly method: LiveUiMethod;
      readonly params: unknown;
    }
  /** What somebody asked for in a view went wrong. */
  | { readonly type: "action-failed"; readonly lifecycleId: string }
  | { readonly type: "diagnostic"; readonly level: string; readonly message: string };

export type Versioned<Message> = Message & { readonly version: typeof LIVE_WORKER_PROTOCOL_VERSION };
