import { assetOperations } from "./assets";
import { discoveryOperations } from "./discovery";
import { feedOperations } from "./feed";
import { folderOperations } from "./folders";
import { historyOperations } from "./history";
import type { DataLayerInternals, DataLayerOperations } from "./internals";
import { lifecycleOperations } from "./lifecycle";
import { linkBindingOperations } from "./link-bindings";
import { linkOperations } from "./links";
import { moveOperations } from "./moves";
import { noteOperations } from "./notes";
import { placementOperations } from "./placements";
import { auditOperations } from "./property-audit";
import { rawFileOperations } from "./raw-files";
import { referenceRepairOperations } from "./reference-repair";
import { referenceOperations } from "./references";
import { renameOperations } from "./renames";
import { savedViewOperations } from "./saved-views";
import { searchSourceOperations } from "./search-sources";
import { settingsOperations } from "./settings-documents";
import { sidecarOperations } from "./sidecars";
import { taskOperations } from "./tasks";
import { workspaceOperations } from "./workspace";
import { writeOperations } from "./writes";

export type OperationFamily = (data: DataLayerInternals) => Partial<DataLayerOperations>;

/** All families of the data layer. Where two have the same operation, the later one's counts. */
export const FAMILIES: readonly OperationFamily[] = [
  workspaceOperations,
  writeOperations,
  noteOperations,
  taskOperations,
  lifecycleOperations,
  discoveryOperations,
  feedOperations,
  searchSourceOperations,
  referenceOperations,
  referenceRepairOperations,
  auditOperations,
  historyOperations,
  settingsOperations,
  sidecarOperations,
  assetOperations,
  rawFileOperations,
  savedViewOperations,
  placementOperations,
  renameOperations,
  linkOperations,
  linkBindingOperations,
  moveOperations,
  folderOperations,
];
