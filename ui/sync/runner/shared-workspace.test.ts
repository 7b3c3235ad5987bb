/*
 * Runs the controller of a shared folder against an in-memory server, with one person who owns the
 * share and another whose device is under test. openWorkspace puts both on the same core, so what
 * the owner does there, such as removing the member or changing the key, reaches the controller as
 * it would from a real server. The tests write encrypted files as the owner, start the share, then
 * poll the folder, the status or the published context, because syncing goes on in the background.
 * What was opened is disposed of after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { shareLinesOf } from "../../../dev/test-share-line";
import { openTestWorkspace } from "../../../dev/test-workspace";
import { createTestCore } from "../../../server/test-core";
import { ROOT, TestPerson } from "../../../server/test-shares";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { SharePresenceProvider } from "../../vault/data-layer/operations/sharing";
import type { WorkspacePolicy } from "../../vault/data-layer/workspace/workspace-context";
import type { SyncWriteHook } from "../../vault/data-layer/writing/sync-write-hook";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { createShareFileCodec } from "../share/file-codec";
import { ShareGenerationKeyStore } from "../share/generation-keys";
import { createShareSigningKey } from "../share/generation-signature";
import { RecipientSharingError } from "../share/recipient-sharing-error";
import { listUnsentFiles } from "../share/unsent-files";
import {
  buildSharedWorkspaceMetadata,
  readSharedWorkspaceMetadata,
  saveSharedWorkspaceMetadata,
  sealRootMetadata,
} from "../share/workspace-metadata";
import { establishSharedWorkspaceBinding, readSyncBinding, saveSyncBinding } from "./binding-file";
import { RENAMING_MS } from "./gone-folders";

const SHARE = "share-1";
const SERVER = "https://sync.example.org";
/**
 * The key of generation 1. Tests that change the share's key fill theirs with 6, so that the two
 * generations differ.
 */
const KEY = new Uint8Array(32).fill(5);

// The void matters: Vitest takes a function returned by beforeEach for a cleanup and would call
// it, and a spy is a function.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
const endings: (() => Promise<void>)[] = [];
afterEach(async () => {
  // splice(0) empties the list while handing it over, so that nothing is ended a second time after
  // the next test. The ends run one after another in the order in which they were added.
  for (const end of endings.splice(0)) await end();
});

/**
 * Copies bytes on the way in and out, so that a caller who wipes or changes its array leaves the
 * stored key as it was. A missing key reads as null.
 */
function memorySecrets() {
  const secrets = new Map<string, Uint8Array>();
  return {
    get: async (key: string) => secrets.get(key)?.slice() ?? null,
    put: async (key: string, bytes: Uint8Array) => void secrets.set(key, bytes.slice()),
    delete: async (key: string) => void secrets.delete(key),
  };
}

