// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { noteText, openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { mount } from "./index";

/** The page over 60 notes. */
async function openPage(params: object) {
  // The names run from “Note 100” to “Note 159”. With three digits each, their order as text is
  // also their order as numbers, which the sorted lists below rely on.
  const names = Array.from({ length: 60 }, (_, at) => `Note ${100 + at}`);
  const { data } = await openTestVault(
    Object.fromEntries(names.map((name) => [`${name}.md`, noteText(name, name, "", "")])),
  );
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const container = document.body.appendChild(document.createElement("div"));
  const ctx = {
    initialParams: params,
    setTitle: vi.fn(),
    onNavigate: () => () => {},
  };
  const page = mount(container, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy?.());
  return { data, names, container };
}

/** The page with 50 of its notes listed. */
async function openSearch() {
  const { data, names, container } = await openPage({ searchQuery: "type:note sort:title" });
  const titles = () => [...container.querySelectorAll(".search-result-title")].map(({ textContent }) => textContent);
  // The first batch has 50 of the 60 notes, “Note 100” to “Note 149”, so ten are left to ask for.
  await vi.waitFor(() => expect(titles()).toHaveLength(50));
  return {
    data,
    names,
    container,
    titles,
    showMore: () => container.querySelector<HTMLElement>(".search-more")!.click(),
  };
}

it("shows more results once each, also when a note has come among the first ones meanwhile", async () => {
  const { data, names, titles, showMore } = await openSearch();
  // The new note sorts first and pushes the others down by one. A second batch that simply began
  // after 50 results would list “Note 149” twice and miss “Note 001”.
  await data.create("note", { title: "Note 001" }, "");
  showMore();
  await vi.waitFor(() => expect(titles()).toEqual(["Note 001", ...names]));
});

it("shows what was typed last, and nothing found before it, to whoever asks for more at once", async () => {
  const { container, titles, showMore } = await openSearch();
  // Setting the value fires no input event, so the click itself has to take up the new text.
  Object.assign(container.querySelector(".search-query-editor")!, { value: "title:15" });
  showMore();
  // Eleven titles contain 15: “Note 115” and “Note 150” to “Note 159”.
  await vi.waitFor(() => expect(titles()).toHaveLength(11));
});

it("shows no table of what was typed before the box was emptied", async () => {
  const { container } = await openPage({ searchQuery: "type:note", searchLayout: "table" });
  const editor = container.querySelector(".search-query-editor")!;
  editor.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  expect(container.textContent).toContain("Search your vault");
  // Waiting for the results module and then one timer turn gives a late table time to appear,
  // which the second check would notice.
  await import("../../ui/results/mount");
  await new Promise((resolve) => setTimeout(resolve));
  expect(container.textContent).toContain("Search your vault");
});
