/*
 * Runs FileSyncRunner against a folder in memory, a fake clock and a stubbed engine and server
 * line, and checks what it reports and in which order it acts. openFolder makes the folder and the
 * one writer slot that its windows compete for; each window gets its own runner, log and list of
 * engine options. A test starts a runner, lets time pass with settle, and then plays the server,
 * the storage or the engine through the functions that openWindow returns. Those functions need a
 * sync that has begun, since before that there is neither a line nor an engine to speak for.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { StorageAvailability, VaultWatchEvent } from "../../../shared/fs/types";
import { createVaultWriterAuthority } from "../../../shared/fs/writer-authority";
import { LiveDocRegistry } from "../../vault/live/live-doc-registry";
import type { SocketConnection } from "../account/socket-connector";
import type { EngineProgress } from "../engine/progress";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { StoredPassedClashes } from "../safety/passed-clashes";
import { isReadingFiles, syncStatusProgress } from "../sync-status";
import { FileSyncRunner } from "./file-sync-runner";
import { FOLDER_MARK_PATH } from "./folder-records";
import { JoinedTrash } from "./joined-trash";
import type { SyncEngineOptions } from "./sync-engine";
import type { SyncRunnerOptions } from "./sync-runner";

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => vi.useRealTimers());

const ACCEPTED = new TextEncoder().encode(
  JSON.stringify({ type: "file-sync-ok", vaultId: "v1", changes: [], missingLocal: [], capabilities: [] }),
);

/**
 * Well past the 100 ms by which the runner delays its progress, and the async form also lets
 * pending promises go on between timers. Without it a test would look at the status before the
 * runner had got there.
 */
const settle = () => vi.advanceTimersByTimeAsync(1500);

