// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { BlockConfig } from "../../records/plugin-api/block-config";
import type { MarkdownBlockInput, MarkdownBlockInstance } from "../../records/plugin-api/native-api";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { ContributionLookup, MarkdownBlockRecord } from "../contracts/registry";
import { PluginMarkdownBlocks } from "./markdown-blocks";
import { PLATFORM_TIMERS } from "./timers";

// The data layer is installed for the whole module by `showBlock`, so each test has to leave none
// behind.
afterEach(() => installActiveDataLayer(null));

type Render = (container: HTMLElement, block: MarkdownBlockInput) => unknown;

/** A note with one block, and a plug-in that can come and go. */
async function showBlock(render: Render) {
  // The type has to equal the `globalId` of the record below, since edits are stored under that
  // name.
  const stored = { id: "b", type: "cards:card", props: { version: 1, config: { text: "one" } } };
  const { data } = await openTestVault(
    {
      "A.md": noteText("a", "A"),
      "B.md": noteText("b", "B"),
      "A.blocks.json": JSON.stringify({ version: 1, blocks: { b: stored } }),
    },
    { personalVaultIdentity: "vault" },
  );
  installActiveDataLayer(data);
  // The ports below read these two variables at each call, so a test changes what the registry or
  // the dialog answers by assigning them.
  let record: Partial<MarkdownBlockRecord> | null = null;
  let edited: BlockConfig | null = null;
  const blocks = new PluginMarkdownBlocks({
    registry: { get: () => record } as unknown as ContributionLookup,
    // A missing record therefore shows as a plug-in that is off, not as one still loading.
    isStarting: () => false,
    editBlockConfig: async () => edited,
    openPluginSettings: () => undefined,
    reportError: () => undefined,
    timers: PLATFORM_TIMERS,
  });
  // Shared by every mount of one test, so its calls are counted across notes.
  const onSetup = vi.fn();
  const mountIn = async (noteId: string) => {
    const element = document.createElement("div");
    const mounted = await blocks.mount(element, {
      ...{ rawBody: '{"id":"b"}', sourceNote: { id: noteId } },
      ...{ readOnly: false, interactive: true, onSetup },
    });
    return { element, mounted };
  };
  // Mounted while no record exists yet, so every test starts from the block of a plug-in that
  // isn't on.
  const { element, mounted } = await mountIn("a");
  return {
    ...{ data, element, mounted, mountIn, onSetup },
    // Each call makes a new record object. Records are compared by identity, so even the same
    // `render` is drawn anew instead of being updated. A name in `required` that the stored
    // settings lack makes them unfit.
    turnOn(next: Render = render, required: readonly string[] = []) {
      const properties = { text: { type: "string" }, size: { type: "string" } } as const;
      const configSchema = { version: 1, type: "object", properties, required, additionalProperties: false } as const;
      record = { pluginId: "cards", globalId: "cards:card", title: "Card", configSchema, render: next };
      blocks.refresh();
    },
    turnOff() {
      record = null;
      blocks.refresh();
    },
    // It expects "one" to be stored, so it can succeed only while the block still has its first
    // settings.
    change: (text: string) =>
      data.updatePluginBlockConfig("a", {
        ...{ blockId: "b", type: "cards:card", config: { text } },
        expectedConfig: { text: "one" },
      }),
    // The answer of the dialog is set before the click that opens it. Hidden buttons are left out,
    // so pressing one that isn't offered throws.
    press(label: string, config: BlockConfig | null = null) {
      edited = config;
      const buttons = [...element.querySelectorAll("button")].filter(({ hidden }) => !hidden);
      buttons.find((button) => (button.getAttribute("aria-label") ?? button.textContent) === label)!.click();
    },
  };
}

/**
 * Without an `update` in the instance, every change of settings leads to a new drawing.
 */
const draws =
  (instance: MarkdownBlockInstance = {}): Render =>
  (container, { config }) => {
    container.textContent = `Card: ${config["text"]}`;
    return instance;
  };

it("draws a block while its plug-in is on, and shows what the note says of it otherwise", async () => {
  const destroy = vi.fn();
  const block = await showBlock(draws({ destroy }));
  expect(block.element.textContent).toContain("The plugin that draws this block isn’t on.");
  expect(block.element.querySelector("pre")!.textContent).toContain('"text": "one"');
  block.turnOn();
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: one"));
  block.turnOff();
  await vi.waitFor(() => expect(block.element.textContent).toContain("isn’t on"));
  // Replacing the drawing destroys its instance exactly once.
  expect(destroy).toHaveBeenCalledOnce();
});

