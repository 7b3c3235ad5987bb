/*
 * Drives the update service through a fake updater whose events are emitted by hand, and compares
 * the states, log entries and calls that follow. Each test that needs a service opens a fresh one,
 * so nothing carries over between them. Two tables try release records for macOS and errors to
 * classify, and the last test writes the preference to a real temporary folder.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { createUpdatePreferences } from "./update-preferences";
import { classifyUpdateFailure } from "./update-records";
import { type Updater, UpdateService } from "./update-service";

/** An updater that does what the test says. */
function openService(platform: "win32" | "darwin" = "win32", autoDownload = false) {
  const heard = new Map<string, (value: unknown) => void>();
  const updater = {
    autoDownload: false,
    autoInstallOnAppQuit: false,
    checkForUpdates: vi.fn(async (): ReturnType<Updater["checkForUpdates"]> => null),
    downloadUpdate: vi.fn(async () => {}),
    quitAndInstall: vi.fn(),
    on: (event: string, listener: (value: never) => void) => heard.set(event, listener as (value: unknown) => void),
  };
  let isOn = autoDownload;
  const prepareToQuit = vi.fn(async () => {});
  const log: string[] = [];
  const service = new UpdateService({
    updater: updater as unknown as Updater,
    platform,
    preferences: { getAutoDownload: () => isOn, setAutoDownload: async (enabled) => (isOn = enabled) },
    logger: { error: (event) => log.push(event) },
    releasesUrl: "https://example.org/desktop/releases/",
    prepareToQuit,
    openExternal: vi.fn(async () => {}),
  });
  // `emit` calls the service's listener directly, so the state has changed by the next line; an
  // event that nobody registered for throws.
  return { service, updater, prepareToQuit, log, emit: (event: string, value?: unknown) => heard.get(event)!(value) };
}

it("checks once at a time, and tells the person who asked", async () => {
  const { service, updater, emit } = openService();
  const states: unknown[] = [];
  service.onState((state) => states.push(state));
  const first = service.check(false);
  // The very same promise: an async `check` would wrap it anew for each call and fail here.
  expect(service.check(true)).toBe(first);
  emit("update-not-available");
  await first;
  expect(updater.checkForUpdates).toHaveBeenCalledOnce();
  expect(states).toEqual([
    { status: "checking", manual: false },
    { status: "checking", manual: true },
    { status: "none", manual: true },
  ]);
});

it("takes a missing feed for no update", async () => {
  const { service, updater, emit, log } = openService();
  // The event comes before the rejection, so the state is `none` when the check's catch runs, and
  // must stay so.
  updater.checkForUpdates.mockImplementationOnce(async () => {
    emit("error", { statusCode: 404 });
    throw new Error("404");
  });
  await service.check(false);
  expect(service.getState()).toEqual({ status: "none", manual: false });
  expect(log).toEqual(["desktop_update_failed_feed_missing"]);
});

it("installs only once everything is saved", async () => {
  const { service, updater, prepareToQuit, emit } = openService();
  await expect(service.download()).rejects.toThrow("No desktop update is available.");
  // The version is trimmed, and the entry without a note is dropped: "New" and "More" remain,
  // joined by an empty line.
  emit("update-available", { version: " 2.0.0 ", releaseNotes: ["New", {}, { note: "More" }] });
  expect(service.getState()).toMatchObject({ status: "available", version: "2.0.0", notes: "New\n\nMore" });
  prepareToQuit.mockRejectedValueOnce(new Error("Not saved"));
  await expect(service.install()).rejects.toThrow("could not safely restart");
  expect(updater.quitAndInstall).not.toHaveBeenCalled();
  expect(service.getState()).toEqual({ status: "error", manual: true });
  // The state is `error`, not `ready`, so this downloads once more before it saves and restarts.
  await service.install();
  expect(updater.quitAndInstall).toHaveBeenCalledWith(true, true);
});

it("waits for a running download, and restarts nothing when that fails", async () => {
  const { service, updater, prepareToQuit, emit } = openService("win32", true);
  let reject = (_: Error) => {};
  const promise = new Promise<void>((_, fail) => {
    reject = fail;
  });
  updater.checkForUpdates.mockImplementationOnce(async () => {
    emit("update-available", { version: "2.0.0" });
    // The event has set the version by now, without which the progress event below would be
    // ignored.
    return { downloadPromise: promise };
  });
  await service.check(false);
  emit("download-progress", { percent: 130 });
  expect(service.getState()).toEqual({ status: "downloading", version: "2.0.0", percent: 100 });
  // Finds the updater's own download running and waits for it, so rejecting that promise fails the
  // install before `prepareToQuit`.
  const installed = service.install();
  reject(new Error("Cut off"));
  await expect(installed).rejects.toThrow("could not safely restart");
  expect(prepareToQuit).not.toHaveBeenCalled();
});

// A bare file name counts as lying under the releases address and is accepted. The second record
// has a zip, and a dmg on another host; the third has a dmg on the right host but outside the
// releases folder.
it.each([
  [{ files: [{ url: "Quimbel.dmg" }] }, "available"],
  [{ files: [{ url: "Quimbel.zip" }], path: "https://example.com/desktop/releases/Quimbel.dmg" }, "error"],
  [{ path: "https://example.org/elsewhere/Quimbel.dmg" }, "error"],
])("offers on macOS only what lies among the releases: %j", (record, status) => {
  const { service, emit } = openService("darwin");
  emit("update-available", { version: "2.0.0", ...record });
  expect(service.getState().status).toBe(status);
});

it.each([
  [{ code: "ENOTFOUND" }, "network"],
  [{ message: "sha512 mismatch" }, "signature"],
  [{ message: "Cannot find latest.yml" }, "feed_missing"],
  ["?", "other"],
])("says why it failed without the updater's words: %j", (error, failure) => {
  expect(classifyUpdateFailure(error)).toBe(failure);
});

it("keeps one preference, and takes a damaged file for the usual one", async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "updates-"));
  // The `user` folder doesn't exist yet, so saving has to make it.
  const file = path.join(folder, "user/update-settings.json");
  expect(await createUpdatePreferences(file).setAutoDownload(false)).toBe(false);
  expect(await readFile(file, "utf8")).toBe('{"autoDownload":false}\n');
  expect(createUpdatePreferences(file).getAutoDownload()).toBe(false);
  // Valid JSON, but no object with the setting, so the answer is the default, true, although false
  // was saved before.
  await writeFile(file, "[true]");
  expect(createUpdatePreferences(file).getAutoDownload()).toBe(true);
  await rm(folder, { recursive: true });
});
