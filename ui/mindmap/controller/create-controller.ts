import type { MindmapController, MindmapControllerOptions } from "../contracts/controller";
import type { MindmapControllerInternals } from "../contracts/internals";
import { FAMILIES } from "./families";
import { ControllerFrame } from "./frame";

/** Opens a note as a map. The host closes it with `dispose`. */
export function createMindmapController(options: MindmapControllerOptions): MindmapController {
  const frame = new ControllerFrame(options);
  const map = frame as ControllerFrame & MindmapControllerInternals;
  for (const family of FAMILIES) Object.assign(map, family(map));
  frame.join(map);
  return map;
}
