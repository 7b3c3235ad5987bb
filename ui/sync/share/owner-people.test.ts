/*
 * Runs the owner's side of folder sharing against a server in the test's own process, with one
 * `TestAccount` per person. `shareRecipes` builds the common start: Olga's laptop with the shared
 * folder "Recipes", and Rita, who has a sharing key but no invitation yet. From there control goes
 * from `OwnerPeople`, which records in the vault whom the owner let in, to
 * `ShareKeyRotationCoordinator`, which makes the next key after a removal. Many tests replace
 * single methods of `olga.client.shares` to lose an answer, delay a call or give a false one. They
 * then check that the vault's record decides, not the server's word.
 */
import { expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD as PASSWORD, TestAccount } from "../../../dev/test-account";
import { createTestCore, type TestCore } from "../../../server/test-core";
import type { ShareRoot } from "../../../shared/account/share-records";
import { MemorySecretStore } from "../../platform/secrets/memory-secret-store";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { AccountError } from "../account/account-error";
import { createShare } from "./create-share";
import { ShareGenerationKeyStore } from "./generation-keys";
import { createShareSigningKey } from "./generation-signature";
import { wrapShareKeyForRecipient } from "./key-envelopes";
import { ShareKeyRotationCoordinator } from "./key-rotation";
import { OwnerShareKeys } from "./owner-keys";
import { OwnerPeople } from "./owner-people";
import { OwnerShares } from "./owner-shares";
import { OwnerSharingError } from "./owner-sharing-error";
import { sealRootMetadata } from "./workspace-metadata";

const VAULT_KEY = new Uint8Array(32).fill(9);
/**
 * The bound bytes come first here but last in the envelope functions. Both are byte arrays, so the
 * type checker wouldn't notice if they were swapped.
 */
const vault = {
  encryptVaultSecret: (bound: Uint8Array, plaintext: Uint8Array) => sealEnvelope(VAULT_KEY, plaintext, bound),
  decryptVaultSecret: (bound: Uint8Array, sealed: Uint8Array) => openEnvelope(VAULT_KEY, sealed, bound),
};

/**
 * Somebody who has joined has a sharing key, for which a folder's key can be wrapped. Tests that
 * need somebody without one use an address before its owner joins.
 */
async function join(core: TestCore, name: string): Promise<TestAccount> {
  const person = await TestAccount.create(core, name);
  person.verify();
  await person.manager.key.setUp(PASSWORD);
  return person;
}

/** One device of the owner, with what the vault's files say to all of them. */
async function ownerDevice(
  core: TestCore,
  account: TestAccount,
  data: Awaited<ReturnType<typeof openTestVault>>["data"],
) {
  // `data` is the vault that all devices of the owner have in common, while the secrets come from
  // the account passed in. A second device with the same `data` therefore finds the first one's
  // shares, but has to get their keys for itself.
  const keys = new OwnerShareKeys({ documents: data, vault, secrets: account.secrets });
  const shares = new OwnerShares(data);
  const ports = { client: account.client, session: account.session, keys, shares };
  // The expiry of an invitation is counted from this clock, so it has to be the one of the test's
  // server and not the machine's.
  const people = new OwnerPeople({ ...ports, key: account.manager.key, now: () => core.fate.now });
  // Holds the generations that the rotation handed to `stage`, in order. It stays empty if the
  // device took over a key instead of making one.
  const staged: number[] = [];
  /** What members may do while the device takes in what they have written. */
  const caughtUp: string[] = [];
  // Reads the state from the server at the moment of the call, so a test can tell at which point
  // of the rotation it came.
  const catchUp = async (shareSpaceId: string) => void caughtUp.push((await people.load(shareSpaceId)).keyState.status);
  const stage = async (_: string, keyGeneration: number) => void staged.push(keyGeneration);
  const rotation = new ShareKeyRotationCoordinator({ ...ports, people, catchUp, stage });
  return { keys, shares, people, rotation, caughtUp, staged, ports: { ...ports, people } };
}

