/*
 * Runs a TasksLayout against an in-memory vault file and device text, and checks what reaches each
 * of them. openLayout builds both ports and records every change sent, every configuration shown
 * and every message told. Tests edit the configuration shown last through withView, hand it to
 * change, and wait for the file, since saving runs in the background. Opening a second layout on
 * the same file, with or without the device text, plays a reopened page or another device.
 */
import { expect, it, vi } from "vitest";
import { cloneJson } from "../../shared/json/values";
import type { SearchConfig } from "../../ui/records/search/search-config";
import { type TasksViewConfig, validateTasksViewConfig } from "../../ui/records/search/tasks-view";
import { type DefinitionStore, TasksLayout } from "./tasks-layout";

type Change = Parameters<DefinitionStore["update"]>[0];

/** A page on a vault whose file can be changed, and whose writes can be held up. */
async function openLayout(file: TasksViewConfig | null = null, device: string | null = null) {
  // `write` runs once a change is recorded and before the file is replaced, so a test can swap in
  // one that hangs or throws and the file stays as it was.
  const vault = { file, changes: [] as Change[], write: async () => {} };
  const shown: { config: SearchConfig; isLocked: boolean }[] = [];
  const told: string[] = [];
  const stored = { text: device };
  const layout = new TasksLayout({
    store: {
      read: async () => {
        if (vault.file) validateTasksViewConfig(vault.file);
        return vault.file;
      },
      async update(change) {
        // Cloned, so that the record keeps what was sent at that moment.
        vault.changes.push(cloneJson(change));
        await vault.write();
        validateTasksViewConfig(change.next);
        vault.file = change.next;
        return change.next;
      },
    },
    presentation: {
      read: () => stored.text,
      write: (text) => {
        stored.text = text;
      },
    },
    show: (config, isLocked) => shown.push({ config, isLocked }),
    tell: (message) => told.push(message),
  });
  await layout.open();
  const config = () => shown.at(-1)!.config;
  // Built on the configuration shown last, not on the one changed last, and it leaves a single
  // view.
  const withView = (change: object) => ({ ...config(), views: [{ ...config().views[0]!, ...change }] }) as SearchConfig;
  return { layout, vault, shown, told, stored, config, withView };
}

const byTitle = { sort: [{ key: "title", dir: "asc" }] };

it("shares what is arranged, and keeps widths, the shown view and applied filters on the device", async () => {
  const { layout, vault, stored, config, withView } = await openLayout();
  const columns = config().views[0]!.columns.map((column) => ({ ...column, width: 222 }));
  // Only widths differ here, and those aren't part of the definition, so change returns before it
  // saves.
  layout.change(withView({ columns }));
  await layout.refresh();
  expect(vault.changes).toEqual([]);

  const preset = { id: "p", name: "Urgent", query: "priority:high", filters: [] };
  const applied = { columns, filterQuery: "priority:high", activeFilterPresetId: "p" };
  layout.change({ ...withView({ ...applied, ...byTitle }), filterPresets: [preset], later: 1 });
  await vi.waitFor(() => expect(vault.file).not.toBeNull());
  const { activeView, views } = vault.file!;
  expect(activeView).toBeUndefined();
  expect(views[0]).toMatchObject({ ...byTitle, criteria: { query: "", filters: [] } });
  expect(JSON.stringify(vault.file)).not.toContain("222");

  const again = await openLayout(vault.file, stored.text);
  expect(again.config()).toMatchObject({ later: 1, views: [{ ...applied, ...byTitle }] });
  // Without the device text the view opens with no filter applied.
  const elsewhere = await openLayout(vault.file);
  expect(elsewhere.config().views[0]).toMatchObject({ filterQuery: "", activeFilterPresetId: null });
});

it("saves changes one after the other, each against what was sent before", async () => {
  const { layout, vault, withView } = await openLayout();
  let release = () => {};
  vault.write = () =>
    new Promise((resolve) => {
      release = resolve;
    });
  // "One" is sent at once with a null base. "Two" waits, and "Three" takes its place, so "Two" is
  // never sent.
  for (const name of ["One", "Two", "Three"]) layout.change(withView({ name }));
  expect(vault.changes).toHaveLength(1);
  // Swapped before the release, or the second save would hang too.
  vault.write = async () => {};
  release();
  await vi.waitFor(() => expect(vault.file?.views[0]?.name).toBe("Three"));
  expect(vault.changes).toHaveLength(2);
  expect(vault.changes.map(({ base }) => base?.views[0]?.name)).toEqual([undefined, "One"]);
});

it("keeps a change that couldn't be saved, and tries again with the next one or when the page closes", async () => {
  const { layout, vault, told, withView, shown } = await openLayout();
  vault.write = async () => {
    throw new Error("The disk is full.");
  };
  layout.change(withView({ name: "Mine" }));
  await vi.waitFor(() => expect(told).toHaveLength(1));
  // The unsaved change is still open, so this refresh returns without reading and nothing new is
  // shown.
  await layout.refresh();
  expect(shown).toHaveLength(1);
  vault.write = async () => {};
  layout.close();
  await vi.waitFor(() => expect(vault.file?.views[0]?.name).toBe("Mine"));
});

it("locks the layout while the vault's file can't be read", async () => {
  const { layout, vault, shown } = await openLayout({ version: 3 } as never);
  expect(shown).toMatchObject([{ isLocked: true }]);
  // No file counts as a page nobody has arranged, which can be read, so the lock goes.
  vault.file = null;
  await layout.refresh();
  expect(shown.at(-1)).toMatchObject({ isLocked: false });
});
