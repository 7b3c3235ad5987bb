import { ONBOARDING_CHOICE_KEY, readDeviceKey } from "../vault/startup/device-keys";
import { VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
import { isDesktop, startDesktopPlatform } from "./desktop";
import { createIconButton } from "./kit/controls";
import { openMenu } from "./kit/menu";
import { readStoredTheme, switchTheme, THEME_PRESETS } from "./kit/theme-presets";
import { installTooltips } from "./kit/tooltip";
import { startupProgress } from "./startup/startup-progress";
import { activeVaultKey, windowVault } from "./window-vault";
import { builtPages, loadBuildManifest, loadCorePageModule } from "./workspace-renderer/page-loader";
import { CORE_PAGES } from "./workspace-renderer/records/core-pages";
import { workspaceState } from "./workspace-renderer/records/workspace-state";
import { initWorkspaceRenderer } from "./workspace-renderer/workspace-renderer";
import { workspaceVault } from "./workspace-vault";
import "./shell.css";

/** Settles when the workspace can be used. */
export const shellReady: Promise<void> = openShell();

async function openShell(): Promise<void> {
  startupProgress.stage("shell");
  installTooltips();
  document.getElementById("icon-sidebar")?.replaceChildren(createThemeButton());
  if (isDesktop()) {
    startupProgress.stage("platform");
    await startDesktopPlatform();
  }
  await initVaultData();
  await openWorkspace();
}

async function initVaultData(): Promise<void> {
  const { vaultReady } = await windowVault.initVaultData();
  workspaceState.vaultReady = vaultReady;
}

async function openWorkspace(): Promise<void> {
  startupProgress.stage("workspace");
  workspaceState.pages = builtPages(CORE_PAGES, await loadBuildManifest());
  const workspace = initWorkspaceRenderer(document.getElementById("workspace")!, {
    store: localStorage,
    vaultKey: activeVaultKey,
    loadPage: loadCorePageModule,
    vault: workspaceVault,
  });
  startupProgress.milestone("workspace-visible");
  let opening: Promise<void> | null = null;
  window.addEventListener(VAULT_FOLDER_CHANGED, () => {
    opening ??= initVaultData().finally(() => {
      opening = null;
    });
  });
  if (!workspaceState.vaultReady && readDeviceKey(localStorage, ONBOARDING_CHOICE_KEY) === null) {
    workspace.openInActiveLeaf("welcome");
    const done = async () => {
      await opening;
      workspace.openInActiveLeaf("notes");
    };
    window.addEventListener("quimbel:welcome-complete", done, { once: true });
  }
  await workspace.visiblePagesMounted;
}

function createThemeButton(): HTMLElement {
  const button = createIconButton({ label: "Theme", icon: "theme", onClick: openThemeMenu });
  button.classList.add("sidebar-icon");
  button.setAttribute("aria-haspopup", "menu");
  return button;

  function openThemeMenu(): void {
    const current = readStoredTheme();
    const entries = THEME_PRESETS.map(({ id, label }) => ({
      label,
      checked: id === current,
      onSelect: () => void switchTheme(id),
    }));
    openMenu({ anchor: button, label: "Theme", entries });
  }
}
