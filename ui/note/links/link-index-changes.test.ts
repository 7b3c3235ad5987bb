/*
 * Checks that a link index which has followed many changes answers the same as one that has just
 * read the notes. The indexes look notes up in a shared `notes` map at the moment they need them,
 * so each step changes the map first and tells the index afterwards. The first test runs random
 * steps, the second aims at changes that arrive while one very long note is still being read from
 * storage.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { noteTitleKey } from "../title-key";
import { createLinkIndex } from "./link-index";
import type { LinkIndex } from "./ports";
import { readTitleFirst } from "./wikilinks";

/**
 * The order matters: when two notes have the same title, `lookUp` takes the first id in this list.
 */
const IDS = ["a", "b", "c", "d"];
/**
 * `B#H` can be a title of its own or a heading in `B`, depending on which notes exist at the time.
 * The accented letter comes as a capital and as a small letter with a separate accent.
 */
const LINKS = ["[[A]]", "![[ a |x]]", "[[B#H]]", "[[B#^k]]", "[[x/A]]", "[[É]]", "[[e\u0301]]", "[[B#H#I]]", "\n"];

/**
 * "write" stands twice to be drawn twice as often, as the other steps do little without notes.
 */
const step = fc.record({
  kind: fc.constantFrom("write", "write", "rename", "remove", "bulk", "store", "read"),
  id: fc.constantFrom(...IDS),
  title: fc.constantFrom("A", "B", "É", "B#H"),
  body: fc.array(fc.constantFrom(...LINKS), { maxLength: 5 }).map((links) => links.join(" ")),
});

it("knows after any changes what it would know from reading all notes anew", () => {
  fc.assert(
    fc.property(fc.array(step, { maxLength: 15, size: "max" }), (steps) => {
      const notes = new Map<string, { id: string; title: string; subdir: string; body: string }>();
      // All notes lie in the folder `x`, so a target with that path is looked up by its bare
      // title.
      const lookUp = (target: string) =>
        IDS.find(
          (id) => notes.has(id) && noteTitleKey(notes.get(id)!.title) === noteTitleKey(target.replace("x/", "")),
        ) ?? null;
      const openIndex = () =>
        createLinkIndex({
          getNoteMeta: (id) => notes.get(id) ?? null,
          resolveWikilink: (_, link) => lookUp(readTitleFirst(link, (title) => lookUp(title) !== null).target),
        });
      const index = openIndex();
      let isInBulk = false;
      // A reading may stay half done over many steps, and a later "store" replaces it with a new
      // one.
      let reading: Iterator<void> | null = null;
      for (const { kind, id, title, body } of steps) {
        const old = notes.get(id);
        if (kind === "bulk") {
          if (isInBulk) index.endLinkIndexBulk();
          else index.beginLinkIndexBulk();
          isInBulk = !isInBulk;
        } else if (kind === "store") {
          // Both are copied out before the index is cleared, because it is filled again from them.
          const links = new Map(index.compactLinks());
          const stored = [...index.compactFileReferenceSpecs()];
          index.clearLinkIndex();
          for (const [key, references] of stored) index.keepStoredLinks(key, { references, links: links.get(key) });
          reading = index.readStoredLinks()[Symbol.iterator]();
        } else if (kind === "read") {
          // Other changes come in between the steps.
          reading?.next();
        } else if (kind === "write") {
          // `old` is spread after the drawn title, so writing to an existing note changes only its
          // body. Only a new note therefore has a title to announce below.
          notes.set(id, { id, title, subdir: "x", ...old, body });
          index.indexNoteLinks(id, body);
          if (!old) index.refreshLinksForTitle(id, null, title);
        } else if (old && kind === "rename") {
          notes.set(id, { ...old, title });
          index.refreshLinksForTitle(id, old.title, title);
        } else if (old) {
          // The note must be gone from the map before the index is told, or its title would still
          // resolve.
          notes.delete(id);
          index.removeNoteLinks(id);
          index.refreshLinksForTitle(id, old.title, null);
        }
      }
      // An odd number of "bulk" steps leaves a bulk open, which has to end before the answers are
      // compared.
      if (isInBulk) index.endLinkIndexBulk();
      // Finishes whatever stored links are still unread, even if no "read" step ever came.
      for (const _ of index.readStoredLinks());

      const fresh = openIndex();
      // No titles need announcing here: the map is already complete, so each link resolves at
      // once.
      for (const { id, body } of notes.values()) fresh.indexNoteLinks(id, body);
      expect(knowledgeOf(index)).toEqual(knowledgeOf(fresh));
    }),
    { numRuns: 1000, seed: 1 },
  );
});

it("knows as much after changes in the middle of a note with very many links", () => {
  const titles = Array.from({ length: 1_200 }, (_, number) => `T${number}`);
  const notes = new Map(titles.map((title) => [title, { id: title, title, subdir: "" }]));
  notes.set("all", { id: "all", title: "All", subdir: "" });
  const openIndex = () =>
    createLinkIndex({
      getNoteMeta: (id) => notes.get(id) ?? null,
      resolveWikilink: (_, { target }) => [...notes.values()].find(({ title }) => title === target)?.id ?? null,
    });
  const body = titles.map((title) => `[[${title}]]`).join("\n");
  const first = openIndex();
  first.indexNoteLinks("all", body);
  // Only "all" was indexed, so there is a single entry to take.
  const [[, references]] = [...first.compactFileReferenceSpecs()] as [[string, unknown]];
  /** Early and late links change their notes after so many steps. */
  const changedAfter = (steps: number, isSaved: boolean) => {
    // Undoes the renames of the previous run, which are still in the shared map.
    for (const title of titles) notes.set(title, { id: title, title, subdir: "" });
    const index = openIndex();
    index.keepStoredLinks("all", { references });
    const reading = index.readStoredLinks()[Symbol.iterator]();
    for (let step = 0; step < steps; step += 1) reading.next();
    // The note is saved while its stored links are still being read, so both sources describe the
    // same links.
    if (isSaved) index.indexNoteLinks("all", body);
    // The first and the last link of the body: after a few steps one may have been read and the
    // other not. No link names "Other", so both notes must lose their backlink.
    for (const id of ["T0", "T1199"]) {
      notes.set(id, { id, title: "Other", subdir: "" });
      index.refreshLinksForTitle(id, id, "Other");
    }
    while (!reading.next().done);
    return titles.map((id) => [...index.getBacklinkSources(id)]);
  };
  const expected = titles.map((id) => (id === "T0" || id === "T1199" ? [] : ["all"]));
  for (const isSaved of [false, true]) {
    // Zero steps means that the renames come before anything is read.
    for (let steps = 0; steps < 10; steps += 1) expect(changedAfter(steps, isSaved)).toEqual(expected);
  }
});

function knowledgeOf(index: LinkIndex) {
  // Sorted, because the order in which sources are listed may depend on the order of the changes.
  const counts = (entries: ReturnType<LinkIndex["listBacklinks"]>) =>
    entries.map(({ source, count }) => `${source.id} ${count}`).sort();
  // Ids without a note are asked about too, so leftovers of removed notes show up.
  return IDS.map((id) => [
    // What was stored comes back without lines.
    index.getOutgoingLinks(id).map(({ occurrences: _, ...link }) => link),
    [...index.getBacklinkSources(id)].sort(),
    counts(index.listBacklinks(id)),
    counts(index.listFragmentBacklinks(id, "heading", "H")),
    counts(index.listFragmentBacklinks(id, "heading", "I")),
    counts(index.listFragmentBacklinks(id, "block", "k")),
  ]);
}
