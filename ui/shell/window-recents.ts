import { windowTexts } from "../platform/device-texts";
import { activeVaultKey } from "../vault/startup/page-vault";
import { RecentItems } from "./workspace-renderer/recent-items";

/** What was opened last in each vault. */
export const recentItems = new RecentItems({ store: windowTexts, vaultKey: activeVaultKey });
