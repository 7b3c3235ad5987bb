import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { Application } from "./application";

/** Stands where the words go that somebody types. */
const HAND = "§";

interface Place {
  readonly name: string;
  /** What stands in the note, between the lines "First" and "Last". */
  readonly text: string;
  /** Other files, by path. */
  readonly files?: Readonly<Record<string, string>>;
  /** Puts the caret to where the words go. */
  readonly enter: (page: Page) => Promise<void>;
  /** What happens beside the changes around the place. */
  readonly changes?: readonly Change[];
}

interface Change {
  readonly name: string;
  readonly file: string;
  readonly make: (text: string) => string;
  /** Shows in the window once the change has arrived there. */
  readonly sign: string;
  /** The file is gone for a moment, as some programs save. */
  readonly deletes?: true;
}

const note = (id: string, body: string) => `---\nid: ${id}\n---\n${body}`;

const clickEnd = (text: string) => async (page: Page) => {
  await page.getByText(text, { exact: true }).last().click();
  await page.keyboard.press("End");
};

const OTHER = note("other", `Opening\n\n# Clothes\n\nsocks${HAND}\n\n# Papers\n\nPassport\n`);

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

const PLACES: readonly Place[] = [
  {
    name: "a paragraph",
    text: `words${HAND}`,
    enter: clickEnd("words"),
    changes: [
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
    changes: [DELETED_AND_WRITTEN],
  },
  {
    name: "an embedded section",
    text: "![[Other#Clothes]]",
    files: { "Other.md": OTHER },
    enter: clickEnd("socks"),
    changes: SECTION_CHANGES,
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
    files: { "Other.md": note("other", `Opening\n\nsocks${HAND} ^sock\n`) },
    enter: clickEnd("socks"),
  },
  {
    name: "a table",
    text: `| Task | Who |\n| --- | --- |\n| Pack${HAND} | Ann |`,
    enter: clickEnd("Pack"),
  },
  {
    name: "the second of two equal embeds",
    text: "![[Other#Clothes]]\n\n![[Other#Clothes]]",
    files: { "Other.md": OTHER },
    enter: clickEnd("socks"),
  },
];

const CHANGES: readonly Change[] = [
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

const withoutHeader = (text: string) => text.replace(/^---\n.*?\n---\n/s, "");

/** Tables are written with other blanks between their bars. */
const read = async (application: Application, file: string) =>
  withoutHeader((await application.read(file)) ?? "")
    .replace(/ +/g, " ")
    .replace(/-{3,}/g, "---");

it.each(PLACES)(
  "keeps each word that is typed without a pause into $name while another program writes around it",
  async ({ text, files = {}, enter, changes = [] }) => {
    const stored: Record<string, string> = {
      "Plan.md": note("plan", `# Days\n\nFirst\n\n${text}\n\nLast\n`),
      ...files,
    };
    const without = Object.entries(stored).map(([file, content]) => [file, content.replaceAll(HAND, "")]);
    const application = await Application.visit(Object.fromEntries(without));
    const { page } = application;
    await page.getByRole("treeitem", { name: "Plan" }).first().click();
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
    for (const { name, file, make, sign, deletes } of [...CHANGES, ...changes]) {
      await type(3);
      stored[file] = make(stored[file]!);
      const changed = make((await application.read(file))!);
      if (deletes) {
        await rm(path.join(application.vault, file));
        while (!(await page.getByText(/was deleted/).isVisible())) await type(1);
      }
      await writeFile(path.join(application.vault, file), changed);
      const shown = page.getByText(sign, { exact: true }).first();
      while (!(await shown.isVisible())) await type(1);
      await type(4);
      for (const [path, content] of Object.entries(stored)) {
        await expect
          .poll(() => read(application, path), { message: `${name}: ${path}` })
          .toBe(withoutHeader(content).replaceAll(HAND, typed));
      }
    }
  },
);
