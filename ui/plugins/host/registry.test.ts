/*
 * Tests how a plug-in's contributions are registered, committed, replaced and removed, how its
 * views are created and destroyed, and what limits apply to a view's state. Most tests build a
 * fresh registry through createRegistry, whose sink records the transactions and whose reporter
 * records the phases of errors. Registration happens on a generation, which shows in the registry
 * only once it is committed.
 */
import { describe, expect, it, vi } from "vitest";
import { assertPluginManifestV2 } from "../../records/plugin-api/manifest";
import type { PluginViewContext } from "../../records/plugin-api/native-api";
import { fullManifest, liveManifest, nativeManifest } from "../../records/plugin-api/test-manifest";
import type { ContributionTransaction } from "../contracts/registry";
import type { ContributionRegistry } from "./contribution-generation";
import { PluginRegistry } from "./plugin-registry";
import { checkPluginViewState, ViewStateRateLimiter } from "./view-state";

const view = { id: "panel", title: "Panel" };
const create = () => ({});
const contextOf = (signal?: AbortSignal) => ({ signal }) as PluginViewContext;
/**
 * No test here draws anything, so the views get null for an element and no DOM is needed.
 */
const container = null as unknown as HTMLElement;

function createRegistry() {
  const transactions: ContributionTransaction[] = [];
  const phases: string[] = [];
  // A mock, so that a test can make a single call throw. A call replaced in that way adds nothing
  // to transactions.
  const sink = vi.fn((transaction: ContributionTransaction) => void transactions.push(transaction));
  const registry = new PluginRegistry({
    transactionSink: sink,
    reportError: (_error, { phase }) => phases.push(phase),
  });
  // Gives a generation that has neither contributions nor been committed, for tests that do these
  // steps themselves or leave one out.
  const open = (changes: Readonly<Record<string, unknown>> = {}) => {
    const manifest = assertPluginManifestV2(nativeManifest(changes));
    return registry.createGeneration({ pluginId: manifest.id, manifest });
  };
  // The second argument takes the place of the view's code, while its id and title stay those of
  // the manifest.
  const commit = (changes: Readonly<Record<string, unknown>> = {}, own: object = { create }) => {
    const generation = open(changes);
    generation.registerView({ ...view, ...own } as never);
    registry.commitGeneration(generation);
    return generation;
  };
  return { registry, transactions, phases, sink, open, commit };
}

