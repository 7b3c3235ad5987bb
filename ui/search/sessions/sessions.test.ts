/*
 * Tests sessions against a fresh vault of three task notes: reading by pages, refreshing after
 * changes, and ending when the workspace changes or too many are open. Sessions left open by one
 * test stay in the module's set during the next.
 */
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { noteText, openTestVault, type TestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { SESSION_MAX_COUNT } from "./limits";
import { createSearchSession, type SearchSession, type SearchSessionOptions } from "./search-session";

let vault: TestVault;
beforeEach(async () => {
  const task = (id: string, header: string) => noteText(id, id.toUpperCase(), "", `type: task\n${header}\n`);
  // Only a and c are still to do, so changing b later adds a row to that search.
  vault = await openTestVault({
    "A.md": task("a", "status: todo\ntags: [home, work]"),
    "B.md": task("b", "status: done\ntags: [work]"),
    "C.md": task("c", "status: todo"),
  });
});

/**
 * The scope names this test's vault, so no data layer has to be installed as the active one.
 */
const openSession = (query: string, options: SearchSessionOptions = {}) =>
  createSearchSession(query, { workspaceScope: { dataLayer: vault.data }, ...options });

const ids = ({ results }: SearchSession["firstPage"]) => results.map(({ id }) => id);

it("reads a result in pages, each cursor once, until it changes", async () => {
  const session = await openSession("type:task", { pageSize: 2, reactive: false });
  const { firstPage } = session;
  expect([ids(firstPage), firstPage.total]).toEqual([["a", "b"], 3]);
  const last = await session.loadAfter(firstPage.cursor!);
  expect([ids(last), last.cursor]).toEqual([["c"], null]);
  // The first use removed the cursor, so the second fails although the result is unchanged.
  await expect(session.loadAfter(firstPage.cursor!)).rejects.toMatchObject({ code: "cursor-invalid" });
  const refreshed = await session.refresh();
  expect([refreshed.generation, session.firstPage]).toEqual([2, refreshed]);
  expect(ids(await session.loadAfter(refreshed.cursor!))).toEqual(["c"]);
  // Another vault is opened.
  installActiveDataLayer((await openTestVault({})).data);
  // The active data layer is shared by the module and would otherwise outlast this test.
  onTestFinished(() => installActiveDataLayer(null));
  await expect(session.refresh()).rejects.toMatchObject({ code: "session-destroyed" });
});

it("searches again when the vault changes", async () => {
  const session = await openSession("status:todo");
  const seen: string[][] = [];
  session.onChange((page) => seen.push(ids(page)));
  await vault.data.update("b", { status: "todo" });
  // The refresh runs after a delay, so the test waits. The exact match also shows that one update
  // was sent.
  await vi.waitFor(() => expect(seen).toEqual([["a", "b", "c"]]));
});

it("hears when a field changes that rows are sorted by", async () => {
  // The query doesn't mention priority and c matches before and after, so only the sort rule makes
  // this change count.
  const presentationSortRules = [{ property: "priority", direction: "asc" }];
  const session = await openSession("type:task", { presentationSortRules });
  const seen = vi.fn();
  session.onChange((page) => seen(ids(page)));
  await vault.data.update("c", { priority: "critical" });
  await vi.waitFor(() => expect(seen).toHaveBeenCalledWith(["c", "a", "b"]));
});

it("lets the oldest go when there are too many", async () => {
  const first = await openSession("type:task", { reactive: false });
  // The last of these openings at the latest finds the set full with the first session as its
  // oldest, since leftovers of earlier tests go before it.
  for (let opened = 0; opened < SESSION_MAX_COUNT; opened++) await openSession("", { reactive: false });
  await expect(first.refresh()).rejects.toMatchObject({ code: "session-destroyed" });
});
