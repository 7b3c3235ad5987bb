import { withoutMarkdownEnding } from "../../../shared/fs/paths";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { COMPANION_ENDINGS } from "../../records/files/companions";

// Where the data layer keeps what belongs to a vault but is none of the person's files.

export const FAVOURITES_PATH = `${VAULT_CONFIG_FOLDER}/favourites.json`;
export const SHORTCUTS_PATH = `${VAULT_CONFIG_FOLDER}/shortcuts.json`;
export const TASKS_VIEW_PATH = `${VAULT_CONFIG_FOLDER}/tasks-view.json`;
export const VAULT_NAME_PATH = `${VAULT_CONFIG_FOLDER}/vault-name.json`;
export const GENERAL_SETTINGS_PATH = `${VAULT_CONFIG_FOLDER}/general-settings.json`;
export const STYLE_SETTINGS_PATH = `${VAULT_CONFIG_FOLDER}/style-settings.json`;
/** API keys that go with a synced vault, each encrypted with the vault's key. */
export const AI_SECRETS_PATH = `${VAULT_CONFIG_FOLDER}/ai-secrets.json`;
/** Files that stand in the navigation where they don't lie, and the Collections that exist there alone. */
export const PLACEMENTS_PATH = `${VAULT_CONFIG_FOLDER}/file-placements.json`;
export const TRASH_FOLDER = `${VAULT_CONFIG_FOLDER}/trash`;
/** Saved Views that were made into notes. */
export const SAVED_VIEW_TRASH_FOLDER = `${TRASH_FOLDER}/saved-views`;
/** Notes that shared their id with another one. */
export const DUPLICATE_TRASH_FOLDER = `${TRASH_FOLDER}/duplicates`;
/** What the assistant did, one file for each action. */
export const AI_ACTIONS_FOLDER = `${VAULT_CONFIG_FOLDER}/ai-actions`;
/** The import routines, each with the file it reads. */
export const IMPORT_ROUTINES_PATH = `${VAULT_CONFIG_FOLDER}/import-routines-v1.json`;
/** What plug-ins store, in a file for each. */
export const PLUGIN_DATA_FOLDER = `${VAULT_CONFIG_FOLDER}/plugin-data`;
/** Earlier revisions of those that are scripts of the vault. */
export const PLUGIN_REVISIONS_FOLDER = `${VAULT_CONFIG_FOLDER}/plugin-revisions`;
/** By plug-in, the revision that last ran. It stays, whatever comes after it. */
export const WORKING_PLUGINS_PATH = `${PLUGIN_REVISIONS_FOLDER}/working.json`;
/** Which of those the person's devices are to run. */
export const LIVE_PLUGIN_INTENTS_PATH = `${VAULT_CONFIG_FOLDER}/live-plugins.json`;
/** Their secrets, each encrypted with the vault's key. */
export const PLUGIN_SECRETS_PATH = `${VAULT_CONFIG_FOLDER}/plugin-secrets.json`;
/** Which device is expected to run each of them by itself. */
export const IMPORT_RUNNERS_PATH = `${VAULT_CONFIG_FOLDER}/import-runners-v1.json`;
/** Of this device and this moment. Sync leaves it out. */
export const STATE_FOLDER = `${VAULT_CONFIG_FOLDER}/state`;
/** How many notes hold each tag in their text. The browser's own storage would keep old counts on the disk. */
export const INLINE_TAGS_PATH = `${STATE_FOLDER}/inline-tags.json`;
/** How far imports have come, one file for each run. */
export const IMPORT_RUNS_FOLDER = `${STATE_FOLDER}/import-runs`;

/** Where links of a shared workspace lead, as its owner says. */
export const SHARE_LINK_BINDINGS_PATH = `${VAULT_CONFIG_FOLDER}/share-link-bindings.json`;

/** What was typed into notes before the vault was open, until they have it. */
export const TYPED_AHEAD_FOLDER = `${STATE_FOLDER}/typed-ahead`;

/** The words under which versions of these files stand in History, each with the ending of its file. */
export const SIDECAR_KINDS = {
  canvas: COMPANION_ENDINGS.canvas,
  blocks: COMPANION_ENDINGS.blocks,
  links: COMPANION_ENDINGS.links,
} as const;
/** The endings of the files that stand beside a note and go where it goes. */
export const ATTACHED_SIDECAR_SUFFIXES = Object.values(SIDECAR_KINDS);
/** Those, and the scene of a drawing. The note may name another place for that. */
export const NOTE_COMPANION_SUFFIXES = [...ATTACHED_SIDECAR_SUFFIXES, COMPANION_ENDINGS.drawing];

/** The path beside a note with another ending in place of its own. */
export function pathBesideNote(notePath: string, suffix: string): string {
  return withoutMarkdownEnding(notePath) + suffix;
}

/** Where a drawing's scene lies unless its note says otherwise. */
export const scenePathBeside = (notePath: string): string => pathBesideNote(notePath, COMPANION_ENDINGS.drawing);
