/*
 * Tests editing sessions from the pen to the note's file, with a vault on a test file system and a
 * recovery store in a fake IndexedDB. Most tests open a page, write strokes through a session,
 * disturb something (a restart, a move, another writer, a full disk) and then compare the
 * session's state with what the file holds. A restart is played by opening a new vault on the
 * restarted file system under the same device name, which leads back to the same recovery store.
 * The helpers at the top share global state, which is reset after each test.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, it, vi } from "vitest";
import { encodeInkDocument } from "../../records/ink/ink-document";
import { inkId, inkRequest, openInkVault, readReadyInk } from "../../vault/data-layer/ink/test-ink";
import type { TestVault } from "../../vault/data-layer/test-vault";
import { PERSONAL_WORKSPACE } from "../../vault/data-layer/workspace/workspace-context";
import { createSharedWorkspacePolicy } from "../../vault/data-layer/workspace/workspace-policies";
import { installActiveDataLayer, setActiveWorkspaceContext } from "../../vault/data-layer/workspace-scope";
import type { InkEditingSession, InkSessionState } from "../contracts/session";
import { createRecoveryStore } from "../recovery/recovery-store";
import { createInkAcquisition } from "./acquisition";
import { TEST_ENGINE, withParagraphs } from "./test-engine";

/**
 * The mock of the toast module is moved above the imports, so the function it hands out must be
 * hoisted too, or it wouldn't exist yet.
 */
const showToast = vi.hoisted(() => vi.fn(() => () => {}));
vi.mock("../../kit/toast", () => ({ showToast }));

const ID = inkId(1);

/**
 * Counts up through the whole run, because the fake database is shared by the tests: a name used
 * twice would bring back ink from an earlier one.
 */
let vaults = 0;

/** Each test has a device of its own. `whileForgetting` runs while that forgets what the file has. */
function openAcquisition(device: string, whileForgetting = () => {}) {
  let ids = 0;
  let hide = () => {};
  const acquisition = createInkAcquisition({
    engine: TEST_ENGINE,
    createRecovery(options) {
      const store = createRecoveryStore({ ...options, key: device, checkRun() {} });
      // Bound before the method is replaced on the same object. Called through the store later, it
      // would end up in its own replacement without end.
      const forget = store.acknowledge.bind(store);
      return Object.assign(store, {
        acknowledge: (...known: Parameters<typeof forget>) => {
          whileForgetting();
          return forget(...known);
        },
      });
    },
    allocateCheckpointId: () => `${device}-${++ids}`,
    watchBackground(listener) {
      // Keeps the listener so that a test can send the window out of sight whenever it likes.
      hide = listener;
      return () => {};
    },
    followDocument: () => () => {},
  });
  // Wrapped, since `hide` may get its listener only after this returns. Handing out the variable
  // itself would fix the empty function.
  return { acquisition, hide: () => hide() };
}

/**
 * Without a vault it makes one with a fresh page in it. A vault that is passed in must already
 * have the page, and a device that is passed in brings its recovery store along.
 */
async function openPage(vault?: TestVault, device = `device-${++vaults}`, whileForgetting?: () => void) {
  const open = vault ?? (await openInkVault());
  if (!vault) await open.data.createInk(inkRequest());
  installActiveDataLayer(open.data);
  const { acquisition, hide } = openAcquisition(device, whileForgetting);
  const identity = acquisition.capture(ID);
  return { vault: open, device, acquisition, hide, identity, session: await acquisition.acquire(identity) };
}

// Spies on the console and on IndexedDB, the active data layer and the workspace context all
// outlive a test, and would change the next one.
afterEach(() => {
  vi.restoreAllMocks();
  installActiveDataLayer(null);
  setActiveWorkspaceContext(PERSONAL_WORKSPACE);
});

/**
 * Writes a whole gesture with a single sample. The id of the gesture it returns is also the one
 * under which the stroke's paragraph is found in the sheet.
 */
function write(session: InkEditingSession): string {
  const token = session.takeInput();
  session.beginStroke(token, { styleId: "pen", intent: "write", channels: "xypt" });
  session.appendStroke(token, [{ x: 1, y: 1, pressure: 0.5, timeMs: 0 }]);
  session.endGesture(token);
  return session.state().lastGestureId!;
}

/**
 * "p" is the paragraph that the page starts with, so what is left was added by the test.
 */
const strokesOf = ({ sheet }: Pick<InkSessionState, "sheet">) =>
  Object.keys(sheet.paragraphs).filter((id) => id !== "p");

