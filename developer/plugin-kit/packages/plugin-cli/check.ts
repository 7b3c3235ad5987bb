/*
 * Puts a built `dist/` through the application's own evaluation, with ports that read from the
 * disk in place of the application's storage. A package is first compared with its manifest by
 * file names, then evaluated, then its editor proof, if it has one, and its pages or styles are
 * checked. The first failure ends it with an error, and a pass returns the line to print. A live
 * bundle has no package files to compare, so it goes to the evaluation at once.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { compareText } from "../../../../shared/json/values";
import { scanNativeEntryImports } from "../../../../ui/plugins/host/entry-imports";
import { type EvaluationPorts, evaluatePackage, isReadPackage } from "../../../../ui/plugins/host/evaluate-package";
import { DEFAULT_RECORD } from "../../../../ui/plugins/host/state-records";
import { refuseLiveContent } from "../../../../ui/plugins/live/refuse-content";
import { verifyEditorExtensionBuildProof } from "../../../../ui/records/plugin-api/build-proof";
import { LIVE_BUNDLE_FILE, PLUGIN_FOLDER } from "../../../../ui/records/plugin-api/constants";
import { validatePluginManifestV2 } from "../../../../ui/records/plugin-api/manifest";
import { listFiles } from "./files";
import { checkShownFiles } from "./files-check";
import { tellFindings } from "./findings";
import { readJson, readSourceManifest } from "./manifest-file";

/** Looks at a built plug-in as the application does before it asks somebody to approve it. */
export async function checkPlugin(folder: string): Promise<string> {
  const dist = path.join(folder, "dist");
  // The bundle file alone decides which way to go, before any manifest is looked for.
  if (existsSync(path.join(dist, LIVE_BUNDLE_FILE))) return checkLivePlugin(folder, dist);
  if (!existsSync(path.join(dist, "manifest.json"))) {
    throw new Error("Run the build before packaging; dist/manifest.json is missing.");
  }
  const checked = validatePluginManifestV2(await readJson(path.join(dist, "manifest.json")));
  if (!checked.ok) throw tellFindings("Built manifest failed validation.", checked.issues);
  const { manifest } = checked;
  if (manifest.runtime === "live-sandboxed") throw new Error("A live plug-in is no package.");
  // The integrity table doesn't list the manifest itself, so its name is added; without it the
  // file would count as unexpected.
  const declared = ["manifest.json", ...Object.keys(manifest.integrity)];
  const present = await listFiles(dist);
  // Extra files are looked for before missing ones, so a file renamed in `dist/` is reported under
  // its new name.
  const unexpected = present.find((name) => !declared.includes(name));
  if (unexpected !== undefined) throw new Error(`Unexpected file in payload: ${unexpected}`);
  const missing = declared.find((name) => !present.includes(name));
  if (missing !== undefined) throw new Error(`Declared payload file is missing: ${missing}`);

  // Runs before the proof and the page are looked at, so a digest that doesn't match is reported
  // first.
  await evaluate(manifest.id, portsOf(dist, present));
  const files = new Map<string, Uint8Array<ArrayBuffer>>();
  for (const name of present) files.set(name, new Uint8Array(await readFile(path.join(dist, name))));
  const { editorExtensionBuild, entry } = manifest;
  // Only a manifest that declares such a build has a proof to verify; it's compared with the true
  // size of the entry.
  if (editorExtensionBuild) {
    const entryBytes = files.get(entry)!.length;
    const proven = verifyEditorExtensionBuildProof(manifest, files.get(editorExtensionBuild.path)!, { entryBytes });
    if (!proven.ok) throw tellFindings("The application would refuse this package.", proven.issues);
  }
  // What remains are the payload files, without the manifest, which is passed separately.
  files.delete("manifest.json");
  await checkShownFiles(manifest, files);
  const names = declared.sort(compareText).join(", ");
  return `Package OK: install ${names} under ${PLUGIN_FOLDER}/${manifest.id}/.`;
}

async function checkLivePlugin(folder: string, dist: string): Promise<string> {
  // The id comes from the manifest in the sources, as `dist/` needn't hold one for a live plug-in.
  const { manifest } = await readSourceManifest(folder);
  await evaluate(manifest.id, portsOf(dist, []));
  return `Live bundle OK for ${manifest.id}. Install ${LIVE_BUNDLE_FILE} under ${PLUGIN_FOLDER}/${manifest.id}/.`;
}

/** Fails with what the application would say of the package. */
async function evaluate(id: string, ports: EvaluationPorts): Promise<void> {
  const found = await evaluatePackage(id, ports, { selected: true });
  // A result of null falls through too, and then fails with the general message and no findings.
  if (found && isReadPackage(found)) return;
  const findings = (found?.diagnostics ?? []).map(({ code, message, details }) => ({
    ...{ code, message, path: textOf(details?.["path"]), file: textOf(details?.["file"]) },
  }));
  throw tellFindings("The application would refuse this package.", findings);
}

/**
 * The details of a diagnostic are untyped, so anything but a string is left out of the finding.
 */
const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/**
 * Builds the surroundings that `evaluatePackage` expects. Reads go to `dist`, whatever folder is
 * asked for, and nothing is remembered between runs.
 */
function portsOf(dist: string, files: readonly string[]): EvaluationPorts {
  const read = async (name: string) => new Uint8Array(await readFile(path.join(dist, name)));
  return {
    source: {
      vaultIdentity: "",
      listCandidates: async () => ({ candidates: [], overflow: false }),
      // Null tells of a missing manifest without an error, as a live bundle may have none.
      readManifest: async () => (existsSync(path.join(dist, "manifest.json")) ? read("manifest.json") : null),
      readLiveBundle: () => read(LIVE_BUNDLE_FILE),
      // Sizes and times are given as 0 and not measured, so nothing may rely on them here; the
      // real bytes come from `readPackageFile`.
      listPackageEntries: async () => ({
        entries: files.map((name) => ({ path: name, kind: "file", sizeBytes: 0, modifiedAt: 0 })),
        overflow: false,
      }),
      readPackageFile: (_folder, name) => read(name),
    },
    cache: {
      ...{ has: () => false, findDigest: () => null },
      // Claims success but stores nothing. As `has` and `findDigest` never find anything either,
      // each check starts from the files themselves.
      put: async ({ digest }) => ({ ok: true, handle: digest, digest, sizeBytes: 0 }),
    },
    platform: "desktop",
    // Every plug-in gets the default record, so the state that somebody's application keeps
    // doesn't affect the result.
    stateOf: () => DEFAULT_RECORD,
    findEntryImports: async (source) => scanNativeEntryImports(source),
    checkLiveContent: async (bundle) => refuseLiveContent(bundle),
  };
}