describe("registering", () => {
  const manifest = assertPluginManifestV2(fullManifest());
  const declared = manifest.contributes;
  const run = () => undefined;
  // Turns the outcome into a string, "ok" or the error's code, so the table below can compare it.
  // Each call has its own registry, so no case sees another's registrations.
  const register = (act: (generation: ContributionRegistry) => unknown, of = manifest) => {
    const generation = new PluginRegistry().createGeneration({ pluginId: of.id, manifest: of });
    try {
      act(generation);
      return "ok";
    } catch (error) {
      return (error as { code: string }).code;
    }
  };

  it("takes everything that is declared, and finds the sidebar's entries by itself", () => {
    const generation = new PluginRegistry().createGeneration({ pluginId: manifest.id, manifest });
    generation.registerView({ ...declared.views![0]!, create });
    generation.registerCommand(declared.commands![0]!, run);
    const options = { type: "object", properties: {}, additionalProperties: false };
    generation.registerSearchPresentation({ ...declared.searchPresentations![0]!, options, create });
    generation.registerMarkdownBlock({ ...declared.markdownBlocks![0]!, render: run });
    generation.registerEditorExtension({ ...declared.editorExtensions![0]!, scopeId: "s", create: () => [] });
    // Asked halfway through, it names everything still missing in one message, each as kind and
    // local id.
    expect(() => generation.validateComplete()).toThrow(
      "contribution: navigationItems:open-panel, noteActions:share, fileViewers:viewer.",
    );
    generation.registerNoteAction({ ...declared.noteActions![0]!, run });
    generation.registerFileViewer({ ...declared.fileViewers![0]!, mount: run });
    // Navigation items need no code from the plug-in, so the declaration alone is enough to fill
    // them in.
    generation.registerDeclaredNavigationItems();
    expect(generation.validateComplete()).toBe(true);
    // A global id joins the plug-in's id and the local one: "panel" of "hello" becomes
    // "hello:panel".
    expect(generation.records("navigationItems")[0]).toMatchObject({ view: "hello:panel", localViewId: "panel" });
    expect(generation.records("markdownBlocks")[0]).toMatchObject({
      ...{ globalId: "hello:block", hostRendered: false, approvedPermissions: manifest.permissions },
    });
  });

  // One case below reverses this viewer's permissions, which differs from the declaration only if
  // the manifest lists at least two.
  const viewer = declared.fileViewers![0]!;
  const live = assertPluginManifestV2(liveManifest());
  // Each row holds the end of the test's name, the attempt and the expected code. The id
  // "constructor" is there because plain objects inherit that name, so a careless lookup would
  // find it declared.
  it.each([
    ["without its code", (g) => g.registerView(view as never), "contribution.invalid-view"],
    [
      "with another title",
      (g) => g.registerView({ ...view, title: "Other", create }),
      "contribution.declaration-mismatch",
    ],
    ["without its icon", (g) => g.registerView({ ...view, create }), "contribution.declaration-mismatch"],
    ["that nobody declared", (g) => g.registerView({ ...view, id: "constructor", create }), "contribution.undeclared"],
    [
      "twice",
      (g) => {
        g.registerCommand(declared.commands![0]!, run);
        g.registerCommand(declared.commands![0]!, run);
      },
      "contribution.duplicate-local-id",
    ],
    [
      "with its lists in another order",
      (g) => g.registerFileViewer({ ...viewer, permissions: viewer.permissions.toReversed(), mount: run }),
      "contribution.declaration-mismatch",
    ],
  ] as [string, (generation: ContributionRegistry) => unknown, string][])(
    "refuses a contribution %s",
    (_, act, code) => {
      expect(register(act)).toBe(code);
    },
  );

  it("refuses what belongs to another runtime", () => {
    const extension = { ...declared.editorExtensions![0]!, create: () => [] };
    expect(register((g) => g.registerEditorExtension(extension), live)).toBe("editor-extension.native-only");
    // Even an empty action is refused for its permission, so that check comes before any look at
    // its content.
    expect(register((g) => g.registerNoteAction({} as never), live)).toBe("note-action.permission-denied");
    expect(register((g) => g.registerMarkdownBlock(declared.markdownBlocks![0] as never), live)).toBe(
      "contribution.invalid-markdown-block",
    );
  });

  it("can be taken back, and ends with the generation", () => {
    const { open, registry, commit } = createRegistry();
    const generation = open();
    const handle = generation.registerView({ ...view, create });
    handle.dispose();
    // The second call must do nothing. That the same id can be registered again right after shows
    // that it was freed.
    handle.dispose();
    generation.registerView({ ...view, create });
    // Puts another plug-in's view in the registry, so that the next line tries to remove something
    // that exists but isn't its own.
    commit({ id: "other" });
    expect(() => generation.remove("views", "other:panel")).toThrow("another plugin's contribution");
    expect(generation.remove("views", "nobody:panel")).toBe(false);
    expect(() => generation.remove("jobs" as never, "hello:panel")).toThrow("Unknown contribution registry.");
    registry.commitGeneration(generation);
    expect(() => generation.registerView({ ...view, create })).toThrow("cannot be changed");
    // A commit closes the generation to additions, but removing still works and shows in the
    // registry at once.
    expect(generation.remove("views", "hello:panel")).toBe(true);
    expect(registry.get("views", "hello:panel")).toBe(null);
    generation.dispose();
    expect(() => generation.registerView({ ...view, create })).toThrow("disposed plugin scope");
  });
});

describe("committing", () => {
  it("replaces a plug-in's contributions at once, and tells who shows them", () => {
    const { registry, commit, transactions } = createRegistry();
    commit({ id: "zebra" });
    const first = commit();
    const second = commit();
    // Generations are numbered across all plug-ins: zebra takes 1, so hello gets 2 and then 3. The
    // previous id is null unless the same plug-in was there before.
    expect(transactions.map(({ previousGenerationId, generationId }) => [previousGenerationId, generationId])).toEqual([
      [null, "zebra@1"],
      [null, "hello@2"],
      ["hello@2", "hello@3"],
    ]);
    // In order of id, although zebra was committed first.
    expect(transactions.at(-1)!.snapshot.views.map(({ id }) => id)).toEqual(["hello:panel", "zebra:panel"]);
    // Disposing a generation that has been replaced must not take its successor's views along.
    first.dispose();
    expect(registry.get("views", "hello:panel")?.generationId).toBe(second.generationId);
    expect(registry.removePlugin("hello")).toBe(true);
    expect([registry.removePlugin("hello"), registry.list("views").length]).toEqual([false, 1]);
  });

  it("changes nothing when it can't be told, or when something is missing", () => {
    const { registry, commit, sink, open } = createRegistry();
    const first = commit();
    // Fails only the next commit. The one after that fails for another reason: open() registers no
    // view, so "views:panel" is missing.
    sink.mockImplementationOnce(() => {
      throw new Error("no room");
    });
    expect(() => commit()).toThrow("no room");
    expect(() => registry.commitGeneration(open())).toThrow("views:panel");
    expect(registry.get("views", "hello:panel")?.generationId).toBe(first.generationId);
  });

  it("brings a replaced generation back", () => {
    const { registry, commit } = createRegistry();
    const first = commit();
    const failed = commit();
    registry.restoreGeneration(first);
    // Comes after the restore on purpose: the failed generation's cleanup must leave the restored
    // views alone.
    failed.dispose();
    expect(registry.get("views", "hello:panel")?.generationId).toBe(first.generationId);
  });

  it("keeps a removal when it can't be told", () => {
    const { registry, commit, sink, phases } = createRegistry();
    commit();
    sink.mockImplementationOnce(() => {
      throw new Error();
    });
    // Unlike a commit, a removal isn't undone when the sink throws. The error is only reported.
    registry.removePlugin("hello");
    expect([registry.list("views"), phases]).toEqual([[], ["registry-cleanup"]]);
  });
});

