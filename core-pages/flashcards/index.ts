/*
 * Runs the flashcards page as three views drawn into one root element: the decks, the review of
 * one question after another, and the summary. Starting a study turns the listed cards into a
 * queue with a session and a loader. Then ask shows the entry at the session's index, and rate
 * passes the answer on and calls ask again, until no entry is left or the session is ended.
 * Answers are written in the background, and the saver's callback redraws whichever view stands by
 * then. One subscription to the vault is held at a time, so the old one is stopped before the next
 * is made.
 */
import { messageOf } from "../../shared/error-message";
import { shuffle } from "../../shared/shuffle";
import { openWikilinkTarget } from "../../ui/editor/kit/interactions/follow-links";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { claimFocus } from "../../ui/kit/focus";
import { keepTyping } from "../../ui/kit/keep-typing";
import { showToast } from "../../ui/kit/toast";
import type { FlashcardRating } from "../../ui/records/routines/flashcard-review";
import { isFlashcardDue, nextFlashcardDueAt } from "../../ui/records/routines/flashcard-schedule";
import type { PageId } from "../../ui/records/workspace/core-pages";
import type { PageContext, PageInstance } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { mountVaultPage } from "../../ui/shell/vault-page";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { VaultIndexChangeEvent } from "../../ui/vault/index/changes";
import { keyedChangesOf } from "../../ui/vault/index/file-changes";
import { isTemplate } from "../../ui/vault/index/templates";
import { CardLoader, type StudyCard } from "./card-loader";
import { deckLabel, inCustomOrder, type ListedCard, listedCard } from "./decks";
import { showNewFlashcardDialog } from "./new-card-dialog";
import { renderOverview, type StudyMode } from "./overview";
import { ReviewSaver } from "./review-saver";
import { showFlashcardStudyDialog } from "./study-dialog";
import { buildStudyQueue } from "./study-queue";
import { StudySession } from "./study-session";
import { StudyQuestion } from "./study-view";
import { failedReviews, renderSummary } from "./summary";
import { videoMomentOf } from "./video-moment";
import "./flashcards.css";

/** Cards that ask for one side and show the other, just before it would be forgotten. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  ctx.setTitle("Flashcards");
  ctx.setContext({ docId: null, docType: "flashcard", selectedText: "" });
  return mountVaultPage(container, "Flashcards", (data) => new FlashcardsPage(container, ctx, data));
}

/** So many cards are read before they are asked. */
const CARDS_AHEAD = 10;
/** Cards that fall due meanwhile show at least so often. */
const LONGEST_REST_MS = 3_600_000;

/**
 * Both are built from the same queue, so a position means the same card in either. Each start
 * makes a new pair, and a late load compares the object itself to learn whether its study is still
 * the present one.
 */
interface Study {
  readonly session: StudySession;
  readonly loader: CardLoader;
}

