/*
 * Runs the watcher against a test index and a fake source of events. Writing a file tells the
 * watcher nothing; a test first changes the files and then reports whatever events it likes, true
 * or misleading. Each test then compares what the index published, which files were read or which
 * callbacks were called. Pauses are cut to a millisecond, so bursts and repeated scans take hardly
 * any time.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { VaultWatchEvent } from "../../../shared/fs/types";
import type { WorkspacePolicy } from "../data-layer/workspace/workspace-context";
import { createSharedWorkspacePolicy } from "../data-layer/workspace/workspace-policies";
import { noteText, openTestIndex } from "./test-index";
import type { WorkspaceIssueStatus } from "./workspace-issues";
import { createWorkspaceWatcher, type WorkspaceWatcher, type WorkspaceWatcherOptions } from "./workspace-watcher";

let stop: () => void = () => {};
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "debug").mockImplementation(() => {});
});
afterEach(() => {
  // Stops before the mocks are restored, because stopping still writes to console.debug.
  stop();
  vi.restoreAllMocks();
});

async function watch(files: Readonly<Record<string, string>>, options: Partial<WorkspaceWatcherOptions> = {}) {
  const test = await openTestIndex(files);
  let emit: (event: VaultWatchEvent) => void = () => {};
  const watcher: WorkspaceWatcher = createWorkspaceWatcher({
    fs: test.fs,
    index: test.index,
    watcher: {
      // Keeps the watcher's listener, so that a test can play the part of the file system's
      // notifications.
      subscribe: (_, listener) => {
        emit = listener;
        return () => {};
      },
    },
    debounceMs: 1,
    rootEventCooldownMs: 1,
    ...options,
  });
  await watcher.start();
  stop = () => watcher.stop();
  /** Reports events and waits until something of them is published. */
  const report = async (...events: VaultWatchEvent[]) => {
    // Listens before anything is emitted, so no publication can slip by. It resolves at the first
    // one; events that publish nothing would leave the test waiting until it times out.
    const published = new Promise<void>((resolve) => {
      const remove = test.index.onVaultIndexChange(() => {
        remove();
        resolve();
      });
    });
    // All events go out in one go, before the debounce timer can fire, so they are taken in by the
    // same flush.
    for (const event of events) emit(event);
    await published;
    return test.events();
  };
  return { ...test, watcher, report, emit: (event: VaultWatchEvent) => emit(event) };
}

const FILES = { "Sea.md": noteText("sea", "Sea"), "Road.md": noteText("road", "Road"), "Pic.png": "x" };

it("tells of new notes, but not of versions that the vault keeps of them", async () => {
  const onMarkdownCreated = vi.fn();
  const { report, write } = await watch(FILES, { onMarkdownCreated });
  await write("New.md", noteText("new", "New"));
  await write(".quimbel/versions/sea/first.md", noteText("sea", "Sea"));
  await report({ type: "created", path: ".quimbel/versions/sea/first.md" }, { type: "created", path: "New.md" });
  // The whole list of calls is compared, so a call for the kept version would fail the test as
  // well.
  await vi.waitFor(() => expect(onMarkdownCreated.mock.calls).toEqual([["New.md"]]));
});

it("looks at the whole vault again also after the clock was set back", async () => {
  const clock = vi.spyOn(Date, "now");
  const { report, write } = await watch(FILES);
  for (const title of ["Ocean", "Lake"]) {
    await write("Sea.md", noteText("sea", title));
    expect(await report({ type: "modified", path: "" })).toMatchObject([{ paths: ["Sea.md"] }]);
    // The first round runs by the real clock, the second at zero. If the pause between scans were
    // measured with Date.now, the next scan would lie decades ahead and the second report would
    // never resolve.
    clock.mockReturnValue(0);
  }
});

it("takes a burst of events in as one change, and passes over files on their way", async () => {
  const { report, write, reads } = await watch(FILES);
  await write("Sea.md", noteText("sea", "Ocean"));
  const events = await report(
    { type: "created", path: "Sea.md" },
    { type: "modified", path: "Sea.md" },
    { type: "renamed", from: ".Sea.md.tmp-abcdefghijkl", to: "Sea.md" },
  );
  expect(events.map(({ paths }) => paths)).toEqual([["Sea.md"]]);
  // Three events, but the file is read once.
  expect(reads()).toEqual(["Sea.md"]);
});

