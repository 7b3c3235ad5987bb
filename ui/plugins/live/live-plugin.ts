import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { MarkdownBlockInput } from "../../records/plugin-api/native-api";
import type { PluginScope } from "../contracts/scope";
import type { ActivationRequest, ActivationServices } from "../contracts/sessions";
import type { PageActivation } from "../host/loaded-plugin";
import { tellViewFailure } from "../host/panes";
import { PluginGate } from "../host/plugin-gate";
import { PLATFORM_TIMERS } from "../host/timers";
import { controllerMethods } from "../sandbox/controller-methods";
import { guestMethods } from "../sandbox/guest-methods";
import { SandboxBrokerSession } from "../sandbox/session";
import { openViewScope, registerViews, type ViewPlace } from "../sandbox/view-scope";
import { LivePluginEvaluatorError } from "./evaluator-error";
import { createLiveUiRenderer, type LiveUiRenderer } from "./renderer";
import { LIVE_UI_VERSION, type LiveMountEvent } from "./ui-records";
import { ViewPlaceMemory } from "./view-place";
import type { LiveLifecyclePort } from "./worker/messages";
import { type LiveUiRequest, LiveWorkerClient } from "./worker-client";

export interface LivePluginPorts {
  readonly content: Pick<LivePluginContent, "javascript" | "css">;
  createWorker(): Worker;
  /** The plug-in's code says something, or went wrong and goes on. */
  onDiagnostic(level: string, message: string): void;
  /** The plug-in has stopped, after it had started. */
  onFailure(error: LivePluginEvaluatorError): void;
}

/** A script gets bytes as a list of numbers. More of them would fill its memory, and end it in all places. */
export const MAX_FILE_BYTES = 2 * 1024 * 1024;

interface ShownView {
  readonly renderer: LiveUiRenderer;
  /** Says that what was pressed last didn't work. */
  readonly problem: HTMLElement;
  fail(error: LivePluginEvaluatorError): void;
}

/**
 * A plug-in that is a script of the vault. It runs in a worker, in an interpreter of its own; the application draws what
 * it wants to show.
 */
export class LivePlugin {
  private worker: LiveWorkerClient | null = null;
  /** Whether the worker ends with a scope. */
  private isOwned = false;
  /** The scope in which the plug-in has started. */
  private started: PluginScope | null = null;
  private readonly views = new Map<string, ShownView>();

  constructor(private readonly ports: LivePluginPorts) {}

  async start(start: PageActivation): Promise<void> {
    const { activation, generation } = start;
    registerViews(start, (viewId, container, place) => this.openView(start, viewId, container, place));
    for (const declaration of activation.manifest.contributes.markdownBlocks ?? []) {
      const render = (container: HTMLElement, { signal, ...block }: MarkdownBlockInput) => {
        const place = { signal, initialState: { ...block }, setTitle: () => undefined, pushState: () => undefined };
        return this.openView(start, `markdown-block-${declaration.id}`, container, place);
      };
      generation.registerMarkdownBlock({ ...declaration, render });
    }
    const { methods, complete } = controllerMethods(start);
    await this.run(activation, methods);
    await complete;
  }

  /** Reads the script in a worker. That takes the longer the larger it is, and begins nothing of it. */
  async load(): Promise<void> {
    this.worker = new LiveWorkerClient({
      timers: PLATFORM_TIMERS,
      createWorker: () => this.ports.createWorker(),
      onUiRequest: (request) => this.draw(request),
      onDiagnostic: (level, message) => this.ports.onDiagnostic(level, message),
      onActionFailure: (lifecycleId) => {
        const view = this.views.get(lifecycleId);
        if (!view) return;
        view.problem.hidden = false;
        view.renderer.keepEntered();
      },
      onClose: (reason) => {
        if (reason.code === "live.cancelled") return;
        for (const view of [...this.views.values()]) view.fail(reason);
        // An update that fails on trial leaves the version that runs alone.
        if (this.started?.committed) this.ports.onFailure(reason);
      },
    });
    await this.worker.load(this.ports.content.javascript);
  }

  /** Activates the script, once it has been read. From then on it ends with its scope. */
  async run(activation: ActivationRequest, methods: Partial<PluginMethods>): Promise<void> {
    const worker = this.requireWorker();
    const { scope } = activation;
    scope.trackComponent(() => worker.close());
    this.isOwned = true;
    await worker.activate(this.connect({ ...activation, caller: "live-controller" }, methods));
    this.started = scope;
  }

  /** To be called once nobody activates it any more. */
  release(): void {
    if (!this.isOwned) this.worker?.close();
  }

  private requireWorker(): LiveWorkerClient {
    if (this.worker) return this.worker;
    throw new LivePluginEvaluatorError("live.cancelled", "The live plugin worker is not active.");
  }

