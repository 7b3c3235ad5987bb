/*
 * Runs the recipient's side of sharing against a test server, with real accounts, keys and
 * wrappings on both ends. A common helper lets one account share a folder and hands back functions
 * to invite the other and to replace the key. The tests then join, get interrupted, get removed or
 * are refused, and look at error codes, at the files in a folder in memory and at the keys that a
 * device holds. Each test builds its own server, so nothing carries over but the signing key.
 */
import { expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD as PASSWORD, TestAccount } from "../../../dev/test-account";
import { createTestCore } from "../../../server/test-core";
import type { InviteeRole, ShareKeyEnvelope, SharingPublicKey } from "../../../shared/account/share-records";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { readSyncBinding } from "../runner/binding-file";
import { ShareGenerationKeyStore } from "./generation-keys";
import { createShareSigningKey } from "./generation-signature";
import { sealOfferNote, wrapShareKeyForRecipient } from "./key-envelopes";
import { readSharedWorkspaceMetadata, SHARED_WORKSPACE_PATH, sealRootMetadata } from "./workspace-metadata";

const shareSpaceId = "share-1";
/**
 * Made once for the whole module. It signs the root metadata of each generation, so a replaced
 * share key still comes with the same signer.
 */
const signer = await createShareSigningKey();

/** Olga shares "Recipes". Rita has an account, and has confirmed her address. */
async function people() {
  const core = createTestCore();
  const [olga, rita] = [await TestAccount.create(core, "olga"), await TestAccount.create(core, "rita")];
  for (const person of [olga, rita]) person.verify();
  // Has to come before the share is created: the owner's own wrapping below needs her registered
  // public key.
  await olga.manager.key.setUp(PASSWORD);
  const vault = { vaultId: "vault-1", name: "Home", vaultKeyHash: "a".repeat(64) };
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" };
  await olga.session.withSession((token) => olga.client.createVault(token, { ...vault, ...wrapping }));

  const keys = new ShareGenerationKeyStore(olga.secrets, shareSpaceId);
  // The key of generation n is 32 bytes of the value n, here and in `rotate`, so a test can tell
  // from the bytes which key a device got.
  await keys.put(1, new Uint8Array(32).fill(1));
  // Seals the share key of a generation for one recipient. The generation must have been put into
  // `keys` before.
  const wrap = (recipient: SharingPublicKey, keyGeneration: number) =>
    keys.withKey(keyGeneration, (shareKey) =>
      wrapShareKeyForRecipient({
        shareSpaceId,
        recipientUserId: recipient.userId,
        keyGeneration,
        shareKey,
        recipient,
      }),
    );
  // Seals the folder's name anew with the key of the given generation, since a rotation has to
  // deliver metadata that fits the new key.
  const rootOf = async (keyGeneration: number) => {
    const root = { shareSpaceId, rootScopeId: "root-1", keyGeneration };
    return { ...root, encryptedMetadataB64: await sealRootMetadata(keys, root, "Recipes", signer) };
  };
  const own = core.sharingKeys.publicKey((await olga.session.getSession())!.userId)!;
  const ownerWrapping = await wrap(own, 1);
  await olga.call((shares, token) =>
    shares.createShareSpace(token, { shareSpaceId, originVaultId: vault.vaultId, ownerWrapping }),
  );
  const root = { ...(await rootOf(1)), acknowledgeAllMembersGainAccess: true };
  await olga.call((shares, token) => shares.addShareRoot(token, root));

  // Wraps generation 1 in every case, so it is called before `rotate`. The invitee must have set
  // up a sharing key by then, because the offer is sealed for her public key.
  const invite = async (role: InviteeRole): Promise<string> => {
    const email = rita.email;
    const { publicKey } = await olga.call((shares, token) =>
      shares.resolveShareInviteeKey(token, { shareSpaceId, email }),
    );
    const note = { folderName: "Recipes", message: "For Sunday" };
    // The offer runs out by the test server's own clock, 1000 after its present time, so no test
    // depends on how long it takes.
    const offer = {
      shareSpaceId,
      inviteeUserId: publicKey.userId,
      role,
      expiresAt: core.fate.now + 1000,
      wrapping: await wrap(publicKey, 1),
      sealedNote: await sealOfferNote({ recipient: publicKey, shareSpaceId, note }),
    };
    return (await olga.call((shares, token) => shares.createShareInvite(token, offer))).invite.inviteId;
  };
  /** Gives the share a new key, for whoever is in it then. */
  const rotate = async () => {
    const { nextGeneration, memberPublicKeys } = await olga.call((shares, token) =>
      shares.getShareKeyRotationPreparation(token, shareSpaceId),
    );
    // The new key must be in the store first: both `wrap` and `rootOf` fetch it from there by its
    // generation.
    await keys.put(nextGeneration, new Uint8Array(32).fill(nextGeneration));
    // The server names the members, so somebody who was removed before this point gets no wrapping
    // of the new key.
    const memberWrappings = await Promise.all(memberPublicKeys.map((key) => wrap(key, nextGeneration)));
    const start = { shareSpaceId, nextGeneration, keyCommitment: "a".repeat(64) };
    await olga.call((shares, token) => shares.beginShareKeyRotation(token, start));
    const rootMetadata = [await rootOf(nextGeneration)];
    const rotation = { shareSpaceId, keyGeneration: nextGeneration, memberWrappings, rootMetadata };
    // Wrappings and metadata go in with one call, after the rotation was begun under the same
    // generation number.
    await olga.call((shares, token) => shares.completeShareKeyRotation(token, rotation));
    return nextGeneration;
  };
  return { core, olga, rita, invite, rotate };
}

