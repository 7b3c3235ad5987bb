import { discoveryOperations } from "./discovery";
import { feedOperations } from "./feed";
import { folderOperations } from "./folders";
import type { DataLayerInternals, DataLayerOperations } from "./internals";
import { lifecycleOperations } from "./lifecycle";
import { linkBindingOperations } from "./link-bindings";
import { linkOperations } from "./links";
import { moveOperations } from "./moves";
import { noteOperations } from "./notes";
import { auditOperations } from "./property-audit";
import { propertyDefinitionOperations } from "./property-definitions";
import { referenceRepairOperations } from "./reference-repair";
import { referenceOperations } from "./references";
import { renameOperations } from "./renames";
import { searchSourceOperations } from "./search-sources";
import { standInOperations } from "./stand-ins";
import { workspaceOperations } from "./workspace";
import { writeOperations } from "./writes";

export type OperationFamily = (data: DataLayerInternals) => Partial<DataLayerOperations>;

/** All families of the data layer. Where two have the same operation, the later one's counts. */
export const FAMILIES: readonly OperationFamily[] = [
  standInOperations,
  workspaceOperations,
  writeOperations,
  noteOperations,
  lifecycleOperations,
  discoveryOperations,
  feedOperations,
  searchSourceOperations,
  referenceOperations,
  referenceRepairOperations,
  auditOperations,
  propertyDefinitionOperations,
  renameOperations,
  linkOperations,
  linkBindingOperations,
  moveOperations,
  folderOperations,
];
