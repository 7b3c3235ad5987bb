/*
 * Runs `TextStore` on in-memory SQLite databases and compares what it finds, marks and leaves in
 * the file with what the notes hold. Before each test a fresh store takes in the sample notes and
 * gets all of them as candidates; without candidates a query finds nothing. `apply` takes replaced
 * and removed notes off the candidates, so tests that change a note call `setCandidates` again
 * before they search. The tests of deletion and of cold reading keep a database of their own,
 * because they put a second store on it.
 */
import sqlite3InitModule from "@sqlite.org/sqlite-wasm";
import { beforeEach, expect, it } from "vitest";
import { textNodeMatches } from "../../engine/match-text";
import { parseSearchQuery } from "../../language/parse";
import { textOnlyFtsExpression } from "../../language/projection";
import type { SearchDocument } from "../records";
import { TextStore } from "./text-store";

/**
 * One module serves all tests, while every `:memory:` connection is a separate database, so no
 * test sees the rows of another.
 */
const sqlite3 = await sqlite3InitModule();
const open = () => new sqlite3.oo1.DB(":memory:");

const NOTES: Readonly<Record<string, readonly [title: string, content: string]>> = {
  trip: ["Zanzibar", "A long way by boat. <!--^=anchor-0001-->\nWe slept under the stars."],
  boat: ["The boat", "Painted in c++ blue, near Zanzibar."],
  tokyo: ["東京の計画", "来年の計画は日本へ行くことです。"],
  street: ["Über Straßen", 'ÄRGER mit dem 100% "neuen" foo-bar Weg.'],
  empty: ["Leer", ""],
  book: ["A typeset page", "We don\u2019t take the \u201cDonau\u00addampf\u2011boot\u201d."],
  // The accents stand beside their letters, as some systems write them.
  coffee: ["Cafe\u0301", "Un re\u0301sume\u0301 pris a\u0300 l'I\u0307stanbul. ひか\u3099し"],
  reader: ["Reader", "ｶﾞｲﾄﾞﾌﾞｯｸ と, قرأ أحمد"],
  light: ["IŞIK", "Der Fluß, ２０２４ im Ｗｉｎｄ. \u05e9\u05b8\u05c1\u05dc\u05d5\u05b9\u05dd!"],
};
/**
 * Replacing a note takes another revision here and the same one in `setCandidates`, which throws
 * when the two differ.
 */
const documentOf = (id: string, revision = "1"): SearchDocument => {
  const [title, content] = NOTES[id]!;
  return { id, revision, title, content, tags: ["travel", "@ann"] };
};
const ids = Object.keys(NOTES);

let store: TextStore;
beforeEach(() => {
  store = new TextStore(open());
  store.apply(
    ids.map((id) => documentOf(id)),
    [],
  );
  store.setCandidates(
    ids.map((id) => ({ id, revision: "1" })),
    true,
  );
});
/**
 * Goes the way of a typed query: parsed, projected to a full-text expression, then searched.
 * Sorting drops the rank, so this tells only which notes are found.
 */
const find = (query: string) =>
  store
    .query(textOnlyFtsExpression(parseSearchQuery(query).expression)!)
    .map(({ noteId }) => noteId)
    .sort();

// Only queries are listed, as the expected notes are worked out below. Those under three letters,
// such as `計画` or `ü`, have no three-letter part, so the store has to look through all candidates
// for them.
it.each([
  "zanzibar",
  "boat",
  "計画",
  "本",
  "ärger",
  "ü",
  "resume",
  "CAFÉ",
  "istanbul",
  "ひがし",
  "c++",
  "foo-bar",
  "don’t",
  '"way by boat"',
  "zanzibar boat",
  "stars OR weg",
  "zanzibar (painted OR stars)",
  "title:boat",
  "title:zanzibar stars",
  "100%",
  "near",
  "anchor",
  "nothing",
])("finds the same notes as reading them does: %s", (query) => {
  const { expression } = parseSearchQuery(query);
  // The second opinion: the matcher of the search engine reads each note without any index.
  // Comments are blanked first, since the store strips its markers before it indexes a text.
  const read = ids.filter((id) => {
    const [title, content] = NOTES[id]!;
    return textNodeMatches(expression!, title, content.replace(/<!--.*?-->/, " "));
  });
  expect(find(query)).toEqual(read.sort());
});

