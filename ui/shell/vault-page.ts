import type { VaultDataLayer } from "../vault/data-layer/internals";
import { createConnectView } from "./connect-view";
import { isDesktop } from "./desktop";
import { requestVaultFolder } from "./vault-folder";
import type { PageInstance } from "./workspace-renderer/records/page-context";
import { openVaultData, whenVaultOpens } from "./workspace-vault";

const renderConnectView = createConnectView({ chooseVaultFolder: requestVaultFolder, canChooseFolder: isDesktop });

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
    close();
    page = open(data);
  });
  return {
    focus: () => (page ? page.focus() : container.querySelector("button")?.focus()),
    destroy() {
      stop();
      close();
      container.replaceChildren();
    },
  };
}
