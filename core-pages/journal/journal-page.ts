/*
 * Shows the days of a journal in a windowed feed and lets them be written in place. The list of
 * entries comes from the vault, is filled up with days that have no file, and is what the feed
 * reads; mounted days with a note have a view in a map keyed by date. Vault changes end in
 * takeEntries, which brings views, date navigation, scrubber and feed in line with the new list.
 * Going to a day leads from selectDay through openDay and reveal to the activation of its editor.
 * These steps wait for files, so the page may be destroyed in between, which is checked before
 * going on.
 */
import { MoveHorizontal } from "lucide";
import { messageOf } from "../../shared/error-message";
import { journalHeading } from "../../ui/editor/pane/journal-extras";
import { buildElement } from "../../ui/kit/build-element";
import { createIconButton } from "../../ui/kit/controls";
import { claimFocus } from "../../ui/kit/focus";
import { isTypingKept, keepTyping } from "../../ui/kit/keep-typing";
import { openMenu } from "../../ui/kit/menu";
import { showToast } from "../../ui/kit/toast";
import { createJournalDateNavigation, type JournalDateNavigation } from "../../ui/note-actions/journal/date-navigation";
import {
  ensureJournalEntry,
  isDateKey,
  type JournalEntry,
  listJournalEntries,
} from "../../ui/note-actions/journal/journal-entry";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { makeNote } from "../../ui/shell/make-note";
import { isReadableWidth, onReadableWidthChange, toggleReadableWidth } from "../../ui/shell/readable-width";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { changedBy, isFromHere } from "../../ui/vault/index/changed-by";
import { fileChangesOf } from "../../ui/vault/index/file-changes";
import { onDateFormatsChange } from "../../ui/vault/settings/settings";
import { DayView } from "./day-view";
import { dayLabel, daysBetween } from "./days";
import { removeEmptyJournals } from "./empty-journals";
import { createJournalScrubber, type JournalScrubber } from "./scrubber";
import { WindowedFeed } from "./windowed-feed";

/** The journal as one feed of days, newest first, in which one writes where one reads. */
export class JournalPage {
  /**
   * Newest first, and replaced as a whole, never changed in place. An entry with an empty id is
   * the place of today, for which there is no file yet.
   */
  private entries: readonly JournalEntry[];
  /**
   * Holds mounted days that have a note. The place of today is only an element in the panel and
   * has no view here.
   */
  private readonly days = new Map<string, DayView>();
  private readonly feed: WindowedFeed<JournalEntry, string>;
  private readonly layout = buildElement("div", { class: "journal-layout" });
  private readonly panel = buildElement("div", { class: "feed-panel" });
  private readonly navigation: JournalDateNavigation;
  private readonly scrubber: JournalScrubber;
  private readonly widthToggle: HTMLButtonElement;
  /**
   * Run by destroy, to undo what the constructor has subscribed to.
   */
  private readonly endings: (() => void)[] = [];
  /**
   * The day whose editor was activated last. It is null again once that day is unmounted or its
   * note is about to be removed.
   */
  private activeDate: string | null = null;
  /** The day on which the page was opened, or that its person has gone on to since. */
  private day = today();
  /**
   * In milliseconds. Moved on only while the page can be seen, so time spent hidden counts as
   * rest.
   */
  private lastUsed = Date.now();
  /** Days that were asked for, and don't have the caret yet. */
  private selecting = 0;
  /**
   * Keeps a second cleanup from starting while the first still reads files or waits for an answer.
   */
  private isCleaning = false;
  private isDestroyed = false;
  /**
   * Takes away the last message about a day that couldn't be opened, so that repeated attempts
   * don't pile up.
   */
  private dropProblem = () => {};
  /**
   * The animation frame that followScroll has asked for, or 0 if none is due.
   */
  private frame = 0;
  private changing = 0;

