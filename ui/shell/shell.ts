import { createEmptyState, createIconButton } from "./kit/controls";
import { openMenu } from "./kit/menu";
import { readStoredTheme, switchTheme, THEME_PRESETS } from "./kit/theme-presets";
import { installTooltips } from "./kit/tooltip";
import { startupProgress } from "./startup/startup-progress";
import "./shell.css";

/** Settles when the workspace can be used. */
export const shellReady: Promise<void> = openShell();

async function openShell(): Promise<void> {
  startupProgress.stage("workspace");
  installTooltips();
  document.getElementById("icon-sidebar")?.replaceChildren(createThemeButton());
  document.getElementById("workspace")?.replaceChildren(
    createEmptyState({
      icon: "note",
      title: "Nothing is open",
      text: "Notes, tasks and drawings open here, each a plain file in a folder of your own.",
    }),
  );
  startupProgress.milestone("workspace-visible");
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
