/*
 * Lines up the functions that each build one part of the data layer's operations, and lets the
 * compiler check that together they cover the whole interface. Nothing is called here: the list
 * holds the functions themselves, and whoever uses it passes in the internals. The types below are
 * worked out from the list, so a new family needs only its import and its entry to be counted.
 */
import { auditOperations } from "./audit/property-audit";
import { calendarEventOperations } from "./calendar/calendar-events";
import { assetOperations } from "./files/assets";
import { rawFileOperations } from "./files/raw-files";
import { sidecarOperations } from "./files/sidecars";
import { historyOperations } from "./history/history";
import { importOperations } from "./import/imports";
import { inkOperations } from "./ink/ink-notes";
import type { DataLayerInternals } from "./internals";
import { discoveryOperations } from "./lifecycle/discovery";
import { feedOperations } from "./lifecycle/feed";
import { lifecycleOperations } from "./lifecycle/lifecycle";
import { searchSourceOperations } from "./lifecycle/search-sources";
import { linkBindingOperations } from "./links/link-bindings";
import { linkOperations } from "./links/links";
import { lockedNoteOperations } from "./locked/locked-notes";
import { folderOperations } from "./moves/folders";
import { moveOperations } from "./moves/moves";
import { renameOperations } from "./moves/renames";
import { flashcardOperations } from "./notes/flashcards";
import { habitOperations } from "./notes/habits";
import { markdownFileOperations } from "./notes/markdown-files";
import { mealOperations } from "./notes/meals";
import { noteOperations } from "./notes/notes";
import { textOperations } from "./notes/present-text";
import { taskOperations } from "./notes/tasks";
import { pluginOperations } from "./plugins/plugins";
import { referenceRepairOperations } from "./references/reference-repair";
import { referenceOperations } from "./references/references";
import { placementOperations } from "./settings/placements";
import { savedViewOperations } from "./settings/saved-views";
import { settingsOperations } from "./settings/settings-documents";
import type { DataLayerOperations } from "./vault-data-layer";
import { sharingOperations } from "./workspace/sharing";
import { workspaceOperations } from "./workspace/workspace";
import { writeOperations } from "./writing/writes";

/**
 * The check depends on "as const" with "satisfies", which keep each function's own return type.
 * Annotated as an array of functions returning Partial<DataLayerOperations>, every family would
 * seem to have every operation, and a gap would go unnoticed.
 */
const families = [
  workspaceOperations,
  writeOperations,
  noteOperations,
  markdownFileOperations,
  textOperations,
  taskOperations,
  habitOperations,
  flashcardOperations,
  mealOperations,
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
  lockedNoteOperations,
  inkOperations,
  pluginOperations,
  importOperations,
  calendarEventOperations,
  sharingOperations,
] as const satisfies readonly ((data: DataLayerInternals) => Partial<DataLayerOperations>)[];

/**
 * Distributes over the union of families, so families returning { a } and { b } give "a" | "b".
 * Taking keyof the union of their results would leave only the keys they share.
 */
type OperationsOf<Family> = Family extends (data: DataLayerInternals) => infer Operations ? keyof Operations : never;
/**
 * Comes to never once every declared operation has a family. It looks one way only: a key that a
 * family returns beyond the declared ones doesn't show up here.
 */
type Missing = Exclude<keyof DataLayerOperations, OperationsOf<(typeof families)[number]>>;
/**
 * All families of the data layer. Where two have the same operation, the later one's counts. The compiler names an
 * operation here that is declared and that none of them has.
 */
export const FAMILIES: readonly [Missing] extends readonly [never] ? typeof families : Missing = families;
