import { buildElement } from "../../kit/build-element";
import { createButton, createIconButton } from "../../kit/controls";

/** Why a block isn't drawn. */
export interface BlockProblem {
  readonly message: string;
  readonly action?: { readonly label: string; readonly run: () => void } | undefined;
  /** What the note says of the block, and what was set in it: nobody loses sight of it. */
  readonly source: string;
  readonly settings?: unknown;
}

export function createBlockProblem({ message, action, source, settings }: BlockProblem): HTMLElement {
  const text = [source.trim(), settings === undefined ? "" : JSON.stringify(settings, null, 2)].join("\n\n").trim();
  return buildElement("div", { class: "plugin-block-problem" }, [
    buildElement("p", { role: "status", text: message }),
    action && createButton({ label: action.label, small: true, onClick: action.run }),
    buildElement("details", null, [
      buildElement("summary", { text: "Source" }),
      buildElement("pre", null, buildElement("code", { text })),
    ]),
  ]);
}

/** The button that changes a block's settings, and what became of it. `edit` answers with what went wrong. */
export function createBlockTools(edit: () => Promise<string>): {
  readonly element: HTMLElement;
  offer(isOffered: boolean): void;
} {
  const status = buildElement("p", { class: "plugin-block-status", role: "status" });
  const button = createIconButton({
    label: "Edit block",
    icon: "edit",
    async onClick() {
      button.disabled = true;
      status.textContent = "";
      status.textContent = await edit().catch(() => "The block settings could not be saved.");
      button.disabled = false;
    },
  });
  button.hidden = true;
  return {
    element: buildElement("div", { class: "plugin-block-tools" }, status, button),
    offer(isOffered) {
      button.hidden = !isOffered;
    },
  };
}
