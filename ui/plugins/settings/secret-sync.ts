/*
 * Mounts a section with one switch that turns the syncing of plug-in secrets on and off. `show`
 * draws what the storage reports, at the start and on each change, while `change` asks for the
 * other mode and then has `show` draw the outcome. They share `isChanging`, which keeps reports
 * that arrive meanwhile from overwriting the progress text.
 */
import { buildElement } from "../../kit/build-element";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsStatus,
  createSettingsSwitch,
} from "../../kit/settings/controls";
import type { PluginSecretStorageState } from "../../records/plugin-api/method-values";
import type { PluginSecretController } from "../services/secrets/secret-controller";
import { SECRET_PLACES } from "./secret-row";

export type SyncedSecrets = Pick<
  PluginSecretController,
  "hasDeclarations" | "getStorageState" | "setSyncEnabled" | "subscribe"
>;

/** Lets the person keep the secrets of plug-ins on this device. Shows nothing where no plug-in has any. */
export function mountPluginSecretSync(container: HTMLElement, secrets: SyncedSecrets): { destroy(): void } {
  const status = createSettingsStatus();
  const name = "Sync plugin secrets";
  let isChanging = false;
  const toggle = createSettingsSwitch(true, (on) => void change(on));
  const section = createSettingsSection(
    "Plugin secrets",
    createSettingsRow(
      name,
      "Your other devices get them, end-to-end encrypted. Without it, they stay on this device; what is in the vault already stays there, encrypted.",
      toggle,
      { id: "sync-plugin-secrets", keywords: "plugin password token key" },
    ),
    status,
  );
  const show = () => {
    if (isChanging) return;
    const state = secrets.getStorageState();
    // Asked anew each time, so the section can appear or go when the declarations change.
    section.hidden = !secrets.hasDeclarations();
    toggle.checked = state.syncEnabled;
    toggle.disabled = !state.available;
    status.textContent = describe(state);
  };
  const change = async (on: boolean) => {
    isChanging = true;
    toggle.disabled = true;
    status.textContent = on
      ? "Enabling encrypted plugin secret sync…"
      : "Copying usable values to this device before opting out…";
    // A rejection becomes a text here, so the lines below run in both cases and the switch doesn't
    // stay locked.
    const failure = await secrets.setSyncEnabled(on).then(
      () => null,
      () => "Plugin secret storage mode could not be changed.",
    );
    // Has to come before `show`, which otherwise returns at once. `show` then sets the switch to
    // the stored state, so it moves back if nothing was changed.
    isChanging = false;
    show();
    // `show` writes the status too, so the failure is put in after it.
    if (failure !== null) status.textContent = failure;
  };
  const stopListening = secrets.subscribe(show);
  show();
  const host = buildElement("div", { class: "settings-sections" }, section);
  container.append(host);
  return {
    destroy() {
      stopListening();
      host.remove();
    },
  };
}

function describe({ mode, syncEnabled }: PluginSecretStorageState): string {
  // Sync can be on while the mode is still "device-local". The general text for that mode would
  // hide that this is meant to change.
  if (mode === "device-local" && syncEnabled) return "Secrets stay on this device until its vault syncs.";
  return SECRET_PLACES[mode];
}
