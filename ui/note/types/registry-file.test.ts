/*
 * Checks the registry file's reading, writing and saving on bytes held in memory. The first suite
 * parses small documents, compares their faults and types, and sends the results back through the
 * writer to see that foreign members survive. The second runs saves and repairs against a
 * simulated file that takes its changes one after another and counts its writes. Both draw on
 * `stored`, a valid document that mixes known members with unknown ones.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { jsonEqual } from "../../../shared/json/values";
import type { NoteTypeDefinitions, NoteTypeSaveRequest } from "./note-type";
import { DEFINITION_KEYS, PROPERTY_ENTRY_KEYS, parseNoteTypeRegistryDocument } from "./registry-file";
import { serializeNoteTypeRegistry } from "./registry-file-writer";
import { type NoteTypeSavePorts, repairNoteTypeRegistry, saveNoteTypeRegistry } from "./registry-save";

/**
 * A string goes in as it stands, so a case can hold text that isn't JSON: `""` gives zero bytes,
 * while `[]` gives the two characters of an empty list.
 */
const bytesOf = (value: unknown) => new TextEncoder().encode(typeof value === "string" ? value : JSON.stringify(value));
const textOf = (bytes: Uint8Array | null) => new TextDecoder().decode(bytes ?? undefined);
const parse = (value: unknown) => parseNoteTypeRegistryDocument(bytesOf(value));
/**
 * Keeps code and path only, as in `invalid-slug $.Book`, so the expectations fix the order and
 * place of faults but leave their wording free.
 */
const faults = (value: unknown) =>
  parse(value).snapshot.diagnostics.map((diagnostic) => `${diagnostic.code} ${diagnostic.path}`);

/**
 * Unknown members sit at every level: `$later-version` in the root, `sound` in an override,
 * `shelf` in a type and `unit` in a property entry. The keys `__proto__` and `constructor` are
 * names that a plain object used for lookups would seem to hold already.
 */
const stored = {
  "$later-version": { keep: [1] },
  $builtins: { task: { color: "#112233", sound: "ding" } },
  book: {
    shelf: "top",
    label: " Book ",
    properties: [{ key: "isbn", create: true, unit: "13" }, { key: "__proto__" }, { key: "constructor" }],
    folder: null,
  },
  novel: { label: "Novel", extends: "book", properties: [] },
};