  /** Shows a view in an element. The answer ends it. */
  async openView(
    { activation, openServices }: Pick<PageActivation, "activation" | "openServices">,
    viewId: string,
    container: HTMLElement,
    place: ViewPlace,
    narrow: (methods: ActivationServices["methods"]) => ActivationServices["methods"] = (methods) => methods,
  ): Promise<{ destroy(): void }> {
    const { plugin, manifest, isTrial } = activation;
    const worker = this.requireWorker();
    const { initialState } = place;
    const { bytes } = asPlainObject(asPlainObject(initialState)["content"]);
    if (bytes instanceof Uint8Array && bytes.length > MAX_FILE_BYTES) {
      throw new LivePluginEvaluatorError("live.resource-limit", "A live plugin shows files of at most 2 MiB.");
    }
    const { scope, destroy } = openViewScope(activation, place.signal);
    const request: ActivationRequest = { plugin, manifest, scope, caller: "live-view", preview: false, isTrial };
    const methods = narrow(openServices(request).methods);
    const gate = new PluginGate(request, methods, PLATFORM_TIMERS);
    const lifecycle = this.connect(request, {
      ...methods,
      "workspace.setViewTitle": async (title) => place.setTitle(title),
      "workspace.pushViewState": async (state) => place.pushState(state),
    });
    const { lifecycleId: instanceId } = lifecycle;
    const drawn = buildElement("div", { class: "quimbel-live-place" });
    container.replaceChildren(drawn);
    // It can change nothing then, and what is pressed in it mostly would.
    const text = isTrial ? "This changes nothing yet: you are only trying it." : "That didn’t work.";
    const problem = buildElement("p", { class: "quimbel-live-ui-error", role: "alert", hidden: true, text });
    const renderer = createLiveUiRenderer({
      ...{ container: drawn, pluginId: plugin.id, instanceId },
      // The host gives each version an element of its own within that of the pane, the block or the file.
      memory: ViewPlaceMemory.of(container.parentElement ?? container, `${plugin.id}:${viewId}`),
      components: {
        "components.searchView.mount": gate.enter("components.searchView.mount"),
        "components.markdown.mount": gate.enter("components.markdown.mount"),
      },
      onAction(event) {
        problem.hidden = true;
        worker.dispatchAction(event);
      },
      onFailure: (error) => this.ports.onDiagnostic("error", String(error)),
    });
    const { css } = this.ports.content;
    // Its rules begin at the views of this plug-in, so that it stands and goes with one.
    drawn.append(problem);
    if (css !== "") drawn.append(buildElement("style", { text: css }));
    this.views.set(instanceId, {
      ...{ renderer, problem },
      fail(error) {
        destroy();
        tellViewFailure(container, error);
      },
    });
    scope.trackComponent(() => {
      this.views.delete(instanceId);
      renderer.destroy();
      drawn.remove();
      return worker.detachLifecycle(instanceId).catch(() => undefined);
    });
    const event: LiveMountEvent = { version: LIVE_UI_VERSION, instanceId, viewId, initialState };
    try {
      worker.attachLifecycle(lifecycle);
      await worker.mountLifecycle(event);
    } catch (error) {
      destroy();
      throw error;
    }
    return { destroy };
  }

  /** The end of a port for the worker, at whose other end a gate answers. */
  private connect(request: ActivationRequest, methods: Partial<PluginMethods>): LiveLifecyclePort {
    const { port1, port2 } = new MessageChannel();
    const gate = new PluginGate(request, { ...methods, ...guestMethods(request, () => session) }, PLATFORM_TIMERS);
    const end = () => {
      session.dispose();
      port1.close();
    };
    const session: SandboxBrokerSession = new SandboxBrokerSession({
      ...{ port: port1, gate, onViolation: end },
      onMistake: (message) => this.ports.onDiagnostic("error", message),
    });
    port1.start();
    request.scope.trackComponent(end);
    return { lifecycleId: `live-${crypto.randomUUID()}`, port: port2 };
  }

  private draw({ lifecycleId, method, params }: LiveUiRequest): void {
    const renderer = this.views.get(lifecycleId)?.renderer;
    if (!renderer) {
      const message = "The live UI request is not bound to this view instance.";
      throw new LivePluginEvaluatorError("live.marshal-invalid", message);
    }
    if (method === "ui.clearView") {
      renderer.clearView();
      return;
    }
    try {
      renderer.setView((params as { readonly view?: unknown } | null)?.view);
    } catch (error) {
      // Whoever writes the plug-in finds the reason among what it has said.
      this.ports.onDiagnostic("error", String(error));
      throw new LivePluginEvaluatorError("live.marshal-invalid", "The live UI request failed validation.");
    }
  }
}
