/*
 * Prepares files and incoming changes for validation runs, then measures how the changes are taken
 * in and compares the outcome. A request is read and checked before its files or revisions are
 * used, so a bad entry leaves none of them half applied. The high-density functions derive each
 * note from the run ID and an index, which lets seeding, running and inspecting agree on paths and
 * bytes without passing them along. Seeding the bases marks the run as prepared in the controls,
 * and the run itself skips seeding where that mark matches.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { joinPath } from "../../../../shared/fs/paths";
import type { IVaultFs } from "../../../../shared/fs/types";
import { sameBytes } from "../../data-layer/writing/file-comparison";
import { type ValidationControls, wholeMs } from "./controls";
import { type BurstReceiver, filesOf, type ValidationPorts, type ValidationRevision } from "./ports";
import { isAlias, isRunPath, Payloads, type Request, readEntries, readRecord, readRun, runFolder } from "./requests";

const FILE_KEYS = ["pathAlias", "path", "base64"];

export interface FixtureTools {
  readonly ports: ValidationPorts;
  readonly controls: ValidationControls;
  /** Made when it is needed first. */
  receiver(): Promise<BurstReceiver>;
}

/** Writes files as the application does. */
export async function seedBase({ ports }: FixtureTools, given: unknown) {
  const request = readRecord(given, "seed request", ["version", "runId", "files"]);
  const files = readFiles(request, "seed", "seed exceeds the plaintext limit", { uniqueAliases: true });
  const data = ports.data();
  for (const { path, bytes } of files.list) await data.writeFile(path, bytes);
  return { fileCount: files.list.length, plaintextByteCount: files.byteCount };
}

/** Writes files past the application, which learns of them only when changes of others arrive. */
export async function stageDirtyLocal({ ports }: FixtureTools, given: unknown) {
  const request = readRecord(given, "dirty-local request", ["version", "runId", "files"]);
  const files = readFiles(request, "dirty-local", "dirty-local data exceeds the limit", { uniqueAliases: false });
  const fs = filesOf(ports);
  for (const { path, bytes } of files.list) await fs.write(path, bytes);
  return { fileCount: files.list.length, plaintextByteCount: files.byteCount };
}

/**
 * Reads the whole list before the caller writes, so one bad entry fails the request with no file
 * written. A path may not occur twice. An alias may, unless uniqueAliases is set, as it is for
 * seeding but not for dirty-local files. One Payloads serves the whole list, so its byteCount is
 * the total.
 */
function readFiles(request: Request, what: string, excess: string, { uniqueAliases }: { uniqueAliases: boolean }) {
  const runId = readRun(request);
  const problem = `Invalid Android preimage validation ${what}`;
  const payloads = new Payloads(`Android preimage validation ${excess}.`);
  const [paths, aliases] = [new Set<string>(), new Set<string>()];
  const list = readEntries(request["files"], `${problem} file count.`).map((entry) => {
    const { pathAlias, path, base64 } = readRecord(entry, `${what} file`, FILE_KEYS);
    // The casts only serve the lookup: a value that isn't a string is in neither set, and the
    // checks of the next line then refuse it.
    const isKnown = (uniqueAliases && aliases.has(pathAlias as string)) || paths.has(path as string);
    if (!isAlias(pathAlias) || !isRunPath(runId, path) || isKnown) throw new TypeError(`${problem} identity.`);
    aliases.add(pathAlias);
    paths.add(path);
    return { path, bytes: payloads.read(base64) };
  });
  return { list, byteCount: payloads.byteCount };
}

