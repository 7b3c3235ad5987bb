/*
 * Tries the build and the check on real copies of the vanilla template, each in a temporary folder
 * of its own. The first table breaks sources so that the build must fail, the second lets the
 * build pass and expects the check to refuse, and the third gives pages straight to
 * `checkShownFiles`. The expected messages are parts of the real ones, so rewording an error can
 * fail a row here.
 */
import { cp, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { encodeText } from "../../../../shared/encode-text";
import { packageOf } from "../../../../ui/records/plugin-api/test-manifest";
import { buildPlugin } from "./build";
import { checkPlugin } from "./check";
import { checkShownFiles } from "./files-check";

const TEMPLATE = path.join(import.meta.dirname, "../../templates/vanilla");

async function copyTemplate() {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-plugin-"));
  // Registered before the copying, so that the folder goes away even if the copy fails.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  await cp(TEMPLATE, folder, { recursive: true });
  // A missing file is revised from an empty text, which is how a row creates `src/a.ts` or
  // `dist/more.js`. Its folder has to exist already.
  const change = async (name: string, revise: (text: string) => string) => {
    const file = path.join(folder, name);
    await writeFile(file, revise(await readFile(file, "utf8").catch(() => "")));
  };
  return { folder, change };
}

it.each([
  [
    "a manifest",
    "manifest.json",
    (text: string) => text.replace("main.js", "main.css"),
    "/entry: Native entry must be",
  ],
  ["a permission", "manifest.json", (text: string) => text.replace("[]", '["secrets.use"]'), "secrets.use requires at"],
  ["no JSON", "manifest.json", (text: string) => text.slice(1), "manifest.json is no valid JSON"],
  ["a module", "src/a.ts", () => 'import a from "../a";', 'src/a.ts imports forbidden module "../a".'],
  ["an entry", "src/index.ts", () => "export const a = 1;", "exports no activate function"],
  ["a file", "manifest.json", (text: string) => text.replace("icon.svg", "icno.svg"), "assets/icno.svg belongs to"],
  ["a syntax", "src/index.ts", () => "export default {", "src/index.ts"],
])("builds nothing of %s that is wrong", async (_, name, revise, message) => {
  // The first build succeeds and leaves a good `dist/`. The second must fail and also have removed
  // it; otherwise the check would pass on the old files instead of asking for a build.
  const { folder, change } = await copyTemplate();
  await buildPlugin(folder);
  await change(name, revise);
  await expect(buildPlugin(folder)).rejects.toThrow(message);
  await expect(checkPlugin(folder)).rejects.toThrow("Run the build");
});

// Every row has to get through `buildPlugin`, so these are faults that only the check reports.
it.each([
  ["what isn't declared", "dist/more.js", "", "Unexpected file in payload: more.js"],
  ["what changed after the build", "dist/styles.css", "a {}", "styles.css: Payload digest does not match"],
  ["a style that asks another server", "styles.css", "a { background: url(https://a.example) }", "canonical relative"],
  [
    "code that loads other code",
    "src/index.ts",
    "export const activate = () => import(location.hash);",
    "loads other modules",
  ],
])("refuses %s, as the application would", async (_, name, text, message) => {
  const { folder, change } = await copyTemplate();
  // Sources change before the build, so that the fault gets into `dist/` with matching digests.
  // Files under `dist/` change after it, since the build deletes that folder first.
  if (!name.startsWith("dist/")) await change(name, () => text);
  await buildPlugin(folder);
  if (name.startsWith("dist/")) await change(name, () => text);
  await expect(checkPlugin(folder)).rejects.toThrow(message);
});

// A message of null means that the page must be accepted.
it.each([
  ['<script src="app.js"></script><p id="root">Hello</p>', null],
  ['<script src="ap.js"></script>', '"ap.js" is not declared'],
  ['<p onclick="run()">', "cannot contain inline event handlers"],
  ["<iframe></iframe>", "cannot contain <iframe>"],
])("reads a page as the application does: %s", async (page, message) => {
  // `app.js` is in the package and `ap.js` isn't, which is what sets the first two rows apart.
  const files = { "index.html": page, "app.js": "" };
  const manifest = packageOf(files, { runtime: "sandboxed-page" });
  const bytes = new Map(Object.entries(files).map(([name, text]) => [name, encodeText(text)]));
  const checking = checkShownFiles(manifest, bytes);
  await (message === null ? checking : expect(checking).rejects.toThrow(message));
});
