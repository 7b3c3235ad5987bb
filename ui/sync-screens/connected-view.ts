/*
 * Builds the Sync and Account sections from rows whose buttons act through the controller, flows
 * and account in the context. The buttons of the vault row are chosen once, from the status at
 * building time, while the vault's name and status text are handed to live as functions that ask
 * the controller again. Reconnecting, taking ownership and pairing share one error line under the
 * vault row, whereas changing the passphrase reports in its own row. Reconnecting looks for the
 * linked vault on the account before it asks for a passphrase.
 */
import { createButton } from "../kit/controls";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsStatus,
  createSettingsSwitch,
} from "../kit/settings/controls";
import { chooseUpdates, sendsUpdates } from "../sync/update-choice";
import { syncDiagnostics } from "./diagnostics";
import { heldFiles } from "./held-files";
import { showPairingCode } from "./pairing-code";
import { openChangePassphraseModal, openPassphraseModal } from "./passphrase-modal";
import { describeSyncStatus, needsPassphrase } from "./status-text";
import { openVaultPicker } from "./vault-picker";
import type { SyncViewContext } from "./view-context";
import { accountRow, buttons, disconnectButton, run, verificationRow } from "./view-parts";

/** The folder has a vault: how its sync goes, and what can be done with it. */
export function connectedView(context: SyncViewContext): readonly HTMLElement[] {
  const { account, controller, flows, record, live } = context;
  const error = createSettingsStatus();
  const reconnect = createButton({
    label: "Enter passphrase",
    kind: "primary",
    // The handler names the button it belongs to. That works because it runs on a click, after the
    // constant has been set.
    onClick: () => run(reconnect, error, () => openReconnect(context)),
  });
  const takeOver = createButton({
    label: "Take Ownership",
    kind: "primary",
    onClick: () => run(takeOver, error, () => controller.claimVaultLock()),
  });
  // Read once for the choice of buttons. A later change of status alters the live text below, but
  // not which buttons stand here.
  const status = controller.status();
  // Label and description start blank because both are filled through live right below. Those
  // lines count on the row having both elements.
  const vault = createSettingsRow(
    "",
    " ",
    buttons(needsPassphrase(status) && reconnect, status.kind === "observer" && takeOver),
    { id: "sync-vault", keywords: "passphrase status ownership" },
  );
  // Prepending leaves in place whatever else the label holds. Until sync data with a name exists,
  // "This vault" stands in.
  vault.querySelector(".settings-label")!.prepend(live(() => controller.syncMeta()?.vaultName ?? "This vault"));
  const description = vault.querySelector(".settings-label-desc")!;
  // Makes screen readers announce the status when its text changes.
  description.setAttribute("role", "status");
  description.replaceChildren(live(() => describeSyncStatus(controller.status())));
  const pair = createButton({
    label: "Show pairing code",
    // Each click asks for a new code, and the dialog opens only once there is one. If that fails,
    // the rejection goes to run with the shared error line.
    onClick: () => run(pair, error, async () => showPairingCode(await flows.mintPairingCode())),
  });
  const manage = createButton({
    label: "Manage vaults",
    onClick: () =>
      openVaultPicker({
        mode: "manage",
        deps: account,
        currentVaultId: controller.currentVaultId(),
        // This one may have another name now.
        onCancel: () => void controller.learnFromAccount(),
      }),
  });
  // Only for display: the scheme is cut off, whether http or https and in upper or lower case.
  const server = account.client.address.replace(/^https?:\/\//, "");
  return [
    createSettingsSection(
      "Sync",
      vault,
      error,
      heldFiles(context),
      createSettingsRow(
        "Pair another device",
        "A code for a device that is signed in to the same account. It asks for the vault’s passphrase, too.",
        pair,
        { id: "pair-device", keywords: "phone second computer connect" },
      ),
      passphraseRow(context),
      createSettingsRow(
        "Send only what changed",
        "Long notes don’t leave this device as a whole with each change. That saves data on slow or costly lines.",
        createSettingsSwitch(sendsUpdates(), chooseUpdates),
        { id: "sync-updates", keywords: "traffic metered bandwidth mobile" },
      ),
      createSettingsRow(
        "Stop syncing this folder",
        "Its files stay here, and the vault stays on your account. Its passphrase is needed to connect it again.",
        disconnectButton(context),
        { id: "disconnect", keywords: "unlink remove" },
      ),
      syncDiagnostics(),
    ),
    createSettingsSection(
      "Account",
      verificationRow(context),
      accountRow(context, () => [record()?.email, server].filter(Boolean).join(" · "), manage),
    ),
  ];
}

function passphraseRow({ flows }: SyncViewContext): HTMLElement {
  const outcome = createSettingsStatus();
  const change = createButton({
    label: "Change passphrase",
    onClick: () => {
      // Clears the last outcome, so that it doesn't seem to belong to the attempt that begins now.
      outcome.textContent = "";
      openChangePassphraseModal({
        onSubmit: (current, next) => flows.changePassphrase(current, next),
        onOutcome: (text) => {
          outcome.textContent = text;
        },
      });
    },
  });
  const row = createSettingsRow("Passphrase", "It opens this vault on further devices.", change, {
    id: "change-passphrase",
    keywords: "password encryption key",
  });
  // Placed inside the label, so the outcome appears beside the name of this row and not in the
  // error line shared by the vault buttons.
  row.querySelector(".settings-label")!.append(outcome);
  return row;
}

/** The folder remembers its vault, but this device can't open it. */
async function openReconnect({ account, controller, flows }: SyncViewContext): Promise<void> {
  // The list is fetched before any dialog opens, so nobody types a passphrase for a vault that
  // this account can't reach.
  const vaults = await account.session
    .withSession((token) => account.client.listVaults(token))
    .catch(() => {
      // Whatever went wrong, session or network, is replaced by this one message. The caller's run
      // receives it.
      throw new Error("Could not check your vaults. Check your connection and try again.");
    });
  // Matched by id, because a vault may have been renamed since this folder was linked.
  const vault = vaults.find(({ vaultId }) => vaultId === controller.currentVaultId());
  if (!vault) {
    // The name is optional in the message: a remembered "Work" adds ("Work") after "synced vault",
    // and without one the sentence closes up with no gap.
    const name = controller.syncMeta()?.vaultName;
    throw new Error(
      `This folder is linked to a synced vault${name ? ` ("${name}")` : ""} that isn't on the account you're signed in to, so it can't sync here. The vault may have been deleted, or it may belong to another account. If it belongs to another account, sign in to that account. To sync these notes with a different vault, create a new folder for that vault and copy your notes into it.`,
    );
  }
  openPassphraseModal({
    mode: "connect",
    subtitle: `This folder is linked to the synced vault "${vault.name}". Enter that vault's passphrase to start syncing on this device.`,
    onSubmit: async (passphrase) => {
      // Id and name come from the list just fetched, not from what the folder remembers. Awaiting
      // lets a failed connection reject onSubmit instead of passing for success.
      await flows.connectVault(vault.vaultId, passphrase, vault.name);
      return undefined;
    },
  });
}