/** Anna shares "Plans" with Bert, whose device has the key and an empty folder for it. */
async function openWorkspace() {
  const core = createTestCore();
  const [anna, bert] = [new TestPerson(core, "anna"), new TestPerson(core, "bert")] as const;
  // The controller below gets these same secrets. A key that a test puts into the key store for
  // the owner's writing is therefore on the recipient's device as well.
  const secrets = memorySecrets();
  const keys = new ShareGenerationKeyStore(secrets, SHARE);
  await keys.put(1, KEY);
  const root = { shareSpaceId: SHARE, rootScopeId: ROOT, keyGeneration: 1 };
  const signingKey = await createShareSigningKey();
  // Takes the generation as an argument, because a key change has to seal the folder's name again
  // under the new key. That key must be in the store by then.
  const sealRoot = (keyGeneration: number) => sealRootMetadata(keys, { ...root, keyGeneration }, "Plans", signingKey);
  anna.share(SHARE, await sealRoot(1));
  anna.letIn(bert, "editor");
  /** Stores a file as Anna's device does. */
  const write = async (relativePath: string, text: string, keyGeneration = 1) => {
    // No parent here and no base in the request below: each call stores a file as if for the first
    // time. After a key change the tests write their files afresh under the new generation in the
    // same way.
    const place = { ...root, keyGeneration, parentRevId: null, mergeParentRevId: null };
    const codec = await keys.withKey(keyGeneration, (key) => createShareFileCodec(key));
    const bytes = new TextEncoder().encode(text);
    const { encoded } = await codec.encodeShareRevisionWithMeta({ ...place, relativePath, bytes });
    const { pathToken, encryptedContent, encryptedMeta } = encoded;
    // The connection states the generation that the content was encrypted under, so both come from
    // the one argument.
    anna.connect({ keyGeneration }).ask("revision-put", pathToken, {
      ...{ baseRevId: null, mergeParentRevId: null, encryptedContent, encryptedMeta },
    });
  };

  const fs = new MemoryVaultFs();
  // Returned to the tests as well, which spread it and replace only the key generation, the
  // manifest generation or the server address.
  const binding: SharedWorkspaceBinding = {
    ...{ version: 1, kind: "shared-workspace", shareSpaceId: SHARE, originVaultId: "vault-anna", serverUrl: SERVER },
    ...{ localStateId: "records", role: "editor", keyGeneration: 1, active: true, controlManifestGeneration: 1 },
    createdAt: "2026-01-01",
  };
  await establishSharedWorkspaceBinding(fs, binding);
  // Collects what the controller hands to its surroundings. A field is undefined until the first
  // such call, and later calls overwrite it.
  const seen: {
    context?: unknown;
    /** The context in which what was typed was saved last by itself. */
    flushedIn?: unknown;
    policy?: WorkspacePolicy;
    writes?: SyncWriteHook | null;
    presence?: SharePresenceProvider | null;
  } = {};
  // The recipient stays signed in throughout, and onChange never calls its listener, so no test
  // here deals with a change of account.
  const session = {
    getSession: async () => ({ userId: bert.userId }),
    requireValidSession: async () => bert.sessionToken,
    withSession: (call: (token: string) => unknown) => call(bert.sessionToken),
    onChange: () => () => {},
  };
  const state = new MemorySyncStateStore();
  const controller = openTestWorkspace(fs, {
    ...{ secrets, session, network: shareLinesOf(core), state, serverUrl: SERVER },
    data: {
      attachSyncClient(hook: SyncWriteHook | null) {
        seen.writes = hook;
      },
      setSharePresenceProvider(provider: SharePresenceProvider | null) {
        seen.presence = provider;
      },
      setWorkspacePolicy(policy: WorkspacePolicy) {
        seen.policy = policy;
      },
    },
    client: {
      me: async () => ({ email: bert.email }),
      shares: {
        getShareWorkspaceControl: async () => core.shares.control(bert.userId, SHARE),
        getCallerShareWrapping: async () => {
          // Once the share can't be found for this member, the call fails with an error of this
          // name, as for somebody who was removed.
          if (!core.shares.find(bert.userId, SHARE)) throw Object.assign(new Error(), { name: "AccountGoneError" });
          const { member, shareSpace, wrapping } = core.shares.wrapping(bert.userId, SHARE);
          return { ...member, keyState: shareSpace.keyState, wrapping };
        },
      },
    },
    publishWorkspace(context: unknown) {
      seen.context = context;
    },
    flushNotes() {
      // Keeps the context in force at the moment of saving. This shows whether notes were saved
      // before or after the rights to change them were withdrawn.
      seen.flushedIn = seen.context;
    },
  });
  endings.push(() => controller.dispose());
  return { core, anna, bert, fs, state, controller, seen, write, keys, sealRoot, binding };
}

