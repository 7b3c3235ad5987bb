/*
 * Checks how file revisions are sealed and opened again: whole contents, deletions, moves, updates
 * and contents that travel as blobs. Most tests seal something under one fixed key and a shared
 * place, open it, and then change one thing at a time to see it refused. The stage of the error
 * tells which step refused it, so these expectations also fix the order of the checks.
 */
import { concatBytes } from "@noble/hashes/utils.js";
import { expect, it } from "vitest";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { sha256Hex } from "../../../shared/json/digest";
import { blobOfContent, contentOfBlob, travelsAsBlob } from "./blobs";
import { gunzipWithLimit, gzipBytes } from "./gzip";
import { decodeRevision } from "./long-content";
import {
  decodeFilePayload,
  encodeFilePayload,
  encodeMovePayload,
  encodeSealedContent,
  FilePayloadError,
  openFileMeta,
  openLineage,
  parseFilePayloadMeta,
  sealContent,
  sealUpdate,
} from "./payload";

const key = new Uint8Array(32).fill(7);
/**
 * 1100 bytes that repeat themselves, so that packing surely makes them shorter.
 */
const bytes = new TextEncoder().encode("rare words ".repeat(100));
const place = { vaultId: "v", path: "a.md", parentRevId: "1", deleted: false };
const gone = { ...place, deleted: true };

it("opens a revision only where its author put it, and only whole", async () => {
  const sealed = await encodeFilePayload(key, { place, file: "f", bytes, now: 5, settles: ["s"] });
  const content = sealed.encryptedContent!;
  expect(content.length).toBeLessThan(bytes.length);
  const opened = await decodeFilePayload(key, place, content, sealed.encryptedMeta);
  expect(opened).toEqual({
    bytes,
    meta: {
      contentHash: sha256Hex(bytes),
      size: bytes.length,
      compression: "gzip",
      createdAt: 5,
      file: "f",
      settles: ["s"],
    },
  });
  // Each round changes one field of the place and leaves the rest, so every one of the four must
  // be bound to the metadata by itself.
  for (const elsewhere of [{ vaultId: "w" }, { path: "b.md" }, { parentRevId: null }, { deleted: true }]) {
    await expect(openFileMeta(key, { ...place, ...elsewhere }, sealed.encryptedMeta)).rejects.toMatchObject({
      stage: "metadata-validate",
    });
  }
  // Random bytes don't pack, and their copies lie 65536 bytes apart, farther than the 32768 that
  // gzip looks back. The 1310720 bytes therefore gain nothing from packing and are kept as they
  // are.
  const picture = crypto.getRandomValues(new Uint8Array(65536));
  const video = new Uint8Array(20 * picture.length).map((_, at) => picture[at % picture.length]!);
  const packed = await encodeFilePayload(key, { place, file: "f", bytes: video, now: 5 });
  expect(packed.compression).toBe("identity");
  expect((await decodeFilePayload(key, place, packed.encryptedContent, packed.encryptedMeta)).bytes).toEqual(video);
  // The opposite case: five million zeros pack into very little and must still come out at full
  // length.
  const table = await encodeFilePayload(key, { place, file: "f", bytes: new Uint8Array(5_000_000), now: 5 });
  const long = await decodeRevision(key, place, table.encryptedContent, table.encryptedMeta);
  expect(long.bytes).toHaveLength(5_000_000);
  // Sealed for the same file, so this content can be decrypted, but it is one byte shorter than
  // the metadata says and fails the check after that.
  const other = await encodeFilePayload(key, { place, file: "f", bytes: bytes.subarray(1), now: 5 });
  // The same bytes sealed for another file can't even be decrypted, since a content is bound to
  // its file.
  const foreign = await encodeFilePayload(key, { place, file: "g", bytes, now: 5 });
  await expect(decodeFilePayload(key, place, other.encryptedContent, sealed.encryptedMeta)).rejects.toMatchObject({
    stage: "content-validate",
  });
  await expect(decodeFilePayload(key, place, foreign.encryptedContent, sealed.encryptedMeta)).rejects.toMatchObject({
    stage: "content-decrypt",
  });
  // Only a deletion may come without content.
  await expect(decodeFilePayload(key, place, null, sealed.encryptedMeta)).rejects.toMatchObject({
    stage: "content-decrypt",
  });
  // One changed byte of the key is noticed at the metadata already, with the same stage as a wrong
  // place.
  await expect(decodeFilePayload(key.with(0, 1), place, content, sealed.encryptedMeta)).rejects.toMatchObject({
    stage: "metadata-validate",
  });
});

