/*
 * Tries the account client, the session store and the vault keys against a real account server,
 * which listens on a free port and keeps its data in a temporary folder. The tests share that
 * server, so those that sign up use different addresses. A device is a client with secrets and a
 * session of its own, and several of them play through one scenario; e-mails are read from the
 * server's folder. Where an answer or its timing must be odd, a small HTTP server, a replaced
 * `fetch` or a mocked client gives it instead.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { sha256 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { type RunningServer, startAccountServer } from "../../../server/account-server";
import { readSettings } from "../../../server/settings";
import { testBundle, wrapFor } from "../../../server/test-shares";
import { vaultCredential } from "../../../shared/account/credentials";
import { WriteQueues } from "../../../shared/write-queues";
import { MemorySecretStore } from "../../platform/secrets/memory-secret-store";
import type { DerivePasswordKey } from "../../records/locked-notes/password-derivation";
import type { AuthSession } from "../../records/sync/auth-session";
import { AccountApiClient } from "./account-client";
import { AccountError } from "./account-error";
import { DeviceSessionStore } from "./auth-session-store";
import { BlobTransfer } from "./blob-transfer";
import { HttpRequester } from "./http-requester";
import { chooseServer, getDefaultServerUrl } from "./server-choice";
import { changeVaultPassphrase, createVaultKey, redeemPairingCode, unlockVaultKey } from "./vault-keys";

/** As good as the real one for telling passwords apart, and a thousand times quicker. */
const derive: DerivePasswordKey = async ({ password, salt }) => sha256(utf8ToBytes(password + salt.join()));

/**
 * Set once for all tests. Accounts, vaults and mails that one test makes are still there for the
 * next.
 */
let folder: string;
let server: RunningServer;

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-account-"));
  // Port 0 lets the system choose a free one. The tests learn it from `server.address`.
  const env = { QUIMBEL_SERVER_FOLDER: folder, QUIMBEL_SERVER_PORT: "0" };
  server = await startAccountServer(readSettings(env), (error) => console.error(error));
});
afterAll(async () => {
  // The server is closed first, so that it no longer uses the folder when that is removed.
  await server.close();
  await rm(folder, { recursive: true });
});

/** A device of its own, as far as its account goes. */
function device(now = () => Date.now()) {
  // Client and session store get the same clock: the one converts the server's times to it, the
  // other compares them with it.
  const client = new AccountApiClient({ http: new HttpRequester(server.address), derive, now });
  const secrets = new MemorySecretStore();
  const queues = new WriteQueues();
  const session = new DeviceSessionStore({ secrets, client, now, lock: (name, work) => queues.run(name, work) });
  return { client, secrets, session, derive };
}

/** E-mails are written after their call was answered. */
function linkInMail(link: RegExp, group = 0): Promise<string> {
  // `waitFor` tries again for as long as this throws. It throws while there is no match, because
  // `exec` then gives null and a group is read from it.
  return vi.waitFor(async () => {
    const all = await readdir(path.join(folder, "mail"));
    const mails = await Promise.all(all.map((name) => readFile(path.join(folder, "mail", name), "utf8")));
    // The mails are searched as one text and the first match wins, so a pattern has to tell the
    // wanted mail from those of other tests.
    return link.exec(mails.join("\n"))![group]!;
  });
}

