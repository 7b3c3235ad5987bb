/*
 * Drives the sync controller and the vault flows over an in-memory folder, with a runner that
 * syncs nothing and reports only what it is told to. open() builds a fresh set and hands back the
 * traces that the tests compare: the runners made, the contexts published, the secrets, the calls
 * to the account service and the binding file. A test usually puts a binding into the folder or
 * has a flow write one, then starts the controller. Stopping, disconnecting or changing the
 * account and starting again shows what is remembered.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MemoryStateStore } from "../../platform/test-state-store";
import type { AuthSession } from "../../records/sync/auth-session";
import { SYNC_BINDING_PATH } from "../../records/sync/binding-path";
import type { AskHowToJoin } from "../../records/sync/joining";
import type { SyncStatus } from "../../records/sync/sync-status";
import type { SyncWriteHook } from "../../vault/data-layer/writing/sync-write-hook";
import { SYNC_META_KEY } from "../../vault/startup/device-keys";
import type { VaultStorageConfig } from "../../vault/startup/storage-config";
import { AccountError } from "../account/account-error";
import { wrapVaultKey } from "../account/vault-keys";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { FOLDER_MARK_PATH } from "./folder-records";
import { purgeStateScope } from "./local-state-ids";
import { createSyncController, type SyncControllerDeps } from "./sync-controller";
import type { SyncRunner, SyncRunnerOptions } from "./sync-runner";
import { VaultFlows } from "./vault-flows";

const SERVER = "https://sync.example.org";
/**
 * The key of the device's own note about the folder. It begins with the folderKey that open()
 * passes on, so the two must be changed together.
 */
const META = `folder ${SYNC_META_KEY}`;

/**
 * Keeps one listener and one status. Starting reports "online" with a single handwriting conflict,
 * which the last test relies on; stopping only clears isRunning and reports nothing.
 */
class Runner implements SyncRunner {
  isRunning = false;
  current: SyncStatus = { kind: "idle" };
  readonly review = null;
  readonly trash = null;
  readonly writes = { beginLocalWrite: vi.fn(), commitLocalWrite: vi.fn(), abortLocalWrite: vi.fn() };
  /**
   * Does nothing until a listener is set, so that show() can be called before.
   */
  private tell = (_status: SyncStatus) => {};
  constructor(readonly options: SyncRunnerOptions) {}
  async start() {
    this.isRunning = true;
    this.show({ kind: "online", conflicts: [{ path: "drawn.ink.json" }] });
  }
  async stop() {
    this.isRunning = false;
  }
  status = () => this.current;
  onStatusChange(listener: (status: SyncStatus) => void) {
    this.tell = listener;
    return () => {};
  }
  show(status: SyncStatus) {
    this.current = status;
    this.tell(status);
  }
  async suspendForAppBackground() {}
  async resumeFromAppBackground() {}
  async flushLiveDocs() {}
  async claimVaultLock() {}
  async dismissRewriteWarning() {}
  async retryQuarantinedRevision() {}
  async dismissQuarantinedRevision() {}
  async retryUploads() {}
}

/**
 * A test passes its own state store when two folders are to share the records of one device, and a
 * null user when nobody is signed in.
 */
