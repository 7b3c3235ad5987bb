/*
 * Shows a browser notification for each notify message of the host and sends a click on it back
 * under the same id.
 */
import type { BridgeTransport } from "../../shared/bridge/transport";
import { PLATFORM_CHANNELS } from "./platform-channels";

/** Shows the host's notifications as the page's own. */
export function installNotifications(transport: BridgeTransport): void {
  const shown = new Map<unknown, Notification>();
  transport.on(PLATFORM_CHANNELS.notify, (id, title, body) => {
    const notification = new Notification(String(title), { body: String(body) });
    shown.set(id, notification);
    notification.onclick = () => transport.send(PLATFORM_CHANNELS.notificationClicked, id);
    notification.onclose = () => shown.delete(id);
  });
  // An id that was never shown, or whose notification has closed, is passed over.
  transport.on(PLATFORM_CHANNELS.closeNotification, (id) => shown.get(id)?.close());
}
