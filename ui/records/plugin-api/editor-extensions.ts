/*
 * Checks the editor extensions of a manifest and gives their number, which is later compared with
 * the permission for them. The shared list check handles what all contributions have in common,
 * such as ids and titles, and calls back for each entry to check the fields that only extensions
 * have. Those checks are independent of each other, so one entry can yield several issues.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type BlockConfigSchema, checkBlockConfigSchema } from "./block-config";
import {
  EDITOR_EXTENSION_MODES,
  EDITOR_EXTENSION_PRIORITY_TIERS,
  type EditorExtensionMode,
  type EditorExtensionPriorityTier,
  PLUGIN_HOST_API_VERSION,
} from "./constants";
import {
  type ContractIssue,
  checkClosedFields,
  checkContributionList,
  contractIssue,
  type DeclarationRules,
  isDistinctList,
} from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { isLocalId } from "./text-rules";

/** Something that a native plug-in adds to the text editor. */
export interface EditorExtensionDeclaration {
  readonly id: string;
  readonly title: string;
  /**
   * One exact version, not a range as for the plug-in itself.
   */
  readonly hostApiVersion: string;
  readonly appliesTo: { readonly modes: readonly EditorExtensionMode[]; readonly noteTypes?: readonly string[] };
  readonly priority: { readonly tier: EditorExtensionPriorityTier; readonly order: number };
  readonly configSchema: BlockConfigSchema;
}

/**
 * `icon` is in neither list and has no message: extensions have none, unlike views or commands.
 */
const RULES: DeclarationRules = {
  code: "manifest.invalid-editor-extension",
  required: ["id", "title", "hostApiVersion", "appliesTo", "priority", "configSchema"],
  optional: [],
  messages: {
    list: "Expected a non-empty bounded editor-extension declaration array.",
    entry: "Expected an editor-extension declaration.",
    id: "Invalid editor-extension ID.",
    title: "Invalid editor-extension title.",
  },
};

/** Gives how many extensions are declared. */
export function checkEditorExtensionDeclarations(
  list: unknown,
  issues: ContractIssue[],
  declared: Map<string, string>,
): number {
  const report = (path: string, message: string) => issues.push(contractIssue(RULES.code, path, message));
  const checkTarget = (target: PlainObject, path: string) => {
    checkClosedFields(target, ["modes"], ["noteTypes"], path, issues);
    const { modes, noteTypes } = target;
    if (!isDistinctList(modes, isMode, EDITOR_EXTENSION_MODES.length, 1)) {
      report(`${path}/modes`, "Expected unique supported editor modes.");
    }
    // May be left out, unlike `modes`; if it is there, it has to hold valid types.
    if (noteTypes !== undefined && !isDistinctList(noteTypes, isLocalId, PLUGIN_LIMITS.editorExtensionNoteTypes, 1)) {
      report(`${path}/noteTypes`, "Expected unique canonical note types.");
    }
  };
  const checkPriority = (priority: PlainObject, path: string) => {
    checkClosedFields(priority, ["tier", "order"], [], path, issues);
    const { tier, order } = priority;
    const isTier = EDITOR_EXTENSION_PRIORITY_TIERS.includes(tier as EditorExtensionPriorityTier);
    // One issue covers both values, at the path of the whole priority. If `order` is missing, it
    // comes in addition to the one for the missing field, since undefined is no valid order
    // either.
    if (!isTier || !isOrder(order)) report(path, "Invalid editor-extension tier or order.");
  };

  const isList = checkContributionList(
    list,
    "/contributes/editorExtensions",
    RULES,
    declared,
    issues,
    ({ hostApiVersion, appliesTo, priority, configSchema }, path) => {
      // Compared as text: "1.0" or "^1.0.0" doesn't pass for "1.0.0".
      if (hostApiVersion !== PLUGIN_HOST_API_VERSION) {
        report(`${path}/hostApiVersion`, `Expected editor-extension host API ${PLUGIN_HOST_API_VERSION}.`);
      }
      if (isPlainObject(appliesTo)) checkTarget(appliesTo, `${path}/appliesTo`);
      else report(`${path}/appliesTo`, "Expected applicability filters.");
      if (isPlainObject(priority)) checkPriority(priority, `${path}/priority`);
      else report(`${path}/priority`, "Expected an editor-extension priority policy.");
      checkBlockConfigSchema(configSchema, `${path}/configSchema`, issues);
    },
  );
  // Entries with mistakes count too. Otherwise a plug-in whose only extension is faulty would also
  // be told that its permission has no extension to go with it.
  return isList ? list.length : 0;
}

function isMode(value: unknown): value is EditorExtensionMode {
  return EDITOR_EXTENSION_MODES.includes(value as EditorExtensionMode);
}

function isOrder(value: unknown): boolean {
  const { editorExtensionPriorityOrderMin: min, editorExtensionPriorityOrderMax: max } = PLUGIN_LIMITS;
  // `isSafeInteger` already refuses texts, fractions and NaN, so `Number` converts nothing and
  // only satisfies the type checker. Both limits are themselves allowed.
  return Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max;
}
