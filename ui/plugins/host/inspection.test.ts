/*
 * These tests pin down how a native entry's source is searched for syntax that would load
 * something, and how a manifest of the first format is recognised, converted or refused. Both
 * functions get literal values and are judged by what they return or throw. Lists are compared
 * whole and in order, so reordering the checks in the converter fails here too.
 */
import { describe, expect, it } from "vitest";
import { scanNativeEntryImports } from "./entry-imports";
import { convertLegacyPluginManifest } from "./legacy-manifest";

describe("the entry of a native plug-in", () => {
  it.each([
    ["#!/usr/bin/env node\nconst a = 1;\nexport { a };\nexport function activate() {}", []],
    ['import a from "./a.js";\nconsole.log(import.meta.url);', ["ImportDeclaration", "MetaProperty"]],
    ['import data from "./a.json" with { type: "json" };', ["ImportDeclaration", "ImportAttribute"]],
    ['export * from "./a.js";\nexport { b } from "./b.js";', ["ExportAllDeclaration", "ExportNamedDeclaration"]],
    ['function f() { return () => import("./a.js"); }\nnew.target;'.replace("\nnew.target;", ""), ["ImportExpression"]],
  ])("is searched for what it would load: %s", (source, found) => {
    // An `export { a }` without a source yields nothing, while both forms of `export … from` are
    // reported.
    expect(scanNativeEntryImports(source)).toEqual(found);
  });

  it("has to be a module", () => {
    // The place counts lines from 1 but columns from 0: in `let b = ;` the semicolon stands at
    // column 8.
    expect(() => scanNativeEntryImports("let a;\nlet b = ;")).toThrow(
      expect.objectContaining({ code: "native-parse-error", place: "line 2: Unexpected token (2:8)" }),
    );
  });
});

describe("a manifest of the first format", () => {
  const standalone = { type: "standalone", id: "hello", title: "Hello", entry: "main.js" };
  const extension = { ...standalone, type: "extension", extends: "tables", provides: { rows: ["a"] } };

  it("is known, and nothing else is", () => {
    expect(convertLegacyPluginManifest(standalone, { directoryName: "hello" })).toEqual({
      ...{ matched: true, ok: true, directoryMismatch: false },
      manifest: { ...standalone, icon: "" },
    });
    // Without a directory name the id is compared with "", which gives a mismatch but no refusal.
    expect(convertLegacyPluginManifest(extension)).toMatchObject({ ok: true, directoryMismatch: true });
    for (const other of [null, [], { ...standalone, type: undefined }, { id: "hello" }]) {
      expect(convertLegacyPluginManifest(other)).toEqual({ matched: false });
    }
  });

  const adapters = new Map([["tables", { legacyHook: "columns" }]]);
  it.each([
    [{ ...standalone, id: "é".repeat(40) }, ["legacy.invalid-manifest id"]],
    [
      { ...standalone, title: "e\u0301", entry: "../a.js" },
      ["legacy.invalid-manifest title", "legacy.invalid-entry entry"],
    ],
    [{ ...standalone, icon: "🌱".repeat(17) }, ["legacy.invalid-manifest icon"]],
    [{ ...extension, provides: { rows: ["a", "a"] } }, ["legacy.invalid-manifest provides.rows"]],
    [extension, ["legacy.invalid-contribution provides.columns", "legacy.unsupported-hook provides"]],
  ])("tells what is wrong with it (%#)", (manifest, expected) => {
    // This compares identity, so only the last row gets the adapters. The row that spreads
    // `extension` is a new object and gets an empty map.
    const known = manifest === extension ? adapters : new Map();
    const result = convertLegacyPluginManifest(manifest, { adapters: known });
    // A manifest that is accepted or not matched gives an empty list here, which fails against
    // each row.
    const issues = result.matched && !result.ok ? result.issues : [];
    expect(issues.map(({ code, path }) => `${code} ${path}`)).toEqual(expected);
  });
});
