import { existsSync } from "node:fs";
import { mkdir, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import type { PlainObject } from "../../../../shared/json/values";
import { LIVE_BUNDLE_FILE } from "../../../../ui/records/plugin-api/constants";
import { createLivePluginBundle, encodeLivePluginBundle } from "../../../../ui/records/plugin-api/live-bundle";
import { LivePluginContractError } from "../../../../ui/records/plugin-api/live-content";
import { bundleSources } from "./bundle";
import { listFiles } from "./files";
import { tellFindings } from "./findings";
import { readNamedFile } from "./manifest-file";

const SCRIPT = "plugin.js";
const STYLES = "styles.css";

/** Makes the one file that a live plug-in is. Its script may be written as one, or as sources that are joined. */
export async function buildLivePlugin(folder: string, manifest: PlainObject): Promise<string> {
  const { id } = manifest;
  const javascript = existsSync(path.join(folder, "src"))
    ? asLiveScript(textOf((await bundleSources(folder, { minify: true })).bytes))
    : textOf(await readNamedFile(folder, SCRIPT));
  const css = textOf(await readNamedFile(folder, STYLES));
  try {
    const bundle = await createLivePluginBundle({
      ...{ pluginId: id, content: { manifest, javascript, css }, parentRevision: null },
      provenance: {
        ...{ schemaVersion: 1, authorKind: "user", actorId: "plugin-kit", operation: "create" },
        authoredAt: await lastChange(folder),
      },
    });
    const dist = path.join(folder, "dist");
    await mkdir(dist);
    await writeFile(path.join(dist, LIVE_BUNDLE_FILE), encodeLivePluginBundle(bundle));
  } catch (error) {
    if (!(error instanceof LivePluginContractError)) throw error;
    throw tellFindings("The live plug-in is invalid.", error.issues);
  }
  return `Built ${id}: dist/${LIVE_BUNDLE_FILE}.`;
}

const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/** The bundler ends a module with a list of exports, and a live plug-in exports one thing by default. */
export function asLiveScript(module: string): string {
  const script = module.replace(/export\s*\{\s*([\w$]+) as default\s*\};?\s*$/, "export default $1;\n");
  if (/export default [\w$]+;\s*$/.test(script)) return script;
  throw new Error("The live example bundle did not emit one default export.");
}

/** The same sources make the same file, which nobody has to approve again. */
async function lastChange(folder: string): Promise<string> {
  const sources = existsSync(path.join(folder, "src")) ? await listFiles(path.join(folder, "src")) : [];
  const files = ["manifest.json", STYLES, ...(sources.length > 0 ? sources.map((name) => `src/${name}`) : [SCRIPT])];
  const times = await Promise.all(files.map(async (name) => (await stat(path.join(folder, name))).mtimeMs));
  return new Date(Math.max(...times)).toISOString();
}
