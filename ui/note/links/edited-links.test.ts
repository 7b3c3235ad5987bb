/*
 * Holds two link indexes against each other over one long note. One is given the text before each
 * edit, so that it may get by with the changed lines; the other reads the whole body every time.
 * After each random edit, and after each rename of a linked note, both must give the same answers.
 * Each index has its own copy of the notes and titles, so a rename has to be made on both sides.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { createLinkIndex } from "./link-index";
import type { LinkIndex } from "./ports";
import { readTitleFirst } from "./wikilinks";

const TITLES = Array.from({ length: 510 }, (_, number) => `T${number}`);
const NOTES = new Map([...TITLES, "all"].map((title) => [title, { id: title, title, subdir: "", custom: {} }]));
/**
 * Every seventh title, from T0 on, is followed by the same link with an alias and by an empty
 * line. So one link stands in 73 places, and line numbers drift away from title numbers.
 */
const BODY = TITLES.map((title, line) => `[[${title}]]${line % 7 === 0 ? " and [[T3#Part|x]]\n" : ""}\n`).join("");

const text = fc
  .array(
    fc.constantFrom(
      "a",
      " ",
      "\n",
      "[[T3]]",
      "[[T509]]",
      "![[T5]]",
      "[[T9#Part]]",
      "[[New]]",
      "[[",
      "]]",
      "[[T3#Part|x]]",
      "`",
    ),
    { maxLength: 4 },
  )
  .map((parts) => parts.join(""));
const edit = fc.record({
  at: fc.nat(BODY.length),
  removed: fc.nat(40),
  text,
  up: fc.constantFrom(null, "[[T8]]", "[[New]]"),
  title: fc.constantFrom(null, "New", "T3", "T9#Part"),
});

function open() {
  const notes = new Map(NOTES);
  const titles = new Map(TITLES.map((title) => [title, title]));
  const index = createLinkIndex({
    getNoteMeta: (id) => notes.get(id) ?? null,
    resolveWikilink: (_, link) => titles.get(readTitleFirst(link, (title) => titles.has(title)).target) ?? null,
  });
  const told: string[][] = [];
  index.onBacklinksChanged((ids) => told.push([...ids].sort()));
  const setUp = (up: string | null) => notes.set("all", { ...NOTES.get("all")!, custom: up === null ? {} : { up } });
  // The old title goes before the new one is set: both may be T3, and the other order would leave
  // the note without any title to be found by.
  const rename = (id: string, title: string) => {
    const old = notes.get(id)!;
    notes.set(id, { ...old, title });
    titles.delete(old.title);
    titles.set(title, id);
    return old.title;
  };
  return { index, told, setUp, rename };
}

it("knows after an edit of a long note what it would know from reading all of it", () => {
  fc.assert(
    fc.property(fc.array(edit, { minLength: 1, maxLength: 6 }), fc.boolean(), (edits, isStored) => {
      const [quick, whole] = [open(), open()];
      let body = BODY;
      whole.index.indexNoteLinks("all", body);
      if (isStored) {
        const [[id, references]] = [...whole.index.compactFileReferenceSpecs()] as [[string, unknown]];
        quick.index.keepStoredLinks(id, { references });
        // The values don't matter; the loop only runs the reading to its end before the first
        // edit.
        for (const _ of quick.index.readStoredLinks());
      } else quick.index.indexNoteLinks("all", body);
      for (const { at, removed, text, up, title } of edits) {
        const before = body;
        // Slicing clamps, so a position past the end of a body that earlier edits have shortened
        // just appends the text.
        body = before.slice(0, at) + text + before.slice(at + removed);
        // As after a rename.
        if (text === "a") body = body.replaceAll("[[T3#Part|x]]", "[[T509]]");
        for (const { told, setUp } of [quick, whole]) {
          // Drops what the first reading and earlier renames told, so that only the calls of this
          // edit are compared.
          told.length = 0;
          setUp(up);
        }
        quick.index.indexNoteLinks("all", body, before);
        whole.index.indexNoteLinks("all", body);
        expect(knowledgeOf(quick.index, !isStored)).toBe(knowledgeOf(whole.index, !isStored));
        if (!isStored) expect(quick.told).toEqual(whole.told);
        if (title === null) continue;
        // The inner rename runs while the arguments are evaluated, so the titles have already
        // changed when the index is called.
        quick.index.refreshLinksForTitle("T3", quick.rename("T3", title), title);
        whole.rename("T3", title);
        whole.index.indexNoteLinks("all", body);
        expect(knowledgeOf(quick.index, !isStored)).toBe(knowledgeOf(whole.index, !isStored));
      }
    }),
    { numRuns: 40, seed: 1 },
  );
});

/** As text: comparing many small objects takes much longer. */
function knowledgeOf(index: LinkIndex, hasLines: boolean): string {
  // An index that began with stored links need not know the lines they stand in, so then the
  // occurrences are emptied on both sides.
  const known = {
    links: index.getOutgoingLinks("all").map((link) => (hasLines ? link : { ...link, occurrences: [] })),
    references: index.getFileReferenceSpecs("all"),
    backlinks: TITLES.map((id) => [
      [...index.getBacklinkSources(id)],
      [...index.getFragmentSources(id, "heading", "Part")],
      index.countBacklinks(id),
      index.linkSourcesForTitle(id),
    ]),
    unresolved: index.linkSourcesForTitle("New"),
  };
  return JSON.stringify(known, null, 1);
}
