/*
 * Claims user-data folders in temporary places, with real locks, files and local sockets. Two
 * claims in one process compete as two processes would, since each opens its own connection to the
 * lock's database. The loser then asks the holder over the address in `instance.json`.
 */
import { chmod, mkdir, stat, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { claimInstance } from "./single-instance";
import { temporaryFolder } from "./testing";

it("starts where nothing can be written, as on a full disk", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  // Folders in the places of the files that a start would write.
  for (const name of ["instance.lock-journal", "instance.json.tmp"]) await mkdir(path.join(userData, name));
  // Writing the address fails on the folder in its way, which `listen` tolerates; the lock itself
  // needs no journal file.
  const claim = await claimInstance(userData);
  expect(claim).not.toBeNull();
  claim?.release();
});

it("says in plain words that its folder can't be written", async () => {
  const { path: folder, remove } = await temporaryFolder();
  onTestFinished(remove);
  await writeFile(path.join(folder, "file"), "");
  const userData = path.join(folder, "file/quimbel");
  await expect(claimInstance(userData)).rejects.toThrow(
    `Quimbel can't keep its own files in ${userData}. There is a file where a folder should be.`,
  );
});

it("keeps other users out of its folder, also out of one that was open to them", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  await chmod(userData, 0o755);
  // The first folder exists with mode 755 and has to be tightened, the second has yet to be made.
  for (const folder of [userData, path.join(userData, "new")]) {
    const claim = await claimInstance(folder);
    expect((await stat(folder)).mode & 0o777).toBe(0o700);
    claim?.release();
  }
});

it("leaves its place to a start that comes while it is ending", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  const first = await claimInstance(userData);
  first?.onActivate(() => {
    // After the answer, as the end of the application takes its time.
    setTimeout(() => first.release());
    // `false` makes the server send an empty answer, so the second claim doesn't give up but tries
    // the lock again every 100 ms until `release` frees it.
    return false;
  });
  const second = await claimInstance(userData);
  expect(second).not.toBeNull();
  second?.release();
});

it("gives up after 20 seconds on another one that hangs", async () => {
  const { path: userData, remove } = await temporaryFolder();
  onTestFinished(remove);
  const first = await claimInstance(userData);
  // Only the clock that measures the patience is faked; sockets and the pauses between attempts
  // need real time.
  vi.useFakeTimers({ toFake: ["performance"] });
  let asked = 0;
  const hanging = createServer((socket) => {
    asked += 1;
    vi.advanceTimersByTime(2_000);
    socket.destroy();
  });
  onTestFinished(() => {
    vi.useRealTimers();
    hanging.close();
    first?.release();
  });
  await new Promise<void>((resolve) => hanging.listen(0, "127.0.0.1", resolve));
  // Sends the second claim to the hanging server while `first` still holds the lock.
  await writeFile(path.join(userData, "instance.json"), JSON.stringify({ ...Object(hanging.address()), token: "" }));
  await expect(claimInstance(userData)).rejects.toThrow("Quimbel is already running, but does not answer.");
  // Each question moves the clock by 2,000 ms, so after ten of them 20,000 < 20,000 fails and the
  // loop ends.
  expect(asked).toBe(10);
});
