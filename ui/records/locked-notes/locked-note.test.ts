/*
 * Exercises locked notes from the inside out: first the encrypted envelopes alone, then whole note
 * files that are sealed to text, parsed and opened again. The cases share one key, one note and
 * one stored file text, which is both the expected output of sealing and the starting point for
 * renamed, altered and damaged variants. Opening takes a parsed file rather than text, so a case
 * that starts from text parses it first.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { openLockedNote, type SealLockedNoteInput, sealLockedNote } from "./locked-note";
import { describeLockedNoteError } from "./locked-note-error";
import { isLockedNoteHeader, parseLockedNoteFile, serializeLockedNoteFile } from "./locked-note-file";
import { openEnvelope, sealEnvelope } from "./sealed-envelope";

/**
 * Bytes 0 to 31, which AES takes as a 256-bit key. The cases share this array, so none may wipe
 * it.
 */
const KEY = Uint8Array.from({ length: 32 }, (_, index) => index);
const LOCKER = { keyId: "k1", key: KEY };
const bytes = (text: string) => new TextEncoder().encode(text);

/** As the first version wrote it: it must open for ever. */
const STORED = `---
id: n1
type: journal
title: My day
private: true
locked: 1
lockedKey: k1
lockedAssets: [img/a.png]
lockedAssetMoves: "[]"
---
This note is locked. Open it in Quimbel to read it; changing the text below destroys it.
-----BEGIN QUIMBEL LOCKED NOTE-----
BwcHBwcHBwcHBwcHdEjQflU++9ar/GHr5D6D9YNmr16l2t13l99k2mrvbnVKK54au2CT/W2a/ZPv
OvR61RvWKqfEdSteVMOfS5cPN4uZFYxGdMmejIF2Jw==
-----END QUIMBEL LOCKED NOTE-----
`;

/**
 * The markdown carries a header of its own, which is sealed with it, and the "ü" takes two bytes
 * in UTF-8.
 */
const note: SealLockedNoteInput = {
  header: { id: "n1", type: "journal", title: "My day", lockedAssets: ["img/a.png"] },
  extraHeader: { lockedAssetMoves: "[]" },
  payload: { markdown: "---\nid: n1\nmood: good\n---\nSecret ü" },
};
/**
 * Turns the null for an ordinary note into a failure, so that the cases get a parsed note without
 * checking.
 */
const parsed = (text: string) => {
  const result = parseLockedNoteFile(text);
  if (!result) throw new Error("not locked");
  return result;
};

describe("envelopes", () => {
  it("open only with the same key, bytes and additional data", async () => {
    const sealed = await sealEnvelope(KEY, bytes("text"), bytes("a"));
    expect(await openEnvelope(KEY, sealed, bytes("a"))).toEqual(bytes("text"));
    await expect(openEnvelope(KEY, sealed, bytes("b"))).rejects.toThrow();
    await expect(openEnvelope(KEY, sealed)).rejects.toThrow();
    await expect(
      openEnvelope(
        KEY.map((byte) => byte ^ 1),
        sealed,
        bytes("a"),
      ),
    ).rejects.toThrow();
    // With four bytes of text, the nonce takes indexes 0 to 11, the ciphertext 12 to 15 and the
    // tag 16 to 31, so index 20 changes the tag. `with` copies, which leaves `sealed` intact for
    // the next check.
    await expect(openEnvelope(KEY, sealed.with(20, (sealed[20] ?? 0) ^ 1), bytes("a"))).rejects.toThrow();
    // The nonce must differ between two seals under one key, since AES-GCM loses its protection
    // when one is repeated.
    expect((await sealEnvelope(KEY, bytes("text"))).slice(0, 12)).not.toEqual(sealed.slice(0, 12));
  });

  it("hold 28 bytes beside the text", async () => {
    const empty = await sealEnvelope(KEY, new Uint8Array());
    expect(empty.length).toBe(28);
    expect((await openEnvelope(KEY, empty)).length).toBe(0);
    // One byte under the 12 of the nonce and 16 of the tag is refused by length, before any
    // decryption, hence the exact message.
    await expect(openEnvelope(KEY, empty.slice(0, 27))).rejects.toThrow("envelope too short");
  });

  // One row has the right type but 11 bytes, the other 12 entries but a plain array; each fails a
  // different half of the check.
  it.each([[new Uint8Array(11)], [Array(12).fill(0)]])(
    "refuse a random source that gives too little",
    async (drawn) => {
      await expect(sealEnvelope(KEY, bytes(""), undefined, { randomBytes: () => drawn as never })).rejects.toThrow(
        "envelope random source must return 12 bytes",
      );
    },
  );
});

