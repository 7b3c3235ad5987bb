/*
 * Pins down how files of a share are sealed, addressed and read back. Most tests seal with a fixed
 * key and place, open the result with one detail changed, and expect either the same content or a
 * certain error code. The rest cover closing a codec, presence messages, the metadata records of
 * other members, and the paths a shared folder accepts. Some expected values are literal because
 * stored data depends on them.
 */
import { expect, it } from "vitest";
import { fromBase64 } from "../../../shared/base64";
import { sha256Hex } from "../../../shared/json/digest";
import { createShareFileCodec, type ShareFileCodec, type ShareRevisionInput } from "./file-codec";
import { parseShareFileMetadata, validateSharePath } from "./file-metadata";

const KEY = new Uint8Array(32).fill(7);
const PLACE = { shareSpaceId: "s", rootScopeId: "r", keyGeneration: 1, parentRevId: "1-a", mergeParentRevId: null };
const bytesOf = (text: string) => new TextEncoder().encode(text);

/**
 * `input` alters what is sealed, `changes` what is handed to the opening side. `changes` is spread
 * last, so it also replaces fields of the sealed result, which is how tampering is imitated.
 */
async function roundTrip(codec: ShareFileCodec, input: Partial<ShareRevisionInput>, changes: object = {}) {
  const revision = { ...PLACE, relativePath: "a/b.md", bytes: bytesOf("seven ".repeat(100)), ...input };
  const { encoded } = await codec.encodeShareRevisionWithMeta(revision);
  return codec.decodeShareRevision({ ...PLACE, ...encoded, localRootPath: "Plans", ...changes });
}

it("opens what it sealed, and tells the server no word of it", async () => {
  const codec = await createShareFileCodec(KEY);
  const { encoded, meta } = await codec.encodeShareRevisionWithMeta({
    ...PLACE,
    ...{ relativePath: "a/b.md", bytes: bytesOf("seven"), fileId: "f1", createdBy: "Ada", createdAt: 5 },
  });
  // Other members read it by these names, in this order.
  expect(JSON.stringify(meta)).toBe(
    `{"version":2,"relativePath":"a/b.md","fileId":"f1","createdBy":"Ada","contentHash":"${sha256Hex("seven")}","originalSize":5,"compression":"gzip","createdAt":5,"deleted":false,"keyGeneration":1}`,
  );
  expect(await codec.decodeShareRevision({ ...PLACE, ...encoded })).toEqual({
    ...{ bytes: bytesOf("seven"), relativePath: "a/b.md", localPath: "a/b.md", meta },
  });
  // With `localRootPath` set to "Plans", the local path is put below it, while `relativePath`
  // stays as the members know it.
  expect((await roundTrip(codec, {})).localPath).toBe("Plans/a/b.md");
  expect(await roundTrip(codec, { bytes: new Uint8Array() })).toMatchObject({ meta: { compression: "gzip" } });
  // Null bytes stand for a deletion and have to come back as null, unlike the empty file above,
  // which is still a file.
  expect(await roundTrip(codec, { bytes: null })).toMatchObject({ bytes: null, meta: { originalSize: 0 } });
});

it("gives a file one address wherever it goes, and another one in each root and generation", async () => {
  const [codec, next] = await Promise.all([
    createShareFileCodec(KEY),
    createShareFileCodec(KEY.map((byte) => byte + 1)),
  ]);
  const token = await codec.pathTokenFor("a.md", "r");
  // A file without an id of its own is known as "p:" and its path, so both ways of asking must
  // give one address.
  expect(await codec.tokenForFileId("p:a.md", "r")).toBe(token);
  // Each differs from the first call in one respect: the id lacks the prefix, the root is "q", or
  // the key is another. Four distinct values in the set mean that none of them coincide.
  const others = [codec.tokenForFileId("a.md", "r"), codec.pathTokenFor("a.md", "q"), next.pathTokenFor("a.md", "r")];
  expect(new Set([token, ...(await Promise.all(others))]).size).toBe(4);
  // Servers have stored addresses of this form.
  expect(token).toBe("6gIVg3QF7_bvl8r72phpCY0ahqX6V7VMMVGyRCMJFhc");
});

// The second column changes what is sealed, the third what is opened. The replaced values are
// well-formed where possible: 43 base64url letters make 32 bytes, and 64 letters make 48. They
// thus fail on authentication, whereas "?" already fails as text.
it.each<[string, Partial<ShareRevisionInput>, object, string]>([
  ["at another address", {}, { pathToken: "A".repeat(43) }, "authentication-failed"],
  ["after another parent", {}, { parentRevId: "2-b" }, "authentication-failed"],
  ["in another root", {}, { rootScopeId: "q" }, "authentication-failed"],
  ["as a deletion", {}, { deleted: true, encryptedContent: null }, "tombstone-mismatch"],
  ["without its content", {}, { encryptedContent: null }, "tombstone-mismatch"],
  ["with another's content", {}, { encryptedContent: "A".repeat(64) }, "authentication-failed"],
  ["with no text of bytes", {}, { encryptedContent: "?" }, "invalid-input"],
  ["with a path that climbs out", { relativePath: "../x.md" }, {}, "invalid-path"],
  ["with an id that climbs out", { fileId: "p:../x.md" }, {}, "invalid-path"],
  ["with half of a trash note", { trashedAt: 5 }, {}, "invalid-input"],
  ["with parents that are one", { mergeParentRevId: "1-a" }, {}, "invalid-input"],
])("refuses a file %s", async (_, input, changes, code) => {
  await expect(roundTrip(await createShareFileCodec(KEY), input, changes)).rejects.toMatchObject({ code });
});