/** A folder that only one program at a time may write, and the windows that have it open. */
function openFolder() {
  const fs = new MemoryVaultFs();
  const listeners = new Set<(event: VaultWatchEvent) => void>();
  // Every change is reported as "modified", whatever it was. The set is copied first because a
  // listener may unsubscribe while it is being called.
  fs.watch((path) => {
    for (const listener of [...listeners]) listener({ type: "modified", path });
  });
  const watcher = {
    subscribe(_: string, listener: (event: VaultWatchEvent) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  // The name of the window that may write, or null while the folder is free. It lives outside
  // openWindow so that all windows of one folder compete for the same slot.
  let writer: string | null = null;
  // Unless a test passes a store, each window gets an empty one, as separate devices would.
  const openWindow = (name: string, { state = new MemorySyncStateStore(), hasKey = true } = {}) => {
    const log: string[] = [];
    const engines: SyncEngineOptions[] = [];
    let counts = {};
    // Null until the runner first connects, and replaced at each new connection. So accept and
    // endLine speak to the latest line, and fail if called too early.
    let line: Line | null = null;
    const askForLeftovers = vi.fn(async (_paths: readonly string[]) => "keep" as const);
    // Only the first path decides: "a.md" gives "delete", anything else "later".
    const askForDeletions = vi.fn(async ([path]: readonly string[]) => (path === "a.md" ? "delete" : "later"));
    let comeBack = () => {};
    let storageChanged = (_now: StorageAvailability) => {};
    const authority = createVaultWriterAuthority(async () => {
      if (writer !== null) return null;
      writer = name;
      return {
        release: async () => {
          log.push("let go");
          writer = null;
        },
      };
    });
    // File methods come through the prototype from the shared folder, while the storage listener
    // belongs to this window alone. An outage can thus be announced to one window without the
    // others hearing of it.
    const folder = Object.assign(Object.create(fs) as MemoryVaultFs, {
      onStorageAvailabilityChange(listener: typeof storageChanged) {
        storageChanged = listener;
        return () => {};
      },
    });
    const notes = new LiveDocRegistry(async () => void log.push("save notes"));
    const runner = new FileSyncRunner(
      {
        vaultId: "v1",
        workspace: null,
        data: {
          reviseDocument: async () => ({ spaces: {} }),
          setFileMarks() {},
          listClashedFiles: () => [],
          onVaultChange: () => () => {},
        },
        localStateId: "records-1",
        // The runner asks for this only when it can't use its present records, so "records-2" as a
        // device id shows that sync began with new ones.
        takeNewLocalStateId: async () => "records-2",
        serverUrl: "https://sync.example.org",
        storage: {
          fs: folder,
          watcher,
          vaultRoot: "",
          sourceWriteRuntime: { authority },
          fileSyncBackgroundReconcile: true,
        },
        state,
        secrets: { get: async () => (hasKey ? new Uint8Array(32).fill(7) : null) },
        session: { requireValidSession: async () => "token", withSession: async () => {} },
        network: { connect: async () => (line = new Line()) },
      } as unknown as SyncRunnerOptions,
      {
        liveDocs: notes,
        pauseNotes: () => ({
          flush: async () => void log.push("save notes"),
          resume: () => log.push("type on"),
        }),
        identity: { runnerLabel: name, runnerSessionId: name, ownerLiveness: null },
        // The name is granted at every call, so in these tests only the mark in the folder can
        // make the runner give up its records.
        holdName: async () => async () => {},
        onReturn(listener) {
          comeBack = listener;
          return () => {
            comeBack = () => {};
          };
        },
        createOwnedShares: () => ({
          engines: () => [],
          trash: new JoinedTrash(() => []),
          health: () => ({}),
          refresh() {},
          finishMoves() {},
          suspend() {},
          resume() {},
          stop: async () => {},
        }),
        // Keeps the options of each engine, so that a test can call back as the engine would, and
        // can tell from the number of entries how often sync has begun.
        createEngine(options) {
          engines.push(options);
          return {
            buildSubscribe: async () => [],
            hurry() {},
            followFolder() {},
            takeIgnoreRules: async () => {},
            readPart: async () => {},
            reconsider() {},
            letGo() {},
            sealKept: async () => {},
            leaving: 0,
            mayBeOlderCopy: false,
            passedClashes: new StoredPassedClashes(new MemorySyncStateStore(), "v", Date.now),
            numberOf: async () => null,
            bring: async () => false,
            joinMoved: async () => false,
            bringBackMoved: () => {},
            isIgnored: () => false,
            isMovedBack: async () => false,
            isPrivateAway: async () => false,
            isNotePrivateOutside: async () => false,
            expects: () => false,
            isOutside: async () => false,
            findWritten: async () => null,
            isLooking: () => false,
            underway: () => null,
            isPrivateElsewhere: async () => false,
            isOtherFile: () => false,
            filesOutside: async () => new Map(),
            isLeftOutside: () => false,
            keepShared() {},
            recallGiven() {},
            hasFromShare: async () => false,
            hideSuccessor: async () => {},
            isPrivatePlace: () => false,
            isSecret: () => false,
            isBornSecret: () => false,
            placesWith: () => [],
            writtenBeside: () => [],
            asksAbout: () => false,
            markAt: () => undefined,
            keepSecret: async () => {},
            takeMark: () => {},
            reveal: async () => {},
            followMove: () => {},
            agreedOn: async () => null,
            awaitNews: () => {},
            hasLike: () => false,
            setConnected() {},
            handleServerMessage() {},
            progress: () => ({
              pendingLocal: 0,
              unseen: 0,
              unread: 0,
              pendingRemote: 0,
              conflicts: [],
              quarantinedRevisions: [],
              unrepresentablePaths: [],
              takenNames: [],
              nonPortablePaths: [],
              unreadablePaths: [],
              withheldFiles: [],
              blockedUploads: [],
              ...counts,
            }),
            retryQuarantinedRevision: async () => {},
            dismissQuarantinedRevision: async () => {},
            inspectConflict: async () => ({ state: "cleared" }),
            resolveConflict: async (request) => ({ ...request, kind: "no-longer-active" }),
            retryUploads: async () => {},
            // An array in a template is joined by commas, so a look at two files would be logged
            // as "look at a.md,b.md".
            look: (paths) => log.push(`look at ${paths}`),
            settled: async () => {},
            caughtUp: async () => {},
            stop: async () => void log.push("end sync"),
          };
        },
        handwriting: {} as never,
        askForDeletions,
        askForLeftovers,
        tellTakenOut() {},
      },
    );
    return {
      runner,
      log,
      engines,
      askForLeftovers,
      askForDeletions,
      notes,
      state,
      accept: () => line!.receive(ACCEPTED),
      endLine: (reason: string) => line!.end(reason),
      storage: (now: StorageAvailability) => storageChanged(now),
      // Calls through the variable at the time of use. Passing its value would hand out the
      // function that does nothing, from before the runner had subscribed.
      comeBack: () => comeBack(),
      // The counts replace those of the call before rather than adding to them; fields left out
      // fall back to the zeros and empty lists of the stub. An empty object therefore means that
      // nothing is pending and nothing failed.
      async progress(now: Partial<EngineProgress>) {
        counts = now;
        engines.at(-1)!.onProgress();
        await settle();
        return syncStatusProgress(runner.status());
      },
    };
  };
  return { fs, openWindow };
}

/**
 * Until the runner registers its handlers, both functions do nothing. Afterwards calling them is
 * how a test plays the server; what the runner sends is dropped.
 */
class Line implements SocketConnection {
  receive = (_bytes: Uint8Array) => {};
  end = (_reason: string) => {};
  async send() {}
  async close() {}
  onMessage(handler: (bytes: Uint8Array) => void) {
    this.receive = handler;
  }
  onClose(handler: (reason: string) => void) {
    this.end = handler;
  }
}

it("syncs in one window at a time, and passes on at somebody's wish once all is saved", async () => {
  const { openWindow } = openFolder();
  const [desk, laptop] = [openWindow("desk"), openWindow("laptop")];
  await desk.runner.start();
  await laptop.runner.start();
  await settle();
  desk.accept();
  expect([desk.runner.status().kind, laptop.runner.status()]).toEqual([
    "online",
    expect.objectContaining({ kind: "observer", ownerLabel: "desk" }),
  ]);
  expect([desk.notes.isLive, laptop.notes.isLive]).toEqual([true, false]);
  // Forgets the steps of the start, so that the first "save notes" found below belongs to the
  // handover.
  desk.log.length = 0;
  await laptop.runner.claimVaultLock();
  await settle();
  laptop.accept();
  expect(laptop.runner.status().kind).toBe("online");
  expect(desk.runner.status()).toMatchObject({ kind: "observer", ownerLabel: "laptop" });
  const saved = desk.log.indexOf("save notes");
  // Notes are saved once while typing is paused, and again when the live notes are taken back from
  // sync, both before the engine stops. Typing resumes after that, and the folder is let go last,
  // so the laptop can't begin to write before the desk has finished. Looks are left out because
  // changes in the folder may cause them at any point.
  expect(desk.log.slice(saved).filter((step) => !step.startsWith("look"))).toEqual([
    "save notes",
    "save notes",
    "end sync",
    "type on",
    "let go",
  ]);
  await laptop.runner.stop();
  expect([laptop.runner.status().kind, laptop.notes.isLive]).toEqual(["idle", false]);
});

it("goes through the vault now and then when somebody comes back to the window", async () => {
  const { runner, log, comeBack } = openFolder().openWindow("desk");
  await runner.start();
  await settle();
  const looks = () => log.filter((step) => step === "look at ").length;
  comeBack();
  expect(looks()).toBe(0);
  // Beyond the ten minutes that must lie between two such looks. The first return counts from the
  // start of sync and does nothing; of the two below, the first resets the clock and the second
  // comes too soon.
  vi.setSystemTime(Date.now() + 20 * 60_000);
  comeBack();
  comeBack();
  expect(looks()).toBe(1);
  await runner.stop();
});

it("counts what is read, then what is sent, and never what has only just come", async () => {
  const { runner, accept, progress } = openFolder().openWindow("desk");
  await runner.start();
  await settle();
  accept();
  const [none, some] = [0, 500];
  // All 500 pending files are still unseen, so 500 - 500 = 0 count as outgoing and the reading is
  // shown instead. A single pending remote change doesn't prevent that; two would.
  const reading = { pendingLocal: some, unseen: some, pendingRemote: 1 };
  expect(await progress({ ...reading, unread: some })).toEqual({ completed: 0, total: 500 });
  expect(await progress({ ...reading, unread: 200 })).toEqual({ completed: 300, total: 500 });
  expect(isReadingFiles(runner.status())).toBe(true);
  // Once nothing is unseen, the same 500 files count as outgoing, and a new count starts from 0.
  expect(await progress({ ...reading, unseen: none, unread: none, pendingRemote: none })).toEqual({
    completed: 0,
    total: 500,
  });
  expect(isReadingFiles(runner.status())).toBe(false);
  // All 400 wait for room and are at rest, so nothing moves: the status stays online and has no
  // progress, yet still tells how many wait.
  const isFull = { pendingLocal: 400, waitingForRoom: 400, atRest: 400, unseen: 0, unread: 0, pendingRemote: 0 };
  expect(await progress(isFull)).toBeNull();
  expect(runner.status()).toMatchObject({ kind: "online", waitingForRoom: 400 });
  expect(await progress({ ...isFull, pendingLocal: 0, waitingForRoom: 0, atRest: 0 })).toBeNull();

  const nothing = { pendingLocal: 0, unseen: 0, unread: 0 };
  expect(await progress({ ...nothing, pendingRemote: 2, awaitingNotes: 2 })).toBeNull();
  expect(runner.status()).toMatchObject({ kind: "online" });
  expect(await progress({ ...nothing, pendingRemote: 400, awaitingNotes: 0 })).toMatchObject({ total: 400 });
  // 400 were to come and 100 are left, which makes 300. The 150 local files are the ones just
  // taken in: all are unseen, so they add nothing to what is sent.
  const arrived = { pendingLocal: 150, unseen: 150, unread: 150, pendingRemote: 100 };
  expect(await progress(arrived)).toEqual({ completed: 300, total: 400 });
  await runner.stop();
});

it("doesn't count the records of a folder for an older copy of it", async () => {
  const { fs, openWindow } = openFolder();
  const { runner, engines, askForLeftovers } = openWindow("desk");
  await runner.start();
  const { state } = engines[0]!;
  const remember = (value: string) => state.write("v1", new Map([["head", value]]));
  await remember("first");
  await settle();
  // The mark as it stood after the first write. Putting it back later makes the folder look like
  // one restored from a backup.
  const backup = await fs.read(FOLDER_MARK_PATH);
  await remember("second");
  await settle();
  await runner.stop();
  await runner.start();
  // An ordinary stop and start keeps the records, since the mark in the folder still agrees with
  // them.
  expect(await engines[1]!.state.get("v1", "head")).toBe("second");
  await engines[1]!.state.write("v1", new Map());
  await settle();
  // A long upload of the sync that has ended is over.
  await expect(remember("late")).rejects.toThrow("ended");
  await settle();
  // The late write has neither changed the records of the running sync nor made it begin anew.
  expect([engines.length, await engines[1]!.state.get("v1", "head")]).toEqual([2, "second"]);

  fs.put(FOLDER_MARK_PATH, backup);
  // The write is refused instead of being added to records that no longer fit the folder, and the
  // runner takes the folder again under a new id.
  await expect(engines[1]!.state.write("v1", new Map([["head", "third"]]))).rejects.toThrow("begins anew");
  await settle();
  expect(engines.map(({ deviceId }) => deviceId)).toEqual(["records-1", "records-1", "records-2"]);
  expect(await engines[2]!.state.get("v1", "head")).toBeUndefined();
  await engines[2]!.state.write("v1", new Map([["head", "compared"]]));
  // Sync may begin anew before somebody has answered.
  expect(await Promise.all(engines.slice(1).map((engine) => engine.askForLeftovers(["a.md"])))).toEqual([
    "keep",
    "keep",
  ]);
  // Both engines asked about the same file while the first question was still open, so the person
  // sees it once and both get that answer.
  expect(askForLeftovers.mock.calls).toEqual([[["a.md"]]]);
});

it("asks about the deleted files of the vault and of a shared folder one after the other, and about each once", async () => {
  const { runner, engines, askForDeletions } = openFolder().openWindow("desk");
  await runner.start();
  const ask = (path: string) => engines[0]!.askForDeletions([path]);
  // All three ask at once. The second finds the open question about the same file and shares its
  // answer; the third is put to the person only after the first is answered.
  const answers = await Promise.all(["a.md", "a.md", "Shared/b.md"].map(ask));
  expect(answers).toEqual(["delete", "delete", "later"]);
  expect(askForDeletions.mock.calls).toEqual([[["a.md"]], [["Shared/b.md"]]]);
  await runner.stop();
});

it("says how the line, the key and the storage are", async () => {
  const { openWindow } = openFolder();
  // Without a key the runner gives up before it tries to own the folder, so the desk below can
  // still become its writer.
  const keyless = openWindow("phone", { hasKey: false });
  await keyless.runner.start();
  expect(keyless.runner.status()).toMatchObject({ kind: "idle", reason: "missing-key" });

  const { runner, storage, accept, endLine, engines, progress } = openWindow("desk");
  const kinds: string[] = [];
  // The status also changes when only counts do, so a kind is noted only if it differs from the
  // last one noted.
  runner.onStatusChange(({ kind }) => void (kinds.at(-1) === kind || kinds.push(kind)));
  await runner.start();
  await settle();
  // A failure of the engine goes before the state of the line, which would only say that it is
  // connecting.
  await progress({ startFailure: "The database is damaged." });
  expect(runner.status()).toMatchObject({ kind: "error", error: expect.stringContaining("The database is damaged.") });
  await progress({});
  accept();
  storage({ kind: "temporarily-unavailable", since: 5 });
  await settle();
  expect(runner.status()).toMatchObject({ kind: "storage-unavailable", since: 5 });
  storage({ kind: "available" });
  await settle();
  // The outage ended the first sync along with its line, so the new one has to be accepted again.
  accept();
  // No settling is needed here: a change of the line is shown at once, without the delay that
  // progress has.
  endLine("not_found");
  expect(runner.status()).toMatchObject({ kind: "error", errorCode: "not_found" });
  // One engine from before the outage and one from after it. Being refused by the server doesn't
  // begin a third.
  expect(engines).toHaveLength(2);
  expect(kinds).toEqual([
    ...["initializing", "error", "initializing", "online"],
    ...["storage-unavailable", "initializing", "online", "error"],
  ]);
});