function whenState(session: InkEditingSession, test: (state: InkSessionState) => boolean): Promise<InkSessionState> {
  return new Promise((resolve) => {
    const look = (state: InkSessionState) => {
      if (!test(state)) return;
      leave();
      resolve(state);
    };
    const leave = session.subscribe(look);
    // The present state counts as well. Without this look, a session that already fits would leave
    // the promise waiting for a change that may never come.
    queueMicrotask(() => look(session.state()));
  });
}

it("saves strokes into the note's file, and shows them to every editor of the page", async () => {
  const { vault, session, acquisition, identity } = await openPage();
  const second = await acquisition.acquire(identity);
  const stroke = write(session);
  expect(strokesOf(second.state())).toEqual([stroke]);
  // Right after the pen is lifted, the stroke is neither in the file nor on the device.
  expect(session.state()).toMatchObject({ status: "pending", isSafe: false, canUndo: true });
  expect(await session.flush()).toMatchObject({ status: "saved", isSafe: true });
  expect(strokesOf(await readReadyInk(vault))).toEqual([stroke]);
  // The second editor takes back what the first one wrote, and below the first redoes it: both
  // work on one history.
  second.undo(second.takeInput());
  await second.flush();
  expect(strokesOf(await readReadyInk(vault))).toEqual([]);
  session.redo(session.takeInput());
  session.release();
  // The redo isn't flushed before the first editor leaves. The page has to stay open as long as
  // the second one holds it.
  expect(acquisition.peek(identity)).not.toBeNull();
  second.release();
  // Whoever opens the page again waits for what is still being saved.
  const later = await acquisition.acquire(identity);
  expect(later.state()).toMatchObject({ status: "saved" });
  expect(strokesOf(await readReadyInk(vault))).toEqual([stroke]);
});

it("gives a stroke back that was finished before the application was killed, and saves it", async () => {
  const { vault, session, device } = await openPage();
  // Safe while still pending means that the stroke is stored on the device but not yet in the
  // file, which is the moment to kill the application.
  const safe = whenState(session, ({ isSafe, status }) => isSafe && status === "pending");
  const stroke = write(session);
  await safe;
  const later = await openInkVault(vault.fs.restart());
  const next = await openPage(later, device);
  expect(strokesOf(next.session.state())).toEqual([stroke]);
  // The file is still without the stroke, so the one that the session shows can only come from the
  // recovery store.
  expect(strokesOf(await readReadyInk(later))).toEqual([]);
  await next.session.flush();
  expect(strokesOf(await readReadyInk(later))).toEqual([stroke]);
});

it("keeps a stroke on the device that is finished while the ones before are forgotten there", async () => {
  let late = "";
  const { vault, session, device } = await openPage(undefined, undefined, () => {
    // The hook runs each time something is forgotten, also for the late stroke. Assigning only
    // once keeps it from writing a new stroke every time.
    late ||= write(session);
  });
  write(session);
  await session.flush();
  await whenState(session, ({ isSafe }) => isSafe);
  const next = await openPage(await openInkVault(vault.fs.restart()), device);
  // Only the late stroke matters here. The first one was saved by the flush and may be there as
  // well.
  expect(strokesOf(next.session.state())).toContain(late);
});

it("keeps a stroke whose pen is still down when the window goes out of sight", async () => {
  const { vault, session, device, hide, acquisition } = await openPage();
  const token = session.takeInput();
  session.beginStroke(token, { styleId: "pen", intent: "write", channels: "xypt" });
  session.appendStroke(token, [{ x: 1, y: 1, pressure: 0.5, timeMs: 0 }]);
  // The gesture is never ended, so the stroke has to be kept from what the pen has drawn so far.
  hide();
  await acquisition.checkpointAll();
  const next = await openPage(await openInkVault(vault.fs.restart()), device);
  // No id was read for the unfinished stroke, so only the count is compared.
  expect(strokesOf(next.session.state())).toHaveLength(1);
});

it("joins what others write with what is being written here", async () => {
  const { vault, session } = await openPage();
  // Built from the page as it was before the stroke, so that neither side knows of the other's
  // change.
  const theirs = withParagraphs((await readReadyInk(vault)).sheet, { q: { id: "q", orderKey: "C", indent: 0 } });
  const stroke = write(session);
  // Put into the file behind the session's back and before the flush, which therefore has to join
  // the two.
  vault.fs.put("Ink.ink.json", encodeInkDocument(theirs));
  await session.flush();
  expect(strokesOf(session.state()).sort()).toEqual([stroke, "q"].sort());
  expect(strokesOf(await readReadyInk(vault)).sort()).toEqual([stroke, "q"].sort());
});

