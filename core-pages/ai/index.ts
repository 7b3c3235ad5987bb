import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { offerVault } from "../../ui/shell/vault-page";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import { type AssistantPage, openAssistantPage } from "./assistant-page";
import "./ai.css";

/** The assistant: a conversation about the vault. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Assistant");
  let page: AssistantPage | null = null;
  offerVault(container, "Assistant");
  // Each vault has conversations of its own.
  const stop = whenVaultOpens((vault) => {
    const opened = openAssistantPage(container, ctx, vault);
    page = opened;
    return () => opened.leave();
  });
  return {
    focus: () => (page ? page.focus() : container.querySelector("button")?.focus()),
    destroy: stop,
  };
}
