import { buildElement } from "../../../kit/build-element";
import { SEARCH_BLOCK } from "../../../records/editor/constants";
import { type BlockDrawing, StoredBlockWidget } from "../stored-blocks/stored-block-widget";
import { loadLiveSearch } from "./live-search";

/** A live list of notes in the text of a note. */
export class SearchBlockWidget extends StoredBlockWidget {
  protected override readonly className = "cm-quimbel-search-block-host";
  protected override readonly label = "Search block";
  protected override readonly invalidAnchor = "This line should show a search, but can't be read.";

  protected override async draw({ host, noteId, blockId, readBlock, isWanted }: BlockDrawing): Promise<void> {
    const [mount, block] = await Promise.all([loadLiveSearch(), readBlock()]);
    if (!isWanted()) return;
    if (block?.type !== SEARCH_BLOCK) {
      return host.showProblem("What this search looks for isn't stored any more.");
    }
    if (block.props["unavailable"] === true) return host.showProblem("Search unavailable in shared workspaces");
    host.showView(block.props, (store) => {
      const element = buildElement("div", { class: "cm-quimbel-search-host", "data-other-notes": "" });
      // The view measures itself as it is mounted, so it has to stand in the page by then.
      host.show(element);
      return mount(element, block.props, host.view.state, (props) =>
        store({ noteId, blockId, type: SEARCH_BLOCK, props: { ...props } }),
      );
    });
  }
}
