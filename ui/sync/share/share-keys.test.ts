/*
 * Follows a share's key through its life: kept and lent by a device's store, wrapped for one
 * recipient, and passed between the owner's devices. One sharing bundle, made when the module
 * loads, serves the tests of envelopes, invitations and unlocking. The last test runs several
 * devices over one in-memory vault, and its steps build on each other, from two rival keys to a
 * share that is forgotten.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { expect, it } from "vitest";
import { isShareKeyEnvelope } from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { sha256Hex } from "../../../shared/json/digest";
import { MemorySecretStore } from "../../platform/secrets/memory-secret-store";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import { SHARE_KEYS_PATH } from "../../records/sync/constants";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { createCryptoPrimitives } from "./crypto-primitives";
import { ShareGenerationKeyStore } from "./generation-keys";
import { createShareSigningKey } from "./generation-signature";
import { sealOfferNote, wrapShareKeyForRecipient } from "./key-envelopes";
import { OwnerShareKeys } from "./owner-keys";
import { generateSharingKeyBundle, toSharingPublicKeyRecord, unlockSharingKeyBundle } from "./sharing-key-bundle";
import { sealRootMetadata } from "./workspace-metadata";

const KEY = new Uint8Array(32).fill(7);

it("lends the key of a generation, and promotes the one that was prepared", async () => {
  const secrets = new MemorySecretStore();
  const keys = new ShareGenerationKeyStore(secrets, "s");
  const given = KEY.slice();
  await keys.candidates().put(2, given);
  // Wiping the caller's array mustn't reach the candidate. The callback below still gets the full
  // key, so the store has to keep a copy of its own.
  given.fill(0);
  // A prepared key doesn't count yet, and promoting generation 3, for which nothing was prepared,
  // leaves the candidate of 2 in place.
  expect(await keys.has(2)).toBe(false);
  await expect(keys.promote(3)).rejects.toThrow("share key is unavailable");

  await keys.promote(2);
  expect(secrets.entries.size).toBe(1);
  let lent = new Uint8Array();
  const failing = keys.withKey(2, async (key) => {
    expect(key).toEqual(KEY);
    lent = key as Uint8Array<ArrayBuffer>;
    throw new Error("no room");
  });
  await expect(failing).rejects.toThrow("no room");
  // This is the very array that the callback got, so the zeros show that the key is wiped even
  // when the callback throws. Whoever needs the bytes longer has to copy them.
  expect(lent).toEqual(new Uint8Array(32));

  // One share never gets the key of another, however their ids are spelled.
  expect(await new ShareGenerationKeyStore(secrets, "2:s").has(2)).toBe(false);
  for (const length of [31, 33]) await expect(keys.put(4, new Uint8Array(length))).rejects.toThrow("invalid share key");
  // Cuts the one stored key to 31 bytes. The store then throws rather than answering false, so a
  // damaged key isn't taken for one that was never there.
  await secrets.put([...secrets.entries.keys()][0]!, new Uint8Array(31));
  await expect(keys.has(2)).rejects.toThrow("malformed");
});

/** As good as the real one for telling passwords apart, and a thousand times quicker. */
const primitives = createCryptoPrimitives({
  argon2id: async ({ password, salt }) => sha256(utf8ToBytes(password + salt.join())),
});
/**
 * Made at the top level because the table of unlock cases below reads it while tests are
 * collected, before any of them runs.
 */
const bundle = await generateSharingKeyBundle("correct horse", { primitives });
const recipient = toSharingPublicKeyRecord(bundle, "bob", 1);
const context = { shareSpaceId: "s", recipientUserId: "bob", keyGeneration: 2 };
const wrap = (change: object = {}) =>
  wrapShareKeyForRecipient({ ...context, primitives, shareKey: KEY, recipient, ...change });

it("gives a share's key to the one person for whom it was wrapped", async () => {
  const handle = await unlockSharingKeyBundle(bundle, "correct horse", primitives);
  const envelope = await wrap();
  expect(isShareKeyEnvelope(envelope)).toBe(true);
  expect(await handle.unwrapShareKey(envelope, context)).toEqual(KEY);

  const other = await generateSharingKeyBundle("correct horse", { primitives, keyVersion: 2 });
  const stranger = await unlockSharingKeyBundle(other, "correct horse", primitives);
  const short = { ...envelope, wrappedShareKeyB64: toBase64(fromBase64(envelope.wrappedShareKeyB64).slice(1)) };
  // Envelope and context both say 3 here, so comparing them finds nothing. The unwrapping itself
  // has to fail, because the key was wrapped for generation 2.
  const relabelled = { ...envelope, keyGeneration: 3 };
  const later = { ...context, keyGeneration: 3 };
  // Functions rather than promises, so that each refusal starts only when the loop awaits it and
  // no rejection goes unhandled meanwhile.
  const refusals: [string, () => Promise<unknown>][] = [
    ["recipient-key-mismatch", () => stranger.unwrapShareKey(envelope, context)],
    ["context-mismatch", () => handle.unwrapShareKey(envelope, later)],
    // A server that calls an old key a new one.
    ["unwrap-failed", () => handle.unwrapShareKey(relabelled, later)],
    ["invalid-envelope", () => handle.unwrapShareKey(short, context)],
    ["invalid-envelope", () => handle.unwrapShareKey({ ...envelope, hkdfSaltB64: "AAAA" }, context)],
    ["context-mismatch", () => wrap({ recipientUserId: "eve" })],
    ["invalid-public-key", () => wrap({ recipient: { ...recipient, replacedAt: 5 } })],
    ["invalid-public-key", () => wrap({ recipient: { ...recipient, publicKeySpkiB64: other.publicKeySpkiB64 } })],
  ];
  for (const [code, refused] of refusals) await expect(refused()).rejects.toMatchObject({ code });

  handle.close();
  await expect(handle.unwrapShareKey(envelope, context)).rejects.toMatchObject({ code: "key-handle-closed" });
});

