/*
 * Runs packages through a `PackagedPluginRuntime` with its own activation controller, and checks
 * which versions start, go on, fail or end. `openRuntime` joins the pieces: each inventory that
 * reaches its listener starts a `reconcile`, whose promise is kept so that `settled` can wait for
 * it. The loader takes the text of `main.js` as the name of a behaviour and notes each load in
 * `runs`. The tests therefore compare three views: what the host runs, what the manager has
 * recorded, and how often code was loaded. Check them after `settled`, or with `vi.waitFor` while
 * a plug-in hangs.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import type { PluginActivationApiV1 } from "../../records/plugin-api/native-api";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { PluginHostError } from "../contracts/errors";
import { PluginActivationController } from "./activation-controller";
import { createPersonalPluginPackageSource } from "./package-source";
import { PackagedPluginRuntime } from "./packaged-runtime";
import type { VerifiedPluginSnapshot } from "./snapshot-check";
import { StartNotes } from "./start-notes";
import { deviceStorage, openPackages, packageFiles } from "./test-packages";

// Takes the data layer away again, so that no test begins with the vault of the one before.
afterEach(() => installActiveDataLayer(null));

/**
 * Used for the manifest and for `register` alike, so what a plug-in registers is what its package
 * declares.
 */
const contributes = {
  views: [{ id: "panel", title: "Panel" }],
  commands: [{ id: "say", title: "Say" }],
};

function register(api: PluginActivationApiV1): void {
  api.views!.register({ ...contributes.views[0]!, create: () => ({}) });
  api.commands!.register(contributes.commands[0]!, async (input) => {
    // Three ways to fail: a plain error, a refusal by the host, and a refusal wrapped as the cause
    // of a plain error. Only the first counts as the plug-in's own failure.
    if (input === "broken") throw new Error("broken");
    if (input === "again") throw new PluginHostError("conflict", "This command is still running.");
    if (input === "offline") throw new Error("broken", { cause: new PluginHostError("timeout", "Nobody answers.") });
    return input;
  });
}
/**
 * The promise never settles, so such an activation ends only when the host cancels it.
 */
const never = () => new Promise<never>(() => undefined);

/** What the entry modules do: the whole of such a module is the name of its behaviour. */
const BEHAVIOURS: Readonly<Record<string, (api: PluginActivationApiV1) => unknown>> = {
  first: register,
  second: register,
  broken: () => {
    throw new Error("broken");
  },
  hanging: never,
};

/**
 * The behaviour is the content of `main.js`, so naming another one changes the bytes of the
 * package and makes it another version.
 */
const packageDoing = (id: string, behaviour: string) => packageFiles({ "main.js": behaviour }, { id, contributes });

/** Packages with a runtime that follows what is decided about them. */
async function openRuntime(packages: Readonly<Record<string, string>>, { device = deviceStorage() } = {}) {
  const files = Object.entries(packages).map(([id, behaviour]) => [id, packageDoing(id, behaviour)]);
  const opened = await openPackages(Object.fromEntries(files), device);
  const { manager } = opened;
  const runs: string[] = [];
  const runtime = new PackagedPluginRuntime({
    manager,
    host: new PluginActivationController(),
    starts: new StartNotes(device),
    reportError(error) {
      // Failures that the tests provoke are let through. Any other error is thrown again, which
      // rejects the `reconcile` it came from and so the test that awaits `settled`.
      if (!(error instanceof PluginHostError) && (error as Error).message !== "broken") throw error;
    },
    loader: {
      prepare: async (snapshot) => ({
        async load() {
          const { digest, manifest, files: read } = snapshot as VerifiedPluginSnapshot;
          const behaviour = new TextDecoder().decode(read.get("main.js"));
          // Noted on loading, not on preparing, so a package whose check fails leaves no line
          // here.
          runs.push(`${manifest.id} ${behaviour}`);
          const styles = { commit: () => undefined, dispose: () => undefined };
          const packageAssets = { getUrl: async (path: string) => path };
          const resources = { packageAssets, createStyleHandle: () => styles, dispose: () => undefined };
          // The digest has to be that of the snapshot: `settle` compares the running digest with
          // the wanted one, and would start the plug-in again if they differed.
          return { digest, manifest, module: { activate: BEHAVIOURS[behaviour]! }, resources };
        },
        release: async () => undefined,
      }),
    },
  });
  const followed: Promise<void>[] = [];
  // Added before `discover`, so that the first inventory is followed too. The promise is kept and
  // not awaited, because `reconcile` itself causes inventories to be published.
  opened.listeners.push(() => void followed.push(runtime.reconcile()));
  await manager.discover();
  return {
    ...{ ...opened, runtime, runs, device },
    approve: async (id: string) => {
      // Both steps are needed: `settle` starts nothing that isn't enabled, and a new version waits
      // for its approval.
      await manager.setEnabled(id, true);
      await manager.approve(id);
    },
    /** Until everything that was published is followed, with what is published on the way. */
    settled: async () => {
      // Goes round until a whole round adds nothing. With 2 promises `known` becomes 2; if a third
      // arrives while they are awaited, 2 < 3 leads to another round, and `known` = 3 then ends
      // it. A hanging activation would keep this waiting for ever.
      for (let known = -1; known < followed.length; ) {
        known = followed.length;
        await Promise.all(followed);
      }
    },
    states: () => runtime.host.states().map(({ pluginId, state }) => `${pluginId} ${state}`),
    /** Another version in the place of a package's files. */
    replace: async (id: string, behaviour: string) => {
      // All files are written before the manager hears of the change, so it finds the new version
      // whole.
      for (const [path, text] of Object.entries(packageDoing(id, behaviour))) await opened.write(`${id}/${path}`, text);
      await manager.refreshChanges([`.quimbel/plugins/${id}/main.js`]);
    },
  };
}

