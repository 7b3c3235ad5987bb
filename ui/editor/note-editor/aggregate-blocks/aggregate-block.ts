/*
 * Draws a stored aggregate block inside a note. The block's settings and the function that mounts
 * the widget are fetched together, then the widget is mounted in an element given to the host.
 * Changes made in it return through the host's `store` callback. A block that is absent or of
 * another type leads to a problem message instead, which may offer to create one.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { createAggregateWidgetConfig, normalizeAggregateWidget } from "../../../records/canvas/aggregate-widget";
import { AGGREGATE_BLOCK } from "../../../records/editor/constants";
import { previewServices } from "../../kit/preview/services";
import { editorVault } from "../../kit/state-values";
import type { BlockHost } from "../stored-blocks/block-host";
import { blockInteraction } from "../stored-blocks/interaction-options";
import { changeStoredBlock } from "../stored-blocks/stored-block";
import { type BlockDrawing, StoredBlockWidget } from "../stored-blocks/stored-block-widget";

/** A total, an average or another figure over what a query finds, in the text of a note. */
export class AggregateBlock extends StoredBlockWidget {
  protected override readonly className = "cm-quimbel-aggregate-host";
  protected override readonly label = "Aggregate block";
  protected override readonly invalidAnchor = "This line should show figures, but can't be read.";

  protected override async draw({ host, noteId, blockId, readBlock, isWanted }: BlockDrawing): Promise<void> {
    // Neither load needs the other, so they run side by side; if either fails, the whole drawing
    // rejects.
    const [mountAggregateWidget, block] = await Promise.all([loadAggregateWidget(), readBlock()]);
    // The drawing may have become unwanted during the wait, so this comes before anything is shown
    // in the host.
    if (!isWanted()) return;
    if (block?.type !== AGGREGATE_BLOCK) return showMissingAggregate(host, noteId, blockId);
    if (block.props["unavailable"] === true) return host.showProblem("Aggregate unavailable in shared workspaces");
    // Read once per drawing: when configuration is read-only, the widget gets null instead of a
    // change callback.
    const isFixed = host.view.state.facet(blockInteraction).configurationReadOnly;
    host.showView(block.props, (store) => {
      const element = buildElement("div");
      host.show(element);
      return mountAggregateWidget(element, {
        config: block.props,
        noteId,
        widgetId: blockId,
        hostKind: "note",
        onConfigChange: isFixed
          ? null
          : (config) =>
              store({ noteId, blockId, type: AGGREGATE_BLOCK, props: { ...normalizeAggregateWidget(config) } }),
      });
    });
  }
}

/** The card, loaded when the first note shows one. */
export async function loadAggregateWidget() {
  // The service is optional. As the function is async, the error below reaches callers as a
  // rejected promise.
  const load = previewServices().loadAggregateView;
  if (!load) throw new Error("Live figures can't be shown here.");
  return (await load()).mountAggregateWidget;
}

function showMissingAggregate(host: BlockHost, noteId: string, blockId: string): void {
  const { state } = host.view;
  const { allowMissingBlockRepair } = state.facet(blockInteraction);
  // The click handler discards this promise, so failures have to be caught in here to be told to
  // the user.
  const create = async () => {
    const made = { id: blockId, type: AGGREGATE_BLOCK, props: { ...createAggregateWidgetConfig("type:note") } };
    try {
      // Somebody may have brought the settings back in the meantime.
      await changeStoredBlock(state.facet(editorVault), noteId, blockId, (stored) => (stored ? null : made));
      host.drawAgain();
    } catch (error) {
      host.tellFailure(error);
    }
  };
  const button = createButton({ label: "Create", small: true, onClick: () => void create() });
  // The button is offered only with a non-empty note ID and where repair is allowed; otherwise the
  // message stands alone.
  host.showProblem(`Aggregate block "${blockId}" is missing.`, noteId && allowMissingBlockRepair ? button : null);
}