function open(
  files: Readonly<Record<string, string>> = {},
  { user = "ada" as string | null, state = new MemorySyncStateStore(), usedElsewhere = [] as readonly string[] } = {},
) {
  const fs = new MemoryVaultFs(files);
  const runners: Runner[] = [];
  const contexts: unknown[] = [];
  const secrets = new Map<string, Uint8Array>();
  const vaults = [{ vaultId: "v1", name: "Personal", createdAt: 1 }];
  const calls: string[] = [];
  // Read anew by each getSession call, so signIn can change who is signed in while the controller
  // runs.
  let account = user;
  let accountChanged = () => {};
  let hook: SyncWriteHook | null = null;
  const device = new MemoryStateStore();
  // The device knows the folder as v1 from the beginning. Tests about a folder that is new to the
  // device delete this entry first.
  device.values.set(META, { vaultId: "v1", serverUrl: SERVER, vaultName: "Personal" });
  const input = { isHeld: false };
  // The cast at the end hides what is left out. A controller that begins to use another dependency
  // fails when the test runs, not when it is compiled.
  const deps = {
    storage: { fs } as unknown as VaultStorageConfig,
    data: { attachSyncClient: (next: SyncWriteHook | null) => (hook = next) },
    state,
    secrets: {
      get: async (key: string) => secrets.get(key)?.slice() ?? null,
      put: async (key: string, bytes: Uint8Array) => void secrets.set(key, bytes.slice()),
      delete: async (key: string) => void secrets.delete(key),
    },
    session: {
      getSession: async () => account && ({ userId: account } as AuthSession),
      withSession: (call: (token: string) => unknown) => call("token"),
      onChange: (listener: () => void) => {
        accountChanged = listener;
        return () => {};
      },
    },
    client: {
      listVaults: async () => vaults,
      createVault: async (_token: string, vault: { vaultId: string; name: string }) => {
        calls.push(`create ${vault.name}`);
        // The list is extended in place, so that listVaults names the new vault from then on.
        vaults.push({ ...vault, createdAt: 2 });
      },
    },
    network: {},
    device,
    folderKey: "folder",
    createRunner: (options: SyncRunnerOptions) => {
      // Every runner is kept, also a replaced one. The length of the list thus tells whether the
      // controller made a new runner or started the old one again.
      runners.push(new Runner(options));
      return runners.at(-1)!;
    },
    isUsedElsewhere: async (vaultId: string) => usedElsewhere.includes(vaultId),
    publishWorkspace: (context: unknown) => void contexts.push(context),
    holdInput: async () => {
      input.isHeld = true;
      return {
        resume: async () => {
          input.isHeld = false;
        },
      };
    },
  } as unknown as SyncControllerDeps;
  const controller = createSyncController(deps, SERVER);
  // The derived key depends only on the passphrase's length: "correct horse battery" gives 32
  // bytes of 21, "seven quiet lamps" 32 bytes of 17. Passphrases of equal length would give the
  // same key, so a test that needs two must choose different lengths.
  const derive = async ({ password }: { readonly password: string }) => new Uint8Array(32).fill(password.length);
  const askHowToJoin = vi.fn<AskHowToJoin>(async () => "together");
  const flows = new VaultFlows(controller, derive, askHowToJoin);
  return {
    ...{ controller, flows, askHowToJoin, derive, fs, runners, contexts, secrets, calls, device, input },
    // A function, because the controller attaches and detaches hooks later; a plain property would
    // keep the value from the time of return.
    hook: () => hook,
    binding: async () => JSON.parse(new TextDecoder().decode(await fs.read(SYNC_BINDING_PATH))),
    async signIn(next: string | null) {
      account = next;
      accountChanged();
      // The listener returns before the controller has dealt with the change. This waits first
      // until it has taken note of the account, then for the work that follows from it. Both
      // fields are read by name through Reflect, so renaming them breaks this helper without a
      // type error.
      await vi.waitFor(() => expect(Reflect.get(controller, "account")).toBe(next));
      await Reflect.get(controller, "followingAccount");
    },
  };
}

/**
 * The given fields come last and so win over the defaults, which describe an active binding of the
 * user who is signed in by default.
 */
const binding = (fields: object = {}) =>
  JSON.stringify({
    ...{ version: 1, kind: "personal", vaultId: "v1", serverUrl: SERVER, createdAt: "2026-01-01", active: true },
    ...{ localStateId: "here", accountUserId: "ada" },
    ...fields,
  });

it("leaves a folder without an account alone", async () => {
  const { controller, runners, contexts, fs, calls } = open({}, { user: null });
  await controller.start();
  expect([controller.workspaceStatus(), runners, contexts.at(-1), calls]).toEqual([
    { kind: "personal" },
    [],
    { kind: "personal" },
    [],
  ]);
  // Starting without an account leaves no trace in the folder, not even the app's own directory.
  expect(await fs.stat(".quimbel")).toBeNull();
  await expect(controller.encryptVaultSecret(new Uint8Array(), new Uint8Array())).rejects.toThrow(
    "No synced vault is active",
  );
});

