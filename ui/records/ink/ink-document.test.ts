/*
 * Pins down how a page of handwriting is stored: the bytes of its file, the rules a sheet must
 * pass, the JSON reader, the point tuples, link targets and the path of the file that belongs to a
 * note. One hand-built sheet, SHEET, grows out of a validated empty one and is the good case; many
 * refusals come from changing one place in a copy of it. Random documents and strokes run through
 * the reader and the point codec and are compared with JSON.parse and the captured values.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { contentRevision } from "../../../shared/json/digest";
import { INK_LIMITS } from "./constants";
import { createEmptyInkSheet, encodeInkDocument, inkEncodedSize, parseInkDocument } from "./ink-document";
import { normalizeInkLinkTarget, normalizeInkUrl } from "./links";
import { inkSidecarPaths } from "./note-paths";
import { decodeInkPoints, encodeInkPoints, validateInkPoints } from "./points";
import { readInkJson } from "./read-json";
import type { InkSheet } from "./types";
import { validateInkSheet } from "./validate";

const bytesOf = (text: string) => new TextEncoder().encode(text);
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

/**
 * SHEET spreads this one, so its items and placements refer to the paragraph "p" and the style
 * "pen" named here.
 */
const EMPTY = createEmptyInkSheet({ id: "note", paragraphId: "p", styleId: "pen" });

/**
 * Tuples of x, y, pressure and time. Position and time start at 0 and go on as differences, so the
 * second sample lies 10 and -5 stored units away and 7 ms later.
 */
const stroke = (id: string) => ({
  id,
  channels: "xypt" as const,
  points: [0, 0, 512, 0, 10, -5, 1024, 7],
  capture: { sessionId: "s", gestureId: "g", ordinal: 2 },
});
/**
 * The tool has to agree with the brush of the named style, and a placement has the same id as its
 * stroke.
 */
const placement = (id: string, owner: { kind: "word" | "figure"; id: string }) => ({
  id,
  orderKey: "V",
  owner,
  styleId: "pen",
  tool: "pen" as const,
  translation: { x: 1.5, y: -2 },
});

/** A sheet with at least one record of every kind. */
const SHEET: InkSheet = {
  ...EMPTY,
  paragraphs: { ...EMPTY.paragraphs, q: { id: "q", orderKey: "B", indent: 10, hang: 5 } },
  items: {
    w: {
      id: "w",
      kind: "word",
      paragraphId: "p",
      orderKey: "A",
      gapBefore: 0,
      box: { start: -1, end: 40 },
      baselineOffset: 0,
      grouping: "locked",
    },
    s: { id: "s", kind: "space", paragraphId: "p", orderKey: "B", gapBefore: 2, width: 30 },
    r: {
      id: "r",
      kind: "rowBreak",
      paragraphId: "p",
      orderKey: "C",
      blankRowsAfter: 1,
      indent: 0,
      inferred: true,
      wrap: 3,
    },
  },
  figures: {
    f: { id: "f", orderKey: "V", anchor: { kind: "flow", target: { kind: "item", id: "w" }, dx: 4, dy: -0.25 } },
    g: { id: "g", orderKey: "W", anchor: { kind: "sheet", x: 4, y: 1e-7 } },
  },
  strokes: { a: stroke("a"), b: stroke("b") },
  placements: {
    a: placement("a", { kind: "word", id: "w" }),
    b: { ...placement("b", { kind: "figure", id: "f" }), classification: "manual" },
  },
  links: { l: { id: "l", strokeIds: ["a"], target: { kind: "url", url: "https://example.org/" } } },
  bookmarks: { m: { id: "m", name: "Größe 🙂", orderKey: "V", strokeIds: ["a", "b"] } },
};

