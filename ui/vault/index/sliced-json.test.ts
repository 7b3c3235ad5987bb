/*
 * Writes documents whose long entry stands at different places among short ones, and checks that
 * both plain `JSON.parse` and `readSliced` give back the same.
 */
import { expect, it } from "vitest";
import { readSliced, writeSliced } from "./sliced-json";

/**
 * 2500 links exceed `ITEMS_AT_ONCE`, so `longEntry` writes them in runs of 1000, 1000 and 500.
 */
const long = { links: Array.from({ length: 2500 }, (_, number) => `“${number}”`), gone: undefined, unsupported: false };
const short = { links: ["a"] };

it.each([
  ["alone", { long }],
  ["first", { long, a: short, b: short }],
  ["last", { a: short, long }],
  ["beside another", { a: short, long, again: long, b: short }],
])("reads back what it wrote with a long entry %s", async (_, map) => {
  const bytes = await writeSliced([
    { name: "version", value: 1 },
    { name: "map", entries: Object.entries(map) },
    { name: "end", value: null },
  ]);
  const expected = JSON.parse(JSON.stringify({ version: 1, map, end: null }));
  expect(JSON.parse(new TextDecoder().decode(bytes))).toEqual(expected);
  expect(JSON.parse(JSON.stringify(await readSliced(bytes)))).toEqual(expected);
});