it("shows what was set elsewhere, in the drawing that stands there if that can take it", async () => {
  const update = vi.fn();
  const block = await showBlock(draws({ update }));
  block.turnOn();
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: one"));
  await block.change("two");
  // The mocked `update` leaves the text alone, so the call itself is what can be checked.
  await vi.waitFor(() => expect(update).toHaveBeenCalledWith({ text: "two" }));
  // A new record without `update` has to be drawn from what is stored, which is "two" by now.
  block.turnOn(draws());
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: two"));
});

it("takes its settings along into a note into which it is pasted", async () => {
  const block = await showBlock(draws());
  block.turnOn();
  const pasted = await block.mountIn("b");
  // No waiting is needed, because `mount` resolves only after the first drawing is done.
  expect(pasted.element.textContent).toBe("Card: one");
  // Note B began without any block, so finding one there shows that the settings were copied and
  // not just displayed.
  expect(await block.data.getNoteBlocks("b")).toMatchObject({ blocks: { b: { type: "cards:card" } } });
});

it("stores what somebody sets in a block, unless it was changed meanwhile", async () => {
  const block = await showBlock(draws());
  block.turnOn();
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: one"));
  block.press("Edit block", { text: "mine" });
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: mine"));
  // The note's undo goes by that.
  const [after, before] = block.onSetup.mock.calls[0]!;
  expect([after, before]).toMatchObject([
    { id: "b", props: { config: { text: "mine" } } },
    { config: { text: "one" } },
  ]);
  // Another device writes while the dialog is open.
  const { updatePluginBlockConfig } = block.data;
  // The mock first stores "theirs" with the same expected settings, then lets the real edit
  // through. That one still expects what was there when the dialog opened, and so comes out as
  // stale. The original method is taken out before the spy replaces it, or the mock would call
  // itself.
  vi.spyOn(block.data, "updatePluginBlockConfig").mockImplementation(async (noteId, edit) => {
    await updatePluginBlockConfig(noteId, { ...edit, config: { text: "theirs" } });
    return updatePluginBlockConfig(noteId, edit);
  });
  block.press("Edit block", { text: "late" });
  await vi.waitFor(() => expect(block.element.textContent).toContain("changed while you were editing it"));
  // The refused edit still leads to a refresh, which brings in what the other device wrote.
  await vi.waitFor(() => expect(block.element.textContent).toContain("Card: theirs"));
});

it("lets somebody set anew what no longer fits the plug-in", async () => {
  const block = await showBlock(draws());
  // The stored settings have only `text`, so the required `size` is missing and the block shows a
  // problem.
  block.turnOn(draws(), ["size"]);
  await vi.waitFor(() => expect(block.element.textContent).toContain("size"));
  await block.change("two");
  // The message stays the same here; only the stored block differs, and that has to be enough to
  // show the problem anew.
  await vi.waitFor(() => expect(block.element.querySelector("pre")!.textContent).toContain('"text": "two"'));
  // Editing is offered even though nothing could be drawn, because the problem still carries the
  // plug-in's record.
  block.press("Edit block", { text: "two", size: "large" });
  await vi.waitFor(() => expect(block.element.textContent).toBe("Card: two"));
});

it("says so when a block can't be drawn, and destroys what comes too late", async () => {
  let fails = true;
  const destroy = vi.fn();
  // Replaced as soon as the promise is made, so the test can decide when the rendering ends.
  let finish = () => {};
  const waits = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const block = await showBlock(async (container, input) => {
    if (fails) throw new Error("secret words of the plug-in");
    await waits;
    return draws({ destroy })(container, input);
  });
  block.turnOn();
  await vi.waitFor(() => expect(block.element.textContent).toContain("This block couldn’t be drawn."));
  // The plug-in's own error goes to `reportError`; the page shows only the general sentence.
  expect(block.element.textContent).not.toContain("secret words");
  fails = false;
  block.press("Try again");
  // An empty block means that the second rendering has begun and is waiting.
  await vi.waitFor(() => expect(block.element.textContent).toBe(""));
  // Destroyed before the rendering ends, so its instance arrives when there is no place for it. It
  // must be destroyed all the same, and only once.
  block.mounted.destroy();
  finish();
  await vi.waitFor(() => expect(destroy).toHaveBeenCalledOnce());
});
