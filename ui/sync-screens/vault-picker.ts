/*
 * Shows the account's vaults in a dialog with two modes. Picking connects the open folder to a
 * listed or a new vault, managing renames and deletes. The list is loaded with a session token,
 * kept in the picker and drawn anew from there after each change. Connecting and creating both run
 * a check first, then ask for a passphrase, and close the picker only after the flow has
 * succeeded. Failures before the passphrase appear in the picker's own error line.
 */
import type { VaultSummary } from "../../shared/account/calls";
import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { failureMessage } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton, createField, createIconButton } from "../kit/controls";
import { createIcon } from "../kit/icons";
import { openMenu } from "../kit/menu";
import { createModalShell, type ModalShellHandle } from "../kit/modal-shell";
import type { AuthSessionStore } from "../records/sync/auth-session";
import type { HowToJoin } from "../records/sync/joining";
import type { AccountApiClient } from "../sync/account/account-client";
import { showConfirmModal } from "./confirm-modal";
import { createDialogForm } from "./dialog-form";
import { openPassphraseModal } from "./passphrase-modal";
import "./dialogs.css";

export interface VaultToConnect {
  readonly vaultId: string;
  readonly name: string;
}

/**
 * What both modes need. Managing gets by without the flows, as it never touches the open folder.
 */
interface VaultPickerDeps {
  readonly client: Pick<AccountApiClient, "listVaults" | "renameVault" | "deleteVault">;
  readonly session: Pick<AuthSessionStore, "withSession">;
}

/** Connects the open folder. The two checks say beforehand why it can't be done. */
export interface VaultPickerFlows {
  /**
   * The answer steers the picker: "new-vault" leads on to creating one, "not-now" leaves the
   * picker open, and anything else counts as connected.
   */
  connectVault(vault: VaultToConnect & { readonly passphrase: string }): Promise<HowToJoin>;
  createVault(vault: { readonly name: string; readonly passphrase: string }): Promise<{ readonly vaultId: string }>;
  assertCanConnectVault(vault: VaultToConnect): Promise<void>;
  assertCanCreateVault(): Promise<void>;
}

/**
 * The mode tells the two shapes apart, and leaving it out means "pick". Code therefore tests for
 * "manage", after which the compiler knows whether the flows are there.
 */
export type VaultPickerOptions =
  | {
      readonly mode?: "pick";
      readonly deps: VaultPickerDeps & VaultPickerFlows;
      readonly onVaultConnected?: (vaultId: string, name: string) => void;
      readonly onCancel?: () => void;
    }
  | {
      readonly mode: "manage";
      readonly deps: VaultPickerDeps;
      /** The one that the open folder is connected to. */
      readonly currentVaultId?: string | null;
      readonly onCancel?: () => void;
    };

export interface VaultPickerHandle {
  close(): void;
  /** As if somebody had pressed the button for it. */
  createNew(): void;
}

/** Lists the vaults of the account: to connect the open folder with one, or to name and delete them. */
export function openVaultPicker(options: VaultPickerOptions): VaultPickerHandle {
  // The types rule these cases out already. The checks make a wrong call fail at once with a clear
  // message, before any dialog is on the screen.
  if (!options) throw new TypeError("openVaultPicker: options required");
  if (!options.deps?.client || !options.deps.session) {
    throw new TypeError("openVaultPicker: deps.client and deps.session required");
  }
  const picker = new VaultPicker(options);
  // Not awaited: the dialog is there at once and fills in later. load shows its own failures, so
  // no rejection gets lost here.
  void picker.load();
  return {
    close: () => picker.shell.cancel(),
    // Does nothing in manage mode, which has no flows for creating a vault.
    createNew: () => void (options.mode !== "manage" && picker.create(options)),
  };
}

class VaultPicker {
  readonly shell: ModalShellHandle;
  private readonly status = buildElement("p", { class: "sync-dialog-hint", role: "status" });
  private readonly error = buildElement("p", { class: "sync-form-error", role: "alert", hidden: true });
  private readonly list = buildElement("ul", { class: "kit-list", "aria-label": "Vaults", hidden: true });
  /**
   * The list as last loaded, with later renames worked in. render draws from this alone.
   */
  private vaults: readonly VaultSummary[] = [];
  private isLoading = false;

  constructor(private readonly options: VaultPickerOptions) {
    this.shell = createModalShell({ testIdPrefix: "vault-picker", onCancel: () => options.onCancel?.() });
    this.shell.titleEl.textContent = options.mode === "manage" ? "Manage vaults" : "Your vaults";
    this.shell.body.append(this.status, this.list, this.error);
    if (options.mode !== "manage") {
      this.shell.footer.append(
        createButton({ label: "Create new vault", icon: "add", kind: "primary", onClick: () => this.create(options) }),
      );
    }
    // Makes the card focusable by script, so that the focus is inside the dialog while there are
    // no rows yet. render moves it on to a button.
    this.shell.card.tabIndex = -1;
    this.shell.card.focus();
  }

