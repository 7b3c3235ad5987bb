/** The names of the channels between the window and the host, one frozen table for each family. */

export const VAULT_IPC = Object.freeze({
  status: "quimbel:vault:status",
  acquireWriterGrant: "quimbel:vault:acquire-writer-grant",
  releaseWriterGrant: "quimbel:vault:release-writer-grant",
  select: "quimbel:vault:select",
  pickSetupFolder: "quimbel:vault:pick-setup-folder",
  forgetShareFolder: "quimbel:vault:forget-share-folder",
  activateSetupFolder: "quimbel:vault:activate-setup-folder",
  cancelSetupFolder: "quimbel:vault:cancel-setup-folder",
  listRecent: "quimbel:vault:list-recent",
  activateRecent: "quimbel:vault:activate-recent",
  hasRecent: "quimbel:vault:has-recent",
  forgetRecent: "quimbel:vault:forget-recent",
  renameRecent: "quimbel:vault:rename-recent",
  revealRecent: "quimbel:vault:reveal-recent",
  recentPath: "quimbel:vault:recent-path",
  list: "quimbel:vault:list",
  read: "quimbel:vault:read",
  readBounded: "quimbel:vault:read-bounded",
  readMany: "quimbel:vault:read-many",
  write: "quimbel:vault:write",
  summarizeMany: "quimbel:vault:summarize-many",
  writeNew: "quimbel:vault:write-new",
  allowWriting: "quimbel:vault:allow-writing",
  keepLastWords: "quimbel:vault:keep-last-words",
  delete: "quimbel:vault:delete",
  mkdir: "quimbel:vault:mkdir",
  deleteDir: "quimbel:vault:delete-dir",
  supportsNativeDirectoryMove: "quimbel:vault:supports-native-directory-move",
  renameDir: "quimbel:vault:rename-dir",
  rename: "quimbel:vault:rename",
  stat: "quimbel:vault:stat",
  walk: "quimbel:vault:walk",
  statMany: "quimbel:vault:stat-many",
  subscribe: "quimbel:vault:subscribe",
  unsubscribe: "quimbel:vault:unsubscribe",
  /** Pushed by the host. */
  watchBatch: "quimbel:vault:watch-batch",
  openExternal: "quimbel:vault:open-external",
  showInFolder: "quimbel:vault:show-in-folder",
  applicationFor: "quimbel:vault:application-for",
} as const);

/**
 * Quitting takes two messages: the host pushes `prepareToQuit`, and the window answers on
 * `preparedToQuit`, a channel of its own. `state` and `getState` differ in a similar way, as the
 * first arrives unasked and the second is a question. A window that only listened to `state` would
 * know nothing until the next push.
 */
export const UPDATE_IPC = Object.freeze({
  getState: "quimbel:updates:get-state",
  /** Pushed by the host. */
  state: "quimbel:updates:state",
  check: "quimbel:updates:check",
  download: "quimbel:updates:download",
  install: "quimbel:updates:install",
  openDownloadPage: "quimbel:updates:open-download-page",
  getAutoDownload: "quimbel:updates:get-auto-download",
  setAutoDownload: "quimbel:updates:set-auto-download",
  /** Pushed by the host. */
  prepareToQuit: "quimbel:updates:prepare-to-quit",
  /** The window's one-way answer to `prepareToQuit`. */
  preparedToQuit: "quimbel:updates:prepared-to-quit",
} as const);

/**
 * Freezing reaches one level deep, which is enough because the values are strings. `as const`
 * keeps the exact text of each in its type, so a mix-up of channels can show at compile time.
 */
export const NATIVE_FETCH_IPC = Object.freeze({
  image: "quimbel:native-fetch:image",
  recipePage: "quimbel:native-fetch:recipe-page",
  youtubeCaptions: "quimbel:native-fetch:youtube-captions",
} as const);

/**
 * Cancelling has its own channel, so it can be sent while the answer to a request is still
 * outstanding.
 */
export const PLUGIN_NETWORK_IPC = Object.freeze({
  request: "quimbel:plugin-network:request",
  cancel: "quimbel:plugin-network:cancel",
} as const);

export const PLUGIN_RESOURCES_IPC = Object.freeze({
  serve: "quimbel:plugin-resources:serve",
  withdraw: "quimbel:plugin-resources:withdraw",
} as const);

/**
 * The vault family has `read` and `write` too. The middle segment keeps them apart:
 * "quimbel:device-texts:read" is another channel than "quimbel:vault:read".
 */
export const DEVICE_TEXTS_IPC = Object.freeze({
  names: "quimbel:device-texts:names",
  read: "quimbel:device-texts:read",
  write: "quimbel:device-texts:write",
} as const);

/**
 * A family with a single message is a plain string instead of a table, so the constant itself is
 * passed as the channel. Strings can't be changed and need no freezing.
 */
export const CLEAR_STORE_IPC = "quimbel:clear-store";

export const DEEPL_IPC = "quimbel:deepl";

/**
 * Carries an action segment although it stands alone, so another reminders channel could be added
 * under the same prefix without a clash.
 */
export const REMINDERS_SYNC_IPC = "quimbel:reminders:sync";

export const APP_INFO_IPC = "quimbel:app-info";

export const OPEN_LINK_IPC = "quimbel:open-link";

export const DOWNLOAD_SAVED_IPC = "quimbel:download-saved";

/**
 * `event` runs against the direction of the others: the window has to listen on it, and calling it
 * would ask nothing of the host.
 */
export const LOCAL_MODELS_IPC = Object.freeze({
  listCatalogue: "quimbel:local-models:list-catalogue",
  listInstalled: "quimbel:local-models:list-installed",
  install: "quimbel:local-models:install",
  pause: "quimbel:local-models:pause",
  resume: "quimbel:local-models:resume",
  cancel: "quimbel:local-models:cancel",
  remove: "quimbel:local-models:remove",
  verify: "quimbel:local-models:verify",
  /** Pushed by the host. */
  event: "quimbel:local-models:event",
} as const);

/**
 * `generate` gives no reply on its own channel. Its port has to travel with the message, or the
 * sender would have nowhere to receive the events. A port for each generation also keeps the
 * events of two generations apart.
 */
export const LOCAL_LLM_IPC = Object.freeze({
  getCapabilities: "quimbel:local-llm:get-capabilities",
  /** A one-way message that carries the port on which the generation's events arrive. */
  generate: "quimbel:local-llm:generate",
  countTokens: "quimbel:local-llm:count-tokens",
  unload: "quimbel:local-llm:unload",
  setIdleUnload: "quimbel:local-llm:set-idle-unload",
} as const);
