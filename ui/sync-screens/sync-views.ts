/*
 * Builds the sync section of the settings for a folder that isn't syncing: its binding can't be
 * read, nobody is signed in, the account is on the waitlist, or no vault was chosen yet. Every
 * view takes the same context, reads the controller or the account record from it and returns one
 * settings section. The buttons pass their work on to the context, its flows or the vault picker,
 * which chooseVault ties to those flows. The signed-out view also relies on the server row, whose
 * input carries the mark of a refused address.
 */
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../kit/settings/controls";
import { getDesktopAppInfo } from "../platform/desktop/desktop-platform";
import type { SyncBindingErrorCode } from "../records/sync/sync-binding";
import { chooseServer, getDefaultServerUrl, getGivenServer, type ServerChoice } from "../sync/account/server-choice";
import { openJoinModal } from "./passphrase-modal";
import { describeBindingError } from "./status-text";
import { openVaultPicker, type VaultPickerHandle } from "./vault-picker";
import type { SyncViewContext } from "./view-context";
import { accountRow, buttons, disconnectButton, hint, run, verificationRow } from "./view-parts";

/** Nobody can tell whose vault it is. */
export function unreadableView(context: SyncViewContext, code: SyncBindingErrorCode): HTMLElement {
  return createSettingsSection(
    "Sync",
    warning(`This vault can only be read. ${describeBindingError(code)}`),
    createSettingsRow(
      "Use this vault without sync",
      "Your notes stay as they are. You can connect the vault to your account again afterwards.",
      disconnectButton(context),
    ),
  );
}

export function signedOutView(context: SyncViewContext): HTMLElement {
  const status = createSettingsStatus();
  const server = serverRow(context);
  // Both account buttons come through here. The address is checked at the click and not while the
  // view is built, so one that was entered in the meantime counts.
  const open = (mode: "login" | "register") => {
    // Null if the server was given from outside, because the row then shows plain text. Nothing
    // counts as refused in that case, and the focus call below does nothing.
    const input = server.querySelector("input");
    // Nobody signs in at the server from before while the field shows another address.
    const isRefused = input?.getAttribute("aria-invalid") === "true";
    // An earlier address may still be stored after a refused entry, so a stored address alone
    // isn't enough to go on.
    if (getDefaultServerUrl() !== "" && !isRefused) return void context.enterAccount(mode);
    status.textContent = "Enter the address of your account server first.";
    input?.focus();
  };
  // A vault id can be known while nobody is signed in. It decides on the warning and on the row
  // for going on without sync.
  const isLinked = context.controller.currentVaultId() !== null;
  const workspace = context.controller.workspaceStatus();
  // A shared folder in the state "unknown-folder" gets no warning, since signing in isn't promised
  // to help there.
  const isShared = workspace.kind === "shared-workspace" && workspace.state !== "unknown-folder";
  return createSettingsSection(
    "Sync",
    hint(
      "A Quimbel account keeps your vault in sync across devices with end-to-end encryption. Sign in to get started or create a new account.",
    ),
    isLinked && warning("This folder belongs to a synced vault. Sign in to go on syncing it."),
    isShared &&
      warning("Somebody shares this folder with you. Sign in to go on syncing it. It can only be read until then."),
    createSettingsRow(
      "Account",
      "The server gets neither your password nor anything that your files hold.",
      buttons(
        createButton({ label: "Create account", onClick: () => open("register") }),
        createButton({ label: "Sign in", kind: "primary", onClick: () => open("login") }),
      ),
      { id: "account", keywords: "login register password" },
    ),
    server,
    status,
    // The account may be gone, or its server.
    isLinked &&
      createSettingsRow(
        "Go on without sync",
        "The files stay as they are. The vault’s passphrase is needed to connect them again.",
        disconnectButton(context),
        { id: "disconnect", keywords: "unlink remove" },
      ),
  );
}

/**
 * Only for refusals: the type leaves out "chosen", so callers have to rule that out first.
 * Whatever isn't "no-address" is told the rule about https.
 */
function describeRefusal(choice: Exclude<ServerChoice, "chosen">): string {
  if (choice === "no-address") return "This is no address of a server.";
  const rule = "The address must begin with https://.";
  // A plain browser gets nothing from whoever starts the application.
  if (getDesktopAppInfo() === null) return rule;
  return `${rule} A server on this computer is given when Quimbel starts, by QUIMBEL_ACCOUNT_SERVER.`;
}

/**
 * Shows the server as an input, or as mere text if it was given from outside. The input is built
 * in both cases, but without being put into the row it can't be edited.
 */
