/*
 * Runs the building, storing and reading of a shared workspace's metadata, then the choice of
 * mount names, then the binding of a folder, against an in-memory file system and secret store.
 * The helpers seal folder names with real keys and signatures, so that a build has to open and
 * check them as it would a server's answer. Their default values agree with each other, and a test
 * changes only the field it is about.
 */
import { expect, it } from "vitest";
import type { ShareWorkspaceControl } from "../../../shared/account/share-records";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import { MemorySecretStore } from "../../platform/secrets/memory-secret-store";
import { SYNC_BINDING_PATH } from "../../records/sync/binding-path";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import { establishSharedWorkspaceBinding, markSyncBindingDisconnected, readSyncBinding } from "../runner/binding-file";
import { ShareGenerationKeyStore } from "./generation-keys";
import { createShareSigningKey } from "./generation-signature";
import {
  buildSharedWorkspaceMetadata,
  readSharedWorkspaceMetadata,
  SHARED_WORKSPACE_PATH,
  sanitizeSharedMountName,
  sealRootMetadata,
} from "./workspace-metadata";

const KEY = new Uint8Array(32).fill(7);
/**
 * Signs by default. A second call to createShareSigningKey gives a different signer, which the
 * test of foreign keys needs.
 */
const owner = await createShareSigningKey();

/**
 * Each call gives a new store with the same key as generation 1 of share "s", so what one store
 * seals another can open.
 */
async function memberKeys(): Promise<ShareGenerationKeyStore> {
  const keys = new ShareGenerationKeyStore(new MemorySecretStore(), "s");
  await keys.put(1, KEY);
  return keys;
}

/**
 * Seals every name under its own root ID. Key generation 1 and control generation 2 are those that
 * binding() has, so metadata built from this fits that binding.
 */
async function control(names: Readonly<Record<string, string>>, signer = owner): Promise<ShareWorkspaceControl> {
  const keys = await memberKeys();
  const roots = Object.entries(names).map(async ([rootScopeId, name]) => {
    const root = { shareSpaceId: "s", rootScopeId, keyGeneration: 1 };
    return { ...root, encryptedMetadataB64: await sealRootMetadata(keys, root, name, signer) };
  });
  return {
    ...{ shareSpaceId: "s", originVaultId: "v", ownerEmail: "ada@example.org", originVaultName: "Home" },
    ...{ callerRole: "editor", controlGeneration: 2, roots: await Promise.all(roots) },
    keyState: { status: "active", activeGeneration: 1, pendingGeneration: null },
  };
}

it("keeps each shared folder in its place, and gives no new one the place of another", async () => {
  const keys = await memberKeys();
  // Names are compared in lower case: "notes" finds the place of "Notes" taken and gets "notes
  // (2)".
  const first = await buildSharedWorkspaceMetadata(await control({ a: "Notes", b: "notes" }), keys, null);
  expect(first.roots.map(({ localMountPath }) => localMountPath)).toEqual(["Notes", "notes (2)"]);
  // Folder b has a new name but keeps "notes (2)". For c, both "notes" and "notes (2)" are taken,
  // the former by a, which is no longer shared, so it gets "Notes (3)". Removed folders come last.
  const next = await buildSharedWorkspaceMetadata(await control({ b: "Recipes", c: "Notes" }), keys, first);
  expect(next.roots).toEqual([
    { rootScopeId: "b", name: "Recipes", localMountPath: "notes (2)", state: "active" },
    { rootScopeId: "c", name: "Notes", localMountPath: "Notes (3)", state: "active" },
    { rootScopeId: "a", name: "Notes", localMountPath: "Notes", state: "removed" },
  ]);
  const fs = new MemoryVaultFs({ [SHARED_WORKSPACE_PATH]: JSON.stringify(next) });
  expect(await readSharedWorkspaceMetadata(fs)).toEqual(next);
  // Only the key generation differs here, 2 against the stored 1, and that is enough for null.
  expect(await readSharedWorkspaceMetadata(fs, binding({ keyGeneration: 2 }))).toBeNull();

  // The status alone makes the build fail, before it asks for any key.
  const rotating = {
    ...(await control({})),
    keyState: { status: "rotating", activeGeneration: 1, pendingGeneration: 2 },
  };
  await expect(buildSharedWorkspaceMetadata(rotating as ShareWorkspaceControl, keys, null)).rejects.toThrow("pending");
  // A server can't show one folder's name for another.
  const [a, b] = (await control({ a: "Notes", b: "Diary" })).roots;
  // The root ID is part of the context with which a name is sealed, so b's text doesn't open under
  // the ID of a.
  const swapped = { ...(await control({})), roots: [{ ...a!, encryptedMetadataB64: b!.encryptedMetadataB64 }] };
  await expect(buildSharedWorkspaceMetadata(swapped, keys, null)).rejects.toThrow();
  // Nor can it have somebody else give out the keys.
  const foreign = await control({ a: "Notes" }, await createShareSigningKey());
  // The signature itself is valid here. What fails is the comparison with the owner's key, which
  // the first build had these keys remember.
  await expect(buildSharedWorkspaceMetadata(foreign, keys, null)).rejects.toMatchObject({ code: "invalid-signature" });
});

