/*
 * Turns the settings tabs into one flat list of typeahead entries by reading what their panels
 * hold at that moment. A panel that is still empty gives only the entry of its tab, which can be
 * found by its keywords. Each entry carries the tab's id and the element to go to, so the list has
 * to be built again once the panels' contents change.
 */
import { collapseWhitespace, makeTypeaheadEntry, type TypeaheadEntry } from "../../ui/kit/typeahead";

export interface SearchedTab {
  readonly id: string;
  readonly label: string;
  readonly groupLabel: string;
  /** Words for what the tab shows only once it is opened. */
  readonly keywords?: string;
  readonly panel: HTMLElement;
}

export type SettingsSearchEntry = TypeaheadEntry<{
  readonly kind: "tab" | "section" | "setting";
  readonly label: string;
  readonly desc?: string;
  readonly keywords?: string;
  readonly path: readonly string[];
  /** The tab that holds it. */
  readonly sectionId: string;
  readonly element: HTMLElement;
  readonly settingId: string | null;
}>;

const TITLE = "settings-section-title";

/** Everything on the page that somebody may look for: each tab, then its titles, then its rows. */
export function buildSettingsSearchIndex(tabs: readonly SearchedTab[]): readonly SettingsSearchEntry[] {
  return tabs.flatMap(({ id, label, groupLabel, keywords, panel }) => {
    const shown = (selector: string) =>
      [...panel.querySelectorAll<HTMLElement>(selector)].filter((element) => !element.closest("[hidden]"));
    const sections = shown(`.${TITLE}`).map((element) => {
      const title = collapseWhitespace(element.textContent);
      // An empty title yields an empty string here, which the filter at the end removes along with
      // the null of a nameless row.
      return title && makeTypeaheadEntry(entry("section", title, [label], element));
    });
    const settings = shown(".settings-row").map((row) => {
      const element = row.querySelector(".settings-label");
      const description = element?.querySelector(".settings-label-desc")?.textContent ?? "";
      const name = collapseWhitespace(ownText(element));
      if (name === "") return null;
      // A row "Size" under the title "Text" in the tab "Look" gets the path Look, Text; without a
      // title the path is just Look.
      const section = findRowSectionTitle(row, panel);
      return makeTypeaheadEntry({
        ...entry("setting", name, section ? [label, section] : [label], row),
        desc: description,
        keywords: row.dataset.keywords ?? "",
        settingId: row.dataset.settingId ?? null,
      });
    });
    const tab = makeTypeaheadEntry({ ...entry("tab", label, [groupLabel], panel), keywords });
    return [tab, ...sections, ...settings].filter((found) => found !== null && found !== "");

    function entry(kind: SettingsSearchEntry["kind"], name: string, path: readonly string[], element: HTMLElement) {
      return { kind, label: name, path, sectionId: id, element, settingId: null as string | null };
    }
  });
}

/** The title under which a row stands. One without a title takes that of the section around it. */
function findRowSectionTitle(row: HTMLElement, panel: HTMLElement): string {
  let section = row.closest<HTMLElement>(".settings-section");
  // Climbs from the innermost section outwards and stops at the panel's edge, so a title from
  // outside the panel is never taken.
  while (section && panel.contains(section)) {
    const own = [...section.children].find((child) => child.classList.contains(TITLE));
    // A title that is a direct child comes first. Failing that, the first one deeper inside
    // serves, even if it belongs to a nested section.
    const title = collapseWhitespace((own ?? section.querySelector(`.${TITLE}`))?.textContent);
    if (title !== "") return title;
    // The search goes on from the parent, as closest would otherwise match this same section again
    // and the loop wouldn't end.
    section = section.parentElement?.closest<HTMLElement>(".settings-section") ?? null;
  }
  return "";
}

/** A label's text without its description. */
function ownText(label: Element | null): string {
  // A missing label gives an empty text, and the row is then left out. The pieces are joined with
  // a space so that words from neighbouring nodes don't run together.
  return [...(label?.childNodes ?? [])]
    .filter((node) => !(node instanceof Element && node.classList.contains("settings-label-desc")))
    .map((node) => node.textContent)
    .join(" ");
}
