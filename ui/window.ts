import * as windowPlugins from "./plugins/window-plugins";
import { provideWindowPlugins } from "./shell/plugins-port";
import { shellReady } from "./shell/shell";
import { provideSyncScreens } from "./sync/sync-screens-port";

// The window's frame asks for these without knowing them. It opens in a later turn than this.
provideWindowPlugins(windowPlugins);
provideSyncScreens({
  loadSync: () => import("./sync-screens/sync-entry"),
  loadSharing: () => import("./sync-screens/sharing-entry"),
  loadOpenShare: () => import("./sync-screens/open-share"),
});

export { shellReady };
