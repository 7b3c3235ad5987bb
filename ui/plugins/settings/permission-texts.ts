/*
 * Turns the name of a permission into the sentence that is shown to whoever grants it, by looking
 * it up in one fixed table.
 */
import type { PluginPermission } from "../../records/plugin-api/constants";

/**
 * The Record type demands a text for every member of PluginPermission, so a new permission doesn't
 * pass the type check until it is described here.
 */
const TEXTS: Readonly<Record<PluginPermission, string>> = {
  "notes.read": "Read your notes, except private ones",
  "notes.write": "Create notes, and change their text",
  "notes.properties.write": "Change properties and tags of notes",
  "notes.trash": "Move notes to the trash",
  "assets.read": "Read pictures and other files in this vault, also those of private notes",
  "assets.write": "Create and change pictures and other files in this vault",
  "search.query": "Search your notes, except private ones, and the names of all files",
  "metadata.read": "See titles, properties and links of your notes",
  "secrets.use": "Use secrets that you give it, without reading them",
  "network.request": "Connect to addresses that you allow",
  "jobs.schedule": "Run by itself, at set times and when notes change",
  "ui.editor.embed": "Show notes to edit inside its own views",
  "ui.editor.extension": "Add to the editor in which you write",
  "ui.markdown.render": "Show formatted text as notes do",
  "ui.note.action": "Add actions to the menus of notes",
  "ui.file.viewer": "Show some kinds of files in its own way",
  "workspace.navigate": "Open notes, files and its own views",
};

/** What a permission lets a plug-in do, in words for whoever grants it. */
export function permissionText(permission: string): string {
  // An unknown name is shown as it stands instead of as nothing. Object.hasOwn keeps inherited
  // names such as "toString" from being taken for entries of the table.
  return Object.hasOwn(TEXTS, permission) ? TEXTS[permission as PluginPermission] : permission;
}
