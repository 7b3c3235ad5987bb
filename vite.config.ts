import { existsSync, readdirSync, readFileSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { defineConfig, type Plugin } from "vite";

const here = import.meta.dirname;
const pages = path.join(here, "core-pages");

/** Every page is an entry of its own, so that it loads when it is first opened. */
const pageEntries = existsSync(pages)
  ? readdirSync(pages)
      .filter((id) => existsSync(path.join(pages, id, "index.ts")))
      .map((id) => [`page-${id}`, path.join(pages, id, "index.ts")])
  : [];

/** Lets a window find out that the files it was loaded from have been replaced. */
const buildId = Date.now().toString(36);
const buildVersion: Plugin = {
  name: "build-version",
  generateBundle() {
    this.emitFile({ type: "asset", fileName: "build-version.json", source: JSON.stringify({ build: buildId }) });
  },
};

/** What the reader of PDFs loads by its name while it draws: character maps, standard fonts, decoders, colour profiles. */
const pdfResources: Plugin = {
  name: "pdf-resources",
  generateBundle() {
    for (const folder of ["cmaps", "standard_fonts", "wasm", "iccs"]) {
      const from = path.join(here, "node_modules/pdfjs-dist", folder);
      for (const name of readdirSync(from)) {
        this.emitFile({
          type: "asset",
          fileName: `pdfjs/${folder}/${name}`,
          source: readFileSync(path.join(from, name)),
        });
      }
    }
  },
};

/** Where the drawing component gives each of its fonts a second address, at a server of its makers. */
const FONT_FALLBACK = /return ([\w$]+)\.push\(new URL\([\w$]+,[\w$]+\.ASSETS_FALLBACK_URL\)\),\1\b/g;

/** The fonts of drawings, which the drawing component loads by their names. Nothing is fetched from elsewhere. */
const drawingFonts: Plugin = {
  name: "drawing-fonts",
  transform(code, id) {
    if (!id.includes("/@excalidraw/excalidraw/")) return null;
    const own = code
      // That server would learn of every missing font, and to read hundreds of addresses twice holds up the window.
      .replace(FONT_FALLBACK, "return $1")
      .replaceAll("`https://esm.sh/", "location.origin+`/")
      // It brings a part of this font under a name by which the whole interface would take it.
      .replaceAll("Liberation Sans", "Drawing Sans");
    return own === code ? null : { code: own, map: null };
  },
  generateBundle() {
    const from = path.join(here, "node_modules/@excalidraw/excalidraw/dist/prod/fonts");
    for (const name of readdirSync(from, { recursive: true, encoding: "utf8" })) {
      if (!name.endsWith(".woff2")) continue;
      const fileName = `excalidraw/fonts/${name.replaceAll("\\", "/")}`;
      this.emitFile({ type: "asset", fileName, source: readFileSync(path.join(from, name)) });
    }
  },
};

/** Where the drawing component, its words loaded, goes on to draw all of itself. */
const DRAWING_APPEARS = /(await [\w$]+\([\w$]+\)),([\w$]+\(!1\))\}/g;

/** Lets keys and frames in while the drawing component builds its interface, which it would do in one long task. */
const drawingInSlices: Plugin = {
  name: "drawing-in-slices",
  transform(code, id) {
    if (!id.endsWith("/@excalidraw/excalidraw/dist/prod/index.js")) return null;
    if (code.match(DRAWING_APPEARS)?.length !== 1) this.error("The drawing component appears in another way now.");
    const sliced = code.replace(DRAWING_APPEARS, "$1,drawInSlices(()=>$2)}");
    return { code: `import{startTransition as drawInSlices}from"react";${sliced}`, map: null };
  },
};

