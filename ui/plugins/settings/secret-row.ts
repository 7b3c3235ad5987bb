/*
 * Builds the settings row for a secret and carries out what the person does there. The row learns
 * from `inspect` only whether a secret is present or corrupt, and `load` turns that into button
 * labels and a status text. Saving and removing both go through `whileBusy`, which locks the
 * controls, runs the work and loads again. The constructor subscribes to changes but doesn't load
 * by itself, so the first state shows once `load` has been called.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { ConfirmDialogOptions } from "../../kit/dialogs";
import { createSettingsRow, createSettingsStatus } from "../../kit/settings/controls";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginSecretStorageState } from "../../records/plugin-api/method-values";
import type { SecretSetting } from "../../records/plugin-api/settings";
import type { PluginSecretController } from "../services/secrets/secret-controller";
import type { SecretPresence } from "../services/secrets/secret-service";

export interface SecretRowPorts {
  readonly pluginId: string;
  readonly secrets: Pick<PluginSecretController, "inspect" | "getStorageState" | "put" | "remove" | "subscribe">;
  readonly confirm: (options: ConfirmDialogOptions) => Promise<boolean>;
  readonly signal: AbortSignal;
}

/** Where secrets are kept, for people. */
export const SECRET_PLACES: Readonly<Record<PluginSecretStorageState["mode"], string>> = {
  "synced-encrypted": "Secrets are encrypted and go with the vault to your other devices.",
  "device-local": "Secrets stay on this device.",
  unavailable: "Secrets can’t be kept here.",
};
const TOO_LARGE = "The secret is larger than the 16 KiB UTF-8 limit.";

/** A setting whose value is entered, replaced and removed, and never shown. */
export class SecretRow {
  readonly key: string;
  readonly elements: readonly HTMLElement[];
  /**
   * Tells the state of the secret, while `problem` tells what went wrong. They are apart so that a
   * new load can renew the state and leave a failed save readable.
   */
  private readonly status = createSettingsStatus();
  private readonly problem = createSettingsStatus();
  private readonly input = buildElement("input", {
    type: "password",
    class: "settings-input kit-input",
    autocomplete: "off",
    onKeydown: (event) => {
      if (event.key === "Enter") void this.save();
    },
  });
  private readonly saveButton = createButton({ label: "Add", small: true, onClick: () => void this.save() });
  private readonly removeButton = createButton({ label: "Remove", small: true, onClick: () => void this.remove() });
  /**
   * True for a corrupt secret too, so replacing one also asks first.
   */
  private isSet = false;
  /** It is the reason for what stands in `problem`. */
  private hasFailedToLoad = false;

  constructor(
    private readonly field: SecretSetting,
    private readonly ports: SecretRowPorts,
  ) {
    const { key, title, description = "" } = field;
    this.key = key;
    const control = buildElement(
      "div",
      { class: "plugin-setting-reference-control" },
      this.input,
      this.saveButton,
      this.removeButton,
    );
    // Hidden until a load finds something to remove.
    this.removeButton.hidden = true;
    this.problem.classList.add("plugin-setting-problem");
    this.elements = [createSettingsRow(title, description, control), this.status, this.problem];
    const { secrets, signal } = ports;
    // `subscribe` runs at once, and what it returns is the listener for the abort, so the
    // subscription ends with the signal.
    signal.addEventListener(
      "abort",
      secrets.subscribe(() => void this.load()),
    );
  }

  /**
   * Runs on each change the controller tells of and after each operation. When reading fails, the
   * labels and the status stay as they were and only `problem` changes.
   */
  async load(): Promise<void> {
    const { pluginId, secrets, signal } = this.ports;
    const presence = await secrets.inspect(pluginId, this.key).catch((error: unknown) => {
      this.fail(error, "loaded");
      this.hasFailedToLoad = true;
      return null;
    });
    // The signal may have been aborted during the wait, and then the row is left alone.
    if (!presence || signal.aborted) return;
    // Clears only a message that a failed load left. One from a failed save or removal has to
    // outlast the load that follows it in `whileBusy`.
    if (this.hasFailedToLoad) this.problem.textContent = "";
    this.hasFailedToLoad = false;
    const { present, corrupt } = presence;
    // With `present` false and `corrupt` true, the buttons read "Replace" and "Remove", so an
    // unreadable secret can still be got rid of.
    this.isSet = present || corrupt;
    this.saveButton.textContent = this.isSet ? "Replace" : "Add";
    this.removeButton.hidden = !this.isSet;
    this.status.textContent = describe(presence, SECRET_PLACES[secrets.getStorageState().mode]);
  }

