/*
 * Shows a given pairing code in a dialog with a button that copies it. The code comes from the
 * caller, and closing the dialog reports nothing back.
 */
import { LIFETIMES } from "../../shared/account/limits";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { copyTextToClipboard } from "../kit/copy-text";
import { createModalShell } from "../kit/modal-shell";
import "./dialogs.css";

/** Shows a code that is typed on another device. */
export function showPairingCode(code: string): void {
  const shell = createModalShell({ testIdPrefix: "pairing-code" });
  shell.titleEl.textContent = "Pair another device";
  // Hidden until the first try to copy, so that no empty line shows before.
  const status = buildElement("p", { class: "sync-dialog-hint", role: "status", hidden: true });
  const copy = createButton({
    label: "Copy",
    onClick: async () => {
      status.hidden = false;
      // Both outcomes become a text, so a refused clipboard ends in advice to type the code and
      // not in an unhandled rejection.
      status.textContent = await copyTextToClipboard(code).then(
        () => "Copied.",
        () => "Copying isn’t possible here. Type the code.",
      );
    },
  });
  const done = createButton({ label: "Done", kind: "primary", onClick: () => shell.close() });
  // The lifetime is in milliseconds: 600_000 would read as 10 minutes.
  shell.body.append(
    buildElement("p", {
      class: "sync-dialog-hint",
      text: `On the other device, sign in to your account, open Settings → Sync and choose “Use a pairing code”. The code is good for ${LIFETIMES.pairingCode / 60_000} minutes.`,
    }),
    buildElement("p", { class: "sync-pairing-code", text: code, "data-testid": "pairing-code" }),
    status,
  );
  shell.footer.append(copy, done);
  done.focus();
}
