/*
 * Runs a calendar manager beside a sync controller until it is disposed, and decides whether the
 * manager has a folder to write to. The manager gets no fixed scope but asks through callbacks,
 * which read what `FolderScope` last took from the controller. Both kinds of status change make
 * `FolderScope` look again, and a difference starts the manager once more.
 */
import { CalendarReplicaManager } from "../calendar/replica/calendar-manager";
import type { CalendarScope, CalendarUnavailableReason } from "../calendar/replica/contracts";
import { installCalendarManager } from "../calendar/views/planner/calendar-manager-port";
import type { SyncController } from "../sync/runner/sync-controller";
import type { WindowCalendars } from "../sync/sync-screens-port";

/** Imports the events of outside calendars into the folder that a controller syncs. */
export function openWindowCalendars(controller: SyncController): WindowCalendars {
  const { client, session, state } = controller.deps;
  const folder = new FolderScope(controller);
  const manager = new CalendarReplicaManager({
    client: client.calendar,
    session,
    state,
    getScope: () => folder.scope,
    getLocalStateId: () => controller.syncedFolder()?.localStateId ?? null,
    getUnavailableReason: () => folder.unavailableReason,
  });
  const look = () => {
    // A difference counts in both directions: the manager is started also when the scope has just
    // become null.
    if (folder.look()) void manager.start();
  };
  const endings = [controller.onStatusChange(look), controller.onWorkspaceStatusChange(look)];
  // The constructor of `FolderScope` has looked already, so this may well find no difference. The
  // start below doesn't depend on it.
  look();
  void manager.start();
  const hide = installCalendarManager(manager);
  return {
    manager,
    async dispose() {
      hide();
      // The listeners go before the manager is destroyed, so that no status change starts it
      // meanwhile.
      for (const end of endings) end();
      await manager.destroy();
    },
  };
}

/** Whether events may be written into the open folder. */
class FolderScope {
  scope: CalendarScope | null = null;
  private folder: ReturnType<SyncController["syncedFolder"]> = null;
  private hasCaughtUp = false;

  constructor(private readonly controller: SyncController) {
    this.look();
  }

  /** Whether anything is other than before. */
  look(): boolean {
    // Taking `unavailableReason` here runs its getter with the old folder and the old
    // `hasCaughtUp`. The last line runs it again with the new ones.
    const { controller, unavailableReason } = this;
    const { kind } = controller.status();
    const folder = controller.workspaceStatus().kind === "personal" ? controller.syncedFolder() : null;
    // Compared by identity: another folder must see "online" for itself before it can be used.
    if (folder !== this.folder) this.hasCaughtUp = false;
    this.folder = folder;
    // Another device may have imported the same events, and somebody may have written in their notes since.
    this.hasCaughtUp ||= kind === "online";
    // Having been online once is enough. A later status keeps the folder usable, unless it is
    // "observer".
    const usable = this.hasCaughtUp && kind !== "observer" ? folder : null;
    // Two nulls give undefined twice and count as the same. With an unchanged id the scope stays
    // the same object.
    const isSame = usable?.localStateId === this.scope?.localStateId;
    if (!isSame) {
      const { data } = controller.deps;
      this.scope = usable && { localStateId: usable.localStateId, serverVaultId: usable.vaultId, data };
    }
    return !isSame || unavailableReason !== this.unavailableReason;
  }

  /**
   * For a personal workspace the folder is asked about first, then whether it has caught up. An
   * observer that was online before gets "inactive".
   */
  get unavailableReason(): CalendarUnavailableReason {
    const { kind } = this.controller.workspaceStatus();
    if (kind !== "personal") return kind === "shared-workspace" ? kind : "workspace-unavailable";
    if (!this.folder) return "local-only";
    return this.hasCaughtUp ? "inactive" : "workspace-unavailable";
  }
}
