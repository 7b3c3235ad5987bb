// Builds the interface into build/app, the host into build/host, and the kit for plug-in authors.

import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { build as esbuild } from "esbuild";
import { buildPluginKit } from "./build-plugin-kit.mjs";

const root = path.dirname(import.meta.dirname);
const stampFile = path.join(root, "build/.stamp");

/** Changes whenever a source file does. Names, sizes and times tell that without reading the files. */
function sourceStamp() {
  const hash = createHash("sha256");
  const add = (entry) => {
    const stats = statSync(path.join(root, entry), { throwIfNoEntry: false });
    if (!stats) return;
    if (stats.isDirectory()) {
      for (const name of readdirSync(path.join(root, entry)).sort()) add(`${entry}/${name}`);
    } else if (!entry.endsWith(".test.ts") || entry.startsWith("developer/")) {
      // Tests of the kit's projects come with the kit.
      hash.update(`${entry}\0${stats.size}\0${stats.mtimeMs}\0`);
    }
  };
  const files = ["scripts/build-plugin-kit.mjs", "vite.config.ts", "package-lock.json"];
  for (const entry of ["shared", "host", "ui", "core-pages", "developer", ...files]) add(entry);
  return hash.digest("hex");
}

async function buildHost() {
  // The names of its parts change with them.
  rmSync(path.join(root, "build/host"), { recursive: true, force: true });
  const common = { bundle: true, sourcemap: true, logLevel: "warning", absWorkingDir: root };
  const program = {
    ...common,
    outdir: "build/host",
    outExtension: { ".js": ".mjs" },
    platform: "node",
    target: "node20",
    format: "esm",
    packages: "external",
  };
  // In parts, so that the browser starts before most of it is read.
  await esbuild({
    ...program,
    entryPoints: { main: "host/main.ts" },
    splitting: true,
    chunkNames: "part-[name]-[hash]",
  });
  await esbuild({
    ...program,
    entryPoints: {
      "files-child": "host/vault/files-child.ts",
      "local-llm-child": "host/local-model/local-llm-child.ts",
      "note-summary": "ui/vault/index/note-summary.ts",
    },
  });
  await esbuild({
    ...common,
    entryPoints: { "window-bridge": "host/platform/window-bridge-entry.ts" },
    outdir: "build/host",
    platform: "browser",
    target: "chrome120",
    format: "iife",
    sourcemap: false,
    minify: true,
  });
}

async function buildInterface() {
  const { build } = await import("vite");
  const mode = process.env.NODE_ENV;
  await build({ configFile: path.join(root, "vite.config.ts"), logLevel: "warn" });
  // The build declares the whole process to be "production", and tests that are started afterwards would inherit that.
  if (mode === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = mode;
}

/** Builds when a source file changed since the last build; says whether it did. */
export async function buildIfChanged() {
  const stamp = sourceStamp();
  if (existsSync(stampFile) && readFileSync(stampFile, "utf8") === stamp) return false;
  const [kit] = await Promise.all([buildPluginKit(path.join(root, "build/plugin-kit")), buildHost(), buildInterface()]);
  // The help page offers it.
  cpSync(kit, path.join(root, "build/app/markdown/developer/plugin-kit"), { recursive: true });
  mkdirSync(path.dirname(stampFile), { recursive: true });
  writeFileSync(stampFile, stamp);
  return true;
}

/** Bundles one TypeScript program of the repository into the cache and runs it in this process. */
export async function runProgram(entry) {
  const name = entry.replace(/[\\/]/g, "-").replace(/\.ts$/, ".mjs");
  const outfile = path.join(root, ".cache/programs", `${process.pid}-${name}`);
  await esbuild({
    entryPoints: [entry],
    outfile,
    absWorkingDir: root,
    bundle: true,
    platform: "node",
    target: "node20",
    format: "esm",
    packages: "external",
    sourcemap: "inline",
    logLevel: "warning",
  });
  return import(pathToFileURL(outfile).href);
}
