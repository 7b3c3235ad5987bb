// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { LinkData } from "./ports";
import { renderInlineMarkdown, renderMarkdown } from "./render-markdown";

const personal = { workspaceContext: { kind: "personal" } };
/**
 * The kind "personal" matters: a "shared-workspace" would count as somebody else's text even
 * without the option, so a test that wants that has to set untrustedSharedContent itself.
 */
const plain = { dataModule: personal };

let element: HTMLElement;

// The element has to stand in the document, since focus works only on connected elements. What a
// rendering mounted is kept by element, so a new one also starts with nothing to release.
beforeEach(() => {
  element = document.createElement("main");
  document.body.append(element);
});

afterEach(() => element.remove());

it("gives every block one element, in order, with the line it comes from", () => {
  void renderMarkdown(element, "# A\n\ntext\n- b\n---\n> c\n\n```js\nd\n```\na|b\n-|-\n1|2", plain);
  expect(
    [...element.children].map((child) => [child.localName, child.getAttribute("data-markdown-source-line")]),
  ).toEqual([
    ["h1", "0"],
    ["div", "1"],
    ["p", "2"],
    ["ul", "3"],
    ["hr", "4"],
    ["blockquote", "5"],
    ["div", "6"],
    ["div", "7"],
    ["table", "10"],
  ]);
});

it("runs and loads nothing that a hostile note asks for", async () => {
  const note = [
    "<script>globalThis.hacked = 1</script> <img src=x onerror=alert(1)>",
    "[a](javascript:alert(1)) [b](data:text/html,x) [c](<javascript:x>) [[<img src=x>|<b>d</b>]]",
    "**[a](javascript:alert(1)) <img src=x>** ~~[[a|**<b>d</b>**]]~~ <javascript:alert(1)> [*<b>x</b>*](vbscript:x)",
    "|a|\n|-|\n|**<img src=x><br onclick=x>**|",
    "> [!tip] <img src=x>",
    "```<img/src=x>\n<img src=x>\n```",
    "#<img> <a href='javascript:x'>e</a>",
  ].join("\n\n");
  // An unfinished text also hands its trimmed end to the renderer as textSoFar, so the same note
  // has to hold on both ways.
  for (const isUnfinished of [false, true]) {
    await renderMarkdown(element, note, { ...plain, isUnfinished });
    // The harmless b and br are in the list as well: raw HTML must give no element whatever, not
    // just none that runs or loads.
    expect(element.querySelectorAll("img, script, a, b, br")).toHaveLength(0);
    // The markup has to stay readable as text. Without this line, a renderer that dropped the note
    // altogether would pass.
    expect(element.textContent).toContain("onerror=alert(1)");
  }
});

it("loads nothing from the web for somebody else's note, and runs no renderer of ours on it", () => {
  const custom = vi.fn();
  const note =
    "![x](https://evil.example/x.png) ![y](//evil.example/y.png) ![[../../z.png]] [p](quimbel-pdf:a) zotero://x\n```chart\n1\n```";
  const options = { ...plain, customCodeBlockRenderers: { chart: custom } };
  // The same note is drawn twice with the same renderer, first as somebody else's and then as
  // one's own. The second drawing proves that the note really would load a picture and call the
  // renderer, so the first checks can't pass by accident.
  void renderMarkdown(element, note, { ...options, untrustedSharedContent: true });
  expect(custom).not.toHaveBeenCalled();
  expect([...element.querySelectorAll("img")].every((image) => !image.getAttribute("src"))).toBe(true);
  expect(element.querySelectorAll("a, [data-filename]")).toHaveLength(0);
  void renderMarkdown(element, note, options);
  // The count covers both drawings, so the one call belongs to the second.
  expect(custom).toHaveBeenCalledOnce();
  expect(element.querySelector("img")?.getAttribute("src")).toBe("https://evil.example/x.png");
});

