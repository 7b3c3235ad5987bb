import { folderInVault } from "../../../../shared/fs/paths";
import { INBOX_SETTING } from "../../settings/folder-settings";
import { DEFAULT_INBOX_FOLDER } from "../../settings/limits";
import type { DataLayerInternals } from "../internals";

/** The folder that somebody has chosen in Settings. */
export function folderSetting({ deps }: DataLayerInternals, key: string): string | null {
  return folderInVault(deps.settings?.get(key));
}

/** Where whatever the person captures is collected. */
export function inboxFolder(data: DataLayerInternals): string {
  return folderSetting(data, INBOX_SETTING) ?? DEFAULT_INBOX_FOLDER;
}
