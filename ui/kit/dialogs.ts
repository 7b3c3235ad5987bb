import { buildElement, shownText } from "./build-element";
import { createButton, createIconButton } from "./controls";
import { hasWrittenText, type ModalFrameOptions, type ModalShellHandle, openModalFrame } from "./modal-shell";
import "./dialogs.css";

export interface ConfirmDialogOptions<T = never> {
  readonly heading: string;
  /** The explanatory sentence under the title. */
  readonly message?: string;
  /** More content under the message: a form, a list of files, a preview. */
  readonly bodyNode?: HTMLElement;
  readonly confirmText?: string;
  /** An empty text shows no cancel button, for an acknowledgement. */
  readonly cancelText?: string;
  /** For what deletes or replaces. The focus stands on the answer that changes nothing. */
  readonly danger?: boolean;
  readonly confirmDisabled?: boolean;
  /** Further buttons; pressing one gives its value. */
  readonly extraChoices?: readonly { readonly text: string; readonly value: T }[];
  /** What a hasty Enter answers: a further choice, where that loses nothing, or true to confirm also what deletes. */
  readonly safeChoice?: T | true;
  /**
   * For every question of trust: agreeing lets somebody else's code run, or gives something away. It takes no press until
   * it can have been read, and the focus stands on the answer that changes nothing.
   */
  readonly careful?: boolean;
  /** Width of the card in pixels. */
  readonly width?: number;
  /** Aborting closes the dialog as a cancel does. */
  readonly signal?: AbortSignal;
}

/** Asks for a decision: true, the value of a further choice, or false when cancelled. */
export function showConfirmDialog<T = never>(options: ConfirmDialogOptions<T>): Promise<boolean | T> {
  const { signal, extraChoices = [], cancelText, danger = false, careful = false, safeChoice } = options;
  if (signal?.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    const shell = openDialog({ testIdPrefix: "confirm-dialog", onCancel: () => answer(false), onKey }, options);
    const answer = (value: boolean | T) => {
      signal?.removeEventListener("abort", shell.cancel);
      shell.close();
      resolve(value);
    };
    const confirm = createButton({
      label: options.confirmText || "OK",
      kind: danger ? "danger" : "primary",
      disabled: options.confirmDisabled,
      onClick: () => answer(true),
      attributes: { "data-testid": "confirm-dialog-confirm" },
    });
    shell.body.append(...(options.bodyNode ? [options.bodyNode] : []));
    const extras = extraChoices.map(({ text, value }) => createButton({ label: text, onClick: () => answer(value) }));
    const cancel = cancelText ? [createButton({ label: cancelText, onClick: () => answer(false) })] : [];
    const safe =
      extras[extraChoices.findIndex(({ value }) => value === safeChoice)] ??
      ((careful || (danger && safeChoice !== true)) && cancel[0] ? cancel[0] : confirm);
    if (careful) shell.askWithCare();
    shell.footer.append(
      ...cancel,
      ...extras,
      // Stays last: forms inside the dialog find the confirm button by its place.
      confirm,
    );
    signal?.addEventListener("abort", shell.cancel);
    (safe.disabled ? shell.card : safe).focus();

    // After a click on plain text no control has the focus, yet Enter still means the button that had it first.
    function onKey(event: KeyboardEvent): boolean {
      if (
        event.key !== "Enter" ||
        (document.activeElement !== shell.card && document.activeElement !== document.body)
      ) {
        return false;
      }
      event.preventDefault();
      safe.click();
      return true;
    }
  });
}

/**
 * The answer to `onBeforeEscape` for a dialog that takes a long text: one press of a key must not cost it. Asks first when
 * somebody has written there, and closes the dialog only then.
 */
export function keepsWrittenText(shell: ModalShellHandle): boolean {
  if (!hasWrittenText(shell.overlay)) return false;
  const isSure = showConfirmDialog({
    heading: "Discard your text?",
    message: "What you have written here would be lost.",
    confirmText: "Discard",
    cancelText: "Keep editing",
    danger: true,
  });
  void isSure.then((discards) => discards && shell.cancel());
  return true;
}

/** What may stand in place of a prompt's plain input, such as a tag editor. */
export interface PromptInputController<T = string> {
  getValue(): T;
  containsTarget(target: EventTarget | null): boolean;
  focus(): void;
  select(): void;
  /** Offered every key aimed at the control; true means it is dealt with. */
  handleKeyDown(event: KeyboardEvent): boolean;
  onValueChange?(listener: () => void): () => void;
  setInvalid?(invalid: boolean): void;
  destroy(): void;
}

export interface PromptDialogOptions<T = string> {
  readonly heading: string;
  readonly message?: string;
  readonly defaultValue?: string;
  readonly placeholder?: string;
  readonly confirmText?: string;
  readonly cancelText?: string;
  /** A text that isn't empty blocks confirming and shows as an error. */
  readonly validate?: (value: T) => string | null | undefined;
  /** Shown while the value is valid; never blocks. */
  readonly warn?: (value: T) => string | null | undefined;
  /** Writes the value. The dialog closes after that, and keeps what was typed when it fails. */
  readonly save?: ((value: T) => Promise<unknown>) | undefined;
  /** Lets the caller replace the input once it stands in the dialog. */
  // biome-ignore lint/suspicious/noConfusingVoidType: callers that only look at the input return nothing
  readonly onInputReady?: (input: HTMLInputElement) => PromptInputController<T> | undefined | void;
  readonly afterInputNode?: HTMLElement;
  /** Given, the dialog has a help button that calls it. */
  readonly onHelp?: (button: HTMLElement) => void;
  /** Pixels, or any width that style sheets know. */
  readonly width?: number | string;
  readonly maxWidth?: string;
  /** Aborting closes the dialog as a cancel does. */
  readonly signal?: AbortSignal;
}

