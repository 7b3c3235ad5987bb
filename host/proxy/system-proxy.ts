import { type RunProgram, runProgram } from "../platform/run-program";
import {
  isProxied,
  type ProxyServer,
  type ProxySettings,
  readGnomeProxy,
  readMacProxy,
  readProxyVariables,
  readWindowsProxy,
} from "./proxy-settings";

/** The proxy over which a host is reached, or null for the straight way. */
export type FindProxy = (hostname: string) => Promise<ProxyServer | null>;

interface SystemSettings {
  readonly file: string;
  readonly args: readonly string[];
  read(output: string): ProxySettings | null;
}

const WINDOWS_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";
const SYSTEMS: Readonly<Record<string, SystemSettings>> = {
  win32: { file: "reg", args: ["query", WINDOWS_KEY], read: readWindowsProxy },
  darwin: { file: "scutil", args: ["--proxy"], read: readMacProxy },
  linux: { file: "gsettings", args: ["list-recursively", "org.gnome.system.proxy"], read: readGnomeProxy },
};
/** A laptop comes home, and its settings change with that. */
const KNOWN_MS = 30_000;

/** Follows the settings by which the window's own requests find their way. */
export function createProxyFinder({
  env = process.env,
  platform = process.platform as string,
  run = runProgram as RunProgram,
  now = Date.now,
} = {}): FindProxy {
  let known: { readonly at: number; readonly settings: Promise<ProxySettings | null> } | null = null;
  const readSettings = async () => {
    const system = SYSTEMS[platform];
    const result = system && (await run(system.file, system.args));
    return result?.code === 0 ? system!.read(result.output) : null;
  };
  return async (hostname) => {
    const named = readProxyVariables(env);
    if (!named && (!known || now() - known.at > KNOWN_MS)) known = { at: now(), settings: readSettings() };
    const settings = named ?? (await known!.settings);
    return settings && isProxied(hostname, settings) ? settings.server : null;
  };
}

export const findSystemProxy: FindProxy = createProxyFinder();
