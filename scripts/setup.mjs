// What the application needs on this machine, found or installed with nothing but Node's own modules.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

/** Something is missing that only a person can install: one sentence that says what and how. */
export class SetupError extends Error {}

export function checkNode() {
  const [major, minor] = process.versions.node.split(".").map(Number);
  // This file and run.mjs must be readable by older versions too, or nobody gets to see this.
  if (major < 20 || (major === 20 && minor < 19)) {
    throw new SetupError(`Quimbel needs Node.js 20.19 or later; this is ${process.version}.`);
  }
}

function onPath(name) {
  const endings = process.platform === "win32" ? [".exe", ".cmd", ""] : [""];
  for (const folder of (process.env.PATH ?? "").split(path.delimiter)) {
    for (const ending of endings) {
      const file = path.join(folder, name + ending);
      try {
        if (folder) accessSync(file, constants.X_OK);
        if (folder) return file;
      } catch {}
    }
  }
  return null;
}

/** Debian's packages, where we may install them; `false` where we may not or it didn't work. */
function installFromDebian(packages, why) {
  if (process.platform !== "linux" || process.getuid?.() !== 0 || !onPath("apt-get")) return false;
  console.log(`Installing ${packages.join(", ")} (${why}) …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const run = (...args) => spawnSync("apt-get", args, { env, stdio: "ignore" }).status === 0;
  const install = () => run("install", "-y", "--no-install-recommends", ...packages);
  return install() || (run("update") && install());
}

const npm = process.platform === "win32" ? "npm.cmd" : "npm";

function runNpm(args, env = {}) {
  return spawnSync(npm, args, {
    cwd: root,
    encoding: "utf8",
    env: { ...process.env, ...env },
    shell: process.platform === "win32",
  });
}

/** Installs what the lock file names, when that differs from what is installed. */
export function ensurePackages() {
  const marker = path.join(root, "node_modules/.quimbel-installed");
  const wanted = createHash("sha256")
    .update(readFileSync(path.join(root, "package-lock.json")))
    .update(process.version + process.platform + process.arch)
    .digest("hex");
  if (existsSync(marker) && readFileSync(marker, "utf8") === wanted) return;

  if (lstatSync(path.dirname(marker), { throwIfNoEntry: false })?.isSymbolicLink()) {
    // Installing through a link would empty the folder that others use.
    throw new SetupError("node_modules is a link to packages of another version: remove it and start again.");
  }
  console.log("Installing packages …");
  // Without their scripts first: a package that has to be compiled then fails alone, and with a reason.
  const installed = runNpm(["ci", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"]);
  if (installed.status !== 0) {
    const reason = (installed.stderr ?? "").split("\n").find((line) => /npm error (?!code)/.test(line)) ?? "";
    throw new SetupError(`The packages could not be installed: ${reason.replace("npm error ", "") || "npm failed"}`);
  }
  console.log("Setting up the vault's lock database; where it has to be compiled, this takes a minute or two …");
  if (!buildSqlite()) {
    const tools = ["python3", "make", "g++"].filter((tool) => !onPath(tool));
    const repaired =
      tools.length > 0 && installFromDebian(tools, "to compile the vault's lock database") && buildSqlite();
    if (!repaired) {
      throw new SetupError(
        tools.length > 0
          ? `Compiling the vault's lock database needs ${tools.join(", ")}: install them, on Debian with "apt install ${tools.join(" ")}", and start again.`
          : 'The vault\'s lock database did not compile: "npm rebuild better-sqlite3" tells why.',
      );
    }
  }
  writeFileSync(marker, wanted);
}

function buildSqlite() {
  const build = (env) => runNpm(["rebuild", "better-sqlite3", "--loglevel=error"], env).status === 0 && sqliteWorks();
  if (build()) return true;
  // Compiling downloads Node's headers, which a closed network refuses. Many installations bring them along.
  const nodeFolder = path.resolve(process.execPath, "../..");
  return existsSync(path.join(nodeFolder, "include/node/node.h")) && build({ npm_config_nodedir: nodeFolder });
}

function sqliteWorks() {
  const probe = `new (require("better-sqlite3"))(":memory:").close()`;
  return spawnSync(process.execPath, ["-e", probe], { cwd: root, stdio: "ignore" }).status === 0;
}

const BROWSER_NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "microsoft-edge",
  "brave-browser",
];

function usualPlaces() {
  if (process.platform === "darwin") {
    return ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"].flatMap((name) =>
      ["/Applications", path.join(process.env.HOME ?? "", "Applications")].map(
        (folder) => `${folder}/${name}.app/Contents/MacOS/${name}`,
      ),
    );
  }
  if (process.platform === "win32") {
    const folders = [process.env.PROGRAMFILES, process.env["PROGRAMFILES(X86)"], process.env.LOCALAPPDATA].filter(
      Boolean,
    );
    return folders.flatMap((folder) =>
      ["Google\\Chrome", "Microsoft\\Edge", "Chromium"].map((name) =>
        path.join(folder, name, "Application", name.endsWith("Edge") ? "msedge.exe" : "chrome.exe"),
      ),
    );
  }
  return ["/usr/bin/chromium", "/snap/bin/chromium", "/opt/google/chrome/chrome"];
}

/** A snap may see less of the disk than other browsers. Some systems have a small script in the place of one. */
function isSnap(file) {
  if (process.platform !== "linux") return false;
  const isScript = statSync(file).size < 32 * 1024;
  return (
    path.basename(realpathSync(file)) === "snap" || (isScript && readFileSync(file, "utf8").includes("/snap/bin/"))
  );
}

/** The Chromium-based browser that shows the window: a setting, then PATH, then the usual places. */
export function ensureBrowser() {
  const chosen = process.env.QUIMBEL_BROWSER;
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new SetupError(`QUIMBEL_BROWSER names ${chosen}, which does not exist.`);
  }
  const find = () => {
    const files = [...BROWSER_NAMES.map(onPath), ...usualPlaces()].filter((file) => file && existsSync(file));
    return files.find((file) => !isSnap(file)) ?? files[0];
  };
  const found = find() ?? (installFromDebian(["chromium"], "it shows the window") ? find() : undefined);
  if (found) return found;
  throw new SetupError(
    process.platform === "linux"
      ? 'Quimbel shows its window with a Chromium-based browser: install one, on Debian with "apt install chromium", or name it in QUIMBEL_BROWSER.'
      : "Quimbel shows its window with a Chromium-based browser: install Chrome, Edge or Chromium, or name it in QUIMBEL_BROWSER.",
  );
}

/** On Linux another program asks for the vault's folder. Without one everything else still works, so it's only said. */
export function ensureFolderDialog() {
  const found = () => process.platform !== "linux" || onPath("zenity") || onPath("kdialog");
  if (found() || (installFromDebian(["zenity"], "it asks for folders") && found())) return;
  console.log(
    'Choosing a folder needs a dialog program: install zenity or kdialog, on Debian with "apt install zenity".',
  );
}

export function hasDisplay() {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
