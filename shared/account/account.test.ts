/*
 * Pins down the contract between client and server: which frames may be sent or accepted, which
 * paths, e-mail addresses and base64 texts pass, and which values the credential functions derive.
 * Three valid fixtures, a put, a subscription and a revision, are spread into table rows that
 * change a few members, so a refusal points at that change. The fixtures are never modified, so
 * the tests can run in any order. Expected texts and limits are written out where both sides
 * depend on them.
 */
import { describe, expect, it } from "vitest";
import { ACCOUNT_CALLS, accountPath } from "./calls";
import { VAULT_CAPABILITIES } from "./capabilities";
import { isCanonicalBase64, isEmail } from "./checks";
import {
  isPasswordProofs,
  normalizeEmail,
  passwordProof,
  passwordSalt,
  readPasswordProofs,
  readResetLink,
  resetToken,
  vaultCredential,
} from "./credentials";
import { encodeClientFrame } from "./encode-frame";
import { ACCOUNT_LIMITS } from "./limits";
import { clockOfRevision, hashOfVaultBlob, revisionId, vaultBlobRef } from "./revision-names";
import {
  type FileRevision,
  type FileRevisionPut,
  type FileSyncSubscribe,
  isFileHeadMessage,
  isFileRevision,
  isRelayPath,
  isVaultServerFrame,
} from "./vault-frames";

/**
 * Carries its content inline. Rows that move the content to a blob must therefore also set
 * `encryptedContent` to null, or the frame would name two sources.
 */
const put: FileRevisionPut = {
  type: "file-revision-put",
  vaultId: "v1",
  path: "Road.md",
  baseRevId: null,
  clientSeq: 1,
  encryptedContent: "AAAA",
  encryptedMeta: "bWV0YQ==",
  deleted: false,
};
/**
 * Both maps start empty, so the rows about size count only the entries that they add themselves.
 */
const subscribe: FileSyncSubscribe = {
  type: "file-sync-subscribe",
  vaultId: "v1",
  vaultKey: "k",
  deviceId: "d1",
  capabilities: Object.values(VAULT_CAPABILITIES),
  known: {},
  suppressed: {},
};
/**
 * A live revision with inline content. The number in front of `revId` equals `serverClock`, in the
 * form that `clockOfRevision` reads.
 */
const revision: FileRevision = {
  vaultId: "v1",
  path: "Road.md",
  revId: "7-aaaaaaaaaaaaaaaa",
  parentRevId: null,
  encryptedContent: "AAAA",
  blobRef: null,
  encryptedMeta: "bWV0YQ==",
  deleted: false,
  deviceId: "d1",
  serverClock: 7,
  createdAt: 1,
};
/**
 * Pads with a letter in front of the number, so keys stay distinct at any length. `known(500,
 * 4000)` gives 500 keys of 4000 characters, two million in all, while `known(3000)` gives many
 * short ones.
 */
const known = (count: number, length = 1) =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`${at}`.padStart(length, "n"), null]));
/**
 * The row for longer content adds four characters, a whole base64 group, so only the length goes
 * wrong and not the form.
 */
const longContent = "A".repeat(ACCOUNT_LIMITS.maxInlineContentLength);

