/*
 * Pins down the rules that the manifest checks share: closed fields and unique ids, the forms of
 * texts and paths, versions and ranges, and the choice of a compatible version. Most cases are
 * tables of accepted and refused values, chosen at the edges of a rule. The functions are called
 * directly, without a whole manifest, and tests share no state with each other.
 */
import { describe, expect, it } from "vitest";
import { checkPluginApiCompatibility, checkPluginPlatformCompatibility } from "./compatibility";
import { type ContractIssue, checkClosedFields, checkContributionId } from "./issues";
import { canonicalPluginPath } from "./package-path";
import {
  canonicalLocalId,
  canonicalPluginId,
  isBoundedErrorRecord,
  isBoundedText,
  isCanonicalPluginId,
  isLocalId,
  isSettingKey,
  isSha256Revision,
} from "./text-rules";
import { compareSemVer, parseApiRange, parseSemVer } from "./versions";

describe("fields", () => {
  it("reports what is missing before what is unknown, and never an inherited field", () => {
    const issues: ContractIssue[] = [];
    // `JSON.parse` makes "__proto__" an ordinary field of the object. In an object literal the
    // same text would set the prototype, and there would be no field to report.
    const document = JSON.parse('{"b": 1, "__proto__": 2}');
    // Each object inherits a "constructor", so this field counts as missing only if the check
    // looks at own fields.
    expect(checkClosedFields(document, ["a", "constructor"], [], "/jobs/2", issues)).toBe(false);
    expect(issues).toEqual([
      { code: "manifest.missing-field", path: "/jobs/2/a", message: 'Missing required field "a".' },
      { code: "manifest.missing-field", path: "/jobs/2/constructor", message: 'Missing required field "constructor".' },
      { code: "manifest.unknown-field", path: "/jobs/2/b", message: 'Unknown field "b".' },
      { code: "manifest.unknown-field", path: "/jobs/2/__proto__", message: 'Unknown field "__proto__".' },
    ]);
    // `issues` still holds the four entries from above: the result speaks of this call alone, not
    // of the list being empty.
    expect(checkClosedFields({ a: 1 }, ["a"], ["b"], "", issues)).toBe(true);
  });

  it("lets every contribution have an id of its own", () => {
    const issues: ContractIssue[] = [];
    const declared = new Map<string, string>();
    const invalid = { code: "manifest.invalid-contribution", message: "Invalid ID." };
    // "Panel" is invalid and so takes up no id. The last "panel" is a duplicate of the first,
    // though one is a command and the other a view. "constructor" must pass as an id like any
    // other.
    const ids: [unknown, string][] = [
      ["panel", "/contributes/views/0"],
      ["constructor", "/contributes/views/1"],
      ["Panel", "/contributes/commands/0"],
      ["panel", "/contributes/commands/1"],
    ];
    for (const [id, path] of ids) checkContributionId(id, path, invalid, declared, issues);
    expect(issues).toEqual([
      { ...invalid, path: "/contributes/commands/0/id" },
      {
        code: "manifest.duplicate-contribution-id",
        path: "/contributes/commands/1/id",
        message: 'Contribution ID "panel" is already declared at /contributes/views/0/id.',
      },
    ]);
  });
});

