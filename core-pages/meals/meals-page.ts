/*
 * Puts the week planner, the recipes and the shopping lists under one header and shows one of them
 * at a time. Links, history and clicks on the tabs all end in show, which swaps the panel and its
 * actions and refreshes the tab. Changes in the vault or the settings, a new day and the window's
 * getting the focus lead to a slightly delayed refresh of the shown tab alone; the others catch up
 * when they are shown. The tabs live as long as the page, and destroy ends them together with the
 * listeners.
 */
import { buildElement } from "../../ui/kit/build-element";
import { whenDayChanges } from "../../ui/kit/day-change";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { MEALS_TABS, type MealsTab, PageServices, type TabPorts, type TabView } from "./page-services";
import { PlanTab } from "./plan-tab";
import { RecipesTab } from "./recipes-tab";
import { ShoppingTab } from "./shopping-tab";
import "./meals.css";

const SHOWN_TYPES = ["meal", "recipe", "shopping-list"];
/** One act may change several notes. */
const REFRESH_DELAY_MS = 30;

/** The planner, the recipe library and the shopping lists, each in a tab. */
export class MealsPage {
  private readonly root = buildElement("div", { class: "meals-page" });
  private readonly subtitle = buildElement("p", { class: "meals-subtitle", role: "status" });
  private readonly actions = buildElement("div", { class: "meals-header-actions" });
  private readonly body = buildElement("div", { class: "meals-body" });
  private readonly tabButtons: readonly HTMLButtonElement[];
  private readonly services: PageServices;
  private readonly plan: PlanTab;
  private readonly tabs: Readonly<Record<MealsTab, TabView>>;
  private readonly endings: (() => void)[];
  private current: MealsTab = "plan";
  private refreshTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(container: HTMLElement, ctx: PageContext, data: VaultDataLayer, params: PageParams) {
    this.services = new PageServices(data, ctx);
    const portsOf = (tab: MealsTab): TabPorts => ({
      services: this.services,
      setSubtitle: (text) => {
        // A hidden tab may have something to say too; its text must not replace that of the tab on
        // show.
        if (tab === this.current) this.subtitle.textContent = text;
      },
    });
    const shopping = new ShoppingTab(portsOf("shopping"));
    // The plan hands its range of days straight to the shopping tab, without a change of tab by
    // this page.
    this.plan = new PlanTab(portsOf("plan"), (range) => void shopping.createList(range));
    this.tabs = { plan: this.plan, recipes: new RecipesTab(portsOf("recipes")), shopping };
    this.tabButtons = MEALS_TABS.map(({ id, label }) =>
      buildElement("button", {
        type: "button",
        class: "meals-tab",
        role: "tab",
        value: id,
        text: label,
        onClick: () => this.choose(id),
        onKeydown: (event) => this.pressTabKey(event),
      }),
    );
    this.root.append(
      buildElement(
        "header",
        { class: "meals-header" },
        buildElement("div", { class: "meals-heading" }, buildElement("h1", { text: "Meals" }), this.subtitle),
        buildElement(
          "div",
          { class: "kit-segmented meals-tabs", role: "tablist", "aria-label": "Meals" },
          this.tabButtons,
        ),
        this.actions,
      ),
      this.body,
    );
    container.replaceChildren(buildElement("div", { class: "meals-container" }, this.root));
    this.endings = this.follow(data);
    // Needs the tabs and their buttons, so it comes after them. The page opens on the plan unless
    // the params name another tab.
    this.receive({ tab: "plan", ...params });
  }

  focus(): void {
    if (this.current === "plan") this.plan.focus();
    else this.body.querySelector<HTMLElement>('[tabindex="0"], button')?.focus({ preventScroll: true });
  }

  /** Shows what a link or an earlier step in the page's history leads to. */
  receive({ tab, date }: PageParams): void {
    const known = MEALS_TABS.find(({ id }) => id === tab)?.id;
    if (typeof date === "string") this.plan.show(date);
    // An unknown tab counts as none. A date alone leads to the plan, and with neither the current
    // tab stays; recipes with a date shows the recipes but still moves the plan to that date.
    this.show(known ?? (typeof date === "string" ? "plan" : this.current));
  }

  destroy(): void {
    this.services.isDestroyed = true;
    // A refresh that is still waiting must not reach tabs that have been destroyed.
    clearTimeout(this.refreshTimer);
    for (const end of this.endings) end();
    for (const tab of Object.values(this.tabs)) tab.destroy();
    this.root.remove();
  }

  private follow(data: VaultDataLayer): (() => void)[] {
    const refresh = () => {
      // Each change starts the wait anew: changes at 0, 10 and 20 ms give a single refresh at
      // about 50 ms.
      clearTimeout(this.refreshTimer);
      this.refreshTimer = setTimeout(() => this.tabs[this.current].refresh(), REFRESH_DELAY_MS);
    };
    // Another day may have begun while nobody looked.
    const listening = new AbortController();
    const { signal } = listening;
    window.addEventListener("quimbel:settings-changed", refresh, { signal });
    window.addEventListener("focus", refresh, { signal });
    return [
      data.onVaultChange(({ affectedTypes, fullReset }) => {
        // After a full reset the list of types isn't asked.
        if (fullReset || affectedTypes.some((type) => SHOWN_TYPES.includes(type))) refresh();
      }),
      () => listening.abort(),
      whenDayChanges(refresh),
    ];
  }

  private choose(tab: MealsTab): void {
    this.show(tab);
    // Only a choice made on the page adds a step to the history; receive calls show directly, so
    // that going back adds none.
    this.services.ctx.pushNav?.({ tab, ...(tab === "plan" && { date: this.plan.date }) });
  }

  private pressTabKey(event: KeyboardEvent): void {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (step === undefined) return;
    event.preventDefault();
    const at = this.tabButtons.indexOf(event.currentTarget as HTMLButtonElement);
    // The length is added because a remainder can be negative: left from the first of three tabs
    // gives (0 - 1 + 3) % 3 = 2, the last one.
    const next = this.tabButtons[(at + step + this.tabButtons.length) % this.tabButtons.length]!;
    next.focus();
    // Goes through choose, so the arrow keys also leave a step in the history.
    next.click();
  }

  private show(tab: MealsTab): void {
    const { panel, actions } = this.tabs[tab];
    // Set before the refresh below, since setSubtitle compares with it.
    this.current = tab;
    this.root.dataset["tab"] = tab;
    for (const button of this.tabButtons) {
      const isShown = button.value === tab;
      button.classList.toggle("is-active", isShown);
      button.setAttribute("aria-selected", String(isShown));
      // Only the shown tab is a stop for the Tab key; the arrow keys reach the others.
      button.tabIndex = isShown ? 0 : -1;
    }
    // A panel that stays keeps what has the focus and how far it was scrolled.
    if (panel.parentElement !== this.body) {
      this.body.replaceChildren(panel);
      this.actions.replaceChildren(buildElement("div", { class: "meals-actions-group" }, actions));
    }
    this.tabs[tab].refresh();
  }
}