// Matching happens in folded text, but the snippet must show the note's own spelling. Where
// folding changes the length of a text, a place in one is no place in the other, and the store
// cuts with `cutSnippet` instead of `cutSnippetAt`.
it.each([
  ["istanbul", ["coffee"], "l'<mark>I\u0307stanbul</mark>."],
  ["résumé", ["coffee"], "Un <mark>re\u0301sume\u0301</mark> pris"],
  ["ひがし", ["coffee"], "<mark>ひか\u3099し</mark>"],
  ["arger", ["street"], "<mark>ÄRGER</mark> mit"],
  ["don't", ["book"], "We <mark>don\u2019t</mark> take"],
  ["strassen", ["street"], ""],
  ["ışık", ["light"], ""],
  ["fluss", ["light"], "Der <mark>Fluß</mark>, "],
  ["\u05e9\u05dc\u05d5\u05dd", ["light"], "<mark>\u05e9\u05b8\u05c1\u05dc\u05d5\u05b9\u05dd</mark>!"],
  ["2024", ["light"], "<mark>２０２４</mark> im"],
  ["wind", ["light"], "<mark>Ｗｉｎｄ</mark>."],
  ["قرا احمد", ["reader"], "<mark>قرأ أحمد</mark>"],
  ["ガイドブック", ["reader"], "<mark>ｶﾞｲﾄﾞﾌﾞｯｸ</mark> と"],
  ["donaudampf-boot", ["book"], "<mark>Donau\u00addampf\u2011boot</mark>"],
])("finds letters and signs however they are written, and marks all of them: %s", (query, found, shown) => {
  expect(find(query)).toEqual(found);
  expect(store.query(`"${query}"`)[0]?.snippet).toContain(shown);
});

it("puts notes with all the words in their name first", () => {
  const named = (id: string, title: string, content: string) => ({ id, revision: "2", title, content, tags: [] });
  const notes = [
    named("archive", "Telescope archive", "Of the orchard"),
    named("both", "Our telescope in the orchard", "Text"),
    named("text", "Sky", "A telescope stands in the orchard"),
  ];
  store.apply(notes, []);
  store.setCandidates(
    notes.map(({ id }) => ({ id, revision: "2" })),
    true,
  );
  // Both words in the title take 4 off the rank. "both" gets -1 - 4 = -5, as its first word stands
  // inside the title; "archive" gets -2 for a title that begins with it; "text" gets 2, the offset
  // of the word in its body.
  expect(store.query("telescope orchard").map(({ noteId }) => noteId)).toEqual(["both", "archive", "text"]);
});

it("finds and shows the words of columns, and nothing of what holds them", () => {
  const lines = [
    "columns-start v=1 id=a min=240",
    "column id=b width=1",
    "column id=c width=2 border=#ff0000",
    "columns-end id=a",
  ];
  const [start, left, right, end] = lines.map((line) => `<!-- quimbel:${line} -->`);
  const content = [start, left, "By the harbour", right, "Boats", end].join("\n");
  store.apply([{ ...documentOf("boat", "2"), content }], []);
  store.setCandidates([{ id: "boat", revision: "2" }], true);
  expect(store.query('"harbour"')[0]?.snippet).toBe("By the <mark>harbour</mark> Boats");
  expect(find("border")).toEqual([]);
});

it("puts the note of that name first and shows the words around a place in the text", () => {
  // A title that is the word and nothing else ranks -3. A hit in the body ranks by its offset
  // there, 26 for "boat", so it comes later.
  const hits = store.query('"zanzibar"');
  expect(hits.map(({ noteId, snippet }) => [noteId, snippet])).toEqual([
    ["trip", ""],
    ["boat", "Painted in c++ blue, near <mark>Zanzibar</mark>."],
  ]);
});

