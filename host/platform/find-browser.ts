import { accessSync, constants, statSync } from "node:fs";
import path from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge",
  "brave-browser",
];

/**
 * The path of a Chromium-based browser: the one the setting `QUIMBEL_BROWSER` names, else the first on PATH,
 * else the first in the places where the systems keep applications. `null` when there is none.
 */
export function findBrowser(env: NodeJS.ProcessEnv = process.env, platform: string = process.platform): string | null {
  const chosen = env["QUIMBEL_BROWSER"];
  if (chosen) return isProgram(chosen) ? chosen : null;
  const folders = (env["PATH"] ?? "").split(path.delimiter).filter((folder) => folder !== "");
  const extension = platform === "win32" ? ".exe" : "";
  const onPath = folders.flatMap((folder) => NAMES.map((name) => path.join(folder, name + extension)));
  return [...onPath, ...usualPlaces(env, platform)].find(isProgram) ?? null;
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
