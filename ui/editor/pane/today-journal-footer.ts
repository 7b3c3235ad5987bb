/*
 * Shows a filled-in template in a read-only editor below a journal entry, as long as that entry is
 * today's. Settings, workspace and vault changes, a window becoming visible, the passing of
 * midnight and new parameters all lead to schedule, which gathers them into one render. Render
 * checks the day, the entry and the template in turn and ends with an editor, a notice or an empty
 * hidden container. As it waits several times, a counter makes sure that only the latest run may
 * touch the container.
 */
import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { localDay } from "../../note/properties/conditional-formatting";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { VaultChange } from "../../vault/index/changes";
import type { LinkPolicy } from "../kit/contracts/link-policy";
import type { NoteEditorView } from "../note-editor/contracts";
import { createEditor } from "../note-editor/create-editor";
import "./today-journal-footer.css";

interface FooterNote {
  readonly type: string;
  readonly title?: string;
  readonly date: unknown;
  readonly customProperties: Readonly<Record<string, unknown>>;
}

/** What the footer takes from the application. Each subscription answers with what ends it. */
export interface JournalFooterSource {
  readonly vault: VaultDataLayer;
  getTemplateId(): string | null;
  get(noteId: string): Promise<FooterNote | null>;
  /** The template's text for this moment; null when there is none. */
  applyTemplate(templateId: string, about: { readonly title: string; readonly now: Date }): Promise<string | null>;
  /** Searches inside the footer may only be looked at. */
  isWorkspaceReadOnly(): boolean;
  onSettingsChange(listener: () => void): () => void;
  onWorkspaceChange(listener: () => void): () => void;
  onVaultChange(listener: (changes: readonly VaultChange[]) => void): () => void;
}

export interface JournalFooterParams {
  readonly journalId: string;
  readonly journalDate: string;
  readonly journalTitle: string;
  readonly linkPolicy?: LinkPolicy | null;
  readonly onHoverWikilink?: (element: HTMLElement, event: MouseEvent) => void;
}

export interface TodayJournalFooter {
  /** Draws again when a value is another one; without values, always. */
  refresh(params?: Partial<JournalFooterParams>): void;
  destroy(): void;
}

/**
 * Serves both as the margin past midnight and as the shortest wait, so the timer can't spin.
 */
const AFTER_MIDNIGHT_MS = 50;
/** Timers stand still while the machine sleeps, and a window that stays in front hears nothing of that. */
const LOOK_AGAIN_MS = 60_000;
const UNAVAILABLE =
  "Today journal footer template is unavailable. Choose another under Settings → General → Capture templates.";