/**
 * Each call makes its own server, accounts and vault, so a method that one test replaces doesn't
 * reach the next.
 */
async function shareRecipes() {
  const core = createTestCore();
  const [olga, rita] = [await join(core, "olga"), await join(core, "rita")];
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA", vaultKeyHash: "a".repeat(64) };
  await olga.session.withSession((token) =>
    olga.client.createVault(token, { vaultId: "v", name: "Home", ...wrapping }),
  );
  const { data } = await openTestVault();
  const laptop = await ownerDevice(core, olga, data);
  const folder = { originVaultId: "v", sourcePath: "Recipes", name: "Recipes" };
  const shareSpaceId = await createShare(laptop.ports, folder);
  const inside = { ...folder, sourcePath: "Recipes/Soups" };
  // "Recipes/Soups" lies inside "Recipes", and a folder within a shared one can't become a share
  // of its own.
  await expect(createShare(laptop.ports, inside)).rejects.toThrow("has shared this folder meanwhile");
  // Looks up the key first and then wraps for it, as `createInvite` expects. No fingerprint is
  // acknowledged here, so an address that the owner knows with another key fails with
  // "key-changed".
  const invite = async (address: string) => {
    const invitee = await laptop.people.resolveInvitee(shareSpaceId, address);
    return laptop.people.createInvite({ shareSpaceId, invitee, role: "editor", message: "For Sunday" });
  };
  /** The generations of which somebody has the key. */
  const keysOf = async (person: TestAccount) => {
    const keys = new ShareGenerationKeyStore(person.secrets, shareSpaceId);
    const has = await Promise.all([1, 2, 3, 4, 5].map((generation) => keys.has(generation)));
    // Turns positions into generations: [true, true, false, false, false] becomes [1, 2]. A key
    // above generation 5 wouldn't show up.
    return has.flatMap((isThere, index) => (isThere ? [index + 1] : []));
  };
  return { core, olga, rita, data, laptop, shareSpaceId, invite, keysOf };
}

it("gives those who were invited the key, and the next one to nobody who has left", async () => {
  const { core, olga, rita, data, laptop, shareSpaceId, invite, keysOf } = await shareRecipes();
  const { people, rotation } = laptop;
  // Spaces and capitals must make no difference: the address is normalized before it is looked up
  // and before it is remembered.
  await invite(" Rita@Example.org ");
  const [offer] = await rita.manager.listOffers();
  expect(offer).toMatchObject({ folderName: "Recipes", message: "For Sunday", role: "editor" });
  // This also accepts the invitation: Rita is among the members below without any further step.
  expect((await rita.manager.prepareOffer(offer!.inviteId, null)).roots).toEqual(["Recipes"]);
  const uma = await join(core, "uma");
  await invite(uma.email);
  await uma.manager.prepareOffer((await uma.manager.listOffers())[0]!.inviteId, null);

  const { members } = await people.load(shareSpaceId);
  // `removeMember` strikes her from the vault's record before it asks the server, so she is left
  // out of the next key even while the server still answers.
  await people.removeMember(members.find(({ email }) => email === rita.email)!);
  expect((await people.load(shareSpaceId)).keyState.status).toBe("rotation-required");
  expect(await rotation.runToCompletion(shareSpaceId)).toMatchObject({ status: "active" });
  // The device took in the members' writing exactly once, and while the share still waited for its
  // new key.
  expect(laptop.caughtUp).toEqual(["rotation-required"]);
  const [keyGeneration] = laptop.staged;
  await expect(rita.manager.prepareMembership(shareSpaceId, null)).rejects.toThrow("no longer in this share");
  await uma.manager.prepareMembership(shareSpaceId, null);
  // Rita keeps generation 1, which a removal can't take back. What shuts her out is that the next
  // generation is wrapped for Uma and not for her.
  expect([await keysOf(rita), await keysOf(uma)]).toEqual([[1], [1, keyGeneration]]);

  // Another device of the owner takes the key from the vault, not from the server.
  const phone = await ownerDevice(core, await olga.another(), data);
  expect(await phone.rotation.runToCompletion(shareSpaceId)).toEqual({ status: "active", keyGeneration });
  // Had the phone made a key of its own, its generation would be listed here.
  expect(phone.staged).toEqual([]);
});

