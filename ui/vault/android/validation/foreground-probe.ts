/*
 * Times opening and saving a note, listing and restoring its History, and listing and restoring
 * from the trash, while other changes are still pending. The request is checked first, then the
 * amount of pending work, and only then do the steps run, one after another. An unexpected answer
 * throws, so latencies are returned only if every step went through. The pending work is reported
 * for both the start and the end, which shows how much was left when the steps were over.
 */
import { isSha256 } from "../../../../shared/fs/atomic-write";
import { hashOf } from "../../../../shared/json/digest";
import { wholeMs } from "./controls";
import { readArtifactSpec, restoreArtifact } from "./inspection";
import { filesOf, pendingWork, type ValidationPorts } from "./ports";
import { isAlias, isNoteId, isRunPath, Payloads, readRecord, readRun } from "./requests";

/** Less than that would be done before anybody had opened a note. */
const LEAST_PENDING = { items: 32, bytes: 25_000 };

/** Measures how long a person waits for a note, its History and the trash while many changes come in. */
export async function foregroundProbe(ports: ValidationPorts, given: unknown) {
  const keys = ["version", "runId", "control", "historySpec", "trashSpec"];
  const request = readRecord(given, "foreground probe request", keys);
  const runId = readRun(request);
  const controlKeys = ["pathAlias", "path", "noteId", "openSha256", "saveBase64"];
  const control = readRecord(request["control"], "foreground control note", controlKeys);
  const { path, openSha256 } = control;
  const isFine = isRunPath(runId, path) && isAlias(control["pathAlias"]) && isNoteId(control["noteId"]);
  if (!isFine || !isSha256(openSha256)) {
    throw new TypeError("Invalid Android preimage validation foreground control identity.");
  }
  const saved = new Payloads("Android preimage validation foreground save exceeds the plaintext limit.").read(
    control["saveBase64"],
  );
  const [historySpec, trashSpec] = [request["historySpec"], request["trashSpec"]];
  const [history, trash] = [readArtifactSpec(runId, historySpec), readArtifactSpec(runId, trashSpec)];
  // The History artifact needs a note ID, because its versions are looked up by it below. The
  // trash artifact must have no target hash.
  if (history.noteId === null || trash.targetSha256 !== null) {
    throw new TypeError("Invalid Android preimage validation foreground artifacts.");
  }
  const pendingAtStart = pendingWork(ports);
  // Both thresholds have to be met: 40 items with 20,000 bytes are refused, and so are 10 items
  // with 30,000.
  if (pendingAtStart.items < LEAST_PENDING.items || pendingAtStart.bytes < LEAST_PENDING.bytes) {
    throw new Error("Android preimage validation pending-drain threshold was not reached.");
  }
  filesOf(ports);
  const data = ports.data();
  const [opened, noteOpenMs] = await timed(() => data.readFile(path));
  // Hashing comes after the clock has stopped, so it doesn't count towards noteOpenMs.
  if ((await hashOf(opened)) !== openSha256) {
    throw new Error("Android preimage validation foreground open bytes changed.");
  }
  // The saved bytes replace those that openSha256 stands for, so the same request fails a second
  // time unless both are alike.
  const [, noteSaveMs] = await timed(() => data.writeFile(path, saved));
  const [versions, historyListMs] = await timed(() => data.getVersions(history.noteId!));
  if (versions.length === 0) {
    throw new Error("Android preimage validation pending History item was not projected.");
  }
  // Hands on the spec as it was given, not the parsed one, and takes the time that restoreArtifact
  // itself reports.
  const restore = (kind: "history" | "trash", spec: unknown) =>
    restoreArtifact(ports, { version: 1, runId, kind, spec }).then(({ elapsedMs }) => elapsedMs);
  const historyRestoreMs = await restore("history", historySpec);
  const [entries, trashListMs] = await timed(() => data.listTrash());
  // The entry is looked for by the path it had before, and before its restore is timed.
  if (!entries.some(({ kind, originalPath }) => kind === "sync-trash" && originalPath === trash.path)) {
    throw new Error("Android preimage validation pending Trash item was not projected.");
  }
  const trashRestoreMs = await restore("trash", trashSpec);
  return {
    ...{ version: 1, runId, pendingAtStart },
    latencies: { noteOpenMs, noteSaveMs, historyListMs, historyRestoreMs, trashListMs, trashRestoreMs },
    pendingAtEnd: pendingWork(ports),
  };
}

/**
 * Gives whole milliseconds, so work under half a millisecond shows as 0. Work that fails passes
 * its error on and leaves no time.
 */
async function timed<T>(work: () => Promise<T>): Promise<readonly [T, number]> {
  const startedAt = performance.now();
  const result = await work();
  return [result, wholeMs(performance.now() - startedAt)];
}