describe("the file of a page", () => {
  it("keeps its stored form", () => {
    // Names are sorted at every depth, and a sheet without links or bookmarks has no such tables
    // in its file. The hash of these bytes is the revision of the page, so writing a name
    // elsewhere would make untouched pages look edited.
    expect(textOf(encodeInkDocument(EMPTY))).toBe(
      '{"figures":{},"id":"note","items":{},"page":{"lineHeight":100,"marginLeft":50,"marginRight":50,"ruling":"lined","width":1000},' +
        '"paragraphs":{"p":{"id":"p","indent":0,"orderKey":"A"}},"placements":{},"strokes":{},"styles":{"pen":{"brush":{"base":"pen","id":"pen","version":1},' +
        '"color":{"key":"ink","kind":"palette"},"id":"pen","opacity":1,"width":4}},"version":1}',
    );
    const bytes = encodeInkDocument(SHEET);
    expect(contentRevision(bytes)).toBe("sha256:566510b532623cfd4af666097d139d26fb64c4c12b2a76ff79e1eb61891ab329");
    // writeStroke appends the points after all other members. That is the sorted order only
    // because "points" comes after "capture", "channels" and "id"; a member that sorts later would
    // break it.
    expect(textOf(bytes)).toContain(
      '"strokes":{"a":{"capture":{"gestureId":"g","ordinal":2,"sessionId":"s"},"channels":"xypt","id":"a","points":[0,0,512,0,10,-5,1024,7]}',
    );
  });

  it("reads what it writes, whatever order the records were made in", () => {
    const bytes = encodeInkDocument(SHEET);
    // The size is calculated without writing the file, which is then allocated to fit exactly. The
    // name "Größe 🙂" checks the count beyond ASCII: its length is 8, but it takes 12 bytes, 14
    // with its quotes.
    expect(inkEncodedSize(SHEET)).toBe(bytes.length);
    const read = parseInkDocument(bytes, { expectedId: "note" });
    expect(read).toEqual(SHEET);
    // Only the members of the sheet itself change places here. The writer sorts them, so the order
    // in which they were added must not show.
    const reversed = Object.fromEntries(Object.entries(read).reverse()) as unknown as InkSheet;
    expect(encodeInkDocument(reversed)).toEqual(bytes);
    // The quick reader turns any fault into null, so this message comes from the strict reader
    // that runs after it.
    expect(() => parseInkDocument(bytes, { expectedId: "other" })).toThrow("another note");
  });

  it("reads an empty table of links as none", () => {
    // The table goes in where sorting would put it, between "items" and "page", so being empty is
    // all that sets this file apart from a written one.
    const text = textOf(encodeInkDocument(EMPTY)).replace('"page"', '"links":{},"page"');
    expect(encodeInkDocument(parseInkDocument(bytesOf(text)))).toEqual(encodeInkDocument(EMPTY));
  });

  it("reads the largest file it can write, and writes no larger one", () => {
    // Zeros give the shortest tuples: each number takes a digit and a comma or bracket, so one
    // stroke needs 8 × samplesPerStroke + 1 bytes for its points alone.
    const points = Array.from({ length: 4 * INK_LIMITS.samplesPerStroke }, () => 0);
    const sheetWith = (count: number): InkSheet => {
      const ids = Array.from({ length: count }, (_, index) => `s${index}`);
      const strokes = Object.fromEntries(ids.map((id) => [id, { ...stroke(id), points }]));
      const placements = Object.fromEntries(ids.map((id) => [id, placement(id, { kind: "word", id: "w" })]));
      // Links and bookmarks name the strokes "a" and "b", which this sheet no longer has, so they
      // have to go as well.
      const { links: _, bookmarks: __, ...sheet } = SHEET;
      return { ...sheet, strokes, placements };
    };
    expect(Object.keys(parseInkDocument(encodeInkDocument(sheetWith(15))).strokes)).toHaveLength(15);
    // The size is checked before the file is allocated, so a page that is too large fails without
    // a byte being written.
    expect(() => encodeInkDocument(sheetWith(16))).toThrow(expect.objectContaining({ code: "too-large" }));
  });

  /** The sheet with another value at a place, or with none there. */
  const change = (place: string, value?: unknown) => {
    // The copy keeps SHEET intact for the other cases. It is made before the value is set, since
    // structuredClone would throw for the function that one case puts in.
    const sheet = structuredClone(SHEET);
    const names = place.split(".");
    const last = names.pop()!;
    let record = sheet as unknown as Record<string, unknown>;
    for (const name of names) record = record[name] as Record<string, unknown>;
    // Undefined removes the member. The case of a member that is there but undefined therefore
    // builds its sheet by hand.
    if (value === undefined) delete record[last];
    else record[last] = value;
    return sheet;
  };

  // Each row breaks one rule, mostly about references between tables. The owner "valueOf" is there
  // because a plain lookup would find the method that every object inherits; only a record's own
  // members may count.
  it.each([
    ["a version to come", change("version", 2), "invalid-model"],
    ["an unknown field", change("page.color", "red"), "invalid-model"],
    ["a missing field", change("items.w.box"), "invalid-model"],
    ["a field without a value", { ...SHEET, links: undefined }, "invalid-model"],
    ["one id in two tables", change("items.p", { ...SHEET.items["s"], id: "p" }), "invalid-model"],
    ["a key that is not the id", change("items.x", SHEET.items["s"]), "invalid-model"],
    ["a stroke without a placement", change("placements.b"), "invalid-model"],
    ["an owner that is no word", change("placements.a.owner.id", "s"), "invalid-model"],
    ["an owner named like a built-in", change("placements.a.owner.id", "valueOf"), "invalid-model"],
    ["an item of no paragraph", change("items.s.paragraphId", "x"), "invalid-model"],
    ["a style of another tool", change("placements.a.tool", "highlighter"), "invalid-model"],
    ["a drawing tied to nothing", change("figures.f.anchor.target.id", "x"), "invalid-model"],
    ["a stroke in two links", change("links.k", { ...SHEET.links!["l"], id: "k" }), "invalid-model"],
    ["strokes out of order", change("bookmarks.m.strokeIds", ["b", "a"]), "invalid-model"],
    ["no paragraph", change("paragraphs", {}), "invalid-model"],
    ["a script as link", change("links.l.target.url", "javascript:alert(1)"), "invalid-model"],
    ["a number that is none", change("items.w.gapBefore", Number.NaN), "invalid-model"],
    ["a list as sheet", [], "invalid-model"],
    ["nothing", null, "invalid-model"],
    ["damaged points", change("strokes.a.points", [1, 0, 0, 0]), "invalid-points"],
    ["a function in a capture", change("strokes.a.capture.f", () => 1), "invalid-model"],
  ])("refuses a sheet with %s", (_, sheet, code) => {
    expect(() => validateInkSheet(sheet)).toThrow(expect.objectContaining({ name: "InkFormatError", code }));
  });

  it("checks only what an edit changed, and gives the same object back", () => {
    const sheet = validateInkSheet(SHEET);
    expect(sheet).toBe(SHEET);
    // Everything but the stroke "b" is shared with a sheet that has just been accepted, so
    // whatever is skipped as known, the replaced stroke must still be looked at.
    const bad = { ...SHEET, strokes: { ...SHEET.strokes, b: { ...stroke("b"), points: [] } } };
    expect(() => validateInkSheet(bad)).toThrow("Misaligned or empty point tuples");
  });
});

