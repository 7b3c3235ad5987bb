/*
 * Measures typing in a heading's label of a large mindmap, laying the map out, and moving many
 * headings at once. Typing goes through a bound text surface made of two variables, `label` and
 * `type`, and the drawing that follows is held back in `drawMap`, so that it can be timed with the
 * key or left out. A subscriber routes the connectors of each new model as part of that drawing.
 * Before the typing rows are written, the routes and the note's text are checked.
 */
import { createNoteProjection } from "../../ui/editor/surfaces/projection/open-projection";
import { bindBlockText } from "../../ui/mindmap/block-text/bind-block-text";
import { openTestMap } from "../../ui/mindmap/controller/test-map";
import { layoutMindmap } from "../../ui/mindmap/layout/layout-mindmap";
import { connectorEnds } from "../../ui/mindmap/routing/geometry";
import { routeConnectors } from "../../ui/mindmap/routing/route-connectors";
import { parseMindmapSource } from "../../ui/mindmap/source/parse-source";
import { parseHeadingOutline } from "../../ui/note/text/headings";
import type { Bench } from "./bench";

const HEADINGS = 2_000;
const KEYS = 200;
const MOVED = 100;

/**
 * A key in a heading's label until its letter can be painted, and until the map is drawn, which follows then, beside
 * reading the outline of the same text once; the layout alone; and a command on many headings, each of which is read
 * again before it is written.
 */
export default async function measure(bench: Bench): Promise<void> {
  const text = longNote();
  // The work meant for after the paint is kept here instead of being run, which lets the benchmark
  // decide when the map is drawn.
  let drawMap = () => {};
  const { map, world } = await openTestMap(text, {
    afterPaint(work) {
      drawMap = work;
    },
  });
  let label = "";
  // Does nothing until the binding registers its listener, which takes its place; `key` calls it
  // as an editor would after a change.
  let type = (_: string) => {};
  await bindBlockText({
    noteId: "n",
    blockId: "h999",
    surface: {
      getText: () => label,
      setText: (next) => {
        label = next;
      },
      onTextChange(listener) {
        type = listener;
        return () => {};
      },
    },
    open: async (_, descriptor, options) => createNoteProjection(await world.open(), descriptor, options),
  });
  let paths: readonly string[] = [];
  let drawn: unknown = null;
  map.subscribe(({ model, connector }) => {
    // Snapshots that bring the same model object need no new routes, so their cost stays out of
    // the drawing.
    if (model === drawn) return;
    drawn = model;
    const { nodes, edges } = model;
    const boxes = new Map(
      nodes.map((node) => {
        const { id, x, y, width, height } = node;
        return [id, { node, box: { id, left: x, top: y, right: x + width, bottom: y + height } }];
      }),
    );
    // One array shared by all routes, which holds the boxes of their own ends too; those are named
    // apart in `ends`.
    const blocks = Array.from(boxes.values(), ({ box }) => box);
    const routes = edges.map(({ source, target }) => {
      const [from, to] = [boxes.get(source)!, boxes.get(target)!];
      return { points: connectorEnds(from.node, to.node), blocks, ends: [from.box, to.box] };
    });
    paths = routeConnectors(routes, connector);
  });
  // Adds a letter each time, so that no two runs hand over the same text.
  const key = () => {
    label = `${label.trimEnd()}x`;
    type(label);
  };
  const letter = await bench.median(key, KEYS);
  const ours = await bench.median(() => {
    key();
    drawMap();
  }, KEYS);
  // Guards against timing nothing: there must be a route for each heading, and the label must have
  // reached the source of the note.
  if (paths.length !== HEADINGS || !map.getSnapshot().source.content.includes(label.trimEnd())) {
    throw new Error("The map doesn't show what was typed.");
  }
  const reference = await bench.median(() => parseHeadingOutline(text), KEYS);
  const name = `a key in a label of a ${HEADINGS.toLocaleString("en")}-heading map`;
  bench.row(`${name}, of 16 ms`, letter, 16);
  bench.row("  with the new drawing, to reading the outline", ours, reference);
  map.dispose();

  const source = parseMindmapSource(text, 0);
  const layout = await bench.median(() => layoutMindmap(source, {}), 21);
  bench.row(`a map of ${HEADINGS.toLocaleString("en")} headings laid out, of 50 ms`, layout, 50);
  // Each count gets a map of its own from the same text, so the second isn't affected by what the
  // first has moved.
  const few = await timeMoves(text, 10);
  const many = await timeMoves(text, MOVED);
  // Ten headings are scaled to a hundred, so the ratio is about 1 if the cost grows in step with
  // their number, and about 10 if it grows with the square.
  bench.row(`${MOVED} headings moved at once, to ten times 10`, many, few * (MOVED / 10));
}

/** Moves the first headings that have none below them behind the last one of the note. */
async function timeMoves(text: string, count: number): Promise<number> {
  const { map } = await openTestMap(text);
  const { nodes } = map.getSnapshot().model;
  // Level 4 is the deepest in the note, so these have nothing below them. There are 500, and the
  // count must stay below that: the last one is the destination and may not be among those moved.
  const leaves = nodes.filter((node) => node.kind === "heading" && node.level === 4);
  map.selectMany(leaves.slice(0, count).map(({ id }) => id));
  const start = performance.now();
  const { applied } = map.bulkMove({ destination: leaves.at(-1)!, placement: "after" });
  const ms = performance.now() - start;
  if (applied !== count) throw new Error(`Only ${applied} of ${count} headings were moved.`);
  map.dispose();
  return ms;
}

/**
 * Levels run from 1 to 4 and start over, and every third heading has an anchor. Heading 999 gets
 * level 4 and the anchor h999, which is the block that the typing above is bound to; another count
 * or step could take that anchor away.
 */
function longNote(): string {
  const words = "Some words in a paragraph that goes on for a while, as paragraphs do in long notes.\n";
  return Array.from({ length: HEADINGS }, (_, index) => {
    const anchor = index % 3 === 0 ? ` <!--mm:h${index}-->` : "";
    return `${"#".repeat(1 + (index % 4))} Heading ${index}${anchor}\n\n${words.repeat(5)}\n`;
  }).join("");
}
