import { buildElement } from "../../shell/kit/build-element";
import type { ActivationRequest, OpenServices } from "../contracts/sessions";
import { createPluginScope } from "../host/plugin-scope";
import type { LivePluginContent } from "../plugin-api/records/live-content";
import type { PluginMethods } from "../plugin-api/records/method-types";
import { methodOf, type PluginMethodName } from "../plugin-api/records/methods";
import { type LivePluginEvaluatorError, toLivePluginEvaluatorError } from "./evaluator-error";
import { createLiveWorker } from "./live-loader";
import { LivePlugin } from "./live-plugin";

/** A live plug-in that somebody looks at before it is kept. It reads real notes and changes none. */
export interface LivePreview {
  /** Its views, one below the other. */
  readonly element: HTMLElement;
  /** What its code has said, and what went wrong in it. */
  readonly messages: readonly string[];
  dispose(): void;
}

/** As many as somebody looks at. */
const SHOWN_VIEWS = 4;
/** A plug-in may never stop talking. */
const KEPT_MESSAGES = 100;
/** It has no revision yet. */
const UNKEPT = `sha256:${"0".repeat(64)}`;
const NOTHING = Object.freeze({ dispose: () => undefined });

/** Fails with what keeps the plug-in from starting. */
export async function openLivePreview(
  content: LivePluginContent,
  openServices: OpenServices,
  signal: AbortSignal | null = null,
): Promise<LivePreview> {
  const { manifest } = content;
  const { id, name, version, runtime, permissions } = manifest;
  const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
  scope.markActivationComplete();
  const plugin = { id, name, version, runtime, permissions, digest: UNKEPT };
  const activation: ActivationRequest = { plugin, manifest, scope, caller: "live-view", preview: true };
  const messages: string[] = [];
  const note = (message: string) => {
    if (messages.length < KEPT_MESSAGES) messages.push(message);
  };
  const element = buildElement("div", { class: "live-preview" });
  const dispose = () => {
    element.replaceChildren();
    void scope.dispose({ timeoutMs: 0 });
  };
  signal?.addEventListener("abort", dispose, { once: true });
  const live = new LivePlugin({
    ...{ content, createWorker: createLiveWorker },
    onDiagnostic: (_level, message) => note(message),
    onFailure(error: LivePluginEvaluatorError) {
      note(error.message);
      element.replaceChildren(buildElement("p", { role: "alert", text: error.message }));
    },
  });
  try {
    // Its commands and jobs aren't run: they could do anything.
    const registrations = { "commands.register": () => NOTHING, "jobs.register": () => NOTHING };
    await live.run(activation, { ...withoutEffects(openServices(activation).methods), ...registrations });
    for (const { id: viewId, title } of (manifest.contributes.views ?? []).slice(0, SHOWN_VIEWS)) {
      const place = buildElement("div", { class: "live-preview-view", role: "group", "aria-label": title });
      element.append(place);
      const context = {
        signal: scope.signal,
        initialState: null,
        setTitle: () => undefined,
        pushState: () => undefined,
      };
      await live.openView({ activation, openServices }, viewId, place, context, withoutEffects);
    }
  } catch (error) {
    dispose();
    throw toLivePluginEvaluatorError(error);
  }
  return { element, messages, dispose };
}

/** What may run before a plug-in has been approved. Parts of the application only show there. */
function withoutEffects(methods: Partial<PluginMethods>): Partial<PluginMethods> {
  const allowed = Object.entries(methods).filter(([name]) => {
    const { preview, kind } = methodOf(name as PluginMethodName);
    return preview || kind === "component";
  });
  return Object.fromEntries(allowed) as Partial<PluginMethods>;
}
