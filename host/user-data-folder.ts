import os from "node:os";
import path from "node:path";

/** Where the application keeps its own files for this user; `QUIMBEL_USER_DATA` names another place. */
export function userDataFolder(
  env: NodeJS.ProcessEnv = process.env,
  platform: string = process.platform,
  home: string = os.homedir(),
): string {
  const chosen = env["QUIMBEL_USER_DATA"];
  if (chosen) return path.resolve(chosen);
  if (platform === "darwin") return path.join(home, "Library", "Application Support", "Quimbel");
  if (platform === "win32") return path.join(env["APPDATA"] ?? path.join(home, "AppData", "Roaming"), "Quimbel");
  const config = env["XDG_CONFIG_HOME"];
  return path.join(config && path.isAbsolute(config) ? config : path.join(home, ".config"), "quimbel");
}
