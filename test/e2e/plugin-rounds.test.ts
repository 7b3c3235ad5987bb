/*
 * Looks for leaks by turning one plug-in off and on a hundred times and measuring the heap of the
 * page. The plug-in contributes one of each kind of part listed below, and its parts enter a Set
 * on `globalThis` when they begin and leave it when they are disposed of. The test first brings
 * its view and its block on screen, then compares the heap after 10 rounds with the heap after 90
 * more. At last it turns the plug-in off and expects an empty Set and no marked elements in the
 * document.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { contentRevision } from "../../shared/json/digest";
import { BUILD_PROOF_BUILDER, EDITOR_RUNTIME_PACKAGES } from "../../ui/records/plugin-api/build-proof";
import { pickVault } from "../driven-application";
import { Application } from "./application";
import { installedPackage } from "./plugin-packages";

/**
 * Shared by the block and the editor extension. It allows no properties, which is why the block
 * stored for the note has an empty `config`.
 */
const configSchema = { version: 1, type: "object", properties: {}, additionalProperties: false };
const code = { runtime: "native", rendererMode: "native-imperative" };
/**
 * The code reads the first entry of these lists by index, so a list that it registers from must
 * not become empty. The id `block` is also named in the stored block as `all:block`, and has to
 * change there too.
 */
const CONTRIBUTES = {
  views: [{ id: "panel", title: "Panel" }],
  commands: [{ id: "greet", title: "Greet" }],
  navigationItems: [{ id: "open", title: "Panel", view: "panel" }],
  searchPresentations: [{ id: "cards", title: "Cards" }],
  markdownBlocks: [{ id: "block", title: "Block", ...code, permissions: [], configSchema }],
  editorExtensions: [
    {
      ...{ id: "marks", title: "Marks", hostApiVersion: "1.0.0", configSchema },
      ...{ appliesTo: { modes: ["edit", "read"] }, priority: { tier: "normal", order: 0 } },
    },
  ],
  noteActions: [
    {
      ...{ id: "share", title: "Share", runtime: "native", permissions: ["ui.note.action"] },
      ...{ surfaces: ["editor", "search"], appliesTo: {} },
    },
  ],
  fileViewers: [
    {
      ...{ id: "viewer", title: "Viewer", ...code, permissions: ["ui.file.viewer", "assets.read"] },
      ...{ extensions: ["csv"], mediaTypes: ["text/csv"], maxBytes: 1024, content: "text" },
    },
  ],
  jobs: [{ id: "look", title: "Look", triggers: [{ type: "startup" }], concurrency: "skip-if-running" }],
};

/** It counts what of it is there, and puts a megabyte into everything that somebody could forget to let go. */
const MAIN = `
  const declared = ${JSON.stringify(CONTRIBUTES)};
  const live = (globalThis.livePluginParts = new Set());
  const begin = (name) => {
    const part = { name, weight: new Array(131072).fill(0) };
    live.add(part);
    return () => live.delete(part);
  };
  export function activate(api) {
    api.lifecycle.onDispose(begin("activation"));
    const heavy = begin("code");
    api.lifecycle.onDispose(heavy);
    api.commands.register(declared.commands[0], () => heavy);
    api.jobs.register(declared.jobs[0], async () => heavy);
    api.workspace.onThemeChange(() => heavy);
    api.settings.subscribe(() => heavy);
    const draw = (name) => (container) => {
      container.append("A plug-in's " + name);
      return { destroy: begin(name) };
    };
    api.views.register({ ...declared.views[0], create: (_context, container) => draw("view")(container) });
    const options = { type: "object", properties: {}, additionalProperties: false };
    api.searchPresentations.register({ ...declared.searchPresentations[0], options, create: () => heavy });
    api.markdownBlocks.register({ ...declared.markdownBlocks[0], render: draw("block") });
    api.noteActions.register({ ...declared.noteActions[0], run: () => heavy });
    api.fileViewers.register({ ...declared.fileViewers[0], mount: draw("viewer") });
    api.editorExtensions.register({ ...declared.editorExtensions[0], create: ({ view: { ViewPlugin } }) =>
      ViewPlugin.define(() => ({ destroy: begin("editor") })) });
  }`;

/**
 * The digest and the sizes are derived from `MAIN`, so the proof follows an edit of the code.
 * `length` counts UTF-16 units, which equals the number of bytes only while `MAIN` is plain ASCII;
 * a typographic apostrophe would count as 1 here but take 3 bytes in the file.
 */
const proof = JSON.stringify({
  ...{ version: 1, builder: BUILD_PROOF_BUILDER, entry: "main.js", entryDigest: contentRevision(MAIN) },
  externalPackages: EDITOR_RUNTIME_PACKAGES,
  inputs: [{ path: "main.js", bytes: MAIN.length, imports: [] }],
  outputs: [{ path: "main.js", bytes: MAIN.length, entryPoint: "main.js", imports: [] }],
});

