/*
 * Mounts the Tasks page: a calendar planner above a search view of the tasks. TasksLayout stands
 * between storage and view: it calls `show` with a configuration to draw, and changes made in the
 * view go back to it. The shared part of the layout is read and written through a DefinitionStore,
 * while the presentation stays in localStorage on the device. Requests to focus or reveal tasks
 * may come before the list has rows, so they are tried again as it changes.
 */
import { createCalendarPlanner } from "../../ui/calendar/views/planner/calendar-planner";
import { createCalendarPlannerController } from "../../ui/calendar/views/planner/planner-controller";
import { buildElement } from "../../ui/kit/build-element";
import { claimFocus } from "../../ui/kit/focus";
import { showToast } from "../../ui/kit/toast";
import { offersNewNotes } from "../../ui/note-actions/may-write";
import type { SearchConfig } from "../../ui/records/search/search-config";
import { parseTasksViewConfig, serializeTasksViewConfig } from "../../ui/records/search/tasks-view";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import type { SearchViewHandle } from "../../ui/results/contract/options";
import { rowsWithoutTemplates } from "../../ui/results/live-session";
import { mountSearchView } from "../../ui/results/mount";
import { pageViewOptions } from "../../ui/shell/page-host";
import { mountAskedPage } from "../../ui/shell/vault-page";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { TASKS_VIEW_PATH } from "../../ui/vault/data-layer/vault-files";
import { readDeviceKey } from "../../ui/vault/startup/device-keys";
import { revealRows, tryUntilListed } from "./reveal-tasks";
import { type DefinitionStore, TasksLayout } from "./tasks-layout";
import "./tasks.css";

const LOCKED = "The layout of this page can't be read, so it can't be changed now. Its file stays as it is.";
const NOT_VISIBLE = "None of that day’s tasks are visible in the current Tasks view.";

