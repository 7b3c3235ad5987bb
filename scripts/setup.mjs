// What the application needs on this machine, found or installed with nothing but Node's own modules.
import { spawn, spawnSync } from "node:child_process";
import {
  accessSync,
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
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

function missingCompilers() {
  // Windows compiles with others, and says itself when they are missing.
  return process.platform === "win32" ? [] : ["python3", "make", "g++"].filter((tool) => !onPath(tool));
}

/** Whether missing programs are installed without asking anybody. */
export function mayInstallPrograms() {
  return process.platform === "linux" && process.getuid?.() === 0 && onPath("apt-get") !== null;
}

/** Debian's packages, where we may install them; `false` where we may not or it didn't work. */
function installFromDebian(packages, why) {
  if (!mayInstallPrograms()) return false;
  console.log(`Installing ${packages.join(", ")} (${why}) …`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const run = (...args) => spawnSync("apt-get", args, { env, stdio: "ignore" }).status === 0;
  const install = () => run("install", "-y", "--no-install-recommends", ...packages);
  return install() || (run("update") && install());
}

const npm = process.platform === "win32" ? "npm.cmd" : "npm";

/** Runs npm beside everything else. Its output is what it and the programs that it starts have said. */
function runNpm(args, cwd, env = {}) {
  return new Promise((resolve) => {
    const child = spawn(npm, args, {
      cwd,
      env: { ...process.env, ...env },
      shell: process.platform === "win32",
      stdio: ["ignore", "pipe", "pipe"],
    });
    // Whoever ends with a message doesn't wait for it.
    const end = () => child.kill();
    process.once("exit", end);
    let output = "";
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding("utf8").on("data", (text) => (output += text));
    const settle = (ok, text) => {
      process.off("exit", end);
      resolve({ ok, output: text });
    };
    child.on("error", (error) => settle(false, String(error)));
    child.on("close", (code) => settle(code === 0, output));
  });
}

const installed = path.join(root, "node_modules");

/** Installs what the lock file names, when that differs from what is installed. */
export async function ensurePackages() {
  if (hasPackages(installed)) return;
  if (lstatSync(installed, { throwIfNoEntry: false })?.isSymbolicLink()) {
    // Installing through a link would change the folder that others use.
    throw new SetupError("node_modules is a link to packages of another version: remove it and start again.");
  }
  console.log("Installing packages …");
  // Those that are there work without a network, and stay until all others are there.
  const apart = path.join(root, ".cache/packages");
  const next = path.join(apart, "node_modules");
  if (!hasPackages(next)) await downloadPackages(apart);
  if (existsSync(path.join(installed, LOCK_DATABASE))) {
    const version = (modules) => JSON.parse(readFileSync(path.join(modules, "better-sqlite3/package.json"))).version;
    if (version(installed) === version(next)) cpSync(buildOf(installed), buildOf(next), { recursive: true });
    await ensureLockDatabase(next);
  }
  try {
    if (existsSync(installed)) renameSync(installed, path.join(apart, "before"));
    renameSync(next, installed);
  } catch {
    // The folder is a disk of its own, as in some containers, or a program uses something in it.
    for (const name of readdirSync(installed)) rmSync(path.join(installed, name), { recursive: true, force: true });
    cpSync(next, installed, { recursive: true, verbatimSymlinks: true });
  }
  rmSync(apart, { recursive: true, force: true });
}

async function downloadPackages(folder) {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  for (const file of ["package.json", "package-lock.json"])
    copyFileSync(path.join(root, file), path.join(folder, file));
  // Without their scripts: the only one that counts compiles the lock database, which can fail with a reason of its own.
  const options = ["--ignore-scripts", "--prefer-offline", "--no-audit", "--no-fund", "--loglevel=warn"];
  // It would try for more than a minute before it says that there is no network.
  const patience = ["--fetch-retry-mintimeout=1000", "--fetch-retry-maxtimeout=5000"];
  const { ok, output } = await runNpm(["ci", ...options, ...patience], folder);
  // On a full disk it writes what fits, and is content.
  if (ok && !output.includes("TAR_ENTRY_ERROR") && hasPackages(path.join(folder, "node_modules"))) return;
  rmSync(folder, { recursive: true, force: true });
  throw new SetupError(`The packages could not be installed: ${causeIn(output)}`);
}

/** Whether a folder has what the lock file names, and for this system. npm notes there what it has installed. */
function hasPackages(modules) {
  const read = (file) => JSON.parse(readFileSync(file, "utf8")).packages;
  const noted = path.join(modules, ".package-lock.json");
  if (!existsSync(noted)) return false;
  const [wanted, present] = [read(path.join(root, "package-lock.json")), read(noted)];
  const isFor = (names, own) =>
    !names || names.includes(own) || names.every((name) => name[0] === "!" && name !== `!${own}`);
  return (
    Object.entries(wanted).every(([name, { version, integrity, optional }]) => {
      const found = present[name];
      return name === "" || (found ? found.version === version && found.integrity === integrity : optional);
    }) && Object.values(present).every(({ os, cpu }) => isFor(os, process.platform) && isFor(cpu, process.arch))
  );
}

const LOCK_DATABASE = "better-sqlite3/build/Release/better_sqlite3.node";
const buildOf = (modules) => path.join(modules, "better-sqlite3/build");

/** Brings the database whose locks keep a vault to one writer: made for this system already, or else compiled here. */
export async function ensureLockDatabase(modules = installed) {
  // Of all packages it alone depends on Node.js, and only on this number.
  const marker = path.join(buildOf(modules), ".quimbel-works");
  const abi = process.versions.modules;
  if (existsSync(marker) && readFileSync(marker, "utf8") === abi) return;
  const present = path.join(modules, LOCK_DATABASE);
  if (!lockDatabaseWorks(modules, present)) {
    console.log("Setting up the vault's lock database; where it has to be compiled, this takes a minute …");
    // The one that is there works with another version of Node.js, and stays until this one does.
    const folder = makeCompilersFolder();
    try {
      await makeLockDatabase(modules, folder);
      mkdirSync(path.dirname(present), { recursive: true });
      copyFileSync(path.join(folder, LOCK_DATABASE), `${present}.new`);
      renameSync(`${present}.new`, present);
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  }
  writeFileSync(marker, abi);
}

/** A compiler's own scripts take parentheses and the like in a path for signs of theirs. */
function makeCompilersFolder() {
  const own = path.join(root, ".cache/lock-database");
  if (process.platform !== "win32" && /[^\w./-]/.test(own)) return mkdtempSync(path.join(os.tmpdir(), "quimbel-"));
  rmSync(own, { recursive: true, force: true });
  mkdirSync(own, { recursive: true });
  return own;
}

async function makeLockDatabase(modules, folder) {
  const source = path.join(modules, "better-sqlite3");
  const isSource = (file) => file !== buildOf(modules);
  cpSync(source, path.join(folder, "better-sqlite3"), { recursive: true, filter: isSource });
  let failure = await installLockDatabase(modules, folder);
  const tools = failure ? missingCompilers() : [];
  if (tools.length > 0) {
    if (!installFromDebian(tools, "to compile the vault's lock database")) {
      const needed = `The vault's lock database has to be compiled, which needs ${tools.join(", ")}.`;
      throw new SetupError([needed, ...missingDialog(), installHint(tools)].join("\n"));
    }
    failure = await installLockDatabase(modules, folder);
  }
  if (failure) throw new SetupError(`The vault's lock database could not be set up: ${failure}`);
}

/** Gives why it didn't work, or `null`. */
async function installLockDatabase(modules, folder) {
  // Compiling would download Node's headers, which a closed network refuses. Many installations bring them along.
  const nodeFolder = path.resolve(process.execPath, "../..");
  const headers = existsSync(path.join(nodeFolder, "include/node/node.h")) ? { npm_config_nodedir: nodeFolder } : {};
  // Its makers' settings take the compiler twice as long, to win a sixth in speed.
  const env = { ...headers, CFLAGS: "-O1", CXXFLAGS: "-O1" };
  env.PATH = path.join(modules, ".bin") + path.delimiter + process.env.PATH;
  const install = (more) => runNpm(["run", "install"], path.join(folder, "better-sqlite3"), { ...env, ...more });
  const works = () => lockDatabaseWorks(modules, path.join(folder, LOCK_DATABASE));
  let { ok, output } = await install();
  if (ok && works()) return null;
  // What is downloaded may need a newer system than this one.
  if (ok) ({ ok, output } = await install({ npm_config_build_from_source: "true" }));
  if (!ok) return causeIn(output);
  return works() ? null : "what was compiled doesn't run here.";
}

/** What the signs of the system, of Node and of npm mean to somebody who only wants to start the application. */
const CAUSES = [
  [/\b(?:ENOSPC|EDQUOT)\b|No space left on device/, () => "The disk is full."],
  [
    /\b(?:EACCES|EPERM|EROFS)\b|Permission denied/,
    (text) => `You may not write in ${/\bpath:? '?([^'\n]+)/.exec(text)?.[1] ?? root}.`,
  ],
  [
    /SELF_SIGNED_CERT|UNABLE_TO_(?:GET_ISSUER|VERIFY)|CERT_UNTRUSTED/,
    () => "This network has a certificate of its own. Name its file in NODE_EXTRA_CA_CERTS.",
  ],
  [
    /getaddrinfo|\b(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT)\b/,
    () => "There is no network, or it doesn't let the download through.",
  ],
];

/** What went wrong, of all that npm, a compiler and those who called it have said. */
export function causeIn(output) {
  const lines = output.split("\n").map((line) => line.trim());
  // Where nothing can be downloaded, it is compiled.
  const text = lines.filter((line) => !line.startsWith("prebuild-install")).join("\n");
  const cause = CAUSES.find(([sign]) => sign.test(text));
  if (cause) return cause[1](text);
  const signs = [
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

/** A failure of the system, for somebody who can do something about it. Null for any other. */
export function sentenceOf(error) {
  const { code, port, path: place, syscall } = error ?? {};
  if (code === "EADDRINUSE")
    return `Another program uses port ${port} on this computer. End it, or choose another port.`;
  if (code === "EACCES" && port) return `Port ${port} is for the system's own programs. Choose one above 1023.`;
  if (code === "ERR_SOCKET_BAD_PORT") return "A port is a number below 65536.";
  if (code === "ENOENT" && syscall?.startsWith("spawn")) return `The program ${place} is not installed.`;
  const text = `${code} path: '${place ?? root}'`;
  return CAUSES.find(([sign]) => sign.test(text))?.[1](text) ?? null;
}

function lockDatabaseWorks(modules, file) {
  const [module, nativeBinding] = [path.join(modules, "better-sqlite3"), file].map((each) => JSON.stringify(each));
  const probe = `new (require(${module}))(":memory:", { nativeBinding: ${nativeBinding} }).close()`;
  return existsSync(file) && spawnSync(process.execPath, ["-e", probe], { stdio: "ignore" }).status === 0;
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
function findBrowser() {
  const files = [...BROWSER_NAMES.map(onPath), ...usualPlaces()].filter((file) => file && existsSync(file));
  return files.find((file) => !isSnap(file)) ?? files[0];
}

export function ensureBrowser() {
  const chosen = process.env.QUIMBEL_BROWSER;
  if (chosen) {
    if (existsSync(chosen)) return chosen;
    throw new SetupError(`QUIMBEL_BROWSER names ${chosen}, which does not exist.`);
  }
  const found = findBrowser() ?? (installFromDebian(["chromium"], "it shows the window") ? findBrowser() : undefined);
  if (found) return found;
  if (process.platform !== "linux") {
    throw new SetupError(
      "Quimbel shows its window with a Chromium-based browser: install Chrome, Edge or Chromium, or name it in QUIMBEL_BROWSER.",
    );
  }
  const compilers = existsSync(path.join(installed, LOCK_DATABASE)) ? [] : missingCompilers();
  throw new SetupError(
    [
      "Quimbel shows its window with a Chromium-based browser, and there is none. Install one, or name it in QUIMBEL_BROWSER.",
      ...(compilers.length > 0
        ? [`The vault's lock database may have to be compiled, with ${compilers.join(", ")}.`]
        : []),
      ...missingDialog(),
      installHint(["chromium", ...compilers]),
    ].join("\n"),
  );
}

/** Whoever has to install one program wants to hear of all others now, and not after each. */
function missingDialog() {
  return hasFolderDialog() ? [] : ["Zenity or kdialog is needed to choose folders."];
}

function installHint(programs) {
  const all = [...programs, ...(hasFolderDialog() ? [] : ["zenity"])];
  return `On Debian, install what is missing with "apt install ${all.join(" ")}", and start again.`;
}

function hasFolderDialog() {
  return process.platform !== "linux" || Boolean(onPath("zenity") || onPath("kdialog"));
}

/** On Linux another program asks for the vault's folder. Without one everything else still works, so it's only said. */
export function ensureFolderDialog() {
  if (hasFolderDialog() || (installFromDebian(["zenity"], "it asks for folders") && hasFolderDialog())) return;
  console.log(
    'Choosing a folder needs a dialog program: install zenity or kdialog, on Debian with "apt install zenity".',
  );
}

export function hasDisplay() {
  return process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
