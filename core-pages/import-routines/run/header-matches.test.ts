/*
 * Follows the columns of a file from the match by name, through a choice by hand, to the table
 * with renamed headers. The cases show where matching gives up and where renaming is refused.
 */
import { expect, it } from "vitest";
import type { NormalizedTable } from "../../../ui/import/normalized-table";
import { applyHeaderMatches, chooseHeader, matchExpectedHeaders } from "./header-matches";

const found = (expected: readonly string[], actual: readonly string[]) =>
  matchExpectedHeaders(expected, actual).map((match) => match.actual);

it("matches only columns whose names say the same", () => {
  // Blanks, signs and case don't count, so “unique_id” serves “Unique ID”. “Sum” may mean the same
  // as “Amount”, but it is spelled otherwise and stays unmatched.
  expect(found(["Unique ID", "Amount", "Date"], ["date ", "unique_id", "Sum"])).toEqual(["unique_id", "", "date "]);
  // The exact name wins over its like; of two alike neither is safe.
  expect(found(["name"], ["NAME", "name"])).toEqual(["name"]);
  // Two candidates are equally alike and neither is exact, so none is taken.
  expect(found(["name"], ["NAME", "Name"])).toEqual([""]);
});

it("gives a column to one name at a time, and reads the table by them", () => {
  const headers = ["No", "Total", "Rest"];
  const table = { headers, rows: [headers, ["1", "2", "3"]] } as unknown as NormalizedTable;
  let matches = matchExpectedHeaders(["ID", "Total"], headers);
  // “ID” has no column yet. Until all have one, the very same table comes back.
  expect(applyHeaderMatches(table, matches)).toBe(table);
  // “Total” was already matched to its own name; giving it to “ID” leaves that match empty.
  matches = chooseHeader(matches, "ID", "Total");
  expect(matches.map(({ actual }) => actual)).toEqual(["Total", ""]);
  matches = chooseHeader(matches, "Total", "No");
  // “No” now stands for “Total”, and “Total” for “ID”. The first row repeats the headers, so it is
  // renamed too, while the data stays in place.
  expect(applyHeaderMatches(table, matches)).toMatchObject({
    headers: ["Total", "ID", "Rest"],
    rows: [
      ["Total", "ID", "Rest"],
      ["1", "2", "3"],
    ],
  });
});

it("refuses to call two columns the same", () => {
  const headers = ["No", "id"];
  const table = { headers, rows: [headers] } as unknown as NormalizedTable;
  // The match was made when the file had only “No”. Calling that “ID” clashes with the table's
  // “id”, because names are compared without regard to case.
  const matches = chooseHeader(matchExpectedHeaders(["ID"], ["No"]), "ID", "No");
  expect(() => applyHeaderMatches(table, matches)).toThrow(
    expect.objectContaining({ code: "header-mapping-conflict" }),
  );
});