it("goes on with a page whose note is renamed or moved, alone or with its folder", async () => {
  const { vault, session } = await openPage();
  const { data } = vault;
  const strokes: string[] = [];
  const changes = [
    () => data.rename(ID, "Sketch"),
    () => data.moveFile(ID, "Pages"),
    () => data.renameFolder("Pages", "Old"),
  ];
  // Functions, so that each change starts only when its turn comes. The last one relies on the
  // folder that the second has filled.
  for (const change of changes) {
    // One is on its way into the file, and one comes as the files move.
    strokes.push(write(session));
    // Not awaited yet: the next stroke has to be written while the files are moving.
    const isChanged = change();
    strokes.push(write(session));
    await isChanged;
    // The session may be read-only for a while as the file moves, and a flush should come only
    // after that.
    await whenState(session, ({ status }) => status !== "read-only");
    expect(await session.flush()).toMatchObject({ status: "saved" });
    // Strokes add up over the rounds, so two, four and then six are expected. None may get lost in
    // an earlier move.
    expect(strokesOf(await readReadyInk(vault)).sort()).toEqual([...strokes].sort());
  }
});

it("shows what another window writes, and takes over once that has closed", async () => {
  const first = await openInkVault();
  await first.data.createInk(inkRequest());
  // Both vaults work on the same files, and the first already holds the right to write.
  const second = await openInkVault(first.fs);
  const { session } = await openPage(second);
  expect(session.state()).toMatchObject({ status: "read-only", reason: "writer-unavailable" });
  const { sheet, revision: expectedRevision, lifecycleRevision: expectedLifecycleRevision } = await readReadyInk(first);
  const edit = withParagraphs(sheet, { q: { id: "q", orderKey: "C", indent: 0 } });
  await first.data.commitInk(ID, { expectedRevision, expectedLifecycleRevision, sheet: edit });
  // The second vault is told of the change by hand, and shows it without becoming able to write.
  second.data.index.notifyVaultFileChanged("Ink.ink.json");
  expect(await whenState(session, (state) => strokesOf(state).includes("q"))).toMatchObject({ status: "read-only" });
  // Giving up the right isn't enough: the second vault has to prepare for editing before its
  // session leaves the read-only state.
  await first.data.deps.inkWriteOwner!.authority.revoke();
  await second.data.captureInkEditor(ID).prepareEditing();
  await whenState(session, ({ status }) => status === "saved");
});

async function openConflict() {
  const page = await openPage();
  const { sheet } = await readReadyInk(page.vault);
  // An edit without any operations is enough to give the session something of its own to save,
  // with the sheet left as it was.
  page.session.apply(page.session.takeInput(), []);
  // Both sides start from the same page, and only the line height differs: 180 in the file, 110 in
  // the session.
  const theirs = encodeInkDocument({ ...sheet, page: { ...sheet.page, lineHeight: 180 } });
  page.vault.fs.put("Ink.ink.json", theirs);
  expect(await page.session.flush()).toMatchObject({ status: "conflict", choices: ["keep", "discard"], isSafe: true });
  return page;
}

it("leaves it to the person which of two pages stays, also after a restart", async () => {
  const { vault, device } = await openConflict();
  expect((await readReadyInk(vault)).sheet.page.lineHeight).toBe(180);
  const later = await openInkVault(vault.fs.restart());
  // The file moves before the page is opened again, so the pending ink must be found by the id of
  // the note and not by its path.
  await later.data.moveFile(ID, "Pages");
  const next = await openPage(later, device);
  expect(next.session.state()).toMatchObject({
    status: "conflict",
    conflict: { reasons: [{ code: "pending-review" }] },
  });
  await later.data.moveFile(ID, "Old");
  // The choices may come a little after the move, and keeping the ink needs them.
  await whenState(next.session, ({ choices }) => choices.length === 2);
  expect(await next.session.keepPendingInk()).toMatchObject({ status: "saved", conflict: null });
  // The person's own 110 has replaced the 180 that the file held.
  expect((await readReadyInk(later)).sheet.page.lineHeight).toBe(110);
  expect(await later.versions(ID)).toHaveLength(1);
});

it("goes on with the saved page when the person gives up their own", async () => {
  const { vault, session } = await openConflict();
  const state = await session.discardPendingInk();
  // The undo history goes with the page that was given up, so nothing can bring it back by a step.
  expect(state).toMatchObject({
    status: "saved",
    conflict: null,
    canUndo: false,
    sheet: { page: { lineHeight: 180 } },
  });
  expect((await readReadyInk(vault)).sheet.page.lineHeight).toBe(180);
});

