/*
 * Drives the activation controller through the life of a plug-in: start, failure, shutdown,
 * workspace change, staged update, and the calls made through the interface it is given. The
 * helpers build plug-ins in memory and a controller whose state changes land in arrays, so the
 * tests compare recorded steps with the expected order. What a plug-in does comes from the
 * activate function a test passes in, and what the host can do comes from the methods and jobs
 * given to openServices. Time is simulated throughout, so limits of 5, 10 and 30 seconds pass only
 * when a test moves the clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { nextTurn } from "../../../shared/fs/next-turn";
import { contentRevision } from "../../../shared/json/digest";
import { assertPluginManifestV2, type PackagedManifest } from "../../records/plugin-api/manifest";
import type { PluginActivationApiV1, PluginViewContext } from "../../records/plugin-api/native-api";
import { fullManifest, nativeManifest } from "../../records/plugin-api/test-manifest";
import type { ContributionTransaction } from "../contracts/registry";
import type { ActivationServices } from "../contracts/sessions";
import { type ActivationControllerOptions, PluginActivationController } from "./activation-controller";
import type { LoadedNativePlugin } from "./loaded-plugin";

const view = { id: "panel", title: "Panel" };
/**
 * The promise neither resolves nor rejects, so whatever waits for it can be released only from
 * outside: by a time limit, a shutdown or a workspace change.
 */
const never = () => new Promise<never>(() => undefined);
type Activate = (api: PluginActivationApiV1) => unknown;

/**
 * The `void` drops what register returns, so activate gives back undefined and no result takes
 * part in teardown. A plug-in that skips this registration fails with "contribution.incomplete".
 */
const registerView: Activate = (api) => void api.views!.register({ ...view, create: () => ({}) });

/** A plug-in that is there already, with notes of what became of its files. */
function pluginOf(activate: Activate = registerView, more: object = {}, changes: Record<string, unknown> = {}) {
  const notes: string[] = [];
  const manifest = assertPluginManifestV2(nativeManifest(changes)) as PackagedManifest;
  // One object serves every call of load, so a second activation or a staged update with the same
  // load adds to the same notes. The digest depends on `changes` alone: two plug-ins with
  // different activate functions but equal changes share it.
  const loaded: LoadedNativePlugin = {
    digest: contentRevision(JSON.stringify(changes)),
    manifest,
    module: { activate, ...more },
    resources: {
      packageAssets: { getUrl: async (path) => `/plugin-resources/${path}` },
      // The mode tells a running version ("active") from a staged one ("preview"). The notes keep
      // call order, which is why tests can read the last entry to learn how the plug-in ended.
      createStyleHandle: ({ mode }) => {
        notes.push(`styles ${mode}`);
        return { commit: () => notes.push("styles committed"), dispose: () => notes.push("styles gone") };
      },
      dispose: () => notes.push("files gone"),
    },
  };
  return { load: async () => loaded, notes };
}

/**
 * The options are spread last, so a test can replace any default, including the two recording
 * callbacks; the matching array then stays empty.
 */
function createController(options: ActivationControllerOptions = {}) {
  const transactions: ContributionTransaction[] = [];
  const states: string[] = [];
  const controller = new PluginActivationController({
    workspaceKind: "personal",
    transactionSink: (transaction) => void transactions.push(transaction),
    onStateChange: ({ state }) => void states.push(state),
    ...options,
  });
  // This reads the registry afresh at each call. The entries name the plug-in and its generation,
  // such as "hello@1", so a test sees which version owns a view and not just that one exists.
  const views = () => controller.registries.list("views").map(({ generationId }) => generationId);
  return { controller, transactions, states, views };
}

// The fake clock has to be in place before a test creates its controller, or limits set during
// activation would run on real time.
beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

