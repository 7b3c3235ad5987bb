import { createCalendarPlanner } from "../../ui/calendar/views/planner/calendar-planner";
import { createCalendarPlannerController } from "../../ui/calendar/views/planner/planner-controller";
import { buildElement } from "../../ui/kit/build-element";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { mountVaultPage } from "../../ui/shell/vault-page";
import "./calendar.css";

/** A month with everything that has a date. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Calendar");
  return mountVaultPage(container, "Calendar", (data) => {
    const controller = createCalendarPlannerController({ ctx, data });
    const planner = createCalendarPlanner({
      ...controller.plannerOptions,
      views: ["month"],
      stateKey: "calendar-page-state",
      title: "Calendar",
      ariaLabel: "Month calendar",
      collapsible: false,
      // Folders that somebody shares have no calendars of their own.
      ...(data.workspaceContext.kind !== "shared-workspace" && {
        onConnectCalendar: () => ctx.navigate("settings", { section: "calendar" }),
      }),
      onOpenTasks: ({ date, taskIds }) => ctx.navigate("tasks", { dueDate: date, taskIds }),
    });
    container.replaceChildren(buildElement("div", { class: "calendar-page-layout" }, planner.element));
    controller.attach(planner);
    controller.start();
    // In a low window the end of the month lies further down. The frame that shows the page lays it out anyway.
    requestAnimationFrame(() =>
      planner.element.querySelector('[aria-current="date"]')?.scrollIntoView({ block: "nearest" }),
    );
    return {
      focus: () => planner.focus(),
      destroy() {
        controller.destroy();
        planner.destroy();
      },
    };
  });
}