/** Brings changes as if other devices had just made them. */
export async function injectLiveBurst({ controls, receiver }: FixtureTools, given: unknown) {
  const open = await receiver();
  const request = readRecord(given, "burst request", ["version", "runId", "revisions"]);
  const runId = readRun(request);
  const problem = "Invalid Android preimage validation revision";
  const payloads = new Payloads("Android preimage validation burst exceeds the plaintext limit.");
  const aliases = new Set<string>();
  const revisions = readEntries(request["revisions"], `${problem} count.`).map((entry): ValidationRevision => {
    const keys = ["revisionAlias", "pathAlias", "path", "action", "targetBase64"];
    const { revisionAlias, pathAlias, path, action, targetBase64 } = readRecord(entry, "revision", keys);
    // Only the revision's alias has to be unique. Paths and their aliases may repeat, so one burst
    // can change the same file several times.
    const isNamed = isAlias(revisionAlias) && !aliases.has(revisionAlias) && isAlias(pathAlias);
    if (!isNamed || !isRunPath(runId, path) || (action !== "upsert" && action !== "delete")) {
      throw new TypeError(`${problem} identity.`);
    }
    aliases.add(revisionAlias);
    if (action === "upsert") return { path, bytes: payloads.read(targetBase64) };
    // A deletion has to say null outright; even an empty string is refused, since it would mean an
    // empty file.
    if (targetBase64 !== null) throw new TypeError("Android preimage validation delete has bytes.");
    return { path, bytes: null };
  });
  // With this kill point set, the burst arrives as a catch-up page instead. The kill point is only
  // read here; the checkpoint clears it once it is reached, and later bursts are live again.
  const delivery = controls.killPoint() === "before-page-ack" ? "catch-up-page" : "live-burst";
  // The run stays active while the burst is received, so a marker written at a checkpoint carries
  // its ID.
  return controls.during(runId, () => open.receive(revisions, delivery));
}

interface Density {
  readonly runId: string;
  readonly changeCount: number;
  readonly pageSize: number;
  readonly siblingCount: number;
}

function readDensity(given: unknown): Density {
  const keys = ["version", "runId", "changeCount", "pageSize", "siblingCount"];
  const request = readRecord(given, "high-density request", keys);
  const runId = readRun(request);
  // This relies on the order of the keys above: the first two are skipped, and the rest are the
  // three counts. Number takes the text "12" as 12, while undefined becomes NaN, which
  // isSafeInteger refuses.
  const [changeCount, pageSize, siblingCount] = keys.slice(2).map((key) => Number(request[key])) as [
    number,
    number,
    number,
  ];
  const isBetween = (count: number, least: number, most: number) =>
    Number.isSafeInteger(count) && count >= least && count <= most;
  // The upper bounds keep the indexes within three digits, at most 159 for notes and 499 for
  // siblings, which the patterns of the inspection count on. A page size of at least 1 keeps
  // pagesOf from dividing by zero.
  const areFine = isBetween(changeCount, 1, 160) && isBetween(pageSize, 1, 32) && isBetween(siblingCount, 0, 500);
  if (!runId.startsWith("performance-") || !areFine) {
    throw new TypeError("Invalid Android high-density fixture bounds.");
  }
  return { runId, changeCount, pageSize, siblingCount };
}

const eventsFolder = (runId: string) => joinPath(runFolder(runId), "events");
const threeDigits = (index: number) => String(index).padStart(3, "0");

/**
 * The same run and index give the same bytes each time. The base and the later version share path
 * and ID but differ in title and body: index 7 is remote-007.md in both, first with "Initial body
 * 7." and then with "Small body 7.", so the run replaces the base.
 */
function eventNote({ runId }: Density, index: number, isBase: boolean): ValidationRevision & { bytes: Uint8Array } {
  const number = threeDigits(index);
  const [title, body] = isBase
    ? ["Initial generated", `Initial body ${index}.`]
    : ["Generated", `Small body ${index}.`];
  const id = `android-validation-performance-${runId}-${number}`;
  const text = `---\nid: ${id}\ntype: event\ntitle: ${title} ${index}\n---\n${body}\n`;
  return { path: `${eventsFolder(runId)}/remote-${number}.md`, bytes: new TextEncoder().encode(text) };
}

/** So many files are there before a run, which then replaces them. */
const baseCount = ({ changeCount }: Density) => Math.max(1, Math.floor(changeCount / 4));

