import type { MindmapController } from "../contracts/controller";
import type { MindmapControllerInternals, MindmapSharedSteps } from "../contracts/internals";
import { bulkOperations } from "./bulk/bulk-commands";
import { editingOperations } from "./editing";
import { nodeOperations } from "./nodes";
import { positionOperations } from "./positions";
import { viewOperations } from "./view";

const families = [
  viewOperations,
  positionOperations,
  editingOperations,
  nodeOperations,
  bulkOperations,
] as const satisfies readonly ((map: MindmapControllerInternals) => Partial<Operations>)[];

type Operations = MindmapController & MindmapSharedSteps;
type OperationsOf<Family> = Family extends (map: MindmapControllerInternals) => infer Provided ? keyof Provided : never;
type Missing = Exclude<keyof Operations, OperationsOf<(typeof families)[number]>>;
/** All families of a map's operations. The compiler names one here that is declared and that none of them has. */
export const FAMILIES: readonly [Missing] extends readonly [never] ? typeof families : Missing = families;
