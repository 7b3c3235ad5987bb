import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { openVaultData } from "../../ui/shell/workspace-vault";
import { JournalPage } from "./journal-page";
import "./journal.css";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Journal");
  const data = openVaultData();
  if (!data) throw new Error("No vault is open.");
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
