/*
 * Feeds small definition maps to buildPropertyCatalog and checks the rows that come out, then
 * hands a finished catalogue to createPropertyClassifier. The cases cover how a key and a type
 * decide eligibility, which definitions are left out, and how eligibility turns into flags.
 */
import { expect, it } from "vitest";
import { buildPropertyCatalog, createPropertyClassifier } from "./catalog";

/**
 * Undefined when the definition was left out, so a row that is missing fails its case.
 */
const entry = (definitions: object, id: string) =>
  buildPropertyCatalog(definitions).definitions.find((row) => row.id === id);

it("lists the built-in properties by label", () => {
  const { definitions, omitted } = buildPropertyCatalog(null);
  expect([definitions.length, omitted]).toEqual([40, 0]);
  expect([definitions[0]?.label, definitions.at(-1)?.label]).toEqual(["All day", "Updated"]);
});

it.each([
  [
    "mood",
    { type: "list", label: "Mood", options: [" A ", "A", { value: "B" }, ""] },
    { label: "Mood", writable: true, options: ["A", "B"] },
  ],
  [
    "apiKey",
    { type: "list", label: "Bank", options: ["A"] },
    { label: "apiKey", eligibility: "secret-like", options: [] },
  ],
  ["tokens", { type: "text" }, { eligibility: "writable-stored" }],
  ["Provider", { type: "text" }, { writable: true }],
  ["Calendar week", { type: "number" }, { writable: true }],
  ["sum", { type: "calculated" }, { type: "text", stored: false, writable: false, eligibility: "calculated" }],
  ["count", { type: "rollup" }, { type: "unknown", stored: false, writable: false }],
  ["body", { type: "wikitext" }, { type: "unknown", writable: true }],
])("classes %s", (key, definition, expected) => {
  expect(entry({ [key]: definition }, key)).toMatchObject(expected);
});

it("leaves out what it can't list and says how many", () => {
  // Zero-padded names sort as text in the order of their numbers, which makes the cut below
  // predictable.
  const many = Object.fromEntries(
    Array.from({ length: 600 }, (_, i) => [`p${String(i).padStart(3, "0")}`, { type: "text" }]),
  );
  const { definitions, omitted } = buildPropertyCatalog({
    ...many,
    status: {},
    constructor: {},
    $builtins: {},
    bad: 1,
  });
  // 604 definitions are given. The 40 built-ins leave 472 of the 512 places, filled by p000 to
  // p471, and 604 - 472 = 132 are omitted, the four unusable ones included.
  expect([definitions.length, omitted]).toEqual([512, 132]);
  expect(definitions.some((row) => row.id === "p471")).toBe(true);
  expect(definitions.some((row) => row.id === "p472")).toBe(false);
});

it("answers what may be done with a property", () => {
  const classOf = createPropertyClassifier(buildPropertyCatalog({ secret: {} }));
  // Both flags together come only from an internal or system property; a custom secret-like one is
  // secret without being protected.
  expect(classOf("start")).toMatchObject({ writable: false, protected: true, secret: true });
  expect(classOf("secret")).toMatchObject({ writable: false, protected: false, secret: true });
  expect(classOf("title")).toMatchObject({ protected: true, secret: false });
  expect(classOf("constructor")).toBeNull();
});