it("joins a shared folder, and opens its key on each device with the account's password alone", async () => {
  const { rita, invite } = await people();
  const { manager } = rita;
  expect(await manager.sharingKeyStatus()).toBe("not-registered");
  // A wrong password is refused at set-up already, and the attempt doesn't stand in the way of the
  // right one in the next step.
  await expect(manager.key.setUp("slow brown kettel")).rejects.toMatchObject({ code: "unlock-failed" });
  await manager.key.setUp(PASSWORD);
  const inviteId = await invite("editor");
  expect(await manager.listOffers()).toMatchObject([{ inviteId, folderName: "Recipes", message: "For Sunday" }]);

  // No password is needed here, because the key was set up on this very device.
  const setup = await manager.prepareOffer(inviteId, null);
  expect(setup).toMatchObject({ name: "Home shared workspace", owner: "olga@example.org", roots: ["Recipes"] });
  const fs = new MemoryVaultFs();
  const { binding } = await manager.establishPreparedWorkspace(setup.setupRef, fs);
  expect(await readSyncBinding(fs)).toEqual({ kind: "binding", binding, migration: "current" });
  expect(await readSharedWorkspaceMetadata(fs, binding)).toMatchObject({ roots: [{ localMountPath: "Recipes" }] });
  expect(await fs.stat("Recipes")).toMatchObject({ kind: "dir" });
  // Copies the key out of the callback, so the comparison doesn't depend on what the store does
  // with its own array afterwards.
  const keyOf = (device: TestAccount) =>
    new ShareGenerationKeyStore(device.secrets, shareSpaceId).withKey(1, async (key) => key.slice());
  expect(await keyOf(rita)).toEqual(new Uint8Array(32).fill(1));

  // A second device of the same account: it sees the membership, but has neither the sharing key
  // nor the share key yet.
  const phone = await rita.another();
  expect(await phone.manager.listMemberships()).toMatchObject([{ shareSpaceId, callerRole: "editor" }]);
  expect(await phone.manager.key.canOpenWithoutPassword()).toBe(false);
  const prepare = (password: string | null) => phone.manager.prepareMembership(shareSpaceId, password);
  await expect(prepare(null)).rejects.toMatchObject({ code: "password-required" });
  await expect(prepare("slow brown kettel")).rejects.toMatchObject({ code: "unlock-failed" });
  // Once the password has opened the key, this device can do without it, as the next check shows.
  await prepare(PASSWORD);
  expect(await phone.manager.key.canOpenWithoutPassword()).toBe(true);
  expect(await keyOf(phone)).toEqual(await keyOf(rita));
});

