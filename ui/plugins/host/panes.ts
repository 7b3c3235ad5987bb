import { buildElement } from "../../kit/build-element";
import type { PluginViewContext, PluginViewInstance } from "../../records/plugin-api/native-api";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { PluginPageEntry } from "../../records/workspace/core-pages";
import type { PageParams } from "../../records/workspace/layout";
import type { PageContext, PageInstance, PageModule } from "../../records/workspace/page-context";
import type { ReportPluginError } from "../contracts/errors";
import type { PluginViewTransition } from "./activation-controller";
import type { PluginNavigation } from "./plugin-navigation";
import { PLUGIN_ROOT_ATTRIBUTE } from "./plugin-styles";
import { withTimeLimit } from "./time-limit";
import type { PluginTimers } from "./timers";
import { checkPluginViewState, cleanTitle, ViewStateRateLimiter } from "./view-state";
import "./panes.css";

export interface PluginPanesPorts {
  readonly navigation: PluginNavigation;
  /**
   * Creates a view of a plug-in in an element, each runtime in its own way. One that arrives after the signal of its
   * context has been aborted is destroyed, not given.
   */
  createView(page: PluginPageEntry, context: PluginViewContext, container: HTMLElement): Promise<CreatedPluginView>;
  readonly reportError: ReportPluginError;
  readonly timers: PluginTimers;
}

export interface CreatedPluginView {
  readonly instance: PluginViewInstance;
  destroy(): void;
}

const MOUNT_MS = 10_000;
const VIEW_FAILED = "quimbel-plugin-view-failed";

/** Has the pane say that the view which stands in its element has stopped. */
export function tellViewFailure(element: HTMLElement, error: Error): void {
  element.dispatchEvent(new CustomEvent(VIEW_FAILED, { detail: error }));
}

/** The open views of plug-ins, in whatever pane they stand. */
export class PluginPanes implements PluginViewTransition {
  private readonly panes = new Set<PluginPane>();

  constructor(private readonly ports: PluginPanesPorts) {}

  /** What the workspace mounts to show a view. */
  moduleOf(page: PluginPageEntry): PageModule {
    return { mount: (container, ctx) => this.mountPluginView(page, container, ctx) };
  }

  private async mountPluginView(
    page: PluginPageEntry,
    container: HTMLElement,
    ctx: PageContext,
  ): Promise<PageInstance> {
    const pane = new PluginPane(page, container, ctx, this.ports);
    this.panes.add(pane);
    const destroy = () => {
      this.panes.delete(pane);
      pane.close("view-unmounted");
    };
    try {
      await pane.show();
    } catch (error) {
      destroy();
      throw error;
    }
    return { destroy };
  }

  private panesOf(pluginId: string): readonly PluginPane[] {
    return [...this.panes].filter(({ page }) => page.pluginId === pluginId);
  }

  /** Notes what each view shows, before another version takes its place. */
  capture(pluginId: string): void {
    for (const pane of this.panesOf(pluginId)) pane.captureState();
  }

  /** Shows the open views in the version that is there now. Each stays as it is until its successor is ready. */
  async remount(pluginId: string): Promise<void> {
    await Promise.all(
      this.panesOf(pluginId).map(async (pane) => {
        try {
          await pane.show();
        } catch (error) {
          // The earlier version ends now, and with it the view that still stands there.
          pane.ctx.fail?.(error);
        }
      }),
    );
  }

  unmount(pluginId: string): void {
    for (const pane of this.panesOf(pluginId)) pane.close("plugin-disabled");
  }
}

interface ShownView {
  /** Of its own, so that another version can be tried beside it. */
  readonly element: HTMLElement;
  readonly controller: AbortController;
  readonly view: CreatedPluginView;
}

/** One place in the workspace that shows a view, through all versions of its plug-in. */
class PluginPane {
  private shown: ShownView | null = null;
  private showing: Promise<void> = Promise.resolve();
  private params: PageParams;
  private readonly states = new ViewStateRateLimiter();
  private isClosed = false;

  constructor(
    readonly page: PluginPageEntry,
    private readonly container: HTMLElement,
    readonly ctx: PageContext,
    private readonly ports: PluginPanesPorts,
  ) {
    this.params = ctx.initialParams ?? {};
    ctx.onNavigate((params) => this.navigate(params));
  }

  private get state(): JsonValue | null {
    return (this.params["pluginViewState"] as JsonValue | undefined) ?? null;
  }