// Each row has the file's text, the code in the status and the reason in the context. The two
// don't map one to one: a binding that contains a share key has a code of its own, but the same
// reason as a malformed one.
it.each([
  ["{", "malformed", "malformed-binding"],
  ["{}", "malformed", "malformed-binding"],
  ['{"version":1}', "malformed", "malformed-binding"],
  ['{"version":2,"kind":"personal"}', "future-version", "future-binding"],
  ['{"version":0,"kind":"personal"}', "old-version", "old-binding"],
  ['{"version":1,"kind":"other"}', "unsupported-kind", "unsupported-binding"],
  [binding({ serverUrl: "http://example.org" }), "malformed", "malformed-binding"],
  [binding({ kind: "shared-workspace", shareKey: "a" }), "forbidden-secret", "malformed-binding"],
])("lets a folder only be looked at while its binding is %s, until it is disconnected", async (text, code, reason) => {
  const { controller, contexts, fs } = open({ [SYNC_BINDING_PATH]: text });
  await controller.start();
  expect(controller.workspaceStatus()).toEqual({ kind: "binding-error", code });
  expect(contexts.at(-1)).toEqual({ kind: "unavailable", reason });
  await controller.disconnect();
  // An unreadable binding is deleted on disconnecting, so the next start finds an ordinary folder.
  // A valid one is kept and only marked inactive, as a later test shows.
  expect([contexts.at(-1), await fs.stat(SYNC_BINDING_PATH)]).toEqual([{ kind: "personal" }, null]);
  await controller.start();
  expect(controller.workspaceStatus()).toEqual({ kind: "personal" });
});

it("lets a folder only be read while another window has it, and knows its new records", async () => {
  const { controller, contexts, runners, binding: stored, flows } = open();
  await flows.createVault("correct horse battery");
  const [runner] = runners;
  // The label of the window that holds the folder becomes editedIn in the context, and goes again
  // as soon as this one is online.
  runner!.show({ kind: "observer", ownerId: "1", ownerLabel: "Laptop" });
  expect(contexts.at(-1)).toEqual({ kind: "personal", editedIn: "Laptop" });
  runner!.show({ kind: "online" });
  expect(contexts.at(-1)).toEqual({ kind: "personal" });
  const localStateId = await runner!.options.takeNewLocalStateId();
  // By the time the runner gets its new id, the binding on disk already holds it, so the next
  // start looks for the same records.
  expect(await stored()).toMatchObject({ localStateId, active: true });
  await controller.stop();
  await controller.start();
  // The changed id is the folder's own, so the restart needs no second runner.
  expect(runners).toHaveLength(1);
});

it("makes a vault of the folder, and starts with it the next time", async () => {
  const first = open();
  const { vaultId } = await first.flows.createVault("correct horse battery", "Home");
  expect(first.calls).toEqual(["create Home"]);
  expect(await first.binding()).toMatchObject({ vaultId, serverUrl: SERVER, active: true, accountUserId: "ada" });
  expect(first.device.values.get(META)).toMatchObject({ vaultId, vaultName: "Home" });
  expect([first.runners.length, first.runners[0]!.isRunning]).toEqual([1, true]);
  // An active vault keeps others out, whether one is to be made or an existing one to be
  // connected. The second refusal names the vault that was asked for.
  await expect(first.flows.createVault("correct horse battery")).rejects.toThrow("another vault already");
  await expect(first.flows.assertCanConnectVault("v1")).rejects.toMatchObject({ requestedVaultId: "v1" });

  await first.controller.stop();
  await first.controller.start();
  expect([first.runners.length, first.runners[0]!.isRunning]).toEqual([1, true]);
  const context = new TextEncoder().encode("ai-key");
  // The context is given for sealing and for opening alike, and here it is the same both times.
  const sealed = await first.controller.encryptVaultSecret(context, new TextEncoder().encode("secret"));
  expect(new TextDecoder().decode(await first.controller.decryptVaultSecret(context, sealed))).toBe("secret");

  await first.controller.disconnect();
  // Starting after a disconnect must not bring the vault back: the binding is still there but
  // inactive, and the key is gone.
  await first.controller.start();
  expect([first.runners[0]!.isRunning, first.secrets.size, first.controller.currentVaultId()]).toEqual([
    false,
    0,
    null,
  ]);
  expect(await first.binding()).toMatchObject({ vaultId, active: false });
});

