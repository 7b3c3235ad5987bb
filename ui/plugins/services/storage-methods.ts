import { HOST_STORAGE_PREFIX } from "../../records/plugin-services/storage-document";
import type { StorageArea } from "../contracts/sessions";
import { pluginError } from "./errors";
import type { PluginService } from "./service-context";

/** What a plug-in keeps for itself, and the settings that people give it. */
export const storageService: PluginService = ({ activation, storage: session, host, visits }) => {
  const { storage, settings } = session;
  /** The host's own keys would be a way around the checks of settings. */
  const own = (area: "synced" | "local", key: string): StorageArea => {
    if (!key.startsWith(HOST_STORAGE_PREFIX)) return storage[area];
    throw pluginError("permission-denied", `Keys that begin with “${HOST_STORAGE_PREFIX}” belong to Quimbel.`);
  };
  return {
    "storage.get": async (area, key) => own(area, key).get(key),
    "storage.set": async (area, key, value) => own(area, key).set(key, value),
    "storage.delete": async (area, key) => own(area, key).delete(key),
    "settings.get": (key) => settings.get(key),
    "settings.set": (key, value) => settings.set(key, value),
    "settings.delete": (key) => settings.delete(key),
    async "settings.open"(sectionId) {
      visits.take(activation.plugin.id);
      host.navigation.openSettings(activation.plugin.id, sectionId);
    },
    "settings.subscribe": (listener) => settings.subscribe(listener),
  };
};
