/*
 * Builds the cards that a pane shows when a page or a plug-in's view fails. Both exported builders
 * choose their words and buttons, then leave the frame to one shared function; what the buttons do
 * comes from the caller as callbacks. Nothing is kept between calls, and a card changes later only
 * when turning off a plug-in fails, which rewrites its message in place.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";

export interface PageErrorActions {
  onDismiss(): void;
  onReload(): void;
}

/**
 * What a pane shows in place of a page that failed. It stays inside the pane: the other panes, and the tab with
 * its close button, remain in reach.
 */
export function createPageError(error: unknown, actions: PageErrorActions): HTMLElement {
  const stack = buildElement("pre", { class: "error-stack", text: stackOf(error) });
  return createErrorCard("error-boundary", {
    title: "This page failed to load",
    message: createMessage(messageOf(error, "The page gave no reason.")),
    actions: [
      createButton({ label: "Reload Page", kind: "primary", onClick: actions.onReload }),
      createButton({ label: "Dismiss", onClick: actions.onDismiss }),
    ],
    details: buildElement("details", { hidden: !stack.textContent }, [
      buildElement("summary", { text: "Error details" }),
      stack,
    ]),
  });
}

export interface PluginViewErrorActions {
  onRetry(): void;
  onDisable?(): Promise<void>;
}

/** The same for a view of a plug-in. What the plug-in itself said may hold anything, and isn't repeated. */
export function createPluginViewError(title: string, error: unknown, actions: PluginViewErrorActions): HTMLElement {
  // Anything can be thrown, so the code is read without trusting the type: null and undefined end
  // at the `?.`, and a plain string just has no code.
  const isLate = (error as { readonly code?: unknown } | null)?.code === "plugin.view-mount-timeout";
  const message = createMessage(
    isLate
      ? "The plugin needed more than 10 seconds for it. You can try again, or turn the plugin off."
      : "Everything else goes on working. You can try again, or turn the plugin off.",
  );
  const { onDisable } = actions;
  // Without `onDisable` the whole chain is skipped, `catch` included. A rejection ends here, so
  // the `void` at the button leaves none unhandled.
  const disable = () =>
    onDisable?.().catch((failure: unknown) => {
      message.textContent = messageOf(failure, "The plugin could not be turned off.");
    });
  return createErrorCard("error-boundary plugin-view-recovery", {
    title: `${title} could not open`,
    message,
    actions: [
      createButton({ label: "Retry", kind: "primary", onClick: actions.onRetry }),
      onDisable && createButton({ label: "Turn off plugin", onClick: () => void disable() }),
    ],
  });
}

function createErrorCard(
  className: string,
  content: {
    readonly title: string;
    readonly message: HTMLElement;
    /**
     * A button that doesn't apply comes as undefined, as "Turn off plugin" does without
     * `onDisable`.
     */
    readonly actions: readonly (HTMLElement | undefined)[];
    readonly details?: HTMLElement;
  },
): HTMLElement {
  return buildElement("section", { class: className, role: "alert" }, [
    buildElement("span", { class: "error-icon" }, createIcon("warning", 24)),
    buildElement("h2", { text: content.title }),
    content.message,
    buildElement("div", { class: "error-actions" }, content.actions),
    content.details,
  ]);
}

function createMessage(text: string): HTMLElement {
  return buildElement("p", { class: "error-message", text });
}

function messageOf(error: unknown, otherwise: string): string {
  // `||` and not `??`, so that an error with an empty message gets the fallback too.
  return (error instanceof Error ? error.message : typeof error === "string" ? error : "") || otherwise;
}

function stackOf(error: unknown): string {
  // An empty result hides the details: a thrown string, for one, has no stack.
  return (error instanceof Error && error.stack) || "";
}
