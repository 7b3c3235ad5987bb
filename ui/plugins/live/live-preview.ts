import { buildElement } from "../../kit/build-element";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import { methodOf, type PluginMethodName } from "../../records/plugin-api/methods";
import type { ActivationRequest, OpenServices } from "../contracts/sessions";
import { createPluginScope } from "../host/plugin-scope";
import { ScopedVault } from "../services/scoped-vault";
import { type LivePluginEvaluatorError, toLivePluginEvaluatorError } from "./evaluator-error";
import { createLiveWorker } from "./live-loader";
import { LivePlugin } from "./live-plugin";
import { findPreviewTargets } from "./preview-targets";
import "./live-preview.css";

/** A live plug-in that somebody looks at before it is kept. It reads real notes and changes none. */
export interface LivePreview {
  /** All that it shows, one below the other. */
  readonly element: HTMLElement;
  /** What its code has said, and what went wrong in it. */
  readonly messages: readonly string[];
  dispose(): void;
}

/** As many as somebody looks at. */
const SHOWN_PLACES = 12;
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
  const { id, name, version, runtime } = manifest;
  // Nothing leads away from the question whether the plug-in is wanted.
  const permissions = manifest.permissions.filter((permission) => permission !== "workspace.navigate");
  const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
  scope.markActivationComplete();
  const plugin = { id, name, version, runtime, permissions, digest: UNKEPT };
  const activation: ActivationRequest = { plugin, manifest, scope, caller: "live-view", preview: true, isTrial: true };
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
    await live.load();
    // Its commands and jobs aren't run: they could do anything.
    const registrations = { "commands.register": () => NOTHING, "jobs.register": () => NOTHING };
    await live.run(activation, { ...withoutEffects(openServices(activation).methods), ...registrations });
    const targets = (await findPreviewTargets(manifest, ScopedVault.require(), scope.signal)).slice(0, SHOWN_PLACES);
    const isAlone = targets.length === 1 && manifest.contributes.views !== undefined;
    for (const { viewId, label, initialState } of targets) {
      const place = buildElement("div");
      element.append(
        buildElement("section", { class: "live-preview-place", "aria-label": label }, [
          !isAlone && buildElement("h4", { text: label }),
          place,
        ]),
      );
      if (initialState === undefined) {
        place.append(buildElement("p", { text: "There is no file yet to try it with." }));
        continue;
      }
      const context = { signal: scope.signal, initialState, setTitle: () => undefined, pushState: () => undefined };
      await live.openView({ activation, openServices }, viewId, place, context, withoutEffects);
    }
  } catch (error) {
    dispose();
    live.release();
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
