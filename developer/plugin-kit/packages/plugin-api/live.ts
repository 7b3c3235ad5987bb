import type { LiveMountEvent, LiveUiActionEvent, LiveUiView } from "../../../../ui/plugins/live/ui-records";
import type { Disposable } from "../../../../ui/plugins/plugin-api/records/method-types";
import type { PluginMethodName } from "../../../../ui/plugins/plugin-api/records/methods";
import type { JsonValue } from "../../../../ui/plugins/plugin-api/records/shapes";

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

/** What the default export of a live plug-in is given. */
export interface LivePluginApiV1 extends LiveRequests {
  readonly lifecycle: {
    /** What the listener gives back is let go when the panel closes. */
    onMount(listener: (event: LiveMountEvent) => unknown): Disposable;
  };
  forLifecycle(instanceId: string): LiveViewApiV1;
}
