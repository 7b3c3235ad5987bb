import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { requireVaultData } from "../../ui/vault/data-layer/workspace-scope";
import { JournalPage } from "./journal-page";
import "./journal.css";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Journal");
  const data = requireVaultData();
  const page = new JournalPage(container, ctx, data);
  const stopListening = ctx.onNavigate((params) => page.receive(params));
  void page.start(ctx.initialParams ?? {});
  return {
    focus: () => page.focus(),
    destroy() {
      stopListening();
      page.destroy();
    },
  };
}