describe("reading JSON", () => {
  const read = (text: string, maxStringLength?: number) =>
    readInkJson(bytesOf(text), maxStringLength === undefined ? {} : { maxStringLength });

  it("reads any document within the limits as the platform does", () => {
    // The "binary" unit brings in control characters and others that JSON.stringify has to escape,
    // and the indent adds white space between the tokens.
    const value = fc.jsonValue({ maxDepth: 8, stringUnit: "binary" });
    fc.assert(
      fc.property(value, fc.integer({ min: 0, max: 2 }), (document, indent) => {
        const text = JSON.stringify(document, null, indent);
        // Documents with such names are passed over, as the reader may refuse what JSON.parse
        // takes. For fast-check a bare return counts as a pass.
        if (/"(?:__proto__|constructor|prototype|valueOf|toString)":/.test(text)) return;
        expect(read(text)).toEqual(JSON.parse(text));
      }),
    );
  });

  // Nearly all of these break the JSON grammar. "1e999" doesn't: JSON.parse reads it as Infinity,
  // which no file could hold again.
  it.each([
    "01",
    "1.",
    ".5",
    "-",
    "1e",
    "+1",
    "1e999",
    "0x1",
    "1-2",
    "tru",
    "nul",
    '"\\x"',
    '"\\u12g4"',
    '"a\nb"',
    '"a',
    '"a\\',
  ])("refuses %j", (text) => {
    expect(() => read(text)).toThrow("Invalid ink JSON");
  });

  it.each([
    ["a byte-order mark", "\uFEFF{}"],
    ["a name given twice", '{"a":1,"\\u0061":2}'],
    ["a reserved name", '{"__proto__":{}}'],
    ["a comma too many", "[1,]"],
    ["a comma too many in a record", '{"a":1,}'],
    ["a second value", "{} {}"],
    ["nothing", " "],
  ])("refuses %s", (_, text) => {
    expect(() => read(text)).toThrow("Invalid ink JSON");
  });

  it("stops at the first limit", () => {
    const tooMuch = "Ink JSON allocation limit exceeded";
    // The depth has to be limited while reading, or so many open brackets could exhaust the stack
    // before the missing end is noticed.
    expect(() => read("[".repeat(100_000))).toThrow(tooMuch);
    // The limit counts characters after escapes are read: the text between the quotes is 8
    // characters long, but gives 3.
    expect(read('"ab\\u00e9"', 3)).toBe("abé");
    expect(() => read('"abcd"', 3)).toThrow(tooMuch);
    expect(read("1".repeat(64))).toBe(Number("1".repeat(64)));
    expect(() => read("1".repeat(65))).toThrow(tooMuch);
    // JSON.parse would give -0 here. Object.is tells the two zeros apart, where === would not.
    expect(Object.is(read("-0"), 0)).toBe(true);
    // The array holds only zero bytes, which are no JSON either, so this message shows that the
    // length is checked first.
    expect(() => readInkJson(new Uint8Array(INK_LIMITS.bytes + 1))).toThrow("Ink byte limit exceeded");
    // A byte 0xff between two quotes: it occurs nowhere in UTF-8.
    expect(() => readInkJson(new Uint8Array([0x22, 0xff, 0x22]))).toThrow("Invalid UTF-8 ink input");
  });
});