describe("the registry file", () => {
  it("gives types and overrides, and keeps what it doesn't understand through a save", () => {
    const { snapshot, raw } = parse(stored);
    expect(snapshot.state).toBe("valid");
    expect(snapshot.sourceRevision).toMatch(/^sha256:[0-9a-f]{64}$/);
    expect(snapshot.definitions["book"]).toEqual({
      label: "Book",
      folder: null,
      properties: [{ key: "isbn", create: true }, { key: "__proto__" }, { key: "constructor" }],
    });
    expect(snapshot.builtinOverrides).toEqual({ task: { color: "#112233" } });

    // `novel` is missing here, so it must vanish from the file, although `raw` still holds it.
    const next: NoteTypeDefinitions = { book: { ...snapshot.definitions["book"]!, label: "Tome" } };
    const written = serializeNoteTypeRegistry(next, raw);
    // `shelf` and `unit` come back from `raw`, as the parsed definition has neither. `sound` stays
    // because no overrides are passed.
    expect(JSON.parse(textOf(written))).toEqual({
      "$later-version": { keep: [1] },
      $builtins: { task: { color: "#112233", sound: "ding" } },
      book: { ...stored.book, label: "Tome" },
    });
    // `toEqual` ignores the order of members, so the text itself has to show that the reserved
    // ones come first.
    expect(textOf(written).startsWith('{\n  "$later-version"')).toBe(true);
    expect(textOf(serializeNoteTypeRegistry(next, raw))).toBe(textOf(written));
    // Overrides that are passed replace the earlier set as a whole: `task` goes, with its `sound`,
    // because only `habit` is named.
    expect(textOf(serializeNoteTypeRegistry({}, raw, { habit: { folder: null } }))).toBe(
      JSON.stringify({ "$later-version": { keep: [1] }, $builtins: { habit: { folder: null } } }, null, 2),
    );
  });

  // Each row holds a title, a document and its faults in order. The rows also mark the limits: 21
  // header lines fail, while a label of 60 characters passes. The second `due` fails for its
  // `create` and still makes the third one a duplicate.
  it.each([
    ["empty", "", ["invalid-json $"]],
    ["a list", [], ["invalid-root $"]],
    ["nested beyond reason", `{"$x":${"[".repeat(20_000)}${"]".repeat(20_000)}}`, ["invalid-root $"]],
    [
      "a bad name",
      { Book: {}, "book-": {}, "shopping--list": {} },
      ["invalid-slug $.Book", "invalid-slug $.book-", "invalid-slug $.shopping--list"],
    ],
    ["a taken name", { "ta-sk": {} }, ["reserved-name $.ta-sk"]],
    [
      "bad entries",
      {
        a: 1,
        b: { label: " ", properties: {}, extends: "", folder: 1 },
        c: { label: "C", properties: [], extends: "event" },
      },
      [
        "invalid-entry $.a",
        "invalid-field $.b.label",
        "invalid-field $.b.properties",
        "invalid-field $.b.extends",
        "invalid-field $.b.folder",
        "behavioural-parent $.c.extends",
      ],
    ],
    [
      "bad properties",
      {
        a: {
          label: "A",
          properties: [
            { key: "due " },
            { key: "due", create: 1 },
            { key: "due" },
            { key: "x", headerMaxLines: 21 },
            { key: "y", headerLabel: " Y" },
            { key: "z", headerLabel: "z".repeat(60) },
          ],
        },
      },
      [
        "invalid-field $.a.properties[0].key",
        "invalid-field $.a.properties[1].create",
        "duplicate-property-key $.a.properties[2].key",
        "invalid-field $.a.properties[3]",
        "invalid-field $.a.properties[4]",
      ],
    ],
    [
      "bad overrides",
      {
        $builtins: {
          book: { folder: null },
          event: { folder: "x" },
          task: {},
          habit: { properties: [{ key: "a" }, { key: "a" }] },
        },
      },
      ["book", "event", "task", "habit"].map((type) => `invalid-builtin-override $.$builtins.${type}`),
    ],
  ])("names every fault: %s", (_, value, expected) => {
    expect(faults(value)).toEqual(expected);
    expect(parse(value).snapshot.state).toBe("malformed");
  });

  it("gives back what was written, whatever the keys", () => {
    // Keys and labels are drawn without outer blanks. The parser refuses such keys and trims such
    // labels, so either would spoil the comparison with the input.
    const key = fc.string({ minLength: 1 }).filter((text) => text === text.trim());
    // One generator serves types and property entries, so it avoids the known names of both. The
    // trip through JSON evens out values that JSON can't write back, such as -0, which becomes 0.
    const inert = fc.dictionary(
      key.filter((name) => ![...DEFINITION_KEYS, ...PROPERTY_ENTRY_KEYS].includes(name)),
      fc.jsonValue({ maxDepth: 2 }).map((value) => JSON.parse(JSON.stringify(value)) as unknown),
    );
    const entry = fc.tuple(inert, fc.record({ key, create: fc.boolean() }, { requiredKeys: ["key"] }));
    const type = fc.tuple(
      inert,
      fc.record(
        {
          label: key,
          icon: fc.string(),
          folder: fc.option(fc.string()),
          properties: fc
            .uniqueArray(entry, { selector: ([, own]) => own.key })
            .map((all) => all.map(([a, b]) => ({ ...a, ...b }))),
        },
        { requiredKeys: ["label", "properties"] },
      ),
    );
    const names = fc.stringMatching(/^x[a-z0-9]{0,5}$/);
    fc.assert(
      fc.property(
        fc.dictionary(
          names,
          type.map(([a, b]) => ({ ...a, ...b })),
        ),
        (root) => {
          const { snapshot, raw } = parse(root);
          // Comes first because a refused type would be missing from the definitions, and the
          // comparison below would then fail for a less obvious reason.
          expect(snapshot.diagnostics).toEqual([]);
          const written = serializeNoteTypeRegistry(snapshot.definitions, raw, snapshot.builtinOverrides);
          expect(jsonEqual(JSON.parse(textOf(written)), root)).toBe(true);
          // A second pass over the written text must give the same bytes, so repeated saves don't
          // make the file drift.
          expect(textOf(serializeNoteTypeRegistry(parse(textOf(written)).snapshot.definitions, raw))).toBe(
            textOf(written),
          );
        },
      ),
      { numRuns: 30 },
    );
  });

  it("keeps the good types of a file with a bad one", () => {
    // `a` lacks both its label and its list, which costs only `a` its place.
    expect(Object.keys(parse({ a: {}, b: { label: "B", properties: [] } }).snapshot.definitions)).toEqual(["b"]);
  });
});