// The 95 letters put the cut at 96 units right behind a dot, or in the middle of an emoji, and
// neither remnant may stay. 語 takes three bytes, so 240 bytes hold 80 of them.
it.each([
  ["a/b: c?", "a b c"],
  ["...", "Shared folder"],
  ["CON", "Shared folder"],
  ["COM1", "Shared folder"],
  ["con.txt", "Shared folder"],
  [".quimbel", "Shared folder"],
  [`${"x".repeat(95)}. y`, "x".repeat(95)],
  ["語".repeat(200), "語".repeat(80)],
  [`${"x".repeat(95)}😀`, "x".repeat(95)],
])("finds a name for a shared folder that every device can store: %s", (name, mount) => {
  expect(sanitizeSharedMountName(name, new Set())).toBe(mount);
  // With the name already taken, a number is added, and the longer result must still be a valid
  // path.
  expect(validateVaultRelativePath(sanitizeSharedMountName(name, new Set([mount.toLowerCase()])))).not.toBeNull();
});

function binding(fields: Partial<SharedWorkspaceBinding> = {}): SharedWorkspaceBinding {
  return {
    ...{ version: 1, kind: "shared-workspace", shareSpaceId: "s", originVaultId: "v", localStateId: "l" },
    ...{ serverUrl: "https://sync.example.org", role: "editor", keyGeneration: 1, controlManifestGeneration: 2 },
    ...{ active: true, createdAt: "2026-01-01" },
    ...fields,
  };
}

/**
 * Takes any fields, so that a file can also hold what the type forbids, such as a personal
 * binding.
 */
const bound = (fields: object) => ({ [SYNC_BINDING_PATH]: JSON.stringify({ ...binding(), ...fields }) });

// The bindings of another share, vault or server are inactive, so that being in use can't be the
// reason for the refusal.
it.each([
  ["another program's", { "Diary.md": "dear" }, "folder-not-empty"],
  ["a personal vault", bound({ kind: "personal", vaultId: "v" }), "personal-binding"],
  ["in use", bound({}), "binding-active"],
  ["of another share", bound({ active: false, shareSpaceId: "t" }), "different-share-space"],
  ["of another vault", bound({ active: false, originVaultId: "w" }), "different-origin-vault"],
  ["of another server", bound({ active: false, serverUrl: "https://example.org" }), "different-server"],
  ["damaged", { [SYNC_BINDING_PATH]: "{" }, "invalid-binding"],
])("never takes over a folder that is %s", async (_, files, code) => {
  const fs = new MemoryVaultFs(files);
  await expect(establishSharedWorkspaceBinding(fs, binding())).rejects.toMatchObject({ code });
  // A refusal must leave the files as they were, the old binding included.
  for (const [path, text] of Object.entries(files)) expect(new TextDecoder().decode(await fs.read(path))).toBe(text);
});

it("takes an empty folder, and the same one again", async () => {
  const fs = new MemoryVaultFs({ ".quimbel/index.json": "{}" });
  // Without a binding there is nothing to disconnect, and the answer is null.
  expect(await markSyncBindingDisconnected(fs)).toBeNull();
  await establishSharedWorkspaceBinding(fs, binding());
  await markSyncBindingDisconnected(fs, null, "2026-02-01");
  expect(await readSyncBinding(fs)).toMatchObject({ binding: { active: false, disconnectedAt: "2026-02-01" } });
  // The address differs from the stored one only by the slash at its end, which doesn't make it
  // another server.
  await establishSharedWorkspaceBinding(fs, binding({ serverUrl: "https://sync.example.org/" }));
  expect(await readSyncBinding(fs)).toMatchObject({ binding: { active: true } });
});
