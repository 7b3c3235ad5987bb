import { describe, expect, it } from "vitest";
import { AWKWARD_NOTES } from "../commands/test-notes";
import type { MindmapCommandResult, MindmapController } from "../contracts/controller";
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

const codeOf = (text: string) => text.match(/^(```|~~~)[\s\S]*?^\1$/gm) ?? [];
const wordsOf = (text: string) => text.replace(/<!--mm:\w+(?: bg=#\w+)?-->/g, "").match(/[\p{L}\p{N}]+/gu) ?? [];

describe.each(AWKWARD_NOTES)("a map of a note with %s", (_, body) => {
  it("undoes every command to the last byte, and loses no word but those deleted", async () => {
    const { map, text } = await openTestMap(body, { confirm: () => true });
    map.setShowAllText(true);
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
      if (name.startsWith("create")) expect(left, name).toEqual([...words, "New"].toSorted());
      else if (!name.startsWith("delete")) expect(left, name).toEqual(words);
      if (!name.startsWith("delete")) expect(codeOf(after).toSorted(), name).toEqual(codeOf(before).toSorted());
      map.undo();
      expect(text(), name).toBe(before);
      map.redo();
      expect(text(), name).toBe(after);
      map.undo();
    }
    expect(changes).toBeGreaterThan(20);
  });
});
