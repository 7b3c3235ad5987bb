/*
 * Checks what a manifest contributes, kind by kind, and reduces it to the summary that the
 * coherence checks compare with permissions and runtime. One map of declared ids runs through the
 * lists, so an id used in one kind is taken in the others. Some kinds refer to others: navigation
 * items need the views, and jobs need the command ids and the setting fields, so those are
 * gathered first. Mistakes go to `issues` and don't stop the remaining checks.
 */
import { isPlainObject } from "../../../shared/json/values";
import type { CodeDeclaration } from "./code-declaration";
import { PLUGIN_CONTRIBUTION_KINDS } from "./constants";
import { checkEditorExtensionDeclarations, type EditorExtensionDeclaration } from "./editor-extensions";
import { checkFileViewerDeclarations, type FileViewerDeclaration } from "./file-viewers";
import {
  type ContractIssue,
  checkClosedFields,
  checkContributionList,
  contractIssue,
  type DeclarationRules,
} from "./issues";
import { checkJobDeclarations, type JobDeclaration } from "./jobs";
import { checkMarkdownBlockDeclarations, type MarkdownBlockDeclaration } from "./markdown-blocks";
import { checkNoteActionDeclarations, type NoteActionDeclaration } from "./note-actions";
import { checkSettingsContribution, NO_SETTINGS, type SettingsDeclaration, type SettingsSummary } from "./settings";
import { isLocalId } from "./text-rules";

/** A view, a command or a way to show what was found. */
export interface ContributionDeclaration {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
}

/** A button that opens a view of the same plug-in. */
export interface NavigationItemDeclaration extends ContributionDeclaration {
  /**
   * The id of an entry in `views`.
   */
  readonly view: string;
}

/** Everything that a plug-in adds to the application. Ids are unique over all lists. */
export interface PluginContributions {
  readonly views?: readonly ContributionDeclaration[];
  readonly commands?: readonly ContributionDeclaration[];
  readonly navigationItems?: readonly NavigationItemDeclaration[];
  readonly searchPresentations?: readonly ContributionDeclaration[];
  readonly markdownBlocks?: readonly MarkdownBlockDeclaration[];
  readonly editorExtensions?: readonly EditorExtensionDeclaration[];
  readonly noteActions?: readonly NoteActionDeclaration[];
  readonly fileViewers?: readonly FileViewerDeclaration[];
  readonly settings?: SettingsDeclaration;
  readonly jobs?: readonly JobDeclaration[];
}

/** What the rest of the manifest is compared with. */
export interface ContributionSummary {
  readonly settings: SettingsSummary;
  /**
   * A count is enough here, as only the plug-in's permissions depend on it. The kinds given as
   * `CodeDeclaration` are also compared one by one.
   */
  readonly jobs: number;
  readonly markdownBlocks: readonly CodeDeclaration[];
  readonly editorExtensions: number;
  readonly noteActions: readonly CodeDeclaration[];
  readonly fileViewers: readonly CodeDeclaration[];
}

const RULES: DeclarationRules = {
  code: "manifest.invalid-contribution",
  required: ["id", "title"],
  optional: ["icon"],
  messages: {
    list: "Expected a non-empty bounded contribution array.",
    entry: "Expected a contribution object.",
    id: "Invalid contribution ID.",
    title: "Invalid contribution title.",
    icon: "Invalid icon ID.",
  },
};
/**
 * Messages and code are those of `RULES`; only the additional required field differs.
 */
const NAVIGATION_RULES: DeclarationRules = { ...RULES, required: ["id", "title", "view"] };

export function checkContributions(value: unknown, issues: ContractIssue[]): ContributionSummary {
  const path = "/contributes";
  if (!isPlainObject(value)) {
    issues.push(contractIssue("manifest.invalid-contributes", path, "Expected a contributions object."));
    // There is nothing to look into, but the caller still gets a full summary, with zero counts
    // and empty lists.
    return summaryOf({});
  }
  checkClosedFields(value, [], PLUGIN_CONTRIBUTION_KINDS, path, issues);
  // An object with only an unknown field isn't empty: it gets the issue for that field, not this
  // one.
  if (Object.keys(value).length === 0) {
    issues.push(contractIssue("manifest.invalid-contributes", path, "At least one contribution is required."));
  }

  // The order of these checks decides which of two equal ids is reported.
  const declared = new Map<string, string>();
  const { views, commands, navigationItems, searchPresentations } = value;
  if (views !== undefined) checkContributionList(views, `${path}/views`, RULES, declared, issues);
  // Filled while the commands are checked and read by the check of jobs at the end. It stays empty
  // if there are no commands.
  const commandIds = new Set<string>();
  if (commands !== undefined) {
    checkContributionList(commands, `${path}/commands`, RULES, declared, issues, ({ id }) => {
      if (isLocalId(id)) commandIds.add(id);
    });
  }
  if (navigationItems !== undefined) {
    // Reads the views as they stand, so a view with a mistake elsewhere, say in its title, can
    // still be referred to. Otherwise one mistake would cause a second issue here.
    const viewIds = new Set(Array.isArray(views) ? views.filter(isPlainObject).map(({ id }) => id) : []);
    checkContributionList(
      navigationItems,
      `${path}/navigationItems`,
      NAVIGATION_RULES,
      declared,
      issues,
      (item, at) => {
        // `isLocalId` is needed besides the lookup: a view without an id puts undefined into the
        // set, and an item without a `view` would then match it.
        if (isLocalId(item["view"]) && viewIds.has(item["view"])) return;
        issues.push(contractIssue(RULES.code, `${at}/view`, "Navigation item must reference a declared view."));
      },
    );
  }
  if (searchPresentations !== undefined) {
    checkContributionList(searchPresentations, `${path}/searchPresentations`, RULES, declared, issues);
  }
  /** Runs the check of a kind that is there. */
  const check = <T>(kind: string, run: (list: unknown) => T): T | undefined =>
    value[kind] === undefined ? undefined : run(value[kind]);
  // Only undefined counts as absent; null is passed on to the check of its kind.
  const markdownBlocks = check("markdownBlocks", (list) => checkMarkdownBlockDeclarations(list, issues, declared));
  const editorExtensions = check("editorExtensions", (list) =>
    checkEditorExtensionDeclarations(list, issues, declared),
  );
  const noteActions = check("noteActions", (list) => checkNoteActionDeclarations(list, issues, declared));
  const fileViewers = check("fileViewers", (list) => checkFileViewerDeclarations(list, issues, declared));
  // Doesn't get `declared`: names in the settings form don't compete with the ids of
  // contributions.
  const settings = check("settings", (form) => checkSettingsContribution(form, `${path}/settings`, issues));
  // Must come before the jobs, which are checked against these fields. Without settings, those of
  // `NO_SETTINGS` stand in.
  const fields = (settings ?? NO_SETTINGS).fields;
  const jobs = check("jobs", (list) =>
    checkJobDeclarations(list, `${path}/jobs`, issues, declared, commandIds, fields),
  );
  return summaryOf({ markdownBlocks, editorExtensions, noteActions, fileViewers, settings, jobs });
}

function summaryOf(found: Partial<ContributionSummary>): ContributionSummary {
  // Defaults apply to undefined as well as to missing fields, so kinds that `check` skipped end up
  // as zero or an empty list.
  const { settings = NO_SETTINGS, jobs = 0, editorExtensions = 0 } = found;
  const { markdownBlocks = [], noteActions = [], fileViewers = [] } = found;
  return { settings, jobs, markdownBlocks, editorExtensions, noteActions, fileViewers };
}
