#!/usr/bin/env node
// Starts a new plug-in project from this kit, which holds all that the project needs of Quimbel.
import { spawnSync } from "node:child_process";
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";

/**
 * Part of each archive's file name, so it has to match the files that lie in the packages folder.
 */
const KIT_VERSION = "1.0.0";
// As Node.js has always understood it: one that is too old must get as far as to be told so.
const PACKAGES = fileURLToPath(new URL("packages", import.meta.url));
const IS_WINDOWS = process.platform === "win32";
const NPM = IS_WINDOWS ? "npm.cmd" : "npm";
const VENDOR = "vendor/quimbel";

const ARCHIVES = new Map(
  [
    "@quimbel/plugin-api",
    "@quimbel/plugin-sdk",
    "@quimbel/plugin-react",
    "@quimbel/plugin-cli",
    "create-quimbel-plugin",
  ].map((name) => [name, `${name.replace("@", "").replace("/", "-")}-${KIT_VERSION}.tgz`]),
);

/**
 * The options whose next token is their value. One that takes a value but isn't listed here would
 * have that value counted as a destination: without "--author", the tokens "--author Ann ./x"
 * would name two.
 */
const VALUE_OPTIONS = new Set([
  ...["--name", "-n", "--template", "-t", "--plugin-id", "--plugin-name", "--api", "--kit", "--features"],
  ...["--description", "--author"],
]);

const HELP = `Quimbel plugin developer-kit bootstrap

Usage:
  node bootstrap.mjs [--skip-install] --name <name> --template <template> <destination>

Templates:
  vanilla | react | sandbox | live

Examples:
  node bootstrap.mjs --name my-plugin --template vanilla ./my-plugin
  node bootstrap.mjs --skip-install --name my-plugin --template sandbox ./my-plugin

Every option of create-quimbel-plugin is forwarded. The bootstrap runs the kit's own scaffolder, copies the exact
package archives of the kit into ${VENDOR}/, rewrites the project to use those local packages, and installs the
other dependencies from the package registry unless --skip-install is given. It never writes inside a vault.
`;

/** Runs a program to its end. What it says is shown. */
function run(command, args, { cwd, env = process.env }) {
  // A script of the shell's has to be started by one there.
  const shell = IS_WINDOWS && command === NPM;
  const { status, error } = spawnSync(command, args, { cwd, env, stdio: "inherit", shell });
  // `error` is set when the program couldn't be started at all. A program ended by a signal has
  // the status null, and is told as "unknown".
  if (error) throw error;
  if (status !== 0) throw new Error(`${command} exited with status ${status ?? "unknown"}.`);
}

/**
 * Callers pass only fixed flags in `args`. Paths go through `cwd` or a package.json, because a
 * shell on Windows gets the arguments joined without quotes.
 */
function runNpm(cwd, args) {
  run(NPM, ["install", ...args], { cwd, env: { ...process.env, npm_config_update_notifier: "false" } });
}

/**
 * Sorts out what the bootstrap itself needs, and keeps all other tokens in their order for the
 * scaffolder. Only "--skip-install" is held back.
 */
function parseArguments(tokens) {
  const forwarded = [];
  const destinations = [];
  let skipInstall = false;
  for (let index = 0; index < tokens.length; index += 1) {
    const token = tokens[index];
    if (token === "--help" || token === "-h") return { showHelp: true };
    if (token === "--skip-install") {
      skipInstall = true;
      continue;
    }
    forwarded.push(token);
    // The value is taken whatever it looks like, so "--name --help" makes "--help" the name and
    // shows no help. It then fails for want of a destination.
    if (VALUE_OPTIONS.has(token)) {
      index += 1;
      if (index === tokens.length) throw new Error(`Missing value for ${token}.`);
      forwarded.push(tokens[index]);
    } else if (!token.startsWith("-")) destinations.push(token);
  }
  if (destinations.length !== 1) throw new Error("Provide exactly one destination directory.");
  // `forwarded` still holds the destination as it was typed. The scaffolder runs in the same
  // working directory, so both lead to the same folder.
  return { showHelp: false, skipInstall, forwarded, destination: path.resolve(destinations[0]) };
}

