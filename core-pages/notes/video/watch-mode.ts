/*
 * Shows a note's video next to its editor and keeps the text in step with it. WatchMode is the
 * outer switch; Enabled holds all that exists while the video is shown, from its constructor to
 * end(). Times from the player select a transcript entry, which is marked and, while following,
 * scrolled into view. Scrolling by hand or editing pauses the following without switching it off.
 * Links in the text that lead to the same video move the player instead of opening.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../ui/kit/build-element";
import { parseYouTubeUrl } from "../../../ui/note/links/media-url";
import { findTranscriptLinks, type TranscriptEntry } from "../../../ui/viewers/transcripts/transcript-text";
import { createVideoEmbedPlayer, type VideoEmbedPlayer } from "./embed-player";
import { onTextChange, showFollowed } from "./watch-follow";
import "./video.css";

/** A narrower note has the player above it. */
const STACKED_BELOW = 900;
const PLAYING = 1;
const PARSE_DELAY_MS = 400;
/** A scroll of our own is over by then, also where it moved nothing and so has no end. */
const OWN_SCROLL_MS = 2000;

export interface WatchModeOptions {
  /** The pane's main element, which scrolls. */
  readonly paneEl: HTMLElement;
  readonly editorEl: HTMLElement;
  readonly videoUrl: string;
  readonly startSeconds?: number | undefined;
  /**
   * Read once, when watching begins. With null the video plays, but nothing is followed.
   */
  getView(): EditorView | null;
}

export function createWatchMode(options: WatchModeOptions): WatchMode {
  return new WatchMode(options);
}

/** A note's video beside its text. The paragraph that is being said is marked, and its times lead into the video. */
export class WatchMode {
  private enabled: Enabled | null = null;
  private isDestroyed = false;

  constructor(private readonly options: WatchModeOptions) {}

  get player(): VideoEmbedPlayer | null {
    return this.enabled?.player ?? null;
  }

  isEnabled(): boolean {
    return this.enabled !== null;
  }

  getActiveEntry(): TranscriptEntry | null {
    return this.enabled?.activeEntry ?? null;
  }

  enable(): void {
    const video = parseYouTubeUrl(this.options.videoUrl);
    // A second call keeps the running player. After destroy, or with an address that is not
    // understood, it does nothing.
    if (video && !this.isDestroyed) this.enabled ??= new Enabled(this.options, video);
  }

  disable(): void {
    this.enabled?.end();
    this.enabled = null;
  }

  destroy(): void {
    this.disable();
    this.isDestroyed = true;
  }
}

class Enabled {
  activeEntry: TranscriptEntry | null = null;
  readonly player: VideoEmbedPlayer;
  private entries: readonly TranscriptEntry[] = [];
  /**
   * What the user chose with the toggle. isPaused is a temporary stop within it, and isPlaying
   * comes from the player; scrolling along needs all three to agree.
   */
  private isFollowing = true;
  private isPaused = false;
  private isPlaying = false;
  private hasPlayed = false;
  /**
   * True during a scroll started here, so that pauseOnScroll does not take it for the user's.
   */
  private scrollsItself = false;
  private scrollTimer: ReturnType<typeof setTimeout> | undefined;
  private parseTimer: ReturnType<typeof setTimeout> | undefined;
  private container: HTMLElement | null = null;
  private readonly view: EditorView | null;
  private readonly endings: (() => void)[] = [];
  private readonly listening = new AbortController();
  private readonly playerEl = buildElement("div", { class: "watch-mode-player" });
  private readonly column = buildElement("div", { class: "watch-mode-player-column" }, this.playerEl);
  private readonly row = buildElement("div", { class: "watch-mode-row" }, this.column);
  private readonly toggle = buildElement("button", {
    type: "button",
    class: "kit-button kit-button--quiet kit-button--small watch-mode-follow-toggle",
    title: "Follow along (Alt+W)",
    onClick: () => this.setFollowing(!this.isFollowing),
  });
  private readonly pill = buildElement("button", {
    type: "button",
    class: "kit-button kit-button--secondary kit-button--small watch-mode-follow-pill",
    text: "Resume following",
    onClick: () => {
      this.isPaused = false;
      this.drawControls();
      this.scrollToActive();
    },
  });