  constructor(
    private readonly container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
  ) {
    // Navigation and scrubber get the entries as the vault lists them. The feed alone gets the
    // list with the added places.
    const entries = listJournalEntries(data);
    this.entries = this.withPlaces(entries);
    this.navigation = createJournalDateNavigation({
      entries,
      onSelectDate: (date) => {
        // Typing is kept from the click on, before the day is loaded, and handed over once
        // selecting has ended, with word on whether an editor has the caret.
        const handOverTyping = keepTyping();
        void this.selectDay(date).finally(() => handOverTyping(this.hasCaret));
      },
    });
    this.scrubber = createJournalScrubber({
      entries,
      // Revealing scrolls to a day without activating it, and makes no entry where there is none.
      onRevealDate: (date) => void this.reveal(date),
      onWheel: (delta) => this.panel.scrollBy({ top: delta }),
    });
    this.widthToggle = createIconButton({
      label: "Toggle readable width",
      icon: MoveHorizontal,
      pressed: isReadableWidth(),
      onClick: toggleReadableWidth,
      attributes: { class: "kit-icon-button journal-width-toggle" },
    });
    const actions = createIconButton({
      label: "Journal actions",
      icon: "more",
      onClick: () =>
        openMenu({
          anchor: actions,
          label: "Journal actions",
          align: "end",
          entries: [{ label: "Remove empty journals", danger: true, onSelect: () => void this.removeEmpty() }],
        }),
      attributes: { class: "kit-icon-button journal-actions-menu-button", "aria-haspopup": "menu" },
    });
    this.layout.append(
      buildElement(
        "header",
        { class: "journal-header" },
        buildElement("h1", { class: "journal-title", text: "Journal" }),
        this.navigation.element,
        this.widthToggle,
        actions,
      ),
      buildElement("div", { class: "journal-body has-scrubber" }, this.panel, this.scrubber.element),
    );
    container.replaceChildren(this.layout);
    this.showWidth();
    this.feed = new WindowedFeed<JournalEntry, string>({
      element: this.panel,
      // Read anew through the function, because takeEntries puts another array in its place.
      getItems: () => this.entries,
      keyOf: ({ date }) => date,
      // Today's place has nothing to read and loads as empty text. A note that the vault doesn't
      // find loads as null.
      async loadItem({ id }) {
        return id === "" ? "" : ((await data.get(id))?.content ?? null);
      },
      mountItem: (entry, content, before) => this.mountDay(entry, content, before),
      unmountItem: ({ date }, element) => {
        this.unmountDay(date);
        element.remove();
      },
      // A day keeps its editor while the caret is in it. What was written in the others is saved as they go.
      canUnmount: ({ date }, element) => !element.contains(document.activeElement) && !this.days.get(date)?.isDeleted,
      labels: {
        before: (count) => `Load newer entries (${count} more)`,
        after: (count) => `Load older entries (${count} more)`,
      },
      renderEnd: ({ date }) =>
        buildElement(
          "div",
          { class: "feed-end-marker" },
          buildElement("div", { class: "feed-end-marker-title", text: "Beginning of your journal" }),
          buildElement("div", { class: "feed-end-marker-detail", text: `First entry · ${dayLabel(date)}` }),
        ),
      onChange: () => this.drawGaps(),
    });
    this.panel.addEventListener("scroll", this.followScroll, { passive: true });
    const back = new AbortController();
    for (const type of ["pointermove", "keydown"]) {
      // Captured on the container, so that comeBack sees a key before the editor does and can
      // still hold it back.
      container.addEventListener(type, this.comeBack, { capture: true, signal: back.signal });
    }
    window.addEventListener("focus", this.comeBack, { signal: back.signal });
    document.addEventListener("visibilitychange", this.comeBack, { signal: back.signal });
    this.endings.push(
      () => back.abort(),
      onReadableWidthChange(() => this.showWidth()),
      onDateFormatsChange(() => this.showHeadings()),
      data.onVaultChange((event) => {
        // A folder of ten thousand notes moves as one change.
        const known = new Set<string | undefined>(this.entries.map(({ id }) => id));
        // A change may come without meta, as its type allows, so a note also counts as a journal
        // entry if its id is in the feed. The ids are collected before takeEntries replaces the
        // list.
        const isJournal = ({ id, meta }: { readonly id?: string; readonly meta?: { readonly type?: string } | null }) =>
          meta?.type === "journal" || known.has(id);
        const changed = fileChangesOf(event).filter(isJournal);
        // Deletions from elsewhere are marked first. Otherwise takeEntries would find the date
        // without an entry and unmount a day in which somebody is writing.
        for (const { id, kind, origin } of changed) {
          if (kind === "deleted" && !isFromHere(origin)) this.keepWhileWriting(id, changedBy(origin).kind === "device");
        }
        if (changed.length > 0 || event.fullReset) this.takeEntries();
        // Comes after takeEntries, since refreshDay looks the note up in the new list.
        for (const { id } of changed) if (id) void this.refreshDay(id);
      }),
    );
  }

