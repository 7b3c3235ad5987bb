/*
 * Runs routines through validation, creation, update, listing and pasting, then checks the
 * signature and the runner hint. Most cases start from testRoutine and alter a few members, so an
 * expected issue can be traced to the altered ones. The tests share only the classifier and the
 * stripped input; create builds a new stored routine per call, so their order doesn't matter.
 * Expected errors are compared by code or by part of the message.
 */
import { expect, it } from "vitest";
import type { PropertyClassifier } from "./routine";
import {
  listImportRoutineRecords,
  parseImportedRoutineJson,
  parseImportRoutineDocument,
  prepareImportRoutineCreate,
  prepareImportRoutineUpdate,
} from "./routine-document";
import { parseImportRunnerHint, validateImportRunnerHintDocument } from "./runner-hints";
import { materialConfigurationSignature } from "./signature";
import { testRoutine } from "./test-routine";
import { validateImportRoutine } from "./validate-routine";

/**
 * Two flags stand for a property: writable, then calculated. "total" is calculated and "pin" is
 * secret, and neither is writable. "later" gives null, as an undefined property does, and a name
 * such as "amount" falls back to writable.
 */
const classify: PropertyClassifier = (name) => {
  const kinds: Record<string, readonly [boolean, boolean]> = { total: [false, true], pin: [false, false] };
  const [writable, calculated] = kinds[name] ?? [true, false];
  return name === "later" ? null : { writable, calculated, secret: name === "pin" };
};
/**
 * The id and version are set by prepareImportRoutineCreate itself. A revision left in here would
 * stay in the raw routine, although it is worked out from the content and not stored.
 */
const { id: _, version: _version, revision: _revision, ...input } = testRoutine();
const create = () => prepareImportRoutineCreate("r1", input, classify);

// A case returns whole top-level members, so one that alters a single field of a section spreads
// the rest of it. An empty list means the routine is valid, as with the 299-character header.
// "AMOUNT" and "Customer" clash with "Amount" and "customer" because letter case doesn't tell
// names apart.
it.each<[string, (routine: ReturnType<typeof testRoutine>) => object, readonly string[]]>([
  ["as it is", () => ({}), []],
  ["with a property that isn't defined yet", () => ({ mappings: [mapping({ property: "later" })] }), []],
  [
    "with a whole question for a column",
    () => ({ mappings: [mapping({ sourceField: "Why? ".repeat(60).trim() })] }),
    [],
  ],
  [
    "without a file, unless one is chosen each time",
    ({ source }) => ({ source: { ...source, filePerRun: false } }),
    ["invalid-source:$.source"],
  ],
  [
    "on a file that the application keeps for itself",
    ({ source }) => ({ source: { ...source, assetPath: ".quimbel/ai-secrets.json" } }),
    ["invalid-source:$.source"],
  ],
  ["with another member", () => ({ script: "x" }), ["unknown-field:$.script"]],
  [
    "with notes outside the vault",
    ({ create }) => ({ create: { ...create, folder: "../x" } }),
    ["invalid-create:$.create"],
  ],
  [
    "with a template that doesn't end",
    ({ create }) => ({ create: { ...create, titleTemplate: "{{a" } }),
    ["invalid-create:$.create"],
  ],
  [
    "with a calculated identity",
    ({ identity }) => ({ identity: { ...identity, property: "total" } }),
    ["identity-property-policy:$.identity.property"],
  ],
  [
    "with columns and properties that meet",
    () => ({ mappings: [mapping({}), mapping({ id: "m2", sourceField: "AMOUNT", property: "Customer" })] }),
    ["identity-output-property:$.mappings[1].property", "duplicate-source-field:$.mappings"],
  ],
  [
    "with cells for what nobody may write",
    () => ({
      mappings: [mapping({ property: "total", conversion: "formula", audit: { policyId: "p", keepLatest: 501 } })],
    }),
    [
      "mapping-property-policy:$.mappings[0].property",
      "invalid-conversion:$.mappings[0].conversion",
      "invalid-audit:$.mappings[0].audit",
    ],
  ],
])("checks a routine %s", (_name, change, expected) => {
  const routine = testRoutine();
  const { record, issues } = validateImportRoutine({ ...routine, ...change(routine) }, classify);
  // The order of the issues counts here, not just which ones there are.
  expect(issues.map(({ code, path }) => `${code}:${path}`)).toEqual(expected);
  // A record comes back exactly when there are no issues.
  expect(record === null).toBe(expected.length > 0);
});

/**
 * Overrides members of the stock mapping "m1". A second mapping in the same list needs its own id,
 * or the repeated id would be one more thing wrong with it.
 */
function mapping(change: object): object {
  return { ...testRoutine().mappings[0], ...change };
}

