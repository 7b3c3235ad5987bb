import { createHash } from "node:crypto";
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import os from "node:os";
import path from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge",
  "brave-browser",
];

const MAX_SCRIPT_BYTES = 32 * 1024;

/**
 * The path of a Chromium-based browser: the one the setting `QUIMBEL_BROWSER` names, else the first on PATH,
 * else the first in the places where the systems keep applications. `null` when there is none. One from a snap is
 * taken only where there is no other.
 */
export function findBrowser(env: NodeJS.ProcessEnv = process.env, platform: string = process.platform): string | null {
  const chosen = env["QUIMBEL_BROWSER"];
  if (chosen) return isProgram(chosen) ? chosen : null;
  const folders = (env["PATH"] ?? "").split(path.delimiter).filter((folder) => folder !== "");
  const extension = platform === "win32" ? ".exe" : "";
  const onPath = folders.flatMap((folder) => NAMES.map((name) => path.join(folder, name + extension)));
  const places = [...onPath, ...usualPlaces(env, platform)];
  return places.find((file) => isProgram(file) && !snapOf(file)) ?? places.find(isProgram) ?? null;
}

/** Where the browser keeps what it knows of this application. */
export function browserProfile(executable: string, userData: string, home: string = os.homedir()): string {
  const snap = snapOf(executable);
  if (!snap) return path.join(userData, "browser");
  // The system keeps snaps out of hidden folders, but for their own.
  const name = createHash("sha256").update(userData).digest("hex").slice(0, 16);
  return path.join(home, "snap", snap, "common", "quimbel", name);
}

/** The snap that the program starts, if it is one. Some systems have a small script in the place of a browser. */
function snapOf(program: string): string | null {
  try {
    if (path.basename(realpathSync(program)) === "snap") return path.basename(program);
    const isScript = statSync(program).size < MAX_SCRIPT_BYTES;
    return (isScript && /\/snap\/bin\/([\w-]+)/.exec(readFileSync(program, "utf8"))?.[1]) || null;
  } catch {
    return null;
  }
}

function usualPlaces(env: NodeJS.ProcessEnv, platform: string): string[] {
  if (platform === "darwin") {
    const names = ["Google Chrome", "Chromium", "Microsoft Edge", "Brave Browser"];
    const roots = ["/Applications", ...(env["HOME"] ? [path.join(env["HOME"], "Applications")] : [])];
    return roots.flatMap((root) => names.map((name) => path.join(root, `${name}.app`, "Contents", "MacOS", name)));
  }
  if (platform === "win32") {
    const roots = [env["PROGRAMFILES"], env["PROGRAMFILES(X86)"], env["LOCALAPPDATA"]].filter(
      (root) => root !== undefined,
    );
    const places = [
      "Google/Chrome/Application/chrome.exe",
      "Chromium/Application/chrome.exe",
      "Microsoft/Edge/Application/msedge.exe",
    ];
    return roots.flatMap((root) => places.map((place) => path.join(root, place)));
  }
  return ["/usr/bin", "/usr/local/bin", "/snap/bin", "/opt/google/chrome"].flatMap((folder) =>
    [...NAMES, "chrome"].map((name) => path.join(folder, name)),
  );
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
