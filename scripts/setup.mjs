// What the application needs on this machine, found or installed with nothing but Node's own modules.
import { spawn, spawnSync } from "node:child_process";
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

/** Runs npm beside everything else. Its output is what it and the programs that it starts have said. */
function runNpm(args, env = {}) {
  return new Promise((resolve) => {
    const child = spawn(npm, args, {
      cwd: root,
      env: { ...process.env, ...env },
      shell: process.platform === "win32",
      stdio: ["ignore", "pipe", "pipe"],
    });
    let output = "";
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding("utf8").on("data", (text) => (output += text));
    child.on("error", (error) => resolve({ ok: false, output: String(error) }));
    child.on("close", (code) => resolve({ ok: code === 0, output }));
  });
}

/** Installs what the lock file names, when that differs from what is installed. */
export async function ensurePackages() {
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
  const { ok, output } = await runNpm(["ci", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"]);
  if (!ok) {
    const reason = output.split("\n").find((line) => /npm error (?!code)/.test(line)) ?? "";
    throw new SetupError(`The packages could not be installed: ${reason.replace("npm error ", "") || "npm failed"}`);
  }
  writeFileSync(marker, wanted);
}

/** Brings the database whose locks keep a vault to one writer: made for this system already, or else compiled here. */
export async function ensureLockDatabase() {
  const marker = path.join(root, "node_modules/better-sqlite3/build/.quimbel-works");
  if (existsSync(marker)) return;
  if (!lockDatabaseWorks()) {
    console.log("Setting up the vault's lock database; where it has to be compiled, this takes a minute …");
    let failure = await installLockDatabase();
    // Windows compiles with others, and says itself when they are missing.
    const needed = failure && process.platform !== "win32" ? ["python3", "make", "g++"] : [];
    const tools = needed.filter((tool) => !onPath(tool));
    if (tools.length > 0) {
      if (!installFromDebian(tools, "to compile the vault's lock database")) {
        throw new SetupError(
          `Compiling the vault's lock database needs ${tools.join(", ")}: install them, on Debian with "apt install ${tools.join(" ")}", and start again.`,
        );
      }
      failure = await installLockDatabase();
    }
    if (failure) {
      throw new SetupError(
        `The vault's lock database could not be set up: ${failure}. "npm rebuild better-sqlite3 --foreground-scripts" tells more.`,
      );
    }
  }
  writeFileSync(marker, "");
}

/** Gives why it didn't work, or `null`. */
async function installLockDatabase() {
  // Compiling would download Node's headers, which a closed network refuses. Many installations bring them along.
  const nodeFolder = path.resolve(process.execPath, "../..");
  const headers = existsSync(path.join(nodeFolder, "include/node/node.h")) ? { npm_config_nodedir: nodeFolder } : {};
  // Its makers' settings take the compiler twice as long, to win a sixth in speed.
  const env = { ...headers, CFLAGS: "-O1", CXXFLAGS: "-O1" };
  const install = (more) => runNpm(["rebuild", "better-sqlite3", "--foreground-scripts"], { ...env, ...more });
  let { ok, output } = await install();
  if (ok && lockDatabaseWorks()) return null;
  // What is downloaded may need a newer system than this one.
  if (ok) ({ ok, output } = await install({ npm_config_build_from_source: "true" }));
  if (!ok) return failureIn(output);
  return lockDatabaseWorks() ? null : "what was compiled doesn't run here";
}

/** What went wrong, of all that a compiler and those who called it have said. */
export function failureIn(output) {
  const lines = output.split("\n").map((line) => line.trim());
  const signs = [
    /(.*No space left on device)/,
    /\berror: (?!`make` failed)(.+)/i,
    /^make: (?!\w+ing directory|\*\*\*)(.+)/,
    /\b(?:stack|npm) error:? (.+)/i,
  ];
  for (const sign of signs) {
    const found = lines.map((line) => sign.exec(line)?.[1]).find(Boolean);
    if (found) return found;
  }
  return lines.findLast(Boolean) ?? "npm failed";
}

function lockDatabaseWorks() {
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
