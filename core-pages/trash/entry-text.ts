/*
 * Turns a trash entry into the texts its row shows, and into the key the page tracks it by.
 * Nothing is kept between calls: the caller passes the current time in, and the age is reckoned
 * from it. Entries that stand for several joined copies carry the rest in `others`, which changes
 * both the title and the description.
 */
import { countOf } from "../../shared/count-of";
import { isInFolder } from "../../shared/fs/paths";
import { daysAgo } from "../../ui/kit/days-ago";
import { formatSize } from "../../ui/kit/format-size";
import { VAULT_CONFIG_FOLDER } from "../../ui/note/registry-files";
import { itemTypePresentation } from "../../ui/note/types/presentation";
import type { TrashEntry } from "../../ui/vault/data-layer/operations/history";
import type { TrashItem } from "./joined-copies";

const KEY_BEGINNINGS: Readonly<Record<TrashEntry["kind"], string>> = {
  "sync-trash": "sync",
  "duplicate-trash": "duplicate",
  "note-trash": "note",
  "saved-view-trash": "saved-view",
  "orphan-version": "orphan",
};

const KIND_LABELS: Readonly<Record<TrashEntry["kind"], string>> = {
  "sync-trash": "Removed by sync",
  "duplicate-trash": "Duplicate copy",
  "note-trash": "Deleted note",
  "saved-view-trash": "Saved View",
  "orphan-version": "Version history",
};

const CAUSE_LABELS = { deleted: "Deleted file", replaced: "Replaced by another version" } as const;

/** Names an entry within the trash. */
export function keyOf({ kind, trashFilename, id }: TrashEntry): string {
  // The beginning keeps kinds apart whose filenames are alike. Version histories go by their id
  // instead of a filename.
  return `${KEY_BEGINNINGS[kind]}:${kind === "orphan-version" ? id : trashFilename}`;
}

/** Files that nobody titles go by their path. */
export function titleOf({ originalPath = "", title, others = [] }: TrashItem): string {
  const name = settingsName(originalPath) ?? (title || originalPath || "(untitled)");
  return others.length > 0 ? `${name} and ${countOf(others.length, "other")}` : name;
}

/** What a file of the vault's settings holds: "Settings: Note types". Null for all other files. */
function settingsName(path: string): string | null {
  if (!isInFolder(path, VAULT_CONFIG_FOLDER)) return null;
  // The extra 1 skips the slash after the folder. "tasks-view.json" gives "tasks-view", then
  // "Tasks" from the table; "note-types.json" isn't listed there and becomes "Note types".
  const [name = ""] = path.slice(VAULT_CONFIG_FOLDER.length + 1).split(/[./]/);
  const words = SETTINGS_NAMES[name] ?? name.replaceAll("-", " ");
  return `Settings: ${words.charAt(0).toUpperCase()}${words.slice(1)}`;
}

const SETTINGS_NAMES: Readonly<Record<string, string>> = {
  "file-placements": "Order of files",
  "general-settings": "General",
  "property-defs": "Properties",
  "style-settings": "Appearance",
  "tag-registry": "Tags",
  "tasks-view": "Tasks",
};

/** What it is, how large, and how long it has been here. */
export function describeEntry(
  { kind, cause, type, size, deletedAt, latestVersionAt, others = [] }: TrashItem,
  now: number,
): string {
  const isCopy = kind === "sync-trash" || kind === "duplicate-trash";
  // Without a date the time is 0, and the age is left out below.
  const time = (kind === "orphan-version" ? latestVersionAt : deletedAt) ?? 0;
  return [
    cause ? CAUSE_LABELS[cause] : KIND_LABELS[kind],
    kind !== "sync-trash" && type && itemTypePresentation({ type }).label,
    isCopy && others.length === 0 && size !== undefined && formatSize(size),
    time > 0 && formatAge(now - time),
  ]
    .filter(Boolean)
    .join(" · ");
}

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

/** "just now", "5 min ago", "yesterday", "2 weeks ago". */
export function formatAge(milliseconds: number): string {
  const days = Math.floor(milliseconds / DAY);
  if (days >= 1) return daysAgo(days);
  const minutes = Math.floor(milliseconds / MINUTE);
  // Up to two minutes count as now, and so does a time ahead of this clock. After that hours are
  // rounded down: 150 minutes give 2.
  if (minutes <= 1) return "just now";
  return minutes < 60 ? `${minutes} min ago` : `${countOf(Math.floor(minutes / 60), "hour")} ago`;
}
