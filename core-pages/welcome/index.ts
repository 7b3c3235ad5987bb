/*
 * Leads through the first start, from a greeting to the choice of where notes are kept and on to a
 * loading screen. One function redraws the container for each of these states. Either way of
 * choosing stores its answer under the same device key, then shows the loading screen and tells
 * the window that the choice is made. A folder choice that fails leads back to the choice, with a
 * message unless it was cancelled.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createIcon, type IconName } from "../../ui/kit/icons";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { createLastVaultPlace } from "../../ui/shell/last-vault-offer";
import { canChooseVaultFolder, requestVaultFolder } from "../../ui/shell/vault-folder";
import { ONBOARDING_CHOICE_KEY, writeDeviceKey } from "../../ui/vault/startup/device-keys";
import { VAULT_FOLDER_CHANGED } from "../../ui/vault/startup/vault-folder";
import "./welcome.css";

type Screen = "welcome" | "path-choice" | "local-ready";

/** The first start: where the notes are to live. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  let closed = false;
  let error: string | null = null;
  ctx.setTitle("Welcome");
  show("welcome");

  function show(screen: Screen): void {
    // A folder dialog may still be open when the page is destroyed. Its late result must not draw
    // into a container that is no longer this page's.
    if (closed) return;
    container.dataset.welcomeState = screen;
    // Looks up the function first and calls only that one, so the content of the other screens is
    // never built.
    const content = { welcome: greeting, "path-choice": choice, "local-ready": loading }[screen]();
    container.replaceChildren(buildElement("div", { class: "welcome" }, content));
    // Replacing the children removes the button that had the focus. The loading screen has no
    // button, and nothing is focused there.
    container.querySelector("button")?.focus();
  }

  function greeting() {
    return [
      buildElement("h1", { text: "Welcome to Quimbel" }),
      buildElement("p", { class: "welcome-lead", text: "Your thoughts, structured or free-form." }),
      createLastVaultPlace(),
      createButton({ label: "Get started", kind: "primary", onClick: () => show("path-choice") }),
    ];
  }

  function choice() {
    // Browsers of phones give no page a folder, and some others neither.
    const card = canChooseVaultFolder()
      ? createCard("folder-open", {
          title: "Pick a vault folder",
          text: "Store your notes as plain markdown files on disk. Free forever for local use.",
          onClick: pickFolderAndContinue,
        })
      : createCard("files", {
          title: "Store in this browser",
          text: "Notes are stored securely inside the browser.",
          onClick: keepInBrowser,
        });
    return [
      buildElement("h1", { text: "How would you like to use Quimbel?" }),
      createLastVaultPlace(),
      card,
      error !== null && buildElement("p", { class: "kit-notice kit-notice--warning", role: "alert", text: error }),
    ];
  }

  function loading() {
    return [
      buildElement("h1", { text: "Loading Quimbel…" }),
      buildElement("p", { class: "welcome-lead", role: "status", text: "Preparing your vault." }),
    ];
  }

  // Where persist is missing, the optional call skips the catch too, and a rejection becomes
  // false. Neither keeps the person from going on.
  async function keepInBrowser(): Promise<void> {
    // Without that, a browser may clear notes away when the disk fills up.
    await navigator.storage.persist?.().catch(() => false);
    writeDeviceKey(localStorage, ONBOARDING_CHOICE_KEY, "opfs-dev");
    // Sent after the key is written, so that a listener that reads the key finds the new choice.
    window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED));
    finish();
  }

  async function pickFolderAndContinue(): Promise<void> {
    // Clears the message of an earlier attempt before the next one.
    error = null;
    try {
      await requestVaultFolder();
    } catch (failure) {
      const isExplained = failure instanceof Error && failure.message !== "";
      error = isExplained ? messageOf(failure) : "Could not open folder picker.";
      // Closing the picker is no failure to report, so this takes back the message set above.
      if (wasCancelled(failure)) error = null;
      // Needed even without a message: the pressed card has disabled itself, and only a redrawn
      // one can be pressed again.
      show("path-choice");
      return;
    }
    writeDeviceKey(localStorage, ONBOARDING_CHOICE_KEY, "folder");
    finish();
  }

  // After destroy the screen stays as it is, but the event still goes out, since the choice is
  // already stored.
  function finish(): void {
    show("local-ready");
    window.dispatchEvent(new CustomEvent("quimbel:welcome-complete"));
  }

  return {
    focus: () => container.querySelector("button")?.focus(),
    destroy() {
      closed = true;
    },
  };
}

interface Card {
  readonly title: string;
  readonly text: string;
  onClick(): Promise<void>;
}

/**
 * The card never enables itself again. Whoever handles the click has to draw a new one if the
 * choice can be repeated.
 */
function createCard(icon: IconName, { title, text, onClick }: Card): HTMLElement {
  const card = buildElement(
    "button",
    { type: "button", class: "welcome-card" },
    createIcon(icon, 24),
    buildElement("span", { class: "welcome-card-title", text: title }),
    buildElement("span", { class: "welcome-card-text", text }),
  );
  card.addEventListener("click", () => {
    // A second folder dialog over the first would choose two vaults in turn.
    card.disabled = true;
    void onClick();
  });
  return card;
}

/**
 * Goes by the name first and then by the wording, so an error whose text has "Cancelled" in it
 * counts too. Null may be thrown as well, hence the optional access.
 */
function wasCancelled(error: unknown): boolean {
  return (error as Error | null)?.name === "AbortError" || /cancel|abort/i.test(messageOf(error));
}
