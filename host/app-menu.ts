/*
 * Puts together the application's menu bar and hands it to the platform in one `set` call. Edit,
 * View and Window are the same on each system, while the first menu and Help depend on whether it
 * is macOS. Items with a `role` name a standard action, and those with a `click` call the
 * developer tools, the shell or the update callback.
 */
import type { FileLogger } from "./file-logger";
import type { ApplicationMenu, DeveloperTools, Menu, MenuItem, Shell } from "./platform/ports";

export interface AppMenuOptions {
  readonly menu: ApplicationMenu;
  readonly developerTools: DeveloperTools;
  readonly shell: Shell;
  readonly logger: FileLogger;
  /** Given only where an update service exists. */
  readonly onCheckForUpdates?: () => void;
  readonly platform?: string;
}

const SEPARATOR = { separator: true } as const;

const EDIT_MENU: Menu = {
  label: "Edit",
  items: [
    { role: "undo" },
    { role: "redo" },
    SEPARATOR,
    { role: "cut" },
    { role: "copy" },
    { role: "paste" },
    SEPARATOR,
    { role: "selectAll" },
  ],
};

const VIEW_MENU: Menu = {
  label: "View",
  items: [
    { role: "reload" },
    { role: "forceReload" },
    SEPARATOR,
    { role: "resetZoom" },
    { role: "zoomIn" },
    { role: "zoomOut" },
    SEPARATOR,
    { role: "fullScreen" },
  ],
};

const WINDOW_MENU: Menu = { label: "Window", items: [{ role: "minimize" }, { role: "close" }] };

export function installAppMenu(options: AppMenuOptions): void {
  const { menu, developerTools, shell, logger, onCheckForUpdates, platform = process.platform } = options;
  // One item for two places: macOS has it in the first menu, other systems at the top of Help.
  // Without a callback it stays visible but disabled.
  const checkForUpdates: MenuItem = {
    label: "Check for Updates…",
    enabled: onCheckForUpdates !== undefined,
    click: () => onCheckForUpdates?.(),
  };
  // The part of Help that is the same on each system.
  const help: readonly MenuItem[] = [
    { label: "Toggle Developer Tools", enabled: true, click: () => void developerTools.toggle() },
    {
      label: "Open Logs Folder",
      enabled: true,
      click: async () => {
        // `openPath` answers with a text, and one that isn't empty means that the folder didn't
        // open. That is only logged, and the user sees no message.
        if (await shell.openPath(logger.directory)) logger.warn("open_logs_folder_failed");
      },
    },
  ];
  // Decides two things below: the first menu, and whether Help begins with the update item and a
  // separator.
  const mac = platform === "darwin";
  menu.set([
    // On macOS the system's own bar still belongs to the browser, which brings Hide and Services itself.
    mac
      ? { label: "Quimbel", items: [checkForUpdates, SEPARATOR, { role: "quit" }] }
      : { label: "File", items: [{ role: "quit" }] },
    EDIT_MENU,
    VIEW_MENU,
    WINDOW_MENU,
    { label: "Help", items: mac ? help : [checkForUpdates, SEPARATOR, ...help] },
  ]);
}
