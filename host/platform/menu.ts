/*
 * Keeps the menus that the application sets and serves them to the page over two channels. One
 * channel describes the menus with a number for each item that is no separator; the other takes
 * such a number back and runs the item. Items either carry their own click handler or name a role,
 * whose label, shortcut text and action come from a table built for the platform. Many roles work
 * by pressing keys in the current window.
 */
import type { BrowserWindow, KeyChord } from "./browser-window";
import { type MenuSection, PLATFORM_CHANNELS } from "./platform-channels";
import type { ApplicationMenu, HostChannels, Menu, MenuItem, MenuRole } from "./ports";

interface Role {
  readonly label: string;
  readonly keys?: string;
  run(window: BrowserWindow): Promise<void> | void;
}

/** Holds the application's menus, which the page draws, and does what their items say. */
export function createApplicationMenu(
  channels: HostChannels,
  currentWindow: () => BrowserWindow | null,
  platform: string = process.platform,
): ApplicationMenu {
  const roles = createRoles(platform === "darwin");
  let menus: readonly Menu[] = [];
  const items = () => menus.flatMap((menu) => menu.items);

  channels.handle(PLATFORM_CHANNELS.menu, (): MenuSection[] => {
    // An id is the item's position across the menus laid end to end, separators included: after a
    // menu of three items, the next one starts at 3. It holds until `set` replaces the menus.
    const ids = new Map(items().map((item, id) => [item, id]));
    return menus.map(({ label, items }) => ({
      label,
      entries: items.map((item) => {
        // An entry without a label is what the page draws as a separator.
        if ("separator" in item) return {};
        const id = ids.get(item) ?? -1;
        if (!("role" in item)) return { id, label: item.label, enabled: item.enabled };
        const { label, keys } = roles[item.role];
        return { id, label, enabled: true, ...(keys && { keys }) };
      }),
    }));
  });
  channels.handle(PLATFORM_CHANNELS.runMenuItem, async (_event, id) => {
    const item: MenuItem | undefined = items()[Number(id)];
    const window = currentWindow();
    // A number that matches nothing ends here. An item's own click needs no window, but a role
    // does.
    if (!item || "separator" in item) return;
    if (!("role" in item)) item.click();
    else if (window) await roles[item.role].run(window);
  });
  return {
    set(next) {
      menus = next;
    },
  };
}

function createRoles(mac: boolean): Readonly<Record<MenuRole, Role>> {
  // Modifiers add up: 4 for Command or 2 for Ctrl, and Redo adds 8 for Shift, which makes 12 or
  // 10.
  const accelerator = mac ? 4 : 2;
  const name = (key: string, shift = false) =>
    mac ? `${shift ? "⇧" : ""}⌘${key}` : `Ctrl+${shift ? "Shift+" : ""}${key}`;
  // Expects one capital letter, whose character code doubles as the key code: "Z" gives key "z",
  // code "KeyZ" and 90.
  const letter = (key: string, command: string): KeyChord => ({
    key: key.toLowerCase(),
    code: `Key${key}`,
    keyCode: key.charCodeAt(0),
    modifiers: accelerator,
    command,
  });
  const edit = (label: string, key: string, command: string): Role => ({
    label,
    keys: name(key),
    run: (window) => window.pressKeys(letter(key, command)),
  });
  const zoom = (label: string, key: string, code: string, keyCode: number): Role => ({
    label,
    keys: name(key),
    run: (window) => window.pressKeys({ key, code, keyCode, modifiers: accelerator }),
  });
  // Zoom In shows "+" as its shortcut but presses the "=" key.
  return {
    quit: { label: "Quit", keys: name("Q"), run: (window) => window.requestClose() },
    undo: edit("Undo", "Z", "undo"),
    redo: {
      label: "Redo",
      keys: name("Z", true),
      run: (window) => window.pressKeys({ ...letter("Z", "redo"), key: "Z", modifiers: accelerator + 8 }),
    },
    cut: edit("Cut", "X", "cut"),
    copy: edit("Copy", "C", "copy"),
    paste: edit("Paste", "V", "paste"),
    selectAll: edit("Select All", "A", "selectAll"),
    reload: { label: "Reload", keys: name("R"), run: (window) => window.reload(false) },
    forceReload: { label: "Force Reload", keys: name("R", true), run: (window) => window.reload(true) },
    resetZoom: zoom("Actual Size", "0", "Digit0", 48),
    zoomIn: { ...zoom("Zoom In", "=", "Equal", 187), keys: name("+") },
    zoomOut: zoom("Zoom Out", "-", "Minus", 189),
    fullScreen: {
      label: "Toggle Full Screen",
      keys: mac ? "⌃⌘F" : "F11",
      run: (window) => window.toggleFullScreen(),
    },
    minimize: { label: "Minimize", run: (window) => window.minimize() },
    close: { label: "Close", run: (window) => window.requestClose() },
  };
}
