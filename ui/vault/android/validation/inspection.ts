/*
 * Checks for a driver whether the earlier contents of changed files were kept, and brings them
 * back on request. Both requests go through the same reading of path specs, which ties each path
 * to the folder of its run. An inspection hashes the file on disk, the stored versions of its note
 * and its copies in the sync trash, and counts matches with the expected hash. A restore looks for
 * the fitting version or copy, lets the data layer bring it back and then compares the file with
 * the bytes that the driver sent.
 */
import { isSha256 } from "../../../../shared/fs/atomic-write";
import type { IVaultFs } from "../../../../shared/fs/types";
import { canonicalJson } from "../../../../shared/json/canonical-json";
import { hashOf, sha256Hex } from "../../../../shared/json/digest";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import type { TrashEntry } from "../../data-layer/operations/history";
import type { VaultDataLayer } from "../../data-layer/vault-data-layer";
import { wholeMs } from "./controls";
import { readIfThere } from "./fixtures";
import { filesOf, pendingWork, type ValidationPorts } from "./ports";
import { isAlias, isNoteId, isRunPath, Payloads, readEntries, readRecord, readRun } from "./requests";

/**
 * A folder at the path counts as missing too, since just a regular file has bytes to compare.
 */
type Fingerprint =
  { readonly kind: "missing" } | { readonly kind: "file"; readonly byteLength: number; readonly sha256: string };

interface PathSpec {
  readonly pathAlias: string;
  readonly path: string;
  readonly noteId: string | null;
  /** Of what the file held before a change came. */
  readonly preimageSha256: string;
  /** Null for a deletion. */
  readonly targetSha256: string | null;
}

/**
 * targetDeleted repeats what a null targetSha256 says. A request has to carry both, and they have
 * to agree.
 */
const SPEC_KEYS = ["pathAlias", "path", "noteId", "preimageSha256", "targetSha256", "targetDeleted"];

/**
 * Checks the whole list before any file is looked at. One bad entry, or an alias or path that
 * occurs twice, rejects the request.
 */
function readSpecs(runId: string, paths: unknown): readonly PathSpec[] {
  const [aliases, known] = [new Set<unknown>(), new Set<unknown>()];
  return readEntries(paths, "Invalid Android preimage validation inspection path count.").map((entry) => {
    const spec = readRecord(entry, "fixture inspection path", SPEC_KEYS);
    const { pathAlias, path, noteId, preimageSha256, targetSha256, targetDeleted } = spec;
    // The sets hold the entries before this one, so the second of two equal aliases fails. With a
    // targetSha256 of null, targetDeleted has to be true; with a hash it has to be false.
    const isFine =
      isAlias(pathAlias) &&
      !aliases.has(pathAlias) &&
      isRunPath(runId, path) &&
      !known.has(path) &&
      (noteId === null || isNoteId(noteId)) &&
      isSha256(preimageSha256) &&
      (targetSha256 === null || isSha256(targetSha256)) &&
      targetDeleted === (targetSha256 === null);
    if (!isFine) throw new TypeError("Invalid Android preimage validation inspection identity.");
    aliases.add(pathAlias);
    known.add(path);
    // The cast is needed because the checks were gathered in one boolean, which doesn't narrow the
    // types of all the members.
    return { pathAlias, path, noteId, preimageSha256, targetSha256 } as PathSpec;
  });
}

