import { vi } from "vitest";
import { MemoryStateStore } from "../../platform/test-state-store";
import type { PluginMethods } from "../../records/plugin-api/method-types";
import { packageOf } from "../../records/plugin-api/test-manifest";
import { WindowSync } from "../../sync/sync-handle";
import type { PluginStorageService } from "../contracts/sessions";
import { createPluginScope } from "../host/plugin-scope";
import { PLATFORM_TIMERS } from "../host/timers";
import { PluginServices, type PluginServicesPorts } from "./plugin-services";
import type { PluginHostAdapter } from "./service-context";

/** All services of a device without an account. */
export function createTestServices(
  storage: PluginStorageService,
  more: Partial<PluginServicesPorts> = {},
  typing: PluginHostAdapter["typing"] = { isInWord: false },
) {
  const secrets = new Map<string, Uint8Array>();
  const navigation = { openNote: vi.fn(), openAsset: vi.fn(), openView: vi.fn(), openSettings: vi.fn() };
  const theme = { get: () => ({ mode: "light", contrast: "normal" }) as const, subscribe: () => () => {} };
  const services = new PluginServices({
    ...{ storage, host: { navigation, theme, typing }, device: { id: "laptop", label: "Laptop" } },
    ...{ stateStore: new MemoryStateStore(), sync: new WindowSync(), timers: PLATFORM_TIMERS, now: Date.now },
    deviceSecrets: {
      get: async (key) => secrets.get(key)?.slice() ?? null,
      put: async (key, bytes) => void secrets.set(key, bytes.slice()),
      delete: async (key) => void secrets.delete(key),
    },
    chooseTransport: () => () => Promise.reject(new Error("There is no web here.")),
    confirmManual: async () => true,
    reportError: () => undefined,
    ...more,
  });
  services.vaultOpened();
  return { services, navigation };
}

/** Opens the services for a plug-in of this manifest, as it starts. */
export function activateTestPlugin(services: PluginServices, changes: object, entry = "main.js") {
  const manifest = packageOf({ [entry]: "" }, { id: "shelf", ...changes });
  const { id, name, version, runtime, permissions } = manifest;
  const scope = createPluginScope({ pluginId: id, workspaceContext: { kind: "personal" } });
  const plugin = { id, name, version, runtime, permissions, digest: "sha256:1" };
  const { methods, jobs } = services.open({ plugin, manifest, scope, caller: "native", preview: false });
  return { plugin, manifest, scope, methods: methods as PluginMethods, jobs };
}
