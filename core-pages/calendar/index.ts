import { createCalendarPlanner } from "../../ui/calendar/views/planner/calendar-planner";
import type { CalendarPlanner } from "../../ui/calendar/views/planner/contracts";
import {
  type CalendarPlannerController,
  createCalendarPlannerController,
} from "../../ui/calendar/views/planner/planner-controller";
import { createConnectView } from "../../ui/shell/connect-view";
import { isDesktop } from "../../ui/shell/desktop";
import { buildElement } from "../../ui/shell/kit/build-element";
import { requestVaultFolder } from "../../ui/shell/vault-folder";
import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { openVaultData, whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/internals";
import "./calendar.css";

const renderConnectView = createConnectView({ chooseVaultFolder: requestVaultFolder, canChooseFolder: isDesktop });

/** A month with everything that has a date. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  let shown: { readonly planner: CalendarPlanner; readonly controller: CalendarPlannerController } | null = null;
  const close = () => {
    shown?.controller.destroy();
    shown?.planner.destroy();
    shown = null;
  };
  const show = (data: VaultDataLayer) => {
    close();
    const controller = createCalendarPlannerController({ ctx, data });
    const planner = createCalendarPlanner({
      ...controller.plannerOptions,
      views: ["month"],
      stateKey: "calendar-page-state",
      title: "Calendar",
      ariaLabel: "Month calendar",
      collapsible: false,
      onOpenTasks: ({ date, taskIds }) => ctx.navigate("tasks", { dueDate: date, taskIds }),
    });
    container.replaceChildren(buildElement("div", { class: "calendar-page-layout" }, planner.element));
    controller.attach(planner);
    controller.start();
    // In a low window the end of the month lies further down.
    planner.element.querySelector('[aria-current="date"]')?.scrollIntoView({ block: "nearest" });
    shown = { planner, controller };
  };
  ctx.setTitle("Calendar");
  if (!openVaultData()) renderConnectView(container, "Calendar", () => {});
  const stopWaiting = whenVaultOpens(show);
  return {
    focus: () => (shown ? shown.planner.focus() : container.querySelector("button")?.focus()),
    destroy() {
      stopWaiting();
      close();
      container.replaceChildren();
    },
  };
}
