/*
 * Checks the note actions that a manifest contributes and gathers what the caller needs of each:
 * its path, runtime and permissions. The shared list check works from `RULES` and hands each
 * action to a callback, which checks the members that only note actions have. Findings go to
 * `issues`, and the checks of an action go on after one.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type CodeDeclaration, checkPermissionList, isPluginRuntime } from "./code-declaration";
import { NOTE_ACTION_SURFACES, type NoteActionSurface, type PluginPermission, type PluginRuntime } from "./constants";
import {
  type ContractIssue,
  checkClosedFields,
  checkContributionList,
  contractIssue,
  type DeclarationRules,
  isDistinctList,
} from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { isBoundedText, isLocalId } from "./text-rules";

/** Something that a plug-in does with a note, offered where notes are edited or listed. */
export interface NoteActionDeclaration {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly runtime: PluginRuntime;
  readonly permissions: readonly PluginPermission[];
  readonly surfaces: readonly NoteActionSurface[];
  readonly appliesTo: NoteActionQuery;
}

/** The notes to which an action applies: those that fit every list that is there. */
export interface NoteActionQuery {
  readonly noteTypes?: readonly string[];
  readonly allTags?: readonly string[];
  readonly anyTags?: readonly string[];
  readonly requiredProperties?: readonly string[];
}

/**
 * There are no messages for runtime, permissions, surfaces and applicability, because the callback
 * below reports those itself under the same code.
 */
const RULES: DeclarationRules = {
  code: "manifest.invalid-note-action",
  required: ["id", "title", "runtime", "permissions", "surfaces", "appliesTo"],
  optional: ["icon"],
  messages: {
    list: "Expected a non-empty bounded note-action declaration array.",
    entry: "Expected a note-action declaration.",
    id: "Invalid note-action ID.",
    title: "Invalid note-action title.",
    icon: "Invalid note-action icon.",
  },
};

/**
 * Names both the members that a query may have and the lists that are checked, so a name added
 * here is admitted and checked at once.
 */
const QUERY_LISTS = ["noteTypes", "allTags", "anyTags", "requiredProperties"] as const;

export function checkNoteActionDeclarations(
  list: unknown,
  issues: ContractIssue[],
  declared: Map<string, string>,
): readonly CodeDeclaration[] {
  const found: CodeDeclaration[] = [];
  checkContributionList(list, "/contributes/noteActions", RULES, declared, issues, (action, path) => {
    const report = (member: string, message: string) =>
      issues.push(contractIssue(RULES.code, `${path}/${member}`, message));
    const { runtime, surfaces, appliesTo } = action;
    if (!isPluginRuntime(runtime)) report("runtime", "Unknown note-action runtime.");
    const permissions = checkPermissionList(action, path, RULES.code, issues);
    if (!permissions.includes("ui.note.action")) {
      report("permissions", "A note action must declare ui.note.action.");
    }
    // A list of distinct known surfaces can't be longer than the list of all surfaces, which
    // therefore serves as the upper bound; at least one is required.
    if (!isDistinctList(surfaces, isSurface, NOTE_ACTION_SURFACES.length, 1)) {
      report("surfaces", "Expected unique note-action surfaces.");
    }
    if (isPlainObject(appliesTo)) checkQuery(appliesTo, `${path}/appliesTo`, issues);
    else report("appliesTo", "Expected a metadata applicability query.");
    // Added even after findings, so `runtime` may be a value that failed its check. Look at
    // `issues` before relying on an entry.
    found.push({ path, runtime, permissions });
  });
  return found;
}

function checkQuery(query: PlainObject, path: string, issues: ContractIssue[]): void {
  checkClosedFields(query, [], QUERY_LISTS, path, issues);
  for (const name of QUERY_LISTS) {
    const list = query[name];
    // Note types are local IDs. The other three lists hold names of tags or properties, which
    // follow the looser rule for text.
    const accepts = name === "noteTypes" ? isLocalId : isMetadataName;
    if (list === undefined || isDistinctList(list, accepts, PLUGIN_LIMITS.noteActionQueryItems)) continue;
    issues.push(contractIssue(RULES.code, `${path}/${name}`, "Expected a bounded list of unique names."));
  }
}

/**
 * The cast only satisfies the type of `includes`; a value that is no string matches nothing and
 * gives false.
 */
function isSurface(value: unknown): value is NoteActionSurface {
  return NOTE_ACTION_SURFACES.includes(value as NoteActionSurface);
}

/** The name of a tag or a property, in the one form in which notes are asked for it. */
function isMetadataName(value: unknown): value is string {
  // An "é" written as one character passes, while "e" with a combining accent is refused, as NFC
  // would change it. Without this, two names that look alike could stand in one list as different
  // ones.
  return isBoundedText(value, PLUGIN_LIMITS.identityCharacters) && value === value.normalize("NFC");
}