  /** Opens on today, with the caret in it, unless another day is asked for. */
  async start(params: PageParams): Promise<void> {
    // Claimed before the first wait, and handed through to the activation that comes several waits
    // later.
    const mayFocus = claimFocus();
    // A request for today wins over a date, and a date that isn't a valid key counts as none.
    const wanted = isDateKey(params.date) && !params.focusToday ? params.date : null;
    await this.untilCaret(async () => {
      // The days that are there can be read at once, also where today's can't be made.
      const [newest] = this.entries;
      // Only a day with a file is jumped to here. If 2026-02-10 is asked for and has no entry, the
      // feed first shows its newest day, and selectDay then makes the entry and goes there.
      if (wanted || newest) await this.feed.jumpTo((wanted && this.has(wanted) ? wanted : newest?.date) ?? "");
      await this.selectDay(wanted ?? today(), mayFocus);
      // Needs the editor of the active day, so it waits for selectDay. That one shows its errors
      // instead of throwing them, so this line is reached after a failure too.
      this.insertWanted(params);
    });
  }

  receive(params: PageParams): void {
    const { focusToday, date } = params;
    // Without a date, the page moves only if its day is over: opened on 5 March and called again
    // on 6 March, it goes to the 6th, while on the 5th it stays where it is. A date that is active
    // already is left alone.
    if (focusToday || (!date && this.day !== today())) void this.selectDay(today());
    else if (isDateKey(date) && date !== this.activeDate) void this.selectDay(date);
    this.insertWanted(params);
  }

  private insertWanted({ insertLinkedNote, insertLinkedTask }: PageParams): void {
    if (insertLinkedNote) this.insertLinked("note");
    else if (insertLinkedTask) this.insertLinked("task");
  }

  focus(): void {
    // Passes no event, so comeBack holds back no typing here.
    this.comeBack();
    if (this.activeDate) this.days.get(this.activeDate)?.getEditor()?.focus();
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Set before anything is taken down, because work that is still waiting looks at it before
    // touching the page again.
    this.isDestroyed = true;
    cancelAnimationFrame(this.frame);
    clearTimeout(this.changing);
    for (const end of this.endings) end();
    this.panel.removeEventListener("scroll", this.followScroll);
    this.feed.destroy();
    this.navigation.destroy();
    this.scrubber.destroy();
    for (const day of this.days.values()) day.destroy();
    this.days.clear();
    this.container.replaceChildren();
  }

  // Days

  private has(date: string): boolean {
    // Today's place has an empty id and doesn't count, so that openDay still makes the entry.
    return this.entries.some((entry) => entry.date === date && entry.id !== "");
  }

  /** The days of the feed: also those that have lost their file while somebody writes in them, and today. */
  private withPlaces(entries: readonly JournalEntry[]): readonly JournalEntry[] {
    const known = new Set(entries.map(({ date }) => date));
    // Deleted days come before today's place, so if today itself has lost its file, its old entry
    // is the one that stays.
    const places = [...this.days.values()].flatMap(({ isDeleted, entry }) => (isDeleted ? entry : []));
    if (this.data.workspacePolicy.kind !== "shared-workspace") places.push({ id: "", date: today(), title: "" });
    // Set.add returns the set, which is truthy, so the filter also remembers each date it lets
    // through and no date gets two places.
    const missing = places.filter(({ date }) => !known.has(date) && known.add(date));
    // Date keys sort as text. With entries for 2026-03-04 and 2026-03-02 and today being
    // 2026-03-05, the place of today comes first.
    return missing.length === 0 ? entries : [...entries, ...missing].sort((a, b) => (a.date < b.date ? 1 : -1));
  }

  /** What is being written stays in view, as that of any note, and can be saved anew. */
  private keepWhileWriting(noteId: string, isElsewhere: boolean): void {
    const day = [...this.days.values()].find(({ entry }) => entry.id === noteId);
    // A day in which nobody writes is left to takeEntries, which unmounts it.
    if (!day?.isEditing) return;
    // Once the view is out of the map, withPlaces no longer finds a deleted day there, and
    // takeEntries drops it from the feed, or puts today's place back.
    const leave = () => {
      day.showDeletion(null);
      this.unmountDay(day.entry.date);
      this.takeEntries();
    };
    day.showDeletion({ isElsewhere, leave });
  }