it("goes on with a new key after a crash, whichever answer got lost", async () => {
  const { olga, laptop, shareSpaceId, invite, rita } = await shareRecipes();
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  const remove = async () => {
    const { members } = await laptop.people.load(shareSpaceId);
    await laptop.people.removeMember(members.find(({ email }) => email === rita.email)!);
  };
  await remove();
  const { shares } = olga.client;
  const complete = shares.completeShareKeyRotation.bind(shares);
  // Bound before the method is replaced: otherwise the replacement would call itself without end.
  shares.completeShareKeyRotation = async (...call) => {
    // The server does complete the rotation, and only the device never hears of it. Both sides now
    // disagree on whether the new key is in use.
    await complete(...call);
    throw new Error("the device lost its power");
  };
  expect(await laptop.rotation.runToCompletion(shareSpaceId)).toMatchObject({ errorCode: "rotation-failed" });
  // The replacement is still in place, so completing once more would fail again. That the run ends
  // as "active" with the generation staged first shows that it found the rotation done and made no
  // further key.
  expect(await laptop.rotation.runToCompletion(shareSpaceId)).toEqual({
    status: "active",
    keyGeneration: laptop.staged[0],
  });
  // Resolves only if this device can use the active generation. Otherwise it fails with
  // "share-key-missing" or "share-key-replaced".
  await laptop.people.requireKey(await laptop.people.details(shareSpaceId));
});

it("invites somebody although the folder gets its next key at that moment", async () => {
  const { core, olga, laptop, shareSpaceId, invite, rita } = await shareRecipes();
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  const { members } = await laptop.people.load(shareSpaceId);
  await laptop.people.removeMember(members.find(({ email }) => email === rita.email)!);
  const { shares } = olga.client;
  const send = shares.createShareInvite.bind(shares);
  // Steps in after `createInvite` has wrapped the old generation and before the server gets it.
  // The rotation then makes that wrapping outdated, so `createInvite` has to see that the active
  // generation has changed and start over.
  shares.createShareInvite = async (...call) => {
    // Put back first, so that the repeated attempt goes straight to the server and starts no
    // second rotation.
    shares.createShareInvite = send;
    await laptop.rotation.runToCompletion(shareSpaceId);
    return send(...call);
  };
  const uma = await join(core, "uma");
  await invite(uma.email);
  // The offer opens, so it carries a key that fits the folder as it is after the rotation.
  expect((await uma.manager.prepareOffer((await uma.manager.listOffers())[0]!.inviteId, null)).roots).toEqual([
    "Recipes",
  ]);
});

it.each([
  ["before the server has heard of them", false],
  ["as it hears of them", true],
])("knows whom it has invited although the folder's next key is begun %s", async (_, isHeard) => {
  const { core, olga, laptop, shareSpaceId, invite } = await shareRecipes();
  const { shares } = olga.client;
  // Plays a device that makes the next key while an invitation is on its way. At this point
  // `letIn` has already recorded the person, but the server can't name them yet, so `forgetAbsent`
  // takes them for gone.
  const meanwhile = async <T>(send: () => Promise<T>) => {
    const list = shares.listPendingShareInvites.bind(shares);
    let sent: Promise<T> | undefined;
    shares.listPendingShareInvites = async (...call) => {
      const answer = await list(...call);
      // Sends only after the list was fetched, so the first look still misses the person and the
      // second one finds them. `forgetAbsent` then lets them in again by itself. `??=` keeps the
      // second look from sending twice.
      if (isHeard) sent ??= send();
      await sent;
      return answer;
    };
    await laptop.people.forgetAbsent(shareSpaceId);
    shares.listPendingShareInvites = list;
    // If the server hadn't heard of them, the invitation goes out only now, after the person was
    // forgotten in both looks. It is `keepIn`, which runs after the answer, that puts them back.
    return sent ?? send();
  };
  const create = shares.createShareInvite.bind(shares);
  shares.createShareInvite = (...call) => meanwhile(() => create(...call));
  const createPending = shares.createPendingShareInvite.bind(shares);
  shares.createPendingShareInvite = (...call) => meanwhile(() => createPending(...call));
  await laptop.people.addPendingInvite(shareSpaceId, "uma@example.org", "editor");
  await invite((await join(core, "vera")).email);
  const { people } = (await laptop.shares.find(shareSpaceId))!;
  // Sorted, because somebody who was forgotten and let in again moves to the end of the record.
  expect(Object.keys(people).toSorted()).toEqual(["uma@example.org", "vera@example.org"]);
});

