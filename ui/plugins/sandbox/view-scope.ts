import type { PluginScope } from "../contracts/scope";
import type { ActivationRequest } from "../contracts/sessions";
import { createPluginScope } from "../host/plugin-scope";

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