/** All tasks of the vault, in views that its devices share. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Tasks");
  ctx.setContext({ docId: null, docType: "task", selectedText: "" });
  return mountAskedPage(container, ctx, "Tasks", (data, wanted) => new TasksPage(container, ctx, data, wanted));
}

class TasksPage {
  private readonly status = buildElement("p", { class: "tasks-config-status", role: "status", hidden: true });
  private readonly results = buildElement("div", { class: "tasks-search-view" });
  private readonly layout: TasksLayout;
  private readonly endings: (() => void)[] = [];
  private readonly scopeKey: string;
  private view: SearchViewHandle | null = null;
  private stopRevealing = () => {};
  private stopFocusing = () => {};
  private isLocked = false;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
    params: PageParams,
  ) {
    // Part of each storage key below, so that layouts of different scopes on one device stay
    // apart.
    this.scopeKey = data.getLocalSettingsScopeKey();
    const key = `tasks-presentation-v2:${this.scopeKey}`;
    const isShared = data.workspacePolicy.kind === "shared-workspace";
    // In a shared workspace the definition is kept on the device, otherwise in the vault.
    this.layout = new TasksLayout({
      store: isShared ? deviceStore(`tasks-definition-v2:${this.scopeKey}`) : vaultStore(data),
      presentation: {
        read: () => readDeviceKey(localStorage, key),
        write: (text) => localStorage.setItem(key, text),
      },
      show: (config, isLocked) => this.show(config, isLocked),
      tell: (message) => showToast({ message }),
    });
    const planner = this.openPlanner(data);
    container.replaceChildren(buildElement("div", { class: "tasks-page-layout" }, planner, this.status, this.results));
    // A definition kept on the device has no vault file to watch.
    if (!isShared) this.endings.push(data.onVaultFileChange(TASKS_VIEW_PATH, () => void this.layout.refresh()));
    // The parameters wait for the layout, as `receive` works on the view and that is null until
    // `show` has mounted one.
    void this.layout.open().then(() => this.receive(params));
  }

  /** The first task, once there is one to go on from, unless somebody is in the list by then to write one. */
  focus(): void {
    // Claimed now but asked only when a row turns up, which can be much later.
    const mayTakeFocus = claimFocus();
    this.stopFocusing();
    this.stopFocusing = tryUntilListed(this.results, () => {
      // Inputs and buttons can have this tabindex as well, but the row itself is wanted.
      const row = this.results.querySelector<HTMLElement>('.quimbel-search-results [tabindex="0"]:not(input, button)');
      const isThere = this.results.contains(document.activeElement);
      if (row && !isThere && mayTakeFocus()) row.focus({ preventScroll: true });
      // A row ends the attempts even if it was not focused. Otherwise a later change of the list
      // could still pull the focus away from where somebody works.
      return row !== null;
    });
  }

  /** Other pages ask for a new task, or to see certain ones. */
  receive({ newTask, taskIds }: PageParams): void {
    if (newTask) this.view?.openNewRow();
    if (!Array.isArray(taskIds) || taskIds.length === 0) return;
    // Rows carry their ids as text in `data-id`, so numbers would never match.
    const ids = taskIds.map(String);
    // A newer request replaces the one before, including its message about tasks that were not
    // found.
    this.stopRevealing();
    let hasTurned = false;
    const reveal = () => {
      // Runs again at each change of the list. Say it is empty at first: nothing happens. Then
      // rows come without the wanted ones, and their page is asked for, once. When that page is
      // drawn, the next run finds them and the attempts end.
      if (revealRows(this.results, ids)) return true;
      // Once there are rows, the wanted ones may be on another page.
      if (!hasTurned && this.results.querySelector("[data-id]")) {
        hasTurned = true;
        this.view?.showPageOf(ids).catch((error) => console.warn("The page of the tasks was not found", error));
      }
      return false;
    };
    // The message appears only when the time for trying runs out, not when a newer request or
    // `destroy` stops it.
    this.stopRevealing = tryUntilListed(this.results, reveal, () => showToast({ message: NOT_VISIBLE }));
  }

  destroy(): void {
    for (const end of this.endings) end();
    this.stopRevealing();
    this.stopFocusing();
    // While its layout still listens: what is being typed belongs to it.
    this.view?.destroy();
    this.layout.close();
  }

  /** The next days stand above the tasks. */
  private openPlanner(data: VaultDataLayer): HTMLElement {
    const { ctx } = this;
    const controller = createCalendarPlannerController({ ctx, data });
    const planner = createCalendarPlanner({
      ...controller.plannerOptions,
      views: ["summary", "week"],
      onOpenCalendar: () => ctx.navigate("calendar"),
    });
    controller.attach(planner);
    controller.start();
    // These run in order at `destroy`, so the controller ends before the planner it is attached
    // to.
    this.endings.push(
      () => controller.destroy(),
      () => planner.destroy(),
    );
    return planner.element;
  }

  private show(config: SearchConfig, isLocked: boolean): void {
    // With the same lock state the mounted view takes the new configuration in place. A change of
    // the lock needs a new view, since `configurationReadOnly` is given at mounting.
    if (this.view && isLocked === this.isLocked) {
      this.view.update(config);
      return;
    }
    this.isLocked = isLocked;
    this.status.hidden = !isLocked;
    this.status.textContent = isLocked ? LOCKED : "";
    // The old view has to go first, as the new one is mounted in the same element.
    this.view?.destroy();
    const changed = (next: SearchConfig) => this.layout.change(next);
    this.view = mountSearchView(this.results, config, changed, null, {
      ...pageViewOptions(this.ctx),
      emptyState: {
        icon: "tasks",
        title: "Nothing to do yet",
        text: offersNewNotes(this.data)
          ? "Write down what you don't want to keep in your head. To bring boxes from a note here, select them there and choose “Extract”, “Lines to tasks”."
          : "Those that somebody writes down in this folder are shown here.",
      },
      queryReadOnly: true,
      allowNewViews: true,
      includePrivate: true,
      allowDataExport: true,
      rowHandlePlacement: "inline",
      searchNodeKey: "tasks",
      rowSource: rowsWithoutTemplates(this.data),
      autoAssignIdOnConfigWrite: false,
      persistActiveView: false,
      presentationLocal: true,
      // More than widths comes this way, such as the order of columns: the layout tells what is shared.
      onPresentationChange: changed,
      // Which view is open is told apart from changes of the configuration.
      onActiveViewChange: (viewId) => this.layout.showView(viewId),
      viewStateStorageKey: `tasks-search-view-state-v2:${this.scopeKey}`,
      configurationReadOnly: isLocked,
    });
  }
}

function vaultStore(data: VaultDataLayer): DefinitionStore {
  return {
    read: () => data.readVaultTasksViewConfig(),
    update: (change) => data.updateVaultTasksViewConfig(change),
  };
}

/** People who share a workspace each arrange the page for themselves. */
function deviceStore(key: string): DefinitionStore {
  return {
    async read() {
      const text = readDeviceKey(localStorage, key);
      // Null means that nothing is stored yet. The parser takes bytes, as from a file, so the text
      // is encoded first.
      return text === null ? null : parseTasksViewConfig(new TextEncoder().encode(text));
    },
    // Takes only `next` from the change and overwrites what was stored, without merging. If
    // localStorage refuses the write, for instance because it is full, the promise rejects.
    async update({ next }) {
      localStorage.setItem(key, new TextDecoder().decode(serializeTasksViewConfig(next)));
      return next;
    },
  };
}
