/*
 * Connects the host of on-device models with the device, the installed files, the engine's process
 * and the log. Functions are handed over rather than results, so free storage and the engine's
 * presence are looked up when they are asked for.
 */
import path from "node:path";
import type { LocalModelManagerPort } from "../../shared/ai/local/ports";
import type { FileLogger } from "../file-logger";
import type { DeviceSupport } from "./device-support";
import { forkEngine } from "./fork-engine";
import type { InstalledModelFiles } from "./installed-files";
import { isEngineInstalled } from "./local-llm-backend";
import { LocalLlmHost } from "./local-llm-host";
import { createHostModelFs } from "./local-model-fs";

export interface LocalLlmOptions {
  readonly support: DeviceSupport;
  readonly manager: InstalledModelFiles & Pick<LocalModelManagerPort, "subscribe">;
  readonly userData: string;
  readonly logger: FileLogger;
}

/** The engine for the models that `manager` has. Its process starts with the first request. */
export function createLocalLlmHost({ support, manager, userData, logger }: LocalLlmOptions): LocalLlmHost {
  const { manifest, canRun, getDevice } = support;
  const host = new LocalLlmHost({
    manifest,
    manager,
    getDevice,
    // The engine's script is looked for in the folder of the running module, so it has to lie
    // there.
    fork: () => forkEngine(path.join(import.meta.dirname, "local-llm-child.mjs")),
    getFreeStorageBytes: () => createHostModelFs().freeBytes(userData),
    supported: () => {
      // Where models can't run, the platform is the reason given, whether or not the engine is
      // installed.
      if (!canRun) return { supported: false, reason: "unsupported-platform" };
      return isEngineInstalled() ? { supported: true } : { supported: false, reason: "engine-missing" };
    },
    log: (event) => logger.info(event),
  });
  // The callback uses `host`, so the subscription follows its creation.
  manager.subscribe((event) => {
    if (event.type === "state" && (event.state === "not-installed" || event.state === "failed")) {
      host.modelRemoved(event.modelId);
    }
  });
  return host;
}