  constructor(
    private readonly options: WatchModeOptions,
    private readonly video: { readonly videoId: string; readonly start: number },
  ) {
    const { paneEl, editorEl, startSeconds } = options;
    const { signal } = this.listening;
    // The row takes the editor's place, then the editor moves into it after the player's column.
    // end() undoes this.
    editorEl.before(this.row);
    this.row.append(editorEl);
    paneEl.classList.add("watch-mode-active");
    // A valid requested second wins over the one in the address, even 0. A negative one or NaN
    // falls back to video.start.
    const isStart = startSeconds !== undefined && Number.isFinite(startSeconds) && startSeconds >= 0;
    const start = isStart ? startSeconds : video.start;
    this.player = createVideoEmbedPlayer({ el: this.playerEl, videoId: video.videoId, start });
    this.view = options.getView();
    // In the capture phase, to see the press before the editor inside the pane does.
    paneEl.addEventListener("mousedown", (event) => this.pressLink(event), { capture: true, signal });
    const resizing = new ResizeObserver(() => this.layOut());
    resizing.observe(paneEl);
    this.endings.push(() => resizing.disconnect());
    if (this.view) this.follow(this.view, signal);
    this.layOut();
  }

  /**
   * Runs with an editor only. The player must exist by now, because its time and state are
   * subscribed to here.
   */
  private follow(view: EditorView, signal: AbortSignal): void {
    this.parse();
    this.column.append(buildElement("div", { class: "watch-mode-controls" }, this.toggle, this.pill));
    this.drawControls();
    this.options.paneEl.addEventListener("keydown", (event) => this.handleKey(event), { signal });
    this.endings.push(
      onTextChange(view, () => this.textChanged()),
      this.player.onTime((time) => this.showTime(time)),
      this.player.onState((state) => this.showState(state)),
    );
  }

  end(): void {
    const { paneEl, editorEl } = this.options;
    // Listeners go first, so that nothing below can start following again.
    this.listening.abort();
    for (const end of this.endings) end();
    clearTimeout(this.parseTimer);
    clearTimeout(this.scrollTimer);
    this.container?.removeEventListener("scroll", this.pauseOnScroll);
    // An editor that has left the page is passed over; its marks no longer show.
    if (this.view?.dom.isConnected) showFollowed(this.view, null);
    this.player.destroy();
    // The editor has to leave the row before the row is removed, or it would vanish with it.
    this.row.before(editorEl);
    this.row.remove();
    paneEl.classList.remove("watch-mode-active", "watch-mode-stacked");
  }

  private layOut(): void {
    const { paneEl } = this.options;
    const width = paneEl.clientWidth;
    // 899 is stacked and 900 is not. A width of 0, as a hidden pane has, does not count as narrow.
    const stacked = width > 0 && width < STACKED_BELOW;
    this.row.classList.toggle("watch-mode-row--stacked", stacked);
    paneEl.classList.toggle("watch-mode-stacked", stacked);
    this.container?.removeEventListener("scroll", this.pauseOnScroll);
    // The text scrolls below a player that stays, if it has a scroller of its own.
    const own = this.view?.scrollDOM;
    // The spare pixel absorbs rounding: a height of 601 in 600 is not taken for scrollable. The
    // scroll listener moves along, since the scroller may differ after each layout.
    this.container = own && stacked && own.scrollHeight > own.clientHeight + 1 ? own : paneEl;
    if (this.view) this.container.addEventListener("scroll", this.pauseOnScroll, { passive: true });
  }

  /**
   * An arrow function in a field keeps this and stays one reference, which removeEventListener
   * needs.
   */
  private readonly pauseOnScroll = (): void => {
    if (this.scrollsItself || !this.isFollowing || this.isPaused) return;
    this.isPaused = true;
    this.drawControls();
  };

  private parse(): void {
    this.entries = this.view ? findTranscriptLinks(this.view.state.doc.toString(), this.video.videoId) : [];
  }

  private textChanged(): void {
    // Someone who writes should not have the text scrolled away; the pill lets them resume.
    if (this.isFollowing) this.isPaused = true;
    this.drawControls();
    clearTimeout(this.parseTimer);
    this.parseTimer = setTimeout(() => {
      this.parse();
      // Parsing makes new entries with new positions. Forgetting the old one lets showTime mark
      // the place afresh, though the time may not have moved.
      this.activeEntry = null;
      this.showTime(this.player.getCurrentTime());
    }, PARSE_DELAY_MS);
  }

