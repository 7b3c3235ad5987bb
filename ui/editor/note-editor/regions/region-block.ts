import { REGION_BLOCK } from "../../../records/editor/constants";
import { normalizeRegionProps } from "../../../records/editor/regions";
import type { BlockHost } from "../stored-blocks/block-host";
import { type BlockDrawing, StoredBlockWidget } from "../stored-blocks/stored-block-widget";
import { RegionView } from "./region-view";

/** The regions that hosts have shown. Whether slots are being edited outlives a failed drawing. */
const regions = new WeakMap<BlockHost, RegionView>();

/** One to four slots side by side, each with something to show, in the text of a note. */
export class RegionBlockWidget extends StoredBlockWidget {
  protected override readonly className = "cm-quimbel-region-host";
  protected override readonly label = "Region";
  protected override readonly invalidAnchor = "This line should show a region, but can't be read.";

  protected override async draw({ host, noteId, blockId, readBlock, isWanted }: BlockDrawing): Promise<void> {
    const block = await readBlock();
    if (!isWanted()) return;
    if (block?.type !== REGION_BLOCK) {
      return host.showProblem("What this region holds isn't stored any more.");
    }
    let region = regions.get(host);
    if (region?.blockId !== blockId) {
      region = new RegionView(host, noteId, blockId);
      regions.set(host, region);
      host.clear();
    }
    region.show(normalizeRegionProps(block.props));
  }
}
