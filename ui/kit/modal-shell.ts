import { failureMessage } from "../../shared/error-message";
import { buildElement, uniqueElementId } from "./build-element";
import { trapTab } from "./focus";
import { rememberFocus } from "./focus-place";
import { keepTyping } from "./keep-typing";
import { openKeyLayer } from "./key-layers";
import { isPress, ReadingTime } from "./reading-time";
import { showToast } from "./toast";
import "./modal-shell.css";

export { buildElement, uniqueElementId };

export interface ModalShellOptions {
  /** Prefix of the test identifiers and of the title's element id. */
  readonly testIdPrefix: string;
  /** Called after the user dismissed the shell. */
  readonly onCancel?: () => void;
  /** Asked first when Escape is pressed; true keeps the shell open. */
  readonly onBeforeEscape?: (event: KeyboardEvent) => boolean;
  /** False hides the close button and ignores Escape and presses beside the card. */
  readonly dismissible?: boolean;
}

export interface ModalShellHandle {
  readonly overlay: HTMLElement;
  readonly card: HTMLElement;
  readonly titleEl: HTMLElement;
  readonly body: HTMLElement;
  readonly footer: HTMLElement;
  readonly titleId: string;
  /** Closes without calling `onCancel`. */
  close(): void;
  /** Closes, then calls `onCancel`. */
  cancel(): void;
  /**
   * Closes once `save` is done, and tells whether it closed by that. Where saving fails, the dialog says why, and all that was
   * entered stays for another try. It also stays open where `save` gives false: the person thought better of it. Without
   * `save` it closes at once.
   */
  closeAfter(save?: () => Promise<unknown>): Promise<boolean>;
  isClosed(): boolean;
  /**
   * For a question whose answer gives something away, or can't be taken back: it takes no press until it can have been
   * read. To be called again once the shell asks something else. Give the focus to the answer that changes nothing.
   */
  askWithCare(): void;
}

/** What the ready dialogs ask of a shell beyond what other callers need. */
export interface ModalFrameOptions extends ModalShellOptions {
  /** Offered every key first; true means it is dealt with. */
  readonly onKey?: (event: KeyboardEvent) => boolean;
  /** False lets a press beside the card pass, as every dialog does once something was written in it. */
  readonly dismissOnPress?: boolean;
}

/** What is written in a dialog, and not merely looked for. */
const WRITTEN = 'textarea, input:not([type="search"], [type="checkbox"], [type="radio"], [role="combobox"])';

/** The fields of open dialogs in which somebody has written. */
const written = new Set<HTMLInputElement | HTMLTextAreaElement>();

/** Whether closing the window now, or one dialog, would cost what somebody has written there. */
export function hasWrittenDialog(within: Node = document): boolean {
  return [...written].some((field) => within.contains(field) && field.value !== "");
}

/** Whether somebody has written or pasted words there into a field of several lines. */
export function hasWrittenText(within: Node): boolean {
  return [...written].some((field) => field.matches("textarea") && within.contains(field) && field.value.trim() !== "");
}

/**
 * An empty dialog over the whole window: fill `titleEl`, `body` and `footer`, focus the first control, and
 * call `close()` when there is an answer. Focus stays inside and goes back to where it was.
 */
export function createModalShell(options: ModalShellOptions): ModalShellHandle {
  if (!options?.testIdPrefix) throw new TypeError("createModalShell: testIdPrefix required");
  // What was typed here may be a passphrase: it doesn't outlive the dialog.
  return openModalFrame(options, (overlay) => {
    for (const input of overlay.querySelectorAll("input")) input.value = "";
  });
}

