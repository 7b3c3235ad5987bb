/*
 * Mounts the assistant's page once a vault is open and its kept conversations have loaded. What is
 * asked before then, parameters or focus, is remembered and handed to the page when it opens.
 * Closing the vault leaves the page, and another vault gets a new one.
 */
import { openConversations } from "../../ui/ai/assistant/conversation-store";
import { buildElement } from "../../ui/kit/build-element";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { offerVault } from "../../ui/shell/vault-page";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import { type AssistantPage, openAssistantPage } from "./assistant-page";
import "./ai.css";

/** The assistant: a conversation about the vault. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Assistant");
  let page: AssistantPage | null = null;
  let isFocusDue = false;
  let { initialParams } = ctx;
  // Until the page is there, nobody else hears what it is asked to show.
  const stopListening = ctx.onNavigate((params) => {
    if (!page) initialParams = params;
  });
  offerVault(container, "Assistant");
  // Each vault has conversations of its own.
  const stop = whenVaultOpens((vault) => {
    // The vault may close while the conversations still load. Without this flag, a page would then
    // open for a vault that is gone.
    let isOver = false;
    container.replaceChildren(buildElement("div", { "data-caret-due": "" }));
    void openConversations().then((kept) => {
      if (isOver) return;
      page = openAssistantPage(container, { ...ctx, ...(initialParams && { initialParams }) }, vault, kept);
      if (isFocusDue) page.focus();
    });
    return () => {
      isOver = true;
      page?.leave();
      page = null;
    };
  });
  return {
    focus() {
      // Without a page yet, the focus is owed to it, and a button takes it meanwhile.
      isFocusDue = !page;
      if (page) page.focus();
      else container.querySelector("button")?.focus();
    },
    destroy() {
      stop();
      stopListening();
    },
  };
}
