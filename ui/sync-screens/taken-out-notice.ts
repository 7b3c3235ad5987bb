import { messageOf } from "../../shared/error-message";
import { fileNameOf } from "../../shared/fs/paths";
import { compareText } from "../../shared/json/values";
import { createJoinedNotice } from "../kit/joined-notice";
import { showToast } from "../kit/toast";
import { getRecentVaults } from "../shell/vault-folder";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { readDeviceKey, TAKEN_OUT_KEY_PREFIX, writeDeviceKey } from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";

/** Files of a folder leave it one after the other. */
const TOGETHER_MS = 1000;

type TakenOut = readonly [path: string, folder: string];

const tellOfAll = createJoinedNotice((files: readonly TakenOut[]) => ({
  ...describeTakenOut(new Map(files)),
  ...wayThere(),
}));
const waiting: TakenOut[] = [];
let timer: ReturnType<typeof setTimeout> | undefined;

/** Says that a file isn't for those who have the same folder, and where it lies now. */
export function tellTakenOut(path: string, folder: string): void {
  waiting.push([path, folder]);
  clearTimeout(timer);
  timer = setTimeout(() => tellOfAll(...waiting.splice(0)), TOGETHER_MS);
}

/** The same of files that were put beside a shared folder just before a window opens that for the first time. */
export function tellTakenOutLater(files: ReadonlyMap<string, string>, vaultKey: string): void {
  if (files.size > 0) writeDeviceKey(localStorage, TAKEN_OUT_KEY_PREFIX + vaultKey, JSON.stringify([...files]));
}

/** To be called once the window has the folder open. */
export function tellTakenOutBefore(): void {
  const key = TAKEN_OUT_KEY_PREFIX + activeVaultKey();
  const stored = readDeviceKey(localStorage, key);
  if (stored === null) return;
  writeDeviceKey(localStorage, key, null);
  for (const [path, folder] of JSON.parse(stored) as readonly (readonly [string, string])[]) tellTakenOut(path, folder);
}

/** A window that shows what others share lists nothing else. */
function wayThere() {
  const vaults = getRecentVaults();
  const isHidden = getGlobalSyncHandle().workspaceStatus().kind === "shared-workspace";
  if (!vaults?.revealRecent || !isHidden) return {};
  const fail = (error: unknown) => showToast({ message: `Could not open the vault folder: ${messageOf(error)}` });
  const onClick = () => void vaults.revealRecent!(activeVaultKey()).catch(fail);
  return { action: { label: "Open vault in file explorer", onClick } };
}

export function describeTakenOut(files: ReadonlyMap<string, string>) {
  const paths = [...files.keys()].sort(compareText);
  const places = [...new Set(files.values())].map((folder) => `“${folder}”`).join(" and ");
  return paths.length === 1
    ? { message: `Your copy of “${fileNameOf(paths[0]!)}” goes to nobody else. It lies in ${places} now.` }
    : {
        message: `Your copies of ${paths.length.toLocaleString()} files go to nobody else. They lie in ${places} now.`,
        detail: { label: "Which?", text: paths.join("\n") },
      };
}
