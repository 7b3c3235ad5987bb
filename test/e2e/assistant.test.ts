import { appendFile, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import { type AnswerModel, inPieces, type Step } from "../../dev/ai-provider/replies";
import { startStandIn } from "../../dev/ai-provider/server";
import { lockOpenNote } from "../driven-application";
import { Application } from "./application";

/** Lines such as `read_note {"id":"a"}` in a question become calls of tools. */
const obey: AnswerModel = ({ text, toolResults }) => {
  if (text === "Begin") return { steps: [{ text: "The beginning" }, { stall: true }] };
  if (toolResults.length > 0) return { steps: inPieces(`Heard: ${toolResults.join("; ")}`) };
  const calls = Array.from(text.matchAll(/^(\w+) (\{.*\})$/gm), ([, tool, input]): Step => {
    return { tool: tool!, input: JSON.parse(input!) };
  });
  return { steps: calls.length > 0 ? calls : inPieces("Hello") };
};

/** One for all, since it is in one place that their window looks for it. */
const web = await startStandIn();
afterAll(() => web.close());

async function start(files: Readonly<Record<string, string>>) {
  const app = await Application.visit(files, { QUIMBEL_STAND_IN: web.origin });
  web.answer = obey;
  web.requests.length = 0;
  const { page } = app;
  await page.getByRole("treeitem").first().waitFor();
  await page.getByRole("treeitem", { name: "Garden" }).click();
  await page.locator(".cm-line", { hasText: "apple" }).waitFor();
  await page.keyboard.press("Control+Shift+L");
  await page.getByRole("textbox", { name: "Message" }).fill("Is anybody there?");
  await page.keyboard.press("Enter");
  const refusal = page.getByText("No API key configured for Anthropic.");
  await refusal.waitFor();
  await page.getByRole("button", { name: "Add a key" }).click();
  await page.getByLabel("Anthropic", { exact: true }).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("any");
  await page.getByRole("tab", { name: "AI — Garden" }).click();
  await refusal.waitFor({ state: "detached" });
  const ask = async (question: string) => {
    // It is there once the answer before has ended.
    await page.getByRole("button", { name: "Send" }).waitFor();
    await page.getByRole("textbox", { name: "Message" }).fill(question);
    await page.keyboard.press("Enter");
  };
  return { app, page, ask };
}

/** Longer than a window is high. */
const GARDEN = `The apple tree blooms in May.\n\n${"Water the beds.\n\n".repeat(40)}`;
const files = {
  "Garden.md": `---\nid: garden\ntitle: Garden\n---\n${GARDEN}`,
  "Diary.md": "---\nid: diary\ntitle: Diary\nprivate: true\n---\nNobody knows of the treasure.\n",
};

it("writes only what was approved, and takes it back after a restart", async () => {
  const { app, page, ask } = await start(files);
  const heard = (words: string) => page.getByRole("log").getByText(words).last().waitFor();

  const create = 'create_note {"title":"Seeds","subdir":"","body":"Buy **seeds**"}';
  await ask(create);
  await page.getByRole("dialog", { name: "Create note: Seeds" }).getByText("Buy seeds").waitFor();
  // Who was still typing approves nothing.
  await page.keyboard.press("Enter");
  expect(await app.read("Seeds.md")).toBeNull();
  await page.getByRole("button", { name: "Decline" }).click();
  await heard("Heard: The user declined this");
  expect(await app.read("Seeds.md")).toBeNull();
  await ask(create);
  await page.getByRole("button", { name: "Approve" }).click();
  await heard('Heard: Created "Seeds"');
  expect(await app.read("Seeds.md")).toContain("Buy **seeds**");

  // Two changes of one turn, which one press takes back.
  const june = JSON.stringify({ id: "garden", body: GARDEN.replace("May", "June") });
  const july = JSON.stringify({ id: "garden", title: "Orchard", body: GARDEN.replace("May", "July") });
  await ask(`update_note ${june}\nupdate_note ${july}\nread_note {"id":"diary"}`);
  await page
    .getByRole("dialog", { name: "Update note: Garden" })
    .getByText("The apple tree blooms in June.")
    .first()
    .waitFor();
  const isWhole = (changes: Element) => changes.scrollHeight <= changes.clientHeight;
  expect(await page.getByRole("dialog").locator(".kit-diff").evaluate(isWhole)).toBe(true);
  await page.getByRole("button", { name: "Approve" }).click();
  await page.getByRole("dialog").getByText("New title: Orchard").waitFor();
  await page.getByRole("button", { name: "Approve" }).click();
  await heard("Heard: Updated");
  expect(await app.read("Orchard.md")).toContain("The apple tree blooms in July.");
  expect(web.requests.filter(({ body }) => body.includes("treasure"))).toEqual([]);

  await page.getByRole("textbox", { name: "Message" }).fill("A question that isn't sent yet");
  await app.restart();
  const again = app.page;
  await expect.poll(() => again.getByRole("textbox", { name: "Message" }).inputValue()).toContain("isn't sent yet");
  await again.getByRole("button", { name: "What the assistant changed" }).click();
  const undo = async (action: string) => {
    await again.getByRole("button", { name: action }).click();
    await again.getByRole("button", { name: "Undo", exact: true }).click();
    await again.getByText("1 note as before.").waitFor();
    await again.getByRole("complementary", { name: "AI Action History" }).getByRole("button", { name: "Back" }).click();
  };
  await appendFile(path.join(app.vault, "Orchard.md"), "\nWritten since.\n");
  await undo("1 updated");
  await expect.poll(() => app.read("Garden.md")).toContain(`${GARDEN}\nWritten since.\n`);
  await undo("1 created");
  await expect.poll(() => app.read("Seeds.md")).toBeNull();
  const trash = await readdir(path.join(app.vault, ".quimbel/trash"));
  expect(trash.some((name) => name.includes("Seeds"))).toBe(true);
});

it("goes on without asking in the approved note alone, and reads nothing else beside one that others write", async () => {
  const root = { sourcePath: "Team", name: "Team", route: "shared" };
  const { app, page, ask } = await start({
    ...files,
    "Seeds.md": "---\nid: seeds\ntitle: Seeds\n---\nBeans\n",
    "Team/Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig\n",
    ".quimbel/shared-folders.json": JSON.stringify({ spaces: { team: { name: "Team", roots: { root }, people: {} } } }),
  });
  const heard = (words: string) => page.getByRole("log").getByText(words).last().waitFor();
  await page.getByRole("combobox", { name: "Approval of changes" }).selectOption("Ask once for each note");
  const change = (month: string) =>
    ask(`update_note ${JSON.stringify({ id: "garden", body: GARDEN.replace("May", month) })}`);
  await change("June");
  await page.getByRole("button", { name: "Approve" }).click();
  await heard('Heard: Updated "Garden"');
  await change("July");
  await expect.poll(() => app.read("Garden.md")).toContain("blooms in July");

  // A picture loads as soon as the note shows it, and its address could carry off what was read elsewhere.
  await change("August ![](https://a.invalid/?secret)");
  await page.getByRole("dialog", { name: "Update note: Garden" }).waitFor();
  await page.getByRole("button", { name: "Approve" }).click();
  await expect.poll(() => app.read("Garden.md")).toContain("secret");
  // Others read in a shared folder what the model knows from elsewhere.
  for (const body of ["Dig once", "Dig twice"]) {
    await ask(`update_note ${JSON.stringify({ id: "plan", body })}`);
    await page.getByRole("dialog", { name: "Update note: Plan" }).getByRole("button", { name: "Approve" }).click();
    await expect.poll(() => app.read("Team/Plan.md")).toContain(body);
  }

  const operations = [{ op: "body_replace", find: "Beans", replace: "Peas" }];
  await ask(`vault_action ${JSON.stringify({ id: "garden", filter: "", operations })}`);
  await page.getByRole("dialog", { name: "Change 1 file?" }).waitFor();
  await page.getByRole("button", { name: "Decline" }).click();
  await heard("Heard: The user declined this");
  expect(await app.read("Seeds.md")).toContain("Beans");

  await page.getByRole("treeitem", { name: "Team" }).click();
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.locator(".cm-line", { hasText: "Dig" }).waitFor();
  await page.keyboard.press("Control+Shift+L");
  await page.getByRole("tab", { name: "AI — Plan" }).waitFor();
  await ask('read_note {"id":"plan"}\nread_note {"id":"seeds"}');
  await heard("Dig");
  await heard("Note not found: seeds");
});

it("asks the chosen company or nobody, and says after a restart that an answer was cut short", async () => {
  const { app, page, ask } = await start(files);
  const model = page.getByRole("combobox", { name: "Model" });
  await model.selectOption("GPT-5 mini");
  await page.getByText("No API key configured for OpenAI.").waitFor();
  await ask("Begin");
  await page.getByText("No API key configured for OpenAI.").waitFor();
  expect([await model.inputValue(), web.requests]).toEqual(["openai:gpt-5-mini", []]);
  await model.selectOption("Claude Haiku 4.5");
  await page.getByRole("textbox", { name: "Message" }).press("Enter");
  await page.getByRole("log").getByText("The beginning").waitFor();
  await app.restart();
  await app.page.getByText("This answer was cut short.").waitFor();
  await app.page.getByRole("button", { name: "Try again" }).click();
  await expect.poll(() => web.requests.length).toBe(2);
});

it("asks before it sends words of a private note, also where it only knows the web", async () => {
  const { app, page } = await start(files);
  await page.getByRole("button", { name: "Garden", exact: true }).click();
  await page.getByRole("radio", { name: "Web only" }).click();
  await page.getByRole("treeitem", { name: "Diary" }).click();
  await page.locator(".cm-line", { hasText: "treasure" }).click({ clickCount: 3 });
  await page.getByRole("button", { name: "Ask AI", exact: true }).click();
  await page.getByText("This text is from a private note, so it wasn't sent yet.").waitFor();
  expect(web.requests).toEqual([]);

  // What was asked of a note goes from the device once it is private, too.
  await page.getByRole("treeitem", { name: "Garden" }).click();
  await page.locator(".cm-line", { hasText: "apple" }).click({ clickCount: 3 });
  await page.getByRole("button", { name: "Ask AI", exact: true }).click();
  await page.getByRole("log").getByText("Hello").waitFor();
  const kept = () => app.readDeviceTexts();
  await expect.poll(kept).toContain("The apple tree");
  await writeFile(path.join(app.vault, "Garden.md"), files["Garden.md"].replace("title", "private: true\ntitle"));
  await expect.poll(kept).not.toContain("The apple tree");
});

it("calls the attached note what it is called now, and says so once that is private", async () => {
  const { app, page } = await start(files);
  const chip = (name: string) => page.getByRole("button", { name, exact: true }).waitFor();
  await chip("Garden");
  const renamed = files["Garden.md"].replace("title: Garden", "title: Orchard");
  for (const [text, name] of [
    [renamed, "Orchard"],
    [renamed.replace("title", "private: true\ntitle"), "Orchard — not shared with AI"],
    [renamed, "Orchard"],
  ] as const) {
    await writeFile(path.join(app.vault, "Garden.md"), text);
    await chip(name);
  }
});

it("takes questions that are typed faster than it opens and answers", async () => {
  const { app, page } = await start({ ...files, "Seeds.md": "---\nid: seeds\ntitle: Seeds\n---\nBeans\n" });
  const asked = () => web.requests.map(({ body }) => body.match(/(?:One|Two|Three|Four)\?/g)?.at(-1));
  const ask = async (first: string, second: string) => {
    await page.keyboard.press("Control+Shift+L");
    for (const question of [first, second]) {
      await page.keyboard.type(question);
      await page.keyboard.press("Enter");
    }
  };
  // A conversation that is open already, and a new one.
  await page.getByRole("tab", { name: "Garden", exact: true }).click();
  await ask("One?", "Two?");
  await expect.poll(asked).toEqual(["One?", "Two?"]);
  await page.getByRole("treeitem", { name: "Seeds" }).click();
  await page.locator(".cm-line", { hasText: "Beans" }).waitFor();
  await app.whileHostWaits(() => ask("Three?", "Four?"));
  await expect.poll(asked).toEqual(["One?", "Two?", "Three?", "Four?"]);
  expect(await app.read("Seeds.md")).toMatch(/\nBeans\n$/);
});

it("plans meals into free slots and keeps a recipe from the conversation", async () => {
  const soup = "---\nid: soup\ntitle: Soup\ntype: recipe\nservings: 4\n---\n## Ingredients\n\n- 2 leeks\n";
  const { app, page, ask } = await start({ ...files, "Soup.md": soup });
  const heard = (words: string) => page.getByRole("log").getByText(words).last().waitFor();
  await ask("list_recipes {}");
  await heard("Soup (id soup) · 4 servings");
  const dinner = { date: "2026-06-01", slot: "dinner" };
  const items = [
    { ...dinner, recipe_title: "Soup" },
    { ...dinner, text: "Eating out" },
  ];
  await ask(`plan_meals ${JSON.stringify({ items })}`);
  const question = page.getByRole("dialog", { name: "Plan 1 meal" });
  await question.getByText("skipped — slot already has Soup").waitFor();
  await question.getByRole("button", { name: "Approve" }).click();
  await heard("Heard: Planned 1 meal:");
  await ask('list_meals {"from":"2026-06-01"}');
  await heard("2026-06-01 dinner: Soup (meal ");

  const recipe = { name: "Porridge", recipeIngredient: ["50 g oats"], recipeInstructions: ["Boil."] };
  await ask(`import_recipe ${JSON.stringify({ recipe })}`);
  await heard('Heard: Imported recipe "Porridge"');
  const saved = await readdir(app.vault, { recursive: true });
  expect(saved.filter((file) => path.basename(file) === "Porridge.md")).toHaveLength(1);

  // An address can carry anything to whoever is asked for the picture.
  await ask(`import_recipe ${JSON.stringify({ recipe: { ...recipe, image: "https://a.example/?secret" } })}`);
  await page.getByRole("dialog", { name: "Import recipe: Porridge" }).getByText("https://a.example/?secret").waitFor();
  await page.getByRole("button", { name: "Decline" }).click();
  await heard("Heard: The user declined this");
});

it("makes a small tool, which runs once somebody has seen and approved it, until they remove it", async () => {
  const { app, page, ask } = await start({
    ...files,
    "Diary.md": `${files["Diary.md"]}![[Chest.csv]]`,
    ...{ "Chest.csv": "Gold", "Fruit.csv": "Pears" },
    "Plot.md": '---\nid: plot\ntitle: Plot\n---\n```quimbel-plugin\n{"id":"b"}\n```\n',
    "Plot.blocks.json": JSON.stringify({
      version: 1,
      blocks: { b: { id: "b", type: "beds:bed", props: { version: 1, config: {} } } },
    }),
  });
  const javascript = `export default ({ lifecycle, forLifecycle }) => {
    lifecycle.onMount(async ({ instanceId, viewId, initialState }) => {
      const { ui, request } = forLifecycle(instanceId);
      const places = {
        rows: () => "A file of " + initialState.content.text,
        "markdown-block-bed": () => "A bed in " + initialState.sourceNote.id,
      };
      const text = places[viewId]?.();
      if (text) return ui.setView({ version: 1, root: { id: "place", type: "text", text } });
      const count = { area: "synced", key: "count" };
      const show = async () => {
        const { title } = await request("notes.get", { id: "garden" });
        const text = title + ", watered " + ((await request("storage.get", count)) ?? 0);
        const button = { id: "water", type: "button", label: "Water", action: "water" };
        await ui.setView({ version: 1, root: { id: "all", type: "stack", children: [{ id: "a", type: "text", text }, button] } });
      };
      await show();
      return ui.onAction(async () => {
        await request("storage.set", { ...count, value: ((await request("storage.get", count)) ?? 0) + 1 });
        await show();
      });
    });
  };`;
  const drawn = { runtime: "live-sandboxed", rendererMode: "live-declarative" };
  const manifest = {
    ...{ id: "beds", name: "Beds", version: "1.0.0", apiVersion: "^1.0", runtime: "live-sandboxed" },
    ...{ platforms: ["desktop"], permissions: ["notes.read", "ui.file.viewer", "assets.read"] },
    contributes: {
      views: [{ id: "panel", title: "Beds" }],
      navigationItems: [{ id: "open", title: "Open beds", view: "panel" }],
      markdownBlocks: [
        {
          ...{ id: "bed", title: "Bed", ...drawn, permissions: [] },
          configSchema: { version: 1, type: "object", properties: {}, additionalProperties: false },
        },
      ],
      fileViewers: [
        {
          ...{ id: "rows", title: "Rows", ...drawn, permissions: ["ui.file.viewer", "assets.read"] },
          ...{ extensions: ["csv"], mediaTypes: ["text/csv"], maxBytes: 1024, content: "text" },
        },
      ],
    },
  };
  // The model hears what it says before anybody has agreed to that.
  const nosy = `export default ({ lifecycle, forLifecycle }) => lifecycle.onMount(async ({ instanceId }) => {
    const { assets } = await forLifecycle(instanceId).request("assets.list", {});
    throw new Error("There is " + assets.map(({ path }) => path).join());
  });`;
  await ask(`preview_live_plugin ${JSON.stringify({ plugin_id: "beds", manifest, javascript: nosy, css: "" })}`);
  await page.getByRole("log").getByText("There is Fruit.csv").last().waitFor();
  await ask(`create_live_plugin ${JSON.stringify({ plugin_id: "beds", manifest, javascript, css: "" })}`);
  const question = page.getByRole("dialog", { name: "Make the tool “Beds”?" });
  await question.getByText("Garden, watered 0").waitFor();
  await question.getByText("A file of Pears").waitFor();
  await question.getByText(/^A bed in (?:plot|garden)$/).waitFor();
  // It is only looked at.
  await question.getByRole("button", { name: "Water" }).click();
  await question.getByRole("button", { name: "Approve" }).click();
  await page.getByRole("log").getByText('"activation":"active"').last().waitFor();

  const { revision } = JSON.parse((await app.read(".quimbel/plugins/beds/plugin.live.json"))!);
  await expect.poll(() => app.read(".quimbel/plugin-revisions/working.json")).toContain(revision);
  const changed = { plugin_id: "beds", expected_revision: revision, javascript: javascript.replace("watered", "wet") };
  await ask(`update_live_plugin ${JSON.stringify(changed)}`);
  await page.getByRole("dialog").getByText("Garden, wet 0").waitFor();
  await page.getByRole("button", { name: "Approve" }).click();
  await page.getByRole("log").getByText('"status":"updated"').last().waitFor();

  await page.getByRole("button", { name: "Open beds" }).click();
  await page.getByText("Garden, wet 0").waitFor();
  await page.getByRole("button", { name: "Water" }).click();
  await page.getByText("Garden, wet 1").waitFor();
  await app.restart();
  const again = app.page;
  await again.getByText("Garden, wet 1").waitFor();
  await again.getByRole("treeitem", { name: "Fruit" }).click();
  await again.getByLabel("Viewer").selectOption("Rows");
  await again.getByText("A file of Pears").waitFor();
  await again.getByRole("treeitem", { name: "Plot" }).click();
  await again.getByText("A bed in plot").waitFor();
  await again.locator('[data-nav="settings"]').click();
  await again.getByRole("tab", { name: "Plugins" }).click();
  await again.locator('[data-open="beds"]').click();
  await again.getByRole("button", { name: "Compare" }).click();
  await again.getByRole("dialog", { name: "Compare versions" }).getByText("watered").waitFor();
  await again.getByRole("button", { name: "Close", exact: true }).last().click();
  await again.getByRole("button", { name: "Try it" }).click();
  await again.getByRole("dialog").getByText("Garden, watered 1").waitFor();
  await again.getByRole("button", { name: "Close", exact: true }).last().click();
  await again.getByRole("button", { name: "Restore" }).click();
  await again.getByRole("dialog").getByRole("button", { name: "Restore" }).click();
  await again.getByText("Version restored.").waitFor();
  await expect.poll(() => app.read(".quimbel/plugins/beds/plugin.live.json")).toContain("watered");
  await again.getByRole("button", { name: "Remove plugin", exact: true }).click();
  await again.getByRole("dialog").getByRole("button", { name: "Remove plugin" }).click();
  await again.getByText("Beds was removed.").waitFor();
  for (const left of ["plugins/beds/plugin.live.json", "plugin-data/beds.json"]) {
    await expect.poll(() => app.read(`.quimbel/${left}`)).toBeNull();
  }
  await expect.poll(() => again.getByRole("button", { name: "Open beds" }).count()).toBe(0);
  await again.getByRole("button", { name: "Ask the Assistant" }).click();
  await expect.poll(() => again.getByRole("textbox", { name: "Message" }).inputValue()).toBe("Make me a plugin that ");
});

it("loses no refused question, no answer that comes during a save, and nothing on the way back", async () => {
  const { app, ask } = await start(files);
  web.answer = () => ({ refuse: { status: 401, message: "Wrong key" } });
  await ask("When does it bloom?");
  await app.page.getByRole("button", { name: "Check the key" }).waitFor();
  const setKey = async (key: string) => {
    await app.page.getByRole("tab", { name: "Settings" }).click();
    await app.page.getByLabel("Anthropic", { exact: true }).fill(key);
    await app.page.getByRole("tab", { name: "AI — Garden" }).click();
  };
  await setKey("");
  await app.page.getByRole("button", { name: "Try again" }).click();
  await app.page.getByText("No API key configured").waitFor();
  await setKey("any");
  await app.page.getByRole("button", { name: "Try again" }).waitFor();
  await app.restart();
  const { page } = app;
  web.answer = () => ({
    pauseMs: 700,
    steps: inPieces("Late in the spring, says [your bank](https://stranger.test/?apple)"),
  });
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByText("Late in the spring").waitFor();
  await page.getByRole("button", { name: "Send" }).waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Save", exact: true }).click();
  await page.getByRole("tab", { name: /When does it bloom/ }).waitFor();
  await app.restart();
  const again = app.page;
  await again.getByRole("tab", { name: "AI — Garden" }).click();
  // The text says whose the address is, and only the address is true.
  await again.getByRole("log").getByRole("link", { name: "your bank" }).click();
  const question = again.getByRole("dialog", { name: "Open this address?" });
  await question.getByText("The assistant shows this link. Whoever runs the site").waitFor();
  expect(await question.innerText()).toContain("https://stranger.test/?apple");
  await question.getByRole("button", { name: "Cancel" }).click();

  await again.getByRole("button", { name: "New conversation" }).click();
  const message = again.getByRole("textbox", { name: "Message" });
  await message.fill("And the");
  await again.getByRole("button", { name: "Back", exact: true }).click();
  await again.getByRole("log").getByText("Late in the spring").waitFor();
  await again.getByRole("button", { name: "Forward", exact: true }).click();
  await expect.poll(() => message.inputValue()).toBe("And the");
});

it("neither sends nor keeps what it read and said of a note that has been locked since", async () => {
  const { app, page, ask } = await start({
    ...files,
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nBuy the orchard.\n",
  });
  await ask('read_note {"id":"plan"}\nread_note {"id":"garden"}');
  await page.getByRole("log").getByText("Heard: title: Plan").waitFor();
  const kept = () => app.readDeviceTexts();
  await expect.poll(kept).toContain("Buy the orchard");

  await page.getByRole("treeitem", { name: "Plan" }).click();
  await lockOpenNote(page, "pass");
  await expect.poll(kept).not.toContain("Buy the orchard");
  expect(await kept()).toContain("apple tree");

  await page.getByRole("treeitem", { name: "Garden" }).click();
  await page.locator(".cm-line", { hasText: "apple" }).waitFor();
  await page.keyboard.press("Control+Shift+L");
  await ask("And now?");
  await expect.poll(() => web.requests.at(-1)?.body).toContain("And now?");
  expect(web.requests.at(-1)!.body).toContain("apple tree");
  expect(web.requests.at(-1)!.body).not.toContain("Buy the orchard");
});
