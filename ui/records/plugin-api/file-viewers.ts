/*
 * Checks the file viewers that a plug-in manifest declares and adds a finding to the caller's list
 * for whatever is wrong. The shared list check goes over the fields, id, title and icon of an
 * entry and then calls back here for the members that only a viewer has. The map of declared ids
 * is the caller's too, so an id clashes with those noted in it before. Entries with findings are
 * returned as well, so the result means little until the caller has looked at the findings.
 */
import { type CodeDeclaration, checkPermissionList, isPluginRuntime } from "./code-declaration";
import {
  FILE_VIEWER_RENDERER_MODES,
  type FileViewerRendererMode,
  type PluginPermission,
  type PluginRuntime,
} from "./constants";
import {
  type ContractIssue,
  checkContributionList,
  contractIssue,
  type DeclarationRules,
  isDistinctList,
} from "./issues";
import { PLUGIN_LIMITS } from "./limits";

/** A view in which files of certain kinds open. */
export interface FileViewerDeclaration {
  readonly id: string;
  readonly title: string;
  readonly icon?: string;
  readonly runtime: PluginRuntime;
  readonly rendererMode: FileViewerRendererMode;
  /**
   * Has to hold both "ui.file.viewer" and "assets.read"; others may stand beside them.
   */
  readonly permissions: readonly PluginPermission[];
  /** In lower case, without the dot. */
  readonly extensions: readonly string[];
  /**
   * At least one, all different and without parameters.
   */
  readonly mediaTypes: readonly string[];
  /** The largest file that the viewer takes. */
  readonly maxBytes: number;
  /** The form in which it receives the file. */
  readonly content: "bytes" | "text";
}

const RULES: DeclarationRules = {
  code: "manifest.invalid-file-viewer",
  required: [
    "id",
    "title",
    "runtime",
    "rendererMode",
    "permissions",
    "extensions",
    "mediaTypes",
    "maxBytes",
    "content",
  ],
  optional: ["icon"],
  messages: {
    list: "Expected a non-empty bounded file-viewer declaration array.",
    entry: "Expected a file-viewer declaration.",
    id: "Invalid file-viewer ID.",
    title: "Invalid file-viewer title.",
    icon: "Invalid file-viewer icon.",
  },
};

/**
 * One to 32 characters, the first a letter or digit. "md" and "c++" pass; ".md", "MD" and "tar.gz"
 * do not, since neither a dot nor a capital is in the classes.
 */
const EXTENSION = /^[a-z0-9][a-z0-9+_-]{0,31}$/;
const MEDIA_TYPE = /^[a-z0-9][a-z0-9!#$&^_.+-]{0,63}\/[a-z0-9][a-z0-9!#$&^_.+-]{0,127}$/;

export function checkFileViewerDeclarations(
  list: unknown,
  issues: ContractIssue[],
  declared: Map<string, string>,
): readonly CodeDeclaration[] {
  const found: CodeDeclaration[] = [];
  checkContributionList(list, "/contributes/fileViewers", RULES, declared, issues, (viewer, path) => {
    const report = (member: string, message: string) =>
      issues.push(contractIssue(RULES.code, `${path}/${member}`, message));
    const { runtime, rendererMode, extensions, mediaTypes, maxBytes, content } = viewer;
    if (!isPluginRuntime(runtime)) report("runtime", "Unknown file-viewer runtime.");
    if (!FILE_VIEWER_RENDERER_MODES.includes(rendererMode as FileViewerRendererMode)) {
      report("rendererMode", "Unknown file-viewer renderer mode.");
    }
    const permissions = checkPermissionList(viewer, path, RULES.code, issues);
    if (!permissions.includes("ui.file.viewer") || !permissions.includes("assets.read")) {
      report("permissions", "A file viewer must declare ui.file.viewer and assets.read.");
    }
    if (!isListOf(EXTENSION, extensions, PLUGIN_LIMITS.fileViewerExtensions)) {
      report("extensions", "Expected unique file extensions in lower case, without the dot.");
    }
    if (!isListOf(MEDIA_TYPE, mediaTypes, PLUGIN_LIMITS.fileViewerMediaTypes)) {
      report("mediaTypes", "Expected unique media types in lower case.");
    }
    // Number.isSafeInteger converts nothing, so the text "100" is refused here already, as are
    // fractions and NaN. Number() below it only satisfies the type checker.
    if (
      !Number.isSafeInteger(maxBytes) ||
      Number(maxBytes) <= 0 ||
      Number(maxBytes) > PLUGIN_LIMITS.fileViewerMaxBytes
    ) {
      report("maxBytes", "Invalid file-viewer byte cap.");
    }
    if (content !== "bytes" && content !== "text") report("content", "Expected bytes or text viewer content.");
    // Added whatever was reported above, so the runtime and renderer mode may still be unknown
    // values here.
    found.push({ path, runtime, rendererMode, permissions });
  });
  return found;
}

/**
 * The minimum of 1 refuses an empty list. Repeats are refused too: ["md", "md"] has two entries
 * but makes a set of one.
 */
function isListOf(pattern: RegExp, list: unknown, max: number): boolean {
  const matches = (item: unknown): item is string => typeof item === "string" && pattern.test(item);
  return isDistinctList(list, matches, max, 1);
}
