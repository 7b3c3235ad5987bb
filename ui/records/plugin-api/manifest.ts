import { isPlainJsonValue } from "../../../shared/json/bounds";
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze } from "../../note/properties/plain-data";
import { isPluginPermission, isPluginRuntime } from "./code-declaration";
import { checkCodeCoherence, checkPermissionCoherence } from "./coherence";
import { PLUGIN_PERMISSIONS, PLUGIN_PLATFORMS, type PluginPermission, type PluginPlatform } from "./constants";
import { checkContributions, type PluginContributions } from "./contributions";
import { type ContractIssue, checkClosedFields, contractIssue, isDistinctList } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { checkNetworkConnections, type NetworkConnectionDeclaration } from "./network-connections";
import { checkPackageFiles, isPackagedRuntime, type PackagedRuntime } from "./package-files";
import { isBoundedProse, isCanonicalPluginId, isDisplayTitle } from "./text-rules";
import { parseSemVer } from "./versions";

interface ManifestOfAnyRuntime {
  readonly id: string;
  readonly name: string;
  /** The plug-in's own. */
  readonly version: string;
  readonly description?: string;
  /** The versions of the plug-in interface with which it works. */
  readonly apiVersion: string;
  readonly platforms: readonly PluginPlatform[];
  readonly permissions: readonly PluginPermission[];
  readonly contributes: PluginContributions;
  readonly network?: readonly NetworkConnectionDeclaration[];
}

/** Of a plug-in that is a folder of files. */
export interface PackagedManifest extends ManifestOfAnyRuntime {
  readonly runtime: PackagedRuntime;
  /** The file that the runtime loads first. */
  readonly entry: string;
  readonly styles?: readonly string[];
  readonly assets?: readonly string[];
  readonly editorExtensionBuild?: { readonly proofVersion: 1; readonly path: string };
  /** The digest of every file that the manifest names. */
  readonly integrity: Readonly<Record<string, string>>;
}

/** Of a plug-in whose code travels in its bundle. */
export interface LiveManifest extends ManifestOfAnyRuntime {
  readonly runtime: "live-sandboxed";
}

export type PluginManifestV2 = PackagedManifest | LiveManifest;

export type ManifestResult =
  | { readonly ok: true; readonly manifest: PluginManifestV2 }
  | { readonly ok: false; readonly issues: readonly ContractIssue[] };

const REQUIRED = ["id", "name", "version", "apiVersion", "runtime", "platforms", "permissions", "contributes"];
const PACKAGE_MEMBERS = ["entry", "styles", "assets", "editorExtensionBuild", "integrity"];

/**
 * Decides whether a document is a manifest. It takes anything, never throws, and gives either an unchangeable copy,
 * with its members in their author's order, or everything that is wrong.
 */
export function validatePluginManifestV2(value: unknown): ManifestResult {
  if (!isPlainObject(value) || !isPlainJsonValue(value)) {
    return refused([contractIssue("manifest.not-object", "", "Expected a manifest object.")]);
  }
  const issues: ContractIssue[] = [];
  const document = cloneJson(value);
  const { runtime, permissions } = document;
  const optional = ["description", "network", ...(runtime === "live-sandboxed" ? [] : PACKAGE_MEMBERS)];
  checkClosedFields(document, REQUIRED, optional, "", issues);
  checkScalars(document, issues);
  const summary = checkContributions(document["contributes"], issues);
  const network = checkNetworkConnections(document["network"], summary.settings, issues);
  if (isPackagedRuntime(runtime)) checkPackageFiles(document, runtime, issues);
  const asked = new Set<unknown>(Array.isArray(permissions) ? permissions : []);
  checkPermissionCoherence(runtime, asked, summary, network.count, issues);
  if (isPluginRuntime(runtime)) checkCodeCoherence(runtime, asked, summary, issues);
  if (issues.length > 0) return refused(issues);
  if (network.canonical) document["network"] = network.canonical;
  return Object.freeze({ ok: true, manifest: deepFreeze(document) as unknown as PluginManifestV2 });
}

function refused(issues: readonly ContractIssue[]): ManifestResult {
  return Object.freeze({ ok: false, issues: Object.freeze(issues) });
}

/** A required member that is missing has been reported already. */
function checkScalars(document: PlainObject, issues: ContractIssue[]): void {
  const check = (member: string, isValid: boolean, message: string) => {
    if (isValid || document[member] === undefined) return;
    const code = `manifest.invalid-${member === "apiVersion" ? "api-version" : member}`;
    issues.push(contractIssue(code, `/${member}`, message));
  };
  const { id, name, version, description, apiVersion, runtime, platforms, permissions } = document;
  check("id", isCanonicalPluginId(id), "Expected lower-case words and digits joined by hyphens.");
  check("name", isDisplayTitle(name), "Invalid plugin name.");
  check("version", parseSemVer(version) !== null, "Expected a semantic version such as 1.0.0.");
  check("description", isBoundedProse(description, PLUGIN_LIMITS.descriptionCharacters), "Invalid plugin description.");
  // A range that can't be read may be of a later version. Whoever asks whether the plug-in runs here tells that.
  check("apiVersion", isDisplayTitle(apiVersion), "Expected a range of Plugin API versions.");
  check("runtime", isPluginRuntime(runtime), "Unknown plugin runtime.");
  check(
    "platforms",
    isDistinctList(platforms, isPlatform, PLUGIN_PLATFORMS.length, 1),
    "Expected unique known platforms.",
  );
  check(
    "permissions",
    isDistinctList(permissions, isPluginPermission, PLUGIN_PERMISSIONS.length),
    "Expected unique Plugin API permissions.",
  );
}

function isPlatform(value: unknown): value is PluginPlatform {
  return PLUGIN_PLATFORMS.includes(value as PluginPlatform);
}

/** A manifest was refused. The message is that of the first finding. */
export class PluginManifestError extends Error {
  override readonly name = "PluginManifestError";

  constructor(readonly issues: readonly ContractIssue[]) {
    super(issues[0]?.message ?? "Invalid plugin manifest.");
  }
}

export function assertPluginManifestV2(value: unknown): PluginManifestV2 {
  const result = validatePluginManifestV2(value);
  if (!result.ok) throw new PluginManifestError(result.issues);
  return result.manifest;
}
