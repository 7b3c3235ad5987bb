/*
 * Checks that references follow moved files, from working out the edits to the run that applies
 * them source by source. Text cases extract the references of a body, build a record from them,
 * plan edits against ordered moves and put those back into the same body. Cards in canvases and
 * drawings, and stored panes, are given as plain objects instead. The second suite drives the run
 * through ports in memory that log into one list, so that the order of writes and saves can be
 * compared. What was saved comes back as JSON through the parser, as after a restart.
 */
import { describe, expect, it, vi } from "vitest";
import { buildReferenceRecord, extractReferences } from "./extract";
import type { ReferenceSource } from "./records";
import { parseReferenceRecoveryRecord, type ReferenceRecoveryRecord } from "./recovery-record";
import { applyStructuredReferenceEdits, remapWorkspaceNavigation, withBodyEdits } from "./repair-edits";
import { orderMoves, planReferenceRepair } from "./repair-plan";
import { runReferenceRepair } from "./repair-run";
import { testContext } from "./test-vault";

type Move = { from: string; to: string };

/**
 * The context gets the files as they lie at that moment: before the moves for planning, after them
 * when a repaired text is read back. The two definitions make "cover" an image and "next" a text;
 * other properties go without a type.
 */
function recordOf(path: string, body: string, files: readonly string[]) {
  const source: ReferenceSource = { path, ownerPath: path, title: path, format: "markdown" };
  const context = testContext(new Set(files), { cover: { type: "image" }, next: { type: "text" } });
  return buildReferenceRecord(source, extractReferences("markdown", body), "0".repeat(64), context);
}

/**
 * Planning looks moves up in maps cached by the list itself. The copy that ordering returns gives
 * each call a list of its own, which nothing changes afterwards.
 */
function repair(path: string, body: string, files: readonly string[], moves: readonly Move[]): string {
  const { edits } = planReferenceRepair(recordOf(path, body, files), orderMoves(moves));
  return withBodyEdits(body, edits);
}

const IMAGE = "a/img.png";
const MOVE = { from: IMAGE, to: "b/img.png" };

