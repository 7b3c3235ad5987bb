import { nextTurn } from "../../shared/fs/next-turn";
import { buildElement } from "../../ui/kit/build-element";
import { isShown } from "../../ui/kit/focus";
import { createIcon } from "../../ui/kit/icons";
import { afterNextFrame } from "../../ui/kit/next-frame";
import { whenReleased } from "../../ui/kit/pressed";
import { createTypeahead, flashScrollTarget } from "../../ui/kit/typeahead";
import type { PageId } from "../../ui/records/workspace/core-pages";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { hasPage, workspaceState } from "../../ui/records/workspace/workspace-state";
import { resetFolderSuggestions } from "../../ui/shell/settings/folder-input";
import { availableSettingsTabs, type SettingsTabEntry } from "../../ui/shell/settings/settings-tabs";
import { whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { onChange } from "../../ui/vault/settings/settings";
import { buildSettingsSearchIndex, type SettingsSearchEntry } from "./search-index";
import type { MountedTab, SettingsPagePorts, SettingsTabContent } from "./tab";
import { isOwnChange } from "./values";
import "./settings-page.css";

interface TabRecord {
  readonly tab: SettingsTabEntry;
  readonly content: SettingsTabContent;
  readonly button: HTMLButtonElement;
  readonly panel: HTMLElement;
  /** Counts the mounts: only the newest one may stay. */
  generation: number;
  mounted: MountedTab | null;
  /** Settings changed elsewhere since it was filled. */
  isStale: boolean;
}

/** A field in which somebody may be in the middle of a word, or of a choice. Older browsers pass over what they don't know. */
const FILLED_IN = ':is(input:not([type="checkbox"], [type="radio"], [type="button"]), textarea, select:open)';

/** The frame of the settings: tabs in groups, and one search over all that they hold. */
export class SettingsPage implements SettingsPagePorts {
  data: VaultDataLayer | null = null;
  private isDestroyed = false;
  private tabs = new Map<string, TabRecord>();
  private active = "";
  private entries: readonly SettingsSearchEntry[] | null = null;
  private stopSearch = () => {};
  private readonly stopFollowing: () => void;
  private readonly stopWaiting: () => void;
  private select = buildElement("select");
  private search = buildElement("input");
  private panels = buildElement("div");
  /** Until its first frame. */
  private isNew = true;
  /** The id of the setting that somebody was led to, until the page has the focus. */
  private wanted: unknown;

  constructor(
    private readonly container: HTMLElement,
    readonly ctx: PageContext,
    private readonly contents: Readonly<Record<string, SettingsTabContent>>,
  ) {
    let isBuilt = false;
    this.stopWaiting = whenVaultOpens((data) => {
      this.data = data;
      // Whoever opens the page before the vault is there has seen empty lists.
      if (isBuilt) this.rebuild();
      return () => {
        this.data = null;
      };
    });
    this.build(ctx.initialParams ?? {});
    this.wanted = ctx.initialParams?.["setting"];
    isBuilt = true;
    this.stopFollowing = onChange(() => {
      // Settings may be open twice, and only the page where one has pressed shows the change already.
      if (isOwnChange() && container.contains(document.activeElement)) return;
      for (const record of this.tabs.values()) {
        record.isStale = record.content.followsSettings === true && record.generation > 0;
      }
      void this.followSettings();
    });
    container.addEventListener("focusout", this.leave);
  }

  hasPage(id: PageId): boolean {
    return hasPage(id);
  }

  openTab(id: string): void {
    this.chooseTab(id);
    this.focusTab(id);
  }

  navigate(params: PageParams): void {
    const id = params["section"];
    if (typeof id === "string") this.activateSettingsTab(id, params);
    this.wanted = params["setting"];
  }

  rebuild(): void {
    if (this.isDestroyed) return;
    const scrolled = this.tabs.get(this.active)?.panel.scrollTop ?? 0;
    const section = this.active;
    this.release();
    this.build({ section });
    this.tabs.get(section)?.panel.scrollTo({ top: scrolled });
  }

  focus(): void {
    const rows = this.tabs.get(this.active)?.panel.querySelectorAll<HTMLElement>("[data-setting-id]") ?? [];
    const wanted = [...rows].find(({ dataset }) => dataset["settingId"] === this.wanted);
    this.wanted = undefined;
    if (wanted) {
      flashScrollTarget(wanted, { focusControl: true });
      // Whoever comes back to the page, or starts with it, types elsewhere.
      this.ctx.keepNav?.({ section: this.active });
      return;
    }
    // The browser lays out the page first. What nobody has seen yet it lays out with the next frame.
    this.panels.hidden = this.isNew;
    this.search.focus({ preventScroll: true });
    this.panels.hidden = false;
  }

  destroy(): void {
    // Before anything else: whatever is still being loaded has to find it.
    this.isDestroyed = true;
    this.stopFollowing();
    this.stopWaiting();
    this.container.removeEventListener("focusout", this.leave);
    this.release();
    this.container.replaceChildren();
  }

  /** Only the next task knows where the focus has gone. */
  private readonly leave = () => void setTimeout(() => this.followSettings());

  /** Fills tabs anew whose settings changed elsewhere, each as soon as nobody fills in one of its fields. */
  private async followSettings(): Promise<void> {
    if (![...this.tabs.values()].some(({ isStale }) => isStale)) return;
    await whenReleased(this.container);
    if (this.isDestroyed) return;
    for (const record of this.tabs.values()) {
      const { panel, isStale } = record;
      const focused = document.activeElement;
      if (!isStale || (panel.contains(focused) && focused?.matches(FILLED_IN))) continue;
      const { scrollTop } = panel;
      void this.mountTab(record, {});
      panel.scrollTop = scrollTop;
    }
  }

  private build(params: PageParams): void {
    resetFolderSuggestions();
    this.tabs = new Map();
    this.active = "";
    const nav = buildElement("nav", {
      class: "settings-tabs",
      role: "tablist",
      "aria-label": "Settings",
      "aria-orientation": "vertical",
      onKeydown: (event) => this.moveFocus(event),
    });
    this.panels = buildElement("div", { class: "settings-panels" });
    this.select = buildElement("select", {
      class: "settings-tab-select kit-input",
      "aria-label": "Section",
      onChange: () => this.chooseTab(this.select.value),
    });
    const groups = new Map<string, { readonly tabs: HTMLElement; readonly options: HTMLOptGroupElement }>();
    for (const tab of availableSettingsTabs(workspaceState.pages)) {
      let group = groups.get(tab.group);
      if (!group) {
        const label = buildElement("span", {
          class: "settings-tab-group-label",
          "aria-hidden": "true",
          text: tab.group,
        });
        const tabs = buildElement("div", { class: "settings-tab-group", role: "presentation" }, label);
        group = { tabs, options: buildElement("optgroup", { label: tab.group }) };
        nav.append(tabs);
        this.select.append(group.options);
        groups.set(tab.group, group);
      }
      const record = this.registerSettingsTab(tab);
      group.tabs.append(record.button);
      group.options.append(buildElement("option", { value: tab.id, text: tab.label }));
      this.panels.append(record.panel);
    }
    this.container.replaceChildren(
      buildElement(
        "div",
        { class: "settings-page" },
        buildElement(
          "header",
          { class: "settings-header" },
          buildElement("h1", { text: "Settings" }),
          this.createSearch(),
          this.select,
        ),
        buildElement("div", { class: "settings-body" }, nav, this.panels),
      ),
    );
    const wanted = params["section"];
    const first = this.tabs.keys().next().value ?? "";
    this.activateSettingsTab(typeof wanted === "string" && this.tabs.has(wanted) ? wanted : first, params);
    void this.fillSearchedTabs();
  }

  /** One after the other, once the tab that is open can be seen. */
  private async fillSearchedTabs(): Promise<void> {
    const { tabs } = this;
    await afterNextFrame();
    this.isNew = false;
    for (const record of tabs.values()) {
      if (this.isDestroyed || this.tabs !== tabs) return;
      this.fillIfSearched(record);
      await nextTurn();
    }
  }

  private fillIfSearched(record: TabRecord): void {
    if (record.content.isEager && record.generation === 0) void this.mountTab(record, {});
  }

  private registerSettingsTab(tab: SettingsTabEntry): TabRecord {
    const { id, label } = tab;
    const button = buildElement("button", {
      type: "button",
      class: "settings-tab",
      id: `settings-tab-${id}`,
      role: "tab",
      tabindex: "-1",
      "data-tab": id,
      "aria-controls": `settings-panel-${id}`,
      "aria-selected": "false",
      text: label,
      onClick: () => this.chooseTab(id),
    });
    const panel = buildElement("div", {
      class: "settings-panel",
      id: `settings-panel-${id}`,
      role: "tabpanel",
      "data-panel": id,
      "aria-labelledby": button.id,
    });
    const record: TabRecord = {
      tab,
      content: this.contents[id]!,
      button,
      panel,
      generation: 0,
      mounted: null,
      isStale: false,
    };
    this.tabs.set(id, record);
    return record;
  }

  private chooseTab(id: string): void {
    this.activateSettingsTab(id);
    this.ctx.keepNav?.({ section: id });
  }

  private activateSettingsTab(id: string, params: PageParams = {}): void {
    const wanted = this.tabs.get(id);
    if (!wanted) return;
    this.active = id;
    this.select.value = id;
    for (const { button, panel } of this.tabs.values()) {
      const isActive = panel === wanted.panel;
      button.classList.toggle("active", isActive);
      button.setAttribute("aria-selected", String(isActive));
      button.tabIndex = isActive ? 0 : -1;
      // Not by the hidden attribute, which would also hide the rows from the search.
      panel.classList.toggle("active", isActive);
    }
    if (wanted.generation === 0) this.mountTab(wanted, params);
    else wanted.mounted?.navigate?.(params);
  }

  /** Fills a tab. What finishes after the page is gone, or after a newer mount, is let go at once. */
  private async mountTab(record: TabRecord, params: PageParams): Promise<void> {
    const { tab, content, panel } = record;
    const generation = ++record.generation;
    record.isStale = false;
    record.mounted?.destroy?.();
    record.mounted = null;
    panel.replaceChildren();
    const isStale = () => this.isDestroyed || record.generation !== generation;
    try {
      const mounting = content.mount(panel, this, params);
      const mounted = (mounting instanceof Promise ? await mounting : mounting) ?? null;
      if (isStale()) mounted?.destroy?.();
      else record.mounted = mounted;
    } catch (error) {
      if (isStale()) return;
      console.warn("[settings]", error);
      const { title, text } = content.failure ?? {
        title: `${tab.label} unavailable`,
        text: "Leave Settings and try again.",
      };
      panel.replaceChildren(
        buildElement(
          "div",
          { class: "settings-info-card", role: "status" },
          buildElement("strong", { text: title }),
          buildElement("span", { text: (error instanceof Error && error.message) || text }),
        ),
      );
    }
  }

  private release(): void {
    this.stopSearch();
    for (const record of this.tabs.values()) {
      record.generation += 1;
      record.mounted?.destroy?.();
      record.mounted = null;
    }
  }

  private createSearch(): HTMLElement {
    this.search = buildElement("input", {
      type: "text",
      id: "settings-search",
      class: "kit-input",
      placeholder: "Search settings",
      "aria-label": "Search settings",
      // Rows come and go with what is set.
      onFocus: () => {
        this.entries = null;
      },
    });
    const box = buildElement("div", { class: "settings-search kit-search" }, createIcon("search"), this.search);
    const typeahead = createTypeahead<SettingsSearchEntry>({
      input: this.search,
      container: box,
      listLabel: "Matching settings",
      emptyText: "No matching settings",
      getEntries: () => {
        for (const record of this.tabs.values()) this.fillIfSearched(record);
        this.entries ??= buildSettingsSearchIndex(
          [...this.tabs.values()].map(({ tab, panel }) => ({ ...tab, groupLabel: tab.group, panel })),
        );
        return this.entries;
      },
      onSelect: (entry, { viaKeyboard }) => this.reveal(entry, viaKeyboard),
    });
    this.stopSearch = typeahead.destroy;
    return box;
  }

  private reveal({ kind, sectionId, element }: SettingsSearchEntry, viaKeyboard: boolean): void {
    this.activateSettingsTab(sectionId);
    if (kind === "tab") {
      element.scrollTop = 0;
      if (viaKeyboard) this.focusTab(sectionId);
    } else flashScrollTarget(element, { focusControl: viaKeyboard && kind === "setting" });
  }

  /** A narrow page has one field in place of its tabs. */
  private focusTab(id: string): void {
    const button = this.tabs.get(id)?.button;
    const control = button && isShown(button) ? button : this.select;
    control.focus({ preventScroll: true });
  }

  /** The arrows go from tab to tab, as in every list of tabs. */
  private moveFocus(event: KeyboardEvent): void {
    const ids = [...this.tabs.keys()];
    const at = ids.indexOf(this.active);
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: ids.length - 1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    this.openTab(ids.at(next % ids.length)!);
  }
}
