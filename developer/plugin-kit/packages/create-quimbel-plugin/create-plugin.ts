/*
 * Makes a new plug-in folder from a template. All template files are read into a map as text,
 * renamed and revised there, and checked; writing starts only after that, so a refused name or id
 * leaves nothing on the disk. Templates must therefore hold text files only, with a
 * `manifest.json` and a `package.json` at their root.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { validatePluginManifestV2 } from "../../../../ui/records/plugin-api/manifest";
import type { PluginOptions } from "./options";

type Json = Record<string, unknown>;

/** Beside this script in the package. */
const TEMPLATES = fileURLToPath(new URL("../templates", import.meta.url));

/** Copies a template under the names of a new plug-in. What lies in its folder already is never touched. */
export async function createPlugin(options: PluginOptions): Promise<PluginOptions> {
  const { folder, template, id, name, api, description, author, features } = options;
  // A folder that can't be read counts as empty, which is the usual case of one that doesn't exist
  // yet.
  const existing = await readdir(folder).catch(() => []);
  if (existing.length > 0) throw new Error(`${folder} isn't empty. Choose a folder that doesn't exist yet.`);
  const from = path.join(TEMPLATES, template);
  const { id: oldId, name: oldName } = JSON.parse(await readFile(path.join(from, "manifest.json"), "utf8"));
  const files = new Map<string, string>();
  for (const entry of await readdir(from, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) continue;
    const file = path.join(entry.parentPath, entry.name);
    const text = await readFile(file, "utf8");
    // Markdown shows the name as it is, while other files get it escaped: `My "best" one` becomes
    // `My \"best\" one` there.
    const shownName = file.endsWith(".md") ? name : forText(name);
    // The replacements are functions because `replaceAll` would read `$&` or `$1` in a plain
    // replacement string as a pattern.
    files.set(
      path.relative(from, file),
      text.replaceAll(oldId, () => id).replaceAll(oldName, () => shownName),
    );
  }
  const revise = (file: string, changes: Json) => {
    // The round trip through JSON drops members that are undefined, so an option that wasn't given
    // leaves the value of the template in place.
    const document = { ...(JSON.parse(files.get(file)!) as Json), ...JSON.parse(JSON.stringify(changes)) };
    files.set(file, `${JSON.stringify(document, null, 2)}\n`);
    return document;
  };
  const manifest = revise("manifest.json", { description, apiVersion: api });
  revise("package.json", { description, author });
  checkNames(manifest);
  if (features.length > 0) {
    const list = features.map((feature) => `- [ ] ${feature}\n`).join("");
    files.set("PLUGIN_TASK.md", `${files.get("PLUGIN_TASK.md")}\n## What it is to do\n\n${list}`);
  }
  for (const [file, text] of files) {
    await mkdir(path.dirname(path.join(folder, file)), { recursive: true });
    await writeFile(path.join(folder, file), text);
  }
  return options;
}

/** In sources, the name stands within quotation marks. */
const forText = (name: string) => JSON.stringify(name).slice(1, -1);

/** Says at once what the application would say later of a name, an id or a version. */
function checkNames(manifest: Json): void {
  const members = ["/id", "/name", "/description", "/apiVersion"];
  // Only issues at the four paths above count here; the manifest may have others, and they are
  // passed over.
  const result = validatePluginManifestV2(manifest);
  const issue = result.ok ? undefined : result.issues.find(({ path }) => members.includes(path));
  if (issue) throw new Error(`${issue.path.slice(1)}: ${issue.message}`);
}