describe("texts", () => {
  // Each row holds a check, the values that it must accept and those that it must refuse. Lengths
  // are tried on both sides of the limit, such as 64 and 65 characters for a plug-in id. Three
  // seedlings fit a limit of 3 although they take six UTF-16 units, so characters are counted by
  // code point.
  it.each([
    [
      isCanonicalPluginId,
      ["a", "reading-list2", "constructor", "a".repeat(64)],
      ["", "2a", "A", "a--b", "a-", "a".repeat(65), 1],
    ],
    [isLocalId, ["shopping-list", "a2"], ["", "Ab", "a.b", "a:b", "é", null]],
    [isSettingKey, ["apiToken", "email", "a.b_c-d"], ["", "1a", "a b", "a".repeat(129)]],
    [
      isSha256Revision,
      [`sha256:${"0f".repeat(32)}`],
      [`sha256:${"0F".repeat(32)}`, `SHA256:${"0f".repeat(32)}`, "sha256:"],
    ],
    [(text: unknown) => isBoundedText(text, 3), ["abc", "🌱🌱🌱"], ["", "abcd", "🌱🌱🌱🌱", "a\nb", 12]],
  ])("tells valid ones from others: %s", (isValid, valid, invalid) => {
    // Filtering instead of testing one by one makes a failure show the very texts that were judged
    // wrongly.
    expect(valid.filter((text) => !isValid(text))).toEqual([]);
    expect(invalid.filter((text) => isValid(text))).toEqual([]);
  });

  it("finds the identifier that was meant, and leaves the rest to validation", () => {
    // The two differ when there is nothing to correct to: a plug-in id gives null, while a local
    // id comes back unchanged, even if it is a number, for validation to report.
    expect([canonicalPluginId("Reading-List"), canonicalPluginId("reading list")]).toEqual(["reading-list", null]);
    expect([canonicalLocalId("Panel"), canonicalLocalId("My panel"), canonicalLocalId(7)]).toEqual([
      "panel",
      "My panel",
      7,
    ]);
  });

  it("admits only short error records without control characters", () => {
    const error = { code: "file-viewer.failed", message: "m".repeat(1024), retryable: false };
    expect(isBoundedErrorRecord(error)).toBe(true);
    // Reading `message` throws here. The check must answer false and not let the error through.
    const throwing = Object.defineProperty({ code: "a", retryable: true }, "message", {
      get: () => {
        throw new Error();
      },
    });
    // Each differs from a good record in one way or is no record at all. The one with
    // "constructor" has three fields, the right number, but lacks `retryable`.
    const others: unknown[] = [
      { ...error, stack: "" },
      { ...error, code: 1 },
      { ...error, code: "c".repeat(65) },
      { ...error, message: "m".repeat(1025) },
      { ...error, message: "a\nb" },
      { code: "a", message: "b", constructor: 1 },
      throwing,
      [],
      null,
    ];
    expect(others.filter(isBoundedErrorRecord)).toEqual([]);
  });

  it("keeps a package's files inside it, under names that every device can store", () => {
    // "docs/Manifest.json" is valid, while "docs/manifest.json" below is refused. A folder name of
    // 255 characters is just short enough.
    const valid = ["assets/icons/app.svg", "main.js", "docs/Manifest.json", `${"s".repeat(255)}/a`];
    expect(valid.map(canonicalPluginPath)).toEqual(valid);
    // "con" and "LPT1" are device names on Windows, with or without an extension. "é" takes two
    // bytes in UTF-8, so 128 of them make 256 bytes and exceed the limit that 255 letters "s"
    // still meet. The long path has 4 × 1024 + 1 = 4097 characters. The "e" with a separate accent
    // isn't in composed form.
    const invalid = [
      ...["", " a", "/a", "\\a", "C:/a", "a\\b", "a//b", "a/", "./a", "a/../b", "a./b", "a /b", "a:b", "a?", "a\u0001"],
      ...["con.js", "lib/LPT1.txt", "manifest.json", "docs/manifest.json", "manifest.json/a", "e\u0301"],
      ...["s".repeat(256), "é".repeat(128), `${"abc/".repeat(1024)}a`, 5, null],
    ];
    expect(invalid.filter((path) => canonicalPluginPath(path) !== null)).toEqual([]);
  });
});

