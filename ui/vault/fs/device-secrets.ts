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
  if (!getMobileShell()) return new EncryptedKeyValueStore();
  return new MobileSecretStore({
    get: async (request) => secureStorage().get(request),
    set: async (request) => secureStorage().set(request),
    remove: async (request) => secureStorage().remove(request),
  });
}
