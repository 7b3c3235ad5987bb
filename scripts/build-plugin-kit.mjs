// Makes the kit for plug-in authors: packages of the application's own sources, and projects that stand on them.

import { execFile } from "node:child_process";
import { cpSync, existsSync, linkSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { build as esbuild } from "esbuild";

const run = promisify(execFile);
const root = path.dirname(import.meta.dirname);
const sources = path.join(root, "developer/plugin-kit");
const KIT_VERSION = "1.0.0";
const NAME = `quimbel-plugin-kit-${KIT_VERSION}`;

/** What authors get of the application. A package that takes in anything else would bring half of it along. */
const OFFERED = [
  ...["developer/plugin-kit/", "shared/", "ui/records/plugin-api/", "ui/plugins/sandbox/protocol/", "ui/import/"],
  // Small helpers without a screen, and what decides whether a package may run.
  ...["ui/note/properties/plain-data.ts", "ui/plugins/host/evaluate-package.ts", "ui/plugins/host/entry-imports.ts"],
  ...["ui/plugins/host/legacy-manifest.ts", "ui/plugins/host/state-records.ts", "ui/plugins/contracts/errors.ts"],
  ...["ui/plugins/live/refuse-content.ts", "ui/plugins/live/source-check.ts", "ui/plugins/live/style-check.ts"],
  "ui/plugins/live/evaluator-error.ts",
  // How the application starts plug-ins.
  ...["ui/plugins/host/plugin-styles.ts", "ui/plugins/sandbox/page-document.ts"],
  ...["ui/plugins/sandbox/page-bootstrap.ts", "ui/plugins/sandbox/page-rules.ts"],
  ...["ui/plugins/host/contribution-generation.ts", "ui/plugins/host/presentation-options.ts"],
  "ui/plugins/contracts/registry.ts",
  // What the history of a property can hold.
  ...["ui/records/audit/limits.ts", "ui/records/history/"],
  ...["ui/vault/data-layer/workspace-scope.ts", "ui/vault/data-layer/workspace/workspace-context.ts"],
  "node_modules/",
];

const readJson = (file) => JSON.parse(readFileSync(file, "utf8"));
const writeJson = (file, value) => writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);

/** Every package with its entries, and the platform for which they are built. */
const PACKAGES = {
  "plugin-api": { entries: ["index"], platform: "neutral" },
  "plugin-sdk": { entries: ["imports", "sandbox", "tables", "testing"], platform: "neutral" },
  "plugin-react": { entries: ["index"], platform: "neutral" },
  "plugin-cli": { entries: ["cli"], platform: "node" },
  "create-quimbel-plugin": { entries: ["cli"], platform: "node" },
};

async function buildPackage(name, { entries, platform }, folder) {
  const from = `developer/plugin-kit/packages/${name}`;
  const { metafile } = await esbuild({
    absWorkingDir: root,
    entryPoints: entries.map(
      (entry) => `${from}/${entry}${existsSync(path.join(root, from, `${entry}.tsx`)) ? ".tsx" : ".ts"}`,
    ),
    outdir: path.join(folder, "dist"),
    bundle: true,
    splitting: true,
    format: "esm",
    platform,
    target: platform === "node" ? "node20" : "es2022",
    external: ["@quimbel/*", "esbuild", "react", "react/*"],
    // Some libraries ask for their parts in the old way.
    ...(platform === "node" && {
      banner: { js: 'import { createRequire } from "node:module";const require = createRequire(import.meta.url);' },
    }),
    metafile: true,
    logLevel: "warning",
  });
  const foreign = Object.keys(metafile.inputs).filter((file) => !OFFERED.some((offered) => file.startsWith(offered)));
  if (foreign.length > 0) throw new Error(`The package ${name} takes in ${foreign.join(", ")}.`);
  const isMain = (entry) => entry === "index";
  const exported = entries.map((entry) => [
    isMain(entry) ? "." : `./${entry}`,
    { types: `./types/${from}/${entry}.d.ts`, default: `./dist/${entry}.js` },
  ]);
  const manifest = readJson(path.join(root, from, "package.json"));
  const { bin } = manifest;
  writeJson(path.join(folder, "package.json"), {
    ...manifest,
    ...{ version: KIT_VERSION, type: "module" },
    ...(!bin && { exports: Object.fromEntries(exported) }),
  });
}

/** The declarations that belong to entries, with all that they stand on. */
function copyTypes(types, entries, folder) {
  const open = [...entries];
  const found = new Set(open);
  for (const file of open) {
    const text = readFileSync(path.join(types, file), "utf8");
    for (const [, specifier] of text.matchAll(/(?:from |import\()"(\.[^"]+)"/g)) {
      const next = `${path.posix.join(path.posix.dirname(file), specifier)}.d.ts`;
      if (found.has(next)) continue;
      found.add(next);
      open.push(next);
    }
    mkdirSync(path.dirname(path.join(folder, "types", file)), { recursive: true });
    writeFileSync(path.join(folder, "types", file), text);
  }
}

