import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import "./locked-notes.css";

export interface LockedNoteViewOptions {
  readonly container: HTMLElement;
  readonly noteId: string;
  readonly data: Pick<VaultDataLayer, "getLockerStatus" | "onLockerChange" | "unlockLocker" | "getFile">;
  /** Called once the note can be read; whoever shows it then takes the view away. */
  readonly onUnlocked: () => void;
  /** Another way than the password. True when it opened the notes. */
  readonly requestUnlock?: (() => Promise<boolean>) | undefined;
  readonly message?: string | undefined;
  /** The note has another password than those that are open: it is asked for all the same. */
  readonly isOtherLocker?: boolean;
}

const ASKING = "This note is locked. Enter your locked-notes password to read it.";
const NO_LOCKER =
  "This note is locked, but this vault's locker hasn't reached this device yet. Wait for sync to finish.";

export interface LockedNoteView {
  focus(): void;
  /** The note may have got another title. True when it has. */
  followTitle(): boolean;
  destroy(): void;
}

/** Stands in the place of a locked note until the password is entered, here or elsewhere. */
export function mountLockedNoteView(options: LockedNoteViewOptions): LockedNoteView {
  const { container, noteId, data, onUnlocked, requestUnlock, message = ASKING, isOtherLocker = false } = options;
  const body = buildElement("div", { class: "locked-note-body" });
  const heading = buildElement("h1", { class: "locked-note-title" });
  const followTitle = () => {
    const before = heading.textContent;
    heading.textContent = data.getFile(noteId)?.title || "Untitled";
    return heading.textContent !== before;
  };
  followTitle();
  const root = buildElement(
    "div",
    { class: "locked-note-view" },
    buildElement(
      "header",
      { class: "locked-note-header" },
      buildElement("span", { class: "locked-note-icon", "aria-hidden": "true" }, createIcon("lock", 24)),
      heading,
    ),
    body,
  );
  container.append(root);
  const input = buildElement("input", {
    type: "password",
    class: "kit-input",
    placeholder: "Password",
    "aria-label": "Locked-notes password",
    autocomplete: "current-password",
    spellcheck: "false",
  });
  const submit = createButton({ label: "Unlock", kind: "primary", attributes: { type: "submit" } });
  const error = buildElement("p", { class: "locked-note-error", role: "alert" });
  const form = buildElement("form", { class: "locked-note-form" }, input, submit, error);
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void unlock();
  });
  const alternate =
    requestUnlock &&
    createButton({ label: "Other ways to unlock…", kind: "quiet", onClick: () => void requestUnlock() });
  alternate?.classList.add("locked-note-alternate");

  async function unlock(): Promise<void> {
    if (input.value === "" || submit.disabled) return;
    submit.disabled = true;
    error.textContent = "";
    try {
      await data.unlockLocker(input.value);
      input.value = "";
      if (isOtherLocker) onUnlocked();
    } catch (failure) {
      error.textContent = isErrorNamed(failure, "LockerPasswordError") ? "Incorrect password." : messageOf(failure);
      input.select();
    } finally {
      submit.disabled = false;
    }
  }

  let shown: string | null = null;
  function render(): void {
    // The password may have opened other notes than those of the first key. Whoever shows this one finds out.
    const { state: locker, isOpen } = data.getLockerStatus();
    const state = locker === "unconfigured" ? locker : isOpen && !isOtherLocker ? "unlocked" : "locked";
    if (state === shown) return;
    shown = state;
    if (state === "unlocked") {
      onUnlocked();
      return;
    }
    const isWaiting = state === "unconfigured";
    body.replaceChildren(
      buildElement("p", { class: "locked-note-message", text: isWaiting ? NO_LOCKER : message }),
      ...(isWaiting ? [] : [form, ...(alternate ? [alternate] : [])]),
    );
  }
  const stop = data.onLockerChange(render);
  render();
  // Nobody types elsewhere: what had the focus may have gone with the note.
  if (input.isConnected && (document.activeElement ?? document.body) === document.body) {
    input.focus({ preventScroll: true });
  }
  return {
    focus: () => input.focus({ preventScroll: true }),
    followTitle,
    destroy() {
      stop();
      input.value = "";
      root.remove();
    },
  };
}
