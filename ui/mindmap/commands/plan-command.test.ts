/*
 * Tests planMindmapCommand in two ways. The first runs a broad set of commands on each awkward
 * note and checks rules that hold whatever the note looks like: no words lost, line ends kept, and
 * the heading under the parent that was asked for, which is read from a fresh parse of the planned
 * text. The second compares small notes with exact results: new levels, focus after a deletion,
 * columns that must stay whole, and the reasons for refusals.
 */
import { describe, expect, it } from "vitest";
import type { MindmapCommand, MindmapCommandPlan } from "../contracts/commands";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import { parseMindmapSource } from "../source/parse-source";
import { planMindmapCommand } from "./plan-command";
import { AWKWARD_NOTES } from "./test-notes";

/** Every command on every heading, with those of its lines that the command may touch. */
function* everyCommand({ headings }: MindmapSourceModel): Iterable<MindmapCommand> {
  // The expected words below spell this id out in the new heading's line, so both must change
  // together.
  const newBlockId = "new1";
  yield { type: "create-child", destination: MINDMAP_ROOT_ID, title: "New", newBlockId };
  for (const source of headings) {
    yield { type: "create-child", destination: source, title: "New", newBlockId };
    // Names the destination by its key, where the child command hands over the whole record, so
    // both kinds of reference are tried.
    yield { type: "create-sibling", destination: source.key, title: "New", newBlockId };
    yield { type: "delete", source };
    yield { type: "move", source, destination: MINDMAP_ROOT_ID };
    // Pairs each heading with itself and with those below it too, so some of these moves have to
    // be refused.
    for (const destination of headings) {
      for (const placement of ["before", "after", "child-last"] as const) {
        yield { type: "move", source, destination, placement };
      }
    }
  }
}

/**
 * The reasons that a generated command may be refused for; another one fails the test.
 */
const REFUSALS = ["no-op", "over-depth", "target-inside-source"];
/**
 * Blank lines don't count, since a command may add or drop them around a section. Line ends are
 * cut off here and checked on their own.
 */
