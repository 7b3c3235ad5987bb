/*
 * Takes live plug-in revisions through creation, encoding, decoding, verification and patching,
 * and checks what is refused on the way. The tests start from one small valid content and
 * provenance, change a few members, and compare the findings as "code path" strings. The stored
 * form is pinned character for character, so a change to the encoding shows here first.
 */
import { describe, expect, it } from "vitest";
import {
  applyLivePluginPatch,
  createLivePluginBundle,
  decodeLivePluginBundle,
  encodeLivePluginBundle,
  type LivePluginBundle,
  verifyLivePluginBundle,
} from "./live-bundle";
import { type LivePluginContractError, parseLivePluginContentV1, parseLivePluginPatch } from "./live-content";
import { listPluginContributionIds, summarizeLivePluginRevision } from "./live-records";
import { storedLiveText } from "./live-text";
import { fullManifest, liveManifest, nativeManifest } from "./test-manifest";

const provenance = {
  ...{ schemaVersion: 1, authorKind: "user", actorId: "local-user", operation: "create" },
  authoredAt: "2025-01-31T09:15:00.000Z",
};
const settings = {
  sections: [
    { id: "general", title: "General", fields: [{ key: "name", type: "text", title: "Name", storage: "synced" }] },
  ],
};
const content = { manifest: liveManifest(), javascript: "export function activate() {}\n", css: "" };

/**
 * Changes replace whole members of the content while pluginId stays "hello", so a manifest passed
 * here has to carry an id that comes out as "hello".
 */
const create = (changes: object = {}) =>
  createLivePluginBundle({ pluginId: "hello", parentRevision: null, provenance, content: { ...content, ...changes } });

/** What an operation refuses, as "code path". */
async function findingsOf(run: () => unknown): Promise<string[]> {
  try {
    await run();
    return [];
  } catch (error) {
    // An error of another kind has no issues, so reading them throws in turn and the test fails
    // instead of hiding it.
    return (error as LivePluginContractError).issues.map(({ code, path }) => `${code} ${path}`);
  }
}

describe("revisions", () => {
  it("keep their stored form", async () => {
    const bundle = await create();
    // A change in how a bundle is serialized or hashed would give the same content another
    // revision, and this fixed digest would no longer match.
    expect(bundle.revision).toBe("sha256:ff91cb5d57215b5d54e8a706afb160faffffa478d52fdd24e0fc90f8ec8de9bb");
    // Members are sorted by name at each depth and written without spaces, whatever the order in
    // the objects above. The order is part of the stored form.
    expect(new TextDecoder().decode(encodeLivePluginBundle(bundle))).toBe(
      '{"apiVersion":"^1.0","css":"","formatVersion":1,"javascript":"export function activate() {}\\n","manifest":' +
        '{"apiVersion":"^1.0","contributes":{"views":[{"id":"panel","title":"Panel"}]},"id":"hello","name":"Hello",' +
        '"permissions":[],"platforms":["desktop"],"runtime":"live-sandboxed","version":"1.0.0"},"parentRevision":null,' +
        '"pluginId":"hello","provenance":{"actorId":"local-user","authorKind":"user","authoredAt":' +
        '"2025-01-31T09:15:00.000Z","operation":"create","schemaVersion":1},"revision":' +
        '"sha256:ff91cb5d57215b5d54e8a706afb160faffffa478d52fdd24e0fc90f8ec8de9bb"}',
    );
    expect(await decodeLivePluginBundle(encodeLivePluginBundle(bundle))).toEqual(bundle);
    // Whoever chooses between two of them reads lines.
    expect(storedLiveText(encodeLivePluginBundle(bundle))?.split("\n")).toContain("export function activate() {}");
  });

  it("are written as they are meant, and read back as the same revision", async () => {
    const manifest = liveManifest({
      id: "Hello",
      contributes: {
        views: [{ id: "Panel", title: "Panel" }],
        navigationItems: [{ id: "Open", title: "Open", view: "PANEL" }],
        settings,
      },
    });
    const bundle = await create({ manifest, javascript: "a\r\nb\rc", settingsSchema: settings });
    // Both "\r\n" and a lone "\r" become one "\n", so the same code gives the same text whichever
    // line ends it was typed with.
    expect(bundle).toMatchObject({ pluginId: "hello", javascript: "a\nb\nc" });
    expect(bundle.manifest.contributes.navigationItems?.[0]).toMatchObject({ id: "open", view: "panel" });
    // The trip through JSON leaves a plain, unfrozen object, as a reader of stored data would have
    // it. Verifying must rebuild an equal bundle from that.
    expect(await verifyLivePluginBundle(JSON.parse(JSON.stringify(bundle)))).toEqual({ ok: true, bundle });
  });

  it("follow one another by patches", async () => {
    const withSettings = liveManifest({ contributes: { settings } });
    const first = await create({ manifest: withSettings, settingsSchema: settings });
    // Three cases in one patch: an empty string is a real new value for the code, null takes the
    // settings away, and the missing css leaves the style as it was.
    const patch = { javascript: "", settingsSchema: null };
    const second = await applyLivePluginPatch({
      current: first,
      patch,
      provenance: { ...provenance, operation: "update" },
    });
    expect(second).toMatchObject({ parentRevision: first.revision, javascript: "", css: first.css });
    // The operator "in" is needed because an equality matcher such as toEqual would accept a
    // member that is still there with the value undefined.
    expect("settingsSchema" in second).toBe(false);
    expect(await findingsOf(() => parseLivePluginPatch({}))).toEqual(["live.empty-patch /patch"]);
  });

  // The changed style is valid in itself, but the revision no longer belongs to it. In the row
  // with "a b", the code is wrong too, yet the id alone is reported, since checking ends there.
  it.each([
    ["a changed style", (bundle: LivePluginBundle) => ({ ...bundle, css: "a{}" }), ["live.invalid-revision /revision"]],
    [
      "another format",
      (bundle: LivePluginBundle) => ({ ...bundle, formatVersion: 2 }),
      ["live.invalid-format /formatVersion"],
    ],
    [
      "an id that is none, without looking further",
      (bundle: LivePluginBundle) => ({ ...bundle, pluginId: "a b", javascript: 1 }),
      ["live.invalid-plugin-id /pluginId"],
    ],
    ["no object", () => [], ["live.not-object /"]],
  ])("are refused with %s", async (_, change, findings) => {
    const result = await verifyLivePluginBundle(change(await create()));
    expect(result.ok ? [] : result.issues.map(({ code, path }) => `${code} ${path}`)).toEqual(findings);
  });

  it("are refused as damaged or endless bytes", async () => {
    // The byte 0xff occurs nowhere in UTF-8. Here it stands between two quotation marks, and the
    // bytes are refused with a finding instead of a decoding error.
    expect(await findingsOf(() => decodeLivePluginBundle(new Uint8Array([0x22, 0xff, 0x22])))).toEqual([
      "live.not-object /",
    ]);
    // One byte above 2 MiB. Zero bytes are no JSON either, so the finding shows that the length is
    // judged first.
    expect(await findingsOf(() => decodeLivePluginBundle(new Uint8Array(2 * 1024 * 1024 + 1)))).toEqual([
      "live.size-limit /",
    ]);
    // Each "é" takes two bytes in UTF-8, so 131,073 of them make 262,146 bytes, two more than 256
    // KiB.
    expect(await findingsOf(() => create({ css: "é".repeat(131_073) }))).toEqual(["live.size-limit /content/css"]);
  });
});

