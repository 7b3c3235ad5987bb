/*
 * Bundles the sources, gathers the files that the manifest names, and seals them with digests into
 * `dist/`. Everything stays in memory until the finished payload has passed the same validation
 * function that the check of payloads exports, so a failed build leaves no `dist/` behind. Live
 * plug-ins branch off early to a builder of their own. The proof for editor extensions needs the
 * bundle's metafile, so it's made after bundling and before the digests.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Metafile } from "esbuild";
import { contentRevision } from "../../../../shared/json/digest";
import { compareText } from "../../../../shared/json/values";
import { ACTIVATE_MISSING } from "../../../../ui/plugins/contracts/errors";
import {
  BUILD_PROOF_BUILDER,
  BUILD_PROOF_VERSION,
  EDITOR_RUNTIME_PACKAGES,
} from "../../../../ui/records/plugin-api/build-proof";
import type { PackagedManifest } from "../../../../ui/records/plugin-api/manifest";
import { validateInstalledPluginPayload } from "../../../../ui/records/plugin-api/payload";
import { bundleSources } from "./bundle";
import { tellFindings } from "./findings";
import { checkImports } from "./imports";
import { buildLivePlugin } from "./live";
import { readNamedFile, readSourceManifest } from "./manifest-file";

/** Makes `dist/` of a plug-in's sources: the files that its manifest names, each with its digest. */
export async function buildPlugin(folder: string): Promise<string> {
  // Else the check would praise, and the author install, what an earlier build has made.
  const dist = path.join(folder, "dist");
  // `force` makes a missing `dist/` no error, as on the first build.
  await rm(dist, { recursive: true, force: true });
  const { source, manifest } = await readSourceManifest(folder);
  if (manifest.runtime === "live-sandboxed") return buildLivePlugin(folder, source);
  // The bundle takes its name from the manifest: the entry of a native plug-in, or the first `.js`
  // asset of a page, whose entry isn't the script.
  const script =
    manifest.runtime === "native" ? manifest.entry : manifest.assets?.find((asset) => asset.endsWith(".js"));
  if (script === undefined) throw new Error("Declare the bundled page script under manifest.assets.");
  if (manifest.runtime === "native") await checkImports(folder);

  const { bytes, metafile } = await bundleSources(folder);
  const { exports = [] } = Object.values(metafile.outputs)[0]!;
  // A default export is accepted by its name alone; what it holds isn't looked at here.
  if (manifest.runtime === "native" && !exports.some((name) => name === "activate" || name === "default")) {
    throw new Error(ACTIVATE_MISSING);
  }
  const files = new Map([[script, bytes]]);
  const proof = manifest.editorExtensionBuild?.path;
  if (proof !== undefined) files.set(proof, buildProof(script, bytes, metafile));
  for (const name of [manifest.entry, ...(manifest.styles ?? []), ...(manifest.assets ?? [])]) {
    // Names that are already in the map are generated, so the script and the proof are never read
    // from the folder, even where the manifest lists them again among its assets.
    if (!files.has(name)) files.set(name, await readNamedFile(folder, name));
  }

  // A fixed order makes the integrity table come out the same for the same files, whatever order
  // the manifest names them in.
  const sealed = [...files].sort(([a], [b]) => compareText(a, b));
  // The manifest has no digest of its own here, since writing one into it would change the very
  // bytes it stands for.
  const integrity = Object.fromEntries(sealed.map(([name, content]) => [name, contentRevision(content)]));
  const closed = { ...source, integrity };
  const text = Buffer.from(`${JSON.stringify(closed, null, 2)}\n`);
  // The manifest is listed with its size but without a digest; the sizes are those of the bytes
  // about to be written.
  const checked = validateInstalledPluginPayload(closed, [
    { path: "manifest.json", kind: "file", sizeBytes: text.length },
    ...sealed.map(([name, content]) => ({
      ...{ path: name, kind: "file", sizeBytes: content.length, sha256: integrity[name] },
    })),
  ]);
  if (!checked.ok) {
    const codes = checked.issues.map(({ code }) => code).join(", ");
    throw tellFindings(`Closed payload is invalid: ${codes}`, checked.issues);
  }
  for (const [name, content] of [...sealed, ["manifest.json", text] as const]) {
    const file = path.join(dist, name);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, content);
  }
  // The one added is `manifest.json`, which isn't in `sealed`: a script, a style and an icon make
  // 4 files.
  return `Built ${manifest.id}: ${sealed.length + 1} closed files under dist/.`;
}

/** Shows the application that an extension of its editor brings no editor of its own. */
function buildProof(entry: PackagedManifest["entry"], bytes: Uint8Array, { inputs, outputs }: Metafile): Uint8Array {
  // esbuild leaves `external` out where it doesn't apply. Comparing with `true` writes an explicit
  // `false`, where `JSON.stringify` would drop an undefined member.
  const importsOf = (list: Metafile["inputs"][string]["imports"]) =>
    list.map((each) => ({ path: each.path, kind: each.kind, external: each.external === true }));
  const output = Object.values(outputs)[0]!;
  const proof = {
    version: BUILD_PROOF_VERSION,
    builder: BUILD_PROOF_BUILDER,
    entry,
    entryDigest: contentRevision(bytes),
    externalPackages: EDITOR_RUNTIME_PACKAGES,
    inputs: Object.entries(inputs).map(([name, input]) => ({
      ...{ path: name, bytes: input.bytes, imports: importsOf(input.imports) },
    })),
    outputs: [
      {
        ...{ path: entry, bytes: bytes.length, entryPoint: output.entryPoint },
        imports: output.imports.map((each) => ({ path: each.path, kind: each.kind, external: each.external === true })),
      },
    ],
  };
  return Buffer.from(`${JSON.stringify(proof, null, 2)}\n`);
}
