import { PLATFORM_CHANNELS } from "./platform-channels";
import type { AppWindow, HostChannels, Notifier } from "./ports";
import type { RunProgram } from "./run-program";

/**
 * Shows notifications through the window's page, which the system knows as an application. On macOS the host
 * outlives its window; notifications then go through the system's script runner, and a click does nothing.
 */
export function createNotifier(
  channels: HostChannels,
  currentWindow: () => AppWindow | null,
  run: RunProgram,
  platform: string = process.platform,
): Notifier {
  const clicks = new Map<number, () => void>();
  let lastId = 0;
  channels.on(PLATFORM_CHANNELS.notificationClicked, (_event, id) => clicks.get(Number(id))?.());
  const hasWindow = () => currentWindow()?.contents.isDestroyed() === false;
  return {
    isSupported: () => hasWindow() || platform === "darwin",
    show({ title, body, onClick }) {
      if (!hasWindow()) {
        const script = "on run argv\ndisplay notification (item 3 of argv) with title (item 2 of argv)\nend run";
        // Options end at the first word that is none. A title that began with "-e" would be run.
        run("osascript", ["-e", script, "notification", title, body]).catch(() => {});
        return { close() {} };
      }
      const id = ++lastId;
      clicks.set(id, onClick);
      currentWindow()?.contents.send(PLATFORM_CHANNELS.notify, id, title, body);
      return {
        close() {
          clicks.delete(id);
          currentWindow()?.contents.send(PLATFORM_CHANNELS.closeNotification, id);
        },
      };
    },
  };
}
