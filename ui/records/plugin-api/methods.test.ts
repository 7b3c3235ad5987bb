/*
 * Checks the method table, and the functions that judge a call against it. The first group filters
 * the names of the rows, to hold rules that span the table: which rows are streams, and which may
 * run early. The second follows the steps of a call: a message is read into an ordered list of
 * arguments, the list is checked for its shape, and then for names that the manifest lacks.
 */
import { describe, expect, it } from "vitest";
import { assertPluginManifestV2 } from "./manifest";
import {
  collectDeclaredResources,
  describeInvalidArgument,
  findInvalidArgument,
  findUndeclaredName,
  readNamedArguments,
} from "./method-calls";
import type { PluginMethods } from "./method-types";
import { isPluginMethodName, isStreamMethod, methodOf, PLUGIN_METHODS, type PluginMethodName } from "./methods";
import { fullManifest } from "./test-manifest";

const names = Object.keys(PLUGIN_METHODS) as PluginMethodName[];

describe("the method table", () => {
  it("has a row for everything that a page can ask, and for nothing else", () => {
    // The order counts too: the names come in the order of the table's rows, so a new stream must
    // be added here at the place where its row stands.
    expect(names.filter(isStreamMethod)).toEqual([
      ...["lifecycle.subscribe", "commands.register", "workspace.onThemeChange", "metadata.subscribe"],
      ...["search.observe", "assets.watch", "settings.subscribe", "secrets.subscribe"],
      ...["jobs.register", "jobs.subscribe"],
    ]);
    // A plain object inherits "constructor" and "__proto__", so a lookup that followed the
    // prototype would let them pass.
    expect(["notes.delete", "constructor", "__proto__", 1].filter(isPluginMethodName)).toEqual([]);
  });

  it("lets nothing write, send or ask before an update is taken over", () => {
    const permissions = [
      "notes.write",
      "notes.properties.write",
      "notes.trash",
      "network.request",
      "workspace.navigate",
    ];
    // A row without a permission becomes "", which is not in the list, so only opensUi can catch
    // it. Filtering the names makes a failure show the rows that broke the rule.
    const early = names.filter((name) => {
      const { preview, permission, opensUi } = methodOf(name);
      return preview && (opensUi || permissions.includes(permission ?? ""));
    });
    expect(early).toEqual([]);
  });

  it("types the functions that answer", () => {
    // The annotation does the work, when types are checked: parameters and answers must fit what
    // the table says. None of the functions is called.
    const methods: Pick<PluginMethods, "notes.get" | "assets.watch" | "settings.open"> = {
      "notes.get": async (id) =>
        id === "a"
          ? { id, title: "", path: "", values: {}, propertiesRevision: "", updatedAt: "", body: "", bodyRevision: "" }
          : null,
      "assets.watch": (_path, listener) => ({ dispose: () => listener(null) }),
      "settings.open": async () => undefined,
    };
    expect(Object.keys(methods)).toHaveLength(3);
  });
});

describe("a call", () => {
  // Each row holds a message's params and the list they become, or null if refused. An optional
  // argument that is left out keeps its place: { id: "a" } becomes ["a", undefined].
  it.each([
    ["notes.get", { id: "a" }, ["a"]],
    ["notes.get", {}, null],
    ["notes.get", { id: "a", force: true }, null],
    ["metadata.getBacklinks", { id: "a" }, ["a", undefined]],
    ["settings.open", {}, [undefined]],
    ["assets.readBytes", { path: "a.png", options: { maxBytes: 10 } }, ["a.png", { maxBytes: 10 }]],
    ["pickers.note", { options: { title: "A", signal: 1 } }, null],
    ["pickers.asset", { options: { extensions: ["x".repeat(33)] } }, null],
  ] as const)("reads the arguments of %s from a message (%#)", (name, params, expected) => {
    expect(readNamedArguments(name, params)).toEqual(expected);
  });

  // An empty range with nothing to insert passes, as from equals to. The same edit given 101 times
  // is refused, so there the count alone decides.
  it.each([
    [{ from: 5, to: 4, insert: "" }, 1, "mutation"],
    [{ from: 4, to: 4, insert: "" }, 1, null],
    [{ from: 4, to: 4, insert: "" }, 101, "mutation"],
    [{ from: 4, to: 4, insert: "", note: 1 }, 1, "mutation"],
  ])("takes only edits that mean something (%#)", (edit, count, invalid) => {
    const mutation = { expectedBodyRevision: "r", edits: Array(count).fill(edit) };
    expect(findInvalidArgument("notes.applyTextEdits", ["a", mutation])).toBe(invalid);
  });

  // The path goes down to the faulty member: the second edit has "1" for a number, which gives
  // mutation.edits[1].from. A missing responseType is told before the surplus member "way".
  it.each([
    ["network.request", [{ connection: "api", path: "/", method: "GET" }], "request.responseType"],
    ["network.request", [{ connection: "api", path: "/", method: "GET", way: 1 }], "request.responseType"],
    ["notes.create", [{ title: "A", folder: "B" }], "input.folder"],
    [
      "notes.applyTextEdits",
      ["a", { expectedBodyRevision: "r", edits: [{ from: 0, to: 0, insert: "" }, { from: "1" }] }],
      "mutation.edits[1].from",
    ],
    ["notes.get", [1], "id"],
    ["notes.get", ["a"], null],
  ] as const)("tells which part of an argument of %s is wrong (%#)", (name, values, fault) => {
    expect(describeInvalidArgument(name, values)).toBe(fault);
  });

  const request = { connection: "api", path: "/", method: "GET", responseType: "json" };
  const resources = collectDeclaredResources(assertPluginManifestV2(fullManifest()));
  // Each kind of name is looked up on its own: "token" passes as a secret, but not as a setting.
  // "constructor" is a setting of this manifest and no job, so an inherited property must not
  // count as declared.
  it.each([
    ["network.request", [request], null],
    ["network.request", [{ ...request, connection: "other" }], "request.connection"],
    ["network.request", [{ ...request, credential: { type: "bearer", secret: "token" } }], null],
    ["network.request", [{ ...request, credential: { type: "bearer", secret: "mode" } }], "request.credential.secret"],
    [
      "network.request",
      [{ ...request, credential: { type: "basic", secret: "token", usernameSetting: "token" } }],
      "request.credential.usernameSetting",
    ],
    ["settings.get", ["token"], "key"],
    ["settings.get", ["constructor"], null],
    ["settings.open", [undefined], null],
    ["settings.open", ["other"], "sectionId"],
    ["workspace.openView", ["hello:panel"], null],
    ["jobs.run", ["constructor"], "id"],
  ] as const)("finds names in %s that the manifest lacks (%#)", (name, values, undeclared) => {
    // The shape must be right first, so that the next line tests nothing but the lookup of names.
    expect(findInvalidArgument(name, values)).toBe(null);
    expect(findUndeclaredName(name, values, resources)).toBe(undeclared);
  });

  it("keeps the limits of a request's time", () => {
    const isValid = (timeoutMs: number) => findInvalidArgument("network.request", [{ ...request, timeoutMs }]) === null;
    // Both ends belong to the range.
    expect([999, 1000, 60_000, 60_001].map(isValid)).toEqual([false, true, true, false]);
  });
});