/** Where a text editor finds out when to measure its letters again. */
const EDITOR_FONTS = /_a\.ready\)(\s*)document\.fonts\.ready\.then\(/g;

/** To ask the browser for this has it lay out the page at once, and columns are editors within an editor. */
const editorsMeasureLater: Plugin = {
  name: "editors-measure-later",
  transform(code, id) {
    if (!id.endsWith("/@codemirror/view/dist/index.js")) return null;
    if (code.match(EDITOR_FONTS)?.length !== 1) this.error("The text editor waits for its fonts in another way now.");
    const later = "new Promise(requestAnimationFrame).then(() => document.fonts.ready)";
    return { code: code.replace(EDITOR_FONTS, `_a.status)$1${later}.then(`), map: null };
  },
};

/** Where a text editor draws its first lines, and then says that they can be edited. */
const FIRST_LINES =
  /this\.docView = new DocView\(this\);(\s*)this\.mountStyles\(\);\s*this\.updateAttrs\(\);(?=\s*this\.updateState = 0)/g;

/** Said of lines that are there already, it has the browser work out the styles of all of them, and again afterwards. */
const editableBeforeLines: Plugin = {
  name: "editable-before-lines",
  transform(code, id) {
    if (!id.endsWith("/@codemirror/view/dist/index.js")) return null;
    if (code.match(FIRST_LINES)?.length !== 1) this.error("The text editor draws its first lines in another way now.");
    const ordered = "this.mountStyles();$1this.updateAttrs();$1this.docView = new DocView(this);";
    return { code: code.replace(FIRST_LINES, ordered), map: null };
  },
};

/** Where a text editor decides whether it leaves out parts of very long lines, and where it has chosen these. */
const LONG_IN_SIGHT = /this\.viewport\.to - this\.viewport\.from(?= > \(2000 \/\* LG\.Margin \*\/ << 1\)\))/g;
const PARTS_CHOSEN = /checkLine\(line\);(\s*)\}(\s*)return gaps;/g;

/** It also draws the line with the caret while that is out of sight, and would do so whole, however long that is. */
const caretLineInParts: Plugin = {
  name: "caret-line-in-parts",
  transform(code, id) {
    if (!id.endsWith("/@codemirror/view/dist/index.js")) return null;
    if (code.match(LONG_IN_SIGHT)?.length !== 2 || code.match(PARTS_CHOSEN)?.length !== 1) {
      this.error("The text editor draws long lines in another way now.");
    }
    const longest = "Math.max(...this.viewports.map(({ from, to }) => to - from))";
    const others = `for (const { from, to } of this.viewports) {
      const line = this.lineBlockAt(from);
      if (from == this.viewport.from || to - from < doubleMargin || line.type != BlockType.Text) continue;
      addGap(line.from, line.to, line, lineStructure(line.from, line.to, this.stateDeco));
    }
    return gaps.sort((a, b) => a.from - b.from);`;
    const parts = code.replace(LONG_IN_SIGHT, longest).replace(PARTS_CHOSEN, `checkLine(line);$1}$2${others}`);
    return { code: parts, map: null };
  },
};

/** Where a text editor looks for the start of the letter before a place, with all that is joined to it. */
const LETTER_START = /(forward \? nextClusterBreak : )prevClusterBreak(?=\)\(str, pos, includeExtending\))/g;

/**
 * A letter may have a hundred thousand accents, and as many pictures be joined to one. The editor would go through all of them
 * again for each, which takes minutes.
 */
const letterStartAtOnce: Plugin = {
  name: "letter-start-at-once",
  transform(code, id) {
    if (!id.endsWith("/@marijn/find-cluster-break/src/index.js")) return null;
    if (code.match(LETTER_START)?.length !== 1) this.error("The text editor looks for letters in another way now.");
    const letterStart = `function letterStart(str, pos, includeExtending) {
  const before = (at) => at - (at > 1 && surrogateLow(str.charCodeAt(at - 1)) && surrogateHigh(str.charCodeAt(at - 2)) ? 2 : 1);
  for (let at = pos; at > 0; ) {
    at = before(at);
    if (at <= 0) return 0;
    const next = codePointAt(str, at);
    if (next == ZWJ || str.charCodeAt(at - 1) == ZWJ || (includeExtending && isExtendingChar(next))) continue;
    let flags = 0;
    if (isRegionalIndicator(next)) while (isRegionalIndicator(codePointAt(str, at - 2 * flags - 2))) flags++;
    if (flags % 2 == 0) return at;
  }
  return 0;
}`;
    return { code: `${code.replace(LETTER_START, "$1letterStart")}\n${letterStart}`, map: null };
  },
};

const EDITOR_MODULE = /\/(?:@codemirror\/(?:state|view)|ui\/editor\/note-editor)\//;

/**
 * The browser compiles a function when it is first called, and caches of a chunk what its evaluation called. Opening
 * a note calls a thousand functions of the editor at once, so its chunks are compiled whole, beside the main thread.
 */
const editorCompiledWhole: Plugin = {
  name: "editor-compiled-whole",
  generateBundle: {
    // The browser heeds the comment only above all code, and others put theirs at the top, too.
    order: "post",
    handler(_options, bundle) {
      for (const chunk of Object.values(bundle)) {
        if (chunk.type !== "chunk" || !chunk.moduleIds.some((id) => EDITOR_MODULE.test(id))) continue;
        chunk.code = `//# allFunctionsCalledOnLoad\n${chunk.code}`;
      }
    },
  },
};

