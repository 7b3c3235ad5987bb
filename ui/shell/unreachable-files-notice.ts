import type { ToastOptions } from "../kit/toast";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../vault/startup/device-keys";

/** A vault is listed folder by folder. One message tells of all that is found. */
const SETTLE_MS = 2000;
const MAX_NAMED = 20;
/** Whoever has been told of so many hears of no more. */
const MAX_REMEMBERED = 1000;

const REASONS = {
  name: {
    toldKey: "quimbel:unreachable-files:",
    one: "isn't shown, because its name can't be read. Another program can rename it.",
    many: "files or folders aren't shown, because their names can't be read. Another program can rename them.",
  },
  double: {
    toldKey: "quimbel:doubled-names:",
    one: "isn't shown, because another file there has the same name, written with other characters. Another program can rename it.",
    many: "files or folders aren't shown, because others have the same names, written with other characters. Another program can rename them.",
  },
  link: {
    toldKey: "quimbel:left-out-links:",
    one: "isn't shown, because it is a link to another place. To have it here, move what it leads to into the vault.",
    many: "files or folders aren't shown, because they are links to other places. To have them here, move what they lead to into the vault.",
  },
  cloud: {
    toldKey: "quimbel:files-in-cloud:",
    one: "isn't shown, because a cloud service has it, but not this device. Download it in your file manager to have it here.",
    many: "files aren't shown, because a cloud service has them, but not this device. Download them in your file manager to have them here.",
  },
};

export interface UnreachableFilesPorts {
  readonly store: DeviceStore;
  /** Tells the vaults of this device apart. */
  readonly vaultKey: () => string;
  showToast(options: ToastOptions): void;
}

/**
 * Says once of each file that it isn't shown, because no path leads to its name, it is a link or its content lies
 * elsewhere. The answer is told which there are.
 */
export function createUnreachableFilesNotice(
  ports: UnreachableFilesPorts,
): (paths: readonly string[], why?: keyof typeof REASONS) => void {
  const found = {
    name: new Set<string>(),
    double: new Set<string>(),
    link: new Set<string>(),
    cloud: new Set<string>(),
  };
  let timer: ReturnType<typeof setTimeout> | undefined;

  const tell = (why: keyof typeof REASONS) => {
    const { toldKey, one, many } = REASONS[why];
    const key = `${toldKey}${ports.vaultKey()}`;
    const told = new Set(readDeviceKey(ports.store, key)?.split("\n"));
    const paths = told.size < MAX_REMEMBERED ? [...found[why]].filter((path) => !told.has(path)) : [];
    found[why].clear();
    if (paths.length === 0) return;
    const isOne = paths.length === 1;
    const more = paths.length - MAX_NAMED;
    const named = [...paths.slice(0, MAX_NAMED), ...(more > 0 ? [`…and ${more.toLocaleString()} more`] : [])];
    ports.showToast({
      message: isOne ? `“${paths[0]}” ${one}` : `${paths.length.toLocaleString()} ${many}`,
      ...(!isOne && { detail: { label: "Which ones?", text: named.join("\n") } }),
      duration: 0,
    });
    writeDeviceKey(ports.store, key, [...told, ...paths].slice(0, MAX_REMEMBERED).join("\n"));
  };
  return (paths, why = "name") => {
    for (const path of paths) found[why].add(path);
    clearTimeout(timer);
    timer = setTimeout(() => {
      tell("name");
      tell("double");
      tell("link");
      tell("cloud");
    }, SETTLE_MS);
  };
}
