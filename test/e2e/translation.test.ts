import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { inPieces } from "../../dev/ai-provider/replies";
import { startStandIn } from "../../dev/ai-provider/server";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const ANTHROPIC_KEY = "sk-ant-never-to-be-found";
const DEEPL_KEY = "deepl-never-to-be-found";

async function start(files: Readonly<Record<string, string>>) {
  const web = await startStandIn();
  onTestFinished(() => web.close());
  const app = await Application.start({ files, env: { QUIMBEL_STAND_IN: web.origin } });
  const { page } = app;
  await pickVault(page);
  await page.getByRole("treeitem").first().waitFor();
  return { app, web, page };
}

/** Presses on the middle of a word of the open note. */
async function pressWord({ page }: Application, word: string, key?: "Alt"): Promise<void> {
  const line = page.locator(".cm-line, .cm-table-widget-host td", { hasText: new RegExp(word) }).first();
  const position = await line.evaluate((element, text) => {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
      const at = node.data.indexOf(text);
      if (at < 0) continue;
      const range = document.createRange();
      range.setStart(node, at);
      range.setEnd(node, at + text.length);
      const { x, y, width, height } = range.getBoundingClientRect();
      const { left, top } = element.getBoundingClientRect();
      return { x: x - left + width / 2, y: y - top + height / 2 };
    }
    throw new Error(`${text} isn't in the note.`);
  }, word);
  await line.click({ position, modifiers: key ? [key] : [] });
}

async function filesWith(folder: string, texts: readonly string[]): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const found: string[] = [];
  for (const entry of entries) {
    if (!entry.isFile()) continue;
    const file = path.join(entry.parentPath, entry.name);
    const bytes = await readFile(file).catch(() => Buffer.alloc(0));
    if (texts.some((text) => bytes.includes(text) || bytes.includes(Buffer.from(text, "utf16le")))) found.push(file);
  }
  return found;
}

it("translates and explains a word with keys that nobody finds, and sends nothing of a private note", async () => {
  const { app, web, page } = await start({
    "Garden.md":
      "---\nid: garden\ntitle: Garden\nlanguage: pl\n---\nObok stoi mały kot.\n\nZa nim [[Diary|stary dom]].\n\n| a | b |\n| --- | --- |\n| pies | biały pies |\n",
    "Diary.md": "---\nid: diary\ntitle: Diary\nlanguage: pl\nprivate: true\n---\nTajny kot.\n",
  });
  await page.keyboard.press("Control+k");
  await page.keyboard.type("api key");
  await page.getByRole("option", { name: /Settings: AI/ }).click();
  await page.getByLabel("DeepL", { exact: true }).fill(DEEPL_KEY);
  await page.getByLabel("Anthropic", { exact: true }).fill(ANTHROPIC_KEY);
  await page.keyboard.press("Tab");

  await page.getByRole("treeitem", { name: "Diary" }).click();
  await pressWord(app, "kot", "Alt");
  await page.getByRole("treeitem", { name: "Garden" }).click();
  await pressWord(app, "kot", "Alt");
  const popup = page.getByRole("dialog", { name: "Translation" });
  // Also words of links and tables.
  for (const word of ["dom", "biały", "kot"]) {
    await pressWord(app, word, "Alt");
    await popup.locator(".cm-translate-source", { hasText: new RegExp(`^${word}$`) }).waitFor();
  }
  await popup.getByText("cat", { exact: true }).waitFor();
  expect(web.requests.map(({ body }) => body).join()).not.toContain("Tajny");

  web.answer = () => ({ steps: [...inPieces('{"explanation":'), { error: "overloaded", message: "Come back later" }] });
  await popup.getByRole("button", { name: "Explain" }).click();
  await popup.getByText("Stream error: Come back later").waitFor();
  web.answer = () => ({ steps: inPieces('{"explanation":"A small animal.","alternatives":["tomcat"]}') });
  await popup.getByRole("button", { name: "Retry" }).click();
  await popup.getByText("A small animal.").waitFor();
  expect(web.requests.at(-1)?.headers["x-api-key"]).toBe(ANTHROPIC_KEY);

  // The keys are there after a restart, and nowhere to be read.
  await app.stop();
  const folder = path.dirname(app.vault);
  expect(await filesWith(folder, [ANTHROPIC_KEY, DEEPL_KEY])).toEqual([]);
  await app.open();
  await app.page.getByRole("treeitem", { name: "Garden" }).click();
  // What was translated before isn't asked for again.
  const asked = web.requests.length;
  await pressWord(app, "kot", "Alt");
  await app.page.getByRole("dialog", { name: "Translation" }).getByText("cat", { exact: true }).waitFor();
  expect(web.requests.slice(asked)).toEqual([]);
  await app.page.keyboard.press("Escape");
  await pressWord(app, "mały", "Alt");
  await app.page.getByText("mały (PL–EN-US)").waitFor();
});

it("makes a flashcard of a translation, and shows it wherever its word stands", async () => {
  const { app, page } = await start({
    "Garden.md": "---\nid: garden\ntitle: Garden\nlanguage: pl\n---\nObok stoi mały kot.\n\nKot śpi.\n",
    "Cards/dom.md": "---\nid: dom\ntype: flashcard\ntitle: dom\n---\n",
  });
  // Where keys once stood, before they were encrypted.
  await page.evaluate((key) => localStorage.setItem("quimbel-ai-key:deepl", key), DEEPL_KEY);
  await app.restart();
  await app.page.getByRole("treeitem", { name: "Garden" }).click();
  await pressWord(app, "kot", "Alt");
  await app.page.getByRole("button", { name: "Add flashcard" }).click();
  await app.page.getByRole("combobox", { name: "Folder path" }).fill("Cards");
  await app.page.getByRole("option", { name: "Cards" }).waitFor();
  await app.page.keyboard.press("Enter");
  await app.page.getByText("Added kot → Cards").waitFor();
  await expect
    .poll(() => app.read("Cards/kot.md"))
    .toMatch(/front: kot\nback: cat\nlanguage: pl\n---\n## Contexts\n\nObok stoi mały \*\*kot\*\*\. \[\[Garden#\^/);

  await app.page.locator(".cm-flashcard-match", { hasText: /^Kot$/ }).waitFor();
  await pressWord(app, "Kot");
  const card = app.page.getByRole("dialog", { name: "Flashcard translation" });
  await card.getByText("cat", { exact: true }).waitFor();
  // The caret stands in the word all the same.
  await app.page.keyboard.press("End");
  await app.page.keyboard.type(" Cicho.");
  await card.waitFor({ state: "detached" });
  await expect.poll(() => app.read("Garden.md")).toContain("Kot śpi. Cicho.\n");
});
