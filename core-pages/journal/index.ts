/*
 * Puts the journal into a container and hands back an object with focus and destroy. Without an
 * open vault it offers to open one, and in a shared workspace it shows a notice with a button for
 * switching vaults; what these two hand back focuses a button and empties the container. Otherwise
 * it builds the journal page, passes later navigation on to it and starts it with the first
 * parameters.
 */
import { createButton, createEmptyState } from "../../ui/kit/controls";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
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
  if (data.workspaceContext.kind === "shared-workspace") return showWhereJournalIs(container);
  const page = new JournalPage(container, ctx, data);
  // Subscribed before the start, which goes on after mount has returned.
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

function showWhereJournalIs(container: HTMLElement): PageInstance {
  const leave = createButton({ label: "Switch vault", kind: "primary", onClick: () => shellActions.switchVault?.() });
  const state = createEmptyState({
    icon: "journal",
    title: "Your journal is in your own vault",
    text: "This folder is shared, and a journal is nobody’s but yours.",
    actions: [leave],
  });
  container.replaceChildren(state);
  return { focus: () => leave.focus(), destroy: () => container.replaceChildren() };
}