/** The shell itself; `onClosing` runs while its elements still stand in the document. */
export function openModalFrame(
  options: ModalFrameOptions,
  onClosing: (overlay: HTMLElement) => void = () => {},
): ModalShellHandle {
  const { testIdPrefix: prefix, dismissible = true, dismissOnPress = dismissible } = options;
  const titleId = uniqueElementId(`${prefix}-title`);
  const closeButton = buildElement("button", {
    type: "button",
    class: "auth-modal-close kit-glyph",
    "aria-label": "Close",
    "data-testid": `${prefix}-close`,
    hidden: !dismissible,
    text: "✕",
    onClick: () => cancel(),
  });
  const titleEl = buildElement("h2", { id: titleId, class: "auth-modal-title", "data-testid": `${prefix}-title` });
  const body = buildElement("div", { class: "auth-modal-body" });
  const footer = buildElement("div", { class: "auth-modal-footer", "data-testid": `${prefix}-footer` });
  const card = buildElement(
    "div",
    {
      class: "auth-modal-card",
      role: "dialog",
      "aria-modal": "true",
      "aria-labelledby": titleId,
      "data-testid": `${prefix}-card`,
      "data-quimbel-dialog": "true",
    },
    [closeButton, titleEl, body, footer],
  );
  const failure = buildElement("p", { class: "auth-modal-failure", role: "alert" });
  const overlay = buildElement(
    "div",
    {
      class: "auth-modal-overlay kit-own-look",
      "data-testid": `${prefix}-overlay`,
      onMousedown: pressBeside,
      onInput: ({ target }) => {
        if ((target as Element).matches(WRITTEN)) written.add(target as HTMLInputElement);
      },
    },
    card,
  );

  const reading = new ReadingTime(overlay);
  const restoreFocus = rememberFocus();
  const leaveKeys = openKeyLayer({ element: overlay, handleKey });
  document.body.append(overlay);
  let closed = false;
  let isSaving = false;

  async function closeAfter(save?: () => Promise<unknown>): Promise<boolean> {
    if (closed || isSaving) return false;
    if (!save) {
      close();
      return true;
    }
    failure.remove();
    const focused = document.activeElement;
    hold(true);
    // Whoever goes on by keys needn't wait for the disk.
    const handOverTyping = keepTyping({ dialog: overlay });
    let isSaved = false;
    try {
      isSaved = (await save()) !== false;
    } catch (error) {
      const message = failureMessage("This could not be saved.", error);
      if (closed) showToast({ message: `${titleEl.textContent}: ${message}` });
      else {
        footer.before(failure);
        failure.textContent = message;
      }
    }
    hold(false);
    const isFirst = !closed;
    if (isSaved) close();
    else if (isFirst && focused instanceof HTMLElement && card.contains(focused)) focused.focus();
    handOverTyping(isSaved && isFirst);
    return isSaved && isFirst;
  }

  /** What is entered while the rest is saved would be lost. */
  function hold(isHeld: boolean): void {
    isSaving = isHeld;
    card.setAttribute("aria-busy", String(isHeld));
    body.inert = isHeld;
    footer.inert = isHeld;
  }

  function close(): void {
    if (closed) return;
    closed = true;
    onClosing(overlay);
    // As a dialog of the browser does.
    card.dispatchEvent(new Event("close"));
    overlay.remove();
    for (const field of written) if (!field.isConnected) written.delete(field);
    leaveKeys();
    restoreFocus();
  }

  function cancel(): void {
    if (closed) return;
    close();
    options.onCancel?.();
  }

  function pressBeside(event: MouseEvent): void {
    if (event.target !== overlay) return;
    // Otherwise the focus would fall to the page behind.
    event.preventDefault();
    // A stray click must not cost them.
    if (dismissOnPress && reading.isOver && !hasWrittenDialog(overlay)) cancel();
  }

  function handleKey(event: KeyboardEvent): void {
    // Whoever still holds the key that opened a dialog hasn't read what it would press there.
    if (reading.refuses(event) || (event.repeat && isPress(event))) {
      event.preventDefault();
      event.stopPropagation();
      return;
    }
    if (options.onKey?.(event)) return;
    if (event.key === "Tab") trapTab(event, card);
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) finish(event);
    if (event.key !== "Escape") return;
    event.preventDefault();
    if (!dismissible || options.onBeforeEscape?.(event)) event.stopPropagation();
    else cancel();
  }

  /** Wherever one is in the dialog, without a way through all of its fields. */
  function finish(event: KeyboardEvent): void {
    const primary = [...card.querySelectorAll<HTMLElement>(".kit-button--primary:enabled")].at(-1);
    if (!primary) return;
    event.preventDefault();
    event.stopPropagation();
    primary.click();
  }

  const parts = { overlay, card, titleEl, body, footer, titleId };
  return { ...parts, close, cancel, closeAfter, isClosed: () => closed, askWithCare: () => reading.begin() };
}
