import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { showToast } from "../kit/toast";
import { VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
import "./last-vault-offer.css";

/** The vault of the last time, which can't open by itself: the browser asks first, or its drive isn't connected. */
export interface LastVaultOffer {
  readonly message: string;
  readonly label: string;
  /** Opens the vault, or offers it once more with what stood against it. */
  open(): Promise<void>;
}

/** The first page of a start is there by then, and mostly has a place for it. */
const NOTICE_AFTER_MS = 1000;

let offer: LastVaultOffer | null = null;
let removeNotice = () => {};

/** Offers it wherever a page waits for a vault, and in a notice while no such page is shown. */
export function offerLastVault(next: LastVaultOffer): void {
  offer = next;
  removeNotice();
  const places = document.querySelectorAll<HTMLElement>(".last-vault");
  for (const place of places) showOffer(place, next);
  if (places.length > 0) return;
  let dismiss = () => {};
  const timer = setTimeout(() => {
    const { message, label } = next;
    dismiss = showToast({ message, action: { label, onClick: () => void next.open() }, duration: 0 });
  }, NOTICE_AFTER_MS);
  removeNotice = () => {
    clearTimeout(timer);
    dismiss();
  };
  // Another folder may be chosen in its place.
  window.addEventListener(VAULT_FOLDER_CHANGED, removeNotice, { once: true });
}

/** Where the offer stands on a page that waits for a vault. Nothing is seen of it while there is none. */
export function createLastVaultPlace(): HTMLElement {
  const place = buildElement("div", { class: "last-vault", role: "status", hidden: true });
  if (offer) showOffer(place, offer);
  removeNotice();
  return place;
}

function showOffer(place: HTMLElement, { message, label, open }: LastVaultOffer): void {
  const view = place.parentElement;
  // Enter is to bring people back to their notes, not to the dialog of a folder.
  const hasFocus = view?.contains(document.activeElement) && document.activeElement !== view;
  const button = createButton({
    label,
    kind: "primary",
    icon: "folder-open",
    onClick: () => {
      if (button.ariaBusy) return;
      button.ariaBusy = "true";
      void open().finally(() => {
        button.ariaBusy = null;
      });
    },
  });
  place.replaceChildren(buildElement("p", { text: message }), button);
  place.hidden = false;
  if (hasFocus) button.focus();
}
