import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { buildColumnsRegionText } from "../../ui/note/structure/column-edits";
import { Application } from "./application";

/** Stands where the words go that somebody types. */
const HAND = "§";

interface Place {
  readonly name: string;
  /** What stands in the note "Plan", between the lines "First" and "Last". */
  readonly text: string;
  /** Properties of the note. */
  readonly header?: string;
  /** Other files, by path. */
  readonly files?: Readonly<Record<string, string>>;
  /** Puts the caret to where the words go. */
  readonly enter: (page: Page) => Promise<void>;
  /** Leaves a field that is written as a whole. */
  readonly leave?: (page: Page) => Promise<void>;
  /** The file in which one looks at the place, if it isn't the note itself. */
  readonly open?: string;
  /** What happens meanwhile, if it isn't only what is done around the place. */
  readonly changes?: readonly Change[];
}

interface Change {
  readonly name: string;
  readonly file: string;
  readonly make: (text: string) => string;
  /** Shows in the window once the change has arrived there. */
  readonly sign: string | RegExp;
  /** The file is gone for a moment, as some programs save. */
  readonly deletes?: true;
}

const note = (id: string, body: string) => `---\nid: ${id}\n---\n${body}`;

const clickEnd = (text: string) => async (page: Page) => {
  await page.getByText(text, { exact: true }).last().click();
  await page.keyboard.press("End");
};

const OTHER = note("other", `Opening\n\n# Clothes\n\nsocks${HAND}\n\n# Papers\n\nPassport\n`);

/** Words come in right before those behind which somebody types. */
const inside = (word: string, file = "Plan.md"): Change => ({
  name: "words come into the same paragraph",
  file,
  make: (text) => text.replace(word, `good old ${word}`),
  sign: new RegExp(`good old ${word}`),
});

const DELETED_AND_WRITTEN: Change = {
  name: "the embedded note is deleted and written again",
  file: "Other.md",
  make: (text) => text.replace("# Clothes\n\n", "# Clothes\n\nhat\n\n"),
  sign: "hat",
  deletes: true,
};

const SECTION_CHANGES: readonly Change[] = [
  DELETED_AND_WRITTEN,
  {
    name: "the heading of the section gets another name",
    file: "Other.md",
    make: (text) => text.replace("# Clothes", "# Things to wear"),
    sign: "Things to wear",
  },
  {
    name: "the embed follows another name that the heading gets",
    file: "Plan.md",
    make: (text) => text.replaceAll("#Clothes", "#Things to wear"),
    sign: "Other > Things to wear",
  },
];

/** What another program does right beside the place. */
const AROUND: readonly Change[] = [
  {
    name: "a paragraph comes in right above",
    file: "Plan.md",
    make: (text) => text.replace("First\n\n", "First\n\nNew above\n\n"),
    sign: "New above",
  },
  {
    name: "a line comes in right above",
    file: "Plan.md",
    make: (text) => text.replace("New above\n\n", "New above\n\nTight\n"),
    sign: "Tight",
  },
  {
    name: "a paragraph comes in right below",
    file: "Plan.md",
    make: (text) => text.replace("\n\nLast", "\n\nNew below\n\nLast"),
    sign: "New below",
  },
  {
    name: "the heading gets another name",
    file: "Plan.md",
    make: (text) => text.replace("# Days", "# Weeks"),
    sign: "Weeks",
  },
];

const LIST = {
  id: "list",
  type: "search-widget",
  props: {
    query: "type:task",
    activeView: "v1",
    views: [{ id: "v1", name: "All", type: "table", columns: [{ key: "title" }, { key: "Remark" }] }],
  },
};

const CARD = {
  id: "card",
  type: "item-card",
  ...{ x: 0, y: 0, width: 500, height: 500 },
  props: { target: { kind: "meta", id: "plan" }, displayMode: "preview" },
};

const BLOCK_CARD = {
  ...CARD,
  type: "block-card",
  props: { target: { kind: "block", id: "plan", blockId: "words" }, mode: "block" },
};

