/*
 * Checks the Markdown blocks that a manifest contributes and gathers what each says of its code.
 * The walk through the list is left to checkContributionList, which takes its field names and
 * wording from RULES and hands each block and its path to a callback. Findings go into the
 * caller's issues array, while the declarations come back as the result.
 */
import { type BlockConfigSchema, checkBlockConfigSchema } from "./block-config";
import { type CodeDeclaration, checkPermissionList, isPluginRuntime } from "./code-declaration";
import {
  MARKDOWN_BLOCK_RENDERER_MODES,
  type MarkdownBlockRendererMode,
  type PluginPermission,
  type PluginRuntime,
} from "./constants";
import { type ContractIssue, checkContributionList, contractIssue, type DeclarationRules } from "./issues";

/** A block in notes that a plug-in draws. The note keeps what was set in it. */
export interface MarkdownBlockDeclaration {
  readonly id: string;
  readonly title: string;
  readonly runtime: PluginRuntime;
  readonly rendererMode: MarkdownBlockRendererMode;
  readonly configSchema: BlockConfigSchema;
  readonly permissions: readonly PluginPermission[];
}

const RULES: DeclarationRules = {
  code: "manifest.invalid-markdown-block",
  required: ["id", "title", "runtime", "rendererMode", "configSchema", "permissions"],
  optional: [],
  messages: {
    list: "Expected a non-empty bounded Markdown block declaration array.",
    entry: "Expected a Markdown block declaration.",
    id: "Invalid Markdown block ID.",
    title: "Invalid Markdown block title.",
  },
};

export function checkMarkdownBlockDeclarations(
  list: unknown,
  issues: ContractIssue[],
  declared: Map<string, string>,
): readonly CodeDeclaration[] {
  const found: CodeDeclaration[] = [];
  checkContributionList(list, "/contributes/markdownBlocks", RULES, declared, issues, (block, path) => {
    const { runtime, rendererMode, configSchema } = block;
    // There is no early return, so one pass can report a wrong runtime, mode and schema of the
    // same block together.
    if (!isPluginRuntime(runtime)) {
      issues.push(contractIssue(RULES.code, `${path}/runtime`, "Unknown Markdown block runtime."));
    }
    if (!MARKDOWN_BLOCK_RENDERER_MODES.includes(rendererMode as MarkdownBlockRendererMode)) {
      issues.push(contractIssue(RULES.code, `${path}/rendererMode`, "Unknown Markdown block renderer mode."));
    }
    checkBlockConfigSchema(configSchema, `${path}/configSchema`, issues);
    // A block is recorded even when its runtime or mode was just refused: runtime "x" adds an
    // issue and still yields a declaration that holds "x". Whoever reads the list must not take
    // these values as known ones.
    found.push({ path, runtime, rendererMode, permissions: checkPermissionList(block, path, RULES.code, issues) });
  });
  return found;
}
