/*
 * Builds the settings section for updates from three answers of the host: the app's info, the
 * update state and the stored choice about automatic downloads. It ends in one of three ways:
 * nothing at all, a card saying that the settings can't be loaded, or the full section. In the
 * last case `show` draws the first state and then each one that the host reports, until `destroy`
 * ends the listening and removes the section.
 */
import type { AppInfo } from "../../../shared/bridge/app-info";
import type { UpdateState, UpdatesBridge } from "../../../shared/bridge/updates";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsStatus,
  createSettingsSwitch,
} from "../../kit/settings/controls";

export interface UpdatesSectionPorts {
  readonly updates: UpdatesBridge;
  readonly appInfo: { get(): Promise<AppInfo> };
}

/** Appends the settings of updates, or nothing where the host has no service for them. */
export async function renderUpdatesSection(
  container: HTMLElement,
  { updates, appInfo }: UpdatesSectionPorts,
): Promise<{ destroy(): void }> {
  const info = await appInfo.get().catch(() => null);
  // Only a host that answers and names no service gets nothing. One that fails to answer goes on
  // to the card below.
  if (info && !info.hasUpdates) return { destroy() {} };
  // One failed answer is enough to make both null, so the section is never drawn from half of its
  // values.
  const present = await Promise.all([updates.getState(), updates.getAutoDownload()]).catch(() => null);
  if (!info || !present) {
    const card = buildElement(
      "div",
      { class: "settings-info-card", role: "status" },
      buildElement("strong", { text: "Updates unavailable" }),
      buildElement("span", {
        text: "Desktop update settings could not be loaded. Leave Settings and try again.",
      }),
    );
    container.append(card);
    return { destroy: () => card.remove() };
  }
  const { version, platform } = info;
  const [state, isAutomatic] = present;
  const isMac = platform === "darwin";
  const status = createSettingsStatus();
  // On macOS the switch is shown off and stays disabled, whatever the host has stored.
  const automatic = createSettingsSwitch(isAutomatic && !isMac, async (enabled) => {
    automatic.disabled = true;
    // The switch takes the value that the host answers with. If storing fails, it goes back:
    // turning it off passes false, so `!enabled` checks it again.
    automatic.checked = await updates.setAutoDownload(enabled).catch(() => !enabled);
    automatic.disabled = isMac;
  });
  automatic.disabled = isMac;
  const check = createButton({
    label: "Check now",
    onClick: () =>
      updates.check().catch(() => {
        status.textContent = "The update check failed.";
        // A state of "checking" may have disabled the button. After a failed call, no other state
        // needs to follow that would enable it.
        check.disabled = false;
      }),
  });
  const show = (next: UpdateState) => {
    check.disabled = next.status === "checking";
    status.textContent = describe(next);
  };
  const section = createSettingsSection(
    "Updates",
    createSettingsRow(
      "Current version",
      "The installed desktop app version.",
      buildElement("span", { class: "settings-update-version", text: version }),
      { id: "desktop-update-version", keywords: "about app version" },
    ),
    createSettingsRow(
      "Automatically download updates",
      isMac
        ? "Unavailable on macOS: unsigned builds must be downloaded and installed manually."
        : "Download a new version in the background, then ask before restarting.",
      automatic,
      { id: "desktop-auto-download", keywords: "automatic updater background" },
    ),
    createSettingsRow("Check for updates", "Look for a newer desktop release now.", check, {
      id: "desktop-check-updates",
      keywords: "updater latest release",
    }),
    status,
  );
  show(state);
  const stop = updates.onState(show);
  container.append(section);
  return {
    destroy() {
      stop();
      section.remove();
    },
  };
}

/**
 * A check that nobody asked for ends in an empty text, both when it finds nothing and when it
 * fails.
 */
function describe(state: UpdateState): string {
  switch (state.status) {
    case "checking":
      return "Checking…";
    case "downloading":
      return `Downloading… ${Math.round(state.percent)}%`;
    case "ready":
      return `Version ${state.version} is ready to restart.`;
    case "available":
      return `Version ${state.version} is available.`;
    case "none":
      return state.manual ? "You're up to date." : "";
    case "error":
      return state.manual ? "The update check failed." : "";
  }
}
