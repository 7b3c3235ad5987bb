import { describe, expect, it, vi } from "vitest";
import { readStoredBlock } from "../editor/note-editor/stored-blocks/stored-block";
import type { DataLayerInternals } from "../vault/data-layer/internals";
import { carryBlocks } from "../vault/data-layer/links/carry-text";
import type { TextCarriage } from "../vault/data-layer/operations/links";
import { openTestVault } from "../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import {
  type ExtractionDestination,
  type ExtractionPorts,
  insertExtractedText,
  parseExtractionHeadings,
  performExtraction,
} from "./extract-selection";
import { parseTaskLines } from "./lines-to-tasks";
import { createTemplates } from "./templates";

const toasts = vi.hoisted(() => [] as string[]);
vi.mock("../kit/toast", () => ({ showToast: ({ message }: { message: string }) => toasts.push(message) }));

describe("where a text goes", () => {
  const text = "intro\n# A\na\n```\n~~~\n# no heading\n```\n## B\nb\n# C\nc";
  const [a, b] = parseExtractionHeadings(text);

  it("finds the headings and their sections, but for those in code", () => {
    expect(parseExtractionHeadings(text).map(({ text: title }) => title)).toEqual(["A", "B", "C"]);
    expect(a).toMatchObject({ lineStart: 1, lineEnd: 6, sectionEnd: 8 });
    expect(parseExtractionHeadings(text.replaceAll("\n", "\r\n"))).toEqual(parseExtractionHeadings(text));
  });

  it.each([
    [a!, "top", "# A\nnew\n\na"],
    [a!, "bottom", "b\n\nnew\n# C"],
    [b!, "top", "## B\nnew\n\nb"],
    [null, "top", "new\n\nintro"],
    [null, "bottom", "c\n\nnew"],
  ] as const)("puts it at the place that was chosen", (heading, placement, expected) => {
    expect(insertExtractedText(text, "new", heading, placement)).toContain(expected);
  });

  const columns =
    "<!-- quimbel:columns-start v=1 id=r min=240 -->\n<!-- quimbel:column id=a width=1 -->\n# In\nleft\n" +
    "<!-- quimbel:column id=b width=1 -->\nright\n<!-- quimbel:columns-end id=r -->";

  it.each([
    ["before columns", 0, `# A\n${columns}\n# B`, "# A\nnew\n<!--"],
    ["in its column", 1, `# A\n${columns}\n# B`, "left\n\nnew\n<!-- quimbel:column id=b"],
    ["below a table", 0, "# A\n| a |\n|---|\n| 1 |\n\n# B", "| 1 |\n\nnew\n\n# B"],
    ["below the last table", 0, "# A\n| a |\n|---|\n| 1 |", "| 1 |\n\nnew"],
    ["below a comment with headings", 0, "# A\na\n\n<!--\n# Old\n-->\n# B", "# Old\n-->\n\nnew\n# B"],
  ])("leaves it in sight: %s", (_, index, whole, expected) => {
    const heading = parseExtractionHeadings(whole)[index]!;
    expect(insertExtractedText(whole, "new", heading, "bottom")).toContain(expected);
  });
});

