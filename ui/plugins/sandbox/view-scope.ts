import type { FileViewerHost, FileViewerInput, PluginViewContext } from "../../records/plugin-api/native-api";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { PluginScope } from "../contracts/scope";
import type { ActivationRequest } from "../contracts/sessions";
import type { PageActivation } from "../host/loaded-plugin";
import { createPluginScope } from "../host/plugin-scope";

/** Where somebody sees a view: a pane, or one that shows a file. */
export interface ViewPlace extends Pick<PluginViewContext, "signal" | "setTitle" | "pushState"> {
  readonly initialState: JsonValue | ({ readonly kind: "file-viewer"; readonly viewerId: string } & FileViewerInput);
}

/** Offers what a plug-in draws itself. `open` shows one of its views, by its name in the manifest. */
export function registerViews(
  { activation, generation }: Pick<PageActivation, "activation" | "generation">,
  open: (viewId: string, container: HTMLElement, place: ViewPlace) => Promise<{ destroy(): void }>,
): void {
  const { views = [], fileViewers = [] } = activation.manifest.contributes;
  for (const view of views) {
    const create = (context: PluginViewContext, container: HTMLElement) => open(view.id, container, context);
    generation.registerView({ ...view, create });
  }
  for (const viewer of fileViewers) {
    const mount = (container: HTMLElement, file: FileViewerInput, { signal, publishState, setTitle }: FileViewerHost) =>
      open(viewer.id, container, {
        ...{ signal, setTitle, pushState: publishState },
        initialState: { kind: "file-viewer", viewerId: viewer.id, ...file },
      });
    generation.registerFileViewer({ ...viewer, scopeSignal: activation.scope.signal, mount });
  }
}

/** The life of one view. It ends with its plug-in, and when its pane gives up on one that never appears. */
export function openViewScope(
  { plugin, scope: whole }: ActivationRequest,
  signal: AbortSignal,
): { readonly scope: PluginScope; destroy(): void } {
  const scope = createPluginScope({ pluginId: plugin.id, workspaceContext: whole.workspaceContext });
  scope.markActivationComplete();
  const destroy = () => void scope.dispose({ timeoutMs: 0 });
  signal.addEventListener("abort", destroy, { once: true });
  const ending = whole.onDispose(destroy);
  scope.onDispose(() => ending.dispose());
  return { scope, destroy };
}
