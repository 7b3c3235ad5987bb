import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { EMAIL_FRAME_POLICIES } from "../shared/email-frame";
import {
  EMBED_FRAME_CSP,
  EMBED_FRAME_PAGE,
  PICTURE_FRAME_PAGE,
  TRUSTED_EMBED_FRAME_CSP,
  TRUSTED_EMBED_FRAME_PAGE,
} from "../shared/html-embed/policies";
import { LIVE_WORKER_CSP, LIVE_WORKER_FILE } from "../shared/live-worker";
import { PLUGIN_FRAME_CSP, PLUGIN_FRAME_PAGE } from "../shared/plugin-frame";
import { MEDIA_EMBED_ORIGINS } from "./build-settings";
import type { FileLogger } from "./file-logger";
import { APP_URL } from "./navigation-rules";
import type { PrivateScheme, SchemeRequest } from "./platform/ports";
import { readStartPage } from "./start-page";

/** Answers for addresses below one path. */
export interface ServedPath {
  readonly path: string;
  answer(address: string): Response;
}

/** What the interface may reach besides encrypted addresses. */
export interface ReachableServers {
  /** In development, the local server that stands in for the web. */
  readonly standIn?: string | null;
  readonly accountServer?: string | null;
}

export interface AppProtocolOptions extends ReachableServers {
  /** Addresses below its path are another's to answer. */
  readonly served?: ServedPath;
  /** The open vault's identity, which the start page knows from its first moment on. */
  readonly vault?: () => string | null;
  /** Hands over what the last page left for the first frame of the next one. */
  readonly takeFirstWords?: () => Promise<string | null>;
}

/** Serves the interface's files from the bundle folder under the application's own addresses. */
export function registerAppProtocol(
  scheme: PrivateScheme,
  bundleFolder: string,
  logger: FileLogger | null,
  { served, vault = () => null, takeFirstWords = async () => null, ...servers }: AppProtocolOptions = {},
): void {
  scheme.handle(async (request) => {
    const address = request.url.slice(APP_URL.length - 1);
    const isServed = served !== undefined && request.url.startsWith(APP_URL) && address.startsWith(served.path);
    return isServed
      ? served.answer(address)
      : answer(request, { bundleFolder, vault, takeFirstWords, logger, servers });
  });
}

interface Bundle {
  readonly bundleFolder: string;
  readonly vault: () => string | null;
  readonly takeFirstWords: () => Promise<string | null>;
  readonly logger: FileLogger | null;
  readonly servers: ReachableServers;
}

