/*
 * Opens a map on each awkward note, runs commands on its nodes and compares the words, headings
 * and code blocks before and after. One map serves a whole test, so each round has to undo what it
 * did before the next begins. Nodes are therefore known by their index, and their ids are looked
 * up just before use.
 */
import { describe, expect, it } from "vitest";
import { AWKWARD_NOTES } from "../commands/test-notes";
import type { MindmapCommandResult, MindmapController } from "../contracts/controller";
import { parseMindmapSource } from "../source/parse-source";
import { openTestMap } from "./test-map";

type Command = (map: MindmapController, id: string) => MindmapCommandResult | Promise<MindmapCommandResult>;

/** All that can be done to a node of a map. */
function* everyCommand(map: MindmapController): Iterable<readonly [name: string, index: number, run: Command]> {
  const { nodes } = map.getSnapshot().model;
  // What was deleted comes back under another name, but at the same place.
  const idAt = (map: MindmapController, index: number) => map.getSnapshot().model.nodes[index]!.id;
  for (const [index, { label }] of nodes.entries()) {
    yield [`create: ${label}`, index, (map, source) => map.create({ source, relation: "child", title: "New" })];
    yield [`write: ${label}`, index, (map, id) => map.createBlock(id)];
    yield [`delete: ${label}`, index, (map, id) => map.deleteNode(id)];
    yield [`make text: ${label}`, index, (map, id) => map.makeText(id)];
    yield [`make heading: ${label}`, index, (map, id) => map.makeHeading(id)];
    yield [`colour: ${label}`, index, (map, id) => map.setBranchColor(id, "#aa00ff")];
    yield [`down: ${label}`, index, (map, id) => map.moveBlock(id, "down")];
    yield [`up: ${label}`, index, (map, id) => map.moveBlock(id, "up")];
    // A node is also moved to itself. For n nodes this gives 3n² moves beside the 8n other
    // commands: 4 nodes make 48 + 32 = 80.
    for (const [target, { label: place }] of nodes.entries()) {
      for (const placement of ["before", "after", "child-last"] as const) {
        yield [
          `move: ${label} ${placement} ${place}`,
          index,
          (map, source) => map.move({ source, destination: idAt(map, target), placement }),
        ];
      }
    }
  }
}

/**
 * A block ends at the first line that holds its own opening sign alone, so a line of tildes does
 * not end a block of backticks.
 */
const codeOf = (text: string) => text.match(/^(```|~~~)[\s\S]*?^\1$/gm) ?? [];
/**
 * Markers are cut out first, or one that a command adds would look like new words: mm:a1
 * bg=#aa00ff would count as mm, a1, bg and aa00ff. Signs such as # are no words, so a heading may
 * become text without changing the result.
 */
const wordsOf = (text: string) => text.replace(/<!--mm:\w+(?: bg=#\w+)?-->/g, "").match(/[\p{L}\p{N}]+/gu) ?? [];

const headingsOf = (text: string) => parseMindmapSource(text, 0).headings.length;

describe.each(AWKWARD_NOTES)("a map of a note with %s", (_, body) => {
  it("takes the chosen nodes out and nothing else", async () => {
    const { map, text } = await openTestMap(body, { confirm: () => true });
    await map.setShowAllText(true);
    const before = text();
    const { length } = map.getSnapshot().model.nodes;
    // Each pair comes once, a node with itself included: 3 nodes give 0-0, 0-1, 0-2, 1-1, 1-2 and
    // 2-2.
    const pairs = Array.from({ length }, (_, one) => Array.from({ length: length - one }, (_, by) => [one, one + by]));
    for (const [one, other] of pairs.flat() as [number, number][]) {
      const { nodes } = map.getSnapshot().model;
      const name = `${nodes[one]!.label}, ${nodes[other]!.label}`;
      const select = () => {
        const { nodes } = map.getSnapshot().model;
        map.selectMany([nodes[one]!.id, nodes[other]!.id]);
        return map.bulkSelectionText();
      };
      const taken = select();
      if (!taken) continue;
      // Lists keep duplicates, so a word that stood twice in the note must be found twice among
      // what is left and what was taken.
      const remaining = (after: string) => [...wordsOf(after), ...wordsOf(taken.text)].toSorted();
      for (const take of [
        () => map.bulkReplaceSelection(map.bulkSelectionText(), ""),
        () => map.bulkReplaceSelection(map.bulkSelectionText(), "[[New]]"),
        () => map.bulkDelete(),
      ]) {
        // Selected anew for each way of taking, since a change of the note empties the selection.
        select();
        const result = await take();
        expect(result.ok, name).toBe(true);
        // The link put in the gap would otherwise count as a word too many.
        const left = text().replace("[[New]]", "");
        expect(remaining(left), name).toEqual(wordsOf(before).toSorted());
        expect(headingsOf(left) + headingsOf(taken.text), name).toBe(headingsOf(before));
        map.undo();
        expect(text(), name).toBe(before);
      }
    }
  });

  it("undoes every command to the last byte, and loses no word but those deleted", async () => {
    const { map, text } = await openTestMap(body, { confirm: () => true });
    await map.setShowAllText(true);
    const before = text();
    const words = wordsOf(before).toSorted();
    let changes = 0;
    for (const [name, index, run] of everyCommand(map)) {
      const result = await run(map, map.getSnapshot().model.nodes[index]!.id);
      if (map.getSnapshot().labelEdit) map.endLabelEdit();
      if (map.getSnapshot().blockEdit) map.endBlockEdit();
      if (!result.ok) {
        expect(text(), name).toBe(before);
        continue;
      }
      if (text() === before) continue;
      changes += 1;
      const after = text();
      const left = wordsOf(after).toSorted();
      // The beginning of the name picks the rule, so a new command whose name starts with create
      // or delete falls under these.
      if (name.startsWith("create")) expect(left, name).toEqual([...words, "New"].toSorted());
      else if (!name.startsWith("delete")) expect(left, name).toEqual(words);
      if (!name.startsWith("delete")) expect(codeOf(after).toSorted(), name).toEqual(codeOf(before).toSorted());
      map.undo();
      expect(text(), name).toBe(before);
      map.redo();
      expect(text(), name).toBe(after);
      map.undo();
    }
    // Without this the test would pass even if the map refused every command.
    expect(changes).toBeGreaterThan(20);
  });
});