interface Graph {
  getModuleInfo(id: string): { readonly importedIds: readonly string[]; readonly code: string | null } | null;
}

const styled = new Map<string, boolean>();

/** Whether a module, or one that it needs, has a style sheet. */
function isStyled(id: string, graph: Graph): boolean {
  const known = styled.get(id);
  if (known !== undefined) return known;
  // Libraries import in rings.
  styled.set(id, false);
  const imported = graph.getModuleInfo(id)?.importedIds ?? [];
  const answer = /\.css(?:$|\?)/.test(id) || imported.some((each) => isStyled(each, graph));
  styled.set(id, answer);
  return answer;
}

/**
 * The editor would be a single chunk, and so would the vault. At the second start the browser keeps what it compiled of
 * each, and would be busy with the editor for 100 ms just after a note was opened. So parts that need nothing of the
 * rest become chunks of their own. They have no style sheets, since the order of those decides how things look.
 */
const parts = [
  ["editor-languages", /[\\/]node_modules[\\/]@(?:codemirror|lezer)[\\/]/],
  ["editor-parts", /[\\/]ui[\\/]editor[\\/]/],
  ["vault-records", /[\\/]ui[\\/]vault[\\/](?:history|index|locked|references)[\\/]/],
  ["vault-notes", /[\\/]ui[\\/]vault[\\/]data-layer[\\/]notes[\\/]/],
].map(([name, test], index, all) => ({
  name: (id: string, graph: Graph) => (isStyled(id, graph) ? null : (name as string)),
  test: test as RegExp,
  priority: all.length - index,
  entriesAware: true,
}));

/** What every start loads, whatever the window shows. */
const ALWAYS_LOADED = ["ui/shell/shell.ts", "core-pages/notes/index.ts"].map((file) => path.join(here, file));

/** In characters of source code, which is about three times as long as what is built. */
const PART_OF_START = 90_000;

let startParts: ReadonlyMap<string, string> | null = null;

/**
 * Modules that every start loads would lie in hundreds of small chunks, since each page shares other ones, and the browser
 * is longer busy with asking for them than with running them. So they lie in a few, each of which needs only those
 * before it.
 */
function partOfStart(id: string, graph: Graph): string | null {
  startParts ??= planStart(graph);
  return startParts.get(id) ?? null;
}

function planStart(graph: Graph): Map<string, string> {
  const plan = new Map<string, string>();
  // These come before the first frame.
  const first = inOrder([path.join(here, "ui/main.ts"), path.join(here, "ui/kit/startup/startup-progress.ts")], graph);
  const placed = new Set(first.flat());
  for (const root of ALWAYS_LOADED) {
    let [part, length] = [0, 0];
    for (const ring of inOrder([root], graph)) {
      const modules = ring.filter((id) => !placed.has(id) && !isStyled(id, graph));
      for (const id of modules) {
        placed.add(id);
        plan.set(id, `${path.basename(path.dirname(root))}-${part}`);
        length += graph.getModuleInfo(id)?.code?.length ?? 0;
      }
      if (length < PART_OF_START) continue;
      part += 1;
      length = 0;
    }
  }
  return plan;
}

/** Modules with all that they need, each after what it needs itself. Those that need each other come together. */
function inOrder(roots: readonly string[], graph: Graph): string[][] {
  const rings: string[][] = [];
  const numbers = new Map<string, number>();
  const open: string[] = [];
  const visit = (id: string): number => {
    const number = numbers.size;
    numbers.set(id, number);
    open.push(id);
    let lowest = number;
    for (const each of graph.getModuleInfo(id)?.importedIds ?? []) {
      lowest = Math.min(lowest, numbers.get(each) ?? visit(each));
    }
    if (lowest === number) {
      const ring = open.splice(open.indexOf(id));
      // Whoever needs them is in no ring with them.
      for (const each of ring) numbers.set(each, Number.POSITIVE_INFINITY);
      rings.push(ring);
    }
    return lowest;
  };
  for (const root of roots) if (!numbers.has(root)) visit(root);
  return rings;
}

/** In characters. The browser needs some milliseconds to run a chunk of this length, and to keep what it compiled. */
const LARGE_CHUNK = 30_000;

