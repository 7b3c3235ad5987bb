import type { MindmapBulkOperations } from "../../contracts/controller";
import type { MindmapControllerInternals } from "../../contracts/internals";
import { bulkExtraction } from "./extraction";
import { bulkLineCommands } from "./line-rewrites";
import { bulkMoves } from "./moves";

/** Commands on all selected nodes. Those that can't take part are passed over and counted. */
export function bulkOperations(map: MindmapControllerInternals): MindmapBulkOperations {
  return { ...bulkMoves(map), ...bulkLineCommands(map), ...bulkExtraction(map) };
}
