// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { vaultWith } from "../../editor/kit/test-editor";
import { workspaceActions } from "../../records/workspace/page-context";
import type {
  ReferenceOccurrence,
  ReferenceQueryResult,
  ReferenceQueryRow,
  ReferenceStatus,
} from "../../vault/references/records";
import { openReferenceSource } from "./open-reference-source";
import type { ReferencesPanelPorts } from "./ports";
import { createFileReferencesPanel, type FileReferencesPanelOptions } from "./references-panel";
import { referenceCheckStatusText } from "./wording";

/**
 * A finished check with nothing left over. It is worded as an empty string, so the tests see the
 * bare counts.
 */
const READY: ReferenceStatus = {
  state: "ready",
  coverage: "covered",
  indexedSources: 2,
  pendingSources: 0,
  failedSources: 0,
  unsupportedSources: 0,
  generation: 1,
};

/**
 * A row for an image in a note's body. One path serves as path, owner, note id and title, so rows
 * with different paths fall into different groups.
 */
function rowOf(path: string, change: Partial<ReferenceQueryRow> = {}): ReferenceQueryRow {
  return {
    source: { path, ownerPath: path, noteId: path, title: path, format: "markdown" },
    target: { kind: "path", path: "a.png" },
    resolution: "resolved",
    kind: "markdown-image",
    raw: "a.png",
    locator: "body",
    count: 1,
    revision: "1",
    ...change,
  };
}

/**
 * Mounts a panel over stubbed ports and hands back ways to look into it. The panel starts its
 * first refresh while it is made, so a test has to settle before it looks at rows. Entries in
 * change replace the stubs.
 */
function openPanel(
  rows: readonly ReferenceQueryRow[],
  options: FileReferencesPanelOptions = {},
  change: Partial<ReferencesPanelPorts> = {},
) {
  // The counts are fixed and don't follow the rows: the status reads 3 references from 2 sources,
  // however many rows are given.
  const result: ReferenceQueryResult = {
    count: 3,
    sourceCount: 2,
    targetCount: 1,
    rows,
    hasMore: false,
    status: READY,
  };
  // The panel's constructor replaces these with its own listeners, through which a test then
  // reports a change.
  const listeners = { references: () => {}, details: () => {} };
  const ports: ReferencesPanelPorts = {
    links: vaultWith({}),
    getFileReferences: vi.fn(async () => result),
    occurrences: vi.fn(async () => []),
    diagnostics: () => [],
    checkAgain: async () => {},
    onReferencesChanged: (listener) => {
      listeners.references = listener;
      return () => {};
    },
    onDetailsChanged: (listener) => {
      listeners.details = listener;
      return () => {};
    },
    getFileReferenceRepair: async () => null,
    retryFileReferenceRepair: async () => {},
    dismissFileReferenceRepair: async () => {},
    ...change,
  };
  const panel = createFileReferencesPanel(ports, { targets: [{ kind: "path", path: "a.png" }], ...options });
  document.body.append(panel.el);
  const find = (selector: string) => [...panel.el.querySelectorAll<HTMLElement>(selector)];
  return {
    panel,
    ports,
    listeners,
    find,
    texts: (selector: string) => find(selector).map((found) => found.textContent),
  };
}

/** Lets everything that only waits for other promises happen. */
const settle = () => new Promise<void>((resolve) => setImmediate(resolve));