it("signs up, makes a vault, and opens it on a second device with the right passphrase alone", async () => {
  const [laptop, phone] = [device(), device()];
  // The address is typed with a space and a capital here, and plainly on the phone below. Both
  // must come to the same normalized address, since the password is stretched with it too.
  await laptop.session.saveSession(
    await laptop.client.register({ email: " Ada@Example.org", password: "violet tram 9" }),
  );
  const vaultId = "vault-1";
  // No answer came to the first try, which had another passphrase.
  await createVaultKey(laptop, { vaultId, name: "Personal", passphrase: "correct house battery" });
  // The same vault id as in the try before. This call has to succeed, and its passphrase is the
  // one that opens the vault from now on.
  await createVaultKey(laptop, { vaultId, name: "Personal", passphrase: "correct horse battery" });
  const key = laptop.secrets.entries.get(`vault-key:${vaultId}`)!;

  await phone.session.saveSession(await phone.client.login({ email: "ada@example.org", password: "violet tram 9" }));
  expect(await phone.session.withSession((token) => phone.client.listVaults(token))).toMatchObject([{ vaultId }]);
  await expect(unlockVaultKey(phone, { vaultId, passphrase: "correct horse" })).rejects.toMatchObject({
    code: "wrong",
  });
  // A refused passphrase must leave no key behind.
  expect(phone.secrets.entries.has(`vault-key:${vaultId}`)).toBe(false);
  await unlockVaultKey(phone, { vaultId, passphrase: "correct horse battery" });
  // The phone ends up with the very entry that the laptop made, so both can read the same vault.
  expect(phone.secrets.entries.get(`vault-key:${vaultId}`)).toEqual(key);

  // The tablet never signs in. The pairing code takes the place of a session, but the passphrase
  // is needed all the same.
  const tablet = device();
  const { code } = await laptop.session.withSession((token) => laptop.client.mintPairingCode(token, vaultId));
  // The code has to work in lower case too.
  const pairing = { pairingCode: code.toLowerCase(), passphrase: "correct horse battery", admit: async () => {} };
  expect(await redeemPairingCode(tablet, pairing)).toBe(vaultId);
  expect(vaultCredential(tablet.secrets.entries.get(`vault-key:${vaultId}`)!)).toBe(vaultCredential(key));
});

it("protects no vault by a passphrase that anybody guesses, or by the account's password", async () => {
  const laptop = device();
  const password = "violet tram 9";
  await laptop.session.saveSession(await laptop.client.register({ email: "ida@example.org", password }));
  const create = (passphrase: string) => createVaultKey(laptop, { vaultId: "ida", name: "Diary", passphrase });
  // The first three have 12 to 14 characters and are refused as common, whereas "short words" has
  // 11 and is too short. The account's password has 13, so its length is no obstacle: it is
  // refused for being the account's.
  for (const [passphrase, code] of [
    ["aaaaaaaaaaaa", "common"],
    ["123456789012", "common"],
    ["password2024!!", "common"],
    ["short words", "too-short"],
    [password, "account-password"],
  ] as const) {
    await expect(create(passphrase)).rejects.toMatchObject({ code });
  }
  // Also once the session was renewed.
  const { expiresAt } = (await laptop.session.getSession())!;
  // The clock stands at the very moment of expiry, so the store has to renew. It shares the
  // laptop's secrets, and `create` therefore meets the renewed session. The answer to a refresh
  // holds only tokens and their times, so what tells the account's password has to be carried over
  // from the old session.
  const later = new DeviceSessionStore({ ...laptop, now: () => expiresAt, lock: (_, work) => work() });
  await later.requireValidSession();
  await expect(create(password)).rejects.toMatchObject({ code: "account-password" });
  await create("correct horse battery");
  // A change of passphrase is held to the same rule as a new vault.
  await expect(
    changeVaultPassphrase(laptop, { vaultId: "ida", current: "correct horse battery", next: "aaaaaaaaaaaa" }),
  ).rejects.toMatchObject({ code: "common" });
});

