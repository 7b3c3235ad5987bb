/*
 * Drives the rules for sessions, limits on guessing, storage room and vault access through a core
 * from createTestCore, calling its parts directly without HTTP. Time stands still unless a test
 * moves `fate.now`, so windows and expiry can be hit to the millisecond. Mails gather in `mails`,
 * where tests count them or take a token from their text. The second argument of the account calls
 * is the place they come from, and many limits turn on whether two calls share it.
 */
import { describe, expect, it } from "vitest";
import { passwordProof, vaultCredential } from "../../shared/account/credentials";
import { AccountRecords } from "../records/account-records";
import { openRecords } from "../records/database";
import { createTestCore, createTestVault, TEST_PASSWORD, TEST_VAULT_KEY } from "../test-core";

type TestVault = ReturnType<typeof createTestVault>;

const anna = { email: "anna@example.org", password: TEST_PASSWORD };
const wrong = { ...anna, password: passwordProof(new Uint8Array(32)) };
const MINUTE = 60_000;

describe("a session", () => {
  it("goes on with the old token until the new one was used: its answer may have got lost", () => {
    const { accounts, fate } = createTestCore();
    const first = accounts.register(anna, "here");
    const lost = accounts.refresh(first.refreshToken, "here");
    // Neither refresh used a new token, so the session is still at generation 0 and both answers
    // carry generation 1.
    const second = accounts.refresh(first.refreshToken, "here");
    expect(lost.refreshToken).not.toBe(second.refreshToken);
    // The first use of a generation 1 token makes takeToken confirm that generation, which is what
    // retires the replaced refresh token.
    accounts.authorise(second.sessionToken);
    // Calls that are under way still have the old session token.
    accounts.authorise(first.sessionToken);
    // A token is good only while its expiry lies after the present, so at this very millisecond it
    // is over already.
    fate.now = second.expiresAt;
    expect(() => accounts.authorise(second.sessionToken)).toThrow("sign in");
    // This token hasn't expired, as the refresh below shows. It is refused because takeToken also
    // compares the kind of token with the kind of call.
    expect(() => accounts.authorise(second.refreshToken)).toThrow("sign in");
    accounts.authorise(accounts.refresh(second.refreshToken, "here").sessionToken);
  });

  it("ends for whoever has it when a replaced token comes back: one of the two is a thief", () => {
    const core = createTestCore();
    const { connect, refreshToken: stolen } = createTestVault(core);
    const other = core.accounts.login(anna, "here");
    const thief = core.accounts.refresh(stolen, "there");
    // Connecting uses the thief's new session token, and that retires `stolen`. Without it the
    // refresh below would succeed, as a repeated one does in the test above.
    const device = connect("thief", { accountSessionToken: thief.sessionToken });
    expect(device.closed).toBeNull();
    // The hash of the replaced token is no longer found, so the session is looked up by the id in
    // front of the dot, ended, and its open connections closed.
    expect(() => core.accounts.refresh(stolen, "here")).toThrow("sign in");
    expect(device.closed).toBe("session_invalid");
    expect(() => core.accounts.refresh(thief.refreshToken, "there")).toThrow("sign in");
    // A second login has a session id of its own and outlives the end of the first.
    core.accounts.authorise(other.sessionToken);
  });

  it("is renewed sixty times in a quarter of an hour at most, whatever the account's other devices do", () => {
    const { accounts, fate } = createTestCore();
    const [{ refreshToken }, other] = [accounts.register(anna, "here"), accounts.login(anna, "here")];
    for (let times = 0; times < 60; times++) accounts.refresh(refreshToken, "here");
    // Renewals are counted by session id, so coming from another place doesn't help.
    expect(() => accounts.refresh(refreshToken, "there")).toThrow("too often");
    accounts.refresh(other.refreshToken, "here");
    fate.now += 15 * MINUTE;
    accounts.refresh(refreshToken, "here");
  });

  it("takes the password of a newer version as soon as one comes along", () => {
    const { accounts } = createTestCore();
    accounts.register(anna, "here");
    const newer = passwordProof(new Uint8Array(32).fill(8), 2);
    // With only a version 2 proof there is nothing to hold against the older version that is
    // stored, so the login fails like any wrong password.
    expect(() => accounts.login({ ...anna, password: newer }, "here")).toThrow("wrong");
    // Both proofs come in one text, parted by a space. The old one passes the check, then the
    // newer one replaces it in the records.
    accounts.login({ ...anna, password: `${newer} ${TEST_PASSWORD}` }, "here");
    accounts.login({ ...anna, password: newer }, "here");
    expect(() => accounts.login(anna, "here")).toThrow("wrong");
  });
});