it("goes on with a set-up that was interrupted, also when the key has changed since", async () => {
  const { core, rita, invite, rotate } = await people();
  await rita.manager.key.setUp(PASSWORD);
  const inviteId = await invite("viewer");
  // Prepared twice on purpose: the second call finds the pending record of the first and goes on
  // from it, under a setupRef of its own.
  await rita.manager.prepareOffer(inviteId, null);
  const old = await rita.manager.prepareOffer(inviteId, null);
  // Puts the share into the state in which its key has to be replaced but hasn't been yet.
  core.shares.change(shareSpaceId, () => core.shares.requireNewKey(shareSpaceId));
  await expect(rita.manager.prepareOffer(inviteId, null)).rejects.toMatchObject({ code: "rotation-pending" });
  const keyGeneration = await rotate();
  const fs = new MemoryVaultFs();
  // This set-up was prepared with the key before the rotation, so the active generation no longer
  // equals the one it remembers.
  const late = rita.manager.establishPreparedWorkspace(old.setupRef, fs);
  await expect(late).rejects.toMatchObject({ code: "setup-expired" });
  // The same invitation still leads in, now with the wrapping of the new generation.
  const { setupRef } = await rita.manager.prepareOffer(inviteId, null);
  const { binding } = await rita.manager.establishPreparedWorkspace(setupRef, fs);
  expect(binding).toMatchObject({ keyGeneration, role: "viewer" });

  const metadata = (await readSharedWorkspaceMetadata(fs, binding))!;
  // Passes the same binding each time, so the folder stays at its first generation while the share
  // moves on around it.
  const advance = () => rita.manager.prepareGenerationAdvance(binding, null, metadata);
  // The folder already has the active generation, and only a higher one counts as an advance.
  await expect(advance()).rejects.toMatchObject({ code: "wrapping-invalid" });
  core.shares.change(shareSpaceId, () => core.shares.requireNewKey(shareSpaceId));
  await expect(advance()).rejects.toMatchObject({ code: "rotation-pending" });
  const next = await rotate();
  expect(await advance()).toMatchObject({ binding: { keyGeneration: next }, control: { keyGeneration: next } });
  expect(await new ShareGenerationKeyStore(rita.secrets, shareSpaceId).has(next)).toBe(true);

  // After leaving, the wrapping can't be had any more, which is told apart from a rotation that is
  // still under way.
  await rita.manager.leaveShare(shareSpaceId);
  await expect(advance()).rejects.toMatchObject({ code: "membership-invalid" });
  expect(await rita.manager.listMemberships()).toEqual([]);
});

it("gives a removed member nothing new, even with all that the server has", async () => {
  const { core, olga, rita, invite, rotate } = await people();
  await rita.manager.key.setUp(PASSWORD);
  // Preparing is enough to make her a member who holds the key of generation 1; no folder has to
  // be established.
  await rita.manager.prepareOffer(await invite("editor"), null);
  const { userId } = (await rita.session.getSession())!;
  await olga.call((shares, token) => shares.removeShareMember(token, { shareSpaceId, userId }));
  // Rotated after the removal, so the new key is wrapped for the remaining members only.
  const next = await rotate();

  // Searches the whole database as bytes, so a readable name, message or password would show up in
  // whatever table it stood.
  const records = core.database.serialize();
  for (const secret of ["Recipes", "For Sunday", PASSWORD]) expect(records.includes(secret)).toBe(false);
  // Collects the wrappings of everybody, not just hers, from both tables that hold them; the
  // column may be null.
  const columns = ["share_members", "share_invites"].flatMap((table) =>
    core.database.prepare<[], string | null>(`SELECT wrapping FROM ${table}`).pluck().all(),
  );
  const envelopes = columns.flatMap((text) => (text === null ? [] : [JSON.parse(text) as ShareKeyEnvelope]));
  const key = await rita.manager.key.open(userId, null);
  // Tries her key on each envelope, with the envelope's own data as context and herself put in as
  // the recipient. A success yields the generation, a failure null, so one refusal doesn't end the
  // whole check.
  const opened = await Promise.all(
    envelopes.map((envelope) =>
      key.unwrapShareKey(envelope, { ...envelope, recipientUserId: userId }).then(
        () => envelope.keyGeneration,
        () => null,
      ),
    ),
  );
  // Of the old generation she has the key anyway.
  expect(opened.filter((generation) => generation !== null)).toEqual([1]);
  expect(await new ShareGenerationKeyStore(rita.secrets, shareSpaceId).has(next)).toBe(false);
});