async function answer(request: SchemeRequest, bundle: Bundle): Promise<Response> {
  const { bundleFolder, vault, logger, servers } = bundle;
  if (request.method !== "GET" && request.method !== "HEAD") return plainResponse(405, "Method not allowed");
  const wanted = resolveBundlePath(bundleFolder, request.url);
  if (!wanted) return plainResponse(400, "Invalid application path");
  // An address that is no file is a place inside the application, which the start page knows how to show.
  const startPage = path.join(bundleFolder, "index.html");
  const file = (await isFile(wanted)) ? wanted : startPage;
  if (!(await isFile(file))) return plainResponse(404, "Application bundle not found");
  try {
    // Without them the first frame comes all the same.
    const takeFirstWords = () => bundle.takeFirstWords().catch(() => null);
    // A window may come with a question from where it waited. Any other address is for a missing file.
    const isWindow = request.method === "GET" && /^[^?#]*/.exec(request.url)![0] === APP_URL;
    const firstWords = isWindow ? await takeFirstWords() : null;
    const page = file === startPage ? await readStartPage(file, { vault: vault(), firstWords }) : null;
    const content = page ? new TextEncoder().encode(page.text) : await readFile(file);
    const headers = {
      ...responseHeadersForPath(file, servers, page?.scripts),
      // The browser would go on to have the words of a note in its cache.
      ...(page && { "Cache-Control": "no-store" }),
      "Content-Length": String(content.byteLength),
    };
    return new Response(request.method === "HEAD" ? null : content, { headers });
  } catch {
    logger?.error("protocol_response_failed");
    return plainResponse(500, "Application resource unavailable");
  }
}

/** The file that an address names, or `null` when it isn't ours or leads out of the bundle folder. */
export function resolveBundlePath(bundleFolder: string, url: string): string | null {
  if (!url.startsWith(APP_URL)) return null;
  let name: string;
  try {
    name = decodeURIComponent(url.slice(APP_URL.length).replace(/[?#].*$/s, ""));
  } catch {
    return null;
  }
  if (name.includes("\0")) return null;
  const file = path.join(bundleFolder, name);
  const inside = path.relative(bundleFolder, file);
  return inside === ".." || inside.startsWith(`..${path.sep}`) || path.isAbsolute(inside) ? null : file;
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".mp3": "audio/mpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".webmanifest": "application/manifest+json",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/**
 * What the interface's pages may load and do. No markup of a note can run a script: scripts come from the
 * bundle alone, never from a page's text.
 */
const CONTENT_POLICY: readonly string[] = [
  "default-src 'self'",
  // SQLite, the key derivation and the plug-in checks are WebAssembly.
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self'",
  // The editor, formulas and diagrams place their parts with style attributes.
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  // Notes show pictures and recordings of the vault (blob:) and of the web.
  "img-src 'self' blob: data: https:",
  "media-src 'self' blob: data: https:",
  // The account service, sync and the AI providers, some of whose addresses the user sets. `blob:` and
  // `data:` read what the page already holds.
  "connect-src 'self' blob: data: https: wss:",
  // An embedded page could send what it has read by leaving for another site, so the sites are named.
  `frame-src 'self' ${MEDIA_EMBED_ORIGINS.join(" ")}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'",
];

function contentPolicy({ standIn, accountServer }: ReachableServers, ownScripts: readonly string[]): string {
  // An account server elsewhere is encrypted, and allowed as it is.
  const account = accountServer?.startsWith("http:") ? new URL(accountServer) : null;
  const further = (rule: string) => [
    ...(rule.startsWith("script-src ") ? ownScripts : []),
    ...(standIn && /^(?:connect|img|media|frame)-src /.test(rule) ? [standIn] : []),
    ...(account && rule.startsWith("connect-src ") ? [account.origin, `ws://${account.host}`] : []),
  ];
  return CONTENT_POLICY.map((rule) => [rule, ...further(rule)].join(" ")).join("; ");
}

/** Pages that show what isn't ours have rules of their own. */
const FRAME_POLICIES: Readonly<Record<string, string>> = {
  [EMBED_FRAME_PAGE]: EMBED_FRAME_CSP,
  [PICTURE_FRAME_PAGE]: EMBED_FRAME_CSP,
  [TRUSTED_EMBED_FRAME_PAGE]: TRUSTED_EMBED_FRAME_CSP,
  [PLUGIN_FRAME_PAGE]: PLUGIN_FRAME_CSP,
  ...EMAIL_FRAME_POLICIES,
};

export function responseHeadersForPath(
  filePath: string,
  servers: ReachableServers = {},
  ownScripts: readonly string[] = [],
): Record<string, string> {
  const extension = path.extname(filePath).toLowerCase();
  // The build puts a digest into the names of these files, so a changed file has a new address.
  const lasting = path.basename(path.dirname(filePath)) === "assets";
  return {
    "Content-Type": CONTENT_TYPES[extension] ?? "application/octet-stream",
    "Cache-Control": lasting ? "public, max-age=31536000, immutable" : "no-cache",
    "X-Content-Type-Options": "nosniff",
    "Cross-Origin-Resource-Policy": "same-origin",
    "Referrer-Policy": "no-referrer",
    ...(extension === ".html" && {
      "Content-Security-Policy": FRAME_POLICIES[path.basename(filePath)] ?? contentPolicy(servers, ownScripts),
    }),
    ...(LIVE_WORKER_FILE.test(path.basename(filePath)) && { "Content-Security-Policy": LIVE_WORKER_CSP }),
  };
}

export function plainResponse(status: number, text: string): Response {
  return new Response(text, { status, headers: { "Content-Type": "text/plain; charset=utf-8" } });
}

export async function isFile(file: string): Promise<boolean> {
  return stat(file).then(
    (entry) => entry.isFile(),
    () => false,
  );
}