describe("the points of a stroke", () => {
  const sample = (x: number, y: number, timeMs: number, more = {}) => ({ x, y, timeMs, pressure: 0.5, ...more });

  it("gives back what was captured, to the precision of the file", () => {
    const coordinate = fc.double({ min: -5000, max: 5000, noNaN: true });
    const samples = fc.array(
      fc.record({
        x: coordinate,
        y: coordinate,
        pressure: fc.double({ min: 0, max: 1, noNaN: true }),
        altitude: fc.double({ min: 0, max: Math.PI / 2, noNaN: true }),
        azimuth: fc.double({ min: 0, max: 6.28, noNaN: true }),
      }),
      { minLength: 1, maxLength: 20 },
    );
    fc.assert(
      fc.property(samples, (captured) => {
        // Starting at 1000 shows that times are stored from the first sample on: 1000, 1004, 1008
        // come back as 0, 4, 8.
        const timed = captured.map((entry, index) => ({ ...entry, timeMs: 1000 + index * 4 }));
        const { points, origin, startMs } = encodeInkPoints(timed, "xypt-tilt");
        expect(startMs).toBe(1000);
        let index = 0;
        decodeInkPoints(points, "xypt-tilt", (x, y, pressure, altitude, _, timeMs) => {
          // One digit allows a difference below 0.05. A stored unit is 1/32, so rounding must not
          // add up along the differences of 20 samples.
          expect(x + origin.x).toBeCloseTo(timed[index]!.x, 1);
          expect(y + origin.y).toBeCloseTo(timed[index]!.y, 1);
          expect(pressure).toBeCloseTo(timed[index]!.pressure, 2);
          expect(altitude).toBeCloseTo(timed[index]!.altitude, 2);
          expect(timeMs).toBe(index * 4);
          index += 1;
        });
        // Without this, a decoder that never calls back would pass.
        expect(index).toBe(timed.length);
      }),
    );
    // A full turn is the same direction as none and is stored as 0.
    expect(encodeInkPoints([sample(0, 0, 0, { altitude: 0, azimuth: 2 * Math.PI })], "xypt-tilt").points[5]).toBe(0);
  });

  it("tells how far a stroke reaches", () => {
    // 32 stored units make 1 and -64 make -2. The first sample counts too, which is why minX and
    // maxY are 0.
    expect(validateInkPoints([0, 0, 512, 0, 32, -64, 1024, 7], "xypt")).toEqual({
      count: 2,
      duration: 7,
      minX: 0,
      minY: -2,
      maxX: 1,
      maxY: 0,
    });
  });

  // NaN has its own row since every comparison with it is false: a check that only asks whether a
  // value is too large would let it through.
  it.each([
    ["no sample", [], "Ink needs real samples"],
    ["a guessed sample", [sample(0, 0, 0, { predicted: true })], "Predictions are not stored samples"],
    ["time running back", [sample(0, 0, 5), sample(0, 0, 4)], "Capture bounds exceeded"],
    ["a position far away", [sample(1e9, 0, 5)], "Capture bounds exceeded"],
    ["a position that is none", [sample(Number.NaN, 0, 5)], "Capture bounds exceeded"],
    ["too much pressure", [sample(0, 0, 5, { pressure: 2 })], "Invalid pressure or time channel"],
  ])("doesn't store %s", (_, samples, message) => {
    expect(() => encodeInkPoints(samples)).toThrow(message);
  });

  // Each row gets past the simpler checks to reach its own: the array with holes has 8 places, a
  // whole number of tuples, and 2 ** 40 is a safe integer that fails only once positions are
  // summed up.
  it.each([
    ["a tuple cut short", [0, 0, 1, 0, 0], "Misaligned or empty point tuples"],
    ["holes", [0, 0, 1, 0].concat(new Array(4)), "Points must be a plain dense array"],
    ["a fraction", [0, 0, 0.5, 0], "Point channels must be safe integer values"],
    ["a first position", [1, 0, 1, 0], "First point must reset geometry and time"],
    ["time running back", [0, 0, 1, 0, 0, 0, 1, -1], "Invalid pressure or time channel"],
    ["a way too long", [0, 0, 1, 0, 2 ** 40, 0, 1, 0], "Accumulated sample bounds exceeded"],
  ])("refuses stored points with %s", (_, points, message) => {
    expect(() => validateInkPoints(points as number[], "xypt")).toThrow(message);
  });
});

