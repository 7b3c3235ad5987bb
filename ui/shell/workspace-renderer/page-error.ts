import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createIcon } from "../kit/icons";

export interface PageErrorActions {
  onDismiss(): void;
  onReload(): void;
  /** Given for the pages of plug-ins. */
  onDisablePlugin?: () => Promise<void>;
}

/**
 * What a pane shows in place of a page that failed. It stays inside the pane: the other panes, and the tab with
 * its close button, remain in reach.
 */
export function createPageError(error: unknown, actions: PageErrorActions): HTMLElement {
  const message = buildElement("p", { class: "error-message", text: messageOf(error, "The page gave no reason.") });
  const stack = buildElement("pre", { class: "error-stack", text: stackOf(error) });
  const details = buildElement("details", { hidden: !stack.textContent }, [
    buildElement("summary", { text: "Error details" }),
    stack,
  ]);
  const { onDisablePlugin } = actions;

  async function disable(): Promise<void> {
    try {
      await onDisablePlugin?.();
    } catch (failure) {
      message.textContent = messageOf(failure, "The plugin could not be disabled.");
      details.hidden = true;
    }
  }

  return buildElement("section", { class: "error-boundary", role: "alert" }, [
    buildElement("span", { class: "error-icon" }, createIcon("warning", 24)),
    buildElement("h2", { text: "This page failed to load" }),
    message,
    buildElement("div", { class: "error-actions" }, [
      createButton({ label: "Reload Page", kind: "primary", onClick: actions.onReload }),
      createButton({ label: "Dismiss", onClick: actions.onDismiss }),
      onDisablePlugin && createButton({ label: "Disable Plugin", kind: "danger", onClick: () => void disable() }),
    ]),
    details,
  ]);
}

function messageOf(error: unknown, otherwise: string): string {
  return (error instanceof Error ? error.message : typeof error === "string" ? error : "") || otherwise;
}

function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || "";
}