it("goes on while the vault stays open, also when its person signs out", async () => {
  const { vault, session } = await openPage();
  // A new object with the same content: the session has to compare what the context says, not
  // which object it is.
  setActiveWorkspaceContext({ ...PERSONAL_WORKSPACE });
  expect(session.state()).toMatchObject({ status: "saved" });
  const stroke = write(session);
  expect(await session.flush()).toMatchObject({ status: "saved" });
  expect(strokesOf(await readReadyInk(vault))).toEqual([stroke]);
  // A context that is unavailable, in contrast, stops the writing at once, without anything being
  // awaited.
  setActiveWorkspaceContext({ kind: "unavailable", reason: "damaged" });
  expect(session.state()).toMatchObject({ status: "read-only", reason: "authority-lost" });
});

/** A page in a folder that somebody else shares, under its first key. `share` tells what has changed there since. */
async function openSharedPage(role: "editor" | "viewer") {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest({ subdir: "Ours" }));
  const roots = [{ rootScopeId: "r", localMountPath: "Ours" }];
  // Role and generation go into both the context and the policy, so that the two never disagree
  // once a call is through.
  const share = (now: "editor" | "viewer", generation: number) => {
    setActiveWorkspaceContext({
      ...{ kind: "shared-workspace", shareSpaceId: "s", originVaultId: "v", role: now, keyGeneration: generation },
      ...{ controlManifestGeneration: generation, active: true, authorization: "online-confirmed" },
    });
    const policy = { originVaultId: "v", role: now, controlGeneration: generation, roots };
    vault.data.setWorkspacePolicy(createSharedWorkspacePolicy(policy));
  };
  installActiveDataLayer(vault.data);
  // Shared before the page is opened, so that the session starts out with the given role and the
  // first key.
  share(role, 1);
  return { ...(await openPage(vault)), share };
}

it("lets nobody write who may only read the folder, and shows them the page", async () => {
  const { session, share } = await openSharedPage("viewer");
  expect(session.state()).toMatchObject({ status: "read-only", reason: "not-allowed" });
  // The generation stays the same, so the role alone must open the page for writing, and close it
  // again below.
  share("editor", 1);
  await whenState(session, ({ status }) => status === "saved");
  share("viewer", 1);
  await whenState(session, ({ reason }) => reason === "not-allowed");
});

it("goes on in the same page as its shared folder gets a new key", async () => {
  const { vault, session, share } = await openSharedPage("editor");
  const { storageKey } = vault.data.captureInkRecoveryScope();
  const states: string[] = [];
  // Records each status on the way. The final state alone wouldn't show that the page was
  // read-only for a moment.
  session.subscribe(({ status }) => states.push(status));
  const token = session.takeInput();
  session.beginStroke(token, { styleId: "pen", intent: "write", channels: "xypt" });
  session.appendStroke(token, [{ x: 1, y: 1, pressure: 0.5, timeMs: 0 }]);
  // The key changes while the pen is down. The token taken under the old key must still end the
  // gesture.
  share("editor", 2);
  session.endGesture(token);
  const strokes = [session.state().lastGestureId, write(session)];
  expect(await session.flush()).toMatchObject({ status: "saved" });
  expect(strokesOf(await readReadyInk(vault))).toEqual(strokes);
  expect(states).not.toContain("read-only");
  // What a crash leaves is found under the next key, too.
  expect(vault.data.captureInkRecoveryScope().storageKey).toBe(storageKey);
});

it("lets nobody write while sync holds two versions of the page", async () => {
  const { vault, session } = await openPage();
  // Read anew at each question, so replacing the list is enough to end the conflict.
  let conflicted = ["Ink.ink.json"];
  let tell = () => {};
  const record = async () => ({ id: "", path: "", bytes: null, contentHash: null, source: "", expiresAt: 0 });
  vault.data.attachSyncClient({
    beginLocalWrite: record,
    commitLocalWrite: async () => {},
    abortLocalWrite: async () => {},
    hasInkConflict: (path) => conflicted.includes(path),
    onInkConflictChange(listener) {
      tell = listener;
      return () => {};
    },
  });
  // Attaching the client is enough for the conflict to show. No choices are offered, and keeping
  // the ink is refused, as long as sync holds both versions.
  expect(session.state()).toMatchObject({ status: "conflict", choices: [], conflict: { source: "sync" } });
  await expect(session.keepPendingInk()).rejects.toThrow("sync conflict");
  conflicted = [];
  // Has to come after the list is emptied, since the session asks again when it is told.
  tell();
  expect(session.state()).toMatchObject({ status: "saved", conflict: null });
});