function serverRow({ serverChanged }: SyncViewContext): HTMLElement {
  const given = getGivenServer();
  const status = createSettingsStatus();
  const input = buildElement("input", {
    type: "text",
    class: "settings-input kit-input",
    placeholder: "https://sync.example.org",
    autocomplete: "off",
    spellcheck: "false",
    value: getDefaultServerUrl(),
    onChange: () => {
      const choice = chooseServer(input.value);
      // This attribute is the only record of a refusal, and signedOutView reads it before it lets
      // anybody sign in. It is written on each change, so a good address takes the mark away
      // again.
      input.setAttribute("aria-invalid", String(choice !== "chosen"));
      // Only an accepted address is announced. After a refusal the view stays, with the typed text
      // and the reason beside it.
      if (choice === "chosen") serverChanged();
      else status.textContent = describeRefusal(choice);
    },
  });
  const row = createSettingsRow(
    "Account server",
    "Where your account lives. Whoever runs the server tells you its address.",
    given === null ? input : buildElement("span", { class: "settings-hint", text: given }),
    { id: "account-server", keywords: "host url self-hosted" },
  );
  // The message belongs next to the label, not below the row. This needs createSettingsRow to give
  // the label that class, or building the view throws.
  row.querySelector(".settings-label")!.append(status);
  return row;
}

/** The account is there, but may not sync yet. */
export function waitlistView(context: SyncViewContext): HTMLElement {
  const { account, record, setRecord } = context;
  const status = createSettingsStatus();
  const check = createButton({
    label: "Check status",
    onClick: () =>
      run(check, status, async () => {
        const now = await account.session.withSession((token) => account.client.me(token));
        // Written only if the account still waits. The record is replaced in both cases, so
        // whoever reads it sees the latest answer of the server.
        if (!now.syncAuthorised) status.textContent = "Still on the waitlist. We’ll email you when it’s ready.";
        setRecord(now);
      }),
  });
  return createSettingsSection(
    "Sync — on the waitlist",
    hint(
      "You’re on the waitlist. Your account is created and verified, but sync hasn’t been enabled for you yet. We’ll email you when it’s ready.",
    ),
    verificationRow(context),
    accountRow(context, () => record()?.email ?? "", check),
    status,
  );
}

/** Signed in, but the folder syncs with nothing. */
export function noVaultView(context: SyncViewContext): HTMLElement {
  const { flows, record } = context;
  const pick = createButton({
    label: "Choose or create a vault",
    kind: "primary",
    onClick: () => chooseVault(context),
  });
  const join = createButton({
    label: "Use a pairing code",
    onClick: () =>
      openJoinModal({
        // For the answer "new-vault" the modal gets a function that opens the picker and goes
        // straight on to naming a vault. Any other answer gives it nothing further to do.
        onSubmit: async (code, passphrase) => {
          const answer = await flows.joinVault(code, passphrase);
          return answer === "new-vault" ? () => chooseVault(context).createNew() : undefined;
        },
      }),
  });
  // The title is left empty here, because the text appended below takes its place.
  const section = createSettingsSection(
    "",
    hint("Pick one of your existing vaults or create a new one to start syncing this device."),
    verificationRow(context),
    createSettingsRow("This folder", "It doesn’t sync yet.", buttons(join, pick), { id: "sync-vault" }),
    accountRow(context, () => record()?.email ?? ""),
  );
  // The record can be missing although somebody is signed in, and then the title names no address.
  const title = () => (record() ? `Sync — logged in as ${record()!.email}` : "Sync — logged in");
  section.querySelector(".settings-section-title")!.append(context.live(title));
  return section;
}

/** Lets the person choose what the folder syncs with. */
export function chooseVault({ account, flows }: SyncViewContext): VaultPickerHandle {
  return openVaultPicker({
    deps: {
      ...account,
      // The picker passes named members, the flows take them by position. All are strings, so a
      // wrong order would compile: connecting takes the passphrase before the name, and so does
      // creating.
      connectVault: ({ vaultId, passphrase, name }) => flows.connectVault(vaultId, passphrase, name),
      createVault: ({ name, passphrase }) => flows.createVault(passphrase, name),
      assertCanConnectVault: ({ vaultId }) => flows.assertCanConnectVault(vaultId),
      assertCanCreateVault: () => flows.assertCanCreateVault(),
    },
  });
}

function warning(text: string): HTMLElement {
  return buildElement("p", { class: "sync-warning", role: "status", text });
}
