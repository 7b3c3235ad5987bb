/*
 * Runs LocalModelManager on real files in a temporary folder, with the download, the device and,
 * where a test needs it, single disk functions replaced. What survives a restart lies in
 * registry.json and the models folder, so calling start again on the same folder plays the next
 * start of the application. Because install resolves once a download is queued, tests wait with
 * reaches for the state they want before they look at files.
 */
import { createHash } from "node:crypto";
import { appendFile, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { CATALOGUE_MANIFEST } from "../../shared/ai/local/catalogue-manifest";
import { STORAGE_MARGIN_BYTES } from "../../shared/ai/local/device-fit";
import type { ModelManagerEvent } from "../../shared/ai/local/ports";
import { DownloadError } from "./local-model-download-error";
import { createHostModelFs } from "./local-model-fs";
import type { ModelFs } from "./local-model-fs-types";
import { LocalModelManager, type LocalModelManagerOptions } from "./local-model-manager";
import type { DownloadRequest } from "./model-downloader";

const [model] = CATALOGUE_MANIFEST.models;
const id = model!.id;
const CONTENT = "weights of this year";
/**
 * It is 20 bytes long, just like CONTENT, so only the digest tells the two releases apart.
 */
const OLDER = "weights of last year";
const digest = (text: string) => createHash("sha256").update(text).digest("hex");
/**
 * The digest and size have to match CONTENT: without a known digest the manager would leave the
 * model out, and with a wrong one each download would fail. The length in characters equals the
 * size in bytes because the text is ASCII.
 */
const manifest = {
  ...CATALOGUE_MANIFEST,
  models: [{ ...model!, files: [{ ...model!.files[0]!, sha256: digest(CONTENT), sizeBytes: CONTENT.length }] }],
};

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), "models-"));
  // Vitest runs the returned function after the test.
  return () => rm(folder, { recursive: true, force: true });
});

const finalPath = () => path.join(folder, "models", id, model!.files[0]!.name);
/**
 * A folder that was never made counts as empty.
 */
const filesLeft = () => readdir(path.dirname(finalPath())).catch(() => []);
const registry = async () => JSON.parse(await readFile(path.join(folder, "registry.json"), "utf8"));

/** Writes half of the file, then waits to be stopped. */
const stallHalfway = async ({ partPath, signal, onProgress }: DownloadRequest) => {
  // These are 8 of the 20 bytes, the number that tests later look for.
  await writeFile(partPath, CONTENT.slice(0, 8));
  onProgress(8);
  // A signal that is already aborted sends no further event, so waiting for one would hang.
  if (!signal.aborted) await new Promise((resolve) => signal.addEventListener("abort", resolve));
  throw new DownloadError("cancelled", "Cancelled.");
};
const serve =
  (content = CONTENT) =>
  async ({ partPath }: DownloadRequest) => {
    await writeFile(partPath, content);
    return content.length;
  };

/** The application as it starts on the folder, with what the web and the disk do. */
function start(
  options: Partial<LocalModelManagerOptions> & {
    readonly download?: (request: DownloadRequest) => Promise<number>;
    readonly disk?: Partial<ModelFs>;
  } = {},
) {
  const { download = serve(), disk, ...others } = options;
  const manager = new LocalModelManager({
    manifest,
    fs: { ...createHostModelFs(), ...disk },
    downloader: { download },
    modelsDir: path.join(folder, "models"),
    registryPath: path.join(folder, "registry.json"),
    appVersion: "1",
    getDevice: () => ({ totalMemoryBytes: 64e9, accelerators: ["metal"] }),
    // Retries follow at once; their delays are seen in the events only.
    sleep: async () => {},
    ...others,
  });
  const events: ModelManagerEvent[] = [];
  manager.subscribe((event) => events.push(event));
  const listed = async () => (await manager.listCatalogue())[0];
  const state = async () => (await listed())?.state;
  // Resolves when the model is in the wanted state with at least that many bytes. It reads the
  // state after an event rather than from it, so a state that passes quickly can be missed: wait
  // for one that lasts.
  const reaches = (wanted: string, bytes = 0) =>
    new Promise<void>((resolve) => {
      const look = async () => {
        const now = await listed();
        if (now?.state !== wanted || now.bytesDownloaded! < bytes) return;
        stop();
        resolve();
      };
      const stop = manager.subscribe(look);
      // The state may have been reached already, with no event to follow. Subscribing first leaves
      // no gap between this look and the next event.
      look();
    });
  return { manager, events, state, reaches };
}

async function installed(options: Parameters<typeof start>[0] = {}) {
  const app = start(options);
  await app.manager.install(id);
  await app.reaches("installed");
  return app;
}