// The sealed texts are fixed here instead of made anew. A change of the format that seals and
// opens consistently would pass the other tests but fail this one, and contents stored earlier
// could no longer be read.
it("opens what was sealed long ago", async () => {
  const stored = { vaultId: "v", path: "Notes/Plan.md", parentRevId: "7-abcdefghijklmnop", deleted: false };
  const content = "CQkJCQkJCQkJCQkJOA6MlL7wwWGgYcD3yaCKCTeyY/tkYf/Hb65GHtdF6k33P6s/9pC/+AzR/A==";
  const meta =
    "CQkJCQkJCQkJCQkJXKfn+9CEpA/UKqpLjsiZ/eSEWsoGipHyWc0kwuYXNk+y1oHy0GMfIE7WlyR1DNHnRGyt9nPynXdUXTGvM3dJ6w8dvzjtRd7A" +
    "6dn9F42NssE/xellwn2hn0eIeqQ86GAScRSn4KAy5SsY4/ByAZduO4ltfx384auMFqb90HgqYpDp9HpJTYgyz2oZkpEgDsRqR6vfqkJaWmC7Kw==";
  const { bytes: text } = await decodeFilePayload(key, stored, content, meta);
  expect(new TextDecoder().decode(text!)).toBe("Words.\n");
});

it("seals deletions, and tells those whose file lives on", async () => {
  // A deletion has no content, yet its metadata can tell that the file lives on elsewhere.
  const deletion = await encodeFilePayload(key, { place: gone, file: "f", bytes: null, now: 5, moved: "share" });
  expect(deletion.encryptedContent).toBeNull();
  const { bytes: none, meta } = await decodeFilePayload(key, gone, null, deletion.encryptedMeta);
  expect([none, meta.size, meta.moved]).toEqual([null, 0, "share"]);
  // The place isn't deleted here, so the mark for a moved file is refused.
  await expect(encodeFilePayload(key, { place, file: "f", bytes, now: 5, moved: "share" })).rejects.toThrow(
    "only a tombstone",
  );
  await expect(encodeFilePayload(key, { place: gone, file: "f", bytes, now: 5 })).rejects.toThrow(
    "must pass bytes=null",
  );
});

it("follows a file back through its moves, and no step that nobody made", async () => {
  // A path of 3504 characters, to show that the metadata of a move stays within its limit however
  // deep the target lies.
  const long = `${"folder/".repeat(500)}b.md`;
  const first = await encodeFilePayload(key, { place: { ...place, parentRevId: null }, file: "f", bytes, now: 1 });
  const content = await openFileMeta(key, { ...place, parentRevId: null }, first.encryptedMeta);
  const move = await encodeMovePayload(key, {
    vaultId: "v",
    file: "f",
    fromPath: "a.md",
    toPath: long,
    toBaseRevId: null,
    fromBaseRevId: "1",
    content,
    now: 2,
  });
  expect(move.encryptedMeta.length).toBeLessThan(ACCOUNT_LIMITS.maxEncryptedMetaLength);
  // The content goes along as the server has it.
  const arrived = await decodeFilePayload(key, { ...place, path: long }, first.encryptedContent, move.encryptedMeta);
  expect(arrived.bytes).toEqual(bytes);
  // The deletion at the old path names the target by its hash, which has 64 digits for a path of
  // any length.
  expect((await openFileMeta(key, gone, move.encryptedMetaDelete)).movedTo).toBe(sha256Hex(long));

  // Newest first, as the lineage is walked: revision 2 opens at the long path and leads back to
  // a.md, where revision 1 opens.
  const ancestors = [
    { revId: "2", parentRevId: "1", encryptedMeta: move.encryptedMeta, deleted: false },
    { revId: "1", parentRevId: null, encryptedMeta: first.encryptedMeta, deleted: false },
  ];
  const from = { vaultId: "v", path: long, parentRevId: "2" };
  expect((await openLineage(key, from, ancestors)).map(({ revId, meta }) => [revId, meta.contentHash])).toEqual([
    ["2", sha256Hex(bytes)],
    ["1", sha256Hex(bytes)],
  ]);
  // Revision 2 was sealed for the long path, so a walk that starts at a.md fails at its first
  // step.
  await expect(openLineage(key, { ...from, path: "a.md" }, ancestors)).rejects.toMatchObject({
    stage: "metadata-validate",
  });
  // Without revision 2 the list begins with 1 where the parent 2 is expected, and the gap is
  // refused.
  await expect(openLineage(key, from, ancestors.slice(1))).rejects.toMatchObject({ stage: "revision-validate" });
});