it("gives a vault another passphrase, and says after each failure which one opens it", async () => {
  // The client is taken out on its own, so that `change` can pass one whose answers are decided by
  // the test.
  const { client, ...laptop } = device();
  await laptop.session.saveSession(await client.register({ email: "mae@example.org", password: "violet tram 9" }));
  const [vaultId, old, next] = ["vault-mae", "correct horse battery", "seven quiet lamps"];
  await createVaultKey({ ...laptop, client }, { vaultId, name: "Personal", passphrase: old });
  const key = laptop.secrets.entries.get(`vault-key:${vaultId}`)!;
  /** Whether the server heard of the change is up to each answer. */
  const change = (current: string, to: string, ...answers: (AccountError | "lost" | "arrives")[]) => {
    // Each queued answer settles one call. An error is thrown before the server hears anything,
    // "lost" lets the server make the change and then throws, and "arrives" does it plainly. Once
    // the queue is empty, calls arrive.
    const replaceVaultWrapping: typeof client.replaceVaultWrapping = async (...call) => {
      const answer = answers.shift() ?? "arrives";
      if (answer instanceof AccountError) throw answer;
      await client.replaceVaultWrapping(...call);
      if (answer === "lost") throw new AccountError("AccountTransportError", "timeout");
      return null;
    };
    // Bound to the client, because the method needs its `this` and is called on a plain object
    // below.
    const getVaultWrapping = client.getVaultWrapping.bind(client);
    const ports = { ...laptop, client: { getVaultWrapping, replaceVaultWrapping } };
    return changeVaultPassphrase(ports, { vaultId, current, next: to });
  };
  // Starts without any secrets, so the key can only come from what the server holds, opened by
  // this passphrase.
  const opens = async (passphrase: string) => {
    const phone = { ...laptop, client, secrets: new MemorySecretStore() };
    await unlockVaultKey(phone, { vaultId, passphrase });
    expect(phone.secrets.entries.get(`vault-key:${vaultId}`)).toEqual(key);
  };
  await expect(change("correct house", next)).rejects.toMatchObject({ code: "wrong" });
  const busy = new AccountError("AccountRateLimitError", "rate_limited", "Please wait.");
  // Being told to wait is a clear answer: nothing was changed, so the message can say that the old
  // passphrase still holds.
  await expect(change(old, next, busy)).rejects.toThrow("Please wait. The old passphrase still opens the vault.");
  await opens(old);

  const away = new AccountError("AccountTransportError", "unreachable");
  // The first call changes the passphrase but its answer is lost, and the second doesn't reach the
  // server. The device can't know which passphrase holds, so the message tells the person to keep
  // both. In fact it is the new one.
  await expect(change(old, next, "lost", away)).rejects.toThrow("keep both, and try again");
  await opens(next);
  // Nobody could know that, and the same words work again.
  await change(old, next);
  // The change just made named the old passphrase as the current one, though the server already
  // had the next. It must pass and leave the next in force.
  await opens(next);
  // Here the first call never reaches the server and the second arrives. One change makes both
  // calls itself, so its caller sees no error.
  await change(next, old, away, "arrives");
  await opens(old);
  await expect(opens(next)).rejects.toMatchObject({ code: "wrong" });
});

