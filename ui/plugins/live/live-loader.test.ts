/*
 * Tests how places for running live tools are counted, with a limit of one and a `Worker` that
 * answers every request with success. Starting fails in each case, since the bare activation has
 * nothing to run on; what matters is whether the refusal is the one for capacity.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PageActivation } from "../host/loaded-plugin";
import { createPluginScope } from "../host/plugin-scope";
import type { VerifiedLiveSnapshot } from "../host/snapshot-check";
import { LivePluginLoader } from "./live-loader";

/** Answers everything with yes. */
class WillingWorker {
  onmessage: ((event: { readonly data: object }) => void) | null = null;

  postMessage({ requestId }: { readonly requestId: string }): void {
    // The answer comes after `postMessage` has returned, as from a real worker, and carries the
    // `requestId` it belongs to.
    queueMicrotask(() => this.onmessage?.({ data: { type: "done", requestId, error: null } }));
  }

  terminate(): void {}
}

beforeEach(() => void vi.stubGlobal("Worker", WillingWorker));
afterEach(() => void vi.unstubAllGlobals());

it("runs no more small tools than there is room for, and counts a new version beside the old one as one tool", async () => {
  const loader = new LivePluginLoader({ onFailure: () => undefined, onDiagnostic: () => undefined }, 1);
  const start = async (pluginId: string) => {
    const scope = createPluginScope({ pluginId, workspaceContext: { kind: "personal" } });
    const { load } = await loader.prepare({ pluginId, bundle: {} } as VerifiedLiveSnapshot);
    const plugin = await load();
    // Beyond the room for it nothing is there on which it could run.
    const failure = "startPage" in plugin && plugin.startPage({ activation: { scope } } as PageActivation);
    return { scope, failure };
  };
  const isRefused = expect.objectContaining({ code: "live.capacity-active" });
  const first = await start("a");
  await expect(first.failure).rejects.not.toEqual(isRefused);
  // Tool "a" now has two versions but takes one place.
  const update = await start("a");
  await expect(update.failure).rejects.not.toEqual(isRefused);
  // One version of "a" is still there after this, so "b" is refused; the place is free once both
  // scopes are disposed.
  await first.scope.dispose();
  await expect((await start("b")).failure).rejects.toEqual(isRefused);
  await update.scope.dispose();
  await expect((await start("b")).failure).rejects.not.toEqual(isRefused);
});