// Four ways to report the same move. The file goes straight from Sea.md to Ocean.md on disk, so
// X.md exists in the events only.
it.each([
  ["a rename", [{ type: "renamed", from: "Sea.md", to: "Ocean.md" }]],
  [
    "a rename and a change",
    [
      { type: "renamed", from: "Sea.md", to: "Ocean.md" },
      { type: "modified", path: "Ocean.md" },
    ],
  ],
  [
    "two renames",
    [
      { type: "renamed", from: "Sea.md", to: "X.md" },
      { type: "renamed", from: "X.md", to: "Ocean.md" },
    ],
  ],
  [
    "a deletion before a creation",
    [
      { type: "deleted", path: "Sea.md" },
      { type: "created", path: "Ocean.md" },
    ],
  ],
] satisfies [string, VaultWatchEvent[]][])("keeps a moved note the same note after %s", async (_, events) => {
  const { report, fs, index } = await watch(FILES);
  await fs.rename("Sea.md", "Ocean.md");
  // Exactly one change, an update under the old id: a deletion followed by a new note would not
  // match.
  expect(await report(...events)).toMatchObject([{ changes: [{ kind: "updated", id: "sea" }] }]);
  expect(index.getNoteMetaByPath("Sea.md")).toBeNull();
});

it("doesn't hear the echo of what sync wrote, but every later change", async () => {
  const { report, write, fs, watcher, reads } = await watch(FILES);
  await write("Sea.md", noteText("sea", "Ocean"));
  // The mark carries the time that the file has on disk after the write, as sync would know it.
  watcher.markExpectedPathChange("Sea.md", { kind: "upsert", modifiedAt: (await fs.stat("Sea.md"))!.modifiedAt });
  watcher.markExpectedPathChange("Pic.png", { kind: "delete", modifiedAt: null });
  await write("Road.md", noteText("road", "Way"));
  const all: VaultWatchEvent[] = ["Sea.md", "Pic.png", "Road.md"].map((path) => ({ type: "modified", path }));
  // The picture is still there, so its event is no echo of a deletion.
  expect((await report(...all))[0]?.paths).toEqual(["Pic.png", "Road.md"]);
  // Sea.md was passed over as an echo without being read.
  expect(reads()).toEqual(["Road.md"]);

  // This write was not announced, so the earlier mark must not cover it.
  await write("Sea.md", noteText("sea", "Lake"));
  expect((await report({ type: "modified", path: "Sea.md" }))[0]?.changes).toMatchObject([{ meta: { title: "Lake" } }]);

  // What another program removes is gone, although sync had moved an earlier note away from there.
  watcher.markExpectedPathChange("Road.md", { kind: "delete", modifiedAt: null });
  // The later mark expects the file to be there. The deletion that follows must therefore count as
  // news, although the first mark would fit it.
  watcher.markExpectedPathChange("Road.md", { kind: "upsert", modifiedAt: (await fs.stat("Road.md"))!.modifiedAt });
  await fs.delete("Road.md");
  expect((await report({ type: "deleted", path: "Road.md" }))[0]?.changes).toMatchObject([{ kind: "deleted" }]);
});

it("looks at the whole vault once when nobody can say what changed, and loses nothing meanwhile", async () => {
  const { report, emit, write, index } = await watch(FILES);
  const scans = vi.spyOn(index, "catchUpScan");
  await write("Sea.md", noteText("sea", "Ocean"));
  await report({ type: "modified", path: "" });
  expect(index.getNoteMeta("sea")?.title).toBe("Ocean");

  await write("Sea.md", noteText("sea", "Lake"));
  await write("Road.md", noteText("road", "Way"));
  // Sea.md gets no event of its own, so only the scan can find its new title. Road.md is reported
  // in the same burst and must not get lost beside the scan.
  emit({ type: "modified", path: "" });
  await report({ type: "modified", path: "Road.md" });
  // The report may resolve with Road.md alone, before the scan is through.
  await vi.waitFor(() => expect(index.getNoteMeta("sea")?.title).toBe("Lake"));
  expect(index.getNoteMeta("road")?.title).toBe("Way");
  // One scan for each of the two events that name no file.
  expect(scans).toHaveBeenCalledTimes(2);
});