describe("versions", () => {
  it("reads previews and builds", () => {
    // Numeric parts of a preview become numbers, because they are compared as such; those of a
    // build stay texts, as they have no part in the order.
    expect(parseSemVer("1.2.3-beta.10+build.5")).toEqual({
      ...{ major: 1, minor: 2, patch: 3 },
      ...{ prerelease: ["beta", 10], build: ["build", "5"] },
    });
    const invalid = ["1.2", "01.2.3", "1.2.3-01", "1.2.3-", "1.2.3+", "v1.2.3", "1.2.3\n", "", 1];
    expect(invalid.filter((text) => parseSemVer(text))).toEqual([]);
  });

  it("puts versions in their order of precedence", () => {
    // Covers the less obvious rules: a preview comes before its release, a number before a word,
    // and beta.2 before beta.11, which comparing as text would reverse.
    const ordered = ["1.0.0-alpha", "1.0.0-alpha.1", "1.0.0-alpha.beta", "1.0.0-beta", "1.0.0-beta.2"];
    ordered.push("1.0.0-beta.11", "1.0.0-rc.1", "1.0.0", "1.0.2", "1.0.10", "1.2.0", "10.0.0");
    const versions = ordered.map((text) => parseSemVer(text)!);
    // Compares each pair both ways and each version with itself, so the result must be exactly -1,
    // 0 or 1.
    versions.forEach((a, i) => {
      versions.forEach((b, j) => {
        expect(compareSemVer(a, b)).toBe(Math.sign(i - j));
      });
    });
    expect(compareSemVer(parseSemVer("1.0.0+a")!, parseSemVer("1.0.0+b")!)).toBe(0);
  });

  // The second text is the lowest version admitted and the first one above the range. Null means
  // that the range is refused, as for ">=2.0 <1.0", which would be empty.
  it.each([
    ["^1.2", "1.2.0 2.0.0"],
    ["^0.2.3", "0.2.3 0.3.0"],
    ["^0.0.3", "0.0.3 0.0.4"],
    ["^0.0", "0.0.0 0.0.1"],
    ["~1.2.3", "1.2.3 1.3.0"],
    ["~1.2.x", "1.2.0 1.3.0"],
    [">=1.0 <2.0", "1.0.0 2.0.0"],
    ["1", "1.0.0 2.0.0"],
    ["1.x", "1.0.0 2.0.0"],
    ["1.2.*", "1.2.0 1.3.0"],
    ["1.2.3", "1.2.3 1.2.4"],
    ...[">=2.0 <1.0", ">=1.0 <1.0", ">=1.0  <2.0", ">=1 <2", "^1", "~1", "^1.x", "~1.x", "1.x.x", "1.*.3"].map((t) => [
      t,
      null,
    ]),
    ...["*", "x", "", "1.0.0 - 2.0.0", "^1.2.3-beta", "1.2.3.4", "^^1.2"].map((text) => [text, null]),
  ])("reads the range %j", (text, expected) => {
    const range = parseApiRange(text!);
    const write = (side: "min" | "maxExclusive") => `${range![side].major}.${range![side].minor}.${range![side].patch}`;
    // A refused range is null and stays so through `&&`, so `write` never runs without a range.
    expect(range && `${write("min")} ${write("maxExclusive")}`).toBe(expected);
  });
});

describe("compatibility", () => {
  // Undefined stands for the default list, which holds just this host's own version.
  it.each([
    ["^1.0.0", undefined, { ok: true, version: "1.0.0", major: 1 }],
    ["^1.1.0", undefined, { ok: false, code: "api.unsupported-version", supportedVersions: ["1.0.0"] }],
    ["^2.0.0", undefined, { ok: false, code: "api.incompatible-major", supportedVersions: ["1.0.0"] }],
    ["1.0.0 - 2.0.0", undefined, { ok: false, code: "api.invalid-range", supportedVersions: ["1.0.0"] }],
    ["1.x", ["1.0.0", "soon", "1.10.0", "2.0.0", "1.9.0"], { ok: true, version: "1.10.0", major: 1 }],
    [
      "3",
      ["1.0.0", "soon", "2.0.0"],
      { ok: false, code: "api.incompatible-major", supportedVersions: ["2.0.0", "1.0.0"] },
    ],
  ])("chooses a version for %s", (range, supported, expected) => {
    // Only refusals repeat the range that was asked for.
    const asked = expected.ok ? {} : { requestedRange: range };
    expect(checkPluginApiCompatibility(range, supported)).toEqual({ ...expected, ...asked });
  });

  it("asks for the platform only when the version fits", () => {
    // "soon" isn't a version. It has no effect on the choice but shows up in the list of a
    // platform refusal.
    const check = (apiVersion: string, platforms: string[]) =>
      checkPluginPlatformCompatibility({ apiVersion, platforms }, "desktop", ["soon", "1.0.0"]);
    expect(check("^1.0", ["web", "desktop"])).toEqual({ ok: true, version: "1.0.0", major: 1, platform: "desktop" });
    expect(check("?", [])).toMatchObject({ code: "api.invalid-range", platform: "desktop" });
    expect(check("^1.0", ["web"])).toEqual({
      ...{ ok: false, code: "platform.unsupported", requestedRange: "^1.0" },
      ...{ supportedVersions: ["soon", "1.0.0"], platform: "desktop" },
    });
  });
});