it("opens a folder that holds what somebody shares, and syncs it", async () => {
  const { core, anna, bert, fs, controller, seen, write } = await openWorkspace();
  await write("a.md", "one");
  // Whoever sends somebody such a folder gets at nothing by it.
  await controller.start();
  expect(controller.workspaceStatus()).toMatchObject({ kind: "shared-workspace", state: "unknown-folder" });

  await controller.startSharedWorkspace("Anna's plans");
  // The owner stored the file as a.md. On disk it lies below a folder named after the sealed root
  // name, hence Plans/a.md.
  await expect.poll(() => fs.texts()["Plans/a.md"]).toBe("one");
  expect(controller.workspaceStatus()).toMatchObject({ state: "running", role: "editor" });
  expect(seen.context).toMatchObject({ kind: "shared-workspace", role: "editor", active: true });
  expect(() => seen.policy!.assertCanMutate("Plans/a.md", "update")).not.toThrow();
  expect(() => seen.policy!.assertCanMutate("Other/a.md", "create")).toThrow();
  fs.put("Plans/b.md", "two");
  await controller.flushLiveDocs();
  // Two files are the owner's a.md and the b.md just put here. The server is given path tokens
  // rather than names, so the test only counts.
  await expect.poll(() => Object.keys(anna.connect().files)).toHaveLength(2);

  core.shares.removeMember(anna.userId, SHARE, bert.userId);
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "revoked" });
  // The binding still says editor. sharedContext makes this a viewer and inactive because isOver
  // holds for "revoked".
  expect(seen.context).toMatchObject({ role: "viewer", active: false });
  // The last saving still saw an editor in an active folder, so it came before the lesser context
  // was published. The other way round, the last typed words would have had no permission to be
  // saved.
  expect(seen.flushedIn).toMatchObject({ role: "editor", active: true });
  expect(fs.texts()["Plans/a.md"]).toBe("one");
});

it("tells what of a copy nobody else has, also once its person has left", async () => {
  const { core, anna, bert, fs, state, controller, write } = await openWorkspace();
  for (const name of ["a.md", "b.md", "c.md"]) await write(name, "one");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => Object.keys(fs.texts())).toEqual(expect.arrayContaining(["Plans/a.md", "Plans/c.md"]));
  fs.put("Plans/tool.exe", "never travels");
  fs.put("Plans/d.md", "sent");
  fs.put("Beside.md", "never shared");
  await controller.flushLiveDocs();
  // Four are a.md, b.md, c.md and d.md. Neither tool.exe nor the file beside the shared folder
  // gets there.
  await expect.poll(() => Object.keys(anna.connect().files)).toHaveLength(4);
  core.shares.removeMember(anna.userId, SHARE, bert.userId);
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "revoked" });
  // Changed only after the removal, so the server's version is the older one and this text exists
  // nowhere else.
  fs.put("Plans/b.md", "two");
  const read = await readSyncBinding(fs);
  const binding = read.kind === "binding" && read.binding.kind === "shared-workspace" ? read.binding : null;
  const { roots } = (await readSharedWorkspaceMetadata(fs))!;
  const unsent = await listUnsentFiles(fs, state, binding, roots);
  // One file lies outside the shared folder, one was changed too late and one is of a kind that
  // isn't sent. d.md is missing from the list because it arrived before the removal.
  expect(unsent.toSorted()).toEqual(["Beside.md", "Plans/b.md", "Plans/tool.exe"]);
});

it.each([
  ["while it is closed", true],
  ["while it is open", false],
])("brings back a folder that somebody took off their disk %s, and deletes it for nobody", async (_, isClosed) => {
  // Only setInterval is faked. Real timeouts go on, so whatever waits by them needs no help from
  // the test.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  // Added before openWorkspace adds its own end, so real timers are back by the time the
  // controller is disposed of.
  endings.push(async () => void vi.useRealTimers());
  const { anna, fs, controller, write } = await openWorkspace();
  await write("a.md", "one");
  await write("b.md", "two");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => Object.keys(fs.texts())).toContain("Plans/b.md");
  const { files } = anna.connect();
  // A stopped controller doesn't see the deletion happen and can only find the folder gone at its
  // next start.
  if (isClosed) await controller.stop();
  await fs.deleteDir("Plans", { recursive: true });
  if (isClosed) await controller.start();
  // Another program may only be moving it.
  else await expect.poll(() => vi.getTimerCount()).toBe(1);
  // While the folder is open, the poll above must have seen the timer first: fake time that passes
  // before a timer exists doesn't count for it.
  vi.advanceTimersByTime(RENAMING_MS);
  await expect.poll(() => fs.texts()["Plans/a.md"]).toBe("one");
  await expect.poll(() => controller.status()).toMatchObject({ kind: "online" });
  expect(anna.connect().files).toEqual(files);
});