describe("a native plug-in", () => {
  it("starts, and leaves nothing when it is turned off", async () => {
    const { controller, states, views } = createController();
    const ended: string[] = [];
    const tick = vi.fn();
    const { load, notes } = pluginOf(
      (api) => {
        registerView(api);
        setTimeout(() => undefined);
        // The flag is read when the callback runs, not when it is registered. The expected
        // "disposed true" therefore shows that the lifecycle is already aborted by then.
        api.lifecycle.onDispose(() => ended.push(`disposed ${api.lifecycle.aborted}`));
        return { dispose: () => ended.push("result") };
      },
      { deactivate: () => ended.push("module") },
    );
    expect(await controller.activatePlugin("hello", load)).toMatchObject({ state: "active", diagnostics: [] });
    expect([views(), controller.activeManifest("hello")?.name]).toEqual([["hello@1"], "Hello"]);
    const scope = controller.getActiveScope("hello")!;
    // The interval belongs to the plug-in's scope. Had it outlived the shutdown, the 100 ms below
    // would give ten ticks instead of 0.
    scope.setInterval(tick, 10);
    await controller.disable("hello");
    vi.advanceTimersByTime(100);
    // Teardown has a fixed order: the object returned by activate, then the module's deactivate,
    // then the onDispose callbacks.
    expect([views(), tick.mock.calls.length, ended]).toEqual([[], 0, ["result", "module", "disposed true"]]);
    expect(notes).toEqual(["styles active", "styles gone", "files gone"]);
    expect(states).toEqual(["activating", "active", "disabling", "disabled"]);
    // Being turned off is not a failure, so a plain activatePlugin is enough to start again.
    expect((await controller.activatePlugin("hello", load)).state).toBe("active");
  });

  it.each([
    ["throws", () => Promise.reject(new Error("my secret")), "plugin.activation"],
    ["registers too little", () => undefined, "contribution.incomplete"],
    ["hangs", never, "plugin.activation-timeout"],
  ] as [string, Activate, string][])(
    "that %s has failed, and is told in the host's words",
    async (_, activate, code) => {
      const { controller } = createController();
      const { load, notes } = pluginOf(activate);
      const starting = controller.activatePlugin("hello", load);
      // A second call during activation gets the very same promise, compared by identity, so the
      // plug-in isn't started twice.
      expect(controller.activatePlugin("hello", load)).toBe(starting);
      // Ten seconds are needed for the row that hangs; the other two settle without the limit. The
      // async form also lets promise callbacks run between timers.
      await vi.advanceTimersByTimeAsync(10_000);
      const { state, diagnostics } = await starting;
      expect([state, diagnostics.map((each) => each.code)]).toEqual(["failed", [code]]);
      expect(JSON.stringify(diagnostics)).not.toContain("secret");
      expect(notes.at(-1)).toBe("files gone");
      // A failure sticks: even a sound plug-in is turned away by activatePlugin, and it takes
      // retry to start it.
      expect(await controller.activatePlugin("hello", pluginOf().load)).toMatchObject({ state: "failed" });
      expect(await controller.retry("hello", pluginOf().load)).toMatchObject({ state: "active" });
    },
  );

  it("whose module never ends loading is turned off at once, and lets go of what comes later", async () => {
    const { controller } = createController();
    // The controller's call to the loader swaps this placeholder for the real resolve, which lets
    // the test deliver the module after the shutdown.
    let arrive = (_plugin: LoadedNativePlugin) => {};
    const { load, notes } = pluginOf();
    const starting = controller.activatePlugin("hello", () => new Promise((resolve) => (arrive = resolve)));
    // No time is advanced here, so this await would hang if disable waited for the module to load.
    expect(await controller.disable("hello")).toMatchObject({ state: "disabled" });
    expect((await starting).diagnostics[0]?.code).toBe("plugin.activation-cancelled");
    arrive(await load());
    await vi.advanceTimersByTimeAsync(0);
    // The lack of any "styles" note shows that the late module was released without being
    // activated.
    expect(notes).toEqual(["files gone"]);
  });

  it("is off within five seconds, whatever it does", async () => {
    const { controller } = createController();
    const { load, notes } = pluginOf(registerView, { deactivate: never });
    await controller.activatePlugin("hello", load);
    const ending = controller.disable("hello");
    // deactivate never settles, so the limit ends the wait. The plug-in still counts as disabled,
    // the diagnostic records the timeout, and its files are released all the same.
    await vi.advanceTimersByTimeAsync(5000);
    expect(await ending).toMatchObject({ state: "disabled", diagnostics: [{ phase: "teardown-timeout" }] });
    expect(notes.at(-1)).toBe("files gone");
  });

  it("isn't there in another workspace", async () => {
    const { controller, views } = createController();
    await controller.activatePlugin("hello", pluginOf().load);
    // This one is still activating when the workspace changes. Its own promise reports "failed",
    // while the state kept for it afterwards is "disabled".
    const late = controller.activatePlugin("late", pluginOf(never).load);
    await controller.transitionWorkspace("shared-workspace");
    expect((await late).state).toBe("failed");
    expect([views(), controller.state("hello").state, controller.state("late").state]).toEqual([
      [],
      "disabled",
      "disabled",
    ]);
    expect(await controller.activatePlugin("hello", pluginOf().load)).toMatchObject({
      ...{ state: "failed", diagnostics: [{ code: "plugin.workspace-unavailable" }] },
    });
    // The refusal in the other workspace doesn't stick as a failed activation does: back in
    // "personal", a plain activatePlugin works without retry.
    await controller.transitionWorkspace("personal");
    expect(await controller.activatePlugin("hello", pluginOf().load)).toMatchObject({ state: "active" });
  });
});