class FlashcardsPage {
  private readonly root = buildElement("div", { class: "flashcards-page" });
  /**
   * Aborted once, by destroy. It removes the click listener, closes open dialogs and marks the
   * page as gone for whatever finishes later.
   */
  private readonly leaving = new AbortController();
  private readonly saver: ReviewSaver;
  /**
   * Takes back the toast about unsaved answers that is shown after the page was left. Until there
   * is one, it does nothing.
   */
  private dismissProblem: () => void = () => {};
  private cards: readonly ListedCard[] = [];
  private view: "overview" | "review" | "summary" = "overview";
  /**
   * Set by start before the view becomes "review" and cleared by showOverview. The methods that
   * take it for granted count on being called in between.
   */
  private study: Study | null = null;
  /**
   * While the next card loads, this still holds the question that was just answered, although its
   * element is out of the page. That is why a press asks whether the element is connected.
   */
  private question: StudyQuestion | null = null;
  private isDialogOpen = false;
  private stopFollowing = () => {};
  private dueTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    container: HTMLElement,
    private readonly ctx: PageContext,
    private readonly data: VaultDataLayer,
  ) {
    // The card is looked up by its id inside the callback, so it is judged as it is when the write
    // runs, not as it was when it was asked. An error from the write passes through to the saver.
    this.saver = new ReviewSaver(
      async ({ noteId, rating, time }) => {
        // What was deleted or locked meanwhile, or is no card any more, isn't asked again, and a card that may only be
        // read takes no answer. Each would wait for ever, and keep the window open.
        const card = data.getFile(noteId);
        if (card?.type !== "flashcard") return "gone";
        if (card.locked === true || this.mayOnlyRead) return "kept-to-oneself";
        // The time was noted in rate when the answer was given, so a write that comes later is
        // still dated by the answer.
        await data.reviewFlashcard(noteId, rating, { now: time, source: "flashcards-review" });
        return "written";
      },
      (failed) => this.saved(failed),
    );
    container.replaceChildren(this.root);
    // A press beside the question would take the keys from it.
    const { signal } = this.leaving;
    const pressed = ({ target }: Event) => {
      const isBeside = !(target as Element).closest("button, a, input, .flashcard-study");
      if (isBeside && this.question?.element.isConnected) this.focus();
    };
    // Other pages are shown in the same container later.
    container.addEventListener("click", pressed, { signal });
    this.showOverview();
  }

  focus(): void {
    const target = this.question?.element ?? this.root.querySelector<HTMLElement>(".kit-button--primary, .kit-button");
    target?.focus({ preventScroll: true });
  }

  /**
   * The saver isn't stopped here. Answers that are still being written report to saved, which then
   * speaks through a toast.
   */
  destroy(): void {
    this.leaving.abort();
    this.stopFollowing();
    clearTimeout(this.dueTimer);
    this.question?.destroy();
  }

  private get isGone(): boolean {
    return this.leaving.signal.aborted;
  }

  /**
   * Asked anew at each use instead of being kept, so the saver goes by the role at the time of the
   * write.
   */
  private get mayOnlyRead(): boolean {
    return this.data.workspacePolicy.role === "viewer";
  }

  /**
   * Doesn't draw by itself: the subscription's callback takes the rows and draws, then and at each
   * later change.
   */
  private showOverview(): void {
    this.view = "overview";
    this.study = null;
    this.stopFollowing();
    // While one studies, each answer changes a card, and nobody looks at the decks.
    this.stopFollowing = this.data.subscribeWithHints({ types: ["flashcard"] }, (rows) => {
      // A row whose file isn't found stays in, since only a lock that is plainly true leaves it
      // out.
      this.cards = rows.filter((row) => !isTemplate(row) && this.data.getFile(row.id)?.locked !== true).map(listedCard);
      this.drawOverview();
    });
  }

  /**
   * Runs for new rows, for saved answers and by its own timer. The whole overview is built again
   * each time, so focus and scroll position have to be carried over by hand.
   */
  private drawOverview(): void {
    if (this.view !== "overview") return;
    clearTimeout(this.dueTimer);
    const now = Date.now();
    const focused = this.root.contains(document.activeElement) ? document.activeElement : null;
    // The old buttons are thrown away, so the focused one is remembered by its place: if it was
    // the third, place is 2 and the third new button is focused. Without a focused button it is -1
    // and the focus is left alone.
    const place = focused ? [...this.root.querySelectorAll("button")].indexOf(focused as HTMLButtonElement) : -1;
    const { scrollTop } = this.root;
    const overview = renderOverview(this.cards, now, {
      study: (mode, subdir) => void this.start(mode, subdir),
      addCard: this.mayOnlyRead ? null : () => void this.addCard(),
    });
    const problem = failedReviews(this.saver);
    if (problem) overview.querySelector("header")!.after(problem);
    this.root.replaceChildren(overview);
    this.root.scrollTop = scrollTop;
    if (place >= 0) this.root.querySelectorAll("button")[place]?.focus({ preventScroll: true });
    const next = nextFlashcardDueAt(
      this.cards.map(({ schedule }) => schedule),
      now,
    );
    // The extra half second lets the timer fire after the card has fallen due, not just before:
    // 90,000 ms ahead gives 90,500. With no next card the difference is infinite and the cap of an
    // hour holds. The cap also matters to setTimeout, which would fire almost at once for an
    // infinite delay.
    const rest = Math.min((next ?? Number.POSITIVE_INFINITY) - now + 500, LONGEST_REST_MS);
    this.dueTimer = setTimeout(() => this.drawOverview(), rest);
  }

  /**
   * The result isn't needed, as the new card reaches the overview through the subscription.
   */
  private async addCard(): Promise<void> {
    await this.inDialog(() => showNewFlashcardDialog(this.data, this.leaving.signal));
  }

  /** One dialog at a time, however often its button is pressed. */
  private async inDialog<T>(ask: () => Promise<T>): Promise<T | null> {
    // The null of a second press looks the same as that of a cancelled dialog, so callers treat
    // both as nothing chosen.
    if (this.isDialogOpen) return null;
    this.isDialogOpen = true;
    try {
      return await ask();
    } finally {
      this.isDialogOpen = false;
    }
  }

  /**
   * An undefined folder means all decks, while the empty string is the vault root and matches only
   * the cards that lie there.
   */
  private candidates(mode: StudyMode, subdir: string | undefined): readonly ListedCard[] {
    const now = Date.now();
    return this.cards.filter(
      (card) =>
        (subdir === undefined || card.subdir === subdir) && (mode === "custom" || isFlashcardDue(card.schedule, now)),
    );
  }

  private async start(mode: StudyMode, subdir?: string): Promise<void> {
    const available = this.candidates(mode, subdir).length;
    if (available === 0) return;
    const scope = subdir === undefined ? "All decks" : deckLabel(subdir);
    const choice = await this.inDialog(() => showFlashcardStudyDialog(mode, scope, available, this.leaving.signal));
    if (!choice || this.isGone) return;
    // Picked a second time, because cards may have changed or fallen due while the dialog was
    // open.
    const candidates = this.candidates(mode, subdir);
    const ordered = mode === "review" ? shuffle(candidates) : inCustomOrder(candidates);
    // Without a count all are taken. If 20 were chosen and only 12 are left by now, slice gives
    // the 12.
    const chosen = ordered.slice(0, choice.count ?? ordered.length);
    const queue = buildStudyQueue(chosen, choice.direction);
    // From here on the list of cards stands still until the overview comes back and subscribes
    // again.
    this.stopFollowing();
    clearTimeout(this.dueTimer);
    this.study = {
      session: new StudySession(queue, choice.direction),
      loader: new CardLoader(queue, this.data),
    };
    this.view = "review";
    this.stopFollowing = this.data.onVaultChange((event) => this.takeIn(event));
    if (this.mayOnlyRead) showToast({ message: "You can only read these cards, so your answers aren't kept." });
    this.ask();
  }

  /** Shows the session's next question, at once if its card is there. */
  private ask(): void {
    const { study } = this;
    if (!study || this.view !== "review") return;
    const { session, loader } = study;
    // Must come before the card is looked up, since it starts the reading. At index 3 of a long
    // queue it drops positions 0 to 2 and holds 3 to 12. Past the end it only drops.
    loader.prefetchFrom(session.index, CARDS_AHEAD);
    if (!session.entry) {
      this.summarize();
      return;
    }
    // Null counts as ready too: it says that the card is gone, and showCard then skips it. Only
    // undefined means that it is still being read.
    const ready = loader.ready(session.index);
    if (ready !== undefined) {
      this.showCard(ready);
      return;
    }
    const position = session.index;
    this.drawReview(buildElement("p", { class: "flashcards-loading", role: "status", text: "Loading…" }));
    const handOverTyping = keepTyping();
    void loader.load(position).then((card) => {
      // The session may have been ended, replaced or moved on while the card was read. A card that
      // comes too late must not be drawn over what stands there now.
      const isCurrent = !this.isGone && this.study === study && this.view === "review" && session.index === position;
      if (isCurrent) this.showCard(card);
      handOverTyping(isCurrent);
    });
  }

  /** Cards are deleted and corrected also while they wait for their question, or are asked. */
  private takeIn(event: VaultIndexChangeEvent): void {
    // Also called while the summary stands. Then cards are only forgotten, and ask reads them
    // again if the session goes on.
    const { session, loader } = this.study!;
    const changed = new Set(keyedChangesOf(event).map(({ id }) => id));
    // A card without an id gets one with its first change.
    const isChanged = ({ id }: { readonly id: string }) =>
      event.fullReset || changed.has(id) || changed.has(this.data.getFile(id)?.id ?? id);
    // Counts from the question being asked, since answered entries aren't shown again. A full
    // reset counts every remaining card as changed.
    const rest = session.queue.slice(session.index).filter(isChanged);
    for (const { id } of rest) loader.forget(id);
    if (this.view !== "review" || rest.length === 0) return;
    const { index, entry } = session;
    loader.prefetchFrom(index, CARDS_AHEAD);
    // Kept to compare after the load: if another question has taken its place by then, the fresh
    // card isn't put into it. Otherwise the question is updated where it stands instead of being
    // built anew.
    const { question } = this;
    if (!entry || !isChanged(entry)) return;
    void loader.load(index).then((card) => {
      if (this.isGone || this.view !== "review" || session.index !== index || this.question !== question) return;
      if (card) question?.update(card);
      else this.showCard(null);
    });
  }

  /**
   * A missing card is skipped and ask is called again, so the two take turns until a card is there
   * or the queue has ended.
   */
  private showCard(card: StudyCard | null): void {
    const { session, loader } = this.study!;
    const { entry } = session;
    if (!card || !entry) {
      session.skip();
      this.ask();
      return;
    }
    this.question?.destroy();
    this.question = new StudyQuestion(card, entry.questionSide, {
      data: this.data,
      rate: (rating) => this.rate(card, rating),
      // Forgetting drops the card at each position of the queue that holds it. Reading starts one
      // position further on, because the question on screen already has its card.
      cardChanged: () => {
        loader.forget(entry.id);
        loader.prefetchFrom(session.index + 1, CARDS_AHEAD);
      },
      openContext: (link) => void this.openContext(card.noteId, link),
      openNote: (noteId) => this.openNote(noteId),
    });
    this.drawReview(this.question.element);
  }

  private rate(card: StudyCard, rating: FlashcardRating): void {
    const { session } = this.study!;
    const toSave = session.rate(rating);
    // Null means that this answer leaves nothing to write, but the session still goes on to the
    // next question.
    if (toSave !== null) {
      // Holds on to this session, so a write that ends late is counted where the answer was given,
      // even if another study has begun. The write isn't awaited, and the next question comes at
      // once.
      const onSaved = () => session.countSaved(toSave);
      void this.saver.save({ noteId: card.noteId, rating: toSave, time: Date.now(), onSaved });
    }
    this.ask();
  }

  private drawReview(content: HTMLElement): void {
    const { session } = this.study!;
    // Claimed before the old content is removed and asked after the new one stands, because
    // removing a focused element loses the focus.
    const mayTakeFocus = claimFocus();
    const { length } = session.queue;
    // The label counts from one and the bar shows what is behind: index 4 of 20 reads "5 / 20"
    // with a progress of 0.2.
    const position = Math.min(session.index + 1, length);
    const progress = buildElement("div", { class: "kit-progress", "aria-hidden": "true" });
    progress.style.setProperty("--progress", String(session.index / length));
    this.root.replaceChildren(
      buildElement(
        "div",
        { class: "flashcards-review" },
        buildElement(
          "header",
          { class: "flashcards-bar" },
          buildElement("span", { class: "flashcards-position", text: `${position} / ${length}` }),
          progress,
          createButton({ label: "End session", kind: "quiet", small: true, onClick: () => this.end() }),
        ),
        failedReviews(this.saver),
        content,
      ),
    );
    if (mayTakeFocus()) this.question?.element.focus({ preventScroll: true });
  }

  private end(): void {
    this.study!.session.endedEarly = true;
    this.summarize();
  }

  private summarize(): void {
    this.question?.destroy();
    this.question = null;
    this.view = "summary";
    this.drawSummary();
    this.focus();
  }

  /**
   * Drawn again whenever a write reports back while the summary stands, so it keeps the focus
   * inside if it was there.
   */
  private drawSummary(): void {
    const { session } = this.study!;
    const summary = renderSummary(session, this.saver, {
      // Takes back the early end and asks the entry at which the session stopped.
      goOn: () => {
        session.endedEarly = false;
        this.view = "review";
        this.ask();
      },
      leave: () => {
        this.showOverview();
        this.focus();
      },
    });
    const hadFocus = this.root.contains(document.activeElement);
    this.root.replaceChildren(summary);
    if (hadFocus) this.focus();
  }

  private saved(failed: boolean): void {
    // Whoever has left the page still has to know.
    if (this.isGone) {
      // A new failure replaces the old toast. A success removes it only when the saver has no
      // problem left, so one saved answer doesn't hide another that failed.
      if (failed || this.saver.problem === null) this.dismissProblem();
      if (failed) this.dismissProblem = showToast({ message: this.saver.problem! });
    } else if (this.view === "summary") this.drawSummary();
    else if (this.view === "overview") this.drawOverview();
    else if (failed) {
      // The card that was answered may still be the last one that was shown: the next one loads.
      const shown = this.root.querySelector<HTMLElement>(".flashcard-study, .flashcards-loading");
      // The element on screen is moved into the new frame instead of being rebuilt, so what it
      // holds stays with it.
      if (shown) this.drawReview(shown);
    } else {
      // What is saved by now is no problem. The answer that is being typed stays.
      const told = this.root.querySelector(".flashcards-problem")?.parentElement;
      // Only the notice is exchanged, without a redraw around it. If nothing is failing any more,
      // an empty text takes its place.
      told?.replaceWith(failedReviews(this.saver) ?? "");
    }
  }

  /**
   * A new tab leaves the session standing. Where the context offers none, the page itself
   * navigates away.
   */
  private openNote(noteId: string): void {
    if (this.ctx.openInNewTab) this.ctx.openInNewTab("notes", { noteId });
    else this.ctx.navigate("notes", { noteId });
  }

  private async openContext(sourceNoteId: string, link: string): Promise<void> {
    const open = (pageId: PageId, params: Record<string, unknown>) =>
      this.ctx.openInNewTab ? this.ctx.openInNewTab(pageId, params) : this.ctx.navigate(pageId, params);
    // Null when there is no moment to start from. Only null is left out below, so a moment of 0
    // seconds is still passed on.
    const moment = videoMomentOf(link);
    try {
      await openWikilinkTarget(
        { raw: link, target: link.split("|")[0]!, sourceNoteId },
        {
          vault: this.data,
          openNote: (noteId, place) =>
            open("notes", { noteId, ...place, ...(moment !== null && { watchAtSeconds: moment }) }),
          openMissing: ({ title, ...place }) =>
            shellActions.newNoteFromShell?.({ defaultType: "note", defaultTitle: title, ...place }),
        },
      );
    } catch (error) {
      showToast({ message: `The link could not be opened. ${messageOf(error)}` });
    }
  }
}
