/*
 * Types into many kinds of places in a note while files change on disk, then asks whether all the
 * words have arrived in their order. Places describe their files with a mark where the words go;
 * the vault gets them without it, the expected texts get the typed words in its stead. A change is
 * made both to the expected text and to what is on disk at that moment. Typing goes on until the
 * change shows, so the two kinds of writing overlap. Two further tests take places from the same
 * list by name: one deletes the place, one lets a second computer write.
 */
import { readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { buildColumnsRegionText } from "../../ui/note/structure/column-edits";
import { Application } from "./application";
import { startTwoComputers } from "./sync-server";

/** Stands where the words go that somebody types. */
const HAND = "§";

/**
 * The mark can stand in the text, the header or one of the files, and also in two of them: a
 * heading that is typed into is marked in the embed's link as well, since that link has to follow
 * it. A place that is checked by what stands behind needs no mark.
 */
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
  /** What stands before the words, where their file has a form or gets a name of its own and isn't compared as a whole. */
  readonly behind?: string;
}

/**
 * The function make is given two texts that differ: the expected one, with the mark, and the one
 * on disk, with the words saved so far. What it looks for must therefore be found in both,
 * whatever has been typed. Changes run in the order of their list, and a later one may look for
 * what an earlier one wrote.
 */
interface Change {
  readonly name: string;
  readonly file: string;
  readonly make: (text: string) => string;
  /** Another name for the file. */
  readonly renamed?: string;
  /** Shows in the window once the change has arrived there. */
  readonly sign: string | RegExp;
  /** The file is gone for a moment, as some programs save. */
  readonly deletes?: true;
}

const note = (id: string, body: string) => `---\nid: ${id}\n---\n${body}`;

/**
 * Text is matched as a whole, so it has to be what the element holds before anything is typed. Of
 * several equal ones the last is taken, which is what picks the second of two equal embeds or
 * tables. The click may land in the middle of the words; End brings the caret behind them.
 */
const clickEnd = (text: string) => async (page: Page) => {
  await page.getByText(text, { exact: true }).last().click();
  await page.keyboard.press("End");
};

const OTHER = note("other", `Opening\n\n# Clothes\n\nsocks${HAND}\n\n# Papers\n\nPassport\n`);

/** Words come in right before those behind which somebody types. */
const inside = (word: string, file = "Plan.md"): Change => ({
  name: "words come into the same paragraph",
  file,
  // Just the first occurrence is changed. On disk "socks w1 w2" becomes "good old socks w1 w2",
  // while the expected "socks§" becomes "good old socks§".
  make: (text) => text.replace(word, `good old ${word}`),
  sign: new RegExp(`good old ${word}`),
});

const DELETED_AND_WRITTEN: Change = {
  name: "the embedded note is deleted and written again",
  file: "Other.md",
  // The new text is made from what was read before the file is removed. Words typed while it is
  // gone aren't in it, and have to come from the application.
  make: (text) => text.replace("# Clothes\n\n", "# Clothes\n\nhat\n\n"),
  sign: "hat",
  deletes: true,
};

/** The note goes on by the title in its header, with a mark that the file's name is another. */
const RENAMED: Change = {
  name: "the file gets another name",
  file: "Plan.md",
  make: (text) => text,
  renamed: "Scheme.md",
  sign: "≠",
};

/**
 * The order counts: the heading is renamed first, so for a while the embed names a section that
 * the other file no longer has, and typing goes on through that. The last change lets the embed
 * follow.
 */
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
    // Looks for the paragraph that the change before put in. With no blank line after it, "Tight"
    // stands directly on the place: "Tight", a line break, "words".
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

/**
 * The note holds just the id of this block; the query and its columns stand in "Plan.blocks.json".
 * "Pack.md" has the type that the query asks for and so becomes its row.
 */
const LIST = {
  id: "list",
  type: "search-widget",
  props: {
    query: "type:task",
    activeView: "v1",
    views: [{ id: "v1", name: "All", type: "table", columns: [{ key: "title" }, { key: "Remark" }] }],
  },
};