it("gives the next key to somebody whose removal didn't reach the server", async () => {
  const { olga, laptop, shareSpaceId, invite, rita, core } = await shareRecipes();
  const { people, rotation } = laptop;
  const uma = await join(core, "uma");
  for (const person of [rita, uma]) {
    await invite(person.email);
    await person.manager.prepareOffer((await person.manager.listOffers())[0]!.inviteId, null);
  }
  const { members } = await people.load(shareSpaceId);
  const remove = ({ email }: TestAccount) => people.removeMember(members.find((member) => member.email === email)!);
  // Fetched before the removal, since it stands for what a rotation already under way would ask
  // `approveMemberKeys` about.
  const herKey = await people.reviewMemberKey(members.find(({ email }) => email === rita.email)!);
  const call = vi.spyOn(olga.client.shares, "removeShareMember").mockImplementationOnce(async () => {
    // A server that takes its time must not get her the next key meanwhile.
    await expect(people.approveMemberKeys(shareSpaceId, [herKey])).rejects.toThrow(OwnerSharingError);
    throw new Error("offline");
  });
  // The error isn't "not found", so `removeMember` writes her old record back before it passes the
  // error on. Without that she would still be a member whom the owner's vault doesn't know, and
  // whose key nobody could approve.
  await expect(remove(rita)).rejects.toThrow("offline");
  call.mockRestore();
  // This removal does reach the server and is what calls for a new key.
  await remove(uma);
  expect(await rotation.runToCompletion(shareSpaceId)).toMatchObject({ status: "active" });
  // Resolves, whereas somebody who was really removed is refused with "no longer in this share".
  await rita.manager.prepareMembership(shareSpaceId, null);
});

it("takes up no begun key again that somebody may have who was removed since", async () => {
  const { olga, laptop, shareSpaceId, invite, rita, core } = await shareRecipes();
  const { people, rotation } = laptop;
  const uma = await join(core, "uma");
  for (const person of [rita, uma]) {
    await invite(person.email);
    await person.manager.prepareOffer((await person.manager.listOffers())[0]!.inviteId, null);
  }
  const { members } = await people.load(shareSpaceId);
  const remove = ({ email }: TestAccount) => people.removeMember(members.find((member) => member.email === email)!);
  await remove(uma);

  // The server passes the new key on to Rita, says that it has failed, and offers the same number again.
  const { shares } = olga.client;
  const prepare = shares.getShareKeyRotationPreparation.bind(shares);
  // Naming 9 each time makes every run begin the same generation, so the device must decide
  // whether to reuse the key it has stored under that number.
  shares.getShareKeyRotationPreparation = async (...call) => ({ ...(await prepare(...call)), nextGeneration: 9 });
  const begun: string[] = [];
  shares.beginShareKeyRotation = async (_, { keyCommitment }) => {
    begun.push(keyCommitment);
    return null;
  };
  const getting: number[] = [];
  shares.completeShareKeyRotation = async (_, { memberWrappings }) => {
    // Noted before the failure, because from here on the server has the wrappings and may have
    // passed them on.
    getting.push(memberWrappings.length);
    throw new AccountError("AccountTransportError", "unreachable");
  };
  await rotation.runToCompletion(shareSpaceId);
  await rotation.runToCompletion(shareSpaceId);
  await remove(rita);
  await rotation.runToCompletion(shareSpaceId);
  // Two wrappings while Olga and Rita are in the share, and one once only Olga is left.
  expect(getting).toEqual([2, 2, 1]);
  // Nobody left between the first two runs, so the begun key is taken up again and has the same
  // commitment. After Rita's removal it counts as spent, since it was wrapped for her, and the
  // third run has to draw another.
  expect(begun[1]).toBe(begun[0]);
  expect(begun[2]).not.toBe(begun[0]);
});