it("tries a file again that another program holds back", async () => {
  // Only these two are faked; promises go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const { emit, write, fs, index } = await watch(FILES);
    await write("Sea.md", noteText("sea", "Ocean"));
    let held = 0;
    // Set after the index was opened, so those reads don't count. The first read finds held at 0
    // and throws, the second finds 1 and goes through, which leaves held at 2.
    fs.beforeStep = ({ operation }) => {
      if (operation === "read" && held++ === 0) throw new Error("In use.");
    };
    // Not through report, which would wait for a debounce timer that only the fake clock can fire.
    emit({ type: "modified", path: "Sea.md" });
    await vi.waitFor(() => {
      // One step fires the debounce, a later one the retry, which waits 2,000 ms.
      vi.advanceTimersByTime(2_000);
      expect(index.getNoteMeta("sea")?.title).toBe("Ocean");
    });
    expect(held).toBe(2);
  } finally {
    // Restoring the mocks doesn't bring the timers back, so later tests would hang without this.
    vi.useRealTimers();
  }
});

it("says nothing of what isn't shared before it knows what is", async () => {
  const onWorkspaceStatus = vi.fn();
  const fields = { originVaultId: "origin", role: "editor", controlGeneration: 1 } as const;
  let policy = createSharedWorkspacePolicy({ ...fields, roots: [] });
  const { watcher } = await watch(
    { "Team/Sea.md": noteText("sea", "Sea"), "Mine.txt": "" },
    { getWorkspacePolicy: () => policy, onWorkspaceStatus },
  );
  // Mine.txt already lies outside any shared folder, but with no roots known nothing may be said
  // of it.
  expect(onWorkspaceStatus).not.toHaveBeenCalled();
  // The watcher asks for the policy anew each time, so assigning the variable is enough; the
  // refresh makes it look.
  policy = createSharedWorkspacePolicy({ ...fields, roots: [{ rootScopeId: "r1", localMountPath: "Team" }] });
  await watcher.refreshWorkspace();
  expect(onWorkspaceStatus.mock.lastCall).toMatchObject([
    { code: "unmanaged-content", entries: [{ path: "Mine.txt" }] },
  ]);
});

it("takes only what is shared into the index of a shared workspace, and reports the rest", async () => {
  const statuses: WorkspaceIssueStatus[] = [];
  const policyOf = (state: "active" | "suspended"): WorkspacePolicy =>
    createSharedWorkspacePolicy({
      originVaultId: "origin",
      role: "viewer",
      controlGeneration: 1,
      roots: [{ rootScopeId: "r1", localMountPath: "Shared/Team", state }],
    });
  const onManagedRootSuspended = vi.fn();
  const { report, write, fs, index, watcher } = await watch(
    { "Shared/Team/Sea.md": noteText("sea", "Sea") },
    {
      getWorkspacePolicy: () => policyOf("active"),
      onWorkspaceStatus: (status) => statuses.push(status),
      onManagedRootSuspended,
      admitsSharedMarkdownPath: (path) => !path.endsWith("Draft.md"),
    },
  );
  expect(statuses).toEqual([]);
  await write("Mine/a/One.md", noteText("one", "One"));
  await write("Mine/Two.md", noteText("two", "Two"));
  await write("Shared/Team/Sea.md", noteText("sea", "Ocean"));
  await write("Shared/Team/Draft.md", noteText("draft", "Draft"));
  const paths = ["Mine/a/One.md", "Mine/Two.md", "Shared/Team/Sea.md", "Shared/Team/Draft.md"];
  await report(...paths.map((path): VaultWatchEvent => ({ type: "created", path })));
  // Two notes lie outside the shared folder and Draft.md is not admitted, which leaves one.
  expect(index.listNoteMeta().map(({ title }) => title)).toEqual(["Ocean"]);
  expect(
    statuses
      .filter(({ code }) => code === "unmanaged-content")
      .at(-1)
      ?.entries.map(({ path }) => path),
  ).toEqual(["Mine"]);
  // Two entries, because Sea.md and Draft.md both changed in a folder that a viewer may only read.
  expect(statuses.at(-1)).toMatchObject({ code: "viewer-local-divergence", readOnly: true, entryCount: 2 });

  await fs.renameDir("Shared/Team", "Shared/Gone");
  await watcher.refreshWorkspace();
  await watcher.refreshWorkspace();
  // Called at each refresh that finds the folder gone, not just at the first.
  expect(onManagedRootSuspended).toHaveBeenCalledTimes(2);
  await fs.renameDir("Shared/Gone", "Shared/Team");
  await watcher.refreshWorkspace({ scanManagedRoots: true });
  // The issue is reported once more with no entries, which tells that it is over.
  expect(statuses.at(-1)).toMatchObject({ code: "managed-root-suspended", entryCount: 0 });
  expect(index.getNoteMeta("sea")).not.toBeNull();
});