  /** What is shown of a note, unless another one is shown for its day. */
  private dayOf({ id, date }: JournalEntry): DayView | undefined {
    const day = this.days.get(date);
    // Compares the id that the vault gives for the note now, not the one the view was built with.
    // If the vault has no such file, nothing matches.
    return day && this.data.getFile(day.entry.id)?.id === id ? day : undefined;
  }

  private takeEntries(): void {
    const entries = listJournalEntries(this.data);
    // Set before the loop, since changeOnceResting compares its day with the new list.
    this.entries = this.withPlaces(entries);
    for (const entry of entries) {
      const day = this.days.get(entry.date);
      // Without a view there is nothing to bring in line. The feed mounts the entry when it needs
      // it.
      if (!day) {
        // Today has begun.
        this.panel.querySelector(`.entry-place[data-date="${entry.date}"]`)?.remove();
        continue;
      }
      this.showOthers(day, entry);
      // The view shows the right note already. If it was marked as deleted, its file is back.
      if (this.dayOf(entry)) {
        if (day.isDeleted) this.settle(day);
        continue;
      }
      // The day now has another note, but the text that lost its file is still on the page and
      // stays until its writer leaves it or its file returns.
      if (day.isDeleted) continue;
      // Another note stands for the day now. Who still writes in this one first ends what they are saying.
      if (!day.isEditing || !this.data.getFile(day.entry.id)) this.unmountDay(entry.date);
      else this.changeOnceResting(entry.date);
    }
    // Days that have no entry any more go, except those that are kept because their file was
    // deleted during writing.
    const known = new Set(entries.map(({ date }) => date));
    for (const [date, { isDeleted }] of [...this.days]) if (!isDeleted && !known.has(date)) this.unmountDay(date);
    this.navigation.setEntries(entries);
    this.scrubber.setEntries(entries);
    // Comes last, so that the feed finds the final list and asks mountDay for days whose views
    // were dropped above.
    void this.feed.itemsChanged();
  }

  /** The day has its file again. */
  private settle(day: DayView): void {
    day.showDeletion(null);
    // Other days give up the editor they had kept because of the deletion. The active one goes on
    // being written.
    if (day.entry.date !== this.activeDate) day.deactivate();
  }

  /** All devices go on in the entry of a day that was there first, as soon as nobody types in another one. */
  private changeOnceResting(date: string): void {
    clearTimeout(this.changing);
    const day = this.days.get(date);
    // Checked on every call, because timer and focusout can both lead here and the first may have
    // made the change already.
    const isSettled = !day || this.entries.some((entry) => entry.date === date && this.dayOf(entry));
    if (this.isDestroyed || isSettled) return;
    const hasCaret = day.element.contains(document.activeElement) && document.hasFocus();
    // Somebody who last typed 12 seconds ago has 18,000 ms left of the 30,000. Without the caret
    // in this day, or with the window in the background, nothing is left and the change is made at
    // once.
    const left = hasCaret ? day.changedAt + TYPING_MS - Date.now() : 0;
    if (left <= 0) return void this.changeEntry(day, hasCaret);
    const again = () => this.changeOnceResting(date);
    this.changing = window.setTimeout(again, left);
    // Leaving the day ends the wait early. The timeout lets the focus arrive at its new place
    // before it is looked at.
    day.element.addEventListener("focusout", () => setTimeout(again), { once: true });
  }

  /**
   * Takes id, date and time of the last change out of the view first, because the view is
   * destroyed before the message needs them.
   */
  private async changeEntry({ entry: { id, date }, changedAt }: DayView, hasCaret: boolean): Promise<void> {
    const handOverTyping = hasCaret ? keepTyping() : () => {};
    this.unmountDay(date);
    try {
      // With the old view gone from the map, the feed mounts the day from its new entry. Only then
      // is there an editor to give the caret to.
      await this.feed.itemsChanged();
      if (hasCaret && !this.isDestroyed) await this.days.get(date)?.activate();
    } finally {
      handOverTyping(this.hasCaret);
    }
    // Nothing was written here, so there is no text in another entry to point to.
    if (changedAt === 0) return;
    showToast({
      message: `${dayLabel(date)} was begun on another device before. What you wrote here is in another entry of the day.`,
      action: { label: "Open", onClick: () => this.ctx.navigate("notes", { noteId: id }) },
    });
  }