  /**
   * Checks for an empty field, asks before replacing, and then stores the bytes. After the
   * question the field is emptied whatever the outcome, so a refused or failed save means entering
   * the secret again.
   */
  private async save(): Promise<void> {
    const { title } = this.field;
    this.problem.textContent = "";
    if (this.input.value === "") {
      this.problem.textContent = "Enter a secret value before saving.";
      return;
    }
    const isSure =
      !this.isSet ||
      (await this.ports.confirm({
        heading: `Replace ${title}?`,
        message: "The old one can’t be brought back.",
        confirmText: "Replace secret",
        cancelText: "Cancel",
        danger: true,
      }));
    // The field is read after the question is answered and before it is emptied. When the answer
    // is no, an empty text is encoded, so no bytes of the secret are made.
    const value = new TextEncoder().encode(isSure ? this.input.value : "");
    this.input.value = "";
    if (!isSure) return;
    try {
      // The limit counts UTF-8 bytes, not characters: "é" takes two.
      if (value.byteLength > PLUGIN_LIMITS.secretPlaintextBytes) this.problem.textContent = TOO_LARGE;
      else await this.whileBusy("saved", () => this.ports.secrets.put(this.ports.pluginId, this.key, value));
    } finally {
      // Wipes the bytes however the save ended. `whileBusy` is awaited above, so `put` has settled
      // by then and doesn't lose its input halfway.
      value.fill(0);
    }
  }

  private async remove(): Promise<void> {
    const { title } = this.field;
    const isSure = await this.ports.confirm({
      heading: `Remove ${title}?`,
      message: "It goes from this device and from your synced vault, and can’t be brought back.",
      confirmText: "Remove secret",
      cancelText: "Cancel",
      danger: true,
    });
    if (isSure) await this.whileBusy("removed", () => this.ports.secrets.remove(this.ports.pluginId, this.key));
  }

  /**
   * Doesn't reject when `work` does: the error becomes a message, and the controls are given back
   * either way. `verb` completes the sentence "The secret could not be …".
   */
  private async whileBusy(verb: string, work: () => Promise<void>): Promise<void> {
    const controls = [this.input, this.saveButton, this.removeButton];
    this.problem.textContent = "";
    // From here on, `problem` belongs to this operation, so the load below must not take its
    // message for an old one.
    this.hasFailedToLoad = false;
    for (const control of controls) control.disabled = true;
    try {
      await work();
    } catch (error) {
      this.fail(error, verb);
    }
    for (const control of controls) control.disabled = false;
    await this.load();
    // A disabled field can't take the focus, so this comes after the controls are enabled.
    this.input.focus();
  }

  /** No error tells anything of the value. */
  private fail(error: unknown, verb: string): void {
    const { code } = error as { readonly code?: string };
    this.problem.textContent =
      code === "plugin-secrets.plaintext-limit"
        ? TOO_LARGE
        : code === "workspace-unavailable"
          ? "Secret storage is unavailable until a personal vault is ready."
          : `The secret could not be ${verb}.`;
  }
}

/**
 * Corrupt and present together means that a usable secret exists here beside the unreadable one.
 * With corrupt alone, the place is left out and the text says what to do instead.
 */
function describe({ present, corrupt }: SecretPresence, place: string): string {
  if (corrupt && present) {
    return `The secret that came from another device can’t be opened. This device uses its own. ${place}`;
  }
  if (corrupt) return "The secret that came from another device can’t be opened. Enter it anew, or remove it.";
  return `${present ? "Secret is set." : "Secret is not set."} ${place}`;
}