  async load(): Promise<void> {
    // A call during a running load is dropped, not queued.
    if (this.isLoading) return;
    this.isLoading = true;
    this.say("Loading your vaults…");
    try {
      const { client, session } = this.options.deps;
      this.vaults = await session.withSession((token) => client.listVaults(token));
      this.render();
    } catch (error) {
      // The order matters: say empties the error line, fail then fills it by replacing its
      // content, and only after that can the retry button be added to it.
      this.say("");
      this.fail(error, "Could not load your vaults.");
      this.error.append(" ", createButton({ label: "Try again", small: true, onClick: () => void this.load() }));
    } finally {
      this.isLoading = false;
    }
  }

  /**
   * Sets the status line and clears the error, so a new step never stands beside the failure of
   * the last one. Empty text hides the line.
   */
  private say(text: string): void {
    this.showError("");
    this.status.textContent = text;
    this.status.hidden = text === "";
  }

  private showError(text: string): void {
    // Setting the text also removes a "Try again" button that load has put in here.
    this.error.textContent = text;
    this.error.hidden = text === "";
  }

  private fail(error: unknown, fallback: string): void {
    this.showError(failureMessage(fallback, error));
  }

  private render(): void {
    const nothing =
      this.options.mode === "manage" ? "No vaults on your account." : "No vaults yet. Create one to get started.";
    this.say(this.vaults.length === 0 ? nothing : "");
    this.list.hidden = this.vaults.length === 0;
    // All rows are replaced, so an open rename form disappears with whatever was typed. The Cancel
    // button of that form relies on this.
    this.list.replaceChildren(...this.vaults.map((vault) => this.createRow(vault)));
    const { card, footer } = this.shell;
    // A node contains itself, so the card has to be ruled out separately: focus on the bare card
    // still moves on to a button, while focus on something within it stays. After a rename the
    // focused field is gone, and the first button takes over.
    const hasFocus = card !== document.activeElement && card.contains(document.activeElement);
    if (!hasFocus) (this.list.querySelector("button") ?? footer.querySelector("button"))?.focus();
  }

  private createRow(vault: VaultSummary): HTMLElement {
    const { options } = this;
    // Can be true only in manage mode. It adds the note to the row and takes Delete out of its
    // menu.
    const isHere = options.mode === "manage" && vault.vaultId === options.currentVaultId;
    const created = new Date(vault.createdAt).toLocaleDateString(undefined, { dateStyle: "medium" });
    const content = [
      createIcon("folder"),
      buildElement(
        "span",
        { class: "sync-vault-text" },
        buildElement("span", { class: "sync-vault-name", text: vault.name }),
        buildElement("span", {
          class: "sync-vault-note",
          text: [created, isHere && "Connected on this device"].filter(Boolean).join(" · "),
        }),
      ),
    ];
    const look = { class: "kit-row sync-vault-open" };
    // While managing, a click on the row has nothing to open, so it is no button there.
    const main =
      options.mode === "manage"
        ? buildElement("div", look, content)
        : buildElement("button", { ...look, type: "button", onClick: () => this.connect(options, vault) }, content);
    const row = buildElement("li", { class: "sync-vault-row" }, main);
    const menu = createIconButton({
      label: "Vault options",
      icon: "settings",
      onClick: () => {
        openMenu({
          anchor: menu,
          label: `Options of ${vault.name}`,
          align: "end",
          entries: [
            { label: "Rename", onSelect: () => this.rename(row, vault) },
            // The folder here would lose what it syncs with.
            ...(isHere ? [] : [{ label: "Delete", danger: true, onSelect: () => this.remove(vault) }]),
          ],
        });
      },
      attributes: { "aria-haspopup": "menu", "aria-expanded": "false" },
    });
    row.append(menu);
    return row;
  }

