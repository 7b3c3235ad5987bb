/*
 * Fills the sharing tab with a section bound to the account client that is current at mounting.
 * Each later navigation asks for the client again: the same one merely makes the section look
 * again, while another one replaces the whole section.
 */
import type { SettingsTabContent } from "./tab";

export const sharingTab: SettingsTabContent = {
  failure: { title: "Sharing is not available", text: "Ensure the app is loaded correctly and try again." },
  async mount(panel, page) {
    const [{ mountSharingSection }, sharing] = await Promise.all([
      import("../../ui/sync-screens/share/sharing-section"),
      import("../../ui/sync-screens/sharing-entry"),
    ]);
    let invites = sharing.openInvites();
    const mount = () =>
      mountSharingSection(panel, {
        invites,
        openOwned: sharing.openOwnedFolders,
        followHealth: sharing.followShareHealth,
        openSyncSettings: () => page.openTab("sync"),
      });
    // Reassigned on a change of server, so destroy below reaches the section now shown.
    let section = mount();
    return {
      navigate() {
        const now = sharing.openInvites();
        if (now.client === invites.client) return section.look();
        // Somebody has chosen another account server since.
        invites = now;
        section.destroy();
        panel.replaceChildren();
        section = mount();
      },
      destroy: () => section.destroy(),
    };
  },
};