const PLACES: readonly Place[] = [
  {
    name: "a paragraph",
    text: `words${HAND}`,
    enter: clickEnd("words"),
    changes: [
      ...AROUND,
      {
        name: "the paragraph moves",
        file: "Plan.md",
        make: (text) => text.replace(/\n\n(words[^\n]*)(.*)\n$/s, "$2\n\n$1\n").replace("First", "At first"),
        sign: "At first",
      },
    ],
  },
  {
    name: "an embedded note",
    text: "![[Other]]",
    files: { "Other.md": OTHER },
    enter: clickEnd("socks"),
    changes: [...AROUND, inside("socks", "Other.md"), DELETED_AND_WRITTEN],
  },
  {
    name: "an embedded section",
    text: "![[Other#Clothes]]",
    files: { "Other.md": OTHER },
    enter: clickEnd("socks"),
    changes: [...AROUND, inside("socks", "Other.md"), ...SECTION_CHANGES],
  },
  {
    name: "the heading of an embedded section",
    text: `![[Other#Clothes${HAND}]]`,
    files: { "Other.md": note("other", `Opening\n\n# Clothes${HAND}\n\nsocks\n\n# Papers\n\nPassport\n`) },
    enter: clickEnd("Clothes"),
  },
  {
    name: "an embedded block",
    text: "![[Other#^sock]]",
    files: { "Other.md": note("other", `Opening\n\nbig socks${HAND} ^sock\n`) },
    enter: clickEnd("big socks"),
    changes: [...AROUND, inside("socks", "Other.md")],
  },
  {
    name: "a table",
    text: `| Task | Who |\n| --- | --- |\n| Pack${HAND} | Ann |`,
    enter: clickEnd("Pack"),
    changes: [...AROUND, inside("Pack")],
  },
  {
    name: "the second of two equal embeds",
    text: "![[Other#Clothes]]\n\n![[Other#Clothes]]",
    files: { "Other.md": OTHER },
    enter: clickEnd("socks"),
  },
  {
    name: "the second of two equal tables",
    text: `| Task |\n| --- |\n| Pack |\n\n| Task |\n| --- |\n| Pack${HAND} |`,
    enter: clickEnd("Pack"),
  },
  {
    name: "an embedded section of the note itself",
    text: `![[#Clothes]]\n\n## Clothes\n\nsocks${HAND}`,
    enter: async (page) => {
      await page.locator(".cm-transclusion").getByText("socks", { exact: true }).click();
      await page.keyboard.press("End");
    },
  },
  { name: "a list", text: `- words${HAND}\n- others`, enter: clickEnd("words"), changes: [...AROUND, inside("words")] },
  { name: "a callout", text: `> [!note] Mind\n> words${HAND}`, enter: clickEnd("words") },
  {
    name: "a column",
    text: buildColumnsRegionText().replace(/(?<=\n.*\n)/, `words${HAND}\n`),
    enter: clickEnd("words"),
    changes: [...AROUND, inside("words")],
  },
  {
    name: "a property",
    text: "words",
    header: `Remark: pack${HAND}`,
    enter: async (page) => {
      const field = page.locator('[data-property-key="Remark"] .prop-field');
      await expect
        .poll(async () => {
          if (!(await field.isVisible())) await page.getByRole("button", { name: /^Properties/ }).click();
          return field.isVisible();
        })
        .toBe(true);
      await field.click();
      await page.keyboard.press("End");
    },
    leave: (page) => page.keyboard.press("Tab"),
  },
  {
    name: "a cell of a live search",
    text: '```quimbel-search\n{"id":"list"}\n```',
    files: {
      "Plan.blocks.json": JSON.stringify({ version: 1, blocks: { list: LIST } }),
      "Pack.md": `---\nid: pack\ntype: task\nRemark: pack${HAND}\n---\nAll\n`,
    },
    enter: async (page) => {
      await page.locator('[data-col-key="Remark"]', { hasText: "pack" }).click();
      await page.keyboard.press("End");
    },
    leave: (page) => page.keyboard.press("Enter"),
  },
  {
    name: "a card on a canvas",
    text: `words${HAND}`,
    files: {
      "Board.md": "---\nid: board\ntype: canvas\n---\n",
      "Board.canvas.json": JSON.stringify({ version: 1, nodes: [CARD], edges: [] }),
    },
    open: "Board",
    enter: async (page) => {
      await page.locator(".canvas-board").getByText("words", { exact: true }).dblclick();
      await page.locator(".canvas-card-editor-host .cm-content:focus").waitFor();
      await clickEnd("words")(page);
    },
  },
  {
    name: "the card of a paragraph",
    text: `Some words${HAND} ^words`,
    files: {
      "Board.md": "---\nid: board\ntype: canvas\n---\n",
      "Board.canvas.json": JSON.stringify({ version: 1, nodes: [BLOCK_CARD], edges: [] }),
    },
    open: "Board",
    enter: async (page) => {
      await page.locator(".canvas-board").getByText("Some words", { exact: true }).dblclick();
      await page.locator(".canvas-card-editor-host .cm-content:focus").waitFor();
      await clickEnd("Some words")(page);
    },
    changes: [
      {
        name: "a line comes in right above, and a word in the paragraph",
        file: "Plan.md",
        make: (text) => text.replace("Some words", "New above\n\nSome good words"),
        sign: /^Some good words/,
      },
    ],
  },
  {
    name: "the label of a map",
    text: `## Sea${HAND}`,
    enter: async (page) => {
      await page.getByRole("textbox", { name: "Note text" }).waitFor();
      await page.getByRole("button", { name: "Note view: Text" }).click();
      await page.getByRole("menuitemcheckbox", { name: "Mind map" }).click();
      await page.locator(".canvas-mindmap-heading", { hasText: "Sea" }).dblclick();
      await page.locator(".canvas-mindmap-heading [contenteditable=true]").waitFor();
      await page.keyboard.press("End");
    },
    changes: [
      {
        name: "the heading gets another beginning",
        file: "Plan.md",
        make: (text) => text.replace("## Sea", "## The Sea"),
        sign: /^The Sea/,
      },
    ],
  },
];