it.each([
  [
    "follow each other",
    "old harbour",
    "They told of an orchard beside the <mark>old harbour</mark>, which nobody had ever seen by…",
  ],
  [
    "stand apart",
    "orchard harbour",
    "They told of an <mark>orchard</mark> beside the old <mark>harbour</mark>, which nobody…",
  ],
])("marks words that %s, and cuts none apart", (_, words, shown) => {
  const content = "They told of an orchard beside the old harbour, which nobody had ever seen by daylight.";
  store.apply([{ ...documentOf("boat", "2"), content }], []);
  store.setCandidates([{ id: "boat", revision: "2" }], true);
  const [first, second] = words.split(" ");
  // The store first looks for both terms joined by a space. "old harbour" is found so and gets a
  // single mark; "orchard harbour" is not, so the snippet is cut around "orchard" and each word is
  // marked by itself.
  expect(store.query(`"${first}" AND "${second}"`)[0]?.snippet).toBe(shown);
});

it.each([
  ["the red apples are", "ripe: <mark>The red apples are</mark> good, says Ann."],
  ["run npm test, then", "First <mark>run npm test, then</mark> go."],
  ["orchard", "ripe: The https://example.org/<mark>orchard</mark>?a=1 are good, says Ann."],
  ["people", "good, says <mark>People</mark>/Ann. First"],
  ["Zoe", "<mark>Zoe</mark> looks on"],
  ["a bench", "Tom helps | saves 5 for <mark>a bench</mark>"],
])("finds phrases across links and code, and shows no signs of them: %s", (phrase, shown) => {
  const link = "**ripe**: The [red _apples_](https://example.org/orchard?a=1) are *good*, says [[People/Ann|Ann]].";
  const content = `| a | b |\n| --- | --- |\n> ${link}\n\n1. First run \`npm test\`, then go.\n\n[[Zoe\\|Zoe]] looks on.\n\n| [[People/Tom\\|Tom]] helps \\| saves | 5 for a bench |\n`;
  store.apply([{ ...documentOf("boat", "2"), content }], []);
  store.setCandidates([{ id: "boat", revision: "2" }], true);
  // The quotes make one phrase of it. Its words are looked up in the index separately, because
  // link targets and signs may stand between them in the stored text.
  expect(store.query(`"${phrase}"`)[0]?.snippet).toContain(shown);
});

it("forgets a note in every table, so that nothing of it can be read or found", () => {
  store.apply([{ ...documentOf("boat", "2"), content: "A raft" }], ["trip"]);
  store.setCandidates([{ id: "boat", revision: "2" }], true);
  expect(find("zanzibar")).toEqual([]);
  expect(find("raft")).toEqual(["boat"]);
  expect(store.manifest("").map(({ id }) => id)).not.toContain("trip");
  // @ts-expect-error The database itself is nobody else's business.
  const bytes: Uint8Array = sqlite3.capi.sqlite3_js_db_export(store.db);
  // Latin-1 turns each byte into one character, so plain ASCII text can be sought in the binary
  // file.
  const file = Buffer.from(bytes).toString("latin1");
  expect(file).not.toMatch(/slept under|Painted/);
  // Shows that texts are readable in the export at all, without which the check above would prove
  // nothing.
  expect(file).toContain("A raft");
});