it("leaves a folder as it was when something in it can't be written", async () => {
  const { rita, invite } = await people();
  await rita.manager.key.setUp(PASSWORD);
  const { setupRef } = await rita.manager.prepareOffer(await invite("editor"), null);
  // A file that was there before makes the folder unfit. The refusal leaves the setupRef usable
  // for the next attempts.
  const full = new MemoryVaultFs({ "Notes/a.md": "mine" });
  const establish = (fs: MemoryVaultFs) => rita.manager.establishPreparedWorkspace(setupRef, fs);
  await expect(establish(full)).rejects.toMatchObject({ code: "folder-not-empty" });

  const fs = new MemoryVaultFs();
  // Bound because it is called on its own below, and kept to be put back later.
  const write = fs.write.bind(fs);
  // Only the write of the share's metadata file fails; the others go through, so there is
  // something to undo.
  fs.write = (path, bytes, options) =>
    path === SHARED_WORKSPACE_PATH ? Promise.reject(new Error("no room")) : write(path, bytes, options);
  await expect(establish(fs)).rejects.toThrow("no room");
  // Neither the binding nor the mounted folder may remain from the failed attempt.
  expect([await readSyncBinding(fs), await fs.stat("Recipes")]).toEqual([{ kind: "missing" }, null]);
  fs.write = write;
  // Works with the same setupRef, since a set-up is forgotten only after the folder was
  // established.
  await establish(fs);
});

it("says why somebody can't join", async () => {
  const { core, olga, rita, invite } = await people();
  const sam = await TestAccount.create(core, "sam");
  // Always gives the right password, so none of the refusals below is due to it.
  const joining = (person: TestAccount, inviteId: string) => person.manager.prepareOffer(inviteId, PASSWORD);
  // The invitation doesn't exist, yet the account is what gets refused: its checks come before the
  // server is asked to accept anything.
  await expect(joining(sam, "none")).rejects.toMatchObject({ code: "verification-required" });
  await expect(sam.manager.key.setUp(PASSWORD)).rejects.toMatchObject({ code: "verification-required" });
  sam.verify();
  await expect(joining(sam, "none")).rejects.toMatchObject({ code: "sharing-key-not-registered" });
  for (const person of [sam, rita]) await person.manager.key.setUp(PASSWORD);
  const inviteId = await invite("editor");
  await expect(joining(sam, inviteId)).rejects.toMatchObject({ code: "invite-account-mismatch" });
  await expect(joining(rita, "none")).rejects.toMatchObject({ code: "invite-revoked-or-used" });
  await rita.manager.declineOffer(inviteId);
  await expect(joining(rita, inviteId)).rejects.toMatchObject({ code: "invite-revoked-or-used" });
  const second = await invite("editor");
  await olga.call((shares, token) => shares.revokeShareInvite(token, shareSpaceId, second));
  await expect(joining(rita, second)).rejects.toMatchObject({ code: "invite-revoked-or-used" });

  core.sharingKeys.markLost((await rita.session.getSession())!.userId);
  // This invitation was declined long ago, but the lost key is noticed first.
  await expect(joining(rita, inviteId)).rejects.toMatchObject({
    code: "sharing-key-recovery-required",
  });
  // Replacing the key doesn't leave the new one open on this device, so the next join needs the
  // password that `joining` gives.
  await rita.manager.key.replace(PASSWORD);
  expect(await rita.manager.key.canOpenWithoutPassword()).toBe(false);
  // A new invitation, because each is sealed for the public key that is registered at that moment.
  await joining(rita, await invite("editor"));
  await rita.session.clearSession();
  await expect(joining(rita, inviteId)).rejects.toMatchObject({ code: "sign-in-required" });
});

it("proves a password with the address that the person typed, whatever the server calls the account", async () => {
  const olga = await TestAccount.create(createTestCore(), "olga");
  olga.verify();
  const account = await olga.session.withSession((token) => olga.client.me(token));
  // Only the address is changed; the user id stays, so the account still passes for the one that
  // is signed in.
  vi.spyOn(olga.client, "me").mockResolvedValue({ ...account, emailVerifiedAt: 1, email: "ada@example.org" });
  const login = vi.spyOn(olga.client, "login");
  await olga.manager.key.setUp(PASSWORD);
  // Compares the full list of calls, which also rules out a second login with the server's
  // address.
  expect(login.mock.calls).toEqual([[{ email: olga.email, password: PASSWORD }]]);
});