describe("content", () => {
  // A spread of undefined leaves the key css without a value, and that is reported for the content
  // as a whole. The last row has 1 MiB of characters and one more.
  it.each([
    ["a further member", { styles: "" }, ["live.unknown-field /content/styles"]],
    ["no style", { css: undefined }, ["live.not-object /content"]],
    ["another runtime", { manifest: nativeManifest() }, ["live.invalid-manifest /content/manifest/runtime"]],
    ["another id", { manifest: liveManifest({ id: "other" }) }, ["live.identity-mismatch /content/manifest/id"]],
    [
      "settings that the manifest lacks",
      { settingsSchema: settings },
      ["live.settings-mismatch /content/settingsSchema"],
    ],
    ["a character too much", { javascript: "a".repeat(1_048_577) }, ["live.size-limit /content/javascript"]],
  ])("is refused with %s", async (_, changes, findings) => {
    expect(await findingsOf(() => parseLivePluginContentV1("hello", { ...content, ...changes }))).toEqual(findings);
  });

  it("is refused for its author", async () => {
    // One member is wrong at a time, but the finding names the provenance as a whole. The date is
    // a real one that lacks its time.
    for (const changes of [
      { operation: "delete" },
      { authorKind: "plugin" },
      { authoredAt: "2025-01-31" },
      { actorId: "" },
    ]) {
      const request = { pluginId: "hello", parentRevision: null, content, provenance: { ...provenance, ...changes } };
      expect(await findingsOf(() => createLivePluginBundle(request))).toEqual(["live.invalid-provenance /provenance"]);
    }
  });
});

describe("records of revisions", () => {
  it("sum up a bundle", async () => {
    const bundle = await create();
    const { revision } = bundle;
    expect(summarizeLivePluginRevision(bundle)).toEqual({
      ...{ pluginId: "hello", revision, parentRevision: null, authorKind: "user", operation: "create" },
      ...{ authoredAt: provenance.authoredAt, sizeBytes: encodeLivePluginBundle(bundle).length },
    });
    // Zero has to be passed as such: the encoded length steps in for undefined alone, so 0 reaches
    // the check and falls below the minimum of 1.
    expect(() => summarizeLivePluginRevision(bundle, 0)).toThrow("Invalid live revision size.");
  });

  it("list what a plug-in adds", () => {
    // Entries are sorted as whole strings, so "setting-section:general" comes before
    // "setting:constructor", because "-" sorts before ":".
    expect(listPluginContributionIds(fullManifest() as never)).toEqual([
      ...["command:greet", "file-viewer:viewer", "job:fetch", "markdown-block:block", "navigation:open-panel"],
      ...["note-action:share", "search:cards", "setting-section:general", "setting:constructor", "setting:every"],
      ...["setting:file", "setting:home", "setting:mode", "setting:server", "setting:token", "view:panel"],
    ]);
  });
});