it("lets no server have the folder written under a key that somebody who has left still has", async () => {
  const { olga, laptop, shareSpaceId, invite, rita } = await shareRecipes();
  const { people, rotation } = laptop;
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  const { members } = await people.load(shareSpaceId);
  await people.removeMember(members.find(({ email }) => email === rita.email)!);
  expect(await rotation.runToCompletion(shareSpaceId)).toMatchObject({ status: "active" });
  // Passes with the true answer, so the refusal further down can come only from the changed one.
  await people.requireKey(await people.details(shareSpaceId));

  const { shares } = olga.client;
  const tell = shares.getShareSpace.bind(shares);
  shares.getShareSpace = async (...call) => {
    const { details } = await tell(...call);
    // Generation 1 is the one Rita still has. It has to be called "active" here: in any other
    // state `requireKey` lets a replaced key through, since making the next one needs it.
    const keyState = { status: "active", activeGeneration: 1, pendingGeneration: null } as const;
    return { details: { ...details, shareSpace: { ...details.shareSpace, keyState } } };
  };
  await expect(people.requireKey(await people.details(shareSpaceId))).rejects.toMatchObject({
    code: "share-key-replaced",
  });
});

it("invites those who had no sharing key once they have one, and only whom the owner named", async () => {
  const { core, olga, laptop, shareSpaceId } = await shareRecipes();
  const { people } = laptop;
  const eve = await join(core, "eve");
  await expect(people.resolveInvitee(shareSpaceId, "uma@example.org")).rejects.toMatchObject({
    code: "invitee-unavailable",
  });
  await people.addPendingInvite(shareSpaceId, "Uma@example.org", "viewer", "Welcome");
  // A server that would like to read along.
  await olga.call((shares, token) =>
    shares.createPendingShareInvite(token, { shareSpaceId, email: eve.email, role: "viewer" }),
  );
  await people.deliverPendingInvites(shareSpaceId);
  // Both still wait, each for another reason: Uma has no key yet, which the loop passes over, and
  // Eve is skipped because the owner never named her.
  expect((await people.load(shareSpaceId)).pendingInvites).toHaveLength(2);

  const uma = await join(core, "uma");
  await people.deliverPendingInvites(shareSpaceId);
  expect(await uma.manager.listOffers()).toMatchObject([{ message: "Welcome", role: "viewer" }]);
  expect(await eve.manager.listOffers()).toEqual([]);
  const { invites, pendingInvites } = await people.load(shareSpaceId);
  // Uma's key had the folder's wrapped for it, so revoking notes its fingerprint as known to
  // somebody outside. Eve's entry, cancelled next, has no fingerprint and notes nothing.
  await people.revokeInvite(invites[0]!);
  await people.cancelPendingInvite(pendingInvites[0]!);
  expect(await people.load(shareSpaceId)).toMatchObject({ invites: [], pendingInvites: [] });
  expect((await laptop.shares.find(shareSpaceId))?.people).toEqual({});
  // The server says that it is her key for which the folder's was wrapped.
  expect(await laptop.rotation.runToCompletion(shareSpaceId)).toEqual({ status: "active", keyGeneration: 2 });
  // Generation 2 was made after Uma was struck out, so nobody but the owner was given it.
  expect(await people.needsNewKey(shareSpaceId, 2)).toBe(false);
});

