import type { OpenTarget, PageContext } from "../records/workspace/page-context";
import type { OpenRowOptions, SearchViewOptions } from "../results/contract/options";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { builtAssetPageRoute } from "./asset-page-route";
import { resolveOpenTarget } from "./workspace-renderer/open-targets";
import { workspaceVault } from "./workspace-vault";

/** Opens a thing of the vault from a page: each on the page that shows it. False when none does. */
export function openFromPage(ctx: PageContext, target: OpenTarget, { newPane = false }: OpenRowOptions = {}): boolean {
  const route = resolveOpenTarget({ vault: workspaceVault, assetRoute: builtAssetPageRoute }, target);
  if (!route) return false;
  if (newPane && ctx.openInNewTab) ctx.openInNewTab(route.pageId, route.params);
  else ctx.navigate(route.pageId, route.params);
  return true;
}

/** What a view on a page needs of its pane. */
export function pageViewOptions(ctx: PageContext): SearchViewOptions {
  const { openHoverFloat, scheduleTopHoverDismiss } = ctx;
  return {
    openNote: (id, options) => void openFromPage(ctx, { kind: "meta", id }, options),
    openAsset: (path, options) => void openFromPage(ctx, { kind: "asset", path }, options),
    ...(openHoverFloat && { openHoverFloat: (...args) => openHoverFloat.call(ctx, ...args) }),
    ...(scheduleTopHoverDismiss && { scheduleTopHoverDismiss: () => scheduleTopHoverDismiss.call(ctx) }),
  };
}

/** Lets a view begin import routines, which only people's own vaults have. */
export function importRoutineActions(
  ctx: PageContext,
  data: VaultDataLayer | null,
): Pick<SearchViewOptions, "actions"> {
  if (data?.workspaceContext.kind !== "personal") return {};
  const importRoutine = (searchViewSeed: object) =>
    ctx.navigate("settings", { section: "import-routines", searchViewSeed });
  return { actions: { importRoutine } };
}
