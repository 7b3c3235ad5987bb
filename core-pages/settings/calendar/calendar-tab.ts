/*
 * Mounts the calendar section into the settings panel, and anew whenever the calendar manager
 * changes. The section and the sign-in are imported when the tab is mounted.
 */
import {
  currentCalendarManager,
  onCalendarManagerChange,
} from "../../../ui/calendar/views/planner/calendar-manager-port";
import { getDefaultServerUrl } from "../../../ui/sync/account/server-choice";
import type { MountedTab, SettingsTabContent } from "../tab";

export const calendarTab: SettingsTabContent = {
  async mount(panel, page) {
    const [{ mountCalendarSection }, { createCalendarOAuthCoordinator }, { createCalendarOAuthPopupAdapter }] =
      await Promise.all([import("./calendar-section"), import("./sign-in"), import("./sign-in-popup")]);
    let section: MountedTab | null = null;
    const show = () => {
      // The old section goes first, since both use the same panel.
      section?.destroy?.();
      const manager = currentCalendarManager();
      const server = getDefaultServerUrl();
      // Without a coordinator, the sign-in buttons of the provider cards stay disabled.
      const coordinator =
        manager && server !== ""
          ? createCalendarOAuthCoordinator({
              manager,
              adapter: createCalendarOAuthPopupAdapter(),
              expectedAccountServerOrigin: server,
            })
          : null;
      section = mountCalendarSection(panel, { manager, coordinator, openSync: () => page.openTab("sync") });
    };
    const stopListening = onCalendarManagerChange(show);
    show();
    return {
      destroy() {
        // Listening ends first, so that no later change mounts a section again.
        stopListening();
        section?.destroy?.();
      },
    };
  },
};
