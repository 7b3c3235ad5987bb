/*
 * Puts together the manager of model files: it gets the device's manifest, a downloader and two
 * places in the user's data, a folder for the models and a JSON file for the registry. Manager and
 * downloader share one `fs`.
 */
import path from "node:path";
import type { FileLogger } from "../file-logger";
import { USER_AGENT } from "../native-fetch/native-fetch";
import { standInPorts } from "../stand-in";
import type { DeviceSupport } from "./device-support";
import { createHostModelFs } from "./local-model-fs";
import { LocalModelManager } from "./local-model-manager";
import { ModelDownloader } from "./model-downloader";

export interface LocalModelsOptions {
  readonly support: DeviceSupport;
  readonly userData: string;
  readonly appVersion: string;
  readonly logger: FileLogger;
  /** In development, what stands in for the web. */
  readonly standIn: string | null;
}

export function createLocalModelManager(options: LocalModelsOptions): LocalModelManager {
  const { support, userData, appVersion, logger, standIn } = options;
  const fs = createHostModelFs();
  return new LocalModelManager({
    manifest: support.manifest,
    fs,
    downloader: new ModelDownloader({
      fs,
      userAgent: () => USER_AGENT,
      ...(standIn !== null && standInPorts(standIn)),
    }),
    modelsDir: path.join(userData, "local-models"),
    registryPath: path.join(userData, "local-llm.json"),
    appVersion,
    getDevice: support.getDevice,
    log: (event) => logger.info(event),
  });
}
