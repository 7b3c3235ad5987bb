/*
 * Exercises the live plug-in service against a test vault and a fake host, from planning and
 * previewing to approved writes, stale updates and conflicting versions. Each test that needs the
 * service opens its own vault, so the tests share no stored state and can run in any order. Within
 * the first test the order matters, since every step relies on the revision left by the one
 * before. The last two tests call the source checks directly, without a service.
 */
import { expect, it, vi } from "vitest";
import type { PreparedLiveChange } from "../../../ui/ai/assistant/plugin-development";
import type { LivePluginBundle } from "../../../ui/records/plugin-api/live-bundle";
import { liveManifest } from "../../../ui/records/plugin-api/test-manifest";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { checkLiveCustomizationSource, redactLiveSource } from "./checks";
import { LiveCustomizationService } from "./service";

/**
 * Builds one fresh setup. The same preview object is handed out for every run, so its dispose
 * calls add up across previews within a test.
 */
async function open() {
  const { data } = await openTestVault({}, { personalVaultIdentity: "vault" });
  const preview = { element: null as never, messages: ["Hello"], dispose: vi.fn() };
  const host = {
    // No findings, so a candidate that passes the service's own source checks goes straight on to
    // the preview.
    check: async () => [],
    preview: vi.fn(async () => preview),
    activate: vi.fn(async () => ({ status: "active" }) as const),
    diagnosticsOf: async () => [],
    readOther: vi.fn(async (): Promise<LivePluginBundle | null> => null),
  };
  // The guard does nothing here, so these tests say nothing about a vault being switched or not
  // being personal.
  const service = new LiveCustomizationService({ store: data, host, assertActive: () => undefined });
  const create = (javascript: string, manifest = liveManifest({ permissions: ["notes.read"] })) =>
    service.prepareCreate({ plugin_id: "hello", manifest, javascript, css: "" }, {});
  return { data, host, preview, service, create };
}

const CODE = "export default () => {};";

it("writes and runs a tool only once somebody has approved what they saw", async () => {
  const { data, host, preview, service, create } = await open();
  const declined = (await create(CODE)) as PreparedLiveChange;
  // With nothing stored under this ID, the one requested permission is new, which brings
  // "permission expansion" beside "first activation".
  expect(declined.review).toMatchObject({
    ...{ operation: "create", authorityExpansion: { permissions: ["notes.read"] }, approvalGranted: false },
    confirmationReasons: ["code creation or change", "first activation", "permission expansion"],
  });
  // After cancelling, commit must refuse before it writes or disposes again: nothing is stored,
  // and the single dispose is the one from cancel.
  declined.cancel();
  await expect(declined.commit()).rejects.toMatchObject({ code: "live.preview-stale" });
  expect([await data.readLivePlugin("hello"), preview.dispose.mock.calls.length]).toEqual([null, 1]);

  // The same ID can be created now because the declined attempt left nothing behind.
  const { revision } = await ((await create(CODE)) as PreparedLiveChange).commit();
  expect(await data.readLivePlugin("hello")).toMatchObject({ revision, provenance: { authorKind: "assistant" } });
  expect(host.activate).toHaveBeenCalledOnce();
  // The service answers with a status instead of a prepared change, so there is nothing to commit.
  expect(await create(CODE)).toMatchObject({ status: "already-exists", skipConfirmation: true });

  // Sends the stylesheet alone, to show that fields left out are taken from the stored plug-in.
  // The loose type lets the revision from a commit result be passed on unchecked.
  const update = (expected: unknown) =>
    service.prepareUpdate({ plugin_id: "hello", expected_revision: expected, css: "a{}" }, {});
  const changed = await ((await update(revision)) as PreparedLiveChange).commit();
  expect(await data.readLivePlugin("hello")).toMatchObject({ javascript: CODE, css: "a{}" });
  // The first revision has been replaced by the update, so expecting it again is stale. The fake
  // host knows no other version yet, hence no branches.
  expect(await update(revision)).toMatchObject({ status: "stale", actualRevision: changed["revision"], branches: [] });
  // Plays the part of another device by offering the first revision as its version. That one was
  // created rather than updated, so its parent is null.
  host.readOther.mockResolvedValue(await data.readLivePluginRevision("hello", revision as string));
  const branches = [
    { headRevision: changed["revision"], parentRevision: revision, kind: "local" },
    { headRevision: revision, parentRevision: null, kind: "conflict" },
  ];
  expect(await update(revision)).toMatchObject({ branches });
});