it("lets nothing go by itself that somebody did with their copy before they were let in again", async () => {
  const { core, anna, bert, fs, controller, write, keys, sealRoot, binding } = await openWorkspace();
  await write("a.md", "one");
  await write("b.md", "two");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => Object.keys(fs.texts())).toContain("Plans/b.md");
  core.shares.removeMember(anna.userId, SHARE, bert.userId);
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "revoked" });
  // Both changes fall into the time without access: one file deleted, another rewritten. Neither
  // may reach the owner later as if it were an ordinary edit.
  await fs.delete("Plans/a.md");
  fs.put("Plans/b.md", "two, and what I think of Anna");
  // The order of a key change: begin it to learn the new generation, store its key, write the
  // files under it, then complete it with the folder's name sealed anew.
  const generation = anna.beginRotation();
  await keys.put(generation, new Uint8Array(32).fill(6));
  await write("a.md", "one", generation);
  await write("b.md", "two", generation);
  anna.completeRotation(generation, await sealRoot(generation));
  const { files } = anna.connect({ keyGeneration: generation });

  core.fate.now += 1000;
  anna.letIn(bert, "editor");
  await controller.start();
  // The member has access again, but the stored binding still names generation 1, so syncing waits
  // for advanceSharedWorkspace.
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "stale-generation" });
  const control = core.shares.control(bert.userId, SHARE);
  const metadata = await buildSharedWorkspaceMetadata(control, keys, await readSharedWorkspaceMetadata(fs));
  const { keyGeneration, controlGeneration: controlManifestGeneration } = metadata;
  // Binding and metadata must speak of the same generations, so both numbers are taken from the
  // metadata just built.
  const next = { ...binding, keyGeneration, controlManifestGeneration };
  await controller.advanceSharedWorkspace({ binding: next, metadata });
  // The folder shows the share's state again: the deleted a.md is back and b.md has the owner's
  // text. The rewritten b.md is kept in a folder of its own beside it.
  await expect.poll(() => fs.texts()).toMatchObject({ "Plans/a.md": "one", "Plans/b.md": "two" });
  expect(fs.texts()["Plans (not shared)/b.md"]).toBe("two, and what I think of Anna");
  expect(anna.connect({ keyGeneration: generation }).files).toEqual(files);
});

