import { decodeReadable } from "../../shared/decode-readable";

/** The way through a company's network to the hosts that it lets out. */
export interface ProxyServer {
  readonly host: string;
  readonly port: number;
  /** What it asks for, as in "user:password". */
  readonly credentials: string | null;
}

export interface ProxySettings {
  readonly server: ProxyServer;
  /** Names that are reached without it, with `*` for any letters. */
  readonly exceptions: readonly string[];
}

const LOCAL = "<local>";

/** Whether the way to a host leads over the proxy. */
export function isProxied(hostname: string, { exceptions }: ProxySettings): boolean {
  return !exceptions.some((pattern) => {
    if (pattern === LOCAL) return !hostname.includes(".");
    const escaped = pattern.split("*").map((part) => part.replace(/[.+?^${}()|[\]\\]/g, "\\$&"));
    return new RegExp(`^${escaped.join(".*")}$`, "i").test(hostname);
  });
}

/** The variables that most programs follow. */
export function readProxyVariables(env: NodeJS.ProcessEnv): ProxySettings | null {
  const find = (name: string) => env[name.toLowerCase()] || env[name];
  const server = readServer(find("HTTPS_PROXY") ?? find("ALL_PROXY"));
  if (!server) return null;
  const names = (find("NO_PROXY") ?? "").split(/[\s,]+/).filter((name) => name !== "");
  // Each stands for the names below it as well.
  const exceptions = names.flatMap((name) => (name === "*" ? [name] : [name, `*.${name.replace(/^\*?\./, "")}`]));
  return { server, exceptions };
}

/** What `reg query` tells of the "Internet Settings" in Windows. */
export function readWindowsProxy(output: string): ProxySettings | null {
  const find = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, "m").exec(output)?.[1];
  if (Number(find("ProxyEnable")) !== 1) return null;
  const servers = (find("ProxyServer") ?? "").split(";");
  // One for all, or one for each protocol.
  const server = readServer(servers.find((each) => each.startsWith("https="))?.slice(6) ?? servers.find(isForAll));
  return server && { server, exceptions: (find("ProxyOverride") ?? "").split(";").filter((name) => name !== "") };
}

const isForAll = (server: string) => !server.includes("=");

/** What `scutil --proxy` tells in macOS. */
export function readMacProxy(output: string): ProxySettings | null {
  const find = (name: string) => new RegExp(`^\\s*${name} : (.+?)\\s*$`, "m").exec(output)?.[1];
  if (find("HTTPSEnable") !== "1") return null;
  const server = readServer(`${find("HTTPSProxy")}:${find("HTTPSPort")}`);
  const exceptions = [...output.matchAll(/^\s*\d+ : (.+?)\s*$/gm)].map(([, name]) => name!);
  return server && { server, exceptions };
}

/** What `gsettings list-recursively org.gnome.system.proxy` tells in GNOME and its like. */
export function readGnomeProxy(output: string): ProxySettings | null {
  const find = (name: string) => new RegExp(`^org\\.gnome\\.system\\.proxy${name} (.+)$`, "m").exec(output)?.[1];
  const unquoted = (text = "") => text.replace(/^'|'$/g, "");
  if (unquoted(find(" mode")) !== "manual") return null;
  const server = readServer(`${unquoted(find("\\.https host"))}:${find("\\.https port")}`);
  const exceptions = [...(find(" ignore-hosts") ?? "").matchAll(/'([^']+)'/g)].map(([, name]) => name!);
  return server && { server, exceptions };
}

function readServer(text: string | undefined): ProxyServer | null {
  const address = text?.includes("://") ? text : `http://${text ?? ""}`;
  const url = URL.canParse(address) ? new URL(address) : null;
  // Other kinds speak another language.
  if (url?.protocol !== "http:" || url.hostname === "" || url.port === "0") return null;
  const { hostname: host, port, username, password } = url;
  // A password may hold a percent sign that stands for itself.
  const credentials = username === "" ? null : `${decodeReadable(username)}:${decodeReadable(password)}`;
  return { host, port: port === "" ? 80 : Number(port), credentials };
}
