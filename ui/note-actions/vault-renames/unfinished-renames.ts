import { asPlainObject } from "../../../shared/json/values";
import {
  type DeviceStore,
  PROPERTY_RENAMES_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../vault/startup/device-keys";
import { activeVaultKey } from "../../vault/startup/page-vault";

/** The renames that left notes with the old key of a property: the new key by the old one. */
export type UnfinishedRenames = Pick<Map<string, string>, "get" | "delete"> & {
  set(from: string, to: string): unknown;
};

/** Those of the open vault. Whoever stops a rename, or loses power during one, can go on with it another day. */
export function keptRenames(store: DeviceStore): UnfinishedRenames {
  const key = PROPERTY_RENAMES_KEY_PREFIX + activeVaultKey();
  const read = () => {
    try {
      return new Map(Object.entries(asPlainObject(JSON.parse(readDeviceKey(store, key) ?? "null"))));
    } catch {
      return new Map<string, unknown>();
    }
  };
  const write = (renames: ReadonlyMap<string, unknown>) =>
    writeDeviceKey(store, key, renames.size > 0 ? JSON.stringify(Object.fromEntries(renames)) : null);
  return {
    get(from) {
      const to = read().get(from);
      return typeof to === "string" ? to : undefined;
    },
    set: (from, to) => write(read().set(from, to)),
    delete(from) {
      const renames = read();
      const isKnown = renames.delete(from);
      if (isKnown) write(renames);
      return isKnown;
    },
  };
}