/** Without what the application adds to each note. */
const withoutDates = (text: string) => text.replace(/^(?:title|created|updated): .*\n/gm, "");

/** Tables are written with other blanks between their bars, and a map names the headings that were written there. */
const read = async (application: Application, file: string) =>
  withoutDates((await application.read(file)) ?? "")
    .replace(/ +/g, " ")
    .replace(/-{3,}/g, "---")
    .replace(/ <!--mm:\w+-->/g, "")
    .replace(/^(Remark: )"(.*)"$/m, "$1$2");

it.each(PLACES)(
  "keeps each word that is typed without a pause into $name while another program writes around it",
  async ({ text, header, files = {}, open = "Plan", enter, leave, changes = AROUND }) => {
    const stored: Record<string, string> = {
      "Plan.md": note(`plan\ntitle: Plan${header ? `\n${header}` : ""}`, `# Days\n\nFirst\n\n${text}\n\nLast\n`),
      ...files,
    };
    const without = Object.entries(stored).map(([file, content]) => [file, content.replaceAll(HAND, "")]);
    const application = await Application.visit(Object.fromEntries(without));
    const { page } = application;
    await page.getByRole("treeitem", { name: open }).first().click();
    await enter(page);
    page.on(
      "console",
      (m) =>
        /FOLLOW|SAME|DESTROY|LOAD/.test(m.text()) &&
        console.log("PAGE", typed.slice(-4), m.text().replace(/http[^ ]*assets./g, "")),
    );

    let typed = "";
    let count = 0;
    const type = async (words: number) => {
      for (let word = 0; word < words; word += 1) {
        count += 1;
        typed += ` w${count}`;
        await page.keyboard.type(` w${count}`);
      }
    };
    const events: string[] = [];
    for (const { name, file, make, sign, deletes } of changes) {
      await type(3);
      events.push(`from w${count} on ${name}`);
      stored[file] = make(stored[file]!);
      const changed = make((await application.read(file))!);
      if (deletes) {
        await rm(path.join(application.vault, file));
        while (!(await page.getByText(/was deleted/).isVisible())) await type(1);
      }
      await writeFile(path.join(application.vault, file), changed);
      const shown = page.getByText(sign, { exact: true }).filter({ visible: true }).first();
      while (!(await shown.isVisible())) await type(1);
      await type(4);
    }
    await leave?.(page);
    for (const [file, content] of Object.entries(stored)) {
      await expect
        .poll(() => read(application, file), { message: `${file}: ${events.join(", ")}` })
        .toBe(withoutDates(content).replaceAll(HAND, typed));
    }
  },
);