/** Crowds the folder of a run: some storages look through all of it for each file. */
export async function seedHighDensityProvider({ ports }: FixtureTools, given: unknown) {
  const density = readDensity(given);
  const { runId, changeCount, pageSize, siblingCount } = density;
  const fs = filesOf(ports);
  const folder = eventsFolder(runId);
  await fs.mkdir(folder);
  const there = await namesIn(fs, folder);
  // These siblings are made as folders, although their names look like those of files.
  const names = Array.from({ length: siblingCount }, (_, index) => `.density-${threeDigits(index)}.seed`);
  if (names.some((name) => there.get(name) === "file")) {
    throw new Error("Android high-density fixture run ID contains a density file.");
  }
  // Only the gaps are filled, so seeding again after a failure goes on where it stopped, and
  // createdSiblingCount tells what this call added.
  const missing = names.filter((name) => !there.has(name));
  for (const name of missing) await fs.mkdir(joinPath(folder, name));
  return { version: 1, changeCount, pageSize, siblingCount, createdSiblingCount: missing.length };
}

export async function seedHighDensityBases(tools: FixtureTools, given: unknown) {
  const density = readDensity(given);
  const { controls } = tools;
  if (controls.preparedRun === density.runId) {
    throw new Error("Android high-density fixture run ID was already prepared.");
  }
  const provider = await seedHighDensityProvider(tools, given);
  const existingDestinationCount = await seedBases(tools, density);
  // Set last, so that a failed seeding leaves the run unprepared and can be repeated with the same
  // ID; siblings and bases that are already there are then kept.
  controls.preparedRun = density.runId;
  return { version: 1, provider, existingDestinationCount };
}

/**
 * The bases go through the receiver, like changes of other devices, and not straight to the files.
 * All of them are compared before the first page is sent, so a divergent one stops the seeding
 * with nothing delivered. The count returned includes those that were there before.
 */
async function seedBases({ ports, receiver }: FixtureTools, density: Density): Promise<number> {
  const fs = filesOf(ports);
  const open = await receiver();
  const missing: ValidationRevision[] = [];
  // A quarter of the changes, rounded down, but at least one: 160 changes have 40 bases, 10 have
  // 2, and 3 have 1.
  for (let index = 0; index < baseCount(density); index++) {
    const note = eventNote(density, index, true);
    const stored = await readIfThere(fs, note.path);
    if (!stored) missing.push(note);
    else if (!sameBytes(stored, note.bytes)) {
      throw new Error("Android high-density fixture run ID contains a divergent base.");
    }
  }
  for (const page of pagesOf(missing, density.pageSize)) {
    const { revisionCount, pageDurable } = await open.receive(page, "live-burst");
    // A page counts only if every revision in it was taken and it is durable; a run would
    // otherwise start from fewer bases than it reports.
    if (revisionCount !== page.length || !pageDurable) {
      throw new Error("Android high-density base seed did not reach durability.");
    }
  }
  return baseCount(density);
}

/** Measures how long many changes of other devices take, page by page. */
export async function runHighDensityFixture(tools: FixtureTools, given: unknown) {
  const { ports, controls, receiver } = tools;
  const open = await receiver();
  const density = readDensity(given);
  const { runId, changeCount, siblingCount, pageSize } = density;
  if (controls.preparedRun !== runId) {
    // Every run has at least one base, so the note with index 0 is enough to show that the ID has
    // been used. A prepared run skips this test, as its bases are meant to be there.
    if (await filesOf(ports).stat(eventNote(density, 0, true).path)) {
      throw new Error("Android high-density fixture run ID was already used.");
    }
    await seedHighDensityProvider(tools, given);
    await seedBases(tools, density);
  }
  // With 10 changes, 2 notes replace a base and the other 8 are new.
  const existingDestinationCount = baseCount(density);
  // Counters and clock are read after any seeding, so its work isn't part of the results.
  const before = ports.counters();
  const startedAt = performance.now();
  const pageRevisionCounts: number[] = [];
  const pageDurationsMs: number[] = [];
  const notes = Array.from({ length: changeCount }, (_, index) => eventNote(density, index, false));
  await controls.during(runId, async () => {
    for (const page of pagesOf(notes, pageSize)) {
      const pageStartedAt = performance.now();
      const { revisionCount, pageDurable } = await open.receive(page, "catch-up-page");
      // A page that isn't durable ends the run without a result. The number of revisions taken is
      // reported for each page but not compared here.
      if (!pageDurable) throw new Error("Android high-density fixture page did not reach durability.");
      pageRevisionCounts.push(revisionCount);
      pageDurationsMs.push(wholeMs(performance.now() - pageStartedAt));
      controls.recordPage(performance.now() - pageStartedAt);
    }
  });
  return {
    ...{ version: 1, changeCount, siblingCount, existingDestinationCount },
    newDestinationCount: changeCount - existingDestinationCount,
    ...{ pageSize, pageCount: pageRevisionCounts.length, pageRevisionCounts, pageDurationsMs },
    elapsedMs: wholeMs(performance.now() - startedAt),
    counterDelta: counterDelta(before, ports.counters()),
  };
}

