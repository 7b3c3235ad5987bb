import type { LiveMountEvent, LiveUiActionEvent, LiveUiView } from "../../../../ui/plugins/live/ui-records";
import type { ContributionDeclaration } from "../../../../ui/records/plugin-api/contributions";
import type { JobDeclaration } from "../../../../ui/records/plugin-api/jobs";
import type { Disposable } from "../../../../ui/records/plugin-api/method-types";
import type { PluginJobRunContext } from "../../../../ui/records/plugin-api/method-values";
import type { PluginMethodName } from "../../../../ui/records/plugin-api/methods";
import type { JsonValue } from "../../../../ui/records/plugin-api/shapes";

export type { LiveMountEvent, LiveUiActionEvent, LiveUiNode, LiveUiView } from "../../../../ui/plugins/live/ui-records";

interface LiveRequests {
  /** Calls a method of the application. The arguments go by their names. */
  request(method: PluginMethodName, params?: Readonly<Record<string, unknown>>): Promise<unknown>;
  subscribe(
    method: PluginMethodName,
    params: Readonly<Record<string, unknown>>,
    listener: (value: JsonValue) => unknown,
  ): Promise<Disposable & { readonly initial: JsonValue }>;
}

/** What a live plug-in reaches for one panel. */
export interface LiveViewApiV1 extends LiveRequests {
  readonly ui: {
    setView(view: LiveUiView): Promise<void>;
    onAction(listener: (event: LiveUiActionEvent) => unknown): Disposable;
  };
}

/** As much of an `AbortSignal` as a live plug-in has. */
export type LiveSignal = Pick<AbortSignal, "aborted" | "throwIfAborted"> & {
  addEventListener(type: "abort", listener: () => void): void;
  removeEventListener(type: "abort", listener: () => void): void;
};

export type LiveJobRunContext = Omit<PluginJobRunContext, "signal"> & { readonly signal: LiveSignal };

/** What the default export of a live plug-in is given. */
export interface LivePluginApiV1 extends LiveRequests {
  readonly lifecycle: {
    /** What the listener gives back is let go when the panel closes. */
    onMount(listener: (event: LiveMountEvent) => unknown): Disposable;
  };
  forLifecycle(instanceId: string): LiveViewApiV1;
  /** Offers a command of the manifest. */
  readonly commands: {
    register(
      declaration: ContributionDeclaration,
      run: (event: { readonly input: JsonValue | null; readonly signal: LiveSignal }) => unknown,
    ): Promise<Disposable>;
  };
  /** Gives a job of the manifest its work. */
  readonly jobs: {
    register(declaration: JobDeclaration, run: (context: LiveJobRunContext) => unknown): Promise<Disposable>;
  };
}