// A null in the third column means that the frame is encoded. Entries of `known` and `suppressed`
// count together: 3000 and 2001 make 5001, which is refused. Page indexes start at zero, so 4095
// is the last of 4096. With 5000 keys of 4096 characters the refusal names the frame, not the
// subscription, so the order of the size checks matters.
describe("what a client may send", () => {
  it.each<[string, unknown, string | null]>([
    ["a put", put, null],
    ["a put of the longest content", { ...put, encryptedContent: longContent }, null],
    ["longer content", { ...put, encryptedContent: `${longContent}AAAA` }, "field-too-large"],
    ["the same as a blob", { ...put, encryptedContent: null, blobRef: "vaults/v1/a", blobSize: 9 }, null],
    [
      "a blob without bytes",
      { ...put, encryptedContent: null, blobRef: "vaults/v1/a", blobSize: 0 },
      "field-too-large",
    ],
    ["half a byte", { ...put, encryptedContent: null, blobRef: "vaults/v1/a", blobSize: 1.5 }, "field-too-large"],
    ["a path that leads out", { ...put, path: "../Road.md" }, "field-too-large"],
    ["no path", { type: "file-heads-get", vaultId: "v1", paths: [] }, "field-too-large"],
    ["three paths", { type: "file-heads-get", vaultId: "v1", paths: ["a", "b", "c"] }, "field-too-large"],
    ["33 capabilities", { ...subscribe, capabilities: Array(33).fill("a") }, "field-too-large"],
    ["a long capability", { ...subscribe, capabilities: ["a".repeat(101)] }, "field-too-large"],
    ["the last page", { ...subscribe, inventoryPage: { index: 4095, final: true } }, null],
    ["a page too many", { ...subscribe, inventoryPage: { index: 4096, final: true } }, "field-too-large"],
    ["too many entries", { ...subscribe, known: known(3000), suppressed: known(2001) }, "subscription-too-large"],
    ["too long entries", { ...subscribe, known: known(500, 4000) }, "subscription-too-large"],
    ["more than a frame", { ...subscribe, known: known(5000, 4096) }, "frame-too-large"],
    [
      "a huge question",
      { type: "blob-download-request", vaultId: "v1", fileId: "a", revId: "r", blobRef: "b".repeat(70_000) },
      "blob-control-too-large",
    ],
    ["a list", [put], "message-too-large"],
    ["a text", "put", "message-too-large"],
  ])("%s", (_, frame, reason) => {
    // Compares only the named members, so a success may carry more. A refusal has to give the
    // exact reason, and lists or bare texts must be refused without throwing.
    expect(encodeClientFrame(frame)).toMatchObject(reason === null ? { ok: true } : { ok: false, reason });
  });
});

// Content lies in exactly one place, inline or in a blob, and a deletion has none at all.
describe("what a client takes from the server", () => {
  it.each<[string, unknown, boolean]>([
    ["a revision", revision, true],
    ["one with its content in a blob", { ...revision, encryptedContent: null, blobRef: "vaults/v1/a" }, true],
    ["one with its content in two places", { ...revision, blobRef: "vaults/v1/a" }, false],
    ["one without content", { ...revision, encryptedContent: null }, false],
    ["a deletion", { ...revision, encryptedContent: null, deleted: true }, true],
    ["a deletion with content", { ...revision, deleted: true }, false],
    ["a path that leads out", { ...revision, path: "a/../../b" }, false],
  ])("%s", (_, value, accepted) => {
    // The same value is tried bare and then inside a frame, so the frame's check can't become
    // laxer than the record's.
    expect(isFileRevision(value)).toBe(accepted);
    const news = { type: "file-revision", vaultId: "v1", revision: value };
    expect(isVaultServerFrame(news)).toBe(accepted);
    // For the accepted rows only the vault differs here, which shows that a frame can't deliver a
    // revision of another vault.
    expect(isVaultServerFrame({ ...news, vaultId: "v2" })).toBe(false);
  });

  it("takes the newest revision of the path that it asked for alone", () => {
    const head = { type: "file-head", vaultId: "v1", path: "Road.md", revision };
    expect(isFileHeadMessage(head)).toBe(true);
    // Null is a full answer too: the path has no revision.
    expect(isFileHeadMessage({ ...head, revision: null })).toBe(true);
    expect(isFileHeadMessage({ ...head, path: "Other.md" })).toBe(false);
  });
});

// Names that some systems can't store, such as `con.txt` or one with a colon, still pass, since
// this check concerns only the shape of the path. Refused are empty, `.` and `..` segments,
// backslashes, control characters and half of a surrogate pair.
it.each([
  ["a/b.md", true],
  ["con.txt", true],
  ["a: b?.md", true],
  ["__proto__", true],
  ["", false],
  ["/a", false],
  ["a//b", false],
  ["a/./b", false],
  ["..", false],
  ["a\\b", false],
  ["a\nb", false],
  ["\ud83d", false],
])("passes on the path %j: %s", (path, accepted) => {
  expect(isRelayPath(path)).toBe(accepted);
});

