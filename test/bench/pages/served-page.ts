/*
 * Bundles a measurement script and its workers into a folder, serves that folder on the local
 * machine and opens it in a real browser. The caller's work gets the page once the script has run,
 * so the functions which the script put on the global object can be called. Browser and server are
 * closed when the work ends, also when it throws.
 */
import { copyFile, readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { build, type Plugin } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../../../host/platform/find-browser";
import type { Bench } from "../bench";
import { withoutFonts } from "./without-fonts";

const TYPES: Readonly<Record<string, string>> = { "": "text/html", ".css": "text/css", ".wasm": "application/wasm" };

/** Files that the application's build gives an address. No measurement loads them. */
const addresses: Plugin = {
  name: "addresses",
  setup(build) {
    // A namespace of its own keeps esbuild from looking for a file whose name ends in "?url".
    build.onResolve({ filter: /\?url$/ }, ({ path: name }) => ({ path: name, namespace: "address" }));
    build.onLoad({ filter: /.*/, namespace: "address" }, () => ({ contents: 'export default ""' }));
  },
};

/**
 * Runs the work with a page that has private storage and workers, as the application's window has. `workers` are
 * served under the addresses by which the interface starts them.
 */
export async function withServedPage(
  bench: Bench,
  script: string,
  workers: Readonly<Record<string, string>>,
  work: (page: Page) => Promise<void>,
): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const folder = await bench.folder();
  const options = {
    bundle: true,
    minify: true,
    format: "esm",
    logLevel: "error",
    target: "chrome120",
    loader: withoutFonts,
  } as const;
  // The keys become the file names: the script is written as page.js, each worker under its own
  // key.
  await build({ ...options, plugins: [addresses], entryPoints: { page: script, ...workers }, outdir: folder });
  await copyFile("node_modules/@sqlite.org/sqlite-wasm/dist/sqlite3.wasm", path.join(folder, "sqlite3.wasm"));
  const server = createServer(async (request, response) => {
    // Folders are dropped and .ts becomes .js, so a request for "/some/folder/worker.ts" reads
    // worker.js. The bare address "/" gives an empty name, which stands for the page itself.
    const name = path.basename(request.url ?? "").replace(/\.ts$/, ".js");
    const type = TYPES[path.extname(name)] ?? "text/javascript";
    const body =
      name === "" ? "<!doctype html><body></body>" : await readFile(path.join(folder, name)).catch(() => null);
    response.writeHead(body === null ? 404 : 200, { "Content-Type": type }).end(body);
  });
  // Port 0 lets the system choose a free one, which is read back for the page's address.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const profile = await bench.folder();
  // Chromium refuses to start as root with its sandbox on.
  const args = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const context = await chromium.launchPersistentContext(profile, { executablePath, args });
  try {
    const page = await context.newPage();
    page.on("pageerror", (error) => console.error(error));
    await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    await page.addScriptTag({ url: "/page.js", type: "module" });
    await work(page);
  } finally {
    await context.close();
    server.close();
  }
}