  /** Puts the view of the present version in the place of what stands there. The last call counts. */
  show(): Promise<void> {
    const showing: Promise<void> = this.stage().then(
      (staged) => {
        if (this.showing === showing && !this.isClosed) return this.take(staged);
        staged.controller.abort("view-generation-replaced");
        letGo(staged);
        return this.isClosed ? undefined : this.showing;
      },
      (error: unknown) => {
        if (this.showing !== showing) return this.showing;
        throw error;
      },
    );
    this.showing = showing;
    return showing;
  }

  private take(staged: ShownView): void {
    const before = this.shown;
    const hadFocus = before?.element.contains(document.activeElement);
    this.shown = staged;
    delete staged.element.dataset["staged"];
    before?.controller.abort("view-generation-replaced");
    before?.element.remove();
    // The view may have given it to the field where somebody was typing.
    if (hadFocus && !staged.element.contains(document.activeElement)) staged.element.focus({ preventScroll: true });
  }

  private async stage(): Promise<ShownView> {
    const { page, ports } = this;
    const controller = new AbortController();
    const element = buildElement("div", {
      class: "plugin-view",
      [PLUGIN_ROOT_ATTRIBUTE]: page.pluginId,
      "data-plugin-view": page.id,
      tabindex: "-1",
      // Not by the hidden attribute: what measures itself has to find its room.
      "data-staged": true,
    });
    this.container.append(element);
    element.addEventListener(VIEW_FAILED, ({ detail }: CustomEventInit<Error>) => {
      if (this.shown?.element === element) this.ctx.fail?.(detail);
    });
    try {
      const context = this.createContext(controller.signal);
      const view = await withTimeLimit(ports.createView(page, context, element), {
        timers: ports.timers,
        limitMs: MOUNT_MS,
        code: "plugin.view-mount-timeout",
        message: "Plugin view mount exceeded the 10-second limit.",
      });
      return { element, controller, view };
    } catch (error) {
      controller.abort("view-mount-failed");
      element.remove();
      ports.reportError(error, { pluginId: page.pluginId, phase: "view-mount" });
      throw error;
    }
  }

  private createContext(signal: AbortSignal): PluginViewContext {
    const { page, ctx, ports, container } = this;
    const { navigation } = ports;
    return Object.freeze<PluginViewContext>({
      instanceId: `plugin-view:${container.dataset["leafId"] ?? crypto.randomUUID()}`,
      initialState: this.state,
      // The scope of the plug-in puts its own in this place.
      workspaceContext: { kind: "personal", scopeId: "" },
      signal,
      openNote: (noteId, options) => navigation.openNote(noteId, options),
      openAsset: (path, options) => navigation.openAsset(path, options),
      openView: (viewId, state) => navigation.openView(page.pluginId, viewId, state),
      setTitle: (title) => {
        if (!signal.aborted) ctx.setTitle(cleanTitle(title) || page.title);
      },
      pushState: (state) => {
        this.states.admit();
        if (!signal.aborted) this.persistPluginViewState(state);
      },
    });
  }

  /** Keeps a state with the pane, so that the view comes back with it after a restart. */
  private persistPluginViewState(state: unknown): void {
    this.params = { ...this.params, pluginViewState: checkPluginViewState(state) };
    this.ctx.keepNav?.(this.params);
  }

  private navigate(params: PageParams): void {
    const { instance } = this.shown?.view ?? {};
    if (!instance?.navigate) {
      // It shows the same as before.
      if (Object.hasOwn(this.params, "pluginViewState")) this.ctx.keepNav?.(this.params);
      return;
    }
    this.params = params;
    void this.guarded("view-navigate", () => instance.navigate!(this.state));
  }

  captureState(): void {
    const { instance } = this.shown?.view ?? {};
    if (!instance?.getState) return;
    void this.guarded("view-capture", () => this.persistPluginViewState(instance.getState!()));
  }

  close(reason: string): void {
    this.isClosed = true;
    const { shown } = this;
    this.shown = null;
    if (!shown) return;
    shown.controller.abort(reason);
    letGo(shown);
  }

  /** Runs code of the plug-in, whose failure concerns nobody else. */
  private async guarded(phase: string, work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.ports.reportError(error, { pluginId: this.page.pluginId, phase });
    }
  }
}

function letGo({ view, element }: ShownView): void {
  view.destroy();
  element.remove();
}
