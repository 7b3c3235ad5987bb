import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { build } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";

/** What the tests of the real browser share. */

/** Tests and measurements run from the repository. */
const root = process.cwd();

export interface BuiltHost {
  /** Holds `host/main.mjs` and `host/window-bridge.js`, with a place for `app/` beside them. */
  readonly folder: string;
  remove(): Promise<void>;
}

/** Builds the host from its sources into a folder of the test's own. */
export async function buildHost(files: Readonly<Record<string, string>>): Promise<BuiltHost> {
  // Inside the repository, since the packages stay outside the bundle.
  await mkdir(path.join(root, ".cache"), { recursive: true });
  const folder = await mkdtemp(path.join(root, ".cache", "host-test-"));
  const common = { bundle: true, absWorkingDir: root, logLevel: "warning" } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: ["host/main.ts"],
      outfile: path.join(folder, "host/main.mjs"),
      platform: "node",
      format: "esm",
      packages: "external",
    }),
    build({
      ...common,
      entryPoints: ["host/platform/window-bridge-entry.ts"],
      outfile: path.join(folder, "host/window-bridge.js"),
      format: "iife",
    }),
    mkdir(path.join(folder, "app")).then(() =>
      Promise.all(Object.entries(files).map(([name, text]) => writeFile(path.join(folder, "app", name), text))),
    ),
  ]);
  return { folder, remove: () => rm(folder, { recursive: true, force: true }) };
}

export async function temporaryFolder(): Promise<{ path: string; remove(): Promise<void> }> {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-host-"));
  // A browser that was killed may still be writing to its profile.
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  return { path: folder, remove };
}

export const testEnvironment = { ...process.env, QUIMBEL_HEADLESS: "1", QUIMBEL_TEST_PORT: "1" };

async function debuggingAddress(userData: string): Promise<{ host: string; socket: string }> {
  const [port, socket = ""] = (await readFile(path.join(userData, "browser/DevToolsActivePort"), "utf8")).split("\n");
  return { host: `127.0.0.1:${port}`, socket };
}

/** Asks the browser itself: the tests' driver would let every page and worker go that the browser holds back. */
export async function pageTitles(userData: string): Promise<string[]> {
  const { host } = await debuggingAddress(userData);
  const targets = (await (await fetch(`http://${host}/json`)).json()) as { type: string; title: string }[];
  return targets.filter(({ type }) => type === "page").map(({ title }) => title);
}

/** Takes hold of the page in the window of a host that was started with `testEnvironment`. */
export async function attachToWindow(userData: string): Promise<{ browser: Browser; page: Page }> {
  const { host, socket } = await debuggingAddress(userData);
  const browser = await chromium.connectOverCDP(`ws://${host}${socket}`);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error("The browser shows no page.");
  page.setDefaultTimeout(20_000);
  return { browser, page };
}
