// Holds the direction of imports: a file may import its own layer and those below, and never in a ring.

import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";

/**
 * Folders with the layer they belong to, lowest first. The longest matching folder wins, and a folder
 * named `records` below `ui/` is always in the records layer.
 */
const LAYERS = [
  ["shared", 0],
  ["host", 1],
  ["server", 1],
  ["ui/platform", 1],
  ["ui/note", 2],
  // records (3)
  ["ui/shell/kit", 4],
  ["ui/import", 4],
  // What connects imports to the open vault.
  ["ui/import/vault", 7],
  ["ui/shell/startup", 4],
  ["ui/vault", 5],
  ["ui/meals/contracts", 5],
  ["ui/meals/operations", 5],
  ["ui/shell/note-session", 6],
  ["ui/search", 6],
  ["ui/editor", 7],
  ["ui/sync/merge", 8],
  ["ui/sync/account", 8],
  ["ui/sync/safety", 8],
  ["ui/sync/conflicts", 8.1],
  ["ui/sync/apply", 8.1],
  ["ui/sync/engine", 8.2],
  ["ui/sync/share", 8.3],
  ["ui/sync/runner", 8.4],
  // They use the shell's dialogs and what is done with notes.
  ["ui/search/view", 9],
  ["ui/search/layouts", 9],
  ["ui/mindmap", 9],
  ["ui", 9],
  ["core-pages", 10],
  ["developer", 10],
  ["dev", 11],
  ["test", 11],
];
const RECORDS_LAYER = 3;

const files = execFileSync("git", ["ls-files", "--cached", "--others", "--exclude-standard"], { encoding: "utf8" })
  .split("\n")
  .filter((file) => /\.(ts|tsx)$/.test(file) && !file.endsWith(".d.ts") && !file.endsWith(".config.ts"));
const known = new Set(files);

function layerOf(file) {
  if (file.startsWith("ui/") && file.includes("/records/")) return RECORDS_LAYER;
  let best = ["", Number.POSITIVE_INFINITY];
  for (const layer of LAYERS) {
    if (file.startsWith(`${layer[0]}/`) && layer[0].length > best[0].length) best = layer;
  }
  return best[1];
}

/** Programs of their own: they share only `shared/` with each other and with the interface. */
const PROGRAMS = ["host", "server"];

/** A page knows no other page. */
function refusal(from, to) {
  const [fromTop, fromSecond] = from.split("/");
  const [toTop, toSecond] = to.split("/");
  const isTest = /\.test\.tsx?$/.test(from) || fromTop === "test" || fromTop === "dev";
  if (fromTop === "core-pages" && toTop === "core-pages" && fromSecond !== toSecond)
    return "a page imports another page";
  if (isTest) return null;
  if (PROGRAMS.includes(fromTop) && toTop !== fromTop && toTop !== "shared")
    return `the ${fromTop} imports more than itself and shared/`;
  if (PROGRAMS.includes(toTop) && fromTop !== toTop) return `only the ${toTop} imports the ${toTop}`;
  if (fromTop !== "host" && to.startsWith("shared/fs/node/") && !from.startsWith("shared/fs/node/"))
    return "shared/fs/node belongs to the host";
  if (layerOf(from) < layerOf(to)) return "a lower layer imports a higher one";
  return null;
}

/**
 * Above the vault every Markdown file is a note, with or without an id: `listFiles` and `getFile` read, and what changes a
 * note takes the key of any. These know one kind alone, and whoever uses them forgets the other.
 */
const ONE_KIND_OF_FILE =
  /\b(?:listAllMeta|listBare|getDerivedReadableMetaById|_adoptBareFile|getBareFile|listBareFiles|getNoteMeta|getNoteMetaByPath|listNoteMeta\w*)\b|`bare:\$/;

function oldWay(file, text) {
  // What measures the index asks it alone.
  if (layerOf(file) <= layerOf("ui/vault/") || file.startsWith("test/bench/")) return null;
  return ONE_KIND_OF_FILE.exec(text)?.[0] ?? null;
}

function resolve(from, specifier) {
  const base = path.posix.join(path.posix.dirname(from), specifier.replace(/\?.*$/, ""));
  return [base, `${base}.ts`, `${base}.tsx`, `${base}/index.ts`, base.replace(/\.js$/, ".ts")].find((f) =>
    known.has(f),
  );
}

const IMPORT =
  /(?:^|[\s;])(?:import|export)\s[^"'`;]*?from\s*["'](\.[^"']+)["']|(?:^|[\s;])import\s*["'](\.[^"']+)["']/g;
const DYNAMIC = /\bimport\(\s*["'](\.[^"']+)["']\s*\)/g;

const problems = [];
const graph = new Map();
for (const file of files) {
  let text;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    continue; // deleted, but still in the index
  }
  const old = oldWay(file, text);
  if (old) problems.push(`${file}: ${old} knows only one kind of Markdown file`);
  const targets = new Set();
  for (const match of text.matchAll(IMPORT)) {
    const target = resolve(file, match[1] ?? match[2]);
    if (target) targets.add(target);
  }
  // A module loaded on demand can't close a ring, but it still has to lie below.
  const late = [...text.matchAll(DYNAMIC)].map((match) => resolve(file, match[1])).filter(Boolean);
  for (const target of [...targets, ...late]) {
    const why = refusal(file, target);
    if (why) problems.push(`${file} -> ${target}: ${why}`);
  }
  graph.set(file, [...targets]);
}

const state = new Map();
function visit(file, trail) {
  state.set(file, "open");
  trail.push(file);
  for (const next of graph.get(file) ?? []) {
    if (state.get(next) === "open") {
      problems.push(`import ring: ${[...trail.slice(trail.indexOf(next)), next].join(" -> ")}`);
    } else if (!state.has(next)) visit(next, trail);
  }
  trail.pop();
  state.set(file, "done");
}
for (const file of files) if (!state.has(file)) visit(file, []);

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exit(1);
console.log(`layers hold in ${files.length} files`);
