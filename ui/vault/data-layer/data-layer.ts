/*
 * Builds one object out of shared state and the operations of every family. The frame comes first,
 * with defaults for some of what `deps` leaves out; each family then gets the same object and adds
 * its members to it, and the file keys are taken last.
 */
import type { DataLayerDeps } from "./deps";
import { FAMILIES } from "./families";
import type { DataLayerFrame, DataLayerInternals } from "./internals";
import { LifecyclePhases } from "./lifecycle/lifecycle-phases";
import { takeFileKeys } from "./notes/file-keys";
import { idOfFile } from "./notes/id-of-file";
import { PERSONAL_WORKSPACE } from "./workspace/workspace-context";
import { PERSONAL_POLICY } from "./workspace/workspace-policies";
import { WorkspaceState } from "./workspace/workspace-state";
import { NameReservations } from "./writing/name-reservations";

/** Puts the data layer of a vault together. Call `init` before anything else. */
export function createDataLayerInternals(deps: DataLayerDeps): DataLayerInternals {
  const frame: DataLayerFrame = {
    deps,
    fs: deps.fs,
    backgroundFs: deps.fs.createBackgroundIoScope?.() ?? deps.fs,
    index: deps.index,
    history: deps.history,
    workspace: new WorkspaceState(PERSONAL_WORKSPACE, PERSONAL_POLICY),
    phases: new LifecyclePhases(),
    names: new NameReservations(),
    ownWrites: new Map(),
    syncHook: null,
    now: deps.now ?? Date.now,
    monotonicNow: deps.monotonicNow ?? (() => performance.now()),
    createId: deps.createId ?? (() => crypto.randomUUID()),
    idOfFile: deps.idOfFile ?? idOfFile,
  };
  // The cast runs ahead of the facts: until the loop ends, members of later families are missing,
  // so a family may use them only in calls that come afterwards.
  const data = frame as DataLayerInternals;
  for (const family of FAMILIES) {
    // As they stand: getters must go on answering anew.
    Object.defineProperties(data, Object.getOwnPropertyDescriptors(family(data)));
  }
  takeFileKeys(data);
  return data;
}
