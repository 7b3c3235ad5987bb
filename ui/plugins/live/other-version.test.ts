/*
 * Puts a choice between two versions of a plug-in to the test: the vault and its revisions come
 * from a test data layer, while sync is a stub that holds one conflict and notes how it is asked
 * to resolve it. The other version is found and read first, then each side is chosen in turn, and
 * last comes a conflict that the stub calls stale. The steps share one vault, so the list of
 * revisions depends on their order.
 */
import { afterEach, expect, it, vi } from "vitest";
import { createLivePluginBundle, encodeLivePluginBundle } from "../../records/plugin-api/live-bundle";
import { liveManifest } from "../../records/plugin-api/test-manifest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { OtherLiveVersions } from "./other-version";

afterEach(() => installActiveDataLayer(null));

/**
 * Paths are compared whole, so this has to equal what pathOf builds for "hello"; "another" then
 * finds nothing.
 */
const PATH = ".quimbel/plugins/hello/plugin.live.json";
const content = (javascript: string) => ({ manifest: liveManifest(), javascript, css: "" });

it("keeps the version that isn't chosen among the earlier ones, whichever it is", async () => {
  const { data } = await openTestVault({}, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  await data.createLivePlugin({ pluginId: "hello", content: content("here") });
  const provenance = { schemaVersion: 1, authorKind: "user", actorId: "a", operation: "create" } as const;
  const other = await createLivePluginBundle({
    ...{ pluginId: "hello", content: content("there"), parentRevision: null },
    provenance: { ...provenance, authoredAt: "2026-01-01T00:00:00.000Z" },
  });
  const incoming = { content: { availability: "available", bytes: encodeLivePluginBundle(other) }, time: 0 };
  // Only conflict "1" resolves. With any other kind of answer choose throws live.stale, as it does
  // for "2" at the end.
  const resolveConflict = vi.fn(async (request: { readonly conflictId: string }) => {
    return { ...request, kind: request.conflictId === "1" ? "resolved" : "stale-generation" };
  });
  const review = { inspectConflict: async () => ({ state: "active", local: incoming, incoming }), resolveConflict };
  const others = new OtherLiveVersions({
    status: () => ({ kind: "idle", conflicts: [{ path: PATH, conflictId: "1" }] }),
    onStatusChange: () => () => undefined,
    ensureController: async () => ({ review: () => review }),
  } as unknown as ConstructorParameters<typeof OtherLiveVersions>[0]);

  expect([others.find("hello"), others.find("another")]).toEqual(["1", null]);
  expect(await others.read("hello")).toEqual(other);
  const kept = async () => (await data.listLivePluginRevisions("hello")).map(({ revision }) => revision);
  const here = (await data.readLivePlugin("hello"))!.revision;
  await others.choose("hello", "1", "here");
  // The version from the other device was stored before the conflict was resolved, so it now
  // stands beside the vault's own.
  expect(await kept()).toEqual([here, other.revision]);
  await others.choose("hello", "1", "other");
  expect(resolveConflict.mock.calls.map(([request]) => request)).toMatchObject([
    { resolution: "keep-local", path: PATH },
    { resolution: "keep-incoming", path: PATH },
  ]);
  await expect(others.choose("hello", "2", "other")).rejects.toMatchObject({ code: "live.stale" });
});
