/** Channels between this folder's own two halves: the host's and the script injected into the page. */
export const PLATFORM_CHANNELS = Object.freeze({
  /** Page to host: the window moved, changed its size, or won or lost the focus. */
  windowChanged: "platform:window-changed",
  /** Page to host: the page asks for a new window, with an address and a frame name. */
  openWindow: "platform:open-window",
  /** Page to host: the user pressed the keys that end the application. */
  quit: "platform:quit",
  /** Page to host: the menus as they stand now. */
  menu: "platform:menu",
  runMenuItem: "platform:run-menu-item",
  /** Host to page. */
  notify: "platform:notify",
  closeNotification: "platform:close-notification",
  notificationClicked: "platform:notification-clicked",
} as const);

export interface MenuEntry {
  /** Names the item when it is chosen; absent on a separator. */
  readonly id?: number;
  readonly label?: string;
  readonly keys?: string;
  readonly enabled?: boolean;
}

export interface MenuSection {
  readonly label: string;
  readonly entries: readonly MenuEntry[];
}