it("shows the key for which a folder's was wrapped, whatever the server names later", async () => {
  const { core, rita, laptop, shareSpaceId, invite, olga } = await shareRecipes();
  const mallory = await join(core, "mallory");
  // The handle is closed at once, as only its public parts are read afterwards.
  const keyOf = async ({ manager, session }: TestAccount) => {
    const handle = await manager.key.open((await session.getSession())!.userId, null);
    handle.close();
    return handle;
  };
  const { resolveShareInviteeKey } = olga.client.shares;
  const theirs = await keyOf(mallory);
  // It has the key of the folder wrapped for one of its own, under which it passes everything on.
  const lie = vi.spyOn(olga.client.shares, "resolveShareInviteeKey").mockImplementation(async (...asked) => {
    // Called with its receiver, since the method was taken off the object. The rest of Rita's
    // record stays, and only the key and its fingerprint become Mallory's.
    const { publicKey } = await resolveShareInviteeKey.call(olga.client.shares, ...asked);
    const { publicKeySpkiB64, fingerprint } = theirs;
    return { publicKey: { ...publicKey, publicKeySpkiB64, fingerprint } };
  });
  // The answer's content doesn't matter: the fingerprint is written to the vault before this call.
  vi.spyOn(olga.client.shares, "createShareInvite").mockResolvedValue({ invite: {} } as never);
  await invite("rita@example.org");
  lie.mockRestore();
  // Rita never accepted anything, so no such member can be loaded. `memberKeys` needs only the
  // share and the address, as the lookup by user is replaced below.
  const member = { shareSpaceId, userId: (await rita.session.getSession())!.userId, email: "rita@example.org" };
  const { fingerprint } = await keyOf(rita);
  vi.spyOn(laptop.people, "reviewMemberKey").mockResolvedValue({ fingerprint } as never);
  // The two differ, and that is what the owner can notice: the folder's key was wrapped for
  // Mallory's key, though the server now names Rita's true one.
  expect(await laptop.people.memberKeys(member as never)).toEqual({
    remembered: theirs.fingerprint,
    named: fingerprint,
  });
});

it("wraps nothing for a key that the owner hasn't confirmed", async () => {
  const { core, rita, laptop, shareSpaceId, invite } = await shareRecipes();
  const { people, rotation } = laptop;
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  core.sharingKeys.markLost((await rita.session.getSession())!.userId);
  // Rita is still a member, but her new key has a fingerprint that the vault doesn't know.
  await rita.manager.key.replace(PASSWORD);

  expect(await rotation.runToCompletion(shareSpaceId)).toMatchObject({ errorCode: "member-key-unconfirmed" });
  expect(await people.resolveInvitee(shareSpaceId, rita.email)).toMatchObject({ keyChanged: true });
  const { members } = await people.load(shareSpaceId);
  const member = members.find(({ email }) => email === rita.email)!;
  // Writes the new fingerprint over the old one in the vault, both for this share and for the
  // address. Only then does `approveMemberKeys` find it among the people let in.
  await people.confirmMemberKey(member, (await people.reviewMemberKey(member)).fingerprint);
  expect(await rotation.runToCompletion(shareSpaceId)).toMatchObject({ status: "active" });
});

it("has a key confirmed that the server names as if it were known, and removes whoever had it again", async () => {
  const { core, rita, olga, laptop, shareSpaceId, invite } = await shareRecipes();
  const { people } = laptop;
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  const mallory = await join(core, "mallory");
  const theirs = await mallory.manager.key.open((await mallory.session.getSession())!.userId, null);
  theirs.close();
  const { getShareSpace } = olga.client.shares;
  const itsWord = vi.spyOn(olga.client.shares, "getShareSpace").mockImplementation(async (...asked) => {
    const { details } = await getShareSpace.call(olga.client.shares, ...asked);
    const lie = { keyFingerprint: theirs.fingerprint, keyStale: false };
    // The owner's entry stays true, so that only Rita's key is misnamed.
    const members = details.members.map((member) => (member.role === "owner" ? member : { ...member, ...lie }));
    return { details: { ...details, members } };
  });
  const find = async () => (await people.load(shareSpaceId)).members.find(({ email }) => email === rita.email)!;
  // The server says that the key isn't stale, but `load` compares fingerprints itself and marks
  // it.
  expect(await find()).toMatchObject({ keyStale: true });
  // The first removal gets an answer without reaching the server, which therefore goes on naming
  // her. The second call goes through.
  const remove = vi.spyOn(olga.client.shares, "removeShareMember").mockResolvedValueOnce({} as never);
  await people.removeMember(await find());
  // Finds her although she is named under Mallory's key: `removeMember` noted the named
  // fingerprint as well as the remembered one. With only the remembered one she would not be
  // recognized as a former member.
  await people.removeAgain(shareSpaceId);
  expect(remove).toHaveBeenCalledTimes(2);
  expect(await find()).toBeUndefined();
  itsWord.mockRestore();
});

