/*
 * Runs a plug-in's page in frames: one for each open view, one hidden for commands and jobs, and a
 * short trial for an update that has neither. All of them go through open, which reserves a place,
 * creates the frame and, once the frame has a port, joins it to a gate and a broker session.
 * Ownership lies with scopes, so ending a scope ends its frame and gives back its place. A start
 * registers the views first and then waits for the hidden or trial page, if there is one.
 */
import { buildElement } from "../../kit/build-element";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import type { PluginCaller } from "../../records/plugin-api/methods";
import type { PluginHostError } from "../contracts/errors";
import type { PluginScope } from "../contracts/scope";
import type { ActivationRequest } from "../contracts/sessions";
import type { PageActivation } from "../host/loaded-plugin";
import { tellViewFailure } from "../host/panes";
import { PluginGate } from "../host/plugin-gate";
import { PLATFORM_TIMERS } from "../host/timers";
import type { SandboxCapacity } from "./capacity";
import { controllerMethods } from "./controller-methods";
import { type SandboxContext, SandboxFrame } from "./frame";
import { guestMethods } from "./guest-methods";
import type { SandboxBootstrap } from "./page-document";
import type { PageKeys } from "./page-keys";
import { SandboxBrokerSession } from "./session";
import { openViewScope, registerViews, type ViewPlace } from "./view-scope";

/**
 * What differs between the three uses of the page; open supplies the rest. A missing initial state
 * reaches the page as null.
 */
interface PageRequest {
  readonly caller: PluginCaller;
  readonly scope: PluginScope;
  readonly container: HTMLElement;
  readonly initialState?: SandboxContext["initialState"];
  readonly methods: Partial<PluginMethods>;
  onFailure(error: PluginHostError): void;
}

/**
 * A plug-in that is a web page. Each of its views is that page in a cage of its own, and one more that nobody sees takes
 * its commands and jobs.
 */
export class SandboxedPage {
  constructor(
    private readonly bootstrap: SandboxBootstrap,
    private readonly capacity: SandboxCapacity,
    private readonly keys: PageKeys,
    /** The page that runs for the whole plug-in has stopped. */
    private readonly onFailure: (error: PluginHostError) => void,
    /** For the author of the page. */
    private readonly onMistake: (message: string) => void,
  ) {}

  async start(start: PageActivation): Promise<void> {
    const { scope, manifest } = start.activation;
    const { commands, jobs } = manifest.contributes;
    // Opens no page yet: the callback runs for each view that is opened later.
    registerViews(start, (_viewId, container, place) => this.openView(start, container, place));
    // Waiting for the hidden page already shows that the page starts, so such a plug-in needs no
    // separate trial.
    if (commands || jobs) await this.runController(start);
    // An update has to show that its page starts before it takes the place of one that does.
    else if (scope.preview) await this.tryPage(start);
  }

  /** Runs the page that registers commands and jobs, until all that were declared are there. */
  private async runController(start: PageActivation): Promise<void> {
    const { scope } = start.activation;
    const { methods, complete } = controllerMethods(start);
    // Can only be rejected. It turns a failure of the frame into an end of the wait below.
    const stopped = Promise.withResolvers<never>();
    let hasStarted = false;
    const frame = this.open(start, {
      ...{ caller: "page-controller", scope, container: hiddenContainer(scope), methods },
      onFailure: (error) => {
        // An update that fails on trial leaves the version that runs alone.
        if (hasStarted && scope.committed) this.onFailure(error);
        else stopped.reject(error);
      },
    });
    // Being ready is not enough: the page must also have registered what it declared. If it
    // crashes between the two, the registrations may never complete, and the race keeps the start
    // from hanging.
    await Promise.race([stopped.promise, Promise.all([frame.ready, complete])]);
    // Set after both conditions are met, so that a failure after ready but before the last
    // registration still rejects the start.
    hasStarted = true;
  }

  private async tryPage(start: PageActivation): Promise<void> {
    const { scope } = start.activation;
    const { methods } = start.services;
    const container = hiddenContainer(scope);
    // Failures are ignored here, since the outcome of the trial is that of frame.ready.
    const frame = this.open(start, { caller: "page-view", scope, container, methods, onFailure: () => undefined });
    try {
      await frame.ready;
    } finally {
      // The trial ends either way, and its frame goes at once instead of staying until the scope
      // ends. The scope removes the container again later, which does nothing the second time.
      frame.dispose();
      container.remove();
    }
  }

  private async openView(start: PageActivation, container: HTMLElement, place: ViewPlace) {
    const { plugin, manifest } = start.activation;
    // A view has a scope of its own, so that closing it ends this one page and leaves the others
    // running.
    const { scope, destroy } = openViewScope(start.activation, place.signal);
    const request: ActivationRequest = { plugin, manifest, scope, caller: "page-view", preview: false };
    try {
      // The services are opened for the view's request, not taken from the start, so they are
      // bound to the view's scope.
      const { methods } = start.openServices(request);
      const frame = this.open(start, {
        ...{ caller: "page-view", scope, container, initialState: place.initialState },
        methods: {
          ...methods,
          "workspace.setViewTitle": async (title) => place.setTitle(title),
          "workspace.pushViewState": async (state) => place.pushState(state),
        },
        onFailure(error) {
          // The scope ends first, and then the message takes the page's place in the container.
          destroy();
          tellViewFailure(container, error);
        },
      });
      await frame.ready;
    } catch (error) {
      // Gives back the reserved place and the frame if opening fails halfway; the error still goes
      // to the caller.
      destroy();
      throw error;
    }
    return { destroy };
  }

  private open(
    { activation }: PageActivation,
    { caller, scope, container, initialState = null, methods, onFailure }: PageRequest,
  ): SandboxFrame {
    const kind = caller === "page-controller" ? "controller" : "view";
    // Comes before the reservation, so that an ended scope takes no place.
    scope.assertActive();
    const place = this.capacity.reserve(activation.plugin.id, kind);
    // Also when no page comes to it.
    scope.trackDisposable(place);
    // The later entries replace the caller and scope of the activation, so the gate judges the
    // page by its own role and lifetime.
    const request: ActivationRequest = { ...activation, caller, scope };
    const { onMistake } = this;
    const frame: SandboxFrame = new SandboxFrame({
      ...{ bootstrap: this.bootstrap, keys: this.keys, container, place, onFailure },
      context: { role: { kind }, initialState },
      connect(port) {
        // The guest methods are spread last and win over entries of the same name. The session is
        // declared two lines further down, so the function may not be called while the gate is
        // being built: that would throw a ReferenceError.
        const gate = new PluginGate(request, { ...methods, ...guestMethods(request, () => session) }, PLATFORM_TIMERS);
        const onViolation = () => frame.fail("crash", "The sandbox page broke the rules of its port.");
        const session: SandboxBrokerSession = new SandboxBrokerSession({ port, gate, onViolation, onMistake });
        return session;
      },
    });
    // From here the scope owns the frame, so callers dispose of it themselves only to end it
    // early.
    scope.trackComponent(frame);
    return frame;
  }
}

/** Where a page runs that nobody sees. */
function hiddenContainer(scope: PluginScope): HTMLElement {
  // The page has to be in the document to run. Being inert and hidden from assistive technology
  // keeps focus and screen readers out of it.
  const container = buildElement("div", { class: "plugin-hidden-page", "aria-hidden": "true", inert: true });
  document.body.append(container);
  scope.onDispose(() => container.remove());
  return container;
}
