import { fileNameOf } from "../../shared/fs/paths";
import { buildElement, type ElementChild } from "../kit/build-element";
import { formatBytes } from "./format-bytes";
import "./viewers.css";

/** A button above or beside a file's content. It can't be pressed again while its work runs. */
export function createViewAction(
  label: string,
  run: () => unknown,
  options: { readonly pressed?: boolean; readonly disabled?: boolean } = {},
): HTMLButtonElement {
  const button = buildElement("button", {
    type: "button",
    class: "kit-button kit-button--secondary kit-button--small file-preview-action",
    text: label,
    "aria-pressed": options.pressed === undefined ? undefined : String(options.pressed),
    disabled: options.disabled,
    onClick: async () => {
      const hadFocus = document.activeElement === button;
      button.disabled = true;
      try {
        await run();
      } finally {
        button.disabled = false;
        // A disabled button loses the focus. Whoever went on by keyboard meanwhile has another one.
        if (hadFocus && document.activeElement === document.body) button.focus();
      }
    },
  });
  return button;
}

/** The line above a file's content: its name, facts about it, and what can be done. */
export function createContentHeader(path: string, facts: string, ...actions: ElementChild[]) {
  const meta = buildElement("span", { class: "file-preview-content-meta", text: facts });
  const element = buildElement(
    "div",
    { class: "file-preview-content-header" },
    buildElement("span", { class: "file-preview-content-name", text: fileNameOf(path) || path }),
    meta,
    actions,
  );
  return {
    element,
    setFacts(text: string): void {
      meta.textContent = text;
    },
  };
}

/** A line above content that is shown with a reservation. */
export function createViewNotice(text: string, isFailure = false): HTMLElement {
  return buildElement("p", {
    class: `file-preview-notice${isFailure ? " file-preview-error" : ""}`,
    role: isFailure ? "alert" : "status",
    text,
  });
}

/** What stands in place of a file's content: why it isn't shown, and what can be done about it. */
export function createViewMessage(
  text: string,
  options: { readonly isFailure?: boolean; readonly actions?: ElementChild } = {},
): HTMLElement {
  const { isFailure = false, actions } = options;
  return buildElement(
    "div",
    { class: `file-preview-empty${isFailure ? " file-preview-error" : ""}`, role: isFailure ? "alert" : "status" },
    buildElement("p", { text }),
    actions,
  );
}

/** Said of a file that is larger than its viewer takes. */
export function overLimitText(bytes: number, viewer: { readonly label: string; readonly maxBytes: number | null }) {
  const limit = formatBytes(viewer.maxBytes ?? 0);
  return `This file is ${formatBytes(bytes)}, over the ${limit} limit for the ${viewer.label.toLowerCase()} viewer.`;
}