/** Shows a template's text, filled in for today, under today's journal entry. It writes nothing. */
export function createTodayJournalFooter(
  options: JournalFooterParams & { readonly container: HTMLElement; readonly source: JournalFooterSource },
): TodayJournalFooter {
  const { container, source, ...initial } = options;
  let params: JournalFooterParams = initial;
  let editor: NoteEditorView | null = null;
  let templateId: string | null = null;
  // Goes up with each render; a run whose own number is no longer the current one is stale.
  let generation = 0;
  let isScheduled = false;
  let isDestroyed = false;
  // How many searches are being configured in the present editor. Above zero, a changed template
  // doesn't redraw.
  let openSearches = 0;
  // Remembers a template change that came during such an edit, until the last search is closed.
  let isRenderWanted = false;
  let midnight: ReturnType<typeof setTimeout> | undefined;

  container.classList.add("today-journal-footer");
  container.contentEditable = "false";
  container.hidden = true;
  const showAgain = () => {
    if (document.visibilityState === "visible") schedule();
  };
  document.addEventListener("visibilitychange", showAgain);
  const endings = [
    source.onSettingsChange(schedule),
    source.onWorkspaceChange(schedule),
    source.onVaultChange((changes) => {
      for (const { id, kind, bodyChanged, changedKeys } of changes) {
        // Each keystroke in the entry arrives as such an update, and none of it alters the footer.
        // If the changed keys aren't given, it doesn't count as typing.
        const isTyping = kind === "updated" && bodyChanged && changedKeys?.every((key) => key === "updated");
        // Searches that are being set up inside the footer would be lost with it.
        if (id === templateId && openSearches > 0) isRenderWanted = true;
        else if (id === templateId || (id === params.journalId && !isTyping)) schedule();
      }
    }),
    () => document.removeEventListener("visibilitychange", showAgain),
  ];
  waitForMidnight();
  schedule();

  function schedule(): void {
    // Several calls before the microtask runs end in a single render.
    if (isScheduled || isDestroyed) return;
    isScheduled = true;
    queueMicrotask(() => {
      isScheduled = false;
      void render();
    });
  }

  async function render(): Promise<void> {
    if (isDestroyed) return;
    const mine = ++generation;
    const isStale = () => isDestroyed || mine !== generation;
    const { journalId, journalDate, journalTitle, linkPolicy, onHoverWikilink } = params;
    const wanted = source.getTemplateId();
    // Set before the first await and also when the template turns out unusable, so that a later
    // change to it is noticed and draws again.
    templateId = wanted;
    if (!wanted || !journalId || journalDate !== localDay()) return clear();
    try {
      const journal = await source.get(journalId);
      // Checked after each await, since a newer run or destroy may have come in between.
      if (isStale()) return;
      if (journal?.type !== "journal" || journal.date !== journalDate) return clear();
      const template = await source.get(wanted);
      if (isStale()) return;
      if (template?.customProperties["template"] !== true) return showUnavailable();
      const title = journalTitle || journal.title || "";
      const text = await source.applyTemplate(wanted, { title, now: new Date() });
      if (isStale()) return;
      if (text === null) return showUnavailable();

      const el = buildElement("div", { class: "today-journal-footer__editor" });
      const isReadOnly = source.isWorkspaceReadOnly();
      // Built in a detached element while the old footer still stands, so that one stays visible
      // until its successor is ready.
      const next = createEditor({
        el,
        vault: source.vault,
        content: text,
        noteId: wanted,
        frontmatter: { title, type: "journal", date: journalDate },
        autoHeight: true,
        initialReadOnly: true,
        presentationMode: true,
        presentationResultsReadOnly: isReadOnly,
        presentationSearchConfigurationEditable: !isReadOnly,
        onPresentationSearchConfigurationEditingChange: (isEditing) => {
          // Ignores reports from an editor that has since been replaced, which would upset the
          // count.
          if (editor === next) countSearch(isEditing);
        },
        linkPolicy,
        onHoverWikilink,
      });
      // Comes before the assignment, because clear destroys whatever editor holds and would
      // otherwise take the new one.
      clear();
      editor = next;
      container.replaceChildren(el);
      container.hidden = false;
    } catch (error) {
      if (isStale()) return;
      console.warn("The footer of today's journal can't be shown.", error);
      showUnavailable();
    }
  }

  function countSearch(isEditing: boolean): void {
    // Kept from falling below zero, so an unmatched end can't hide the next beginning.
    openSearches = Math.max(0, openSearches + (isEditing ? 1 : -1));
    if (openSearches > 0 || !isRenderWanted) return;
    isRenderWanted = false;
    schedule();
  }

  function clear(): void {
    // The variable is emptied before destroy, so anything the old editor reports while closing is
    // no longer counted.
    const old = editor;
    editor = null;
    openSearches = 0;
    isRenderWanted = false;
    old?.destroy();
    container.replaceChildren();
    container.hidden = true;
  }

  function showUnavailable(): void {
    clear();
    container.append(
      buildElement("p", { class: "today-journal-footer__unavailable", role: "status", text: UNAVAILABLE }),
    );
    container.hidden = false;
  }

  function waitForMidnight(): void {
    const next = new Date();
    // Hour 24 rolls over to the next day. One second before midnight the wait is 1050 ms; at ten
    // in the evening it is cut to 60 000.
    next.setHours(24, 0, 0, AFTER_MIDNIGHT_MS);
    const delay = clamp(next.getTime() - Date.now(), AFTER_MIDNIGHT_MS, LOOK_AGAIN_MS);
    midnight = setTimeout(() => {
      // Compares the clock instead of trusting the delay, since most waits end before midnight.
      // The timer is then set anew either way.
      if (Date.now() >= next.getTime()) schedule();
      waitForMidnight();
    }, delay);
  }

  return {
    refresh(next) {
      const keys = Object.keys(next ?? {}) as (keyof JournalFooterParams)[];
      // An empty object counts as unchanged, as there is no key to differ; only leaving the
      // argument out forces a draw.
      const isSame = next !== undefined && keys.every((key) => Object.is(next[key], params[key]));
      params = { ...params, ...next };
      if (!isSame) schedule();
    },
    destroy() {
      if (isDestroyed) return;
      // Set first, so that a render still waiting sees itself as stale and schedule does nothing
      // from here on.
      isDestroyed = true;
      for (const end of endings) end();
      clearTimeout(midnight);
      clear();
      container.classList.remove("today-journal-footer");
    },
  };
}
