/*
 * Formats the day of a journal entry for its heading, and keeps a strip of days above the entry
 * and a footer below it. The strip and the footer are each made once, by the first call of show
 * that finds a journal entry with a date. Later calls hand the new entry to what is there, and a
 * note that is no such entry has both taken down.
 */
import { buildElement } from "../../kit/build-element";
import { formatViewDate } from "../../records/search/date-display";
import { getSettings } from "../../vault/settings/settings";
import type { EditorPaneOptions, JournalDateNavigation } from "./contracts";
import { createTodayJournalFooter, type TodayJournalFooter } from "./today-journal-footer";

export interface JournalEntry {
  readonly type: string;
  readonly date: unknown;
  readonly title: string;
}

/** The day of an entry as its heading shows it. */
export function journalHeading(date: string): string {
  const { general } = getSettings();
  return formatViewDate(date, general, general.journalFileHeaderDateFormat, general.journalFileHeaderDateCustomFormat);
}

/** What stands around the text of a journal entry, and of no other note: the days above, today's template below. */
export class JournalExtras {
  private strip: { readonly element: HTMLElement; readonly navigation: JournalDateNavigation } | null = null;
  private footer: TodayJournalFooter | null = null;

  constructor(
    private readonly options: EditorPaneOptions,
    private readonly places: { readonly main: HTMLElement; readonly below: HTMLElement },
  ) {}

  show({ type, date, title }: JournalEntry): void {
    // The date comes unchecked from the note's properties, hence the test of its type. Changing a
    // journal into another type ends here, too.
    if (type !== "journal" || typeof date !== "string" || date === "") {
      this.destroy();
      return;
    }
    const { noteId, journalFooter, createJournalNavigation, linkPolicy, onHoverWikilink } = this.options;
    if (this.strip) this.strip.navigation.select(date);
    else if (createJournalNavigation) {
      const element = buildElement("div", { class: "editor-pane-journal-days" });
      this.places.main.prepend(element);
      this.places.main.classList.add("editor-pane-main--journal");
      this.strip = { element, navigation: createJournalNavigation(element, date) };
    }
    const entry = { journalId: noteId, journalDate: date, journalTitle: title };
    if (this.footer) this.footer.refresh(entry);
    else if (journalFooter) {
      const container = buildElement("div");
      // The container must be on the page's side of the text before the footer is built into it.
      this.places.below.after(container);
      this.footer = createTodayJournalFooter({
        ...entry,
        container,
        source: journalFooter,
        linkPolicy,
        onHoverWikilink,
      });
    }
  }

  destroy(): void {
    this.strip?.navigation.destroy();
    this.strip?.element.remove();
    // With both fields back at null, a later show builds them afresh.
    this.strip = null;
    this.places.main.classList.remove("editor-pane-main--journal");
    this.footer?.destroy();
    this.footer = null;
  }
}