describe("an update", () => {
  it("runs beside the version before it, without effects, and takes its place with its views", async () => {
    const steps: string[] = [];
    const viewTransition = {
      capture: () => steps.push("captured"),
      remount: async () => void steps.push("remounted"),
      unmount: () => undefined,
    };
    const { controller, views } = createController({ viewTransition });
    const before = pluginOf();
    await controller.activatePlugin("hello", before.load);
    const tick = vi.fn();
    const after = pluginOf((api) => {
      registerView(api);
      steps.push(api.mode);
    });
    const staged = await controller.stageUpdate("hello", after.load);
    // Until the commit the registry keeps showing the old generation, and the new one has its
    // styles in preview mode only.
    expect([staged.ok, views(), after.notes]).toEqual([true, ["hello@1"], ["styles preview"]]);
    // A plug-in can have one staged update at a time; a second is rejected, and the first can
    // still be committed.
    await expect(controller.stageUpdate("hello", after.load)).rejects.toMatchObject({
      code: "plugin.update-already-staged",
    });
    if (staged.ok) await staged.commit();
    // "preview" appears once, so the commit doesn't run activate again: the staged instance itself
    // becomes hello@2. Views are captured before they are remounted.
    expect([views(), steps, tick.mock.calls.length]).toEqual([["hello@2"], ["preview", "captured", "remounted"], 0]);
    expect([after.notes.at(-1), before.notes.at(-1)]).toEqual(["styles committed", "files gone"]);
    expect(controller.registries.get("views", "hello:panel")).not.toBe(null);
    await controller.disable("hello");
    expect(views()).toEqual([]);
  });

  it("that fails leaves everything as it was", async () => {
    let starts = 0;
    const jobs = {
      validateComplete: () => true as const,
      activate: async () => {
        starts += 1;
        // The first start serves hello@1. The second throws, which makes the commit further down
        // reject.
        if (starts === 2) throw new Error();
      },
      triggerCommand: async () => [],
    };
    const { controller, views } = createController({ openServices: () => ({ methods: {}, jobs }) });
    await controller.activatePlugin("hello", pluginOf().load);
    const failed = pluginOf(() => Promise.reject(new Error()));
    // A failure while staging comes back as a value with ok false, whereas a failure while
    // committing rejects. Callers have to handle both.
    expect(await controller.stageUpdate("hello", failed.load)).toMatchObject({
      ok: false,
      diagnostic: { phase: "preview" },
    });
    const late = pluginOf();
    await controller.stageUpdate("hello", late.load);
    await expect(controller.commitStagedUpdate("hello")).rejects.toThrow();
    expect([views(), late.notes.at(-1)]).toEqual([["hello@1"], "files gone"]);
    // Being listed isn't enough: the old version must still be able to create its view, and `{}`
    // is what its create returns.
    await expect(
      controller.registries.createView("hello:panel", {} as PluginViewContext, null as never),
    ).resolves.toEqual({});
  });
});