  /** Goes to a day to write in it. One without an entry gets one. */
  private async selectDay(date: string, mayFocus = claimFocus()): Promise<void> {
    // Failures end in a message and aren't passed on, so callers can go on without a catch of
    // their own.
    try {
      await this.untilCaret(() => this.openDay(date, mayFocus));
    } catch (error) {
      // Whoever tries again sees one message.
      this.dropProblem();
      this.dropProblem = showToast({ message: `${dayLabel(date)} can't be written: ${messageOf(error)}` });
    }
  }

  /** What is typed waits for the caret of the last day that was asked for. */
  private async untilCaret(work: () => Promise<void>): Promise<void> {
    // Counted, because a second day can be asked for while the first still loads. The count then
    // goes 1, 2, 1, 0, and the mark on the layout stays until 0.
    this.selecting += 1;
    this.layout.dataset["caretDue"] = "";
    try {
      await work();
    } finally {
      this.selecting -= 1;
      if (this.selecting === 0) delete this.layout.dataset["caretDue"];
    }
  }

  private get hasCaret(): boolean {
    // The class is that of CodeMirror's editable content. An editor outside the panel doesn't
    // count.
    const editor = document.activeElement?.closest(".cm-content") ?? null;
    return editor !== null && this.panel.contains(editor);
  }

  private async openDay(date: string, mayFocus: () => boolean): Promise<void> {
    // Remembered before the waits, to notice later whether somebody has moved to a different day.
    const before = this.activeDate;
    // Only today moves the page's day on. Looking up an older one leaves it as it is.
    if (date === today()) this.goOnTo(date);
    this.navigation.setSelectedDate(date);
    let caret: number | undefined;
    if (!this.has(date)) {
      // Only a new entry brings a caret position. For one that exists it stays undefined.
      caret = (await ensureJournalEntry(this.data, date)).cursorOffset;
      if (this.isDestroyed) return;
      // Puts the new entry into the list, and takes away today's place if it stood there, before
      // reveal looks for the date.
      this.takeEntries();
    }
    const isShown = await this.reveal(date);
    if (this.isDestroyed) return;
    if (!isShown) return this.leadToLocked(date);
    // Somebody may write in another day by then.
    const isWanted = () => [null, before, date].includes(this.activeDate);
    await this.days.get(date)?.activate(undefined, { mayFocus, isWanted }, caret);
  }

  /** The feed leaves out what is locked. Whoever asks for such a day can open its note. */
  private leadToLocked(date: string): void {
    const noteId = this.entries.find((entry) => entry.date === date)?.id;
    // Speaks up only for a locked note. A day that couldn't be shown for another reason gets no
    // message here.
    if (!noteId || !this.data.getFile(noteId)?.locked) return;
    this.dropProblem();
    this.dropProblem = showToast({
      message: `${dayLabel(date)} is locked.`,
      action: { label: "Open", onClick: () => this.ctx.navigate("notes", { noteId }) },
    });
  }

  /** Who comes back after the night goes on in the new day. Who writes past midnight stays in the old one. */
  private readonly comeBack = (event?: Event): void => {
    // Measured before lastUsed is overwritten below.
    const rested = Date.now() - this.lastUsed;
    const isSeen = document.visibilityState === "visible" && this.container.checkVisibility();
    if (!isSeen || this.isDestroyed) return;
    this.lastUsed = Date.now();
    // Both must hold. Last used at 23:50 and touched again at 07:30, the page goes on to the new
    // day; with pauses of a few minutes across midnight it stays in the old one.
    if (rested < REST_MS || this.day === today()) return;
    // Asked before goOnTo changes the day. Somebody in an older entry gets the new headings but
    // isn't taken away from it.
    const isElsewhere = this.activeDate !== null && this.activeDate !== this.day;
    this.goOnTo(today());
    if (isElsewhere) return;
    // Focus that has gone to something outside the page in the meantime isn't pulled back.
    const isFree = () => document.activeElement === document.body || this.container.contains(document.activeElement);
    // Whatever shows the page keeps what is typed until then by itself.
    const handOverTyping = event && isFree() && !isTypingKept() ? keepTyping(this.firstKey(event)) : () => {};
    void this.selectDay(this.day, isFree).finally(() => handOverTyping(this.hasCaret));
  };

