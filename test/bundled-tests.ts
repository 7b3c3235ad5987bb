import { existsSync, linkSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { type Plugin as BundlerPlugin, build, type Metafile, transform } from "esbuild";
import type { Plugin } from "vite";
import type { Reporter } from "vitest/node";

const root = path.dirname(import.meta.dirname);
/** Within the repository, so that packages are found from there. Each run has its own, named after its process. */
const bundles = path.join(root, ".cache/unit-tests");
const folder = path.join(bundles, String(process.pid));
const shared = path.join(folder, "shared");

/** What a stand-in replaces must be a module of its own, and a snapshot is written where its test stands. */
const NEEDS_ITS_SOURCE = /\bvi\.(?:mock|doMock|hoisted|resetModules|importActual)\b|toMatchInlineSnapshot/;

/** A module is told the place of its source, as everywhere else. */
const sourcePlaces: BundlerPlugin = {
  name: "source-places",
  setup(bundler) {
    bundler.onLoad({ filter: /\.tsx?$/ }, async ({ path: file }) => {
      const source = await readFile(file, "utf8");
      if (!source.includes("import.meta.")) return null;
      const place = { url: pathToFileURL(file).href, dirname: path.dirname(file), filename: file };
      const { code } = await transform(source, {
        define: Object.fromEntries(
          Object.entries(place).map(([name, value]) => [`import.meta.${name}`, JSON.stringify(value)]),
        ),
        loader: file.endsWith("x") ? "tsx" : "ts",
        sourcefile: file,
        sourcemap: "inline",
        target: "node20",
      });
      return { contents: code, resolveDir: path.dirname(file) };
    });
  },
};

/** Packages are loaded by Node, which knows neither styles nor data. */
const packageFiles: BundlerPlugin = {
  name: "package-files",
  setup(bundler) {
    bundler.onResolve({ filter: /\.css$/ }, () => ({ path: "styles", namespace: "nothing" }));
    bundler.onLoad({ filter: /./, namespace: "nothing" }, () => ({ contents: "" }));
    bundler.onResolve({ filter: /^[^./].*\.json$/ }, ({ path: name }) => ({
      path: path.join(root, "node_modules", name),
    }));
  },
};

/** Whoever is ended by force leaves its bundles behind. */
function removeLeftovers(): void {
  for (const name of existsSync(bundles) ? readdirSync(bundles) : []) {
    try {
      process.kill(Number(name), 0);
    } catch {
      rmSync(path.join(bundles, name), { recursive: true, force: true });
    }
  }
}

interface Bundles {
  /** Where Node finds each test file. */
  readonly files: ReadonlyMap<string, string>;
  readonly parts: Metafile["outputs"];
}

/** Builds test files together, so that each module is read once. */
async function bundle(files: readonly string[]): Promise<Bundles> {
  const sources = await Promise.all(files.map((file) => readFile(file, "utf8")));
  const own = files.filter((_, index) => !NEEDS_ITS_SOURCE.test(sources[index]!));
  const { metafile } = await build({
    entryPoints: own,
    outdir: shared,
    outbase: root,
    outExtension: { ".js": ".mjs" },
    absWorkingDir: root,
    bundle: true,
    splitting: true,
    format: "esm",
    platform: "node",
    target: "node20",
    packages: "external",
    sourcemap: "linked",
    sourcesContent: false,
    logLevel: "error",
    metafile: true,
    plugins: [sourcePlaces, packageFiles],
  });
  const place = (file: string) => path.join(shared, path.relative(root, file)).replace(/\.tsx?$/, ".mjs");
  return { files: new Map(own.map((file) => [file, place(file)])), parts: metafile.outputs };
}

/**
 * Gives a bundled file modules that no other file has, by another address. What the application remembers, such as the
 * open vault and open dialogs, would otherwise come from the tests of another file.
 */
function withOwnModules(file: string, parts: Metafile["outputs"]): string {
  const own = mkdtempSync(path.join(folder, "own-"));
  const needed = new Set([path.relative(root, file).replaceAll(path.sep, "/")]);
  for (const name of needed) {
    const part = path.join(root, name);
    const place = path.join(own, path.relative(shared, part));
    mkdirSync(path.dirname(place), { recursive: true });
    for (const ending of ["", ".map"]) linkSync(part + ending, place + ending);
    for (const { path: next, external } of parts[name]!.imports) if (!external) needed.add(next);
  }
  return path.join(own, path.relative(shared, file));
}

/**
 * Most of a test file's time would go into asking for the modules that it needs, often a thousand, one after the other.
 * So the files of a run are bundled before it begins.
 */
export function bundledTests(projectName: string): Plugin {
  let bundled: Bundles = { files: new Map(), parts: {} };
  const bundler: Reporter = {
    async onTestRunStart(specifications) {
      const files = specifications.filter(({ project }) => project.name === projectName);
      // A file that can't be built says why when it is loaded by itself.
      bundled = await bundle(files.map(({ moduleId }) => moduleId)).catch(() => bundled);
    },
  };
  return {
    name: "bundled-tests",
    enforce: "pre",
    config: () => ({ test: { server: { deps: { external: [/\/\.cache\/unit-tests\//] } } } }),
    configureVitest({ vitest }) {
      // Who watches files must know which tests need them.
      if (vitest.config.watch) return;
      vitest.config.reporters.push(bundler);
      removeLeftovers();
      process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
    },
    load(id) {
      const file = bundled.files.get(id);
      return file ? `import ${JSON.stringify(withOwnModules(file, bundled.parts))};` : null;
    },
  };
}
