import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { offerVault } from "../../ui/shell/vault-page";
import { openVaultData } from "../../ui/shell/workspace-vault";
import { JournalPage } from "./journal-page";
import "./journal.css";

export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Journal");
  const data = openVaultData();
  if (!data) {
    // A vault that is opened brings its own pages. Today's entry is made only if the journal is among them.
    offerVault(container, "Journal");
    return {
      focus: () => container.querySelector("button")?.focus(),
      destroy: () => container.replaceChildren(),
    };
  }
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
