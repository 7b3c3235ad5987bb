import type { VaultMaintenancePolicy } from "./storage-config";

/** For a folder the person sees and other programs write to. */
export const folderMaintenancePolicy: VaultMaintenancePolicy = Object.freeze({
  sweepLeftovers: true,
  purgeCalendar: true,
  repairRoots: true,
});

/** For storage that the system manages and may take away: folders that are missing there are not made anew. */
export const managedStorageMaintenancePolicy: VaultMaintenancePolicy = Object.freeze({
  sweepLeftovers: true,
  purgeCalendar: true,
  repairRoots: false,
});
