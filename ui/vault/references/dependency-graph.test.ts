/*
 * Checks that updating a stored record piece by piece leaves the graph giving the same answers as
 * one built from the final text alone. Random edits run through one graph, a second takes in just
 * the result, and `knowledgeOf` turns the answers of both into strings to compare.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { ReferenceDependencyGraph } from "./dependency-graph";
import { buildReferenceRecord, extractReferences } from "./extract";
import { MANY_REFERENCES } from "./limits";
import type { ReferenceSource } from "./records";
import { testContext } from "./test-vault";

const FILES = ["a/one.md", "a/two.png", "b/two.png", "three.md"];
const LINKS = ["[[one]]", "![[two.png]]", "[[one#A]]", "![](b/two.png)", "[x](../three.md)", "[x](a/)", "[[New]]", ""];
/**
 * One above the limit, so the first edit already sends `replace` into `change`. The numbers differ
 * because equal links would merge into one reference with a higher count.
 */
const MANY = Array.from({ length: MANY_REFERENCES + 1 }, (_, number) => `[[one#${number}]]`);
const LONG: ReferenceSource = { path: "a/long.md", ownerPath: "a/long.md", title: "long", format: "markdown" };
const OTHER: ReferenceSource = { path: "other.md", ownerPath: "other.md", title: "other", format: "markdown" };

function recordOf(source: ReferenceSource, links: readonly string[]) {
  const found = extractReferences("markdown", links.join("\n"));
  return buildReferenceRecord(source, found, "0".repeat(64), testContext(new Set(FILES)));
}

it("knows after an edit of a source with many references what it would know from taking it in anew", async () => {
  const place = fc.record({ at: fc.nat(MANY.length), link: fc.constantFrom(...LINKS), replaces: fc.boolean() });
  await fc.assert(
    fc.asyncProperty(fc.array(fc.array(place, { maxLength: 4 }), { minLength: 1, maxLength: 4 }), async (edits) => {
      const graph = new ReferenceDependencyGraph();
      const links = [...MANY];
      // Shares targets with the long source, so a target that one leaves must stay for this one.
      graph.replace(recordOf(OTHER, LINKS));
      const first = recordOf(LONG, links);
      // `prepare` gives keys only while the path isn't stored yet, so it has to run before
      // `replace`.
      graph.replace(first, await graph.prepare(first));
      for (const edit of edits) {
        // At 3, a replacement drops the fourth link and an insertion pushes it down; at the very
        // end both append.
        for (const { at, link, replaces } of edit) links.splice(at, replaces ? 1 : 0, link);
        graph.replace(recordOf(LONG, links));
      }
      const fresh = new ReferenceDependencyGraph();
      fresh.replace(recordOf(OTHER, LINKS));
      fresh.replace(recordOf(LONG, links));
      expect(knowledgeOf(graph)).toBe(knowledgeOf(fresh));
    }),
    { numRuns: 8, seed: 1 },
  );
});

function knowledgeOf(graph: ReferenceDependencyGraph): string {
  const targets = [...FILES, "New.md"].map((path) => ({ kind: "path", path }) as const);
  // `x/two.png` can be found by its name alone, as no link names folder `x`.
  const names = [...FILES, "New.md", "a", "a/a", "x/one#A.md", "A", "x/two.png"];
  // `generation` stays out: it counts changes, so it differs between the graphs.
  return JSON.stringify([
    graph.edgeCount,
    graph.get(LONG.path),
    targets.map((target) => [...graph.visit(target)]),
    names.map((name) => [...graph.dependingOnPath(name)].sort()),
    graph.affectedByMoves([{ from: "b" }, { from: "three.md" }]).map(({ source }) => source.path),
  ]);
}
