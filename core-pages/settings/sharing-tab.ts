import type { SettingsTabContent } from "./tab";

export const sharingTab: SettingsTabContent = {
  failure: { title: "Sharing is not available", text: "Ensure the app is loaded correctly and try again." },
  async mount(panel, page) {
    const [{ mountSharingSection }, sharing] = await Promise.all([
      import("../../ui/sync/screens/share/sharing-section"),
      import("../../ui/sync/sharing-entry"),
    ]);
    const section = mountSharingSection(panel, {
      invites: sharing.openInvites(),
      openOwned: sharing.openOwnedFolders,
      followHealth: sharing.followShareHealth,
      openSyncSettings: () => page.openTab("sync"),
    });
    return { navigate: section.look, destroy: section.destroy };
  },
};
