import path from "node:path";
import { PRODUCT_WEB_ORIGIN, RELEASES_PATH } from "../build-settings";
import type { FileLogger } from "../file-logger";
import { createUpdatePreferences } from "./update-preferences";
import { type Updater, UpdateService } from "./update-service";

export interface CreateUpdateServiceOptions {
  /** None on systems where the application can't replace itself. */
  readonly updater: Updater | undefined;
  readonly userData: string;
  readonly logger: FileLogger;
  prepareToQuit(): Promise<boolean>;
  openExternal(url: string): Promise<unknown>;
}

/** Null where nothing can be updated: then there are no channels for it, and nobody speaks of updates. */
export function createUpdateService(options: CreateUpdateServiceOptions): UpdateService | null {
  const { updater, userData, logger, prepareToQuit, openExternal } = options;
  const { platform } = process;
  if (!updater || (platform !== "win32" && platform !== "darwin")) return null;
  return new UpdateService({
    updater,
    platform,
    logger,
    preferences: createUpdatePreferences(path.join(userData, "update-settings.json")),
    releasesUrl: `${PRODUCT_WEB_ORIGIN}${RELEASES_PATH}`,
    openExternal,
    async prepareToQuit() {
      if (!(await prepareToQuit())) throw new Error("The renderer could not flush pending writes.");
    },
  });
}