describe("the references panel", () => {
  // Everything counts as in view.
  vi.stubGlobal("IntersectionObserver", undefined);
  afterEach(() => document.body.replaceChildren());

  // Groups go by owner path. The note and its canvas both belong to n.md and share a group; the
  // routines share r.json, but their key adds the locator, which gives two groups titled by label.
  it("groups the files of a note, and lets routines stand alone", async () => {
    const canvas = {
      path: "n.canvas.json",
      ownerPath: "n.md",
      noteId: "n.md",
      title: "n.md",
      format: "canvas",
    } as const;
    const routines = { path: "r.json", ownerPath: "r.json", title: "Import routines", format: "routines" } as const;
    const routine = (label: string) => rowOf("", { source: routines, kind: "import-source", locator: label, label });
    const { texts, find } = openPanel([
      rowOf("n.md"),
      rowOf("", { source: canvas, kind: "canvas-card", locator: "1", canvasCard: { type: "file" } }),
      routine("Bank"),
      routine("Shop"),
    ]);
    await settle();
    expect(texts(".file-references-status")).toEqual(["3 references from 2 sources."]);
    expect(texts(".backlink-title")).toEqual(["n.md", "Bank", "Shop"]);
    expect(find(".backlink-group")[0]!.querySelectorAll(".file-reference-row")).toHaveLength(2);
  });

  it("loads a few previews at a time, and the lines of a long list in batches", async () => {
    const waiting: (() => void)[] = [];
    const lines = (count: number): ReferenceOccurrence[] =>
      Array.from({ length: count }, () => ({ text: "x", line: 3 }));
    // The long note answers at once from 120 lines, while any other file waits until the test lets
    // it go.
    const occurrences = vi.fn<ReferencesPanelPorts["occurrences"]>(async (path, _, { offset = 0 }) => {
      if (path !== "long.md") await new Promise<void>((resolve) => waiting.push(resolve));
      return lines(Math.min(50, 120 - offset));
    });
    const others = ["1.md", "2.md", "3.md", "4.md", "5.md"].map((path) => rowOf(path));
    const { find, panel } = openPanel(
      [rowOf("long.md", { count: 120 }), ...others],
      { backlinks: true },
      { occurrences },
    );
    await settle();
    // Four loads run at once. The long note is done quickly and frees its slot, so one call for it
    // and four that hang make 5; the fifth of the others still queues.
    expect(occurrences).toHaveBeenCalledTimes(5);
    // One released load makes room for the last file in the queue, hence the sixth call.
    waiting.shift()!();
    await settle();
    expect(occurrences).toHaveBeenCalledTimes(6);

    while (waiting.length > 0) waiting.shift()!();
    await settle();
    const [long] = find(".file-reference-row");
    const shown = () => long!.querySelectorAll(".backlink-snippet").length;
    const more = () =>
      [...long!.querySelectorAll("button")].find((button) => button.textContent?.startsWith("Show more"));
    // Offsets 0, 50 and 100 give 50, 50 and 20 lines. The last batch is short, so no button
    // follows and the loop ends.
    const counts = [shown()];
    while (more()) {
      more()!.click();
      await settle();
      counts.push(shown());
    }
    expect(counts).toEqual([50, 100, 120]);
    panel.destroy();
  });

  it("asks once more after changes during a refresh, and keeps the rows that stay", async () => {
    const { ports, listeners, find } = openPanel([rowOf("n.md")]);
    // The first refresh is already on its way from the constructor. Both changes fall into it and
    // are merged into one repeat, which makes 2 queries, not 3.
    listeners.references();
    listeners.references();
    await settle();
    expect(ports.getFileReferences).toHaveBeenCalledTimes(2);
    const [row] = find(".file-reference-row");
    listeners.references();
    await settle();
    // The same answer gives the same rows key, so rendering stops early and the very same element
    // remains.
    expect(find(".file-reference-row")[0]).toBe(row);
  });

  it("loads nothing while it is out of use, and goes on afterwards", async () => {
    const { panel, ports, find } = openPanel([rowOf("n.md")], { backlinks: true });
    // The first query has gone out already and its rows are still drawn, but their loaders find
    // the panel inactive and queue nothing.
    panel.setActive(false);
    await settle();
    expect(ports.occurrences).not.toHaveBeenCalled();
    // Becoming active draws the rows again even though they are equal, which registers their
    // loaders anew.
    panel.setActive(true);
    await settle();
    expect(ports.occurrences).toHaveBeenCalledOnce();
    expect(find(".file-references-status")[0]!.hidden).toBe(true);
  });

  it("follows the card of a canvas, and says why one shows nothing", async () => {
    const source = { path: "c.canvas.json", ownerPath: "c.md", noteId: "c", title: "c", format: "canvas" } as const;
    const card = { type: "paragraph", blockId: "b" } as const;
    // Two answers in turn: the first for the load in view, the second for the reload after the
    // details changed.
    const canvasDetail = vi
      .fn<NonNullable<ReferencesPanelPorts["canvasDetail"]>>()
      .mockResolvedValueOnce({ state: "ready", text: "Hello", card: { type: "section", blockId: "b" } })
      .mockResolvedValueOnce({ state: "unavailable", reason: "duplicate-anchor" });
    const row = rowOf("", { source, kind: "canvas-card", locator: "1", canvasCard: card });
    const { texts, listeners } = openPanel([row], { backlinks: true }, { canvasDetail });
    await settle();
    // The row calls the card a paragraph, but the loaded detail says section, and the detail wins.
    expect([...texts(".file-reference-kind"), ...texts(".file-reference-text")]).toEqual(["Canvas section", "Hello"]);
    listeners.details();
    await settle();
    expect(texts(".file-reference-text")).toEqual(["Several paragraphs have this name"]);
  });

  it("tells of a repair that is not through, and of a failure to ask", async () => {
    // Two more than the list spells out: it is expected to end with the tenth move and an
    // ellipsis.
    const moves = Array.from({ length: 12 }, (_, at) => ({ from: `${at}`, to: `x/${at}` }));
    const record = { version: 1, id: "r", moves, plans: [], completed: [], failures: ["1", "2", "3"] } as const;
    const repair = (stage: "prepared" | "repair-needed") => ({
      getFileReferenceRepair: async () => ({ ...record, stage }),
    });
    const open = openPanel([], {}, repair("repair-needed"));
    await settle();
    const [message, list] = open.texts(".file-references-repair p");
    expect(message).toBe("After a move, links in 3 files may still lead to the old place.");
    expect(list).toMatch(/^0 → x\/0; .*9 → x\/9…$/);
    expect(open.texts(".file-references-repair button")).toEqual(["Retry reference repair", "Finish manual review"]);
    expect(open.texts(".backlinks-empty")).toEqual(["No incoming references"]);

    const prepared = openPanel([], {}, repair("prepared"));
    await settle();
    expect(prepared.texts(".file-references-repair button")).toEqual(["Finish manual review"]);

    // Keeps the warning that the panel writes for a failed query out of the test output.
    vi.spyOn(console, "warn").mockReturnValueOnce();
    const failing = openPanel([], {}, { getFileReferences: () => Promise.reject(new Error("Gone.")) });
    await settle();
    expect(failing.texts(".file-references-status")[0]).toContain("Retry when the vault is available.");
  });
});

