// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createTableOfContents } from "./table-of-contents";

/**
 * Lines count from 0: the two headings named Part stand on 1 and 3, and Two on 5.
 */
const body = "# One\n## Part\n### Deep\n## Part\n### Deeper\n# Two";

function open(initial: string, onMoveHeadings = vi.fn()) {
  const el = document.createElement("div");
  let content = initial;
  const onScrollTo = vi.fn();
  const contents = createTableOfContents({
    el,
    // A getter lets write swap the text first and refresh afterwards.
    getContent: () => content,
    onScrollTo,
    onFoldLevel: () => {},
    onMoveHeadings,
  });
  const rows = () => [...el.querySelectorAll<HTMLElement>(".toc-row")];
  return {
    el,
    onScrollTo,
    onMoveHeadings,
    // Rows with the same text are told apart by their place in the document, counted from 0.
    row: (text: string, at = 0) => rows().filter((row) => row.textContent === text)[at]!,
    folded: () => [...el.querySelectorAll<HTMLElement>(".toc-item--collapsed")].map((item) => item.dataset.lineStart),
    write(next: string) {
      content = next;
      contents.refresh();
    },
  };
}

it("keeps a heading folded when lines move, and tells it from its namesake", () => {
  const contents = open(body);
  contents.row("Part", 1).querySelector<HTMLElement>(".toc-chevron")!.click();
  expect(contents.folded()).toEqual(["3"]);
  contents.write(`A new line\n${body}`);
  // The line put in front moves the folded heading from 3 to 4, and the fold goes with it.
  expect(contents.folded()).toEqual(["4"]);
  contents.write(body.replace("## Part\n### Deeper", "## Renamed\n### Deeper"));
  expect(contents.folded()).toEqual([]);
});

it("folds to a level", () => {
  const contents = open(body);
  contents.el.querySelector<HTMLElement>('[data-level="2"]')!.click();
  // Both headings of level 2 have something beneath them to fold; One stays open above them.
  expect(contents.folded()).toEqual(["1", "3"]);
  // No heading is as deep as 7, so this opens everything.
  contents.el.querySelector<HTMLElement>('[data-level="7"]')!.click();
  expect(contents.folded()).toEqual([]);
});

it("goes to a pressed heading, but not after selecting several, and moves only the topmost of them", () => {
  const contents = open(body);
  const press = (row: HTMLElement, type: string) =>
    row.dispatchEvent(new MouseEvent(type, { bubbles: true, button: 0 }));
  press(contents.row("Two"), "mousedown");
  press(contents.row("Two"), "mouseup");
  press(contents.row("Two"), "click");
  expect(contents.onScrollTo).toHaveBeenCalledExactlyOnceWith(5, { kind: "heading", lineStart: 5 });

  press(contents.row("Part"), "mousedown");
  // Entering Deep with the button held selects it along with Part. The click that ends this must
  // not scroll, so the count stays at 1.
  press(contents.row("Deep"), "mouseenter");
  press(contents.row("Deep"), "mouseup");
  press(contents.row("Deep"), "click");
  expect(contents.onScrollTo).toHaveBeenCalledTimes(1);

  contents
    .row("Deep")
    .querySelector(".toc-drag-handle")!
    .dispatchEvent(new Event("dragstart", { bubbles: true }));
  // The drag began at Deep, but Deep stands beneath Part, which is selected too, so Part alone is
  // handed over and takes Deep along. This drop counts as “child”, which puts it under Two.
  contents.row("Two").dispatchEvent(new MouseEvent("drop", { bubbles: true, cancelable: true, clientX: 1 }));
  const [sources, target, position] = contents.onMoveHeadings.mock.calls[0]!;
  expect([sources.map(({ text }: { text: string }) => text), target.text, position]).toEqual([
    ["Part"],
    "Two",
    "child",
  ]);
});
