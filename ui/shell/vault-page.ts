import type { PageParams } from "../records/workspace/layout";
import type { PageContext, PageInstance } from "../records/workspace/page-context";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { createConnectView } from "./connect-view";
import { createLastVaultPlace } from "./last-vault-offer";
import { canChooseVaultFolder, requestVaultFolder } from "./vault-folder";
import { openVaultData, whenVaultOpens } from "./workspace-vault";

const renderConnectView = createConnectView({
  chooseVaultFolder: requestVaultFolder,
  canChooseFolder: canChooseVaultFolder,
  createLastVaultPlace,
});

/** Offers to choose a vault where a page would show it, unless one is open. */
export function offerVault(container: HTMLElement, title: string): void {
  if (!openVaultData()) renderConnectView(container, title, () => {});
}

/** A page that shows the open vault: `open` fills the container, anew for each vault that is opened. */
export function mountVaultPage(
  container: HTMLElement,
  title: string,
  open: (data: VaultDataLayer) => Required<PageInstance>,
): Required<PageInstance> {
  let page: Required<PageInstance> | null = null;
  const close = () => {
    page?.destroy();
    page = null;
  };
  offerVault(container, title);
  const stop = whenVaultOpens((data) => {
    page = open(data);
    return close;
  });
  return {
    focus: () => (page ? page.focus() : container.querySelector("button")?.focus()),
    // The container may be another page's by now: whoever leaves one that still loads doesn't wait for it.
    destroy: stop,
  };
}

/** The same for a page that others ask to show something. What is asked before a vault is open waits for it. */
export function mountAskedPage(
  container: HTMLElement,
  ctx: PageContext,
  title: string,
  open: (
    data: VaultDataLayer,
    wanted: PageParams,
  ) => Required<PageInstance> & { readonly receive: (params: PageParams) => void },
): Required<PageInstance> {
  let receive: ((params: PageParams) => void) | null = null;
  let wanted: PageParams = ctx.initialParams ?? {};
  const mounted = mountVaultPage(container, title, (data) => {
    const page = open(data, wanted);
    wanted = {};
    receive = (params) => page.receive(params);
    return page;
  });
  const stopNavigating = ctx.onNavigate((params) => {
    if (receive) receive(params);
    else wanted = params;
  });
  return {
    ...mounted,
    destroy() {
      stopNavigating();
      mounted.destroy();
    },
  };
}
