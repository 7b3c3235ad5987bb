/*
 * Runs one table of renames against `renameInQuery`: each row holds a set of new names, a query
 * and the text expected back. The rows share a few rename fixtures for folders, tags, options,
 * properties and notes. Before each call the test installs which names count as properties, since
 * that decides whether `mood:good` is read as a condition or as a word, and afterwards it takes
 * them back.
 */
import { expect, it } from "vitest";
import type { NewNames } from "../../records/search/new-names";
import { installPropertyNames } from "./property-names";
import { renameInQuery } from "./rename-in-query";

const folder = { of: "folder", names: [{ from: "Projects", to: "Work" }] } as const;
const tag = { of: "tag", names: [{ from: "work", to: "job" }] } as const;
const mention = { of: "tag", names: [{ from: "@ann", to: "@bob" }] } as const;
/**
 * Two options trade names, so each condition may be renamed just once: going through the pairs one
 * after the other would turn `High` into `very low` and back again.
 */
const swapped = {
  of: "option",
  property: "Mood",
  names: [
    { from: "High", to: "very low" },
    { from: "very low", to: "High" },
  ],
} as const;
const property = { of: "property", names: [{ from: "mood", to: "how I feel" }] } as const;
const title = { of: "note", note: "emma", names: [{ from: "Emma", to: "Anna M" }], isMeantIn: () => true } as const;

// A null stands for a query that must come back unchanged; those rows gather near misses such as
// `path:ProjectsOld`.
it.each<readonly [NewNames, string, string | null]>([
  [folder, "path:Projects type:task", "path:Work type:task"],
  [folder, '(path:"Projects/Q 1" OR path:^"Projects/Q 1/")', '(path:"Work/Q 1" OR path:^"Work/Q 1/")'],
  [folder, "-path:Projects/Q1", "-path:Work/Q1"],
  [folder, '"path:Projects" path:ProjectsOld mypath:Projects path:~Projects', null],
  [folder, 'where:"path:Projects"', null],
  [{ of: "folder", names: [{ from: "Cafe\u0301", to: "Bar" }] }, "path:Caf\u00e9/Menu", "path:Bar/Menu"],
  [tag, '#work -tag:work (tag:"#work" OR x)  sort:title', '#job -tag:job (tag:"#job" OR x)  sort:title'],
  [tag, 'work "#work" tag:workshop tag:work/x tag:~work #work/x @work status:work', null],
  [mention, "@ann mention:Ann mention:@ann ann #ann", "@bob mention:bob mention:@bob ann #ann"],
  [swapped, 'mood:high OR Mood:"very low"', 'mood:"very low" OR Mood:"High"'],
  [swapped, "mood:~High size:High High mood:higher", null],
  [property, '-mood:good "Mood":"so so" has:mood', '-"how I feel":good "how I feel":"so so" has:"how I feel"'],
  [property, "mood moody:good size:mood where:\"prop('mood') > 1\"", null],
  [title, 'by:Emma -title:"emma" by:~Emma', 'by:"Anna M" -title:"Anna M" by:~"Anna M"'],
  [title, 'by:"[[Emma]]" by:~[[emma]]', 'by:"[[Anna M]]" by:~"[[Anna M]]"'],
  [title, "Emma by:^Emma title:Em tag:Emma title:[[Emma]]", null],
])("asks for %j by its new name: %s", (names, query, expected) => {
  // For the property rows `mood` is not installed, so the rename itself has to recognise the old
  // name.
  const forget = installPropertyNames((name) =>
    ["size", "by", "moody", ...(names === property ? [] : ["mood"])].includes(name.toLowerCase()),
  );
  expect(renameInQuery(query, names)).toBe(expected ?? query);
  forget();
});