describe("saving the registry", () => {
  // Null content stands for a vault without the file. The returned `file` is live, so a test can
  // look at its bytes, writes and copies after each step.
  function vault(content: unknown) {
    const file = { bytes: content === null ? null : bytesOf(content), writes: 0, copies: [] as string[] };
    // Each change waits for the one before and gets the bytes that one left behind. Without this,
    // two overlapping saves would both see the old content.
    let queue: Promise<unknown> = Promise.resolve();
    const ports: NoteTypeSavePorts = {
      updateFile(change) {
        const turn = queue.then(async () => {
          const { bytes, value } = await change(file.bytes);
          // Compares identity, not content: a change that hands back the very array it was given
          // counts as no write.
          if (bytes !== file.bytes) file.writes += 1;
          file.bytes = bytes as typeof file.bytes;
          return value;
        });
        // The caller gets the failure through `turn`; the queue swallows it, or one refused save
        // would make every later one fail too.
        queue = turn.catch(() => {});
        return turn;
      },
      keepCopy: async (bytes) => void file.copies.push(textOf(bytes)),
      findLockedTemplate: async (titles) => titles.find((title) => title === "Secret") ?? null,
    };
    return { file, ports };
  }
  const book = { label: "Book", properties: [] };

  it("refuses the second of two overlapping edits instead of losing the first", async () => {
    const { file, ports } = vault(null);
    // Both edits claim that there is no file. The first makes that untrue before the second has
    // its turn.
    const edits = await Promise.allSettled([
      saveNoteTypeRegistry({ baseRevision: null, next: { book } }, ports),
      saveNoteTypeRegistry({ baseRevision: null, next: { film: book } }, ports),
    ]);
    expect(edits[1]).toMatchObject({ reason: { code: "note-type-defs-conflict" } });
    expect(Object.keys(parse(textOf(file.bytes)).snapshot.definitions)).toEqual(["book"]);
  });

  it("writes nothing when nothing changed", async () => {
    const { file, ports } = vault(stored);
    const { snapshot } = parse(stored);
    // `stored` was encoded without indentation while the writer indents, so a needless rewrite
    // would alter the bytes even with equal types.
    await saveNoteTypeRegistry({ baseRevision: snapshot.sourceRevision, next: snapshot.definitions }, ports);
    expect(file.writes).toBe(0);
  });

  it("replaces a malformed file only on request, and keeps a copy", async () => {
    const broken = { Book: { label: "Mine" }, film: book };
    const { file, ports } = vault(broken);
    const request: NoteTypeSaveRequest = { baseRevision: parse(broken).snapshot.sourceRevision, next: { book } };
    // The base revision is the current one, so it's the state of the file that stops this save,
    // not a conflict.
    await expect(saveNoteTypeRegistry(request, ports)).rejects.toMatchObject({
      code: "note-type-defs-repair-required",
    });
    expect(file.writes).toBe(0);
    const repaired = await repairNoteTypeRegistry(request, ports);
    expect(file.copies).toEqual([JSON.stringify(broken)]);
    expect(repaired).toMatchObject({ state: "valid", definitions: { book } });
    // The revision is current again, but the file is valid by now, and repair accepts only a
    // malformed one.
    await expect(repairNoteTypeRegistry({ baseRevision: repaired.sourceRevision, next: {} }, ports)).rejects.toThrow(
      "Explicit repair requires the current malformed registry revision.",
    );
  });

  it("keeps the malformed file when its copy can't be kept", async () => {
    const { file, ports } = vault("{");
    const request = { baseRevision: parse("{").snapshot.sourceRevision, next: {} };
    // The copy has to be kept before the file is replaced; its failure must end the repair with
    // the old bytes in place.
    const full = { ...ports, keepCopy: () => Promise.reject(new Error("full")) };
    await expect(repairNoteTypeRegistry(request, full)).rejects.toThrow("full");
    expect(textOf(file.bytes)).toBe("{");
  });

  it.each([
    ["a request without a base", { next: {} }, "A note-type save requires a valid source revision and definition map."],
    ["a bad type", { baseRevision: null, next: { book: { properties: [] } } }, "label must be a non-empty string."],
    [
      "a locked template",
      { baseRevision: null, next: { book: { ...book, template: "Secret" } } },
      "“Secret” is a locked note and cannot be used as a template.",
    ],
  ])("refuses %s", async (_, request, message) => {
    // No file exists, so a null base would be right, and the refusals come from the requests
    // themselves.
    const { file, ports } = vault(null);
    await expect(saveNoteTypeRegistry(request as unknown as NoteTypeSaveRequest, ports)).rejects.toThrow(message);
    expect(file.writes).toBe(0);
  });
});
