/*
 * Turns a snapshot of the type registry into rows for a list of types, and words the folders and
 * property labels shown with them. A row joins the resolved type with its note count and its
 * problems. The wording functions fall back step by step, from what the vault has set to what is
 * built in, and at last to the inbox or the bare key.
 */
import { folderInVault } from "../../../shared/fs/paths";
import { ownValue } from "../../../ui/note/properties/plain-data";
import {
  BUILT_IN_NOTE_TYPES,
  BUILTIN_PROPERTY_FIELDS,
  BUILTIN_TYPE_DECLARATIONS,
} from "../../../ui/note/types/builtins";
import type { NoteTypeDefinition, NoteTypeRegistrySnapshot, ResolvedNoteType } from "../../../ui/note/types/note-type";
import type { NoteTypeIssue } from "../../../ui/note/types/registry-contract";
import { resolveNoteType } from "../../../ui/note/types/resolve";
import { calendarEventFolder } from "../../../ui/records/calendar/event-note";
import { FOLDER_SETTINGS } from "../../../ui/vault/settings/folder-settings";
import { getSettings } from "../../../ui/vault/settings/settings";
import { readSetting } from "../values";

export interface TypeCatalogueRow {
  readonly name: string;
  readonly label: string;
  readonly builtin: boolean;
  readonly count: number;
  readonly resolved: ResolvedNoteType;
  readonly problems: readonly NoteTypeIssue[];
  readonly definition?: NoteTypeDefinition;
}

/** Built-in types, then the vault's own in the order of its file. */
export function listCatalogueRows(
  snapshot: NoteTypeRegistrySnapshot,
  counts: ReadonlyMap<string, number>,
  issues: readonly NoteTypeIssue[],
): readonly TypeCatalogueRow[] {
  // A row without a definition counts as built-in, and then has no `definition` key at all.
  const row = (name: string, definition?: NoteTypeDefinition): TypeCatalogueRow => {
    const resolved = resolveNoteType(name, { snapshot });
    // Resolving can find a problem that the list of issues carries as well, so the two are joined
    // before equal ones are dropped.
    const problems = dedupeProblems([...resolved.problems, ...issues.filter(({ type }) => type === name)]);
    const { label } = resolved;
    const count = counts.get(name) ?? 0;
    return { name, label, builtin: !definition, count, resolved, problems, ...(definition && { definition }) };
  };
  return [
    ...BUILT_IN_NOTE_TYPES.map(({ type }) => row(type)),
    ...Object.entries(snapshot.definitions).map(([name, definition]) => row(name, definition)),
  ];
}

function dedupeProblems(problems: readonly NoteTypeIssue[]): readonly NoteTypeIssue[] {
  const seen = new Set<string>();
  return problems.filter((problem) => {
    const { code, type, message } = problem;
    // Not all issues have a path or a property; a missing one becomes null in the JSON text, so
    // such issues can still be compared.
    const path = "path" in problem ? problem.path : undefined;
    const property = "property" in problem ? problem.property : undefined;
    const same = JSON.stringify([code, path, type, property, message]);
    // `add` gives back the set, which is truthy: the first of equal problems is noted and kept in
    // one step.
    return !seen.has(same) && seen.add(same);
  });
}

/** Where new notes of a type are made. */
export function describeTypeFolder(
  name: string,
  resolved: Pick<ResolvedNoteType, "folder">,
  options: { readonly builtinDefault?: boolean; readonly trailingSlash?: boolean } = {},
): string {
  const { builtinDefault = false, trailingSlash = true } = options;
  if (name === "event") return calendarEventFolder + (trailingSlash ? "/" : "");
  const setting = ownValue(FOLDER_SETTINGS, name);
  // Null means that no choice counts here, and lets the next line go on to the declared or
  // resolved folder.
  const chosen = setting === undefined || builtinDefault ? null : folderInVault(readSetting(setting));
  const folder = chosen ?? (builtinDefault ? BUILTIN_TYPE_DECLARATIONS[name]?.folder : resolved.folder);
  // Null and "" differ: null gives the inbox, "" gives "Vault root", and "Books" gives "Books/"
  // unless the slash is turned off.
  if (folder === null || folder === undefined) return describeInbox();
  return folder === "" ? "Vault root" : folder + (trailingSlash ? "/" : "");
}

export function describeInbox(): string {
  return `Inbox (${getSettings().general.inboxFolder})`;
}

export function labelOfProperty(key: string, snapshot: Pick<NoteTypeRegistrySnapshot, "propertyDefinitions">): string {
  const own = Object.hasOwn(snapshot.propertyDefinitions, key) ? snapshot.propertyDefinitions[key] : undefined;
  // With `||` an empty label counts as none, too.
  return own?.label || BUILTIN_PROPERTY_FIELDS[key]?.label || key;
}