async function emitTypes(folder) {
  const tsc = path.join(root, "node_modules/typescript/bin/tsc");
  const config = path.join(sources, "tsconfig.types.json");
  await run(process.execPath, [tsc, "-p", config, "--outDir", folder], { cwd: root }).catch(({ stdout }) => {
    throw new Error(`The kit's types can't be made:
${stdout}`);
  });
}

/** Gives the package that builds plug-ins its own bundler: that of the system for which this kit is made. */
function carryBundler(folder) {
  const modules = path.join(folder, "dist/node_modules");
  const bundler = path.dirname(createRequire(import.meta.url).resolve("esbuild/package.json"));
  cpSync(bundler, path.join(modules, "esbuild"), {
    recursive: true,
    filter: (file) => !/[\\/]bin$|install\.js$/.test(file),
  });
  const platforms = path.join(bundler, "../@esbuild");
  for (const name of readdirSync(platforms)) {
    cpSync(path.join(platforms, name), path.join(modules, "@esbuild", name), { recursive: true });
  }
}

const archiveOf = (name) => `${name.startsWith("create-") ? "" : "quimbel-"}${name}-${KIT_VERSION}.tgz`;

const VENDOR = "vendor/quimbel";

/**
 * Lets an example be installed wherever somebody copies it: it has the packages that it needs. They are one file with
 * those of the kit, which the archive holds once.
 */
function carryArchives(folder, archives) {
  const file = path.join(folder, "package.json");
  const { devDependencies, ...project } = readJson(file);
  mkdirSync(path.join(folder, VENDOR), { recursive: true });
  const found = Object.entries(devDependencies).map(([name, version]) => {
    const [, own] = name.split("@quimbel/");
    if (!own) return [name, version];
    const reference = `${VENDOR}/${archiveOf(own)}`;
    linkSync(path.join(archives, archiveOf(own)), path.join(folder, reference));
    return [name, `file:${reference}`];
  });
  writeJson(file, { ...project, devDependencies: Object.fromEntries(found) });
}

const EXAMPLE = "example.json";

/** Puts a project together: what all have in common, the template that it is made after, and what is its own. */
function composeProject(folder, from) {
  cpSync(path.join(sources, "common"), folder, { recursive: true });
  const { id, name } = addProject(folder, from);
  replaceInFiles(folder, { "{{name}}": name, "{{id}}": id });
}

/** Gives the manifest of the project, as far as it has come. */
function addProject(folder, from) {
  const example = path.join(from, EXAMPLE);
  if (existsSync(example)) {
    const { base, id, name, without = [] } = readJson(example);
    const template = addProject(folder, path.join(sources, "templates", base));
    replaceInFiles(folder, { [template.id]: id, [template.name]: name });
    for (const file of without) rmSync(path.join(folder, file));
  }
  addLayer(folder, from);
  return readJson(path.join(folder, "manifest.json"));
}

/** Adds the files of one folder to a project. Its manifests say only what is new. */
function addLayer(folder, layer) {
  const merged = ["manifest.json", "package.json"];
  cpSync(layer, folder, { recursive: true, filter: (file) => ![...merged, EXAMPLE].includes(path.basename(file)) });
  for (const name of merged) {
    if (!existsSync(path.join(layer, name))) continue;
    const [old, own] = [folder, layer]
      .map((each) => path.join(each, name))
      .map((file) => (existsSync(file) ? readJson(file) : {}));
    const both = (member) => own[member] && { [member]: { ...old[member], ...own[member] } };
    writeJson(path.join(folder, name), {
      ...old,
      ...own,
      ...both("contributes"),
      ...both("dependencies"),
      ...both("devDependencies"),
    });
  }
}

function replaceInFiles(folder, replacements) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) continue;
    const file = path.join(entry.parentPath, entry.name);
    let text = readFileSync(file, "utf8");
    for (const [old, next] of Object.entries(replacements)) text = text.replaceAll(old, next);
    writeFileSync(file, text);
  }
}

/** Packs the folder `name` of `from`. */
async function pack(archive, from, name, options = "-cf") {
  const cwd = path.dirname(archive);
  // From its own folder: some versions take a colon in a path for another computer's name.
  await run("tar", [options, path.basename(archive), "-C", path.relative(cwd, from), name], { cwd });
}

/** Which parts of a plug-in have a method. */
function placesOf(runtime, callers) {
  if (runtime === "native") return callers.includes("native") ? "yes" : "";
  const [whole, view] = ["controller", "view"].map((role) => callers.includes(`${runtime}-${role}`));
  if (whole && view) return "yes";
  return whole ? "as a whole" : view ? "in a view" : "";
}

/** Editor extensions are typed with the editor's own modules, of which only the types go along. */
function carryEditorTypes(folder) {
  for (const name of ["@codemirror/language", "@codemirror/state", "@codemirror/view", "@lezer/common", "style-mod"]) {
    const from = path.join(root, "node_modules", name);
    cpSync(from, path.join(folder, "types/node_modules", name), {
      recursive: true,
      filter: (file) => !path.basename(file).includes(".") || /(?:\.d\.ts|package\.json|LICENSE)$/.test(file),
    });
  }
}