describe("an installation", () => {
  it("ends with a checked file that the engine gets, now and after a restart", async () => {
    const { manager, events } = await installed();
    expect(await manager.prepareForLoad(id)).toEqual({ ok: true, path: finalPath() });
    const states = events.flatMap((event) => (event.type === "state" ? [event.state] : []));
    // A state can be told several times; the set keeps the first of each, in order.
    expect([...new Set(states)]).toEqual(["queued", "downloading", "verifying", "installed"]);

    const next = start();
    expect(await next.manager.listInstalled()).toEqual([
      { id, sizeBytes: CONTENT.length, source: "catalogue", verified: true },
    ]);
  });

  it("stays paused across a restart, and goes on from there", async () => {
    const { manager, reaches } = start({ download: stallHalfway });
    await manager.install(id);
    await reaches("downloading", 8);
    await manager.pause(id);
    const next = start();
    // The 8 bytes come from the size of the part file, as the registry notes only that the model
    // is pending.
    expect(await next.manager.listCatalogue()).toMatchObject([{ state: "paused", bytesDownloaded: 8 }]);
    // A paused model is under way already, so install leaves it alone and resume is what continues
    // it.
    await next.manager.install(id);
    expect(await next.state()).toBe("paused");
    await next.manager.resume(id);
    await next.reaches("installed");
  });

  it.each(["cancel", "remove"] as const)("leaves nothing after %s, and can begin anew at once", async (stop) => {
    let tries = 0;
    const { manager, reaches, state } = start({
      // The first try stalls so that it can be stopped; later ones deliver the whole file.
      download: (request) => (tries++ === 0 ? stallHalfway(request) : serve()(request)),
    });
    await manager.install(id);
    await reaches("downloading", 8);
    await manager[stop](id);
    expect([await state(), await filesLeft(), (await registry()).pending]).toEqual(["not-installed", [], []]);

    await manager.install(id);
    // Neither call waits for the other here. The manager handles them in turn, so install meets
    // the finished cancel. Should the cancel come too late to stop the download, the model is
    // installed and install has nothing to do.
    const [, again] = [manager.cancel(id), manager.install(id)];
    await again;
    await reaches("installed");
    expect(await readFile(finalPath(), "utf8")).toBe(CONTENT);
  });

  it("tries a lost connection again, four times", async () => {
    const { manager, events, reaches } = start({
      download: async () => {
        throw new DownloadError("network", "lost");
      },
    });
    await manager.install(id);
    await reaches("failed");
    const waits = events.flatMap((event) => (event.type === "state" && event.retryInMs ? [event.retryInMs] : []));
    // Each wait is four times the one before, except the last, which is 60 seconds and not 64.
    expect(waits).toEqual([1000, 4000, 16_000, 60_000]);
    expect(await manager.listCatalogue()).toMatchObject([{ errorCode: "network" }]);
  });

  it("keeps what has arrived for whoever tries again after the connection was lost", async () => {
    let isOnline = false;
    const { manager, reaches } = start({
      async download({ partPath }) {
        if (!isOnline) await writeFile(partPath, CONTENT.slice(0, 8));
        if (!isOnline) throw new DownloadError("network", "lost");
        // Adds only the last 12 bytes. The digest fits only if the first 8 were kept from the
        // failed try; had they been deleted, the model would end as failed.
        await appendFile(partPath, CONTENT.slice(8));
        return CONTENT.length;
      },
    });
    await manager.install(id);
    await reaches("failed");
    isOnline = true;
    await manager.install(id);
    await reaches("installed");
  });

  it("refuses a file that is not the one of the catalogue", async () => {
    // The length is right, so the digest alone gives the file away.
    const { manager, reaches } = start({ download: serve("w".repeat(CONTENT.length)) });
    await manager.install(id);
    await reaches("failed");
    expect(await manager.listCatalogue()).toMatchObject([{ errorCode: "hash-mismatch" }]);
    expect(await filesLeft()).toEqual([]);
  });

  it.each([
    [0, "installed"],
    [-1, "failed"],
  ])("wants room for what is missing and some more: %i bytes", async (spare, expected) => {
    // With nothing to spare the room is just enough, and one byte less fails. The failure shows in
    // the state, while install itself resolves.
    const free = CONTENT.length + STORAGE_MARGIN_BYTES + spare;
    const { manager, reaches } = start({ disk: { freeBytes: async () => free } });
    await manager.install(id);
    await reaches(expected);
  });

  it("is refused where the model doesn't fit, and never offered without a digest to check it by", async () => {
    const small = start({ getDevice: () => ({ totalMemoryBytes: 2e9, accelerators: [] }) });
    // Too little memory rejects install itself, before anything is queued.
    await expect(small.manager.install(id)).rejects.toMatchObject({ code: "no-fit" });
    // This holds as long as no model in CATALOGUE_MANIFEST has known digests for all its files.
    expect(await start({ manifest: CATALOGUE_MANIFEST }).manager.listCatalogue()).toEqual([]);
  });
});