// Each row holds the end of the test's title, the faulty part of a plan and a piece of the message
// it must bring.
it.each([
  [
    "a secret in plain storage",
    { settings: [{ key: "a", type: "secret", storage: "synced" }] },
    "only for secret fields",
  ],
  ["an address with a path", { connections: [{ id: "a", origin: "https://a.example/b" }] }, "without a path"],
  ["two addresses", { connections: [{ id: "a", origin: "https://a.example", origin_setting: "b" }] }, "exactly one"],
  ["an unknown permission", { permissions: ["notes.burn"] }, 'Unsupported planned permission "notes.burn".'],
])("refuses a plan with %s", async (_, plan, message) => {
  const { service } = await open();
  await expect(service.plan({ request: "A shelf", ...plan })).rejects.toThrow(message);
});

it("tells what a plan comes to, each thing once", async () => {
  const { service } = await open();
  const writes = "May write after host confirmation";
  // The side effect is given in words and also follows from notes.write, yet must appear once. The
  // job accounts for the second line.
  const plan = { request: "A shelf", permissions: ["notes.write"], jobs: ["Tidy"], side_effects: [writes] };
  expect((await service.plan(plan))["sideEffectSummary"]).toEqual([
    ...[writes, "May run by itself, only on the device that you choose"],
  ]);
});

it("tries out what the model has written, and keeps nothing of it", async () => {
  const { data, preview, service } = await open();
  const input = { plugin_id: "hello", manifest: liveManifest(), javascript: CODE, css: "" };
  expect(await service.preview(input, {})).toMatchObject({
    ...{ status: "preview-ready", approvalGranted: false },
    review: { operation: "preview", diagnostics: [{ message: "Hello" }] },
  });
  // The service itself ends a model's preview, so one dispose is expected without any cancel or
  // commit.
  expect([await data.readLivePlugin("hello"), preview.dispose.mock.calls.length]).toEqual([null, 1]);
});

it.each([
  ["a path", 'const a = "/home/me/notes";', "filesystem paths"],
  ["markup", "x.innerHTML = y;", "arbitrary HTML"],
  ["a password", 'const token = "abcdefgh1234";', "plaintext credentials"],
  ["what was taken out of it", 'const a = "[path redacted]";', "redacted"],
])("takes no code with %s", async (_, javascript, message) => {
  const { create, host } = await open();
  await expect(create(javascript)).rejects.toThrow(message);
  // The refusal has to come before the code runs, not merely before it is stored.
  expect(host.preview).not.toHaveBeenCalled();
});

it("knows the name of a declared secret from a secret, when it reads code and when it writes it", () => {
  // The same text passes while "api-token" is declared and is refused when another name is, so the
  // declaration makes the difference.
  const source = 'request({ credential: { type: "bearer", secret: "api-token" } })';
  expect(redactLiveSource(source, ["api-token"])).toBe(source);
  expect(() => checkLiveCustomizationSource(source, "", ["api-token"])).not.toThrow();
  expect(() => checkLiveCustomizationSource(source, "", ["other"])).toThrow("plaintext credentials");
});

it("shows the model code as it stands, but for quoted secrets and paths", () => {
  // Holds lookalikes that must survive: a web address, an unquoted token assignment, slashes in an
  // expression and a numeric key. Only the quoted Windows path is replaced.
  const source = 'const at = "https://example.org/a"; token = next(); if (a /etc/ b) c = "C:\\\\Users\\\\me"; key: 1;';
  expect(redactLiveSource(source)).toBe(source.replace('"C:\\\\Users\\\\me"', '"[path redacted]"'));
});