describe("locked notes", () => {
  it("keep their stored form", async () => {
    // A fixed nonce makes sealing repeatable, so the text can be compared whole. Even another
    // order of the sealed JSON's properties would show here.
    expect(await sealLockedNote(note, LOCKER, { randomBytes: (count) => new Uint8Array(count).fill(7) })).toBe(STORED);
    expect(await openLockedNote(parsed(STORED), LOCKER)).toEqual(note.payload);
  });

  it("give back whatever was sealed, under any id and title", async () => {
    const text = fc.string({ unit: "grapheme" });
    // Only the id is kept from being empty; title and markdown may be. Graphemes bring in
    // characters of several code points, which must survive both the header and the encryption.
    await fc.assert(
      fc.asyncProperty(text.filter(Boolean), text, text, async (id, title, markdown) => {
        const header = { ...note.header, id, title };
        const file = parsed(await sealLockedNote({ header, payload: { markdown } }, LOCKER));
        expect(file.header).toMatchObject({ id, title });
        expect(await openLockedNote(file, LOCKER)).toEqual({ markdown });
      }),
      { numRuns: 50 },
    );
  });

  it("hold large texts and their links", async () => {
    // Link bindings are stored only when there are some, and opening checks no more than that they
    // are an array, so a stand-alone object will do.
    const payload = { markdown: "x".repeat(300_000), linkBindings: [{ key: "b" }] as never };
    expect(await openLockedNote(parsed(await sealLockedNote({ ...note, payload }, LOCKER)), LOCKER)).toEqual(payload);
  });

  it("open after a rename, but not under another id or key", async () => {
    const file = parsed(STORED);
    const renamed = parsed(
      serializeLockedNoteFile({ ...file, header: { ...file.header, title: "New", lockedAssets: [] } }),
    );
    expect(renamed.header).toMatchObject({ title: "New", lockedAssets: [] });
    expect(renamed.extraHeader).toEqual(file.extraHeader);
    expect(await openLockedNote(renamed, LOCKER)).toEqual(note.payload);
    const as = (changes: object) => openLockedNote({ ...file, header: { ...file.header, ...changes } }, LOCKER);
    // The id is part of the additional data, so decryption itself fails. The other two changes are
    // caught by comparing the header before anything is decrypted, and so have codes of their own.
    await expect(as({ id: "n2" })).rejects.toMatchObject({ code: "tampered" });
    await expect(as({ lockedKey: "k2" })).rejects.toMatchObject({ code: "wrong-locker" });
    await expect(as({ locked: 2 })).rejects.toMatchObject({ code: "unsupported-version" });
  });

  it("of a newer version are known as locked and never written again", () => {
    // The body isn't read as armor, so "garbage" raises no error, and the missing type and assets
    // get defaults.
    const newer = parsed("---\nid: a\ntitle: b\nlocked: 2\nlockedKey: k\n---\ngarbage");
    expect(newer).toMatchObject({ ciphertext: null, header: { type: "note", lockedAssets: [] } });
    expect(() => serializeLockedNoteFile(newer)).toThrow("Cannot serialise a note without ciphertext.");
  });

  // Each row spoils the stored text in one place. The underscore belongs to the URL variant of
  // base64, not to the standard one, and an empty block counts as bad base64 rather than as a
  // missing block.
  it.each([
    ["no title", STORED.replace(/^title: .*\n/m, ""), "Locked note header is missing id or title."],
    ["no end", STORED.replace("-----END", "---END"), "Locked note has no armored block."],
    [
      "letters of another alphabet",
      STORED.replace("LOCKED NOTE-----\n", "LOCKED NOTE-----\n_"),
      "Locked note armor is not valid base64.",
    ],
    ["nothing in it", STORED.replace(/(NOTE-----)[^-]+(-----END)/, "$1\n$2"), "Locked note armor is not valid base64."],
  ])("are damaged with %s", (_, text, message) => {
    expect(() => parseLockedNoteFile(text)).toThrow(expect.objectContaining({ code: "malformed", message }));
  });

  it("are told from notes that merely have a property of that name", () => {
    // Without `lockedKey` the note is an ordinary one and gives null; with it, a missing title is
    // an error, as above.
    expect(parseLockedNoteFile("---\nlocked: 1\n---\ntext")).toBeNull();
    expect(parseLockedNoteFile("locked: 1")).toBeNull();
    expect(isLockedNoteHeader({ locked: true, lockedKey: "k" })).toBe(false);
  });

  it("explain their own errors only", () => {
    expect(describeLockedNoteError("wrong-locker")).toBe("This note was locked with a different locker password.");
    // Plain objects inherit "constructor", so a bare property lookup would find a function instead
    // of nothing.
    expect(describeLockedNoteError("constructor")).toBeNull();
  });
});