  private get follows(): boolean {
    return this.isFollowing && !this.isPaused && this.isPlaying;
  }

  private showTime(time: number): void {
    // Picks the latest entry already begun: with entries at 0, 12 and 30, time 15 gives 12. Before
    // the first entry it is null, which clears the mark.
    const entry = this.entries.filter(({ seconds }) => seconds <= time).reduce<TranscriptEntry | null>(laterOf, null);
    if (entry === this.activeEntry || !this.view) return;
    this.activeEntry = entry;
    showFollowed(this.view, entry);
    if (entry && this.follows) this.scrollToActive();
  }

  private showState(state: number): void {
    this.isPlaying = state === PLAYING;
    // The first start wipes out pauses from scrolling or editing before it. Later starts keep the
    // user's choice.
    if (this.isPlaying && !this.hasPlayed) {
      this.hasPlayed = true;
      this.isFollowing = true;
      this.isPaused = false;
    }
    this.drawControls();
    if (this.follows) this.scrollToActive();
  }

  private scrollToActive(): void {
    const { container, view, activeEntry } = this;
    // coordsAtPos gives null where the position is not drawn, and then nothing scrolls.
    const place = activeEntry && view?.coordsAtPos(activeEntry.from);
    if (!container || !place) return;
    // Puts the entry a third of the way down. With scrollTop 400, place.top 700, container top 100
    // and height 600, it is 400 + 700 - 100 - 200 = 800.
    const top = container.scrollTop + place.top - container.getBoundingClientRect().top - container.clientHeight / 3;
    this.scrollsItself = true;
    const arrive = () => {
      clearTimeout(this.scrollTimer);
      container.removeEventListener("scrollend", arrive);
      this.scrollsItself = false;
    };
    clearTimeout(this.scrollTimer);
    // scrollend does not come if nothing moves; the timer then lowers the flag, or scrolling by
    // hand would no longer pause.
    this.scrollTimer = setTimeout(arrive, OWN_SCROLL_MS);
    container.addEventListener("scrollend", arrive);
    const behavior = matchMedia("(prefers-reduced-motion: reduce)").matches ? "instant" : "smooth";
    container.scrollTo({ top: Math.max(0, top), behavior });
  }

  private setFollowing(following: boolean): void {
    this.isFollowing = following;
    // Either choice ends a pause, so switching on takes effect at once.
    this.isPaused = false;
    this.drawControls();
    if (following && this.isPlaying) this.scrollToActive();
  }

  private drawControls(): void {
    this.toggle.textContent = this.isFollowing ? "Following" : "Follow";
    this.toggle.classList.toggle("active", this.isFollowing);
    this.toggle.setAttribute("aria-pressed", String(this.isFollowing));
    this.pill.classList.toggle("visible", this.isFollowing && this.isPaused);
  }

  private handleKey(event: KeyboardEvent): void {
    // Compares the physical key, because Alt can change the character it types.
    if (event.code !== "KeyW" || !event.altKey || event.metaKey || event.ctrlKey || event.shiftKey) return;
    event.preventDefault();
    this.setFollowing(!this.isFollowing);
  }

  /** A link into the same video is a way to that moment of it. */
  private pressLink(event: MouseEvent): void {
    // Presses with other buttons or modifier keys keep their usual meaning.
    if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey) return;
    const link =
      event.target instanceof Element ? event.target.closest<HTMLElement>(".cm-md-link, .cm-url-link") : null;
    const address = link?.dataset.href ?? link?.textContent ?? "";
    const video = parseYouTubeUrl(address.trim());
    if (video?.videoId !== this.video.videoId) return;
    event.preventDefault();
    // Keeps the press from the editor, which would otherwise handle it too.
    event.stopPropagation();
    this.player.seekTo(video.start);
    this.player.play();
  }
}

/**
 * At equal seconds the entry further on in the list wins, so the list need not be sorted.
 */
function laterOf(before: TranscriptEntry | null, entry: TranscriptEntry): TranscriptEntry {
  return before && before.seconds > entry.seconds ? before : entry;
}