it("tells for each task the line it stands on, wherever it is nested", () => {
  const note = [
    "- [ ] a",
    "> [!todo] b",
    "> - [x] c",
    "<!-- quimbel:columns-start v=1 id=regionregion -->",
    "<!-- quimbel:column id=columnone1 width=1 -->",
    "- [ ] d",
    "<!-- quimbel:column id=columntwo2 width=1 -->",
    "e",
    "- [x] f",
    "<!-- quimbel:columns-end id=regionregion -->",
  ];
  void renderMarkdown(element, note.join("\n"), plain);
  const lines = [...element.querySelectorAll(".md-task-checkbox")].map((box) =>
    Number(box.getAttribute("data-md-line")),
  );
  // The numbers are used as indexes into the note, so a count that began anew inside the callout
  // or a column would pick another line. The task "d", for example, must say 5, though it comes
  // first in its column.
  expect(lines.map((line) => note[line])).toEqual(["- [ ] a", "> - [x] c", "- [ ] d", "- [x] f"]);
});

it("ends a plug-in's block that arrives after the element shows something else", async () => {
  // The promise's resolve function replaces this once mount is called, which lets the test decide
  // when the block arrives.
  let arrive = (_block: { destroy(): void }) => {};
  const destroy = vi.fn();
  const mount = vi.fn(() => new Promise<{ destroy(): void }>((resolve) => (arrive = resolve)));
  const first = renderMarkdown(element, "```quimbel-plugin\nid\n```", { ...plain, markdownBlockHost: { mount } });
  // This gives the element a new list of mounted blocks, so the first rendering is no longer
  // current. Releasing the old list can't reach a block that hasn't arrived yet; it has to be
  // destroyed on arrival.
  await renderMarkdown(element, "other", plain);
  arrive({ destroy });
  await first;
  expect(destroy).toHaveBeenCalledOnce();
});

it("renders a long note to its end, the first screens at once", async () => {
  const note = Array.from({ length: 3000 }, (_, number) => `Paragraph **${number}** with some more text to read`).join(
    "\n\n",
  );
  const whole = renderMarkdown(element, note, plain);
  // Read before any await. A one-line block counts as 60, more than its own 46 characters at most,
  // and so does the blank line after it. The limit of 20,000 is thus reached after about 167
  // paragraphs, and appendParts pauses before it draws its first block.
  const atOnce = element.querySelectorAll("p").length;
  expect(atOnce).toBeGreaterThan(100);
  expect(atOnce).toBeLessThan(3000);
  await whole;
  // Comparing the numbers in order shows a paragraph that is lost, doubled or misplaced where two
  // parts meet.
  expect([...element.querySelectorAll("strong")].map((strong) => Number(strong.textContent))).toEqual(
    Array.from({ length: 3000 }, (_, number) => number),
  );
});

it("renders a long table to its end, the first rows at once", async () => {
  const rows = Array.from({ length: 2000 }, (_, number) => `| ${number} | [[Plan]] |`);
  const whole = renderMarkdown(element, ["| a | b |", "|---|---|", ...rows].join("\n"), plain);
  // appendBlocks checks its limit only between blocks and never stops inside one, so that limit
  // alone would not cut a single block of 2000 rows.
  expect(element.querySelectorAll("tbody tr").length).toBeLessThan(2000);
  await whole;
  expect([...element.querySelectorAll("td:first-child")].map((cell) => Number(cell.textContent))).toEqual(
    rows.map((_, number) => number),
  );
});

it("formats the words of links, and keeps that once it is known where they lead", async () => {
  // The constant data is declared further down. That works because the body of a test runs only
  // after the whole module has been evaluated.
  await renderMarkdown(element, "**[[Plan|the *plan*]]** [`code` _b_](https://a.org) ***both***", { dataModule: data });
  expect(element.querySelector("strong .md-wikilink em")?.textContent).toBe("plan");
  expect(element.querySelector("a")?.innerHTML).toBe("<code>code</code> <em>b</em>");
  expect(element.querySelector("em strong")?.textContent).toBe("both");
});

it("hides anchors only where it is asked to", () => {
  renderInlineMarkdown(element, "Plan <!--mm:ab12 bg=#ff0000-->now ^anchor", { ...plain, hideBlockAnchors: true });
  // The spaces before the comment and before the anchor go too, which is why the two words join.
  expect(element.textContent).toBe("Plannow");
  renderInlineMarkdown(element, "now ^anchor", plain);
  expect(element.textContent).toBe("now ^anchor");
});

