import path from "node:path";
import { chromium, type Locator, type Page } from "playwright-core";
import { expect, it, onTestFinished } from "vitest";
import { inPieces } from "../../dev/ai-provider/replies";
import { startStandIn } from "../../dev/ai-provider/server";
import { findBrowser } from "../../host/platform/find-browser";
import { pickVault, repository } from "../driven-application";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

const FORMULAS = [
  String.raw`\vec{F} = m\vec{a}`,
  String.raw`\sqrt[3]{\frac{a}{b}} \le \widehat{ABC} \xrightarrow{x} \textcolor{red}{\boxed{y}}`,
  "10 - 4 = 6",
] as const;
const isFormula = (source: string) => (FORMULAS as readonly string[]).includes(source);
const DIAGRAMS = [
  '%%{init: {"themeVariables": {"pie1": "#ff0000", "pie2": "#00cc00"}}}%%\npie title Red = no\n  "No" : 40\n  "Yes" : 60',
  "flowchart LR\n  A[Home] --> B[Away]\n  style B fill:#f9f",
] as const;
/** What a reader shall find whole on one line. */
const FIGURES = ["12:30:45", "12,345.67", "2026-01-05"];
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAYAAACNMs+9AAAAFUlEQVR42mP8z8BQz0AEYBxVSF+FABJADveWkH6oAAAAAElFTkSuQmCC",
  "base64",
);
const TEXT = `See **Bold [[Plan]]** with \`code\`, and **$${FORMULAS[0]}$**

$$
${FORMULAS[1]}
$$

שלום $${FORMULAS[2]}$ עולם

| Time | Amount | Day | What | And more | Than has room |
|---|---|---|---|---|---|
| ${FIGURES.join(" | ")} | one<br>two | Somewhat longer words | Incomprehensibilities |

\`\`\`mermaid
${DIAGRAMS[0]}
\`\`\`

- An item
  - One within it
    \`\`\`mermaid
    ${DIAGRAMS[1].replaceAll("\n", "\n    ")}
    \`\`\`

![[p.png]]

==$x$ is marked==, and ~~$y$~~ isn't
`;

/** A part of a drawing: its name, its place and size within the whole, and its colours. */
type Part = readonly [name: string, place: readonly number[], colours: string];

interface Drawing {
  readonly parts: readonly Part[];
  readonly fontSize: string;
  readonly color: string;
}

/** Takes a formula or a diagram apart, as it lies on the page. */
function readDrawing(drawing: Element): Drawing {
  const view = drawing instanceof SVGSVGElement ? drawing.viewBox.baseVal : null;
  const whole = drawing.getBoundingClientRect();
  const { fontSize, color } = getComputedStyle(drawing.parentElement!);
  // A board may show it smaller. A formula is measured in letters.
  const shown = (drawing as HTMLElement).offsetWidth ? whole.width / (drawing as HTMLElement).offsetWidth : 1;
  const unit = view ? whole.width / view.width : Number.parseFloat(getComputedStyle(drawing).fontSize) * shown;
  const origin = view ? whole : drawing.querySelector(".katex-html > *")!.getBoundingClientRect();
  const elements = drawing.querySelectorAll(view ? "rect, path, circle, text" : ".katex-html *");
  const parts = Array.from(elements, (element): Part => {
    const { x, y, width, height } = element.getBoundingClientRect();
    const style = getComputedStyle(element);
    const place = [x - origin.x, y - origin.y, width, height].map((length) => length / unit);
    const colours = view ? `${style.fill} ${style.stroke}` : `${style.color} ${style.borderTopColor}`;
    return [`${element.localName}.${element.getAttribute("class") ?? ""}`, place, colours];
  });
  return { parts, fontSize, color };
}