it.each([
  ["together", true],
  ["new-vault", false],
  ["not-now", false],
] as const)(
  "says what is on both sides before a folder joins a vault, and does as its owner wants: %s",
  async (answer, joins) => {
    const { flows, askHowToJoin, controller, derive, runners, secrets } = open({ "New.md": "a", "Mine.md": "b" });
    // Wrapped with the same passphrase and the same derivation that the flow uses below, or the
    // flow couldn't unwrap the key.
    const wrapping = await wrapVaultKey(new Uint8Array(32), "v1", "correct horse battery", derive);
    // Adds to the client object that the controller already holds the two calls that only joining
    // needs.
    Object.assign(controller.deps.client, {
      getVaultWrapping: async () => wrapping,
      listVaultPaths: async () => [".quimbel/tags.json", "Others.md", "new.md", "Work/Plan.md"],
    });
    askHowToJoin.mockResolvedValue(answer);
    expect(await flows.connectVault("v1", "correct horse battery", "Personal")).toBe(answer);
    // There are two files here. Of the four paths there, the one in .quimbel isn't counted, which
    // leaves three. New.md and new.md count as the same name, so upper and lower case make no
    // difference.
    expect(askHowToJoin.mock.calls).toEqual([[{ vaultName: "Personal", here: 2, there: 3, sameNames: 1 }]]);
    // Whoever has thought better of it leaves no key here either.
    expect([runners.length, secrets.size]).toEqual(joins ? [1, 1] : [0, 0]);
  },
);

it("makes one vault of the folder, also when the answers of the first tries got lost", async () => {
  const { flows, controller, runners } = open();
  const { client } = controller.deps;
  const made = new Set<string>();
  // The vault is made before the call fails, as when only the answer gets lost. A second try with
  // the same id is then told that the vault exists.
  const createVault = vi.spyOn(client, "createVault").mockImplementation(async (_, { vaultId }) => {
    if (made.has(vaultId)) throw new AccountError("AccountConflictError", "vault_exists");
    made.add(vaultId);
    throw new AccountError("AccountTransportError", "timeout");
  });
  client.replaceVaultWrapping = async () => null;
  await expect(flows.createVault("correct horse battery", "Home")).rejects.toMatchObject({ code: "timeout" });
  const { vaultId } = await flows.createVault("seven quiet lamps", "Home");
  // The second try used the id of the first, even with another passphrase, so the server holds one
  // vault and one runner was made.
  expect([[...made], runners.length]).toEqual([[vaultId], 1]);

  // Whoever has used it since wants another one.
  await controller.disconnect();
  // Replaces the failing behaviour above. From here on a new vault is made at the first try.
  createVault.mockResolvedValue(null);
  expect((await flows.createVault("correct horse battery", "Home")).vaultId).not.toBe(vaultId);
});

it("calls the vault by the name that another device has given it", async () => {
  const { controller, device } = open({ [SYNC_BINDING_PATH]: binding() });
  device.values.set(META, { vaultId: "v1", serverUrl: SERVER, vaultName: "Old" });
  await controller.start();
  // The name comes from the account's list of vaults, where v1 is "Personal". It may arrive after
  // start() has returned, so this waits for it.
  await vi.waitFor(() => expect(controller.syncMeta()?.vaultName).toBe("Personal"));
  expect(device.values.get(META)).toMatchObject({ vaultName: "Personal" });
});

it("says so when the folder can't remember its vault", async () => {
  const { flows, fs, runners } = open();
  vi.spyOn(fs, "write").mockRejectedValue(new Error("disk full"));
  // The error reaches the caller, and no runner is made for a vault that the folder couldn't note
  // down.
  await expect(flows.createVault("correct horse battery")).rejects.toThrow("disk full");
  expect(runners).toEqual([]);
});