/** Compares files, and what was kept of them, with what the driver expects. */
export async function inspectFixture(ports: ValidationPorts, given: unknown) {
  const request = readRecord(given, "fixture inspection request", ["version", "runId", "paths"]);
  const runId = readRun(request);
  const specs = readSpecs(runId, request["paths"]);
  const fs = filesOf(ports);
  const data = ports.data();
  // Listed once for all paths, so each is compared with the same state of the trash.
  const trash = await data.listTrash();
  const inspect = async ({ pathAlias, path, noteId, preimageSha256, targetSha256 }: PathSpec) => {
    const disk = await fingerprint(fs, path);
    // A missing file gives null. That equals the target of a deletion, so diskMatchesTarget is
    // true when the file is gone as expected, while diskMatchesPreimage is false.
    const sha256 = disk.kind === "file" ? disk.sha256 : null;
    const versions = (await versionsOf(data, noteId)).map((version) => version.path);
    return {
      pathAlias,
      disk,
      diskMatchesPreimage: sha256 === preimageSha256,
      diskMatchesTarget: sha256 === targetSha256,
      history: await compare(fs, versions, preimageSha256),
      trash: await compare(fs, copiesOf(trash, path).map(trashPath), preimageSha256),
    };
  };
  const paths: Awaited<ReturnType<typeof inspect>>[] = [];
  // One path after the other, so the contents of several files aren't read at the same time.
  for (const spec of specs) paths.push(await inspect(spec));
  const countOf = (kind: "history" | "trash") => paths.reduce((sum, path) => sum + path[kind].count, 0);
  const counters = ports.counters();
  const { items: pendingItems, bytes: pendingBytes } = pendingWork(ports);
  return {
    ...{ version: 1, runId, historyArtifactCount: countOf("history"), trashArtifactCount: countOf("trash") },
    ...{ pendingItems, pendingBytes },
    ambiguousRecords: counters["sync.preimage_ambiguous_records"] ?? 0,
    corruptRecords: counters["sync.preimage_corrupt_records"] ?? 0,
    paths,
  };
}

/**
 * Counts instead of failing. Of three paths where one matches, one is gone and one can't be read,
 * the result is count 3, preimageMatches 1 and unreadableCount 1; the one that is gone shows up in
 * count alone.
 */
async function compare(fs: IVaultFs, paths: readonly string[], sha256: string) {
  const found = { count: paths.length, preimageMatches: 0, unreadableCount: 0 };
  for (const path of paths) {
    const print = await fingerprint(fs, path).catch(() => null);
    if (!print) found.unreadableCount += 1;
    else if (print.kind === "file" && print.sha256 === sha256) found.preimageMatches += 1;
  }
  return found;
}

/** What to bring back of a file, with the bytes that it then has to have. */
export function readArtifactSpec(runId: string, given: unknown): PathSpec & { readonly oracle: Uint8Array } {
  const artifact = readRecord(given, "artifact restore spec", [...SPEC_KEYS, "preimageBase64"]);
  // The record passes the path checks although it also has preimageBase64, because readRecord asks
  // for members and doesn't refuse others.
  const [spec] = readSpecs(runId, [artifact]) as [PathSpec];
  const oracle = new Payloads("Android preimage validation restore exceeds the plaintext limit.").read(
    artifact["preimageBase64"],
  );
  // A mismatch between the driver's own bytes and hash ends the request here, before the restore
  // touches the vault.
  if (sha256Hex(oracle) !== spec.preimageSha256) {
    throw new Error("Android preimage validation restore oracle hash did not match.");
  }
  return { ...spec, oracle };
}

/** Brings back what was kept of a file as a person does, and compares it with what the driver knows. */
export async function restoreArtifact(ports: ValidationPorts, given: unknown) {
  const request = readRecord(given, "artifact restore request", ["version", "runId", "kind", "spec"]);
  const { kind } = request;
  if (kind !== "history" && kind !== "trash") {
    throw new TypeError("Invalid Android preimage validation restore kind.");
  }
  const runId = readRun(request);
  const { oracle, ...spec } = readArtifactSpec(runId, request["spec"]);
  const fs = filesOf(ports);
  const data = ports.data();
  // The time covers finding the artifact, restoring it and comparing the result.
  const startedAt = performance.now();
  await (kind === "history" ? restoreVersion(fs, data, spec) : restoreCopy(fs, data, spec));
  const restored = await fingerprint(fs, spec.path);
  const byteExact = restored.kind === "file" && restored.sha256 === spec.preimageSha256;
  // Equal hashes make a second read needless, so the bytes are fetched just where the looser
  // comparison may need them.
  const stored = byteExact ? oracle : await readIfThere(fs, spec.path);
  // A trash copy has to come back byte for byte. A version may differ in its updated field, and
  // then byteExact is false while the restore still succeeds.
  const isSame = byteExact || (kind === "history" && stored !== null && isRestoredVersion(stored, oracle));
  if (!isSame) throw new Error("Android preimage validation restore bytes did not match the oracle.");
  const elapsedMs = wholeMs(performance.now() - startedAt);
  return { version: 1, runId, pathAlias: spec.pathAlias, kind, elapsedMs, byteExact, oracleMatch: true, restored };
}