  /** The letter with which somebody begins to write again, which would end up in the old day alone. */
  private firstKey(event: Event): { readonly first?: KeyboardEvent } {
    if (!(event instanceof KeyboardEvent) || !this.hasCaret) return {};
    const { key, ctrlKey, metaKey, altKey, isComposing } = event;
    // Only keys that write one character are held: "a" passes, "Enter" and "ArrowDown" don't, nor
    // do shortcuts or input that is still being composed.
    if (key.length !== 1 || ctrlKey || metaKey || altKey || isComposing) return {};
    // The old day's editor must not get the letter as well, since it is handed to keepTyping to be
    // written in the new day.
    event.preventDefault();
    event.stopPropagation();
    return { first: event };
  }

  private goOnTo(day: string): void {
    if (day === this.day) return;
    this.day = day;
    this.showHeadings();
  }

  private showHeadings(): void {
    // Drawn for all mounted days, since yesterday's heading changes along with today's, and a new
    // date format changes every one.
    for (const [date, view] of this.days) view.showHeading(date === this.day);
  }

  private async reveal(date: string): Promise<boolean> {
    const jump = await this.feed.jumpTo(date);
    if (this.isDestroyed || !jump?.element) return false;
    const { top } = jump.element.getBoundingClientRect();
    // Moves the day to the upper edge of the panel. With the panel at 100 and the day at 640, it
    // scrolls on by 540.
    this.panel.scrollTop += top - this.panel.getBoundingClientRect().top;
    this.scrubber.setCurrentDate(date);
    return true;
  }

  private mountDay(entry: JournalEntry, content: string, before: Element): HTMLElement {
    const known = this.days.get(entry.date);
    // A day that is still held keeps its element, and with it the editor and its text.
    if (known) return known.element;
    if (entry.id === "") return this.mountPlace(entry.date, before);
    const day = new DayView(entry, content, {
      data: this.data,
      ctx: this.ctx,
      isToday: entry.date === today(),
      onSelect: (date) => this.navigation.setSelectedDate(date),
      onActivated: (date) => this.setActive(date),
    });
    this.days.set(entry.date, day);
    this.showOthers(day, entry);
    before.before(day.element);
    return day.element;
  }

  /** Where today begins while it has no entry. */
  private mountPlace(date: string, before: Element): HTMLElement {
    const heading = journalHeading(date);
    const begin = buildElement("button", {
      type: "button",
      class: "entry-display entry-display--empty entry-begin",
      "aria-label": "Write about today",
      // Where it can't be made, as on a drive that is away, its words wait.
      onClick: () => {
        void makeNote(dayLabel(date), async () => {
          // Calls openDay and not selectDay, because a failure has to reach makeNote instead of
          // ending in a message here.
          await this.untilCaret(() => this.openDay(date, claimFocus()));
          return this.hasCaret;
        });
      },
    });
    const place = buildElement(
      "article",
      { class: "feed-entry entry-today-card entry-place", "data-date": date, "aria-label": heading },
      buildElement(
        "header",
        { class: "entry-header entry-today" },
        buildElement("span", { class: "entry-header-label", text: heading }),
      ),
      buildElement("div", { class: "entry-editor" }, begin),
    );
    before.before(place);
    return place;
  }

  private showOthers(day: DayView, { id, others = [] }: JournalEntry): void {
    // The view may still show another note than the one that stands for the day. If A is shown
    // while the entry has B with A and C as others, B and C are offered.
    const shown = this.data.getFile(day.entry.id)?.id ?? day.entry.id;
    day.showOthers([id, ...others].filter((noteId) => noteId !== shown));
  }

  private unmountDay(date: string): void {
    this.days.get(date)?.destroy();
    this.days.delete(date);
    // Otherwise activeDate would name a day without a view.
    if (this.activeDate === date) this.activeDate = null;
  }

  private setActive(date: string): void {
    if (this.activeDate === date) return;
    // The earlier day gives up its editor first, so one day at a time is active.
    if (this.activeDate) this.days.get(this.activeDate)?.deactivate();
    this.activeDate = date;
    this.ctx.setContext({ docId: this.days.get(date)?.entry.id ?? null, docType: "note" });
  }