describe("moving text to another note", () => {
  const block = (id: string, query: string) => ({ id, type: "search-widget", props: { query } });
  const fenced = '```quimbel-search\n{"id":"s1"}\n```';

  function setUp() {
    const bodies: Record<string, string> = { source: `${fenced}\nrest`, target: "there" };
    const blocks: Record<string, unknown> = { source: { version: 1, blocks: { s1: block("s1", "a") } } };
    const data = {
      get: async (id: string) => (id in bodies ? { id, content: bodies[id] } : null),
      applyStructuralBody: vi.fn(async (id: string, change: (body: string) => string) => {
        bodies[id] = change(bodies[id]!);
      }),
      getNoteBlocks: async (id: string) => blocks[id] ?? null,
      reviseNoteBlocks: async (id: string, revise: (stored: unknown) => unknown) => {
        blocks[id] = revise(blocks[id] ?? null) ?? blocks[id];
      },
      getFile: () => null,
      guardLost: () => null,
      carryText: async (text: string, carriage: TextCarriage) => ({
        text,
        blockIds: await carryBlocks(data as unknown as DataLayerInternals, text, carriage),
      }),
      ensureId: async (key: string) => key,
      listFiles: () => [],
    } as unknown as VaultDataLayer;
    const ports: ExtractionPorts = { data, templates: createTemplates(data as never), newNoteOptions: () => ({}) };
    const destination: ExtractionDestination = {
      kind: "existing",
      targetId: "target",
      targetTitle: "Target",
      heading: null,
      placement: "bottom",
      replaceWithLink: true,
    };
    const removeFromSource = vi.fn((replacement: string) => {
      bodies["source"] = bodies["source"]!.replace(fenced, replacement);
      return true;
    });
    const request = {
      sourceNoteId: "source",
      selectedText: fenced,
      destination,
      removeFromSource,
      sourceText: () => bodies["source"]!,
    };
    return { bodies, blocks, data, ports, request, removeFromSource };
  }

  it("takes the settings of its blocks along, and leaves a link", async () => {
    const { bodies, blocks, ports, request } = setUp();
    expect(await performExtraction(ports, request)).toEqual({ status: "extracted", targetId: "target" });
    expect(bodies).toEqual({ source: "[[Target]]\nrest", target: `there\n\n${fenced}` });
    expect(blocks["source"]).toEqual({ version: 1, blocks: {} });
    expect(blocks["target"]).toMatchObject({ blocks: { s1: { id: "s1" } } });
  });

  it("reaches a file that has no id yet", async () => {
    const { bodies, data, ports, request } = setUp();
    data.ensureId = async (key) => (key === "bare:Theirs.md" ? "target" : key);
    const destination = { ...request.destination, targetId: "bare:Theirs.md" };
    expect(await performExtraction(ports, { ...request, destination })).toMatchObject({ targetId: "target" });
    expect(bodies["target"]).toBe(`there\n\n${fenced}`);
  });

  it("finds the chosen heading again in a text that has changed since, or leaves everything as it is", async () => {
    const { bodies, ports, request } = setUp();
    const heading = parseExtractionHeadings("# A\na\n# B")[0]!;
    const underHeading = { ...request, destination: { ...request.destination, heading } };
    bodies["target"] = "# B";
    await expect(performExtraction(ports, underHeading)).rejects.toThrow("no longer");
    expect(bodies).toEqual({ source: `${fenced}\nrest`, target: "# B" });
    bodies["target"] = "```\nnew\ncode\n```\n# A\na\nmore\n# B";
    await performExtraction(ports, underHeading);
    expect(bodies["target"]).toContain(`more\n${fenced}\n# B`);
  });

  it("removes nothing before the text has arrived", async () => {
    const { ports, request, data, removeFromSource, bodies } = setUp();
    vi.mocked(data.applyStructuralBody).mockImplementation(async () => {});
    await expect(performExtraction(ports, request)).rejects.toThrow("could not be verified");
    expect(removeFromSource).not.toHaveBeenCalled();
    expect(bodies["source"]).toContain(fenced);
  });

  it("keeps both copies when the source was changed meanwhile", async () => {
    const { ports, request, blocks } = setUp();
    const result = await performExtraction(ports, { ...request, removeFromSource: () => false });
    expect(result.status).toBe("copied");
    expect(toasts.at(-1)).toContain("Both copies were kept.");
    expect(blocks["source"]).toMatchObject({ blocks: { s1: {} } });
  });

  it("refuses what would lose something, before anything is written", async () => {
    const { ports, request, blocks, data } = setUp();
    blocks["target"] = { version: 1, blocks: { s1: block("s1", "another") } };
    await expect(performExtraction(ports, request)).rejects.toThrow("conflicts with a different destination block");
    const self = { ...request.destination, targetId: "source" } as ExtractionDestination;
    await expect(performExtraction(ports, { ...request, destination: self })).rejects.toThrow(
      "Choose a different file",
    );
    expect(data.applyStructuralBody).not.toHaveBeenCalled();
  });
});