describe("native plug-ins", () => {
  it("run once they are approved, also while another version waits", async () => {
    const first = await openRuntime({ a: "first", b: "first" });
    await first.settled();
    expect(first.runs).toEqual([]);
    await first.approve("a");
    await first.settled();
    expect([first.states(), first.runs]).toEqual([["a active"], ["a first"]]);

    await first.replace("a", "second");
    await first.settled();
    expect([first.statuses(), first.states(), first.runs.length]).toEqual([
      ["a approval-required", "b off"],
      ["a active"],
      1,
    ]);
    await first.approve("a");
    await first.settled();
    expect([first.states(), first.runs]).toEqual([["a active"], ["a first", "a second"]]);
    // Just the second generation is listed: the view of the first went away with the update.
    expect(first.runtime.host.registries.list("views").map(({ generationId }) => generationId)).toEqual(["a@2"]);

    await first.runtime.disable("a");
    await first.settled();
    expect([first.states(), first.statuses(), first.runs.length]).toEqual([["a disabled"], ["a off", "b off"], 2]);
  });

  it("go on with the approved version after a restart", async () => {
    const { runtime, approve, settled, replace, runs, states } = await openRuntime({ a: "first" });
    await approve("a");
    await settled();
    await replace("a", "second");
    // Ends what runs without telling the runtime, whose own vault stays the same. The next
    // `reconcile` finds nothing running and starts the active snapshot, which is still "first"
    // although the folder holds "second".
    await runtime.host.transitionWorkspace("personal");
    await runtime.reconcile();
    expect([states(), runs]).toEqual([["a active"], ["a first", "a first"]]);
  });

  it("keep the version that runs when an update fails, and try it no more", async () => {
    const { approve, settled, replace, runs, states, runtime, statuses } = await openRuntime({ a: "first" });
    await approve("a");
    await settled();
    await replace("a", "broken");
    await approve("a");
    await settled();
    // One more round must not load the broken version again, since its digest is in `failed`. The
    // status stays "admitted" because a failed update is recorded with the manager only when no
    // version is left running.
    await runtime.reconcile();
    expect([states(), statuses(), runs]).toEqual([["a active"], ["a admitted"], ["a first", "a broken"]]);
    expect(runtime.host.diagnostics.map(({ phase }) => phase)).toEqual(["preview"]);
    await replace("a", "second");
    await approve("a");
    await settled();
    expect(runs.at(-1)).toBe("a second");
  });

  it("that fail wait until somebody tries them again", async () => {
    const { approve, settled, replace, runs, states, runtime, statuses } = await openRuntime({ a: "broken" });
    await approve("a");
    await settled();
    await runtime.reconcile();
    expect([states(), statuses(), runs]).toEqual([["a failed"], ["a failed plugin.activation"], ["a broken"]]);
    // Asking for it removes the digest from `failed`, so the same bytes are loaded a second time
    // and fail again.
    await runtime.retry("a");
    expect(runtime.isRunning("a")).toBe(false);
    await settled();
    expect([statuses(), runs.length]).toEqual([["a failed plugin.activation"], 2]);
    // Another version is blamed for nothing, and waits for whoever approves it.
    await replace("a", "first");
    expect(statuses()).toEqual(["a approval-required"]);
    await approve("a");
    await settled();
    expect([states(), statuses()]).toEqual([["a active"], ["a admitted"]]);
  });

  it("are read from their folder again when their copy is damaged", async () => {
    const { approve, cache, settled, runtime, statuses } = await openRuntime({ a: "first" });
    // Bound before the spy replaces the method; the spy calls it for the real lease, and would
    // otherwise call itself without end.
    const lease = cache.acquire.bind(cache);
    const acquire = vi.spyOn(cache, "acquire").mockImplementation((...given) => {
      const found = lease(...given);
      // A lease that was found gets five zero bytes for every file, so its check fails. When
      // nothing was found, that result is passed on as it is.
      return found && { ...found, readFile: async () => new Uint8Array(5) };
    });
    await approve("a");
    await settled();
    // The failed check also discards the copy, which is why the cache is empty and the retry reads
    // the folder.
    expect([statuses(), cache.size]).toEqual([["a failed plugin.snapshot-corrupt"], 0]);
    acquire.mockRestore();
    await runtime.retry("a");
    expect(runtime.isRunning("a")).toBe(true);
  });

  it("that hang hold up no other, and can be turned off at once", async () => {
    const { approve, settled, states, runtime, statuses } = await openRuntime({ a: "hanging", b: "first" });
    await approve("a");
    await approve("b");
    // `settled` can't be used yet, as the turn of "a" doesn't end. "b" gets through because each
    // plug-in has its own queue and the shared one covers only preparing.
    await vi.waitFor(() => expect(states()).toEqual(["a activating", "b active"]));
    // Reaches the host directly instead of waiting in the queue behind the activation that hangs.
    await runtime.disable("a");
    await settled();
    expect([states(), statuses()]).toEqual([
      ["a disabled", "b active"],
      ["a off", "b admitted"],
    ]);
  });

  it.each([
    [true, "a failed plugin.window-failed", "a first"],
    [false, "a admitted", undefined],
  ])(
    "that were starting when the window ended wait to be tried again, if it didn't close in order: %s",
    async (isSudden, status, retried) => {
      const device = deviceStorage();
      const first = await openRuntime({ a: "first", b: "first" }, { device });
      await first.approve("a");
      await first.approve("b");
      await first.settled();
      const starts = new StartNotes(device);
      // A start that is begun and not ended is what a window leaves behind when it stops in the
      // middle of one. `endAll` clears such notes, as an orderly end does.
      starts.begin("a");
      if (!isSudden) starts.endAll();
      const next = await openRuntime({ a: "first", b: "first" }, { device });
      await next.settled();
      expect(next.statuses()).toEqual([status, "b admitted"]);
      // Emptied so that the first entry shows what the retry did. After a sudden end that is "a
      // first"; after an orderly one "a" already runs, nothing is loaded and the entry is
      // undefined.
      next.runs.length = 0;
      await next.runtime.retry("a");
      expect([next.runs[0], next.states()]).toEqual([retried, ["a active", "b active"]]);
    },
  );

  it("keep a copy to run from, also after another package had their id for a while", async () => {
    const { approve, manager, settled, states, write, fs, device } = await openRuntime({ a: "first" });
    await approve("a");
    await settled();
    // A second folder with the same id. While both are there, neither may be taken for "a", so its
    // active snapshot can't be had.
    for (const [path, text] of Object.entries(packageDoing("a", "first"))) await write(`copy/${path}`, text);
    await manager.refreshCandidates(["copy"]);
    await settled();
    expect(manager.acquireActiveSnapshot("a")).toBe(null);
    for (const path of ["main.js", "manifest.json"]) await fs.delete(`.quimbel/plugins/copy/${path}`);
    await manager.refreshCandidates(["copy"]);
    await settled();
    expect([states(), device.getItem("quimbel.plugin-state")]).toEqual([
      ["a active"],
      expect.stringContaining("handle"),
    ]);
    // With the id free again, `settle` promotes the snapshot anew, even when the right version is
    // running already.
    expect(manager.acquireActiveSnapshot("a")).not.toBe(null);
  });

  it("end with their vault, and what fails there says nothing about others", async () => {
    const { approve, manager, runtime, settled, states, statuses } = await openRuntime({ a: "hanging", b: "first" });
    await approve("b");
    await settled();
    await approve("a");
    await vi.waitFor(() => expect(states()).toEqual(["a activating", "b active"]));
    // The other vault identity makes `reconcile` end everything, including the start that hangs.
    // That cancelled start isn't recorded as a failure, so both plug-ins are still "admitted" when
    // their vault returns.
    manager.clearWorkspace("shared-workspace");
    await settled();
    expect([states(), runtime.host.acceptingWork]).toEqual([["a disabled", "b disabled"], false]);
    manager.setWorkspace(createPersonalPluginPackageSource());
    await manager.discover();
    await vi.waitFor(() => expect(states()).toEqual(["a activating", "b active"]));
    expect(statuses()).toEqual(["a admitted", "b admitted"]);
    // Ends the activation that still hangs, so that it doesn't outlast the test.
    await runtime.disable("a");
  });
});

describe("a command", () => {
  it("ends its plug-in when its own code fails, and not when it was refused something", async () => {
    const { approve, settled, states, runtime, statuses } = await openRuntime({ a: "first" });
    await approve("a");
    await settled();
    expect(await runtime.invokeCommand("a:say", "hello")).toBe("hello");
    await expect(runtime.invokeCommand("a:nothing")).rejects.toMatchObject({ code: "command.not-found" });
    await expect(runtime.invokeCommand("a:say", "again")).rejects.toMatchObject({ code: "conflict" });
    // The caller gets the refusal found in the cause, with its code, and not the error around it.
    await expect(runtime.invokeCommand("a:say", "offline")).rejects.toMatchObject({ code: "timeout" });
    expect(states()).toEqual(["a active"]);
    // No refusal is found here, so the plug-in is ended and its failure recorded before the
    // original error reaches the caller.
    await expect(runtime.invokeCommand("a:say", "broken")).rejects.toThrow("broken");
    await settled();
    expect([states(), statuses()]).toEqual([["a failed"], ["a failed plugin.command-failed"]]);
    // The command left the registry together with its plug-in.
    await expect(runtime.invokeCommand("a:say")).rejects.toMatchObject({ code: "command.not-found" });
  });
});
