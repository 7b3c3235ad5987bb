/*
 * Builds a settings row that switches the storage backend of the Android vault, or gives null
 * where there is nothing to switch. The platform is checked before the Android modules are
 * imported, so elsewhere this doesn't load them. `destroy` ends the listening for status messages,
 * and whoever shows the row has to call it.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createSettingsRow } from "../../ui/kit/settings/controls";
import { getMobileShell } from "../../ui/platform/mobile/mobile-shell";

interface AndroidAccessRow {
  readonly element: HTMLElement;
  readonly destroy: () => void;
}

/** On Android: which way leads to the vault's files. Null elsewhere, and where there is only one. */
export async function createAndroidAccessRow(): Promise<AndroidAccessRow | null> {
  if (getMobileShell()?.platform !== "android") return null;
  const [{ androidAccess, changeAccess }, { androidVault }] = await Promise.all([
    import("../../ui/shell/android-access"),
    import("../../ui/shell/android-vault"),
  ]);
  const { binding, canEnableDirect } = await androidVault.bindings.getAndroidStorageAccessState();
  const isDirect = binding?.backend === "direct-shared";
  // With direct access on, the row stays even if it couldn't be enabled now, so that it can be
  // turned off.
  if (!isDirect && !canEnableDirect) return null;
  const status = buildElement("span", { class: "settings-hint", role: "status" });
  // A change without a message empties the hint.
  const destroy = androidVault.runtime.onChange(({ message = "" }) => {
    status.textContent = message;
  });
  const change = createButton({
    label: isDirect ? "Turn off" : "Turn on",
    small: true,
    onClick: () =>
      void changeAccess(() =>
        isDirect ? androidAccess.switchAndroidStorageBackend("saf") : androidAccess.enableAndroidDirectStorage(),
      ),
  });
  const element = createSettingsRow(
    "Direct access to the vault’s files",
    "Faster. Android asks whether Quimbel may manage files; it uses that for the vault’s folder only.",
    buildElement("div", null, status, " ", change),
    { id: "android-direct-access", keywords: "storage permission folder speed compatible" },
  );
  return { element, destroy };
}