describe("references after a move", () => {
  // When the note alone goes from a/ to c/, `img.png` becomes `../a/img.png`, while the bare
  // wikilink still finds its file by name. `Gone.md` is missing and Markdown, so there is nothing
  // to follow; `late.png` is missing too, but a picture may still arrive and is followed. When
  // both move with their folder, the relative path comes out the same and no edit is made. A
  // lookup tries the whole path before its folders, so a/img.png ends at c/i.png and not at
  // b/img.png.
  it.each<[string, string, string, Move[], string]>([
    ["a relative path", "a/n.md", "![](img.png) ![](img.png)", [MOVE], "![](../b/img.png) ![](../b/img.png)"],
    ["a path from the root", "a/n.md", "![](/a/img.png#x)", [MOVE], "![](/b/img.png#x)"],
    ["a wikilink", "a/n.md", "![[a/img.png|300]]", [MOVE], "![[b/img.png|300]]"],
    [
      "a definition of two links",
      "n.md",
      "[x][i] ![y][i]\n\n[i]: <a/img.png>",
      [MOVE],
      "[x][i] ![y][i]\n\n[i]: <b/img.png>",
    ],
    [
      "a note that moved alone",
      "a/n.md",
      "![](img.png) ![[img.png]] [page kind](g) [x](Gone.md) ![](late.png)",
      [{ from: "a/n.md", to: "c/n.md" }],
      "![](../a/img.png) ![[img.png]] [page kind](g) [x](Gone.md) ![](../a/late.png)",
    ],
    ["both in one folder", "a/n.md", "![](img.png)", [{ from: "a", to: "z/b" }], "![](img.png)"],
    [
      "the file's own move before its folder's",
      "n.md",
      "![](a/img.png)",
      [
        { from: "a", to: "b" },
        { from: IMAGE, to: "c/i.png" },
      ],
      "![](c/i.png)",
    ],
    [
      "a page of a document",
      "n.md",
      "[x](quimbel-pdf://open?path=a%2Fimg.png&page=2)",
      [MOVE],
      "[x](quimbel-pdf://open?path=b%2Fimg.png&page=2)",
    ],
    ["code", "a/n.md", "`![](img.png)`", [MOVE], "`![](img.png)`"],
  ])("follow: %s", (_, path, body, moves, expected) => {
    expect(repair(path, body, [IMAGE, path], moves)).toBe(expected);
  });

  it.each([
    "a (1).png",
    "odd ).png",
    "50% #1.png",
    "a|b [c].png",
    "what?.png",
    "x^2.png",
    "back\\slash.png",
    "re: all.png",
  ])("lead to a file called %s", (name) => {
    // The second move puts the name at the very start of a wikilink. There `re: all.png` would
    // read as an address with a scheme, so its colon has to be written as %3A; behind `c/` it may
    // stay.
    const moves = [
      { from: IMAGE, to: `c/${name}` },
      { from: "top.png", to: name },
    ];
    const body = "![](a/img.png)\n\n![](/a/img.png)\n\n![[a/img.png]]\n\n![[top.png]]";
    const repaired = repair("n.md", body, [IMAGE, "top.png"], moves);
    // Reads the repaired text back with the files at their new places. This compares where the
    // links lead, not how they are spelled, as a blank or a bracket can be written in several
    // ways.
    const after = recordOf("n.md", repaired, [`c/${name}`, name]).references;
    const targets = after.map(({ target, resolution }) => [target.kind === "path" && target.path, resolution]);
    expect(targets).toEqual([`c/${name}`, `c/${name}`, `c/${name}`, name].map((path) => [path, "resolved"]));
  });

  // The new value names the whole path even where the old one was a bare name. An embed stays an
  // embed with its alias, and a plain value stays plain.
  it.each([
    ["a/img.png", "b/img.png"],
    ["![[a/img.png|Cover]]", "![[b/img.png|Cover]]"],
    ["![[img.png]]", "![[b/img.png]]"],
    ["img.png", "b/img.png"],
  ])("keep the form of the image property %s", (value, after) => {
    const record = recordOf("n.md", `---\ncover: "${value}"\n---\n`, [IMAGE]);
    expect(planReferenceRepair(record, [MOVE]).edits.map((edit) => edit.after)).toEqual([after]);
  });

  // The folder moves, so a/paper.pdf and a/Plan.md are edited although neither is among the files:
  // a changed path is enough. Values without a dot are words, the remark doesn't end in a file
  // extension, and `://` marks a web address.
  it.each([
    ["banner: a/img.png", ["b/img.png"]],
    ["banner: a", []],
    ["banner: a/b testing", []],
    ["remark: see a/img.png, and others", []],
    ["source: a/paper.pdf", ["b/paper.pdf"]],
    ["next: a/Plan.md", ["b/Plan.md"]],
    ["site: https://a/img.png", []],
  ])("take a property without a type, or of text, for a path if it is nothing else: %s", (line, after) => {
    const record = recordOf("n.md", `---\n${line}\n---\n`, [IMAGE]);
    expect(planReferenceRepair(record, [{ from: "a", to: "b" }]).edits.map((edit) => edit.after)).toEqual(after);
  });

  it("change a card only while it shows what it did", () => {
    const card = (id: string, path: string) => ({ id, props: { target: { kind: "asset", path }, width: 3 } });
    const canvas = { nodes: [card("1", IMAGE), card("2", "else.png")], viewport: { zoom: 1 } };
    // The edit for card 2 expects another path than the card shows, and "gone" has no card. Both
    // are passed over without an error.
    const edits = ["1", "2", "gone"].map(
      (locator) => ({ kind: "canvas-card", locator, before: IMAGE, after: "b/img.png" }) as const,
    );
    expect(applyStructuredReferenceEdits(canvas, edits)).toEqual({
      ...canvas,
      nodes: [card("1", "b/img.png"), canvas.nodes[1]],
    });
    expect(canvas.nodes[0]).toEqual(card("1", IMAGE));

    const element = {
      id: "e",
      version: 1,
      customData: { quimbelItemCard: { target: { kind: "asset", path: IMAGE } } },
    };
    const edit = { kind: "drawing-card", locator: "e", before: IMAGE, after: "b/img.png" } as const;
    // A changed drawing element needs a new version, which the caller supplies. Without this
    // function the edit is refused, as the last expectation shows.
    const renew = (old: object, customData: object) => ({ ...old, customData, version: 2 });
    expect(applyStructuredReferenceEdits({ elements: [element] }, [edit], renew)).toEqual({
      elements: [
        { id: "e", version: 2, customData: { quimbelItemCard: { target: { kind: "asset", path: "b/img.png" } } } },
      ],
    });
    expect(() => applyStructuredReferenceEdits({ elements: [element] }, [edit])).toThrow("element-version owner");
  });

  it("let stored panes follow", () => {
    const pane = (path: string) => ({ pageId: "pdf", params: { pdfPath: path, page: 2 } });
    const layout = (path: string) => ({
      root: { type: "tabs", children: [pane(path), { pageId: "notes", params: {} }] },
      floats: [],
    });
    expect(remapWorkspaceNavigation(layout(IMAGE), [MOVE])).toEqual(layout("b/img.png"));
    const untouched = layout("else.pdf");
    // The very same object comes back when no path has moved, so identity is compared here, not
    // content.
    expect(remapWorkspaceNavigation(untouched, [MOVE])).toBe(untouched);
    let deep: object = {};
    for (let depth = 0; depth < 70; depth += 1) deep = { children: [deep] };
    expect(() => remapWorkspaceNavigation({ root: deep }, [MOVE])).toThrow("exceeds depth limit");
  });
});

