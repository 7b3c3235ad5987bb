// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { FileViewerHost, FileViewerInput } from "../../records/plugin-api/native-api";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { ContributionLookup, FileViewerRecord } from "../contracts/registry";
import { FileViewerRegistry } from "./file-viewers";
import { PLATFORM_TIMERS } from "./timers";

// The active data layer and the store are shared by all tests here, so a default chosen in one
// would otherwise show up in the next.
afterEach(() => {
  installActiveDataLayer(null);
  localStorage.clear();
});

/**
 * The changes are spread last, so a test can replace any member of the record, such as its byte
 * limit.
 */
async function openViewers(mount: FileViewerRecord["mount"], changes: Partial<FileViewerRecord> = {}) {
  const { data } = await openTestVault({ "a.csv": "x,y\n1,2\n" }, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  const record = {
    ...{ pluginId: "rows", globalId: "rows:table", title: "Rows", content: "text", maxBytes: 100 },
    ...{ extensions: ["csv"], mediaTypes: ["text/csv"], mount, ...changes },
  } as FileViewerRecord;
  // Turning the plug-in on again brings back the same object. The registry compares records by
  // identity, so a copy would count as another viewer.
  let present: readonly FileViewerRecord[] = [record];
  const viewers = new FileViewerRegistry({
    registry: { get: () => present[0] ?? null, list: () => present } as unknown as ContributionLookup,
    ...{ store: localStorage, reportError: () => undefined, timers: PLATFORM_TIMERS },
  });
  const page = { publishState: vi.fn(), setTitle: vi.fn(), onInvalidated: vi.fn() };
  return {
    ...{ data, viewers, page },
    turn(isOn: boolean) {
      present = isOn ? [record] : [];
      viewers.notifyRegistryChanged();
    },
    open: () =>
      viewers.mount({
        ...{ viewerId: "rows:table", path: "a.csv", container: document.createElement("div") },
        ...{ initialState: { row: 1 }, selection: "explicit", signal: new AbortController().signal, ...page },
      }),
  };
}

it("gives a viewer the file, and takes from it only what can be kept", async () => {
  const seen: FileViewerInput[] = [];
  const destroy = vi.fn();
  const { open, page, turn } = await openViewers((_, file, host: FileViewerHost) => {
    seen.push(file);
    host.setTitle(`  ${"a".repeat(300)} `);
    host.setTitle("  ");
    host.publishState({ row: 2 });
    // A function can't be kept as state. The call is dropped without throwing into the plug-in's
    // mount.
    host.publishState((() => {}) as never);
    return { destroy };
  });
  await open();
  expect(seen).toMatchObject([
    { asset: { path: "a.csv", mediaType: "text/csv", sizeBytes: 8 }, content: { kind: "text", text: "x,y\n1,2\n" } },
  ]);
  expect(seen[0]!.initialState).toEqual({ row: 1 });
  // The 300 letters are trimmed of spaces and cut to 256, and the blank title never reaches the
  // page.
  expect(page.setTitle.mock.calls).toEqual([["a".repeat(256)]]);
  expect(page.publishState.mock.calls).toEqual([[{ row: 2 }]]);
  turn(false);
  // The second change finds no mounted viewer left, so destroy and onInvalidated stay at one call
  // each.
  turn(false);
  expect([destroy, page.onInvalidated].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

it("reads nothing of a file that is larger than its viewer takes", async () => {
  // The file has 8 bytes, and its size alone is enough to refuse it.
  const { open, data } = await openViewers(() => ({}), { maxBytes: 4 });
  const read = vi.spyOn(data, "readIndexedPluginAsset");
  await expect(open()).rejects.toMatchObject({ code: "file-viewer.size-limit" });
  expect(read).not.toHaveBeenCalled();
});

it("shows no viewer whose plug-in went while it opened", async () => {
  const destroy = vi.fn();
  const end = new AbortController();
  const opening = await openViewers(
    async () => {
      // Ends the plug-in's scope while its mount is still running, so the instance comes too late
      // to be shown.
      end.abort();
      return { destroy };
    },
    { scopeSignal: end.signal },
  );
  await expect(opening.open()).rejects.toThrow();
  // The late instance is destroyed on a promise that open() doesn't wait for, hence the waiting
  // here.
  await vi.waitFor(() => expect(destroy).toHaveBeenCalledOnce());
});

it("uses a viewer only for whom the person chose it, and again when its plug-in is back", async () => {
  const { viewers, turn } = await openViewers(() => ({}));
  const route = { path: "a.csv", pluginViewerId: "rows:table" };
  // A fitting viewer isn't used merely because it exists.
  expect(viewers.route("a.csv", null)).toBeNull();
  expect(viewers.route("a.csv", "rows:table")).toEqual({ ...route, pluginViewerSelection: "explicit" });
  viewers.setDefault("a.csv", "rows:table");
  // The default goes by extension, so it holds for a file in another folder too.
  expect(viewers.route("other/b.csv", null)).toMatchObject({ pluginViewerSelection: "default" });
  turn(false);
  expect([viewers.defaultFor("a.csv"), viewers.route("a.csv", null)]).toEqual([null, null]);
  turn(true);
  // The stored choice outlived the absence of its plug-in; it was only not offered.
  expect(viewers.defaultFor("a.csv")).toBe("rows:table");
  expect(() => viewers.setDefault("a.txt", "rows:table")).toThrow("does not match");
  // Without an active workspace no viewer is offered, even though the record is still registered.
  installActiveDataLayer(null);
  expect(viewers.candidates("a.csv")).toEqual([]);
});
