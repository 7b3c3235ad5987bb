/*
 * Checks the files that a packaged plug-in declares against its integrity map. Entry, styles,
 * assets and build proof put their paths into one shared set, so that a file named under two
 * members is found at the second. The integrity map is compared with that set last, because it is
 * complete only then. Findings go to `issues`, and a faulty member doesn't keep the next from
 * being checked.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { type ContractIssue, checkClosedFields, contractIssue, isBoundedList } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { canonicalPluginPath } from "./package-path";
import { isSha256Revision } from "./text-rules";

/** How the files of each packaged runtime may begin. A live plug-in has no files. */
const ENTRY_RULES = {
  native: { ending: /\.m?js$/, message: "Native entry must be .js or .mjs." },
  "sandboxed-page": { ending: /\.html?$/, message: "Sandboxed page entry must be .html or .htm." },
} as const;

/**
 * Taken from the keys of the table, so that a new row there extends the type, the guard and the
 * check of endings together.
 */
export type PackagedRuntime = keyof typeof ENTRY_RULES;

/**
 * Asks for an own key, so that an inherited name such as "toString" is no runtime.
 */
export function isPackagedRuntime(runtime: unknown): runtime is PackagedRuntime {
  return typeof runtime === "string" && Object.hasOwn(ENTRY_RULES, runtime);
}

/** Checks that a package names each of its files once, with its digest. */
export function checkPackageFiles(document: PlainObject, runtime: PackagedRuntime, issues: ContractIssue[]): void {
  const report = (code: string, path: string, message: string) =>
    issues.push(contractIssue(`manifest.${code}`, path, message));
  const declared = new Set<string>();
  const { entry, styles, assets, editorExtensionBuild: build, integrity } = document;

  const entryPath = canonicalPluginPath(entry);
  if (entryPath === null) {
    report("invalid-entry", "/entry", "Expected a canonical packaged entry path.");
  } else {
    // Noted before its ending is checked: an entry with the wrong ending still counts as declared,
    // and its integrity key is not reported as well.
    declared.add(entryPath);
    const { ending, message } = ENTRY_RULES[runtime];
    if (!ending.test(entryPath)) report("invalid-entry", "/entry", message);
  }
  checkPathList(styles, "/styles", issues, declared);
  if (Array.isArray(styles)) {
    for (const [index, style] of styles.entries()) {
      // What is no string is left to `checkPathList`.
      if (typeof style !== "string" || style.endsWith(".css")) continue;
      report("invalid-path-list", `/styles/${index}`, "Stylesheet path must end in .css.");
    }
  }
  checkPathList(assets, "/assets", issues, declared);
  if (build !== undefined) checkBuildProof(build, runtime, issues, declared);

  if (!isPlainObject(integrity)) {
    report("invalid-integrity", "/integrity", "Packaged plugins require a closed integrity map.");
    return;
  }
  for (const [path, digest] of Object.entries(integrity)) {
    // A well-formed path that nobody declared passes here if its digest is valid; the comparison
    // of keys below finds it.
    const isPath = declared.has(path) || canonicalPluginPath(path) !== null;
    if (isPath && isSha256Revision(digest)) continue;
    report("invalid-integrity", `/integrity/${path}`, "Invalid integrity path or SHA-256 digest.");
  }
  const keys = Object.keys(integrity);
  // Keys of an object are unique, so equal counts and every key declared mean equal sets. With two
  // files declared and only one in the map, the counts 1 and 2 differ.
  if (keys.length !== declared.size || !keys.every((path) => declared.has(path))) {
    const message = "Integrity keys must exactly equal every declared entry, style, asset, and build-proof path.";
    report("integrity-path-mismatch", "/integrity", message);
  }
  // One more for the manifest, which can't be in the set because `canonicalPluginPath` refuses its
  // name. Each list has its own bound, but only here is the sum held to the limit.
  if (declared.size + 1 > PLUGIN_LIMITS.packageFiles) {
    report("invalid-path-list", "/", `Installed payload exceeds ${PLUGIN_LIMITS.packageFiles} files.`);
  }
}

/** Checks a list of files, and notes them among the `declared` ones. */
export function checkPathList(list: unknown, path: string, issues: ContractIssue[], declared: Set<string>): void {
  if (list === undefined) return;
  // One place is left for the manifest.
  if (!isBoundedList(list, PLUGIN_LIMITS.packageFiles - 1)) {
    issues.push(contractIssue("manifest.invalid-path-list", path, "Expected a bounded non-empty path array."));
    return;
  }
  for (const [index, item] of list.entries()) {
    const at = `${path}/${index}`;
    const file = canonicalPluginPath(item);
    if (file === null) {
      issues.push(contractIssue("manifest.invalid-path-list", at, "Invalid canonical plugin-relative path."));
    } else if (declared.has(file)) {
      issues.push(contractIssue("manifest.duplicate-path", at, "Path is declared more than once."));
    } else {
      declared.add(file);
    }
  }
}

function checkBuildProof(
  build: unknown,
  runtime: PackagedRuntime,
  issues: ContractIssue[],
  declared: Set<string>,
): void {
  const at = "/editorExtensionBuild";
  const report = (message: string) =>
    issues.push(contractIssue("manifest.invalid-editor-extension-build", at, message));
  if (runtime !== "native" || !isPlainObject(build)) {
    report("Editor-extension build proof is native-only.");
    return;
  }
  checkClosedFields(build, ["proofVersion", "path"], [], at, issues);
  const path = canonicalPluginPath(build["path"]);
  // For a null path `?.` gives undefined, which counts as a wrong ending, so the branches below
  // have a string.
  if (build["proofVersion"] !== 1 || !path?.endsWith(".json")) {
    report("Expected a version-1 canonical JSON build-proof path.");
  } else if (declared.has(path)) {
    issues.push(contractIssue("manifest.duplicate-path", `${at}/path`, "Build-proof path is declared more than once."));
  } else {
    // From here on the integrity map must hold a digest for the proof too.
    declared.add(path);
  }
}
