// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { noteText, openTestVault } from "../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { mount } from "./index";

it("shows more results once each, also when a note has come among the first ones meanwhile", async () => {
  const names = Array.from({ length: 60 }, (_, at) => `Note ${100 + at}`);
  const { data } = await openTestVault(
    Object.fromEntries(names.map((name) => [`${name}.md`, noteText(name, name, "", "")])),
  );
  installActiveDataLayer(data);
  onTestFinished(() => installActiveDataLayer(null));
  const container = document.body.appendChild(document.createElement("div"));
  const ctx = {
    initialParams: { searchQuery: "type:note sort:title" },
    setTitle: vi.fn(),
    onNavigate: () => () => {},
  };
  const page = mount(container, ctx as unknown as PageContext);
  onTestFinished(() => page.destroy?.());
  const titles = () => [...container.querySelectorAll(".search-result-title")].map(({ textContent }) => textContent);
  await vi.waitFor(() => expect(titles()).toHaveLength(50));
  await data.create("note", { title: "Note 001" }, "");
  container.querySelector<HTMLElement>(".search-more")!.click();
  await vi.waitFor(() => expect(titles()).toEqual(["Note 001", ...names]));
});
