import { ACTIVE_VAULT_KEY, type DeviceStore, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";
import type { ToastOptions } from "./kit/toast";

/** A vault is listed folder by folder. One message tells of all that is found. */
const SETTLE_MS = 2000;

export interface UnreachableFilesPorts {
  readonly store: DeviceStore;
  showToast(options: ToastOptions): void;
}

/** Says once of each file that it isn't shown because its name isn't text. The answer is told which there are. */
export function createUnreachableFilesNotice(ports: UnreachableFilesPorts): (paths: readonly string[]) => void {
  const found = new Set<string>();

  const tell = () => {
    const key = `quimbel:unreachable-files:${readDeviceKey(ports.store, ACTIVE_VAULT_KEY)}`;
    const told = readDeviceKey(ports.store, key)?.split("\n") ?? [];
    const paths = [...found].filter((path) => !told.includes(path));
    found.clear();
    if (paths.length === 0) return;
    const isOne = paths.length === 1;
    ports.showToast({
      message: isOne
        ? `“${paths[0]}” isn't shown, because its name can't be read. Another program can rename it.`
        : `${paths.length} files or folders aren't shown, because their names can't be read. Another program can rename them.`,
      ...(!isOne && { detail: { label: "Which ones?", text: paths.join("\n") } }),
      duration: 0,
    });
    writeDeviceKey(ports.store, key, [...told, ...paths].join("\n"));
  };
  return (paths) => {
    if (found.size === 0) setTimeout(tell, SETTLE_MS);
    for (const path of paths) found.add(path);
  };
}