  /**
   * Puts a form in place of the row's content. The row itself isn't restored by hand: both success
   * and Cancel draw the whole list again.
   */
  private rename(row: HTMLElement, vault: VaultSummary): void {
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      "aria-label": "Name of the vault",
      maxlength: ACCOUNT_LIMITS.maxVaultNameLength,
      value: vault.name,
    });
    const save = createButton({ label: "Save", kind: "primary", attributes: { type: "submit" } });
    const cancel = createButton({ label: "Cancel", kind: "quiet", onClick: () => this.render() });
    const form = buildElement("form", { class: "sync-vault-rename", novalidate: true }, input, save, cancel);
    form.addEventListener("submit", async (event) => {
      // Without this the browser would submit the form itself and load a page.
      event.preventDefault();
      const name = input.value.trim();
      // An empty name is passed over silently. The disabled button doubles as the mark of a
      // request under way, so a second submit sends nothing.
      if (name === "" || save.disabled) return;
      save.disabled = true;
      this.showError("");
      try {
        const { client, session } = this.options.deps;
        await session.withSession((token) => client.renameVault(token, vault.vaultId, name));
        // The new name is worked into the list at hand, which saves loading it again.
        this.vaults = this.vaults.map((other) => (other.vaultId === vault.vaultId ? { ...other, name } : other));
        this.render();
      } catch (error) {
        this.fail(error, "Rename failed.");
        // Needed only after a failure, so that the typed name can be sent again. After success the
        // form is gone.
        save.disabled = false;
      }
    });
    row.replaceChildren(form);
    input.focus();
    input.select();
  }

  private remove({ vaultId, name }: VaultSummary): void {
    showConfirmModal({
      title: "Delete vault?",
      message: `Delete "${name}"? This cannot be undone.`,
      confirmLabel: "Delete",
      onConfirm: async () => {
        const { client, session } = this.options.deps;
        await session.withSession((token) => client.deleteVault(token, vaultId));
        // Not awaited, so the confirmation doesn't depend on the reload, whose failure shows in
        // the picker. If deleting fails, this isn't reached and the list stays as it was.
        void this.load();
      },
    });
  }

  private async connect(
    options: Exclude<VaultPickerOptions, { readonly mode: "manage" }>,
    { vaultId, name }: VaultSummary,
  ): Promise<void> {
    const { deps, onVaultConnected } = options;
    this.showError("");
    try {
      // Asked before the passphrase dialog opens, so nobody types a passphrase for a vault that
      // this folder can't take.
      await deps.assertCanConnectVault({ vaultId, name });
    } catch (error) {
      return this.fail(error, "Choose or create a different local folder for this server vault.");
    }
    openPassphraseModal({
      mode: "connect",
      subtitle: `Enter the passphrase for "${name}".`,
      // Returns what the dialog should do next, or undefined for nothing. The picker stays open
      // behind it until the folder is connected.
      onSubmit: async (passphrase) => {
        const answer = await deps.connectVault({ vaultId, name, passphrase });
        // Handed back as a function and not called here, so that this submit can end before
        // creating begins.
        if (answer === "new-vault") return () => void this.create(options);
        if (answer === "not-now") return undefined;
        this.shell.close();
        onVaultConnected?.(vaultId, name);
        return undefined;
      },
    });
  }

  /**
   * Reached from the footer button, from createNew on the handle, and from connecting when the
   * answer is "new-vault". The options come as a parameter because only their pick shape has the
   * flows.
   */
  async create(options: Exclude<VaultPickerOptions, { readonly mode: "manage" }>): Promise<void> {
    const { deps, onVaultConnected } = options;
    this.showError("");
    try {
      await deps.assertCanCreateVault();
    } catch (error) {
      return this.fail(error, "Choose or create a different local folder before creating a synced vault.");
    }
    // First the name, then the passphrase. Nothing is created until the second dialog is
    // submitted, so giving up in either leaves the account as it was.
    askForName((name) =>
      openPassphraseModal({
        mode: "create",
        subtitle: `Choose a passphrase to protect "${name}". Warning: losing this passphrase means losing your vault data.`,
        onSubmit: async (passphrase) => {
          const { vaultId } = await deps.createVault({ name, passphrase });
          // If creating throws, the picker stays open and nobody is told of a connection.
          this.shell.close();
          onVaultConnected?.(vaultId, name);
          return undefined;
        },
      }),
    );
  }
}

/**
 * Asks for a name and passes it on trimmed. Cancelling never calls onName.
 */
function askForName(onName: (name: string) => void): void {
  const shell = createModalShell({ testIdPrefix: "vault-name-modal" });
  shell.titleEl.textContent = "Name your new vault";
  const input = buildElement("input", {
    type: "text",
    class: "kit-input",
    placeholder: "e.g. Personal",
    maxlength: ACCOUNT_LIMITS.maxVaultNameLength,
    autocomplete: "off",
  });
  const form = createDialogForm({
    testId: "vault-name-modal",
    submitLabel: "Continue",
    content: [
      createField("Vault name", input, "It takes in everything that this folder holds. The folder stays where it is."),
    ],
    onSubmit: async () => {
      const name = input.value.trim();
      // Throwing keeps this dialog open, since the close below isn't reached. A name of mere
      // spaces counts as empty too.
      if (name === "") throw new Error("Enter a name for your vault.");
      // Closed before the name is passed on, so the passphrase dialog doesn't open on top of this
      // one.
      shell.close();
      onName(name);
    },
  });
  shell.body.append(form.element);
  shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), form.submit);
  // Comes last because an input can take the focus only once it is attached.
  input.focus();
}