/**
 * What a script loads later may stand on several large chunks. Loaded with it they would all run in one task, and the
 * browser keep in another what it compiled of them all. So each of them is asked for by itself, and the rest follows.
 */
const largeChunksAlone: Plugin = {
  name: "large-chunks-alone",
  generateBundle: {
    order: "post",
    handler(_options, bundle) {
      const loaded = (file: string, files = new Set<string>()): Set<string> => {
        const chunk = bundle[file];
        if (chunk?.type !== "chunk" || files.has(file)) return files;
        for (const each of chunk.imports) loaded(each, files);
        // After what it needs itself.
        return files.add(file);
      };
      const isLarge = (file: string) => (bundle[file] as { code?: string }).code!.length > LARGE_CHUNK;
      for (const chunk of Object.values(bundle)) {
        if (chunk.type !== "chunk") continue;
        const known = loaded(chunk.fileName);
        chunk.code = chunk.code.replace(/\bimport\(([`"'])\.\/([^`"']+\.js)\1\)/g, (alone, _quote, name: string) => {
          const file = path.posix.join(path.posix.dirname(chunk.fileName), name);
          const parts = [...loaded(file)].filter((each) => each !== file && !known.has(each) && isLarge(each));
          if (parts.length === 0) return alone;
          const all = parts.map((part) => `import("./${path.posix.basename(part)}")`);
          return `Promise.all([${[...all, alone].join()}]).then(e=>e.at(-1))`;
        });
      }
    },
  },
};

/** Marks large chunks in the manifest, so that a page's loader runs each of them by itself. */
const largeChunks: Plugin = {
  name: "large-chunks",
  writeBundle: {
    order: "post",
    async handler({ dir = "" }, bundle) {
      const file = path.join(dir, "manifest.json");
      const manifest = JSON.parse(await readFile(file, "utf8")) as Record<string, { file: string; isLarge?: true }>;
      for (const entry of Object.values(manifest)) {
        const chunk = bundle[entry.file];
        if (chunk?.type === "chunk" && chunk.code.length > LARGE_CHUNK) entry.isLarge = true;
      }
      await writeFile(file, JSON.stringify(manifest));
    },
  },
};

/** The interpreter of live plug-ins comes in four builds, each of a megabyte. One is used. */
const interpreterAlone: Plugin = {
  name: "interpreter-alone",
  load: (id) => (/@jitl\/quickjs-wasmfile-(?:debug|release-asyncify)/.test(id) ? "export default null;" : null),
};

export default defineConfig({
  plugins: [
    buildVersion,
    pdfResources,
    drawingFonts,
    drawingInSlices,
    editorsMeasureLater,
    editableBeforeLines,
    caretLineInParts,
    letterStartAtOnce,
    editorCompiledWhole,
    largeChunksAlone,
    largeChunks,
  ],
  define: { __QUIMBEL_BUILD__: JSON.stringify(buildId) },
  root: path.join(here, "ui"),
  base: "/",
  cacheDir: path.join(here, ".cache/vite"),
  resolve: { dedupe: ["@codemirror/state", "@codemirror/view", "yjs"] },
  optimizeDeps: { exclude: ["@sqlite.org/sqlite-wasm"] },
  worker: {
    format: "es",
    plugins: () => [interpreterAlone],
    rolldownOptions: { checks: { pluginTimings: false } },
  },
  build: {
    outDir: path.join(here, "build/app"),
    emptyOutDir: true,
    manifest: "manifest.json",
    target: "chrome120",
    // The window's content policy allows no inline scripts, and images as data only where small.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 2048,
    chunkSizeWarningLimit: 4000,
    reportCompressedSize: false,
    rolldownOptions: {
      input: { main: path.join(here, "ui/index.html"), ...Object.fromEntries(pageEntries) },
      preserveEntrySignatures: "allow-extension",
      output: {
        codeSplitting: {
          groups: [{ name: partOfStart, priority: parts.length + 1, includeDependenciesRecursively: false }, ...parts],
        },
        // The name of a part goes on with all the pages that need it.
        chunkFileNames: ({ name }) => `assets/${name.replace(/~.*/, "")}-[hash].js`,
        assetFileNames: ({ names: [name = "asset"] }) =>
          `assets/${path.parse(name).name.replace(/~.*/, "")}-[hash][extname]`,
      },
      checks: { pluginTimings: false },
      // Components mark what servers may not run. No server runs this.
      onLog(level, log, report) {
        if (log.code !== "MODULE_LEVEL_DIRECTIVE") report(level, log);
      },
    },
  },
});
