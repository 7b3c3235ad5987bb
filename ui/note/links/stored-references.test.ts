/*
 * Checks that references parsed in parts equal the whole, that long texts are read in several
 * steps, and that damaged ones throw. Texts must be longer than one part of 100,000 characters to
 * be split at all, hence the long fillers.
 */
import fc from "fast-check";
import { expect, it } from "vitest";
import { atOnce } from "../../../shared/slices";
import { parseReferences } from "./stored-references";

it("reads long references part by part as the whole would be read", () => {
  // Holds look-alikes of the seams at which the parser splits, both inside texts and between them.
  const signs = fc.array(
    fc.constantFrom('"', "\\", ",", ":", "[", "]", "{", "}", "a", '},{"kind":', '","', '":"', "\n"),
  );
  const name = signs.map((list) => list.join(""));
  const record = fc.record({ kind: fc.constant("wiki-image"), destination: name, bindingSpec: name, count: fc.nat() });
  fc.assert(
    fc.property(fc.array(fc.oneof(name, name, record), { minLength: 1, maxLength: 20 }), fc.nat(9), (some, shift) => {
      // With 150 fillers of at least 3,000 characters the text exceeds 450,000, and `shift` moves
      // the places where parts end.
      const filler = "x".repeat(3000 + shift);
      // Each part ends among other signs.
      const links = Array.from({ length: 150 }, (_, at) => [some[at % some.length]!, filler, ...some]).flat();
      const stored = { links, unsupported: false };
      expect(atOnce(parseReferences(JSON.stringify(stored)))).toEqual(stored);
    }),
    { numRuns: 100 },
  );
});

it("lets the window go on between two parts", () => {
  const links = Array.from({ length: 150 }, (_, at) => `${at}${"x".repeat(3000)}`);
  expect([...parseReferences(JSON.stringify({ links, unsupported: false }))].length).toBeGreaterThan(2);
});

// In the third text the long first link is parsed as a part of its own, so the damage shows up in
// the rest.
it.each(['{"links":[', '{"links":["a"', `{"links":["${"a".repeat(200_000)}","b","c" "d"],"unsupported":false}`])(
  "tells of damaged references: %.20s",
  (text) => {
    expect(() => atOnce(parseReferences(text))).toThrow(SyntaxError);
  },
);