/** An empty page with the libraries and their own styles. */
async function openLibraries(): Promise<Page> {
  const browser = await chromium.launch({ executablePath: findBrowser(process.env)!, chromiumSandbox: false });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const origin = "http://libraries.test";
  await page.route(`${origin}/**`, async (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === "/") return route.fulfill({ contentType: "text/html; charset=utf-8", body: "<!doctype html>" });
    await route.fulfill({ path: path.join(repository, "node_modules", pathname) });
  });
  await page.goto(origin);
  await page.addStyleTag({ url: "/katex/dist/katex.min.css" });
  for (const name of ["katex/dist/katex.min.js", "mermaid/dist/mermaid.min.js"]) {
    await page.addScriptTag({ url: `/${name}` });
  }
  return page;
}

interface Libraries {
  readonly katex: { render(source: string, element: Element, options: object): void };
  readonly mermaid: {
    initialize(config: object): void;
    render(id: string, text: string): Promise<{ readonly svg: string }>;
  };
}

/** What differs between drawings of ours and those of the libraries. */
function differences(ours: Drawing, bare: Drawing, tolerance: number, ofColours = true): string[] {
  const found = ours.parts.flatMap(([name, place, colours], index) => {
    const [otherName, otherPlace = [], otherColours] = bare.parts[index] ?? [];
    const isMoved = place.some((length, side) => !(Math.abs(length - otherPlace[side]!) <= tolerance));
    const isSame = name === otherName && !isMoved && (!ofColours || colours === otherColours);
    return isSame ? [] : `${name} at ${place}, ${colours}, for ${otherName} at ${otherPlace}, ${otherColours}`;
  });
  return ours.parts.length === bare.parts.length && ours.parts.length > 0 ? found : [...found, "other parts"];
}