it("goes on under a share's next key with what was written meanwhile", async () => {
  const { core, anna, bert, fs, controller, write, keys, sealRoot, binding } = await openWorkspace();
  // Two paragraphs, so that the owner can later change the first and the recipient the second
  // without touching the same lines.
  await write("a.md", "one\n\ntwo\n");
  await write("b.md", "gone");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => Object.keys(fs.texts())).toContain("Plans/b.md");

  const cleo = new TestPerson(core, "cleo");
  anna.letIn(cleo, "editor");
  core.shares.removeMember(anna.userId, SHARE, cleo.userId);
  // Anna's device may be off for days before it gives the share another key.
  await controller.stop();
  await controller.start();
  // Another member's leaving doesn't stop those who remain. They go on under the old key until
  // there is a new one.
  expect(controller.workspaceStatus()).toMatchObject({ state: "running" });
  const generation = anna.beginRotation();
  await keys.put(generation, new Uint8Array(32).fill(6));
  // Anna has deleted one file by then, and changed another.
  await write("a.md", "ONE\n\ntwo\n", generation);
  anna.completeRotation(generation, await sealRoot(generation));
  fs.put("Plans/a.md", "one\n\ntwo, and more\n");
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "stale-generation" });
  // Somebody else has left: nobody gets the key that is there now.
  core.shares.change(SHARE, () => core.shares.requireNewKey(SHARE));
  // The code of the error becomes the state that the next line waits for.
  controller.waitForSharedKey(new RecipientSharingError("rotation-pending"));
  await expect.poll(() => controller.workspaceStatus()).toMatchObject({ state: "rotation-pending" });

  const control = core.shares.control(bert.userId, SHARE);
  const metadata = await buildSharedWorkspaceMetadata(control, keys, await readSharedWorkspaceMetadata(fs));
  const { keyGeneration, controlGeneration: controlManifestGeneration } = metadata;
  // The last try got no further than this.
  await saveSharedWorkspaceMetadata(fs, metadata);
  // The metadata on disk is already the new one while the binding is still old, so advancing has
  // to work from this halfway point too.
  await controller.advanceSharedWorkspace({
    binding: { ...binding, keyGeneration, controlManifestGeneration },
    metadata,
  });
  // From "one" and "two", the owner made "ONE" and the recipient "two, and more". The merge holds
  // both changes.
  await expect.poll(() => fs.texts()["Plans/a.md"]).toBe("ONE\n\ntwo, and more\n");
  // Nobody wrote b.md under the new generation, which is how its deletion shows. It was unchanged
  // here, so it goes from this folder too.
  await expect.poll(() => fs.texts()["Plans/b.md"]).toBeUndefined();
});

it("goes on in a folder whose server has another address by now, and with no other server", async () => {
  const { core, anna, bert, fs, controller, write, binding } = await openWorkspace();
  const old = { ...binding, serverUrl: "https://old.example.org" };
  await saveSyncBinding(fs, old);
  await write("a.md", "one");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => fs.texts()["Plans/a.md"]).toBe("one");
  // The address is replaced once the share has turned out to be known at the new server. The
  // second half shows the other case, where the binding keeps the old address.
  expect(await readSyncBinding(fs)).toMatchObject({ binding: { serverUrl: SERVER } });

  await controller.stop();
  await saveSyncBinding(fs, old);
  // As a server answers that has never heard of the share.
  core.shares.removeMember(anna.userId, SHARE, bert.userId);
  await controller.start();
  expect(controller.workspaceStatus()).toMatchObject({ state: "authorization-error" });
  expect(await readSyncBinding(fs)).toMatchObject({ binding: { serverUrl: old.serverUrl } });
});

it("tells the others who writes in which file, and hears it of them", async () => {
  const { anna, fs, controller, seen, write } = await openWorkspace();
  await write("a.md", "one");
  await controller.startSharedWorkspace("Anna's plans");
  await expect.poll(() => fs.texts()["Plans/a.md"]).toBe("one");
  const hers = anna.connect();
  const heard = () => hers.frames.find((frame) => frame.type === "share-file-presence");
  // Calls the hook directly, as the data layer does after saving. The path alone is enough to
  // announce the writing.
  await seen.writes!.commitLocalWrite({ path: "Plans/a.md" });
  await expect.poll(heard).toBeDefined();

  const codec = await createShareFileCodec(KEY);
  // What remains besides the encrypted part is needed to decode it, and is used again below so
  // that the answer concerns the same file.
  const { encryptedPresence, ...notice } = heard()!;
  const news = await codec.decodePresence(notice, encryptedPresence);
  expect(news).toMatchObject({ by: "bert", editing: true });
  const changes = vi.fn();
  // The listener is added before the answer is sent, or its only call could be missed.
  seen.presence!.onChange(changes);
  hers.send({ ...notice, encryptedPresence: await codec.encodePresence(notice, { ...news, by: "anna" }) });
  await expect.poll(() => changes.mock.calls.length).toBe(1);
  expect([seen.presence!.editorsOf("Plans/a.md"), seen.presence!.editorsOf("Plans/b.md")]).toEqual([["anna"], []]);
});