describe("the repair of many files", () => {
  // The stage has to be "moved": a run refuses a "prepared" record and returns at once from a
  // "complete" one.
  function recordOfMany(count: number): ReferenceRecoveryRecord {
    const plans = Array.from({ length: count }, (_, at) =>
      planReferenceRepair(recordOf(`${at}.md`, "![](a/img.png)", [IMAGE]), [MOVE]),
    );
    const id = "0123abcd-0000-4000-8000-000000000000";
    return { version: 1, id, stage: "moved", moves: [MOVE], plans, completed: [], failures: [] };
  }

  // A failing source throws before it is logged, so it leaves no trace in the calls. The set is
  // read at each call, which lets a test empty it later and go on with the same ports. Saving
  // turns the record into text at once, because the run keeps changing that object.
  function portsFor(failing: ReadonlySet<string>) {
    const calls: string[] = [];
    let stored = "";
    const ports = {
      save: async (record: ReferenceRecoveryRecord) => {
        stored = JSON.stringify(record);
        calls.push(`saved ${record.completed.length}`);
      },
      apply: async ({ record }: { record: { source: ReferenceSource } }) => {
        if (failing.has(record.source.path)) throw new Error("In use.");
        calls.push(record.source.path);
      },
      navigation: async () => void calls.push("navigation"),
      active: () => true,
    };
    return { ports, calls, stored: () => parseReferenceRecoveryRecord(JSON.parse(stored)) };
  }

  it("saves how far it is, and after an interruption does only the rest", async () => {
    const first = portsFor(new Set());
    // The workspace counts as left once 30 calls are logged: 29 sources and one save. The next
    // save would come after 32 attempts, so the stored record knows of 16 sources, and the second
    // run writes the later ones again.
    const interrupted = { ...first.ports, active: () => first.calls.length < 30 };
    await expect(runReferenceRepair(recordOfMany(40), interrupted)).rejects.toThrow("Workspace changed");
    expect(first.calls.filter((call) => call.startsWith("saved"))).toEqual(["saved 16"]);

    const second = portsFor(new Set());
    const record = first.stored();
    await runReferenceRepair(record, second.ports);
    expect(second.calls.slice(0, 2)).toEqual(["16.md", "17.md"]);
    // 41 stands for the 40 sources and the navigation step.
    expect(second.calls.slice(-3)).toEqual(["39.md", "navigation", "saved 41"]);
    expect(record.stage).toBe("complete");
  });

  it("goes on behind a file that fails, and tries that one again", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    const failing = new Set(["1.md"]);
    const { ports, calls, stored } = portsFor(failing);
    await expect(runReferenceRepair(recordOfMany(3), ports)).rejects.toMatchObject({ failureCount: 1 });
    const record = stored();
    expect(record).toMatchObject({
      stage: "repair-needed",
      failures: ["1.md"],
      completed: ["0.md", "2.md", "@navigation"],
    });
    failing.clear();
    calls.length = 0;
    await runReferenceRepair(record, ports);
    // Navigation succeeded in the first run despite the failure, so it isn't repeated. The three
    // sources and that step make 4.
    expect(calls).toEqual(["1.md", "saved 4"]);
  });

  it.each<[string, (record: ReferenceRecoveryRecord) => object]>([
    ["Invalid reference recovery record", () => ({ plans: undefined })],
    ["Invalid reference recovery record", ({ plans }) => ({ plans: [...plans, { record: {} }] })],
    ["Invalid recovery move", () => ({ moves: [{ from: "./a", to: "b" }] })],
    ["Invalid recovery move", () => ({ moves: [{ from: ".quimbel/a", to: "b" }] })],
    ["Invalid reference recovery receipt", () => ({ completed: ["else.md"] })],
    [
      "Invalid ink reference receipt",
      ({ id }) => ({ inkRecovery: ink([{ operationId: id, kind: "other", moves: [MOVE] }]) }),
    ],
    ["Invalid ink reference paths", ({ id }) => ({ inkRecovery: ink([{ operationId: id, kind: "pair", moves: [] }]) })],
  ])("refuses a stored record: %s", (message, change) => {
    // Each case replaces one part of an otherwise valid record, so the message comes from that
    // part.
    const record = recordOfMany(1);
    expect(() => parseReferenceRecoveryRecord({ ...record, ...change(record) })).toThrow(message);
  });

  it("works the edits out anew instead of trusting the file", () => {
    const record = recordOfMany(1);
    const [plan] = record.plans;
    // The forged edit has the right shape but other texts. The parser has to return the edits that
    // follow from the record and the moves.
    const forged = {
      ...record,
      plans: [{ ...plan!, edits: [{ kind: "markdown-image", locator: "body", before: "x", after: "y" }] }],
    };
    expect(parseReferenceRecoveryRecord(forged).plans[0]!.edits).toEqual(plan!.edits);
  });
});

function ink(operations: readonly object[]) {
  return { requested: [], confirmed: [], operations };
}