describe("the interface of a plug-in", () => {
  const manifest = fullManifest();
  const declared = manifest["contributes"] as Record<string, Record<string, unknown>[]>;
  /** Activates a plug-in that may do what `permissions` say, and gives what it got. */
  async function openApi(
    methods: ActivationServices["methods"],
    permissions: readonly string[] = [],
    jobs: ActivationServices["jobs"] = null,
  ) {
    const { controller } = createController({ openServices: () => ({ methods, jobs }) });
    let api!: PluginActivationApiV1;
    const activate: Activate = (given) => {
      api = given;
      registerView(given);
      given.commands.register({ id: "greet", title: "Greet" }, async (input) => `hello ${String(input)}`);
    };
    const contributes = { views: [view], commands: [{ id: "greet", title: "Greet" }], settings: declared["settings"] };
    // "secrets.use" is always granted although no test supplies a method for it, so a permission
    // alone can be shown not to add an interface.
    const plugin = pluginOf(activate, {}, { contributes, permissions: [...permissions, "secrets.use"] });
    const { state, diagnostics } = await controller.activatePlugin("hello", plugin.load);
    expect([state, diagnostics]).toEqual(["active", []]);
    return { api, controller };
  }

  it("offers what the plug-in may call, and nothing else", async () => {
    const get = vi.fn(async () => null);
    // The three get methods share one mock, so its calls show across all of them what reached the
    // host and in which order. "notes.trash" exists on the host but isn't covered by the
    // permission passed below.
    const methods = { "notes.get": get, "notes.trash": vi.fn(), "settings.get": get, "storage.get": get } as never;
    const { api } = await openApi(methods, ["notes.read"]);
    expect(Object.keys(api.notes!)).toEqual(["get"]);
    expect(api.features).toMatchObject({ notes: true, settings: true, storage: true, views: true });
    expect([api.noteActions, "secrets" in api, Object.isFrozen(api.notes)]).toEqual([undefined, false, true]);
    expect(await api.notes!.get("a")).toBe(null);
    await expect(api.notes!.get(1 as never)).rejects.toMatchObject({ code: "invalid-input" });
    await expect(api.settings!.get("token")).rejects.toMatchObject({ code: "permission-denied" });
    await api.settings!.get("home");
    await api.storage!.local.get("x");
    // The refused calls, with 1 and "token", are missing here, so they were stopped before the
    // host. Storage passes its area as the first argument: local.get("x") arrives as "local", "x".
    expect(get.mock.calls).toEqual([["a"], ["home"], ["local", "x"]]);
  });

  it("ends every call, listener and component with the plug-in", async () => {
    const end = vi.fn();
    const told: unknown[] = [];
    let tell = (_ids: readonly string[]) => {};
    const methods = {
      "metadata.subscribe": (listener: typeof tell) => {
        tell = listener;
        return { dispose: end };
      },
      "notes.get": never,
      "components.markdown.mount": () => ({ update: () => undefined, destroy: end }),
    } as never;
    const { api, controller } = await openApi(methods, ["metadata.read", "notes.read", "ui.markdown.render"]);
    api.metadata!.subscribe((ids) => told.push(ids));
    const mount = () =>
      api.components!.markdown!.mount(null as never, { markdown: "", sourceNoteId: "a", interactive: false });
    mount();
    // This component is destroyed by hand, the one before it is left to the shutdown.
    mount().destroy();
    tell(["a"]);
    const waiting = api.notes!.get("a").catch((error: { code: string }) => error.code);
    await controller.disable("hello");
    // The host still holds the listener and calls it after the shutdown, but nothing is passed on
    // to the plug-in.
    tell(["b"]);
    // Three ends are one subscription and two components, so the component already destroyed isn't
    // destroyed again. A call under way ends as "cancelled"; one begun afterwards gets
    // "scope.disposed".
    expect([await waiting, told, end.mock.calls.length]).toEqual(["cancelled", [["a"]], 3]);
    await expect(api.notes!.get("a")).rejects.toMatchObject({ code: "scope.disposed" });
  });

  it("refuses what is too long, too large or too much", async () => {
    const methods = {
      "notes.get": never,
      "metadata.resolveTitle": async () => ["x".repeat(1_048_576)],
      "metadata.subscribe": () => ({ dispose: () => undefined }),
    } as never;
    const { api } = await openApi(methods, ["metadata.read", "notes.read"]);
    const slow = api.notes!.get("a").catch((error: { code: string }) => error.code);
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await slow).toBe("timeout");
    await expect(api.metadata!.resolveTitle("a")).rejects.toMatchObject({ code: "result-too-large" });
    const open = () => api.metadata!.subscribe(() => undefined);
    // Sixteen subscriptions fit and the seventeenth throws at once. Disposing of one frees its
    // place, so the limit counts open handles, not calls made.
    const handles = Array.from({ length: 16 }, open);
    expect(open).toThrow(expect.objectContaining({ code: "quota-exceeded" }));
    handles[0]!.dispose();
    expect(open).not.toThrow();
  });

  it("answers a few questions at once, in their order, and lets none of them wait for a person", async () => {
    const begun: string[] = [];
    const open = new Map<string, () => void>();
    const methods = {
      "notes.get": (id: string) => {
        begun.push(id);
        return new Promise<null>((resolve) => open.set(id, () => resolve(null)));
      },
      "dialogs.message": never,
    } as never;
    const { api } = await openApi(methods, ["notes.read"]);
    // Ten dialogs stay open to the end. If they took up the places used by other calls, no note
    // would ever be answered.
    for (let count = 0; count < 10; count += 1) void api.dialogs!.message({ title: "A", message: "B" });
    const ids = Array.from({ length: 40 }, (_, index) => String(index));
    const answers = ids.map((id) => api.notes!.get(id));
    for (const [index, id] of ids.entries()) {
      await vi.waitFor(() => expect(open.has(id)).toBe(true));
      await nextTurn();
      // At this point `index` calls have been answered and at most four may be under way: 4 begun
      // at index 0, 9 at index 5. The turn before gives a surplus call the chance to show itself.
      expect(begun.length).toBeLessThanOrEqual(index + 4);
      open.get(id)!();
    }
    await Promise.all(answers);
    expect(begun).toEqual(ids);
  });

  it("writes nothing and shows nothing before its time", async () => {
    const codes: string[] = [];
    // Success and refusal go into one list, and each attempt is awaited, so the position of a code
    // tells which call it belongs to.
    const attempt = async (work: () => unknown) => {
      try {
        await work();
        codes.push("ok");
      } catch (error) {
        codes.push((error as { code: string }).code);
      }
    };
    const storage = vi.fn(async () => undefined);
    const methods = {
      "storage.get": storage,
      "storage.set": storage,
      "dialogs.message": vi.fn(async () => undefined),
    } as never;
    const { controller } = createController({ openServices: () => ({ methods, jobs: null }) });
    let api!: PluginActivationApiV1;
    const { load } = pluginOf(async (given) => {
      // Activate runs once for the start and once for the staged update, so after the commit `api`
      // is the interface of the second instance.
      api = given;
      registerView(given);
      await attempt(() => given.dialogs!.message({ title: "A", message: "B" }));
      await attempt(() => given.storage!.local.set("a", 1));
      await attempt(() => given.storage!.local.get("a"));
    });
    await controller.activatePlugin("hello", load);
    const staged = await controller.stageUpdate("hello", load);
    if (staged.ok) await staged.commit();
    await attempt(() => api.storage!.local.set("a", 1));
    await attempt(() => api.dialogs!.message({ title: "A", message: "B" }));
    // The first three codes come from activation, where a dialog is refused but storage may be
    // written. The next three come from the preview, where reading alone is allowed. The last two
    // follow the commit, when both effects are permitted.
    expect(codes).toEqual([
      ...["plugin.activation-side-effect-denied", "ok", "ok"],
      ...["preview.side-effect-denied", "preview.side-effect-denied", "ok", "ok", "ok"],
    ]);
  });

  it("runs jobs after the command to which they belong", async () => {
    const triggerCommand = vi.fn(async () => []);
    const jobs = { validateComplete: () => true as const, activate: async () => undefined, triggerCommand };
    const { controller } = await openApi({}, [], jobs);
    // The registry knows the command by plug-in and id, "hello:greet", while the jobs are told the
    // bare id "greet". By the time the result is back, the trigger has been called.
    expect(await controller.registries.invokeCommand("hello:greet", "you")).toBe("hello you");
    expect(triggerCommand).toHaveBeenCalledWith("greet");
  });
});
