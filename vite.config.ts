import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import { defineConfig } from "vite";

const here = import.meta.dirname;
const pages = path.join(here, "core-pages");

/** Every page is an entry of its own, so that it loads when it is first opened. */
const pageEntries = existsSync(pages)
  ? readdirSync(pages)
      .filter((id) => existsSync(path.join(pages, id, "index.ts")))
      .map((id) => [`page-${id}`, path.join(pages, id, "index.ts")])
  : [];

export default defineConfig({
  root: path.join(here, "ui"),
  base: "/",
  cacheDir: path.join(here, ".cache/vite"),
  resolve: { dedupe: ["@codemirror/state", "@codemirror/view", "yjs"] },
  optimizeDeps: { exclude: ["@sqlite.org/sqlite-wasm"] },
  worker: { format: "es" },
  build: {
    outDir: path.join(here, "build/app"),
    emptyOutDir: true,
    manifest: "manifest.json",
    target: "chrome120",
    // The window's content policy allows no inline scripts, and images as data only where small.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 2048,
    chunkSizeWarningLimit: 1500,
    reportCompressedSize: false,
    rolldownOptions: {
      input: { main: path.join(here, "ui/index.html"), ...Object.fromEntries(pageEntries) },
      preserveEntrySignatures: "exports-only",
    },
  },
});