describe("an installed file", () => {
  it("is taken up again when the application ended before it was written down", async () => {
    await installed();
    // Without the registry the folder looks as if the application had ended after moving the file
    // but before saving.
    await rm(path.join(folder, "registry.json"));
    // Writes nothing, so the content can only come from the file that the manager moved back to
    // the part path to check it again.
    const next = start({ download: async ({ expectedSize }) => expectedSize });
    await next.manager.init();
    await next.reaches("installed");
    expect(await readFile(finalPath(), "utf8")).toBe(CONTENT);
  });

  it("is taken up again when it had replaced an older release by then", async () => {
    await installed();
    const { installed: records } = await registry();
    // The record speaks of 7 bytes while the file has the 20 of the manifest. From this difference
    // the manager concludes that the newer release has arrived; with equal sizes it would take the
    // file for the older one.
    const older = { ...records[id], sha256: digest("weights"), sizeBytes: "weights".length };
    const text = JSON.stringify({ schema: 1, installed: { [id]: older }, pending: [id] });
    await writeFile(path.join(folder, "registry.json"), text);
    const next = start({ download: async ({ expectedSize }) => expectedSize });
    await next.manager.init();
    await next.reaches("installed");
    expect(await next.manager.prepareForLoad(id)).toMatchObject({ ok: true });
  });

  it.each<[string, () => Promise<unknown>, object, object]>([
    [
      "changed",
      () => writeFile(finalPath(), "w".repeat(CONTENT.length)),
      { ok: false, code: "verification-failed" },
      { state: "failed", errorCode: "hash-mismatch" },
    ],
    [
      "gone",
      () => rm(finalPath()),
      { ok: false, code: "not-installed" },
      { state: "failed", errorCode: "file-missing" },
    ],
  ])("that is %s is not loaded", async (_, damage, answer, listed) => {
    const { manager } = await installed();
    await damage();
    // Either way the manager stops trusting the file, marks the model as failed and deletes what
    // is left. The changed file has kept its length, so it takes a hash to notice.
    expect(await manager.prepareForLoad(id, { onDemand: true })).toEqual(answer);
    expect(await manager.listCatalogue()).toMatchObject([listed]);
    expect(await filesLeft()).toEqual([]);
  });

  it("is hashed once after the application was updated", async () => {
    await installed();
    let hashed = 0;
    const { hashFile } = createHostModelFs();
    const disk: Partial<ModelFs> = {
      hashFile(file) {
        hashed++;
        return hashFile(file);
      },
    };
    const { manager } = start({ appVersion: "2", disk });
    // The first call hashes because the record names version 1, then writes version 2 into it, so
    // the second call has no such reason.
    for (const _ of [1, 2]) expect(await manager.prepareForLoad(id)).toMatchObject({ ok: true });
    expect(hashed).toBe(1);
  });

  it("stays installed when its check is cancelled or can't be finished", async () => {
    let stopped = false;
    const { manager, reaches, state } = await installed();
    const next = start({
      disk: {
        // Hangs until it is aborted, or fails at once when stopped is set, like a disk that can't
        // be read.
        hashFile: async (_file, signal) => {
          if (stopped) throw new Error("EIO");
          await new Promise((resolve) => signal!.addEventListener("abort", resolve));
          throw signal!.reason;
        },
      },
    });
    // Not awaited, because this check ends only through the cancel below.
    const checking = next.manager.verify(id);
    await next.reaches("verifying");
    await next.manager.cancel(id);
    // A cancelled check resolves; only a read error, as below, reaches the caller.
    await checking;
    expect(await next.state()).toBe("installed");
    stopped = true;
    await expect(next.manager.verify(id)).rejects.toThrow("EIO");
    expect(await next.state()).toBe("installed");
    expect((await stat(finalPath())).size).toBe(CONTENT.length);

    // The first manager still has the real hashFile, so this check runs to its end.
    await manager.verify(id);
    await reaches("installed");
    expect(await state()).toBe("installed");
  });

  it("of an older release stays in use until the newer one is there", async () => {
    await mkdir(path.dirname(finalPath()), { recursive: true });
    await writeFile(finalPath(), OLDER);
    // The record needs the file's real size and time, or the file would seem changed since it was
    // installed.
    const { size: sizeBytes, mtimeMs } = await stat(finalPath());
    const record = {
      ...{ id, sha256: digest(OLDER), sizeBytes, mtimeMs, manifestVersion: "0", installedAt: 1, source: "catalogue" },
      ...{ licence: { spdx: "MIT", confirmed: true }, verifiedByAppVersion: "1" },
    };
    const text = JSON.stringify({ schema: 1, installed: { [id]: record }, pending: [] });
    await writeFile(path.join(folder, "registry.json"), text);

    let tries = 0;
    const { manager, state, reaches } = start({
      download: (request) => (tries++ === 0 ? stallHalfway(request) : serve()(request)),
    });
    // The recorded digest differs from the manifest's, which makes the file an older release that
    // can still be used.
    expect(await state()).toBe("update-available");
    await manager.install(id);
    await reaches("downloading", 8);
    await manager.cancel(id);
    expect(await state()).toBe("update-available");
    // The stopped download wrote to the part path only, so the older file is still whole in its
    // place. It is replaced when a checked download is moved there.
    expect(await manager.prepareForLoad(id, { onDemand: true })).toMatchObject({ ok: true });
    await manager.install(id);
    await reaches("installed");
    expect(await readFile(finalPath(), "utf8")).toBe(CONTENT);
  });
});