it.each([
  ["a few notes at once", 2, false],
  ["many notes afterwards, also in a later start", 400, true],
])("takes the three-letter parts of deleted texts off the file: of %s", (_, count, isLater) => {
  const db = open();
  // These two signs are in both three-letter parts of the secret, `秘密の` and `密の話`, and in its
  // stored text, so either table would give it away.
  const holdsSecret = () => Buffer.from(sqlite3.capi.sqlite3_js_db_export(db)).includes("密の");
  const content = `秘密の話 ${NOTES["trip"]![1]}`;
  const notes = Array.from({ length: count }, (_, at) => ({ ...documentOf("boat"), id: `n${at}`, content }));
  store = new TextStore(db);
  store.apply([documentOf("trip"), ...notes], []);
  store.apply(
    [],
    notes.map(({ id }) => id),
  );
  // With 400 texts, more than 30 parts in each pass `MAX_WIPED_PARTS`. They are then only struck
  // out, and stay in the file until `purge` has run.
  expect(holdsSecret()).toBe(isLater);
  // Whether the index wipes is kept in the database, so a new store goes on with the purge.
  store = new TextStore(db);
  while (store.purge());
  expect(holdsSecret()).toBe(false);
  store.setCandidates([{ id: "trip", revision: "1" }], true);
  expect(find("stars")).toEqual(["trip"]);
  // The purge has switched wiping on again: a small deletion must now leave nothing behind without
  // another purge.
  store.apply(notes.slice(0, 1), []);
  store.apply([], ["n0"]);
  expect(holdsSecret()).toBe(false);
});

it("takes them off the file too when most texts go from an index that was purged before", () => {
  const db = open();
  const content = `秘密の話 ${NOTES["trip"]![1]}`;
  const notes = Array.from({ length: 2400 }, (_, at) => ({ ...documentOf("boat"), id: `n${at}`, content }));
  store = new TextStore(db);
  store.apply([documentOf("trip"), ...notes], []);
  // Each round is large enough to be only struck out. The last leaves a single note, a case in
  // which merging may end below the index's last level and the index has to be written anew.
  for (const count of [300, 300, 1800]) {
    const gone = notes.splice(0, count).map(({ id }) => id);
    store.apply([], gone);
    while (store.purge());
  }
  expect(Buffer.from(sqlite3.capi.sqlite3_js_db_export(db)).includes("密の")).toBe(false);
  store.setCandidates([{ id: "trip", revision: "1" }], true);
  expect(find("stars")).toEqual(["trip"]);
});

it("finds the same in many texts that it has to read first as in those that it holds", () => {
  const db = open();
  store = new TextStore(db);
  const documents = Array.from({ length: 1500 }, (_, at): SearchDocument => {
    const note = documentOf(ids[at % ids.length]!);
    // Three notes get 100,000 more characters each, so that long texts are among those read.
    const filling = at % 500 === 0 ? "long ".repeat(20_000) : "";
    return { ...note, id: `n${at}`, content: `${filling}${note.content} stars`, tags: [] };
  });
  store.apply(documents, []);
  store.apply([{ ...documents[700]!, revision: "2", content: "Comets" }], ["n701"]);
  const sources = documents
    .filter(({ id }) => id !== "n701")
    .map(({ id }) => ({ id, revision: id === "n700" ? "2" : "1" }));
  store.setCandidates(sources, true);
  while (store.warm(200));
  // "stars" is in 1,498 notes, more than `MANY_TEXTS`, so the cold store reads all texts in one
  // go. The other queries have fewer possible rows and read them one by one.
  for (const query of ['"stars"', '"strassen" OR "resume"', '"long"']) {
    // A new store for each query, as the one before already holds texts in memory.
    const cold = new TextStore(db);
    cold.setCandidates(sources, true);
    const found = cold.query(query);
    // Two empty lists would be equal too.
    expect(found.length).toBeGreaterThan(0);
    expect(found).toEqual(store.query(query));
  }
});

it("refuses candidates that it holds in another revision", () => {
  // The caller recognises an outdated list by this code, so the code is checked and not the
  // message.
  expect(() => store.setCandidates([{ id: "boat", revision: "7" }], true)).toThrow(
    expect.objectContaining({ code: "search-cache-changed" }),
  );
});

it("gives back its list of notes as it was told, in pages by id", () => {
  expect(store.manifest("")[0]).toEqual({ id: "boat", revision: "1", tags: ["travel", "@ann"] });
  // The id passed in is itself left out, so the last id of one page asks for the next.
  expect(store.manifest("street").map(({ id }) => id)).toEqual(["tokyo", "trip"]);
});