async function restoreVersion(fs: IVaultFs, data: VaultDataLayer, { noteId, preimageSha256 }: PathSpec): Promise<void> {
  // Versions are filed under the ID of their note, so a path alone isn't enough to find one.
  if (noteId === null) throw new Error("Android preimage validation History restore requires a note ID.");
  const version = await findExact(fs, await versionsOf(data, noteId), ({ path }) => path, preimageSha256);
  if (!version) throw new Error("Exact Android validation History artifact not found.");
  await data.restoreVersion(noteId, version.filename);
}

async function restoreCopy(fs: IVaultFs, data: VaultDataLayer, { path, preimageSha256 }: PathSpec): Promise<void> {
  const copy = await findExact(fs, copiesOf(await data.listTrash(), path), trashPath, preimageSha256);
  if (!copy) throw new Error("Exact Android validation Trash artifact not found.");
  await data.restoreTrashEntry(copy);
}

/** The one with these bytes, or else the only one. */
async function findExact<T>(fs: IVaultFs, all: readonly T[], pathOf: (item: T) => string, sha256: string) {
  // A file that can't be read ends the search with its error, unlike in compare, which counts it
  // and goes on.
  for (const item of all) {
    const print = await fingerprint(fs, pathOf(item));
    if (print.kind === "file" && print.sha256 === sha256) return item;
  }
  // A single candidate is returned even if its hash differs, since restoreArtifact still compares
  // the outcome. With two candidates and no match there is no telling which is meant, so the
  // caller throws.
  return all.length === 1 ? all[0] : undefined;
}

async function versionsOf(data: VaultDataLayer, noteId: string | null) {
  // Without a note ID the list is empty, so null never gets into a path below.
  const versions = noteId === null ? [] : await data.getVersions(noteId);
  return versions.map(({ filename }) => ({ filename, path: `.quimbel/versions/${noteId}/${filename}` }));
}

function copiesOf(trash: readonly TrashEntry[], path: string): readonly TrashEntry[] {
  // Entries of another kind are left out, because trashPath builds its paths in the sync folder
  // alone.
  return trash.filter(({ kind, originalPath }) => kind === "sync-trash" && originalPath === path);
}

function trashPath({ trashFilename }: TrashEntry): string {
  return `.quimbel/trash/sync/${trashFilename}`;
}

async function fingerprint(fs: IVaultFs, path: string): Promise<Fingerprint> {
  if ((await fs.stat(path))?.kind !== "file") return { kind: "missing" };
  // Where the adapter can hash by itself, the contents needn't be loaded here. Otherwise the whole
  // file is read into memory.
  if (fs.hashFile) {
    const { size, sha256 } = await fs.hashFile(path);
    return { kind: "file", byteLength: size, sha256 };
  }
  const bytes = await fs.read(path);
  return { kind: "file", byteLength: bytes.length, sha256: await hashOf(bytes) };
}

/** A note that was brought back says when that was. All else has to be as it was. */
export function isRestoredVersion(restored: Uint8Array, before: Uint8Array): boolean {
  // Bytes that aren't valid UTF-8, or text whose parsing throws, count as not restored instead of
  // raising an error.
  try {
    const [a, b] = [restored, before].map((bytes) => {
      const { data, content } = parseFrontmatter(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
      // Dropped on both sides, so two notes that differ in updated alone are equal, while a
      // changed title or body makes them differ.
      const { updated: _, ...rest } = data;
      return canonicalJson({ rest, content });
    });
    return a === b;
  } catch {
    return false;
  }
}