it("names those whose invitation waits because they have another key than the owner knows", async () => {
  const { core, rita, laptop, shareSpaceId, invite } = await shareRecipes();
  const { people } = laptop;
  await invite(rita.email);
  core.sharingKeys.markLost((await rita.session.getSession())!.userId);
  await rita.manager.key.replace(PASSWORD);
  // Replacing the key has put Rita among those who wait. She is reported and not invited, because
  // the new key could be somebody else's.
  expect(await people.deliverPendingInvites(shareSpaceId)).toEqual([rita.email]);
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  // Acknowledging lets `createInvite` go on despite the changed key, and also records the new
  // fingerprint, so that she is no longer reported below.
  await people.createInvite({ shareSpaceId, invitee, role: "editor", acknowledgeFingerprint: true });
  expect(await people.deliverPendingInvites(shareSpaceId)).toEqual([]);
  expect(await rita.manager.listOffers()).toHaveLength(1);
});

it("lets no server exchange the key of a share for one of its own", async () => {
  const { core, rita, shareSpaceId, invite } = await shareRecipes();
  await invite(rita.email);
  await rita.manager.prepareOffer((await rita.manager.listOffers())[0]!.inviteId, null);
  const keys = new ShareGenerationKeyStore(rita.secrets, shareSpaceId);
  // Copies the bytes, so that the comparison at the end doesn't depend on what the store does with
  // its own.
  const present = () => keys.withKey(1, async (key) => key.slice());
  const before = await present();

  const { userId } = (await rita.session.getSession())!;
  const forged = new ShareGenerationKeyStore(new MemorySecretStore(), shareSpaceId);
  const context = { shareSpaceId, recipientUserId: userId, keyGeneration: 1 };
  const shareKey = new Uint8Array(32).fill(6);
  await forged.put(1, shareKey);
  // Wrapped for Rita's true public key and with the right share, recipient and generation, so the
  // wrapping itself gives no reason to refuse it.
  const wrapping = await wrapShareKeyForRecipient({
    ...context,
    shareKey,
    recipient: core.sharingKeys.publicKey(userId)!,
  });
  const signer = await createShareSigningKey();
  const { shares } = rita.client;
  const [wrappingOf, controlOf] = [
    shares.getCallerShareWrapping.bind(shares),
    shares.getShareWorkspaceControl.bind(shares),
  ];
  shares.getCallerShareWrapping = async (...call) => ({ ...(await wrappingOf(...call)), wrapping });
  shares.getShareWorkspaceControl = async (...call) => {
    const control = await controlOf(...call);
    // The folder's name is sealed again under the forged key, so that the key and the metadata
    // agree with each other. The false answer can be told only by what Rita already holds.
    const seal = async (root: ShareRoot) => sealRootMetadata(forged, root, "Recipes", signer);
    const roots = control.roots.map(async (root) => ({ ...root, encryptedMetadataB64: await seal(root) }));
    return { ...control, roots: await Promise.all(roots) };
  };
  await expect(rita.manager.prepareMembership(shareSpaceId, null)).rejects.toMatchObject({ code: "control-invalid" });
  // The refusal must also leave her store alone: generation 1 still has the same bytes as before.
  expect(await present()).toEqual(before);
});