it.each([
  ["short", 1_000_000],
  ["long", 20_000_000],
])("unpacks no more than was said of a %s content", async (_, length) => {
  const packed = await gzipBytes(new Uint8Array(length));
  // The limit is inclusive: one byte less than the true length fails, and exactly the length
  // passes.
  await expect(gunzipWithLimit(packed, length - 1)).rejects.toThrow("gzip output exceeds limit");
  expect((await gunzipWithLimit(packed, length)).length).toBe(length);
  await expect(gunzipWithLimit(packed, -1)).rejects.toThrow("non-negative safe integer");
  // These bytes were never packed, so unpacking must fail and not return them as they are.
  await expect(gunzipWithLimit(bytes)).rejects.toThrow();
});

// Each text breaks at one check, and the second column is the part of the message that names it.
// The last one has all other fields, since a wrong mark for a move is to be the only thing left to
// refuse.
it.each([
  ["{", "is not valid JSON"],
  ["[]", "must be an object"],
  ['{"contentHash":"a","size":-1}', "meta.size"],
  ['{"contentHash":"a","size":1,"compression":"zip"}', "meta.compression"],
  ['{"contentHash":"a","size":1,"compression":"gzip","createdAt":1,"file":"f","moved":"folder"}', "meta.moved"],
])("refuses the metadata %s", (text, message) => {
  expect(() => parseFilePayloadMeta(text)).toThrow(message);
});

it("sends long content beside the frames, and takes back no other", async () => {
  // Base64 takes 4 characters for 3 bytes, so a limit of 4000 characters would leave room for 3000
  // bytes.
  const longest = (ACCOUNT_LIMITS.maxInlineContentLength / 4) * 3;
  expect([
    travelsAsBlob("a.mp4", longest + 1),
    travelsAsBlob("a.mp4", longest),
    travelsAsBlob("a.md", longest + 1),
  ]).toEqual([true, false, false]);
  const sealed = new Uint8Array([1, 2, 3]);
  const blob = await blobOfContent("v", sealed);
  expect(await contentOfBlob("v", blob.blobRef, blob.bytes)).toEqual(sealed);
  // The reference belongs to one vault, so the same blob is refused in another.
  await expect(contentOfBlob("w", blob.blobRef, blob.bytes)).rejects.toThrow("no blob reference");
  await expect(contentOfBlob("v", blob.blobRef, bytes)).rejects.toThrow("hash mismatch");
});

it("opens a content with the updates that came after it", async () => {
  // The versions differ only in the word at their start, 1100, 1106 and 1107 bytes long, so an
  // update is far smaller than a whole content.
  const versions = ["", "first ", "second "].map((word) => new TextEncoder().encode(word + "rare words\n".repeat(100)));
  const content = { vaultId: "v", file: "f" };
  let sealed = await sealContent(key, { ...content, bytes: versions[0]! });
  const stored = [sealed.content];
  for (const [index, version] of versions.slice(1).entries()) {
    // Each update builds on the version just before it and on the compression that the last step
    // returned, so they have to be sealed in order.
    const update = { ...content, bytes: version, before: versions[index]!, compression: sealed.compression };
    // Null means that the update would be larger than allowed, and the caller has to seal the
    // whole content instead.
    expect(await sealUpdate(key, { ...update, most: 10 })).toBeNull();
    sealed = (await sealUpdate(key, { ...update, most: 100 }))!;
    stored.push(sealed.content);
  }
  // The number counts the updates that follow the first content.
  expect(sealed.compression).toBe("gzip+2");
  const { encryptedMeta } = await encodeSealedContent(key, { place, file: "f", now: 5 }, sealed);
  // The pieces are joined in the order they were sealed, and the metadata of the last version
  // opens them all.
  const whole = concatBytes(...stored);
  expect((await decodeFilePayload(key, place, whole, encryptedMeta)).bytes).toEqual(versions[2]);
  // A missing first byte, a missing last byte, a content without its updates and two bare bytes
  // must all fail with the payload's own error, not with one from unpacking.
  for (const wrong of [whole.subarray(1), whole.subarray(0, -1), stored[0]!, new Uint8Array(2)]) {
    await expect(decodeFilePayload(key, place, wrong, encryptedMeta)).rejects.toBeInstanceOf(FilePayloadError);
  }
});