describe("links", () => {
  // "localhost:8080" and "example.org:81" look like a scheme with a path to a URL parser, so a
  // host with a port has to be told from "mailto:" or "data:" before https is put in front.
  it.each([
    ["example.org", "https://example.org/"],
    ["http://example.org/a?b#c", "http://example.org/a?b#c"],
    [" localhost:8080/x ", "https://localhost:8080/x"],
    ["example.org:81", "https://example.org:81/"],
    ["mailto:a@example.org", null],
    ["data:text/html,x", null],
    ["javascript:alert(1)", null],
    ["ftp://example.org", null],
    ["two words", null],
    ["", null],
    [5, null],
  ])("completes the address %j", (text, expected) => {
    expect(normalizeInkUrl(text)).toBe(expected);
    // The host and slash add 12 characters to a path that already fills the limit.
    expect(normalizeInkUrl(`example.org/${"a".repeat(INK_LIMITS.urlLength)}`)).toBeNull();
  });

  // Members a kind doesn't know are dropped, but a known one of the wrong type refuses the whole
  // target.
  it.each([
    [
      { kind: "note", id: "n", extra: 1 },
      { kind: "note", id: "n" },
    ],
    [
      { kind: "note", id: "n", bookmarkId: "b" },
      { kind: "note", id: "n", bookmarkId: "b" },
    ],
    [{ kind: "note", id: "n", bookmarkId: 5 }, null],
    [
      { kind: "bookmark", id: "b", bookmarkId: "x" },
      { kind: "bookmark", id: "b" },
    ],
    [
      { kind: "url", url: "example.org" },
      { kind: "url", url: "https://example.org/" },
    ],
    [{ kind: "file", id: "n" }, null],
    [null, null],
  ])("reads the target %j", (value, expected) => {
    expect(normalizeInkLinkTarget(value)).toEqual(expected);
  });
});

it.each([
  ["beside the note", { filename: "Day.markdown" }, "Notes/Day.ink.json"],
  ["where the note says", { inkFile: "Other/Ink: one.ink.json" }, "Other/Ink: one.ink.json"],
  ["of another type", { type: "note" }, null],
  ["with an ending in capitals", { filename: "Day.MD" }, null],
  ["outside the vault", { inkFile: "../x.ink.json" }, null],
  ["with another kind of file", { inkFile: "x.json" }, null],
  ["with a file that is no text", { inkFile: null }, null],
])("finds the handwriting of a note %s", (_, note, sidecarPath) => {
  // Each row overrides a note that would be found. An inkFile that is null refuses the note and
  // doesn't fall back to the file beside it.
  const found = inkSidecarPaths({ type: "ink", subdir: "Notes", filename: "Day.md", ...note });
  expect(found?.sidecarPath ?? null).toBe(sidecarPath);
});