it("says why sync can't start, rather than that it is off", async () => {
  const { controller, device } = open({ [SYNC_BINDING_PATH]: binding() });
  const damaged = vi.spyOn(device, "get").mockRejectedValue(new Error("The database is damaged."));
  await expect(controller.start()).rejects.toThrow("damaged");
  // The failure is thrown to the caller and also stays in the status, where it can still be read
  // afterwards.
  expect(controller.status()).toMatchObject({ kind: "error", error: expect.stringContaining("database is damaged") });
  damaged.mockRestore();
  // The same controller can be started again once the device store can be read, and the error then
  // goes away.
  await controller.start();
  expect(controller.status().kind).not.toBe("error");
});

it("says and begins nothing any more once another folder or server took its place", async () => {
  for (const isFailing of [true, false]) {
    const { controller, device, runners } = open({ [SYNC_BINDING_PATH]: binding() });
    // Assigned inside the promise's executor, which runs at once, so it is set before anything
    // below uses it.
    let end!: (how: Promise<void>) => void;
    const reading = new Promise<void>((resolve) => {
      end = resolve;
    });
    // Taken before the spy is installed. Looked up inside the mock, it would find the mock itself
    // and call it without end.
    const read = device.get.bind(device);
    const asked = vi.spyOn(device, "get").mockImplementation((...key) => reading.then(() => read(...key)));
    const starting = controller.start().catch(() => {});
    // The controller must be in the middle of reading when it is disposed of. Disposing earlier
    // would test a start that had not got this far.
    await vi.waitFor(() => expect(asked).toHaveBeenCalled());
    await controller.dispose();
    // Resolving with a rejected promise makes the reading fail, so the one function serves both
    // rounds.
    end(isFailing ? Promise.reject(new Error("The folder was closed.")) : Promise.resolve());
    await starting;
    expect([controller.status().kind, runners]).toEqual(["idle", []]);
  }
});

it("rests while nobody is signed in, and holds what is typed for somebody else's vault", async () => {
  const { controller, runners, signIn, input } = open({ [SYNC_BINDING_PATH]: binding() });
  await controller.start();
  await signIn(null);
  expect([runners[0]!.isRunning, controller.status()]).toMatchObject([false, { reason: "signed-out" }]);
  await signIn("ada");
  // The same person coming back gets the same runner, started again.
  expect([runners.length, runners[0]!.isRunning]).toEqual([1, true]);
  await signIn("eve");
  expect(controller.workspaceStatus()).toEqual({ kind: "vault-account-mismatch", vaultId: "v1" });
  // Another account stops the runner and holds the input as well, so that nothing typed now goes
  // into somebody else's vault. Being signed out doesn't show as a mismatch.
  expect([runners[0]!.isRunning, input.isHeld]).toEqual([false, true]);
  await signIn("ada");
  // After the mismatch a second runner is made instead of the first being started again, and the
  // input is let go.
  expect([runners[1]!.isRunning, input.isHeld, controller.workspaceStatus().kind]).toEqual([true, false, "personal"]);
});

it("asks for the passphrase before a folder syncs that brought its binding along", async () => {
  const files = { [SYNC_BINDING_PATH]: binding({ accountUserId: "mallory" }) };
  const { controller, runners, device, flows, secrets } = open(files);
  secrets.set("vault-key:v1", new Uint8Array(32));
  device.values.delete(META);
  await controller.start();
  // The key for v1 lies in the secrets, and still no runner is made: the device has no note of
  // this folder, and its binding names another account.
  expect([runners.length, controller.status()]).toMatchObject([0, { reason: "missing-key" }]);
  expect(controller.workspaceStatus()).toEqual({ kind: "personal" });
  await flows.assertCanConnectVault("v1");
  await controller.bindAndStart("v1", "Personal");
  // The id "here" came along with the folder, so the records get a new one when the owner connects
  // the vault.
  expect(runners[0]).toMatchObject({ isRunning: true, options: { localStateId: expect.not.stringMatching(/^here$/) } });
});