const words = (text: string) => text.split(/\r?\n/).filter((line) => line.trim() !== "");
/** Moved headings get other levels. */
const anyLevel = (lines: readonly string[]) => lines.map((line) => line.replace(/^#+ /, "# ")).sort();

describe.each(AWKWARD_NOTES)("a note with %s", (_, text) => {
  const source = parseMindmapSource(text, 7);

  it("loses no line, keeps its line ends, and gets the structure that was asked for", () => {
    let accepted = 0;
    for (const command of everyCommand(source)) {
      const plan = planMindmapCommand(source, command);
      const about = JSON.stringify(command);
      if (!plan.changed) {
        expect(REFUSALS, about).toContain(plan.reason);
        // A refused plan still carries the content, and it must be the text as it was.
        expect(plan.content).toBe(text);
        continue;
      }
      accepted += 1;
      // Three traits must be the same before and after: a line end at the close, a blank line at
      // the close, and a line feed without a carriage return anywhere. A single "\n" written into
      // a note that has only "\r\n" turns the last from false to true.
      expect(/\r?\n$/.test(plan.content), about).toBe(/\r?\n$/.test(text));
      expect(/\n\r?\n$/.test(plan.content), about).toBe(/\n\r?\n$/.test(text));
      expect(/(^|[^\r])\n/.test(plan.content), about).toBe(/(^|[^\r])\n/.test(text));
      // Both sides are sorted, so this finds lost, doubled or altered lines but not wrong order.
      expect(anyLevel(words(plan.content)), about).toEqual(anyLevel(expectedWords(text, source, command)));
      expectPlace(source, command, plan);
    }
    // Without this floor, a planner that refused everything would pass the loop. A note with 5
    // headings needs at least 16 accepted plans.
    expect(accepted).toBeGreaterThan(source.headings.length * 3);
  });
});

function expectedWords(text: string, { headings }: MindmapSourceModel, command: MindmapCommand): readonly string[] {
  if (command.type === "move") return words(text);
  if (command.type !== "delete") return [...words(text), "# New <!--mm:new1-->"];
  // Found by identity, which works because the generated delete commands hold the very records of
  // this model.
  const { from, to } = headings.find((heading) => heading === command.source)!.fullSectionRange;
  // The line break keeps the text before the cut from running into the text behind it; the blank
  // line it may add is dropped by words.
  return words(`${text.slice(0, from)}\n${text.slice(to)}`);
}

/**
 * Compares parents by their source text, because a heading's index and level can change with the
 * command.
 */
function expectPlace(before: MindmapSourceModel, command: MindmapCommand, plan: MindmapCommandPlan) {
  if (command.type === "delete" || !plan.changed) return;
  const { headings } = parseMindmapSource(plan.content, 8);
  const key =
    plan.mapping.kind === "create" ? plan.mapping.created.key : plan.mapping.kind === "move" && plan.mapping.result.key;
  const now = headings.find((heading) => heading.key === key)!;
  const parent = now.parentIndex === null ? null : headings[now.parentIndex]!.sourceText;
  const target = before.headings.find(
    ({ key }) => key === command.destination || key === (command.destination as MindmapHeadingRecord).key,
  );
  const isChild = command.type === "create-child" || (command.type === "move" && command.placement === "child-last");
  // Beside a target, the parent wanted is the target's own; as a child, it is the target itself.
  // The root matches no heading, and a top-level target looks up index -1, so both end as
  // undefined and expect null.
  const above = target && !isChild ? before.headings[target.parentIndex ?? -1] : target;
  expect(parent, JSON.stringify(command)).toBe(above?.sourceText ?? null);
}

describe("planMindmapCommand", () => {
  const plan = (text: string, command: (headings: readonly MindmapHeadingRecord[]) => MindmapCommand) => {
    const source = parseMindmapSource(text, 7);
    return planMindmapCommand(source, command(source.headings));
  };

  it("moves a section with all below it, each heading at the level of its new place", () => {
    const text = "# A\n\n## B\n\n#### C\n\nc\n\n# D\n\nd\n";
    const moved = plan(text, ([, source, , destination]) => ({
      type: "move",
      source: source!,
      destination: destination!,
      placement: "child-last",
    }));
    // B stays at level 2 below D, and C goes from 4 to 3, one below B. The blank line that parted
    // C's text from D now stands between D's text and B, so the note still ends without one.
    expect(moved.content).toBe("# A\n\n# D\n\nd\n\n## B\n\n### C\n\nc\n");
  });

  it("names the heading beside a deleted one, and asks only where text would go", () => {
    const text = "# A\n\n## B\n\n## C\n\nc\n";
    expect(plan(text, ([, source]) => ({ type: "delete", source: source! }))).toMatchObject({
      content: "# A\n\n## C\n\nc\n",
      requiresConfirmation: false,
      focusTarget: { key: "heading:1", lineStart: 2 },
    });
    // C has text, so this one asks. No heading follows it, and the focus falls back to B.
    expect(plan(text, ([, , source]) => ({ type: "delete", source: source! }))).toMatchObject({
      content: "# A\n\n## B\n",
      requiresConfirmation: true,
      focusTarget: { key: "heading:1" },
    });
  });

  describe("a section with columns", () => {
    const columns = (heading: string) =>
      `<!-- quimbel:columns-start v=1 id=r min=240 -->\n<!-- quimbel:column id=a width=1 -->\n${heading}\n\nleft\n` +
      "<!-- quimbel:column id=b width=1 -->\nright\n<!-- quimbel:columns-end id=r -->\n";
    // "## In" is below A, so A's section holds the columns from start to end marker.
    const inside = `# A\n\na\n\n${columns("## In")}\n# B\n`;

    it("takes them along, and they go with it", () => {
      const moved = plan(inside, ([source, , destination]) => ({
        type: "move",
        source: source!,
        destination: destination!,
        placement: "after",
      }));
      expect(moved.content).toBe(`# B\n\n# A\n\na\n\n${columns("## In")}`);
      expect(plan(inside, ([source]) => ({ type: "delete", source: source! })).content).toBe("# B\n");
    });

    it("ends before columns that it only reaches into", () => {
      // With "# In" at A's level, A's section would end inside the first column. Deleting up to
      // there would take the start marker and leave the end marker behind.
      const torn = `# A\n\na\n\n${columns("# In")}\n# B\n`;
      const { content } = plan(torn, ([source]) => ({ type: "delete", source: source! }));
      expect(content).toBe(`${columns("# In")}\n# B\n`);
    });

    it("leaves a column's text in it", () => {
      const created = plan(inside, ([, destination]) => ({
        type: "create-child",
        newBlockId: "n1",
        title: "N",
        destination: destination!,
      }));
      // The new heading goes before the next column's marker, not behind the end marker, and so
      // stays in the column of its destination.
      expect(created.content).toContain("left\n\n### N <!--mm:n1-->\n\n<!-- quimbel:column id=b");
      const taken = plan(inside, ([, source, destination]) => ({
        type: "move",
        source: source!,
        destination: destination!,
        placement: "child-last",
      }));
      expect(taken).toMatchObject({ changed: false, reason: "columns-ownership-changed" });
    });
  });

  // The first row is stale and cancelled at once, which fixes that the revision is checked first.
  // The row with only a line is ambiguous although just one heading exists, since a line alone is
  // no proof of which heading was meant.
  it.each<[string, string, (headings: readonly MindmapHeadingRecord[]) => MindmapCommand]>([
    [
      "stale-revision",
      "# A",
      ([source]) => ({ type: "delete", source: source!, expectedRevision: 6, cancelled: true }),
    ],
    ["cancelled", "# A", ([source]) => ({ type: "delete", source: source!, cancelled: true })],
    ["missing-source", "# A", () => ({ type: "delete", source: "anchor:gone" })],
    ["ambiguous-source", "# A ^x\n# B ^x", () => ({ type: "delete", source: "anchor:x" })],
    ["ambiguous-source", "# A", () => ({ type: "delete", source: { lineStart: 0 } })],
    ["source-evidence-mismatch", "# A", ([source]) => ({ type: "delete", source: { ...source!, text: "Before" } })],
    ["source-evidence-mismatch", "# A\n# B ^x", ([a]) => ({ type: "delete", source: { ...a!, id: "anchor:x" } })],
    ["root-not-deletable", "# A", () => ({ type: "delete", source: MINDMAP_ROOT_ID })],
    [
      "invalid-root-destination",
      "# A",
      () => ({ type: "create-sibling", destination: MINDMAP_ROOT_ID, newBlockId: "n1" }),
    ],
    [
      "invalid-new-block-id",
      "# A ^n1",
      () => ({ type: "create-child", destination: MINDMAP_ROOT_ID, newBlockId: "n1" }),
    ],
    ["over-depth", "###### A", ([a]) => ({ type: "create-child", destination: a!, newBlockId: "n1" })],
    [
      "over-depth",
      "##### A\n###### B\n##### C",
      ([a, , c]) => ({ type: "move", source: a!, destination: c!, placement: "child-last" }),
    ],
    ["unclosed-fence", "# A\n```\n", () => ({ type: "create-child", destination: MINDMAP_ROOT_ID, newBlockId: "n1" })],
    [
      "unclosed-fence",
      "# A\n# B\n```\n",
      ([a, b]) => ({ type: "move", source: b!, destination: a!, placement: "before" }),
    ],
    [
      "unclosed-fence",
      "# A\n# B\n```\n",
      ([a, b]) => ({ type: "move", source: a!, destination: b!, placement: "after" }),
    ],
  ])("refuses with %s: %j", (reason, text, command) => {
    expect(plan(text, command)).toMatchObject({ changed: false, reason, content: text });
  });
});
