import fc from "fast-check";
import { expect, it } from "vitest";
import { noteTitleKey } from "../title-key";
import { createLinkIndex } from "./link-index";
import type { LinkIndex } from "./ports";
import { readTitleFirst } from "./wikilinks";

const IDS = ["a", "b", "c", "d"];
const LINKS = ["[[A]]", "![[ a |x]]", "[[B#H]]", "[[B#^k]]", "[[x/A]]", "[[É]]", "[[e\u0301]]", "[[B#H#I]]", "\n"];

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
      let reading: Iterator<void> | null = null;
      for (const { kind, id, title, body } of steps) {
        const old = notes.get(id);
        if (kind === "bulk") {
          if (isInBulk) index.endLinkIndexBulk();
          else index.beginLinkIndexBulk();
          isInBulk = !isInBulk;
        } else if (kind === "store") {
          const links = new Map(index.compactLinks());
          const stored = [...index.compactFileReferenceSpecs()];
          index.clearLinkIndex();
          for (const [key, references] of stored) index.keepStoredLinks(key, { references, links: links.get(key) });
          reading = index.readStoredLinks()[Symbol.iterator]();
        } else if (kind === "read") {
          // Other changes come in between the steps.
          reading?.next();
        } else if (kind === "write") {
          notes.set(id, { id, title, subdir: "x", ...old, body });
          index.indexNoteLinks(id, body);
          if (!old) index.refreshLinksForTitle(id, null, title);
        } else if (old && kind === "rename") {
          notes.set(id, { ...old, title });
          index.refreshLinksForTitle(id, old.title, title);
        } else if (old) {
          notes.delete(id);
          index.removeNoteLinks(id);
          index.refreshLinksForTitle(id, old.title, null);
        }
      }
      if (isInBulk) index.endLinkIndexBulk();
      for (const _ of index.readStoredLinks());

      const fresh = openIndex();
      for (const { id, body } of notes.values()) fresh.indexNoteLinks(id, body);
      expect(knowledgeOf(index)).toEqual(knowledgeOf(fresh));
    }),
    { numRuns: 1000, seed: 1 },
  );
});

function knowledgeOf(index: LinkIndex) {
  const counts = (entries: ReturnType<LinkIndex["listBacklinks"]>) =>
    entries.map(({ source, count }) => `${source.id} ${count}`).sort();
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
