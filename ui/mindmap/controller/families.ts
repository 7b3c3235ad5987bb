import type { MindmapController } from "../contracts/controller";
import type { MindmapControllerInternals, MindmapSharedSteps } from "../contracts/internals";
import { bulkOperations } from "./bulk/bulk-commands";
import { editingOperations } from "./editing";
import { nodeOperations } from "./nodes";
import { positionOperations } from "./positions";
import { viewOperations } from "./view";

/** All families of a map's operations. */
export const FAMILIES = [
  viewOperations,
  positionOperations,
  editingOperations,
  nodeOperations,
  bulkOperations,
] as const satisfies readonly ((map: MindmapControllerInternals) => Partial<Operations>)[];

type Operations = MindmapController & MindmapSharedSteps;
type OperationsOf<Family> = Family extends (map: MindmapControllerInternals) => infer Provided ? keyof Provided : never;
type Missing = Exclude<keyof Operations, OperationsOf<(typeof FAMILIES)[number]>>;
/** Names the operations that are declared but that no family has, if there are any. */
export const missingOperations: readonly [Missing] extends readonly [never] ? null : Missing = null;