const data: LinkData = {
  ...personal,
  // The title "photo.png note" is there to be near the file name: [[photo.png]] must lead to the
  // file and not to this note.
  resolveTitle: (target) => ({ Plan: "plan", Task: "task", "photo.png note": "photo" })[target],
  resolveAssetSync: (path) =>
    path === "photo.png" ? { state: "found", path: "files/photo.png", ambiguous: false } : { state: "missing" },
  getFile: (id) => ({
    id,
    type: id === "task" ? "task" : "note",
    title: `Title of ${id}`,
    status: "todo",
  }),
  resolveWikilinkTarget: async (target) => {
    const lost = { kind: "lost", stable: false } as const;
    if (target.target === "Task") return { kind: "note", noteId: "task" };
    if (target.target !== "Plan") return { ...lost, reason: "note" };
    if (target.heading === "Gone") return { ...lost, reason: "heading" };
    if (!target.heading) return { kind: "note", noteId: "plan" };
    return { kind: "heading", noteId: "plan", heading: target.heading, text: "All", lineStart: 3, lineEnd: 5 };
  },
};

it("shows a picture that is a link, and its name where pictures of the web aren't loaded", () => {
  const note =
    "[![Tea](https://a.org/tea.png)](https://a.org) [![Mint](mint.png)](https://b.org) [![a] b](https://c.org)";
  // A function, because it has to read the element again after the second rendering. The attribute
  // is null where a picture has no source.
  const shown = () =>
    [...element.querySelectorAll("a")].map((link) => {
      const image = link.querySelector("img");
      return [link.getAttribute("href"), image ? [image.alt, image.getAttribute("src")] : link.textContent];
    });
  void renderMarkdown(element, note, plain);
  // Mint keeps its picture without a source, as this data module finds no files. In the third link
  // no address follows "![a]", so it isn't a picture and stays as written.
  expect(shown()).toEqual([
    ["https://a.org", ["Tea", "https://a.org/tea.png"]],
    ["https://b.org", ["Mint", null]],
    ["https://c.org", "![a] b"],
  ]);
  expect(element.querySelector<HTMLElement>("a [data-filename]")?.dataset.filename).toBe("mint.png");
  void renderMarkdown(element, note, { ...plain, remoteImages: false });
  expect(shown().slice(0, 2)).toEqual([
    ["https://a.org", "Tea"],
    ["https://b.org", ["Mint", null]],
  ]);
});

it("shows where links lead, and what became of those that lead nowhere", async () => {
  const options = { dataModule: data, sourceNoteId: "source" };
  await renderMarkdown(element, "[[Plan#Soon]] [[Plan#Gone]] [[Nobody]] [[photo.png]] [[Task]] [kind](g)", options);
  const [soon, gone, nobody, photo, task, lost] = element.querySelectorAll<HTMLElement>(".md-wikilink");
  expect(soon?.dataset).toMatchObject({ wikilinkNoteId: "plan", wikilinkLineStart: "3", wikilinkPreview: "All" });
  expect(gone?.title).toBe("The heading isn't there any more");
  expect(gone?.textContent).toBe("Gone Reconnect");
  expect(nobody?.dataset["wikilinkBrokenReason"]).toBe("note");
  // resolveWikilinkTarget would call this target lost, so the file found by resolveAssetSync has
  // to win.
  expect(photo?.dataset).toMatchObject({ linkKind: "asset", linkState: "ok" });
  expect(task?.querySelector("input")?.getAttribute("aria-label")).toBe("Mark task complete");
  expect([lost?.textContent, lost?.dataset["lostPath"]]).toEqual(["kind", "g"]);

  const reconnect = vi.fn();
  element.addEventListener("wikilinkReconnect", (event) => reconnect((event as CustomEvent).detail));
  // The detail may hold more than this; objectContaining compares only these fields.
  const detail = { target: "Plan#Gone", reason: "heading", sourceNoteId: "source" };
  // By the pointer, and by a key.
  for (const type of ["mousedown", "click"]) {
    gone?.querySelector("button")?.dispatchEvent(new MouseEvent(type, { bubbles: true }));
    expect(reconnect).toHaveBeenLastCalledWith(expect.objectContaining(detail));
  }
  // One report for each of the two events, so neither is told twice.
  expect(reconnect).toHaveBeenCalledTimes(2);

  // No note holds the link, so none can be written anew.
  await renderMarkdown(element, "[[Nobody]]", { dataModule: data });
  expect(element.textContent?.trim()).toBe("Nobody");
});