it("takes a new password by the link of the e-mail, and every other device is signed out", async () => {
  const { client, session } = device();
  await session.saveSession(await client.register({ email: "grace@example.org", password: "slow brown kettle" }));
  await client.requestReset("grace@example.org");
  // With the `m` flag the pattern takes one whole line, including what follows the `#`.
  const link = await linkInMail(/^http.*\/reset#.*$/m);
  // The capital letter must do no harm: the typed address is normalized before it is compared with
  // the link's.
  const next = (password: string, email = "Grace@example.org") => ({ email, password });
  const lies = expect.objectContaining({ code: "other_address" });
  // This can't be read as a link, so the client refuses it without asking the server.
  await expect(client.resetPassword("nonsense", next("other brown kettle"))).rejects.toMatchObject({
    code: "not_found",
  });
  // The server has written the link, and could name an address for whose account it wants a proof.
  await expect(client.resetPassword(link, next("other brown kettle", "ada@example.org"))).rejects.toEqual(lies);
  await client.resetPassword(link, next("other brown kettle"));
  // Whoever got no answer tries again.
  await client.resetPassword(link, next("other brown kettle"));
  // The repeat above passes although the link is used up: on "not found" the client tries to log
  // in with the new password, and takes success as proof that the reset is done. With a third
  // password that login fails, so the error comes through.
  await expect(client.resetPassword(link, next("third brown kettle"))).rejects.toMatchObject({ code: "not_found" });
  await expect(session.withSession((token) => client.me(token))).rejects.toMatchObject({ name: "AccountAuthError" });
  // The refused call has also made the store forget its session, so this device knows that it is
  // signed out.
  expect(await session.getSession()).toBeNull();
  const again = await client.login({ email: "grace@example.org", password: "other brown kettle" });
  // The client puts "not-registered" beneath the server's answer, so a state that the server names
  // would replace it.
  expect(await client.me(again.sessionToken)).toMatchObject({
    sharingKeyState: "not-registered",
    syncAuthorised: true,
  });
});

it("shares a folder, and gives it a new key once somebody has left", async () => {
  const shareSpaceId = "share-1";
  // Makes an account with a verified address and a registered sharing key. The result also serves
  // as the recipient that `wrapFor` takes.
  const join = async (name: string) => {
    const { client } = device();
    const email = `${name}@example.org`;
    const { userId, sessionToken: token } = await client.register({ email, password: "slow brown kettle" });
    // The server takes no sharing key before the address is verified, so this first try has to
    // fail.
    await expect(client.shares.registerAccountSharingKeyBundle(token, testBundle(name))).rejects.toMatchObject({
      code: "email_unverified",
    });
    // The folder holds other accounts' mails too, so the match begins at the one to this address.
    // It runs on across line breaks to the nearest verification link that begins a line, and group
    // 1 is the link alone.
    const link = await linkInMail(new RegExp(`To: ${email}[^]*?(?<=\\n)(http.*/verify\\?token=.*)`), 1);
    // The link's query is sent as a form, together with `made=yes`. `URLSearchParams` drops the
    // question mark at its start.
    await fetch(link, { method: "POST", body: new URLSearchParams(`${new URL(link).search}&made=yes`) });
    const { bundle } = await client.shares.registerAccountSharingKeyBundle(token, testBundle(name));
    expect(await client.shares.fetchAccountSharingKeyBundle(token)).toMatchObject({ bundle });
    return { client, token, email, userId, keyVersion: 1, fingerprint: bundle.fingerprint };
  };
  const [owner, guest] = [await join("olga"), await join("gert")];
  const { client, token } = owner;
  const vault = { vaultId: "vault-2", name: "Personal", vaultKeyHash: "a".repeat(64) };
  // Nothing in this test opens the vault, so what stands for its wrapped key needs no real
  // content.
  await client.createVault(token, { ...vault, wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" });
  const ownerWrapping = wrapFor(owner, shareSpaceId);
  await client.shares.createShareSpace(token, { shareSpaceId, originVaultId: vault.vaultId, ownerWrapping });
  // Kept apart because the same two fields are sent now, expected in the guest's workspace, and
  // sent again with the new key.
  const root = { rootScopeId: "root-1", encryptedMetadataB64: "AAAA" };
  await client.shares.addShareRoot(token, {
    shareSpaceId,
    ...root,
    keyGeneration: 1,
    acknowledgeAllMembersGainAccess: true,
  });

  // At first the guest is invited by address alone. The actual invitation needs a wrapping for
  // their public key, which is looked up next, and the waiting one is deleted once the other
  // exists.
  const waiting = await client.shares.createPendingShareInvite(token, {
    shareSpaceId,
    email: guest.email,
    role: "viewer",
  });
  expect(await client.shares.listPendingShareInvites(token, shareSpaceId)).toEqual({ pendingInvites: [waiting] });
  const { publicKey } = await client.shares.resolveShareInviteeKey(token, { shareSpaceId, email: guest.email });
  const offer = {
    inviteeUserId: guest.userId,
    role: "viewer",
    expiresAt: waiting.expiresAt,
    sealedNote: "note",
  } as const;
  await client.shares.createShareInvite(token, { shareSpaceId, ...offer, wrapping: wrapFor(publicKey, shareSpaceId) });
  await client.shares.deletePendingShareInvite(token, shareSpaceId, waiting.pendingInviteId);
  expect((await client.shares.listShareInvites(token, shareSpaceId, null)).invites).toHaveLength(1);

  const { invites } = await guest.client.shares.listReceivedShareInvites(guest.token);
  expect(invites).toMatchObject([{ ownerEmail: owner.email, sealedNote: "note" }]);
  await guest.client.shares.acceptShareInviteById(guest.token, invites[0]!.inviteId);
  expect((await guest.client.shares.listShareSpaces(guest.token, null)).shareSpaces).toMatchObject([{ shareSpaceId }]);
  expect(await guest.client.shares.getShareWorkspaceControl(guest.token, shareSpaceId)).toMatchObject({
    roots: [root],
  });
  await client.shares.setShareMemberRole(token, { shareSpaceId, userId: guest.userId, role: "editor" });
  const wrapping = { role: "editor", membershipState: "active", wrapping: { recipientUserId: guest.userId } };
  expect(await guest.client.shares.getCallerShareWrapping(guest.token, shareSpaceId)).toMatchObject(wrapping);
  // Refused while the guest is a member. The same call passes at the end, after the guest was
  // removed and the key replaced.
  await expect(client.deleteVault(token, vault.vaultId)).rejects.toMatchObject({ code: "vault_is_shared" });
  await client.shares.removeShareMember(token, { shareSpaceId, userId: guest.userId });
  await expect(guest.client.shares.getCallerShareWrapping(guest.token, shareSpaceId)).rejects.toMatchObject({
    name: "AccountGoneError",
    code: "membership_ended",
  });

  // A new key takes three calls in this order: the preparation names the next generation and the
  // members' public keys, the second announces the key by a commitment, and the third hands in the
  // wrappings and the roots' metadata.
  const { nextGeneration, memberPublicKeys } = await client.shares.getShareKeyRotationPreparation(token, shareSpaceId);
  await client.shares.beginShareKeyRotation(token, { shareSpaceId, nextGeneration, keyCommitment: "a".repeat(64) });
  const memberWrappings = memberPublicKeys.map((key) => wrapFor(key, shareSpaceId, nextGeneration));
  const rotation = { keyGeneration: nextGeneration, memberWrappings, rootMetadata: [root] };
  await client.shares.completeShareKeyRotation(token, { shareSpaceId, ...rotation });
  const { details } = await client.shares.getShareSpace(token, shareSpaceId);
  expect(details.shareSpace.keyState).toMatchObject({ status: "active", activeGeneration: nextGeneration });
  await client.deleteVault(token, vault.vaultId);
  // The second call finds no vault any more, and the client takes that as done.
  await client.deleteVault(token, vault.vaultId);
  // The shared folder has gone along with the vault it came from.
  expect((await client.shares.listShareSpaces(token, null)).shareSpaces).toEqual([]);
});

it("counts by the server's clock, and renews a token that the server finds too old", async () => {
  // This clock stands less than two hours into 1970, while the server goes by the real time. The
  // client shifts each time by the difference, so a token good for an hour ends at 5,000,000 +
  // 3,600,000 = 8,600,000 here.
  let now = 5_000_000;
  const { client, session } = device(() => now);
  await session.saveSession(await client.register({ email: "joan@example.org", password: "slow brown kettle" }));
  const first = (await session.getSession())!;
  expect(first.expiresAt - now).toBe(60 * 60_000);
  // The server knows neither of them: the one is too old, the other replaces it.
  await session.saveSession({ ...first, sessionToken: "old" });
  // The server refuses the token "old". The store then renews the session by its refresh token,
  // which is still good, and runs the work again, so the caller sees just the answer.
  const me = await session.withSession((token) => client.me(token));
  expect(me.email).toBe("joan@example.org");
  now += 60 * 60_000;
  // The token has now reached its end, and both calls ask at once. They must share one renewal, as
  // two would give different tokens.
  const tokens = await Promise.all([session.requireValidSession(), session.requireValidSession()]);
  expect(tokens[0]).toBe(tokens[1]);
});

// These mark the bounds: 9 characters are too few, 257 too many. Length alone isn't enough, and
// "mary.shelley" is the part before the @ of the very address that signs up below.
it.each([
  ["123456789", "password_too_short"],
  ["Password123!", "password_breached"],
  ["qwertyuiop12", "password_breached"],
  ["mary.shelley", "password_breached"],
  ["x".repeat(257), "password_too_long"],
])("refuses the password %s before anything is sent", async (password, code) => {
  const { client } = device();
  // `register` checks the password before it stretches it or calls the server.
  await expect(client.register({ email: "mary.shelley@example.org", password })).rejects.toMatchObject({ code });
});

it("tells a server that is away, slow or another from one that refuses", async () => {
  // The path picks the answer. Status 200 with other content than an account is no valid answer,
  // nor is a 404 without a code. A 503 counts as the server's own trouble whatever its body says.
  const answers: Record<string, [number, string]> = {
    "/html/auth/me": [200, "<!doctype html>"],
    "/old/auth/me": [200, '{"userId":"u"}'],
    "/gone/auth/me": [404, "not here"],
    "/proxy/auth/me": [503, "restarting"],
    "/busy/auth/me": [429, "{}"],
    "/full/auth/me": [507, '{"code":"storage_full","message":""}'],
  };
  const other = createServer((request, response) => {
    const answer = answers[request.url ?? ""];
    // Any other path, such as `/slow/auth/me`, gets no answer at all, so the request hangs until
    // its timeout.
    if (answer) response.writeHead(answer[0], { "Retry-After": "120" }).end(answer[1]);
  });
  // The port is known only once the server listens, so this has to come before its address is
  // read.
  await new Promise<void>((resolve) => other.listen(0, "127.0.0.1", resolve));
  const address = `http://127.0.0.1:${(other.address() as AddressInfo).port}`;
  const failureAt = async (base: string, timeoutMs?: number) => {
    const http = new HttpRequester(base, timeoutMs);
    const error: AccountError = await new AccountApiClient({ http, derive }).me("t").catch((e) => e);
    expect(error).toBeInstanceOf(AccountError);
    return [error.name, error.code, error.message.slice(0, 30)];
  };
  expect(await failureAt(`${address}/html`)).toEqual(["AccountAnswerError", "invalid_answer", expect.anything()]);
  expect(await failureAt(`${address}/old`)).toEqual(["AccountAnswerError", "invalid_answer", expect.anything()]);
  expect(await failureAt(`${address}/gone`)).toEqual(["AccountAnswerError", "invalid_answer", expect.anything()]);
  // The slash at the end must not be doubled: `/proxy//auth/me` has no answer in the table and
  // would hang.
  expect(await failureAt(`${address}/proxy/`)).toEqual(["AccountServerError", "server_error", expect.anything()]);
  expect(await failureAt(`${address}/full`)).toEqual(["AccountServerError", "storage_full", expect.anything()]);
  // The 120 seconds of `Retry-After` become 120,000 ms, which is worded as 2 minutes. The message
  // is cut after 30 characters, just behind that number.
  expect(await failureAt(`${address}/busy`)).toEqual([
    "AccountRateLimitError",
    "rate_limited",
    "Too many tries. Please wait 2 ",
  ]);
  expect(await failureAt(`${address}/slow`, 50)).toEqual(["AccountTransportError", "timeout", expect.anything()]);
  await expect(new BlobTransfer(address, 50).download(`${address}/slow`)).rejects.toThrow();
  // Unanswered requests may still hold connections, and `close` waits for those. Ending them first
  // lets it finish.
  other.closeAllConnections();
  await new Promise((resolve) => other.close(resolve));
  // Nothing listens there any more. That is a transport failure like the timeout, but with a code
  // of its own.
  expect(await failureAt(address)).toEqual(["AccountTransportError", "unreachable", expect.anything()]);
});

it("hears that something is done also from a browser, where such an answer has an empty body", async () => {
  const done = new Response("");
  // A `Response` can't be constructed with both a body and status 204, so the status is put over
  // it afterwards.
  Object.defineProperty(done, "status", { value: 204 });
  vi.stubGlobal("fetch", async () => done);
  // Registered before the expectation, so `fetch` is restored even if that fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  await expect(new HttpRequester("https://sync.example.org").request("PUT", "/vaults/v/key")).resolves.toBeUndefined();
});

it("never lets an old session take a newer one's place", async () => {
  // The token ends at 1000 on the test's clock and the refresh token far later, so a renewal stays
  // possible throughout.
  const session = (refreshToken: string): AuthSession => ({
    userId: "u",
    sessionToken: `for ${refreshToken}`,
    refreshToken,
    expiresAt: 1000,
    refreshExpiresAt: 9_000_000,
  });
  const queues = new WriteQueues();
  const client = {
    address: "https://example.org",
    refresh: vi.fn(async (_token: string) => session("renewed")),
    logout: vi.fn(async () => null),
  };
  const secrets = new MemorySecretStore();
  // 100 ms before the end the store already asks for a new token, though the old one would still
  // do.
  let now = 900;
  const store = new DeviceSessionStore({
    secrets,
    client,
    now: () => now,
    lock: (name, work) => queues.run(name, work),
  });
  await store.saveSession(session("first"));
  // Another window signs in while the renewal is under way. What comes back then belongs to a
  // session that is no longer stored, so it must not be written over the newer one.
  client.refresh.mockImplementationOnce(async () => {
    await store.saveSession(session("other window"));
    return session("renewed");
  });
  await expect(store.requireValidSession()).rejects.toMatchObject({ code: "session_superseded" });
  // The renewed session that nobody will use is logged out at the server.
  expect(client.logout).toHaveBeenCalledWith("for renewed");
  expect((await store.getSession())?.refreshToken).toBe("other window");

  // Without a network the token is used for as long as it lasts.
  const away = new AccountError("AccountTransportError", "unreachable");
  client.refresh.mockRejectedValue(away);
  // At 900 the token still lasts, so a failed renewal does no harm. At 1000 it has run out, and
  // the caller gets the network's error.
  expect(await store.requireValidSession()).toBe("for other window");
  now = 1000;
  await expect(store.requireValidSession()).rejects.toBe(away);

  const heard = vi.fn();
  // This listener comes first and throws, to show that the one after it is still told.
  store.onChange(() => {
    throw new Error("broken listener");
  });
  store.onChange(heard);
  // Puts broken JSON in the place of the stored session, whatever name the store keeps it under.
  await secrets.put([...secrets.entries.keys()][0]!, new TextEncoder().encode("{"));
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  expect(await store.getSession()).toBeNull();
  // A session that can't be read counts as none: the entry is removed, and the listener hears of
  // it once.
  expect([heard.mock.calls.length, secrets.entries.size]).toEqual([1, 0]);
});

// An address without a scheme gets https. Spaces around it and the slash at its end are dropped,
// but a path stays. Plain http is refused even for this machine.
it.each([
  [" sync.example.org/ ", "chosen", "https://sync.example.org"],
  ["https://example.org/quimbel/", "chosen", "https://example.org/quimbel"],
  ["http://example.org", "not-encrypted", ""],
  ["http://127.0.0.1:4700", "not-encrypted", ""],
  ["localhost:4700", "not-encrypted", ""],
  ["ftp://example.org", "no-address", ""],
  ["", "no-address", ""],
])("takes %j for the address of a server: %s", (typed, choice, address) => {
  const kept = new Map<string, string>();
  const store = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  };
  // The elements are evaluated in order, so the choice is made before the address is read back
  // from the same store.
  expect([chooseServer(typed, store), getDefaultServerUrl(store)]).toEqual([choice, address]);
});