const writeJson = (file, value) => writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`);

/** Installs the scaffolder from its archive, and gives the script to run. */
function installBundledScaffolder(folder) {
  const name = "create-quimbel-plugin";
  writeJson(path.join(folder, "package.json"), {
    name: "quimbel-plugin-kit-bootstrap",
    private: true,
    dependencies: { [name]: `file:${path.join(PACKAGES, ARCHIVES.get(name))}` },
  });
  // Offline, npm takes the scaffolder from the archive named in package.json and asks no registry.
  // No lock file is written, as the folder is thrown away.
  runNpm(folder, ["--offline", "--ignore-scripts", "--no-audit", "--no-fund", "--package-lock=false"]);
  return path.join(folder, "node_modules", name, "dist/cli.js");
}

/** Gives the project copies of the kit's packages, so that it no longer needs the kit. */
function useBundledPackages(destination) {
  const file = path.join(destination, "package.json");
  const manifest = JSON.parse(readFileSync(file, "utf8"));
  const { dependencies = {}, devDependencies = {} } = manifest;
  mkdirSync(path.join(destination, VENDOR), { recursive: true });
  const named = Object.keys({ ...dependencies, ...devDependencies }).filter((name) => name.startsWith("@quimbel/"));
  // The command-line package is always among them, even if the scaffolder's manifest doesn't name
  // it. The set drops the second mention if it does.
  for (const name of new Set(["@quimbel/plugin-cli", ...named])) {
    const archive = ARCHIVES.get(name);
    // The manifest is written only after the loop, so a package without an archive leaves
    // package.json as it was, though some archives may already have been copied.
    if (!archive) throw new Error(`The kit has no package mapping for ${name}.`);
    copyFileSync(path.join(PACKAGES, archive), path.join(destination, VENDOR, archive));
    const reference = `file:${VENDOR}/${archive}`;
    // If the manifest has dependencies, this is its own object, so the change is written with it
    // below. A package named in neither list goes to the development ones.
    if (Object.hasOwn(dependencies, name)) dependencies[name] = reference;
    if (Object.hasOwn(devDependencies, name) || !Object.hasOwn(dependencies, name)) devDependencies[name] = reference;
  }
  const sorted = Object.entries(devDependencies).sort(([a], [b]) => a.localeCompare(b));
  writeJson(file, { ...manifest, devDependencies: Object.fromEntries(sorted) });
  // A lock file would still hold the references from before the rewrite. With `force`, it doesn't
  // matter if there is none.
  rmSync(path.join(destination, "package-lock.json"), { force: true });
}

function main() {
  if (Number.parseInt(process.versions.node, 10) < 20) throw new Error("Node.js 20 or newer is required.");
  const { showHelp, skipInstall, forwarded, destination } = parseArguments(process.argv.slice(2));
  if (showHelp) {
    console.log(HELP);
    return;
  }
  const temporary = mkdtempSync(path.join(tmpdir(), "quimbel-plugin-bootstrap-"));
  // The scaffolder is needed only until the project stands, so its folder goes in any case, also
  // when scaffolding or rewriting throws.
  try {
    const scaffolder = installBundledScaffolder(temporary);
    run(process.execPath, [scaffolder, ...forwarded], { cwd: process.cwd() });
    // biome-ignore lint/correctness/useHookAtTopLevel: nothing here is a component
    useBundledPackages(destination);
  } finally {
    rmSync(temporary, { recursive: true, force: true });
  }
  if (skipInstall) {
    console.log(`\nPrepared ${destination} with bundled Quimbel packages.`);
    console.log(`Next: cd ${JSON.stringify(destination)} && npm install`);
    return;
  }
  // A failed installation leaves the project in place, to be finished by hand. The error is thrown
  // on, so that the exit code still tells of it.
  try {
    runNpm(destination, ["--no-audit", "--no-fund", "--legacy-peer-deps"]);
  } catch (error) {
    console.error(`\nThe project was created at ${destination}, but dependency installation failed.`);
    console.error("Check your npm/network configuration, then run npm install in that directory.");
    throw error;
  }
  console.log(`\nReady: ${destination}`);
  console.log("Read AGENTS.md and PLUGIN_TASK.md, then run the generated checks.");
}

try {
  main();
} catch (error) {
  console.error(`Error: ${error instanceof Error ? error.message : String(error)}\n\n${HELP}`);
  // Setting the code instead of calling `process.exit` lets Node.js finish writing the output
  // first.
  process.exitCode = 1;
}