it("shows an invitation's words to the invited person, for this share", async () => {
  const handle = await unlockSharingKeyBundle(bundle, "correct horse", primitives);
  const note = { folderName: "Recipes", message: "Look!" };
  const sealed = await sealOfferNote({ primitives, recipient, shareSpaceId: "s", note });
  expect(sealed).not.toContain("Recipes");
  expect(await handle.openOfferNote(sealed, context)).toEqual(note);
  expect(await handle.openOfferNote(sealed, { ...context, shareSpaceId: "t" })).toBeNull();
  expect(await handle.openOfferNote("{", context)).toBeNull();
});

it.each([
  ["another password", "wrong horse", {}, "unlock-failed"],
  ["no password", "", {}, "invalid-input"],
  ["another public key", "correct horse", { fingerprint: "0".repeat(64) }, "invalid-bundle"],
  ["another version", "correct horse", { keyVersion: 2 }, "unlock-failed"],
  [
    "less work for whoever guesses the password",
    "correct horse",
    {
      encryptedPrivateKey: {
        ...bundle.encryptedPrivateKey,
        kdfParams: { ...bundle.encryptedPrivateKey.kdfParams, memMiB: 8 },
      },
    },
    "invalid-bundle",
  ],
])("doesn't open a sharing key with %s", async (_, password, change, code) => {
  await expect(unlockSharingKeyBundle({ ...bundle, ...change }, password, primitives)).rejects.toMatchObject({ code });
});

it("has every device of the owner use the key that the server took, and no other", async () => {
  const fs = new MemoryVaultFs();
  const vault = {
    encryptVaultSecret: (bound: Uint8Array, plaintext: Uint8Array) => sealEnvelope(KEY, plaintext, bound),
    decryptVaultSecret: (bound: Uint8Array, sealed: Uint8Array) => openEnvelope(KEY, sealed, bound),
  };
  const { data } = await openTestVault(fs);
  // Each call gives a device with an empty secret store of its own, while documents and vault are
  // shared. What a new device installs must therefore come from the vault's documents.
  const device = () => new OwnerShareKeys({ documents: data, vault, secrets: new MemorySecretStore() });
  const [laptop, phone, tablet] = [device(), device(), device()];
  await laptop.create("s");
  const address = { shareSpaceId: "s", rootScopeId: "r", keyGeneration: 2 };
  const { keyGeneration } = address;
  // Both begin the next generation, and the server takes the laptop's.
  const digests = [await laptop.prepare("s", keyGeneration), await phone.prepare("s", keyGeneration)];
  expect(new Set(digests).size).toBe(2);
  const sealed = await laptop.sealRoot(address, "Recipes", laptop.on("s").candidates());
  const root = { ...address, encryptedMetadataB64: sealed };
  // The phone has its own candidate for 2 and the tablet has none. Both must end up with the
  // laptop's key, as the digest shows.
  for (const owner of [phone, tablet]) {
    expect(await owner.install(root)).toBe(true);
    expect(await owner.on("s").withKey(keyGeneration, async (key) => sha256Hex(key))).toBe(digests[0]);
  }
  // A member could seal with the same key, but isn't the owner.
  const member = await createShareSigningKey();
  // The laptop isn't in the loop above, so its candidate is still there to seal with. Key and
  // address are right and only the signing key differs, so opening the metadata can't be enough
  // for an install.
  const forged = await sealRootMetadata(laptop.on("s").candidates(), address, "Recipes", member);
  expect(await device().install({ ...address, encryptedMetadataB64: forged })).toBe(false);

  await laptop.forgetBefore("s", 2);
  expect(await device().install(root)).toBe(true);
  const text = new TextDecoder().decode(await fs.read(SHARE_KEYS_PATH));
  // Generations lie under the digests of their keys, so both keys prepared for 2 stay side by
  // side, while the one from the share's creation is gone.
  expect(Object.keys(JSON.parse(text).s.generations).sort()).toEqual([...digests].sort());
  // The phone changed an older key at the same moment, and has brought it back.
  await phone.prepare("s", 1);
  // An old key that is back in the document doesn't become current again.
  expect(await tablet.isReplaced("s", 1)).toBe(true);
  await laptop.forget("s");
  // Asks a new device, since one that had installed the key could still hold it in its own store.
  expect(await device().install(root)).toBe(false);
});