/** Asks for a line of text. Gives it as it was typed, or null when cancelled. */
export function showPromptDialog<T = string>(options: PromptDialogOptions<T>): Promise<T | null> {
  const { signal } = options;
  if (signal?.aborted) return Promise.resolve(null);
  return new Promise((resolve) => {
    const shell = openDialog(
      { testIdPrefix: "prompt-dialog", dismissOnPress: false, onCancel: () => finish(null), onKey },
      options,
    );
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      value: options.defaultValue,
      placeholder: options.placeholder,
      "aria-labelledby": shell.titleId,
      autocomplete: "off",
      spellcheck: "false",
    });
    const status = buildElement("p", { class: "quimbel-dialog-status", role: "status" });
    const confirm = createButton({
      label: options.confirmText || "OK",
      kind: "primary",
      onClick: submit,
      attributes: { "data-testid": "prompt-dialog-confirm" },
    });
    if (options.onHelp) {
      const help = createIconButton({ label: "Help", icon: "help", onClick: () => options.onHelp?.(help) });
      help.classList.add("quimbel-dialog-help");
      shell.titleEl.after(help);
    }
    const checks = Boolean(options.validate || options.warn);
    shell.body.append(
      buildElement("div", { class: "quimbel-dialog-input" }, input, options.afterInputNode, checks && status),
    );
    shell.footer.append(
      createButton({ label: options.cancelText || "Cancel", onClick: () => shell.cancel() }),
      confirm,
    );

    const controller = options.onInputReady?.(input) || undefined;
    const changed = () => check(true);
    input.addEventListener("input", changed);
    const stopListening = controller?.onValueChange?.(changed);
    // A fresh dialog doesn't scold: the button knows at once, the words come with the first change.
    check(false);
    (controller ?? input).focus();
    (controller ?? input).select();
    signal?.addEventListener("abort", shell.cancel);

    function value(): T {
      return controller ? controller.getValue() : (input.value as T);
    }

    function check(speak: boolean): boolean {
      const error = options.validate?.(value()) || "";
      const warning = error ? "" : options.warn?.(value()) || "";
      confirm.disabled = Boolean(error);
      if (!speak) return !error;
      status.textContent = error || warning;
      status.dataset.kind = error ? "error" : "warning";
      if (options.validate) {
        if (controller?.setInvalid) controller.setInvalid(Boolean(error));
        else input.setAttribute("aria-invalid", String(Boolean(error)));
      }
      return !error;
    }

    function submit(): void {
      if (!check(true)) return;
      const answer = value();
      const { save } = options;
      void shell.closeAfter(save && (() => save(answer))).then((isClosed) => isClosed && finish(answer));
    }

    function finish(answer: T | null): void {
      signal?.removeEventListener("abort", shell.cancel);
      stopListening?.();
      shell.close();
      controller?.destroy();
      resolve(answer);
    }

    function onKey(event: KeyboardEvent): boolean {
      const aimed = event.target === input || controller?.containsTarget(event.target);
      if (aimed && controller?.handleKeyDown(event)) return true;
      // On a button Enter presses that button: Cancel must cancel.
      if (event.key !== "Enter" || (!aimed && event.target instanceof HTMLButtonElement)) return false;
      event.preventDefault();
      event.stopPropagation();
      submit();
      return true;
    }
  });
}

export interface TitleDialogOptions {
  readonly heading: string;
  readonly subtitle?: string;
  readonly placeholder?: string;
  readonly submitText?: string;
  readonly initialValue?: string;
}

/** Asks for a title. Gives it trimmed, or null when cancelled; an empty title keeps the dialog open. */
export function showTitleDialog(options: TitleDialogOptions): Promise<string | null> {
  return new Promise((resolve) => {
    const shell = openDialog(
      { testIdPrefix: "title-dialog", onCancel: () => resolve(null), onKey },
      { heading: options.heading, message: options.subtitle, width: 400 },
    );
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      value: options.initialValue,
      placeholder: options.placeholder ?? "Title",
      "aria-labelledby": shell.titleId,
      autocomplete: "off",
    });
    shell.body.append(input);
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: options.submitText ?? "Create", kind: "primary", onClick: submit }),
    );
    input.focus();
    input.select();

    function submit(): void {
      const title = input.value.trim();
      if (!title) return;
      shell.close();
      resolve(title);
    }

    function onKey(event: KeyboardEvent): boolean {
      if (event.key !== "Enter" || event.target !== input) return false;
      event.preventDefault();
      submit();
      return true;
    }
  });
}

/** The frame the ready dialogs share: heading, message, width. */
function openDialog(
  frame: ModalFrameOptions,
  look: { heading: string; message?: string; width?: number | string; maxWidth?: string },
): ModalShellHandle {
  const shell = openModalFrame(frame);
  shell.card.tabIndex = -1;
  shell.titleEl.textContent = shownText(look.heading);
  if (look.message) {
    const message = buildElement("p", { id: `${shell.titleId}-message`, class: "quimbel-dialog-message" });
    message.textContent = shownText(look.message);
    shell.card.setAttribute("aria-describedby", message.id);
    shell.body.append(message);
  }
  if (look.width) shell.card.style.width = typeof look.width === "number" ? `${look.width}px` : look.width;
  if (look.maxWidth) shell.card.style.maxWidth = look.maxWidth;
  return shell;
}