it("shows a title with a slash whole, and leaves out folders", async () => {
  const ids: Readonly<Record<string, string>> = { "Tea w/o milk": "tea", "tea w/o milk": "tea", "Work/Plan": "plan" };
  const titles: Readonly<Record<string, string>> = { tea: "Tea w/o milk", plan: "Plan" };
  // Only the title from getFile tells the two slashes apart: "Tea w/o milk" is a whole title,
  // while "Work/Plan" has the title "Plan" and so loses its folder. The case stays as typed in the
  // link.
  const dataModule: LinkData = {
    ...personal,
    resolveTitle: (target) => ids[target],
    getFile: (id) => ({ id, type: "note", title: titles[id]! }),
  };
  const links = "[[Tea w/o milk]], [[tea w/o milk]], [[Tea w/o milk^mint]], [[Work/Plan]], [[Tea w/o milk|tea]]";
  await renderMarkdown(element, links, { dataModule });
  expect(element.textContent?.trim()).toBe("Tea w/o milk, tea w/o milk, Tea w/o milk ¶, Plan, tea");
});

it("lets the keyboard press links where a note is there to be used", async () => {
  const press = vi.fn();
  element.addEventListener("mousedown", press);
  await renderMarkdown(element, "[[Plan]]", { dataModule: data, interactive: true });
  const link = element.querySelector<HTMLElement>('[role="link"]')!;
  link.focus();
  expect(document.activeElement).toBe(link);
  // Enter has to reach the listener as a mousedown that bubbles, so whoever handles presses of the
  // pointer gets those of the keyboard too.
  link.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect(press).toHaveBeenCalledOnce();
});

it("completes a repeating task by one occurrence, and puts the box back when that fails", async () => {
  const completeTaskOccurrence = vi.fn(async () => {});
  const update = vi.fn(async () => {
    throw new Error("The disk is full.");
  });
  const repeat = { version: 1, enabled: true, frequency: "daily", interval: 1, start: "2026-01-01" };
  const note = { id: "task", type: "task", title: "Task", status: "todo", repeat: repeat as object | null };
  // get hands out the note object itself, so a later change to its repeat is what the next tick
  // reads.
  const dataModule = { ...data, get: async () => note, completeTaskOccurrence, update };
  void renderMarkdown(element, "[[Task]]", { dataModule, resolveWikilinks: false });
  const box = element.querySelector<HTMLInputElement>(".task-link-toggle")!;
  box.click();
  await vi.waitFor(() => expect(box.disabled).toBe(false));
  expect(completeTaskOccurrence).toHaveBeenCalledWith("task", { source: "manual", origin: "manual" });

  // Without a repeat the tick goes through update, which throws. tickLinkedTask turns that into a
  // toast and null, and null puts back the state from before the click.
  note.repeat = null;
  box.click();
  await vi.waitFor(() => expect(box.disabled).toBe(false));
  expect(update).toHaveBeenCalled();
  expect(box.checked).toBe(false);
  expect(document.querySelector(".quimbel-toast")?.textContent).toContain("The task could not be ticked.");
});

it("shows one box where a task of a list is a link to a task note, and two where there is more to do", async () => {
  const dataModule = { ...data, getFile: () => ({ id: "task", type: "task", title: "Task", status: "todo" }) };
  await renderMarkdown(element, "- [ ] [[Task]]\n- [ ] [[Task]], then rest", { dataModule });
  const tasks = [...element.querySelectorAll(".md-task")];
  // The box of the list gives way only if the item's trimmed text equals that of the link. In the
  // second item ", then rest" makes them differ.
  expect(tasks.map(({ classList }) => classList.contains("md-task--linked"))).toEqual([true, false]);
});

it("finishes a text whose place comes into the page later, as that of a dialog does", async () => {
  // Never added to the page. Whether a rendering is current depends on the element's entry in
  // mounted and not on the document, so it goes on to the end here.
  const apart = document.createElement("div");
  const data: LinkData = {
    ...personal,
    resolveAssetPath: async (name) => name,
    getAssetUrl: async (path) => `/${path}`,
    resolveWikilinkTarget: async () => ({ kind: "lost", reason: "note", stable: true }),
  };
  await renderMarkdown(apart, "![[a.png]] [[b]]\n```mermaid\nno diagram\n```", { dataModule: data });
  expect(apart.querySelector("img")?.getAttribute("src")).toBe("/a.png");
  expect(apart.querySelector(".md-wikilink--broken")).not.toBeNull();
  expect(apart.querySelector("code")?.textContent).toContain("no diagram");
});