/** Writes down what the built contract holds, for text editors and for people. */
async function describeContract(folder) {
  const contract = await import(pathToFileURL(path.join(folder, "dist/index.js")).href);
  writeJson(path.join(folder, "manifest.schema.json"), contract.PLUGIN_MANIFEST_JSON_SCHEMA);
  const methods = Object.entries(contract.PLUGIN_METHODS).filter(([, { isPlumbing }]) => !isPlumbing);
  const rows = methods.map(([name, { kind, params, permission, callers, help }]) => {
    const values = params.map(([value, { optional }]) => (optional ? `${value}?` : value));
    if (kind === "subscription") values.push("listener");
    if (kind === "registration") values.push("run");
    if (kind === "component") values.push("container", "options");
    const cells = ["native", "page", "live"].map((runtime) => {
      const places = placesOf(runtime, callers);
      // A script describes what the application draws.
      return runtime === "live" && kind === "component" && places ? "as a node of its view" : places;
    });
    return `| \`${name}(${values.join(", ")})\` | ${help} | ${permission ?? ""} | ${cells.join(" | ")} |`;
  });
  const errors = Object.entries(contract.PLUGIN_ERRORS).map(([code, { message, retryable }]) => {
    return `| \`${code}\` | ${message} | ${retryable ? "yes" : ""} |`;
  });
  const lines = [
    "# What a plug-in can call",
    "",
    "A method with a permission exists for plug-ins whose manifest asks for it. It is called in this way:",
    "",
    '- in a native plug-in, `api.notes.get("id")`;',
    '- in a page, `context.api.notes.get("id")`. All answers are promises there, also those of subscriptions, whose `destroy()` ends them, and `search.observe` takes a listener, too;',
    '- in a live plug-in, `api.request("notes.get", { id: "id" })` with the names of this table, and `api.subscribe(…)` for subscriptions. Commands and jobs have functions of their own.',
    "",
    'What a plug-in keeps is `api.storage.synced.get("key")` or `api.storage.local.get("key")` in native ones and pages.',
    "",
    "A page and a live plug-in run once as a whole, which takes commands and jobs, and once for each view. The last columns say which of them has the method.",
    "",
    "| method | does | permission | native | page | live |",
    "| --- | --- | --- | --- | --- | --- |",
    ...rows,
    "",
    "## When a call is refused",
    "",
    "It throws an error with a `code`, and with `retryable` for what may work later.",
    "",
    "| code | means | retryable |",
    "| --- | --- | --- |",
    ...errors,
  ];
  writeFileSync(path.join(folder, "METHODS.md"), `${lines.join("\n")}\n`);
}

/** Makes the kit in `work`. Gives the folder with what the application serves of it. */
export async function buildPluginKit(work) {
  rmSync(work, { recursive: true, force: true });
  const kit = path.join(work, NAME);
  const types = path.join(work, "types");
  const served = path.join(work, "served", KIT_VERSION);
  const packageFolder = (name) => path.join(work, "packages", name, "package");
  for (const folder of [path.join(kit, "packages"), served]) mkdirSync(folder, { recursive: true });
  await Promise.all([
    emitTypes(types),
    ...Object.entries(PACKAGES).map(([name, each]) => buildPackage(name, each, packageFolder(name))),
  ]);
  for (const [name, { entries, platform }] of Object.entries(PACKAGES)) {
    if (platform === "node") continue;
    const files = entries.map((entry) => `developer/plugin-kit/packages/${name}/${entry}.d.ts`);
    copyTypes(types, files, packageFolder(name));
  }
  await describeContract(packageFolder("plugin-api"));
  carryEditorTypes(packageFolder("plugin-api"));
  carryBundler(packageFolder("plugin-cli"));
  for (const kind of ["templates", "examples"]) {
    for (const name of readdirSync(path.join(sources, kind))) {
      composeProject(path.join(kit, kind, name), path.join(sources, kind, name));
    }
  }
  cpSync(path.join(kit, "templates"), path.join(packageFolder("create-quimbel-plugin"), "templates"), {
    recursive: true,
  });
  await Promise.all(
    Object.keys(PACKAGES).map((name) => {
      return pack(path.join(kit, "packages", archiveOf(name)), path.dirname(packageFolder(name)), "package", "-czf");
    }),
  );
  for (const name of readdirSync(path.join(kit, "examples"))) {
    carryArchives(path.join(kit, "examples", name), path.join(kit, "packages"));
  }
  for (const name of ["bootstrap.mjs", "README.md", "skills"]) {
    cpSync(path.join(sources, name), path.join(kit, name), { recursive: true });
  }
  await pack(path.join(served, `${NAME}.tar`), work, NAME);
  cpSync(path.join(kit, "skills"), path.join(served, "kit/skills"), { recursive: true });
  return path.dirname(served);
}
