import { createMobilePluginGetter, getMobileShell } from "../../platform/mobile/mobile-shell";
import { EncryptedKeyValueStore } from "../../platform/secrets/encrypted-key-value-store";
import type { SecretStore } from "../../platform/secrets/secret-store";
import { MobileSecretStore, type SecureStoragePlugin } from "./mobile-secret-store";

const secureStorage = createMobilePluginGetter<SecureStoragePlugin>(
  "SecureStorage",
  "This app can't keep secrets on this phone.",
);

/** Where this device keeps its secrets: a phone has a storage for them, which is looked for when it is needed. */
export function chooseSecretStore(): SecretStore {
  if (!getMobileShell()) return openedAnew(new EncryptedKeyValueStore());
  return new MobileSecretStore({
    get: async (request) => secureStorage().get(request),
    set: async (request) => secureStorage().set(request),
    remove: async (request) => secureStorage().remove(request),
  });
}

/** The store remembers that it could not be opened. A disk that was full has room again long before the next start. */
function openedAnew(store: SecretStore & Pick<EncryptedKeyValueStore, "close">): SecretStore {
  const orClose = async <T>(work: Promise<T>): Promise<T> => {
    try {
      return await work;
    } catch (error) {
      await store.close();
      throw error;
    }
  };
  return {
    get: (key) => orClose(store.get(key)),
    put: (key, bytes) => orClose(store.put(key, bytes)),
    delete: (key) => orClose(store.delete(key)),
  };
}
