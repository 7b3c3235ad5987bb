/*
 * Builds the section for locking times and the password of locked notes. The section is returned
 * at once, and the row for biometrics is added later if the device supports it. Number fields
 * write straight to the locked notes settings, while the password and biometrics go through
 * functions of the shell.
 */
import { messageOf } from "../../shared/error-message";
import { createButton } from "../../ui/kit/controls";
import {
  createSettingsNumberInput,
  createSettingsRow,
  createSettingsSection,
  createSettingsSwitch,
  numberWriter,
} from "../../ui/kit/settings/controls";
import { showToast } from "../../ui/kit/toast";
import { getLockerBiometricUnlock } from "../../ui/shell/locked-notes/biometric-unlock";
import { changeLockerPassword } from "../../ui/shell/locked-notes/locked-notes-app";
import {
  getLockedNotesSettings,
  type LockedNotesSettings,
  MAX_BACKGROUND_MINUTES,
  MAX_IDLE_MINUTES,
  MIN_BACKGROUND_MINUTES,
  MIN_IDLE_MINUTES,
  setLockedNotesSettings,
} from "../../ui/shell/locked-notes/locked-notes-settings";

/** When this device closes its locked notes, and their password. */
export function createLockedNotesSection(): HTMLElement {
  // `key` names the setting and the row alike: `idleMinutes` is read, written and found as
  // `locked-notes-idleMinutes`. The range comes from the settings module, so that the field has
  // the same limits.
  const minutes = (
    key: "idleMinutes" | "backgroundMinutes",
    label: string,
    description: string,
    range: { readonly min: number; readonly max: number },
  ) => {
    const onChange = numberWriter(
      (value) => void setLockedNotesSettings({ [key]: value } as unknown as Partial<LockedNotesSettings>),
      () => getLockedNotesSettings()[key],
    );
    const input = createSettingsNumberInput(getLockedNotesSettings()[key], { ...range, label, onChange });
    return createSettingsRow(label, description, input, {
      id: `locked-notes-${key}`,
      keywords: "password encrypt private auto-lock timeout",
    });
  };
  const change = createButton({
    label: "Change password…",
    onClick: () => void changeLockerPassword(),
  });
  const section = createSettingsSection(
    "Locked notes",
    minutes("idleMinutes", "Lock after", "Minutes without a key or a touch.", {
      min: MIN_IDLE_MINUTES,
      max: MAX_IDLE_MINUTES,
    }),
    minutes("backgroundMinutes", "Lock in the background after", "Minutes with the window out of sight.", {
      min: MIN_BACKGROUND_MINUTES,
      max: MAX_BACKGROUND_MINUTES,
    }),
    createSettingsRow("Password", "One password opens all locked notes of this vault.", change, {
      id: "locked-notes-password",
      keywords: "encrypt private secret change",
    }),
  );
  // Not awaited, as the support check is asynchronous and the caller needs the element now.
  void addBiometricRow(section);
  return section;
}

async function addBiometricRow(section: HTMLElement): Promise<void> {
  const biometric = getLockerBiometricUnlock();
  if (!biometric || !(await biometric.isSupported())) return;
  const toggle = createSettingsSwitch(biometric.isEnabled(), async (isOn) => {
    try {
      // The switch already shows the new state while this runs, so a failure has to be undone by
      // hand.
      await (isOn ? biometric.enable() : biometric.disable());
    } catch (error) {
      // Setting `checked` from code fires no change event, so going back doesn't start the
      // opposite action.
      toggle.checked = !isOn;
      showToast({ message: messageOf(error) });
    }
  });
  section.querySelector(".settings-section-body")?.append(
    createSettingsRow("Unlock by fingerprint or face", "On this device, in place of the password.", toggle, {
      id: "locked-notes-biometric",
    }),
  );
}