it("leaves the folder its key from which another one was copied that syncs no longer", async () => {
  const { controller, secrets, binding: stored } = open({ [SYNC_BINDING_PATH]: binding() }, { usedElsewhere: ["v1"] });
  secrets.set("vault-key:v1", new Uint8Array(32));
  await controller.start();
  await controller.disconnect();
  // Another folder uses v1 too and needs the key, so it stays. Without such a folder,
  // disconnecting removes it, as the test of making a vault shows.
  expect([secrets.has("vault-key:v1"), await stored()]).toMatchObject([true, { active: false }]);
});

it("goes on with a folder that the device knows under another key than before", async () => {
  const state = new MemorySyncStateStore();
  // The mark recorded under "here" equals the one in the folder's mark file. This shows that the
  // records belong to this folder even without the device's note, so the id is kept.
  await state.write("here", new Map([["folder-marks", ["mark"]]]));
  const { controller, runners, device } = open(
    { [SYNC_BINDING_PATH]: binding(), [FOLDER_MARK_PATH]: "mark" },
    { state },
  );
  device.values.delete(META);
  await controller.start();
  expect(runners[0]).toMatchObject({ isRunning: true, options: { localStateId: "here" } });
});

it("keeps records of its own for a folder that came from another device", async () => {
  const state = new MemorySyncStateStore();
  // The device has records under "here" but none under "elsewhere", which is how it tells its own
  // id from one that was copied along.
  await state.write("here", new Map([["head:a.md", {}]]));
  const files = { [SYNC_BINDING_PATH]: binding() };
  const idIn = async (folder: Readonly<Record<string, string>>) => {
    const { controller, runners } = open(folder, { state });
    await controller.start();
    return runners[0]!.options.localStateId;
  };
  expect(await idIn(files)).toBe("here");
  const copied = { [SYNC_BINDING_PATH]: binding({ localStateId: "elsewhere" }) };
  const own = await idIn(copied);
  expect(own).not.toBe("elsewhere");
  // Each call opens a new folder and device store, and the binding again says "elsewhere". Only
  // the state store is shared, and the id must still come out the same, or each start would begin
  // with empty records.
  expect(await idIn(copied)).toBe(own);

  await state.write("many", new Map(Array.from({ length: 120 }, (_, at) => [`k${at}`, at])));
  // Installed after the 120 records are written, so that only the writes of the purge are counted:
  // 50, 50 and the remaining 20.
  const write = vi.spyOn(state, "write");
  expect(await purgeStateScope(state, "many", { pause: async () => {} })).toBe(120);
  expect(write.mock.calls.map(([, keys]) => keys.size)).toEqual([50, 50, 20]);
  expect(await state.get("many", "k0")).toBeUndefined();
});

it("tells handwriting of its conflicts, and of all files as long as nobody knows", async () => {
  const { controller, runners, hook } = open({ [SYNC_BINDING_PATH]: binding() });
  await controller.start();
  // Asks about a file that is in conflict and one that isn't. The hook is looked up each time, as
  // it may have changed.
  const told = () => [hook()?.hasInkConflict?.("drawn.ink.json"), hook()?.hasInkConflict?.("other.ink.json")];
  expect(told()).toEqual([true, false]);
  runners[0]!.show({ kind: "error", error: "The disk with this vault is full." });
  // An error says nothing about conflicts, so the last known list goes on counting.
  expect(told()).toEqual([true, false]);
  runners[0]!.show({ kind: "scanning", scanned: 1 });
  // During a scan the list isn't known, and any file may be in conflict; the answer is yes for
  // both.
  expect([told(), hook()?.inkConflictsKnown]).toEqual([[true, true], false]);
  runners[0]!.show({ kind: "idle", reason: "missing-key" });
  // Without a key nothing syncs, so it is known that there are no conflicts, and the old list no
  // longer counts.
  expect([told(), hook()?.inkConflictsKnown]).toEqual([[false, false], true]);
  await controller.stop();
  expect(hook()).toBeNull();
});