const BOARD = { "Board.md": "---\nid: board\ntype: canvas\n---\n" };

/**
 * Built from the local day, not from UTC, which can be another day around midnight. Months count
 * from 0, so March is 2 + 1 = 3 and padded to "03".
 */
const today = () => {
  const day = new Date();
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map((part) => `${part}`.padStart(2, "0")).join("-");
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
      RENAMED,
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
    // The section shows twice, in the embed and below it as itself. The helper clickEnd would take
    // the last, so the search is limited to the embed.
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
    // The properties may be closed or not yet there. The button is pressed only on a look that
    // doesn't find the field, and looking goes on until it is visible.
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
      ...BOARD,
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
      ...BOARD,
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
        // "Some words w1 ^words" becomes "New above", a blank line and "Some good words w1
        // ^words": the id stays with its paragraph while that moves down.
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
  {
    name: "a day of the journal",
    text: `words${HAND}`,
    header: `type: journal\ndate: ${today()}`,
    enter: async (page) => {
      await page.getByRole("textbox", { name: "Note text" }).waitFor();
      await page.keyboard.press("Alt+d");
      await page.locator(".feed-entry").getByText("words", { exact: true }).click();
      await page.locator(".feed-entry .cm-content:focus").waitFor();
      await clickEnd("words")(page);
    },
    changes: [...AROUND, inside("words")],
  },
  {
    name: "the title of a note",
    text: "words",
    enter: (page) => page.getByRole("textbox", { name: "Filename header" }).press("End"),
    leave: (page) => page.keyboard.press("Enter"),
    changes: [...AROUND, RENAMED],
    behind: "title: Plan",
  },
  {
    name: "a title in a live search",
    text: '```quimbel-search\n{"id":"list"}\n```',
    files: {
      "Plan.blocks.json": JSON.stringify({ version: 1, blocks: { list: LIST } }),
      "Pack.md": "---\nid: pack\ntitle: Pack\ntype: task\n---\nAll\n",
    },
    enter: async (page) => {
      await page.locator('.quimbel-search-data-row [data-col-key="title"]').first().press("Enter");
      await page.getByRole("textbox", { name: "Title", exact: true }).press("End");
    },
    leave: (page) => page.keyboard.press("Enter"),
    changes: [...AROUND, { ...RENAMED, file: "Pack.md" }],
    behind: "title: Pack",
  },
  {
    name: "a text in a drawing",
    text: "words",
    files: {
      "Sketch.md": "---\nid: sketch\ntitle: Sketch\ntype: drawing\n---\n",
      "Sketch.excalidraw": JSON.stringify({ type: "excalidraw", version: 2, elements: [], appState: {} }),
    },
    open: "Sketch",
    // The key 8 picks the text tool, and a click on the canvas opens a field for it. "Some text"
    // is typed first, to have something fixed that the numbered words stand behind.
    enter: async (page) => {
      const canvas = page.locator(".excalidraw__canvas.interactive");
      await canvas.waitFor();
      await page.locator(".excalidraw").first().press("8");
      await canvas.click({ position: { x: 300, y: 300 } });
      await page.locator(".excalidraw-wysiwyg").waitFor();
      await page.keyboard.type("Some text");
    },
    leave: (page) => page.keyboard.press("Escape"),
    changes: [{ ...RENAMED, file: "Sketch.md" }],
    behind: "Some text",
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

/** The files in which something stands. */
async function filesWith({ vault }: Application, text: string): Promise<string[]> {
  // Leaves out what lies in a top folder whose name begins with a dot, and names without an
  // extension, as folders mostly have: ".cache/Plan.md" goes, "inbox/Plan.md" stays.
  const names = (await readdir(vault, { recursive: true })).filter((name) => /(?<!^\..*)\.\w+$/.test(name));
  // A file can be renamed or removed between the listing and the reading. It then counts as empty.
  const texts = await Promise.all(names.map((name) => readFile(path.join(vault, name), "utf8").catch(() => "")));
  return names.filter((_, index) => texts[index]!.includes(text));
}

it.each(PLACES)(
  "keeps each word that is typed without a pause into $name while another program writes around it",
  async ({ text, header, files = {}, open = "Plan", enter, leave, changes = AROUND, behind }) => {
    // The state that is expected in the end, still with its marks. It goes through the same
    // changes and renamings as the files, while the application starts with a copy without marks.
    const stored: Record<string, string> = {
      "Plan.md": note(`plan\ntitle: Plan${header ? `\n${header}` : ""}`, `# Days\n\nFirst\n\n${text}\n\nLast\n`),
      ...files,
    };
    const without = Object.entries(stored).map(([file, content]) => [file, content.replaceAll(HAND, "")]);
    const application = await Application.visit(Object.fromEntries(without));
    const { page } = application;
    await page.getByRole("treeitem", { name: open }).first().click();
    await enter(page);

    // The numbers make each word unlike the others, so a lost, doubled or swapped one shows. The
    // count also tells in a failure's message from which word on a change was made.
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
    for (const { name, file, make, renamed, sign, deletes } of changes) {
      await type(3);
      events.push(`from w${count} on ${name}`);
      stored[file] = make(stored[file]!);
      // Starts from the file on disk, not from what was typed: it may lack the latest words, and
      // writing it back must not cost them.
      const changed = make((await application.read(file))!);
      if (deletes) {
        await rm(path.join(application.vault, file));
        // Typing goes on while the file is gone, until the window has noticed it. Writing it back
        // earlier could let the deletion pass unseen.
        while (!(await page.getByText(/was deleted/).isVisible())) await type(1);
      }
      if (renamed) {
        await rename(path.join(application.vault, file), path.join(application.vault, renamed));
        // The final comparison goes through these names, so the expected text has to move along.
        stored[renamed] = stored[file]!;
        delete stored[file];
      } else await writeFile(path.join(application.vault, file), changed);
      const shown = (renamed ? page.locator(".fp-file-mark") : page.getByText(sign, { exact: true }))
        .filter({ visible: true })
        .first();
      while (!(await shown.isVisible())) await type(1);
      await type(4);
    }
    await leave?.(page);
    // Nothing says that the note was deleted, or can't be saved.
    expect((await page.getByRole("alert").allInnerTexts()).join("")).toBe("");
    // Titles and drawings are looked for in all files, as one string. Exactly one may hold it:
    // none means lost words, two a copy left behind under another name.
    if (behind) {
      const found = () => filesWith(application, behind + typed);
      await expect.poll(found, { message: events.join(", ") }).toHaveLength(1);
      return;
    }
    // The helper read evens out blanks and rows of hyphens only in what comes from disk. Expected
    // texts must therefore be written with single blanks and three hyphens, or they can't match.
    for (const [file, content] of Object.entries(stored)) {
      await expect
        .poll(() => read(application, file), { message: `${file}: ${events.join(", ")}` })
        .toBe(withoutDates(content).replaceAll(HAND, typed));
    }
  },
);

it.each([
  ["a table", "Pack"],
  ["an embedded section", "socks"],
])("has each letter that was typed into %s as another program deletes that", async (name, before) => {
  const { text, files = {}, enter } = PLACES.find((place) => place.name === name)!;
  const body = `First\n\n${text}\n\nLast\n`.replace(HAND, "");
  const without = Object.entries(files).map(([file, content]) => [file, content.replace(HAND, "")]);
  const application = await Application.visit({
    "Plan.md": note("plan\ntitle: Plan", body),
    ...Object.fromEntries(without),
  });
  const { page } = application;
  await page.getByRole("treeitem", { name: "Plan" }).first().click();
  await enter(page);
  let typed = "";
  // No blanks, so that the typed text stays one run of letters for the patterns below, as in
  // "Packwordword".
  const type = async () => {
    typed += "word";
    await page.keyboard.type("word");
  };
  await type();
  await writeFile(path.join(application.vault, "Plan.md"), note("plan\ntitle: Plan", "First\n\nLast\n"));
  const message = page.locator(".quimbel-toast", { hasText: "is gone from this note" });
  while (!(await message.isVisible())) await type();
  await type();
  // Waits for the first word that has been saved outside the place. In the table a line ends with
  // a bar, so it can't match too early.
  await expect.poll(() => application.read("Plan.md")).toMatch(/word$/m);
  const copy = message.getByRole("button", { name: "Copy text" });
  if (await copy.isVisible()) await copy.click();
  // Without the button the words are looked for in the section's own file; the table has no such
  // file, so it has to offer the button.
  const own = (await copy.isVisible())
    ? await page.evaluate(() => navigator.clipboard.readText())
    : /^socks.*$/m.exec((await application.read("Other.md"))!)![0];
  const further = /^\w*word$/m.exec((await application.read("Plan.md"))!)![0];
  // With three words it could be "Packword" + "wordword" against "Pack" + "wordwordword": the cut
  // may fall elsewhere, but nothing may be missing or double.
  expect(own + further).toBe(before + typed);
});

/** Places of one note, each with the file and the word before those that are typed. */
const SHARED_PLACES = [
  ["a table", "Plan.md", "Pack"],
  ["an embedded block", "Other.md", "socks"],
  ["a list", "Plan.md", "words"],
  ["the label of a map", "Plan.md", "Sea"],
] as const;

it("keeps each word that is typed without a pause while another device writes around it", async () => {
  const places = SHARED_PLACES.map(([name]) => PLACES.find((place) => place.name === name)!);
  // Marks get the place's number, "§0" to "§3", since one note holds several and each takes
  // different words. The embedded block is index 1 and has its mark in the other file.
  const texts = places.map(({ text }, index) => text.replace(HAND, `${HAND}${index}`));
  const other = places[1]!.files!["Other.md"]!.replace(HAND, `${HAND}1`);
  const stored: Record<string, string> = {
    "Plan.md": note("plan\ntitle: Plan", `# Days\n\nFirst\n\n${texts.join("\n\n")}\n\nLast\n`),
    "Other.md": other.replace("id: other\n", "id: other\ntitle: Other\n"),
  };
  const without = Object.entries(stored).map(([file, content]) => [file, content.replace(/§\d/g, "")]);
  const { laptop, desk } = await startTwoComputers(Object.fromEntries(without));
  const { page } = laptop;
  await page.getByRole("treeitem", { name: "Plan" }).first().click();
  let count = 0;
  // One place after the other in the same open note. The map has to come last: its way in changes
  // the note's view, and the places before it are looked for in the text.
  for (const [index, [, file, word]] of SHARED_PLACES.entries()) {
    await places[index]!.enter(page);
    let typed = "";
    const type = async (words: number) => {
      for (let more = words; more > 0; more -= 1) {
        count += 1;
        typed += ` w${count}`;
        await page.keyboard.type(` w${count}`);
      }
    };
    for (const change of ["very", "good", "old"]) {
      await type(3);
      const make = (text: string) => text.replace(word, `${change} ${word}`);
      // The words pile up before the same one: "Pack", "very Pack", "very good Pack", "very good
      // old Pack".
      stored[file] = make(stored[file]!);
      await writeFile(path.join(desk.vault, file), make((await desk.read(file))!));
      const shown = page
        .getByText(new RegExp(`${change} ${word}`))
        .filter({ visible: true })
        .first();
      while (!(await shown.isVisible())) await type(1);
    }
    await type(3);
    // Puts the words in for this place's mark before the next one begins, as the typed text starts
    // empty there.
    for (const name of Object.keys(stored)) stored[name] = stored[name]!.replace(`${HAND}${index}`, typed);
  }
  for (const [file, content] of Object.entries(stored)) {
    for (const computer of [laptop, desk]) {
      await expect.poll(() => read(computer, file), { message: file }).toBe(withoutDates(content));
    }
  }
});