it("keeps pictures in a text that goes to another folder, by hand or by a template", async () => {
  const text = "{{title}} ![](img/p.png)";
  const { data } = await openTestVault({
    "trips/a.md": `---\nid: a\ntitle: a\ntemplate: true\n---\n${text}`,
    "trips/img/p.png": "ours",
    "img/p.png": "another",
  });
  const templates = createTemplates(data);
  const destination = { kind: "new", targetTitle: "New", replaceWithLink: true } as const;
  const request = { sourceNoteId: "a", selectedText: text, destination, removeFromSource: () => true };
  const ports = { data, templates, newNoteOptions: () => ({}) };
  const { targetId } = await performExtraction(ports, { ...request, sourceText: () => "" });
  expect((await data.get(targetId))?.content).toContain("![](../trips/img/p.png)");
  const filled = await templates.resolveAndApply({ templateId: "a", title: "Rome", folder: "" });
  expect(filled.body).toBe("Rome ![](trips/img/p.png)");
  // Notes of a vault's own types are planned first.
  const creationDraft = { templateStatus: "resolved", body: "![](img/p.png) Rome", cursorOffset: 15 };
  expect(await templates.resolveAndApply({ templateId: "a", folder: "", creationDraft })).toMatchObject({
    body: "![](trips/img/p.png) Rome",
    cursorOffset: 21,
  });
  await data.shutdown();
});

it("makes a private note of a private template, also for a view of notes that aren't private", async () => {
  const { data } = await openTestVault({ "t.md": "---\nid: t\ntitle: t\ntemplate: true\nprivate: true\n---\nMine" });
  const templates = createTemplates(data);
  const asked = { templateId: "t", folder: "" };
  const creationDraft = { templateStatus: "resolved", body: "Mine", fields: { private: false } };
  const made = [{ creationDraft }, { existingFields: { private: false } }];
  for (const way of made) expect((await templates.resolveAndApply({ ...asked, ...way })).fields["private"]).toBe(true);
  await data.shutdown();
});

it("makes a private note of private words, and lets undo bring a live block back with its settings", async () => {
  const selectedText = '```quimbel-search\n{"id":"s1"}\n```';
  const { data, text } = await openTestVault({
    "a.md": `---\nid: a\ntitle: a\nprivate: true\n---\n${selectedText}`,
    "a.blocks.json": '{"version":1,"blocks":{"s1":{"id":"s1","type":"search-widget","props":{"query":"mine"}}}}',
  });
  await readStoredBlock(data, "a", "s1", true);
  const destination = { kind: "new", targetTitle: "New", replaceWithLink: true } as const;
  const request = { sourceNoteId: "a", selectedText, destination, removeFromSource: () => true, sourceText: () => "" };
  const ports = { data, templates: createTemplates(data), newNoteOptions: () => ({}) };
  const { targetId } = await performExtraction(ports, request);
  expect(data.getFile(targetId)?.private).toBe(true);
  expect(await text("a.blocks.json")).not.toContain("mine");
  expect(await readStoredBlock(data, "a", "s1", true)).toMatchObject({ props: { query: "mine" } });
  await data.shutdown();
});

it("finds the lines that can be tasks", () => {
  const text = `- [x] Call @ann about #work/plan.
  2) a: b/c #.
plain
# heading
> quote
[[Link]]

\`\`\`
code
~~~
\`\`\`
* [[Link]] and [more](a/b.md#c)
- "Why": see https://a.test/b?c
- "Why": *because*?
- Milk <!--^=k3jx81ab-->
- Beer :]`;
  expect(parseTaskLines(text)).toEqual([
    { index: 0, prefix: "- ", title: "Call about", tags: ["@ann", "work/plan"], done: true },
    { index: 1, prefix: "  2) ", title: "a: b/c #", tags: [], done: false },
    { index: 2, prefix: "", title: "plain", tags: [], done: false },
    { index: 11, prefix: "* ", title: "Link and more", tags: [], done: false, text: "[[Link]] and [more](a/b.md#c)" },
    { index: 12, prefix: "- ", title: '"Why": see https://a.test/b?c', tags: [], done: false },
    { index: 13, prefix: "- ", title: '"Why": because?', tags: [], done: false },
    { index: 14, prefix: "- ", title: "Milk", tags: [], done: false, anchor: " <!--^=k3jx81ab-->" },
    { index: 15, prefix: "- ", title: "Beer :", tags: [], done: false, text: "Beer :]" },
  ]);
});