it("changes only what an update names, and keeps what a later version has added", () => {
  const { raw, record } = create();
  // Stands for a routine from a later version, with an unknown member at the top and another
  // inside a section.
  const stored = { ...raw, colour: "red", source: { ...(raw["source"] as object), timeout: 5 } };
  const renamed = prepareImportRoutineUpdate("r1", stored, { name: "New" }, classify);
  expect(renamed.record).toMatchObject({ name: "New", source: record.source, mappings: record.mappings });
  // The raw form keeps both unknown members, since an update is laid over what is stored; the
  // projection drops them only for the record.
  expect(renamed.raw).toMatchObject({ colour: "red", source: { timeout: 5 } });
  // The revision is a digest of the raw content, unknown members included, so it differs from that
  // of the first routine.
  expect(renamed.record.revision).not.toBe(record.revision);
  // An update that repeats the stored name leaves the canonical JSON equal, and so counts as no
  // change.
  expect(prepareImportRoutineUpdate("r1", stored, { name: record.name }, classify).changed).toBe(false);

  const audit = { policyId: "p", keepLatest: 5 };
  // The entry names only its id and audit; the other members come from the stored mapping with the
  // same id.
  const audited = prepareImportRoutineUpdate("r1", raw, { mappings: [{ id: "m1", audit }] }, classify);
  const [first] = audited.record.mappings;
  expect(first).toEqual({ ...record.mappings[0], audit });
  // An audit that is left out keeps the stored one, whereas the null below removes it.
  const kept = prepareImportRoutineUpdate("r1", audited.raw, { mappings: [{ id: "m1", blank: "clear" }] }, classify);
  expect(kept.record.mappings[0]).toMatchObject({ audit, blank: "clear" });
  const plain = prepareImportRoutineUpdate("r1", audited.raw, { mappings: [{ id: "m1", audit: null }] }, classify);
  expect(plain.record.mappings[0]?.audit).toBeNull();
  expect(() => prepareImportRoutineUpdate("r1", raw, { id: "r2" }, classify)).toThrow("cannot be changed");
});

it("lists the routines that can be used, and tells what is wrong with the others", () => {
  const { raw } = create();
  // r2 holds a routine with another id, r4 has the right id but a discriminator, and r5 is no
  // object. r2 lists no issues because its content is valid apart from the key.
  const bytes = new TextEncoder().encode(
    JSON.stringify({ __schema: 1, r1: raw, r2: { ...raw, id: "r3" }, r4: { ...raw, id: "r4", kind: "script" }, r5: 7 }),
  );
  const { routines, diagnostics } = listImportRoutineRecords(parseImportRoutineDocument(bytes), classify);
  expect(routines.map(({ id }) => id)).toEqual(["r1"]);
  expect(diagnostics).toEqual([
    { key: "r2", code: "key-id-mismatch", issues: [] },
    { key: "r4", code: "invalid-record", issues: ["unknown-executable-discriminator:$"] },
    { key: "r5", code: "invalid-record", issues: [] },
  ]);
});

// Empty text becomes zero bytes and yields a new document. A schema of "1" is a string, so it
// isn't taken for a later version. The control character in a name is found by the bounds check,
// hence the routine's error code rather than the document's. The 40 nested arrays reach depth 40,
// counting the document as 0.
it.each([
  ["", null],
  ['{"__schema":2}', "import-routine-document-future"],
  ['{"__schema":"1"}', "import-routine-document-invalid"],
  ["[]", "import-routine-document-invalid"],
  ["{", "import-routine-document-invalid"],
  ['{"__schema":1,"a":{"\\u0085":1}}', "import-routine-invalid"],
  [`{"__schema":1,"a":${"[".repeat(40)}${"]".repeat(40)}}`, "import-routine-limit"],
])("reads the document %j", (text, code) => {
  const read = () => parseImportRoutineDocument(new TextEncoder().encode(text));
  if (code === null) expect(read()).toEqual({ __schema: 1 });
  else expect(read).toThrow(expect.objectContaining({ code }));
});

it("takes a pasted routine without what belongs to another device", () => {
  const raw = parseImportedRoutineJson(JSON.stringify({ ...create().raw, approval: { id: "x" }, lastRun: {} }));
  // Comparing the key lists shows that approval and lastRun are gone and that the other members
  // keep their order.
  expect(Object.keys(raw)).toEqual(Object.keys(create().raw));
  expect(() => parseImportedRoutineJson("[1]")).toThrow("must be a JSON object");
});

it("signs what a routine writes, and nothing else", () => {
  const routine = testRoutine();
  const signature = materialConfigurationSignature(routine);
  expect(signature).toMatch(/^sha256:[0-9a-f]{64}$/);
  const { create: creation, source, mappings } = routine;
  // None of these members enters the signature, and templateId is taken out of the creation
  // section before hashing.
  const same = { name: "Other", provenance: null, automation: { watchSource: true, autoApply: true } };
  expect(materialConfigurationSignature({ ...routine, ...same })).toBe(signature);
  expect(materialConfigurationSignature({ ...routine, create: { ...creation, templateId: "t" } })).toBe(signature);
  // One change for each of three signed sections, applied alone to the unchanged routine.
  for (const change of [
    { source: { ...source, headerRow: 2 } },
    { create: { ...creation, defaults: { kind: "lead" } } },
    { mappings: mappings.map((each) => ({ ...each, blank: "clear" as const })) },
  ]) {
    expect(materialConfigurationSignature({ ...routine, ...change })).not.toBe(signature);
  }
});

it("reads the device that is expected to run a routine", () => {
  const hint = { version: 1, deviceId: "d", label: "Desk", updatedAt: "2026-01-01" };
  // A date without a time is read as midnight UTC, so the result is the same in any time zone.
  expect(parseImportRunnerHint(hint)?.updatedAt).toBe("2026-01-01T00:00:00.000Z");
  expect(parseImportRunnerHint({ ...hint, token: "x" })).toBeNull();
  expect(() => validateImportRunnerHintDocument({ __schema: 1, r1: { ...hint, label: "a\nb" } })).toThrow("invalid");
});
