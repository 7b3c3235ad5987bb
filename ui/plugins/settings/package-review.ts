import type { PluginPermission } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import { listDeclaredPackagePaths } from "../../records/plugin-api/package-digest";
import type { PluginCandidate } from "../contracts/inventory";
import type { ApprovedIdentity } from "../host/state-records";

/** What became of one thing since somebody approved the plug-in. */
export interface ReviewChange {
  readonly kind: "added" | "removed" | "changed";
  readonly name: string;
}

/** What somebody sees before they let a package run. */
export interface PackageReview {
  readonly candidate: PluginCandidate;
  readonly permissions: readonly PluginPermission[];
  /** Where it may connect to: an address, or the setting from which one comes. */
  readonly origins: readonly string[];
  readonly files: readonly string[];
  /** All that a live plug-in consists of, beside what was approved before. */
  readonly code: { readonly text: string; readonly before: string | null } | null;
  /** How it differs from the package that was approved before; null for a new one. */
  readonly update: {
    readonly version: string;
    readonly permissions: readonly ReviewChange[];
    /** Null when this device no longer has the approved package. */
    readonly origins: readonly ReviewChange[] | null;
    readonly files: readonly ReviewChange[] | null;
  } | null;
}

export function reviewPackage(
  candidate: PluginCandidate,
  manifest: PluginManifestV2,
  approved: { readonly identity: ApprovedIdentity; readonly manifest: PluginManifestV2 | null } | null,
  code: PackageReview["code"] = null,
): PackageReview {
  const before = approved?.manifest ?? null;
  return {
    candidate,
    permissions: manifest.permissions,
    origins: originsOf(manifest),
    files: manifest.runtime === "live-sandboxed" ? [] : listDeclaredPackagePaths(manifest),
    code,
    update: approved && {
      version: approved.identity.version,
      permissions: compare(asRecord(approved.identity.permissions), asRecord(manifest.permissions)),
      origins: before && compare(asRecord(originsOf(before)), asRecord(originsOf(manifest))),
      files: before && compare(filesOf(before), filesOf(manifest)),
    },
  };
}

/** The digest of every file beside the manifest. A live plug-in has none: it is one text. */
function filesOf(manifest: PluginManifestV2): Readonly<Record<string, string>> {
  return manifest.runtime === "live-sandboxed" ? {} : manifest.integrity;
}

export function originsOf({ network = [], contributes }: PluginManifestV2): readonly string[] {
  const fields = (contributes.settings?.sections ?? []).flatMap((section) => section.fields);
  return network.map((connection) => {
    if (connection.origin !== undefined) return connection.origin;
    const field = fields.find(({ key }) => key === connection.originSetting);
    return `the address in the setting “${field?.title ?? connection.originSetting}”`;
  });
}

function asRecord(names: readonly string[]): Readonly<Record<string, string>> {
  return Object.fromEntries(names.map((name) => [name, name]));
}

function compare(
  before: Readonly<Record<string, string>>,
  after: Readonly<Record<string, string>>,
): readonly ReviewChange[] {
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])].sort();
  return names.flatMap((name): ReviewChange[] => {
    if (!Object.hasOwn(before, name)) return [{ kind: "added", name }];
    if (!Object.hasOwn(after, name)) return [{ kind: "removed", name }];
    return before[name] === after[name] ? [] : [{ kind: "changed", name }];
  });
}