it("says that the vault can't be written, and keeps the ink on the device until it can", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { vault, session, device, acquisition } = await openPage();
  const stroke = write(session);
  // Only the steps that write content fail, so the rest of the vault goes on working.
  vault.fs.beforeStep = ({ operation }) => {
    if (operation === "rawWrite" || operation === "writeNew") throw new Error("The disk is full.");
  };
  const state = await session.flush();
  // Failed and yet safe: the file has nothing, but the device has the stroke.
  expect(state).toMatchObject({ status: "failed", isSafe: true, error: { message: expect.stringContaining("kept") } });
  // Goes through without an error because the stroke is stored on the device. Where it is stored
  // nowhere, as in the test with the full disk, this rejects.
  await acquisition.suspendAll();
  session.release();
  vault.fs.beforeStep = null;
  const next = await openPage(await openInkVault(vault.fs.restart()), device);
  expect(strokesOf(next.session.state())).toEqual([stroke]);
});

it("writes into the note's file also where this device can store nothing", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // In force before the page opens, so the session never gets a database. Being safe then rests on
  // the file alone.
  vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new Error("The database can't be opened.");
  });
  const { vault, session } = await openPage();
  const stroke = write(session);
  expect(await session.flush()).toMatchObject({ status: "saved", isSafe: true });
  expect(strokesOf(await readReadyInk(vault))).toEqual([stroke]);
});

it("keeps ink in the window that a full disk takes nowhere, and saves it once there is room", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { vault, session, acquisition, identity } = await openPage();
  // Set only once the page is open. Together with the failing writes below, it leaves the window
  // as the only place for the stroke.
  const put = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("The disk is full.", "QuotaExceededError");
  });
  let tries = 0;
  vault.fs.beforeStep = ({ operation }) => {
    if (!/write/i.test(operation)) return;
    tries += 1;
    throw new Error("The disk is full.");
  };
  const stroke = write(session);
  const isKept = { status: "failed", isSafe: false, error: { message: expect.stringContaining("while this window") } };
  expect(await session.flush()).toMatchObject(isKept);
  session.release();
  // Who closes the window right after the page.
  await expect(acquisition.suspendAll()).rejects.toThrow("while this window");
  // Although nobody holds the page any more, it isn't let go, since its ink would go with it.
  expect(acquisition.peek(identity)).toMatchObject(isKept);
  expect(showToast).toHaveBeenCalledWith(expect.objectContaining({ message: expect.stringContaining("not saved") }));
  // A second attempt is refused like the first: the ink isn't given up after one warning.
  await expect(acquisition.suspendAll()).rejects.toThrow("while this window");
  // Nothing is tried again and again without a pause.
  const before = tries;
  // Real time has to pass here, so that retries without a pause would show in the count.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(tries - before).toBeLessThan(5);
  put.mockRestore();
  vault.fs.beforeStep = null;
  // Nobody flushes: the page must save itself on a later retry and is let go only then. The long
  // limit leaves room for the pause between retries.
  await vi.waitFor(() => expect(acquisition.peek(identity)).toBeNull(), { timeout: 10_000 });
  expect(strokesOf(await readReadyInk(vault))).toEqual([stroke]);
});

it("refuses samples out of order whole, and a second gesture", async () => {
  const { session } = await openPage();
  const token = session.takeInput();
  session.beginStroke(token, { styleId: "pen", intent: "write", channels: "xypt" });
  const sample = { x: 1, y: 1, pressure: 0.5, timeMs: 5 };
  session.appendStroke(token, [sample]);
  // The sample at 6 would be fine after the one at 5, but 4 goes back in time. Both are refused,
  // which the count of 1 below shows.
  expect(() =>
    session.appendStroke(token, [
      { ...sample, timeMs: 6 },
      { ...sample, timeMs: 4 },
    ]),
  ).toThrow("Invalid ink sample sequence");
  // One call may not bring 1025 samples, and nothing of such a batch is taken either.
  expect(() => session.appendStroke(token, new Array(1025).fill(sample))).toThrow("Ink capture capacity reached");
  expect(session.strokePreview()).toMatchObject({ count: 1 });
  // Even a new token doesn't help while the first gesture is still open.
  expect(() => session.beginGesture(session.takeInput())).toThrow("Ink gesture already active");
});