/** Whether everything of a run is in the vault and its index, and nothing else. */
export async function inspectHighDensityFixture({ ports }: FixtureTools, given: unknown) {
  // Differences are counted, not thrown, so the caller has to compare the numbers. The notes are
  // matched against the later version: one that is missing or still holds its base isn't counted.
  const density = readDensity(given);
  const fs = filesOf(ports);
  const folder = eventsFolder(density.runId);
  let matchedFileCount = 0;
  for (let index = 0; index < density.changeCount; index++) {
    const { path, bytes } = eventNote(density, index, false);
    const stored = await readIfThere(fs, path);
    if (stored && sameBytes(stored, bytes)) matchedFileCount += 1;
  }
  const names = [...(await namesIn(fs, folder)).keys()];
  const indexed = ports.data().listAllMeta();
  return {
    version: 1,
    expectedFileCount: density.changeCount,
    matchedFileCount,
    indexedFileCount: indexed.filter(({ subdir, filename }) => subdir === folder && /^remote-\d{3}\.md$/.test(filename))
      .length,
    siblingCount: density.siblingCount,
    presentSiblingCount: names.filter((name) => /^\.density-\d{3}\.seed$/.test(name)).length,
    unexpectedTempCount: names.filter(isTemp).length,
  };
}

/**
 * The mark has to be in the last part of the path: "a/note.md.tmp-1" is a temp file, but
 * "a/x.tmp-1/b" is not.
 */
export function isTemp(path: string): boolean {
  return /\.tmp-[^/]+$/.test(path);
}

/** What was counted between two looks, but for what stayed the same. */
export function counterDelta(
  before: Readonly<Record<string, number>>,
  after: Readonly<Record<string, number>>,
): Readonly<Record<string, number>> {
  // A counter that is new in the second look starts from 0. From a 2 and b 5 to a 2, b 7 and c 1,
  // the result is b 2 and c 1. Sorting by name keeps the order the same whichever counter came
  // first.
  const changes = Object.entries(after).map(([name, count]) => [name, count - (before[name] ?? 0)] as const);
  return Object.fromEntries(changes.filter(([, change]) => change !== 0).sort(([a], [b]) => (a < b ? -1 : 1)));
}

/**
 * Null means that the file is absent, and other errors are passed on. An empty file gives an empty
 * array, which is truthy, so callers can test the result directly.
 */
export async function readIfThere(fs: IVaultFs, path: string): Promise<Uint8Array | null> {
  return fs.read(path).catch((error: unknown) => {
    if (isErrorNamed(error, "NotFoundError")) return null;
    throw error;
  });
}

/**
 * The keys are relative to the folder: its length plus one for the slash is cut off, so the folder
 * has to be given without a slash at its end.
 */
async function namesIn(fs: IVaultFs, folder: string): Promise<ReadonlyMap<string, "file" | "dir">> {
  const names = new Map<string, "file" | "dir">();
  for await (const { path, kind } of fs.list(folder)) names.set(path.slice(folder.length + 1), kind);
  return names;
}

/**
 * The last page holds the rest: 70 items at 32 a page give 32, 32 and 6. An empty list gives no
 * pages, so callers then deliver nothing.
 */
function pagesOf<T>(items: readonly T[], size: number): readonly (readonly T[])[] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, page) =>
    items.slice(page * size, (page + 1) * size),
  );
}