it("shows formulas, diagrams, tables and pictures as they were written, wherever notes are read", async () => {
  const web = await startStandIn({ answer: () => ({ steps: inPieces(TEXT) }) });
  onTestFinished(() => web.close());
  const card = { id: "a", type: "item-card", x: 0, y: 0, width: 460, height: 1400 };
  const application = await Application.start({
    files: {
      "Page.md": `---\nid: page\ntitle: Page\ntags: [shown]\n---\n${TEXT}`,
      "Row.md": `---\nid: row\ntitle: Row\ntags: [shown]\nsum: 'Thus **$${FORMULAS[0]}$**'\n---\n`,
      "Day.md": `---\nid: day\ntype: journal\ndate: 2020-02-01\n---\n${TEXT}`,
      "Plan.md": "---\nid: plan\ntitle: Plan\n---\nSee [[Page]].\n\n![[Page]]\n",
      "p.png": PICTURE,
      "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
      "Board.canvas.json": JSON.stringify({
        version: 1,
        nodes: [{ ...card, props: { target: { kind: "meta", id: "page" }, displayMode: "preview" } }],
      }),
      ".quimbel/saved-views.json": savedViewsFile("Cards", "tag:shown", {
        type: "bento",
        options: { previewParagraphs: 12, cardProperties: ["custom:sum"] },
      }),
    },
    env: { QUIMBEL_STAND_IN: web.origin },
  });
  const { page } = application;
  const libraries = await openLibraries();
  const fontFamily = await page.evaluate(() =>
    getComputedStyle(document.documentElement).getPropertyValue("--font-ui").trim(),
  );

  const drawBare = async (source: string, like: Drawing, theme: string): Promise<Drawing> => {
    const drawing = await libraries.evaluateHandle(
      async ([text, { fontSize, color }, look, fonts, isMath]) => {
        const { katex, mermaid } = window as unknown as Libraries;
        const place = document.createElement("div");
        Object.assign(place.style, { fontSize, color, width: "800px" });
        document.body.replaceChildren(place);
        if (isMath) katex.render(text, place, { displayMode: text.includes("boxed") });
        else {
          mermaid.initialize({ startOnLoad: false, theme: look, fontFamily: fonts });
          place.innerHTML = (await mermaid.render("diagram", text)).svg;
        }
        await document.fonts.ready;
        return place.querySelector(".katex, svg")!;
      },
      [source, like, theme, fontFamily, isFormula(source)] as const,
    );
    return drawing.evaluate(readDrawing);
  };

  const compare = async (place: string, drawing: Locator, source: string, theme = "default") => {
    const differing = async () => {
      const ours = await drawing.evaluate(readDrawing);
      const bare = await drawBare(source, ours, theme);
      // At night, an author's colours in formulas are as light as it takes to read them.
      return isFormula(source) ? differences(ours, bare, 0.06, theme !== "dark") : differences(ours, bare, 3);
    };
    await expect.poll(differing, { message: `${place}: ${source}` }).toEqual([]);
  };

  /** Looks at the page's text in one of the places that show it. */
  const check = async (place: string, root: Locator, theme = "default") => {
    const diagrams = root.locator(".quimbel-mermaid > svg");
    await diagrams.nth(1).waitFor();
    // Colours of its own make the first one a picture for light pages everywhere.
    await compare(place, diagrams.first(), DIAGRAMS[0]);
    await compare(place, diagrams.nth(1), DIAGRAMS[1], theme);
    for (const [index, formula] of FORMULAS.entries()) {
      await compare(place, root.locator(".katex").nth(index), formula, theme);
    }

    for (const figure of FIGURES) {
      const lines = await root.getByText(figure, { exact: true }).evaluate((cell) => {
        const range = document.createRange();
        range.selectNodeContents(cell);
        return new Set(Array.from(range.getClientRects(), ({ top }) => Math.round(top))).size;
      });
      expect(lines, `${place}: ${figure}`).toBe(1);
    }
    await expect.poll(() => root.locator("td br").count(), { message: place }).toBe(1);
    const picture = root.getByAltText("p.png");
    await expect
      .poll(() => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth), { message: place })
      .toBe(10);
    await root.locator(":is(mark, .cm-highlight) .katex").waitFor();
    await root.locator(":is(del, .cm-crossed-out) .katex").waitFor();
    expect(await root.locator("strong, .cm-text-strong").first().innerText(), place).toContain("Bold");
    await root.getByRole("link", { name: "Plan" }).first().waitFor();
    expect(await root.innerText(), place).not.toMatch(/\*\*|\[\[|<br>/);
  };

  // Editors draw what is in view.
  await page.setViewportSize({ width: 1400, height: 2600 });
  await pickVault(page);
  const open = (name: string) => page.getByRole("treeitem", { name }).first().click();
  const setTheme = (theme: string) =>
    page.evaluate((name) => document.documentElement.setAttribute("data-theme", name), theme);
  await open("Page");
  const text = page.getByRole("textbox", { name: "Note text" }).first();
  await check("the editor", text);
  await setTheme("dark");
  await check("the editor at night", text, "dark");
  await setTheme("light");

  await open("Plan");
  await check("an embedded note", page.locator(".cm-transclusion").first());
  await page.locator(".cm-wikilink", { hasText: "Page" }).first().hover();
  const preview = page.getByRole("dialog", { name: "Page" });
  await preview.evaluate((dialog) => Object.assign(dialog.style, { height: "2000px", maxHeight: "none" }));
  await check("a preview", preview);

  await page.keyboard.press("Alt+j");
  await check("the journal", page.locator('.feed-entry[data-date="2020-02-01"]'));
  await open("Board");
  await check("a board", page.locator(".react-flow__node"));
  await open("Cards");
  await check("a card", page.locator(".quimbel-search-card", { hasText: "Amount" }));
  await compare("a value", page.locator(".quimbel-search-card", { hasText: "Thus" }).locator(".katex"), FORMULAS[0]);

  await open("Plan");
  await page.keyboard.press("Control+Shift+L");
  const ask = async () => {
    await page.getByRole("textbox", { name: "Message" }).fill("Show me");
    await page.keyboard.press("Enter");
  };
  await ask();
  const refusal = page.getByText("No API key configured for Anthropic.");
  await refusal.waitFor();
  await page.getByRole("button", { name: "Add a key" }).click();
  await page.getByLabel("Anthropic", { exact: true }).fill("any");
  await page.getByRole("tab", { name: "AI — Plan" }).click();
  await refusal.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Send" }).waitFor();
  await ask();
  await check("an answer", page.locator(".ai-answer").last());
});
