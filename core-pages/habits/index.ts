import { createConnectView } from "../../ui/shell/connect-view";
import { isDesktop } from "../../ui/shell/desktop";
import { requestVaultFolder } from "../../ui/shell/vault-folder";
import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { openVaultData, whenVaultOpens } from "../../ui/shell/workspace-vault";
import { HabitsPage } from "./habits-page";
import "./habits.css";

const renderConnectView = createConnectView({ chooseVaultFolder: requestVaultFolder, canChooseFolder: isDesktop });

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Habits");
  ctx.setContext({ docId: null, docType: "habit", selectedText: "" });
  let page: HabitsPage | null = null;
  if (!openVaultData()) renderConnectView(container, "Habits", () => {});
  const stop = whenVaultOpens((data) => {
    page?.destroy();
    page = new HabitsPage(container, ctx, data);
  });
  return {
    focus: () => (page ? page.focus() : container.querySelector("button")?.focus()),
    destroy() {
      stop();
      page?.destroy();
      container.replaceChildren();
    },
  };
}
