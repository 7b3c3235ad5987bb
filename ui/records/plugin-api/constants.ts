export { PLUGIN_FOLDER } from "../../../shared/plugin-folder";

/** What lies there in place of a package when the plug-in is a script kept in the vault. */
export const LIVE_BUNDLE_FILE = "plugin.live.json";

/** The version of the plug-in interface that this host implements. */
export const PLUGIN_HOST_API_VERSION = "1.0.0";

/** The one text form of every content digest. */
export const SHA256_DIGEST_PATTERN = "^sha256:[0-9a-f]{64}$";

/**
 * `as const` keeps the literal texts, so the type below follows from the list and the two can't
 * drift apart. `RENDERER_MODES` must have an entry for each runtime: a new one here doesn't
 * compile until it is given a mode there.
 */
export const PLUGIN_RUNTIMES = Object.freeze(["native", "sandboxed-page", "live-sandboxed"] as const);
export type PluginRuntime = (typeof PLUGIN_RUNTIMES)[number];

/**
 * A manifest's platforms are compared with one of these as plain text, so the spelling must match
 * exactly.
 */
export const PLUGIN_PLATFORMS = Object.freeze(["web", "mobile", "desktop"] as const);
export type PluginPlatform = (typeof PLUGIN_PLATFORMS)[number];

/**
 * `checkPermissionList` passes the length of this list as a bound, which therefore grows with it.
 * A permission that depends on a contribution also needs its rule in `checkPermissionCoherence`.
 */
export const PLUGIN_PERMISSIONS = Object.freeze([
  "notes.read",
  "notes.write",
  "notes.properties.write",
  "notes.trash",
  "assets.read",
  "assets.write",
  "search.query",
  "metadata.read",
  "secrets.use",
  "network.request",
  "jobs.schedule",
  "ui.editor.embed",
  "ui.editor.extension",
  "ui.markdown.render",
  "ui.note.action",
  "ui.file.viewer",
  "workspace.navigate",
] as const);
export type PluginPermission = (typeof PLUGIN_PERMISSIONS)[number];

export const PLUGIN_SETTING_TYPES = Object.freeze([
  "text",
  "textarea",
  "number",
  "checkbox",
  "select",
  "url",
  "note",
  "folder",
  "asset",
  "secret",
] as const);
export type PluginSettingType = (typeof PLUGIN_SETTING_TYPES)[number];

/** Fields of the type "secret" use "encrypted-secret", and no others may. */
export const PLUGIN_SETTING_STORAGES = Object.freeze(["synced", "local", "encrypted-secret"] as const);
export type PluginSettingStorage = (typeof PLUGIN_SETTING_STORAGES)[number];

/**
 * These are the fields that `checkContributions` admits. A name added only here would be accepted
 * but its content never checked: it needs a step of its own there, and a place in
 * `PluginContributions`.
 */
export const PLUGIN_CONTRIBUTION_KINDS = Object.freeze([
  "views",
  "commands",
  "navigationItems",
  "searchPresentations",
  "markdownBlocks",
  "editorExtensions",
  "noteActions",
  "fileViewers",
  "settings",
  "jobs",
] as const);
export type PluginContributionKind = (typeof PLUGIN_CONTRIBUTION_KINDS)[number];

/**
 * Two of the three modes below: "sandboxed-page" is missing, since pages can't draw blocks in
 * notes.
 */
export const MARKDOWN_BLOCK_RENDERER_MODES = Object.freeze(["native-imperative", "live-declarative"] as const);
export type MarkdownBlockRendererMode = (typeof MARKDOWN_BLOCK_RENDERER_MODES)[number];

/**
 * `RENDERER_MODES` gives each runtime exactly one of these.
 */
export const FILE_VIEWER_RENDERER_MODES = Object.freeze([
  "native-imperative",
  "sandboxed-page",
  "live-declarative",
] as const);
export type FileViewerRendererMode = (typeof FILE_VIEWER_RENDERER_MODES)[number];

export const NOTE_ACTION_SURFACES = Object.freeze(["editor", "search"] as const);
export type NoteActionSurface = (typeof NOTE_ACTION_SURFACES)[number];

/**
 * An editor extension names one or both. The length of this list is passed as the bound when its
 * modes are checked.
 */
export const EDITOR_EXTENSION_MODES = Object.freeze(["edit", "read"] as const);
export type EditorExtensionMode = (typeof EDITOR_EXTENSION_MODES)[number];

/** Lowest first. */
export const EDITOR_EXTENSION_PRIORITY_TIERS = Object.freeze(["low", "normal", "high"] as const);
export type EditorExtensionPriorityTier = (typeof EDITOR_EXTENSION_PRIORITY_TIERS)[number];

export const LIVE_PLUGIN_AUTHOR_KINDS = Object.freeze(["user", "assistant", "system"] as const);
export type LivePluginAuthorKind = (typeof LIVE_PLUGIN_AUTHOR_KINDS)[number];

export const LIVE_PLUGIN_OPERATIONS = Object.freeze(["create", "update", "restore", "reconcile"] as const);
export type LivePluginOperation = (typeof LIVE_PLUGIN_OPERATIONS)[number];