// Each pair lays a change over READY and gives the full text expected. The fourth has 1 unreadable
// and 2 unsupported files, so singular and plural show up together.
it.each<[Partial<ReferenceStatus>, string]>([
  [{}, ""],
  [{ coverage: "unknown" }, "External changes have not been checked. More references may exist."],
  [{ state: "indexing" }, "Checking references…"],
  [
    { state: "incomplete", failedSources: 1, unsupportedSources: 2 },
    "Couldn’t fully check 1 unreadable file and 2 files with unsupported content. More references may exist.",
  ],
  [{ state: "incomplete" }, "Couldn’t finish checking references. More references may exist."],
])("words the status %j", (change, text) => {
  expect(referenceCheckStatusText({ ...READY, ...change })).toBe(text);
});

it("opens a file of another program that refers to something, at the line of the reference", () => {
  const openItemToRight = vi.fn();
  Object.assign(workspaceActions, { openItemToRight });
  // Without a note id the key is made from the Markdown path, which gives the "bare:" id expected
  // below.
  const { noteId: _, ...source } = rowOf("Theirs.md").source;
  openReferenceSource(rowOf("Theirs.md", { source }), 3);
  expect(openItemToRight).toHaveBeenCalledWith({
    kind: "meta",
    id: "bare:Theirs.md",
    lineNumber: 2,
    highlightLine: true,
  });
});