it("takes no more than it was told to, and nothing once it is closed", async () => {
  const codec = await createShareFileCodec(KEY);
  // The sample of `roundTrip` has 600 bytes, far above 5, so sealing is refused. Opening has its
  // own check: "long text" has 9 bytes and was sealed by a codec that allows them.
  const small = await createShareFileCodec(KEY, { maxPlaintextBytes: 5 });
  await expect(roundTrip(small, {})).rejects.toMatchObject({ code: "size-limit" });
  const { encoded } = await codec.encodeShareRevisionWithMeta({
    ...PLACE,
    relativePath: "a",
    bytes: bytesOf("long text"),
  });
  await expect(small.decodeShareRevision({ ...PLACE, ...encoded })).rejects.toMatchObject({ code: "size-limit" });
  // Deliberately not awaited, so both are still under way when the codec closes. One text has 4
  // bytes and the other 5 * 200,000 = 1,000,000, so that they are likely to end at different
  // times.
  const sealing = ["late", "later".repeat(200_000)].map((text) =>
    codec.encodeShareRevisionWithMeta({ ...PLACE, relativePath: "a", bytes: bytesOf(text) }),
  );
  codec.close();
  // Closing twice has to do no harm.
  codec.close();
  // What was under way is sealed with the key, not with what is left of it, also once another one is done.
  const whole = await createShareFileCodec(KEY);
  // Another codec made from the same `KEY` opens both, which shows that closing the first one left
  // the caller's key bytes as they were.
  const opened = await Promise.all(
    sealing.map(async (one) => whole.decodeShareRevision({ ...PLACE, ...(await one).encoded })),
  );
  expect(opened.map(({ meta }) => meta.originalSize)).toEqual([4, 1_000_000]);
  await expect(codec.pathTokenFor("a", "r")).rejects.toMatchObject({ code: "codec-closed" });
  // 31 bytes instead of 32.
  await expect(createShareFileCodec(KEY.slice(1))).rejects.toMatchObject({ code: "invalid-input" });
});

it("tells the others who is at work, and nobody else", async () => {
  const codec = await createShareFileCodec(KEY);
  const news = { fileId: "f1", editing: true, at: 5, by: "Ada" };
  // The message is bound to its place: with another root the same text no longer opens.
  const text = await codec.encodePresence(PLACE, news);
  expect(fromBase64(text)).not.toEqual(bytesOf(JSON.stringify(news)));
  expect(await codec.decodePresence(PLACE, text)).toEqual(news);
  await expect(codec.decodePresence({ ...PLACE, rootScopeId: "q" }, text)).rejects.toMatchObject({
    code: "authentication-failed",
  });
  // 1,028 letters decode to 771 bytes. The code is "invalid-input" and not
  // "authentication-failed", so the text is turned down before its seal is in question.
  await expect(codec.decodePresence(PLACE, "A".repeat(1028))).rejects.toMatchObject({ code: "invalid-input" });
});

const LEGACY = {
  ...{ version: 1, relativePath: "a.md", contentHash: sha256Hex(""), originalSize: 0, compression: "identity" },
  ...{ createdAt: 5, deleted: true, keyGeneration: 1 },
};
/**
 * Version 2 must name a `fileId`; version 1 has none and is given one made from its path.
 */
const CURRENT = { ...LEGACY, version: 2, fileId: "f1" };

// The last column is the id that reading must give, or undefined where the whole record must be
// refused. The long id has 3,950 characters but 11,850 bytes in UTF-8, so a limit counted in
// characters could miss it.
it.each<[string, object, string | undefined]>([
  ["an old record", LEGACY, "p:a.md"],
  ["a present record", CURRENT, "f1"],
  ["an old record with new members", { ...LEGACY, createdBy: "Ada" }, undefined],
  ["a present record without an id", { ...LEGACY, version: 2 }, undefined],
  ["an unknown version", { ...CURRENT, version: 3 }, undefined],
  ["an unknown member", { ...CURRENT, colour: "red" }, undefined],
  ["half of a trash note", { ...CURRENT, trashedAt: 5 }, undefined],
  ["another reason", { ...CURRENT, trashedAt: 5, trashReason: "lost" }, undefined],
  ["an odd hash", { ...CURRENT, contentHash: sha256Hex("").toUpperCase() }, undefined],
  ["an id with which nobody else could seal the file", { ...CURRENT, fileId: "一".repeat(3950) }, undefined],
  ["no path", { ...CURRENT, relativePath: "" }, undefined],
])("reads what a member sealed, or none of it: %s", (_, record, fileId) => {
  // Kept as a function, because `toThrow` has to make the call itself.
  const read = () => parseShareFileMetadata(bytesOf(JSON.stringify(record)));
  if (fileId === undefined) expect(read).toThrow();
  else expect(read()).toMatchObject({ fileId });
});

// An empty path passes only with the second argument set. "con" is accepted although Windows
// reserves that name.
it("knows which paths can stand in a shared folder", () => {
  for (const path of ["a/b.md", "con", "é.md"]) expect(() => validateSharePath(path)).not.toThrow();
  expect(() => validateSharePath("", true)).not.toThrow();
  // Windows drops dots and spaces at the end of a name, so "a. " and "a." would fall together with
  // "a". The last path spells é as a letter and a combining accent, which would be a second
  // spelling of the same name.
  for (const path of ["", "/a", "\\a", "C:/a", "a\\b", "a//b", "a/./b", "a/../b", "a. /b", "a./b", "a|b", "e\u0301"]) {
    // The path is passed as the message, so that a failure within the loop tells which one was let
    // through.
    expect(() => validateSharePath(path), path).toThrow();
  }
});