describe("views", () => {
  it.each([
    ["was held", ({ registry }) => registry.setPluginAdmission("hello", false)],
    ["stopped with all others", ({ registry }) => registry.stopAdmission()],
    ["was updated", ({ commit }) => commit()],
  ] as [string, (world: ReturnType<typeof createRegistry>) => unknown][])(
    "don't appear after the plug-in %s meanwhile",
    async (_, change) => {
      const world = createRegistry();
      const destroy = vi.fn();
      let arrive = (_view: object) => {};
      // Keeps the view pending until arrive is called. This needs createView to call create before
      // it first waits, or arrive would still be the empty function.
      world.commit({}, { create: () => new Promise<object>((resolve) => (arrive = resolve)) });
      const arriving = world.registry.createView("hello:panel", contextOf(), container);
      change(world);
      arrive({ destroy });
      await expect(arriving).rejects.toMatchObject({ code: "view.scope-changed" });
      // Nobody receives the late view, so the registry has to destroy it.
      expect(destroy).toHaveBeenCalledOnce();
    },
  );

  it("are destroyed once, newest first, also when one of them fails", async () => {
    const { registry, commit, phases } = createRegistry();
    const destroyed: number[] = [];
    let count = 0;
    commit(
      {},
      {
        create: () => {
          const number = ++count;
          return {
            destroy: () => {
              destroyed.push(number);
              if (number === 2) throw new Error();
            },
          };
        },
      },
    );
    const open = () => registry.createViewInstance("hello:panel", contextOf(), container);
    const views = [await open(), await open(), await open()];
    expect(await registry.destroyViewInstance(views[0]!.instance)).toBe(true);
    expect(await registry.destroyViewInstance(views[0]!.instance)).toBe(false);
    await registry.destroyAllViewInstances();
    views[1]!.handle.dispose();
    // View 1 goes by itself, then 3 and 2 with the rest. View 2 throws, which is reported once,
    // and disposing its handle afterwards doesn't destroy it again.
    expect([destroyed, phases]).toEqual([[1, 3, 2], ["view-destroy"]]);
  });

  it("and commands are refused while the plug-in isn't there", async () => {
    const { registry, commit } = createRegistry();
    // An unknown command throws at once, whereas a refused view rejects its promise, hence the two
    // forms of expect.
    expect(() => registry.invokeCommand("hello:greet")).toThrow('Command "hello:greet" is not registered.');
    commit();
    registry.setPluginAdmission("hello", false);
    await expect(registry.createView("hello:panel", contextOf(), container)).rejects.toThrow("turned off");
  });
});

describe("the state of a view", () => {
  it("is a copy within the limits", () => {
    const state = { scroll: [1] };
    const copy = checkPluginViewState(state);
    expect(copy).toEqual(state);
    expect(copy).not.toBe(state);
    const nested = JSON.parse("[".repeat(34) + "]".repeat(34));
    // Each value breaks a different rule: a function isn't data, 34 nested arrays are too deep,
    // and the string is too long.
    const codes = [{ run: () => 1 }, nested, "x".repeat(262_143)].map((value) => {
      try {
        checkPluginViewState(value);
        return "ok";
      } catch (error) {
        return (error as { code: string }).code;
      }
    });
    expect(codes).toEqual([
      ...["plugin.view-state.invalid", "plugin.view-state.depth-limit", "plugin.view-state.size-limit"],
    ]);
  });

  it("is told at most ten times a second", () => {
    // The clock stands still, so all ten calls fall on time 0 and the eleventh is refused. At
    // exactly 1000 there is room again.
    let now = 0;
    const limiter = new ViewStateRateLimiter({ now: () => now });
    for (let count = 0; count < 10; count++) limiter.admit();
    expect(() => limiter.admit()).toThrow("limited to 10 publications per second");
    now = 1000;
    expect(() => limiter.admit()).not.toThrow();
  });
});