// Two characters hold 12 bits but one byte needs 8, so the last four must be zero: Q is 010000 and
// passes, R is 010001 and doesn't. With three characters two bits are left over, which I (001000)
// keeps clear and J (001001) doesn't.
it.each([
  ["AQ==", true],
  ["AR==", false],
  ["AAI=", true],
  ["AAJ=", false],
  ["AAAA", true],
  ["AAA", false],
  ["AA=A", false],
  ["AA-_", false],
  ["", false],
])("knows the one way to write bytes as base64: %s", (text, accepted) => {
  // The limit of 8 is above the length of each row, so none of them fails for being too long.
  expect(isCanonicalBase64(text, 8)).toBe(accepted);
});

// Letters beyond ASCII pass. A leading hyphen could be read as an option, and a comma or line
// break could add recipients, so these are refused.
it.each([
  ["anna@example.org", true],
  ["änna+notes@bücher.example", true],
  ["-oQ/tmp@example.org", false],
  ["a@example.org, b@example.org", false],
  ["a@example.org\nBcc: b@example.org", false],
  ["a@b@example.org", false],
  ["@example.org", false],
  ["a@.org", false],
])("sends e-mails to %j: %s", (address, accepted) => {
  expect(isEmail(address)).toBe(accepted);
});

it("proves a password and a key without giving them away", () => {
  // Spaces and capitals must not change the salt, or the same password would give another proof
  // when the address is typed differently.
  expect(passwordSalt(" Anna@Example.org")).toEqual(passwordSalt("anna@example.org"));
  expect(passwordSalt("anna@example.org")).not.toEqual(passwordSalt("bert@example.org"));
  const secret = new Uint8Array(32).fill(7);
  // Accounts and vaults hang on these values for good.
  expect(passwordProof(secret)).toBe("1.f2jLmk6EoICw0Tiag8FXZNEC9gZ1besTZJ0lmHPBfmM");
  // The same 32 bytes give another text than the password proof, so neither can stand in for the
  // other.
  expect(vaultCredential(secret)).toBe("Ct-6y9rQipMo3XhHfLmLY_yZ767TGPjYVA4YPEBfjou");
  // Several proofs share one text, separated by a space. They are found by their number and not by
  // their place: the proof for 2 comes first here.
  const both = `${passwordProof(secret, 2)} ${passwordProof(secret, 1)}`;
  expect(isPasswordProofs(both)).toBe(true);
  expect(readPasswordProofs(both).get(2)).toBe(passwordProof(secret, 2));
  // A typed password doesn't have the form of a proof, so the body check of `login` and `register`
  // refuses it.
  expect(isPasswordProofs("correct horse battery staple")).toBe(false);
});

it("reads the link of an e-mail, or what is left of it", () => {
  const email = normalizeEmail("Änna@example.org");
  const token = resetToken(email, "s3cret");
  // The token follows the `#`, a part that browsers don't send to the server. It carries the
  // address, so the bare token below gives the same result.
  expect(readResetLink(` https://sync.example.org/reset#${token}\n`)).toEqual({ token, email });
  expect(readResetLink(token)).toEqual({ token, email });
  expect(readResetLink("https://sync.example.org/reset")).toBeNull();
});

it("names revisions and blobs so that both sides can read the names", () => {
  const id = revisionId(12, "abcdefghijklmnop");
  expect(clockOfRevision(id)).toBe(12);
  expect(clockOfRevision("12")).toBeNull();
  // The number lies above 9007199254740991, the largest safe integer, and would be rounded when
  // read, so the name has no clock.
  expect(clockOfRevision("9999999999999999-abcdefghijklmnop")).toBeNull();
  const hash = "a".repeat(64);
  expect(hashOfVaultBlob("v1", vaultBlobRef("v1", hash))).toBe(hash);
  // A blob's name belongs to one vault, and asking with another gives null instead of the hash.
  expect(hashOfVaultBlob("v2", vaultBlobRef("v1", hash))).toBeNull();
});

it("puts ids into addresses", () => {
  // The slash is escaped, or the id would add a segment and address another call.
  expect(accountPath(ACCOUNT_CALLS.getVaultWrapping.path, { vaultId: "a/b" })).toBe("/vaults/a%2Fb/key");
  expect(accountPath(ACCOUNT_CALLS.listVaults.path, {}, { cursor: null, limit: 5 })).toBe("/vaults?limit=5");
});