  /** A day that isn't being written shows what another pane or program wrote. */
  private async refreshDay(noteId: string): Promise<void> {
    const entry = this.entries.find(({ id }) => id === noteId);
    const day = entry && this.dayOf(entry);
    // Asked again after reading, because somebody may have begun to write in the meantime and
    // would lose it. If reading fails, the text on the page stays.
    if (!day || day.isEditing) return;
    const note = await this.data.get(noteId).catch(() => null);
    if (!this.isDestroyed && note && !day.isEditing && day.getText() !== note.content) day.setContent(note.content);
  }

  private drawGaps(): void {
    // Drawn from scratch after every change of the feed, as days mounted in between make old
    // counts wrong.
    for (const marker of this.panel.querySelectorAll(".journal-gap-marker")) marker.remove();
    const shown = [...this.panel.querySelectorAll<HTMLElement>(".feed-entry")];
    shown.forEach((element, at) => {
      const next = shown[at + 1];
      // Compares neighbours in the feed: 5 March followed by 1 March leaves 3 days between them.
      // The last day has no neighbour and gets no marker.
      const days = next ? daysBetween(element.dataset["date"] ?? "", next.dataset["date"] ?? "") : 0;
      if (days === 0) return;
      const label = days === 1 ? "1 day without an entry" : `${days} days without entries`;
      element.after(
        buildElement(
          "div",
          {
            class: "journal-gap-marker",
            role: "separator",
            "aria-label": days === 1 ? "1 day without a journal entry" : `${days} days without journal entries`,
          },
          buildElement("span", { class: "journal-gap-marker-break", "aria-hidden": "true", text: "⋮" }),
          buildElement("span", { class: "journal-gap-marker-text", text: label }),
        ),
      );
    });
  }

  /** Tells the timeline which day is being read. */
  private readonly followScroll = (): void => {
    // Many scroll events within one frame ask for a single measurement. The number is set back to
    // 0 first, so that the next scroll can ask again.
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      // One pixel of tolerance: after a jump, the day above may end a fraction below the edge and
      // would otherwise count as the one being read.
      const top = this.panel.getBoundingClientRect().top + 1;
      for (const element of this.panel.querySelectorAll<HTMLElement>(".feed-entry")) {
        if (element.getBoundingClientRect().bottom <= top) continue;
        this.scrubber.setCurrentDate(element.dataset["date"] ?? null);
        return;
      }
    });
  };

  // The page's actions

  private showWidth(): void {
    const isReadable = isReadableWidth();
    this.panel.classList.toggle("readable-feed", isReadable);
    this.widthToggle.setAttribute("aria-pressed", String(isReadable));
  }

  private async removeEmpty(): Promise<void> {
    if (this.isCleaning) return;
    this.isCleaning = true;
    try {
      await removeEmptyJournals(this.entries, {
        readText: async (entry) => {
          const day = this.dayOf(entry);
          // Somebody may be writing in it in another tab.
          return day?.isEditing ? day.getText() : this.data.readText(entry.id);
        },
        remove: async (entry) => {
          const day = this.dayOf(entry);
          // Taken before the day is deactivated, so it can be put back if the note can't be
          // deleted.
          const text = day?.getText() ?? "";
          day?.deactivate();
          if (day && this.activeDate === entry.date) this.activeDate = null;
          try {
            await this.data.delete_(entry.id);
          } catch (error) {
            day?.setContent(text);
            // Passed on, so that removeEmptyJournals stops and tells how many were moved before.
            throw error;
          }
        },
      });
    } finally {
      this.isCleaning = false;
      // Also needed after a failure or a cancelled question, to bring the feed back in line with
      // the vault.
      if (!this.isDestroyed) this.takeEntries();
    }
  }

  /** Makes a note, and leaves a link to it where one is writing. */
  private insertLinked(type: "note" | "task"): void {
    // A link needs an open editor to go into. Without one, no note is made either.
    if (!this.activeDate || !this.days.get(this.activeDate)?.getEditor()) return;
    shellActions.newNoteFromShell?.({ defaultType: type, showInsertLinkOption: true });
  }
}

/** Who thinks about the next sentence goes on in the same text. */
const TYPING_MS = 30_000;

/** Nobody writes on after an hour as if there had been none. */
const REST_MS = 3_600_000;

/**
 * Worked out anew on each call, so after midnight it differs from the day the page holds, which is
 * how a new day is noticed. The class can use it from above, since pages are built only after the
 * module has run.
 */
const today = () => localDateKey(Date.now());
