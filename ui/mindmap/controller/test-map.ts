/*
 * Opens a note in a test world and puts a map controller on it, with small in-memory ports for
 * layout, title and heading anchors. The map works through a projection of one opening of the
 * note, while the returned `note` is another, so a test can change the text from outside and read
 * what the map wrote. The layout is shared through `host`, and the helpers look nodes up in the
 * latest snapshot.
 */
import { createNoteProjection } from "../../editor/surfaces/projection/open-projection";
import { TestWorld } from "../../note-session/test-world";
import { normalizeMindmapProps } from "../../records/canvas/mindmap-state";
import type { MindmapControllerOptions } from "../contracts/controller";
import type { MindmapViewState } from "../contracts/view-state";
import { createMindmapHistory } from "../history/mindmap-history";
import { parseMindmapSource } from "../source/parse-source";
import { withLayoutFields } from "../view-state/layout-fields";
import { createMindmapController } from "./create-controller";

/** A note that is open as a map, for tests. `note` is another view of the same note. */
export async function openTestMap(body: string, options: Partial<MindmapControllerOptions> = {}) {
  const world = new TestWorld(body);
  const note = await world.open();
  const projection = createNoteProjection(await world.open(), { kind: "whole" });
  const bodyHistory = projection.createBodyHistory();
  // The layout is replaced as a whole on a change, so read it through `host` each time; a copy
  // taken earlier goes stale.
  const host = { layout: {} as MindmapViewState };
  const journal = createMindmapHistory({
    bodyHistory,
    readLayout: () => host.layout,
    applyLayout(fields) {
      host.layout = normalizeMindmapProps(withLayoutFields(host.layout, fields));
    },
  });
  let anchors = 0;
  // Given options come last and replace whole ports. With another historyPort, the returned
  // bodyHistory and journal are no longer those of the map.
  const map = createMindmapController({
    projection,
    historyPort: { bodyHistory, journal },
    anchorPort: {
      async ensureHeadingAnchor(_, { headingRange, sourceIndex }) {
        anchors += 1;
        note.replaceRange(headingRange.to, headingRange.to, ` <!--mm:new${anchors}-->`);
        const { text = "", revision } = projection.getCurrent();
        // The insertion has shifted what follows, so the text is parsed anew. It stays within the
        // heading's line and adds no heading, which is why the old index still finds the same one.
        const source = parseMindmapSource(text, revision);
        return { blockId: `new${anchors}`, heading: source.headings[sourceIndex]!, source };
      },
    },
    layoutPort: {
      getCurrent: () => host.layout,
      update(next) {
        host.layout = next;
        return true;
      },
    },
    metadataPort: { getTitle: () => "Plan" },
    ...options,
  });
  return {
    world,
    note,
    map,
    host,
    bodyHistory,
    journal,
    text: () => note.getCurrent().body,
    /** The id of the node with a label. */
    idOf(label: string): string {
      // Where several nodes share a label, the first in the model's order is taken.
      const node = map.getSnapshot().model.nodes.find((one) => one.label === label);
      if (!node) throw new Error(`The map shows no "${label}".`);
      return node.id;
    },
    labels: () => map.getSnapshot().model.nodes.map(({ label }) => label),
  };
}