describe("whoever guesses", () => {
  it("has ten tries for a password, from wherever, and then waits, unlike whoever is known", () => {
    const { accounts, fate } = createTestCore();
    accounts.register(anna, "here");
    for (let tries = 0; tries < 10; tries++) {
      expect(() => accounts.login(wrong, `there ${tries}`)).toThrow("wrong");
      fate.now += MINUTE;
    }
    // The wrong tries fell at minutes 0 to 9 and it is now minute 10. The first leaves the window
    // of 15 minutes at minute 15, hence 5 minutes to wait.
    const isLate = expect.objectContaining({ retryAfterMs: 5 * MINUTE });
    expect(() => accounts.login(anna, "a new place")).toThrow(isLate);
    // Strangers keep nobody out who comes from where the account is known.
    accounts.login(anna, "here");
    fate.now += 5 * MINUTE;
    accounts.login(anna, "a new place");
    // A known place is counted under address and place together, so it starts with ten tries of
    // its own.
    for (let tries = 0; tries < 10; tries++) expect(() => accounts.login(wrong, "here")).toThrow("wrong");
    // The limit is checked before the password is compared, so even the right one is refused.
    expect(() => accounts.login(anna, "here")).toThrow("too often");
    // The clock was wrong, and is set right.
    fate.now -= 600 * MINUTE;
    accounts.login(anna, "here");
  });

  it("has a hundred tries from one place, whosever the accounts are", () => {
    const { accounts } = createTestCore();
    for (let tries = 0; tries < 100; tries++) {
      // A new address each time keeps the limit of ten for one account out of play.
      expect(() => accounts.login({ ...wrong, email: `${tries}@example.org` }, "there")).toThrow("wrong");
    }
    expect(() => accounts.login(anna, "there")).toThrow("too often");
    expect(() => accounts.register(anna, "there")).toThrow("too often");
    // This would fail with an address in use if the refused registration above had left an account
    // behind.
    accounts.register(anna, "here");
  });

  it("has ten tries for a pairing code", () => {
    const core = createTestCore();
    const { userId, vaultId } = createTestVault(core);
    const code = core.vaults.mintPairingCode(userId, vaultId);
    for (let tries = 0; tries < 10; tries++) {
      expect(() => core.vaults.redeemPairingCode(`${tries}`, "there")).toThrow("valid");
    }
    expect(() => core.vaults.redeemPairingCode(code, "there")).toThrow("too often");
    // Five uses are all that a code has. The sixth is refused as not valid, not as too often.
    for (let uses = 0; uses < 5; uses++) expect(core.vaults.redeemPairingCode(code, "here")).toMatchObject({ vaultId });
    expect(() => core.vaults.redeemPairingCode(code, "here")).toThrow("valid");
  });

  it("fills nobody's letter box", () => {
    const { accounts, mails } = createTestCore();
    accounts.register(anna, "here");
    for (let asked = 0; asked < 4; asked++) accounts.requestReset(anna.email, "here");
    expect(() => accounts.requestReset(anna.email, "there")).toThrow("too often");
    // One mail for the registration and four for resets make the five that an address gets in an
    // hour. The refused request sent none.
    expect(mails).toHaveLength(5);
  });

  it("asks for twenty new passwords an hour, whosever they are", () => {
    const { accounts, fate } = createTestCore();
    // None of these addresses has an account. Requests are counted before the account is looked
    // up.
    for (let asked = 0; asked < 20; asked++) accounts.requestReset(`${asked}@example.org`, "there");
    expect(() => accounts.requestReset(anna.email, "there")).toThrow("too often");
    accounts.requestReset(anna.email, "here");
    fate.now += 60 * MINUTE;
    accounts.requestReset(anna.email, "there");
  });
});

it("shares little room with all other accounts that nobody has confirmed, though they could be", () => {
  const database = openRecords(":memory:");
  const note = "a".repeat(600_000);
  const before = createTestVault(createTestCore({ database, seed: 1 }), "vault-0", "before@example.org");
  const core = createTestCore({ database, hasMail: true });
  // 10 MB beyond what the server leaves alone.
  core.fate.freeBytes = 1024 ** 3 + 10_000_000;
  const [first, second, admitted] = ["1", "2", "3"].map((name) => {
    return createTestVault(core, `vault-${name}`, `${name}@example.org`);
  }) as [TestVault, TestVault, TestVault];
  const store = (vault: Pick<TestVault, "connect">) => {
    core.fate.now += 1000;
    return vault.connect("one").put("a", null, note);
  };
  expect(store(first).type).toBe("file-revision-ack");
  // One note of 600,000 characters fits into what unconfirmed accounts share and two don't, though
  // 10 MB are free.
  expect(store(second)).toMatchObject({ code: "storageFull" });
  // Nor do they get more by leaving behind what they had.
  core.vaults.removeAll(first.userId);
  expect(store(second)).toMatchObject({ code: "storageFull" });
  // Mails lie in the order of registration with this core, so index 1 holds the link of `second`.
  core.accounts.verifyEmail(/token=(\S+)/.exec(core.mails[1]!.text)![1]!);
  // `admitted` never confirms its address. Being let in by whoever runs the server lifts the limit
  // as well.
  new AccountRecords(database).authoriseSync(admitted.userId);
  for (const vault of [second, admitted]) expect(store(vault).type).toBe("file-revision-ack");
  // Whoever was here before keeps the room that they had.
  const { sessionToken: accountSessionToken } = core.accounts.login({ ...anna, email: "before@example.org" }, "here");
  const device = { connect: (deviceId: string) => before.connect(deviceId, { accountSessionToken }) };
  expect(store(device).type).toBe("file-revision-ack");
});

it("has a vault opened only by its account and its key", () => {
  const core = createTestCore();
  const { userId, vaultId } = createTestVault(core);
  const other = createTestVault(core, "vault-2", "bert@example.org");
  const key = vaultCredential(TEST_VAULT_KEY);
  const wrapping = { wrappedVaultKeyB64: "BBBB", kdfParamsJson: "{}", saltB64: "BBBB", vaultKey: key };
  expect(() => core.vaults.wrapping(other.userId, vaultId)).toThrow("no such vault");
  // The key in `wrapping` is the right one, so it is the account alone that fails here. The next
  // call has the right account and a wrong key.
  expect(() => core.vaults.replaceWrapping(other.userId, vaultId, wrapping)).toThrow("no such vault");
  expect(() => core.vaults.replaceWrapping(userId, vaultId, { ...wrapping, vaultKey: "other" })).toThrow("key");
  core.vaults.replaceWrapping(userId, vaultId, wrapping);
  expect(core.vaults.wrapping(userId, vaultId)).toMatchObject({ wrappedVaultKeyB64: "BBBB" });
});