/** Presses the switch as often as that. Each time everything of the plug-in goes and comes where it can be seen. */
async function turnOffAndOn(page: Page, rounds: number): Promise<void> {
  // The whole loop runs inside the page, so the rounds need no trip between the processes. The
  // function is sent as text and can't reach names of this module: the number of rounds is handed
  // over as an argument, and `find` is defined within.
  await page.evaluate(async (count) => {
    // Asks again every 5 ms and has no limit of its own, so an element that stays away ends in the
    // timeout of the test. With the empty default text, the first element that matches the
    // selector is taken.
    const find = async (selector: string, text = ""): Promise<HTMLElement> => {
      for (;;) {
        const all = [...document.querySelectorAll<HTMLElement>(selector)];
        const found = all.find((element) => element.textContent.includes(text));
        if (found) return found;
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    };
    for (let round = 0; round < count; round += 1) {
      // The label of the switch tells its state, and a disabled switch is passed over, so this
      // waits until the plug-in is on and the switch can be used again.
      (await find('[aria-label="Turn off all"]:not([aria-disabled="true"])')).click();
      (await find('[role="dialog"] button', "Turn off")).click();
      (await find('[aria-label="Turn on all"]:not([aria-disabled="true"])')).click();
      // Both parts must be there before the next round. Otherwise the plug-in could be turned off
      // before it has drawn anything, and the round would prove nothing.
      await find(".plugin-view", "A plug-in's view");
      await find(".cm-content", "A plug-in's block");
    }
  }, rounds);
}

it("leaves nothing of a plug-in behind, however often it is turned off and on", async () => {
  const application = await Application.start({
    files: {
      "A.md": '---\nid: a\ntitle: A\n---\nText\n\n```quimbel-plugin\n{"id":"b"}\n```\n',
      "A.blocks.json": JSON.stringify({
        version: 1,
        blocks: { b: { id: "b", type: "all:block", props: { version: 1, config: {} } } },
      }),
      ...installedPackage(
        "all",
        {
          ...{ "main.js": MAIN, "logo.svg": "<svg/>", "proof.json": proof },
          "style.css": '[data-quimbel-plugin-root="all"] { background: url(logo.svg) }',
        },
        {
          ...{ contributes: CONTRIBUTES, assets: ["logo.svg"], styles: ["style.css"] },
          editorExtensionBuild: { proofVersion: 1, path: "proof.json" },
          permissions: ["assets.read", "jobs.schedule", "ui.editor.extension", "ui.note.action", "ui.file.viewer"],
        },
      ),
    },
  });
  const { page } = application;
  await pickVault(page);
  await page.getByText("No note selected").waitFor();
  await page.locator('[data-nav="settings"]').click();
  await page.getByRole("tab", { name: "Plugins" }).click();
  await page.getByRole("switch", { name: "Turn on all" }).click();
  await page.getByRole("button", { name: "Approve and enable" }).click();
  await page.getByText("all is on.").waitFor();
  // From here the view and the note with the block have to end up on screen together, since each
  // round waits for both.
  await page.keyboard.press("Control+\\");
  await page.getByRole("button", { name: "Panel", exact: true }).click();
  await page.keyboard.press("Control+\\");
  await page.getByRole("treeitem", { name: "A" }).click();

  const devices = await page.context().newCDPSession(page);
  // Garbage is collected before the heap is read, or the figure would include objects that nothing
  // holds any more and that just wait for collection.
  const heapAfter = async (rounds: number) => {
    await turnOffAndOn(page, rounds);
    await devices.send("HeapProfiler.collectGarbage");
    return (await devices.send("Runtime.getHeapUsage")).usedSize;
  };
  // The first 10 rounds warm up, so that what is loaded or cached once is already part of the
  // figure that growth is measured from.
  const early = await heapAfter(10);
  // In MiB. If each round left one part behind, its 131072 slots would take 0.5 MiB even at 4
  // bytes each, and 90 rounds would add 45 MiB, far above the limit of 1.
  const growth = ((await heapAfter(90)) - early) / 1024 / 1024;
  expect(growth).toBeLessThan(1);

  await page.getByRole("switch", { name: "Turn off all" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  await page.getByText("all is off.").waitFor();
  // Elements can't be handed out of the page as they are, so they become strings and parts become
  // their names, which a failure then prints. Evaluating `MAIN` anew puts a new Set in place, so
  // this sees the parts of the latest evaluation; for earlier ones the heap figure has to speak.
  const left = () =>
    page.evaluate(() => [
      ...[...(globalThis as unknown as { livePluginParts: Set<{ name: string }> }).livePluginParts].map(
        ({ name }) => name,
      ),
      ...[...document.querySelectorAll("[data-quimbel-plugin-root], [data-quimbel-plugin-style]")].map(String),
    ]);
  await expect.poll(left).toEqual([]);
});
