/*
 * Builds the DOM pieces of the sync settings: hints, groups of buttons, and what is needed to sign
 * out, verify the address or disconnect. Work started by the sign-out and resend buttons goes
 * through `run`, which ignores a second press and writes a failure into the status beside the
 * button. What depends on the account's record is handed to the context, which reads it again
 * after each change.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement, type ElementChild } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createSettingsRow, createSettingsStatus } from "../kit/settings/controls";
import { showConfirmModal } from "./confirm-modal";
import { signOut } from "./sign-out";
import type { SyncViewContext } from "./view-context";

export function hint(text: string): HTMLElement {
  return buildElement("p", { class: "settings-hint", text });
}

export function buttons(...content: ElementChild[]): HTMLElement {
  return buildElement("div", { class: "sync-buttons" }, ...content);
}

/** Says beside a button why what it does has failed. It can't be pressed meanwhile. */
export async function run(button: HTMLButtonElement, status: HTMLElement, work: () => Promise<void>): Promise<void> {
  // The busy mark is also the lock: a press while the first work is pending ends here, before the
  // status is cleared.
  if (button.ariaBusy === "true") return;
  status.textContent = "";
  // The focus stays where it is. A disabled button would lose it.
  button.ariaBusy = "true";
  try {
    await work();
  } catch (error) {
    status.textContent = messageOf(error);
  } finally {
    // Null removes the mark after success and failure alike, so the button can be pressed again.
    button.ariaBusy = null;
  }
}

/** Who is signed in, and the way out. */
export function accountRow(context: SyncViewContext, describe: () => string, ...actions: ElementChild[]): HTMLElement {
  const status = createSettingsStatus();
  const out = createButton({
    label: "Sign out",
    onClick: () => run(out, status, () => signOut(context.account, context.controller)),
  });
  const row = createSettingsRow("Account", " ", buttons(...actions, out), {
    id: "account",
    keywords: "sign out logout email",
  });
  // The blank description given above is replaced by a text that the context keeps up to date.
  row.querySelector(".settings-label-desc")!.replaceChildren(context.live(describe));
  row.querySelector(".settings-label")!.append(status);
  return row;
}

/** Shown until the address is verified. */
export function verificationRow({ account, record, follow }: SyncViewContext): HTMLElement {
  const { client, session } = account;
  const status = createSettingsStatus();
  const resend = createButton({
    label: "Resend verification email",
    onClick: () =>
      run(resend, status, async () => {
        await session.withSession((token) => client.requestVerification(token));
        // Reached only if the request went through. A rejection skips this, and `run` shows its
        // message instead.
        status.textContent = "Verification email sent.";
      }),
  });
  const row = createSettingsRow("Verify your email address to finish securing your account.", "", resend);
  row.querySelector(".settings-label")!.append(status);
  // Runs at once, so the row is right before it is returned. It stays hidden while the record is
  // unknown, and hides again once `emailVerifiedAt` is set.
  follow(() => {
    row.hidden = record() === null || record()!.emailVerifiedAt !== null;
  });
  return row;
}

export function disconnectButton({ controller }: Pick<SyncViewContext, "controller">): HTMLElement {
  return createButton({
    label: "Disconnect",
    onClick: () =>
      showConfirmModal({
        title: "Disconnect this device?",
        message: "Disconnect this device from the synced vault? Your local files stay put.",
        confirmLabel: "Disconnect",
        onConfirm: () => controller.disconnect(),
      }),
  });
}
