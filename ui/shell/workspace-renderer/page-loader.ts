import { nextTurn } from "../../../shared/fs/next-turn";
import { inSlices } from "../../../shared/slices";
import type { CorePageEntry } from "../../records/workspace/core-pages";
import type { PageModule } from "../../records/workspace/page-context";

/** What the build says of one output file. */
export interface ManifestEntry {
  /** Relative to the interface's base path, as are the style sheets. */
  readonly file: string;
  readonly css?: readonly string[];
  /** Keys of what it loads at once, and of what it may load later. */
  readonly imports?: readonly string[];
  readonly dynamicImports?: readonly string[];
  /** Running it takes so long that nothing else should happen in the same task. */
  readonly isLarge?: boolean;
}

/** The build's output by source path, such as `core-pages/notes/index.ts`. */
export type BuildManifest = Readonly<Record<string, ManifestEntry>>;

const BASE_PATH = "/";
let manifest: Promise<BuildManifest> | null = null;

/** The manifest of this build, read once. A failed read is tried again by the next caller. */
export function loadBuildManifest(): Promise<BuildManifest> {
  manifest ??= fetchManifest().catch((error: unknown) => {
    manifest = null;
    throw error;
  });
  return manifest;
}

async function fetchManifest(): Promise<BuildManifest> {
  const response = await fetch(`${BASE_PATH}manifest.json`);
  if (!response.ok) throw new Error(`The build manifest could not be read (${response.status}).`);
  return readManifest((await response.json()) as BuildManifest);
}

/** The build names its sources relative to `ui/`, which puts the pages outside; here the repository is the root. */
export function readManifest(built: BuildManifest): BuildManifest {
  const key = (source: string) => source.replace(/^(\.\.\/)+/, "");
  const entries = Object.entries(built).map(([source, entry]) => [
    key(source),
    { ...entry, imports: entry.imports?.map(key), dynamicImports: entry.dynamicImports?.map(key) },
  ]);
  return Object.fromEntries(entries) as BuildManifest;
}

/** The pages that this build holds. */
export function builtPages(pages: readonly CorePageEntry[], built: BuildManifest): readonly CorePageEntry[] {
  return pages.filter((page) => Object.hasOwn(built, page.entry));
}

/**
 * Loads a page's module. Its style sheets, and those of everything it may load later, apply before it does, so
 * that no page is ever seen without them.
 */
export async function loadCorePageModule(page: CorePageEntry): Promise<PageModule> {
  const built = await loadBuildManifest();
  const entry = Object.hasOwn(built, page.entry) ? built[page.entry] : undefined;
  if (!entry) throw new Error(`core-page entry not found in manifest: ${page.entry}`);
  const sheets = linkStylesheets(collectManifestCss(built, page.entry));
  // A single request for all of them would also run them in a single task, and the window stand still meanwhile.
  const large = largeImports(built, page.entry).filter(({ file }) => !imported.has(file));
  const running = large.map(importBuilt);
  const loading = Promise.all([importBuilt(entry), ...running, ...sheets.map(waitForStylesheet)]);
  loading.catch(() => unreadable.add(page.entry));
  const [module] = await loading;
  // To run the last of them and to draw the page are two things for the window.
  await nextTurn();
  return module as PageModule;
}

const imported = new Set<string>();
/** Pages whose code couldn't be read. The browser remembers that for as long as the window lasts. */
const unreadable = new Set<string>();

/** Whether a page that couldn't be read is there by now, so that a new window finds it. */
export async function isThereAgain(page: CorePageEntry): Promise<boolean> {
  if (!unreadable.has(page.entry)) return false;
  const built = await loadBuildManifest();
  const found = await Promise.all(
    filesAtOnce(built, page.entry).map(async (file) => {
      const { ok, headers } = await fetch(BASE_PATH + file, { method: "HEAD" });
      // In the place of a missing file stands the application's first page.
      return ok && headers.get("Content-Type")?.includes("javascript") === true;
    }),
  ).catch(() => [false]);
  return found.every(Boolean);
}

/** The files without which an entry doesn't start. */
function filesAtOnce(built: BuildManifest, entryKey: string): readonly string[] {
  const visited = new Set([entryKey]);
  for (const key of visited) for (const next of built[key]?.imports ?? []) visited.add(next);
  return [...visited].flatMap((key) => built[key]?.file ?? []);
}

async function importBuilt({ file }: ManifestEntry): Promise<unknown> {
  const module: unknown = await import(/* @vite-ignore */ new URL(BASE_PATH + file, document.baseURI).href);
  imported.add(file);
  return module;
}

/** The large files that an entry can't start without, each after those that it needs itself. */
export function largeImports(built: BuildManifest, entryKey: string): ManifestEntry[] {
  const visited = new Set<string>();
  const large: ManifestEntry[] = [];
  const visit = (key: string): void => {
    const entry = Object.hasOwn(built, key) ? built[key] : undefined;
    if (!entry || visited.has(key)) return;
    visited.add(key);
    entry.imports?.forEach(visit);
    if (entry.isLarge && key !== entryKey) large.push(entry);
  };
  visit(entryKey);
  return large;
}

/** Fetches a page's code while the window waits for something else. It runs once the page is loaded. */
export async function preloadCorePageModule(page: CorePageEntry): Promise<void> {
  const built = await loadBuildManifest();
  const visited = new Set<string>();
  function* visit(key: string): Generator<void, void> {
    const entry = Object.hasOwn(built, key) ? built[key] : undefined;
    if (!entry || visited.has(key)) return;
    visited.add(key);
    const link = document.createElement("link");
    link.rel = "modulepreload";
    link.href = BASE_PATH + entry.file;
    document.head.append(link);
    yield;
    for (const next of entry.imports ?? []) yield* visit(next);
  }
  await inSlices(visit(page.entry));
}

/** The style sheets of an entry and of all that it loads now or later, each once. */
export function collectManifestCss(built: BuildManifest, entryKey: string): string[] {
  const visited = new Set<string>();
  const sheets = new Set<string>();
  const visit = (key: string): void => {
    const entry = Object.hasOwn(built, key) ? built[key] : undefined;
    if (!entry || visited.has(key)) return;
    visited.add(key);
    for (const file of entry.css ?? []) sheets.add(file);
    for (const next of [...(entry.imports ?? []), ...(entry.dynamicImports ?? [])]) visit(next);
  };
  visit(entryKey);
  return [...sheets];
}

function linkStylesheets(files: readonly string[]): HTMLLinkElement[] {
  const links = document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]');
  const known = new Map([...links].map((link) => [link.href, link]));
  return files.map((file) => {
    const { href } = new URL(BASE_PATH + file, document.baseURI);
    const link = known.get(href) ?? document.createElement("link");
    if (link.isConnected) return link;
    link.rel = "stylesheet";
    link.href = href;
    document.head.append(link);
    return link;
  });
}

/** Waits until a linked style sheet has loaded or failed: a page without its looks is better than none. */
function waitForStylesheet(link: HTMLLinkElement): Promise<void> {
  if (link.sheet) return Promise.resolve();
  return new Promise((resolve) => {
    const listeners = new AbortController();
    const done = () => {
      listeners.abort();
      resolve();
    };
    link.addEventListener("load", done, { signal: listeners.signal });
    link.addEventListener("error", done, { signal: listeners.signal });
  });
}
