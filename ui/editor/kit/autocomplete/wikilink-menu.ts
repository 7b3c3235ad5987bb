/*
 * Offers link targets while a link is typed, and the headings or blocks of a note once the query
 * names one. The state of a menu lives in the closure of createWikilinkMenu: typing and finished
 * loads change it and then call show(), which draws the list anew from whatever is there. Loads
 * are handed to the ListMenu, so that a choosing key waits for them. Choosing a row passes the
 * link on to the insertion functions. After destroy() a late load draws nothing.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { fileNameOf } from "../../../../shared/fs/paths";
import { buildElement } from "../../../kit/build-element";
import { showToast } from "../../../kit/toast";
import { noteTitleKey } from "../../../note/title-key";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { blockItemsOfNote, loadBlockPickerItems } from "../block-links/block-picker-items";
import type { AutocompleteMenu, WikilinkTrigger } from "../contracts/autocomplete-menu";
import type { LinkCandidate } from "../contracts/link-policy";
import { editorLinkPolicy, editorSourceNoteId, editorVault, noteAround } from "../state-values";
import {
  type FragmentItem,
  type FragmentQuery,
  filterFragmentItems,
  inkBookmarkItems,
  parseFragmentQuery,
} from "./fragment-items";
import { ListMenu, type ListMenuRow } from "./list-menu";
import { getWikilinkCandidates } from "./wikilink-candidates";
import { insertFragmentWikilink, insertTyped, insertWikilinkCandidate } from "./wikilink-insertion";
import { renderLinkRow, renderWikilinkItem } from "./wikilink-rows";
import { filterWikilinkItems, prepareWikilinkItems } from "./wikilink-search";
import { matchWikilinkTrigger } from "./wikilink-trigger";

const SHOWN_ROWS = 20;
/** More than are shown, for some may be private by now. */
const CONSIDERED = 200;

/**
 * The object also stands for one request: loadFragments compares it by identity to see whether its
 * answer is still wanted.
 */
interface FragmentList {
  readonly note: LinkCandidate;
  /** Null while the note is read. */
  items: readonly FragmentItem[] | null;
}

/** Lists what the typed link could lead to. Behind a "#" or "^" it lists the parts of the note before it. */
export function createWikilinkMenu(view: EditorView, trigger: WikilinkTrigger): AutocompleteMenu {
  const { embed } = trigger;
  const list = new ListMenu(view, "cm-wikilink-menu", "Link to");
  const sourceNoteId = view.state.facet(editorSourceNoteId);
  const vault = view.state.facet(editorVault);
  // Null until the list is loaded, then set once. That is why the note found in `named` needs no
  // second look.
  let candidates: readonly LinkCandidate[] | null = null;
  let fragments: FragmentList | null = null;
  /** The note before the "#", looked up once. */
  let named: { readonly name: string; readonly note: LinkCandidate | null } | null = null;
  let query = trigger.query;
  let isClosed = false;

  /** Others may have changed the text before it meanwhile. */
  function start(): number {
    // Read when a row is chosen, not when it is drawn. The trigger's first position serves where
    // nothing matches any more.
    return matchWikilinkTrigger(view.state)?.from ?? trigger.from;
  }

  function show(): void {
    if (!candidates) {
      list.show([], "Loading…");
      return;
    }
    const wanted = parseFragmentQuery(query);
    // A name without a note is remembered as well, so typing on behind the "#" doesn't search all
    // candidates again.
    if (wanted && wanted.noteQuery !== named?.name) {
      named = { name: wanted.noteQuery, note: findNote(candidates, wanted.noteQuery) };
    }
    const note = wanted && named?.note;
    if (wanted && note) showFragments(candidates, note, wanted);
    else showTargets(candidates);
  }

  function showTargets(all: readonly LinkCandidate[]): void {
    const wanted = query.trim();
    // An embed takes every match, because firstOffered puts files before notes: a file at place
    // 201 would be lost to the usual limit though it belongs on top.
    const found = wanted === "" ? all : filterWikilinkItems(all, wanted, embed ? all.length : CONSIDERED);
    const rows = firstOffered(vault, found, embed ? sourceNoteId : null, embed).map(
      (candidate): ListMenuRow => ({
        element: renderWikilinkItem(candidate, { vault }),
        choose: () => insertWikilinkCandidate(view, candidate, start(), all),
      }),
    );
    // The best matches come first.
    const isKnown = found.slice(0, SHOWN_ROWS).some(({ title }) => noteTitleKey(title) === noteTitleKey(wanted));
    if (wanted !== "" && !isKnown && !embed) {
      const element = buildElement(
        "button",
        { type: "button", class: "cm-wikilink-menu-item cm-wikilink-menu-create" },
        buildElement("span", { class: "cm-wikilink-menu-title", text: `Link to new note "${wanted}"` }),
      );
      // Only the link is written. There is no note id yet, so nothing is bound.
      rows.push({ element, choose: () => insertTyped(view, start(), wanted) });
    }
    list.show(rows, wanted === "" ? "Type to search notes…" : "Nothing has this name");
  }

  function showFragments(
    all: readonly LinkCandidate[],
    note: LinkCandidate,
    { blockQuery, scope }: FragmentQuery,
  ): void {
    // Typing on within the same note keeps its parts and merely filters them. Another note gets a
    // new object, which makes an answer for the former one stale.
    if (fragments?.note.id !== note.id) {
      fragments = { note, items: null };
      list.waitFor(loadFragments(fragments));
    }
    if (!fragments.items) {
      list.show([], "Loading…");
      return;
    }
    // If no part fits, the whole query is tried as a title. One hit is enough to switch to the
    // targets.
    const found = filterFragmentItems(fragments.items, blockQuery, scope);
    // A title may hold such a sign itself.
    if (found.length === 0 && filterWikilinkItems(all, query, 1).length > 0) {
      showTargets(all);
      return;
    }
    const rows = found.slice(0, SHOWN_ROWS).map(
      (item): ListMenuRow => ({
        element: renderLinkRow({ title: item.label, badge: item.kindLabel, details: [item.context] }),
        choose: () => {
          // The menu closes right after the choice, while the link may still be in the making. A
          // failure can therefore no longer show in the list and goes to a toast.
          insertFragmentWikilink(view, note, item, start()).catch((error: unknown) => {
            showToast({ message: `Could not link to block: ${messageOf(error)}` });
          });
        },
      }),
    );
    list.show(rows, scope === "headings" ? "No matching headings" : "No matching blocks");
  }

  async function loadFragments(target: FragmentList): Promise<void> {
    const { id, title, subdir = "", type } = target.note;
    const load = (): Promise<readonly FragmentItem[]> | readonly FragmentItem[] => {
      if (id === null) return [];
      // What was just typed is in no file yet.
      if (id === sourceNoteId) return blockItemsOfNote({ id, title, subdir, content: noteAround(view.state).text });
      if (type === "ink") return inkBookmarkItems(target.note, vault);
      return loadBlockPickerItems({ noteId: id, dataModule: vault });
    };
    try {
      // The await yields even where the parts are there at once, so show() below never runs inside
      // the showFragments call that started this.
      target.items = await load();
    } catch {
      // An empty list ends the "Loading…" state; null would keep it.
      target.items = [];
    }
    if (!isClosed && fragments === target) show();
  }

  async function load(): Promise<void> {
    const linkPolicy = view.state.facet(editorLinkPolicy);
    const loaded = await prepareWikilinkItems(await getWikilinkCandidates({ vault, linkPolicy, sourceNoteId }));
    if (isClosed) return;
    // The show() that follows may start loading fragments and hand the list a new promise to wait
    // for. The end of this load then doesn't clear the busy state, since ListMenu heeds the latest
    // promise only.
    candidates = loaded;
    show();
  }

  // Draws "Loading…" first, for the candidates can't be there before load() has awaited them.
  show();
  list.waitFor(
    load().catch(() => {
      if (!isClosed) list.show([], "The notes can't be listed now");
    }),
  );
  return {
    dom: list.dom,
    keydown: (event) => list.keydown(event),
    update(typed) {
      query = typed;
      show();
    },
    destroy() {
      isClosed = true;
    },
  };
}

/** A note may have become private since the list was made. An embed is for pictures and files first. */
function firstOffered(
  vault: VaultDataLayer | null,
  found: readonly LinkCandidate[],
  without: string | null,
  embed: boolean,
): LinkCandidate[] {
  // Files of an embed fill `offered` and notes wait in `later`, which stops growing at 20. With 30
  // notes found before 5 files, the result is the 5 files and then the first 15 notes. Without an
  // embed `later` stays empty and the order is kept.
  const offered: LinkCandidate[] = [];
  const later: LinkCandidate[] = [];
  for (const candidate of found) {
    if (offered.length >= SHOWN_ROWS) break;
    // No note can be shown inside itself.
    if (without !== null && candidate.id === without) continue;
    // The vault is asked again for its present record. Without a vault the candidate stays as it
    // was listed.
    if (candidate.kind !== "asset" && candidate.id && vault?.getFile(candidate.id)?.private) continue;
    if (embed && candidate.kind !== "asset" && later.length < SHOWN_ROWS) later.push(candidate);
    else if (!embed || candidate.kind === "asset") offered.push(candidate);
  }
  return [...offered, ...later].slice(0, SHOWN_ROWS);
}

/** The note of exactly this title, with its folder where one was typed. */
function findNote(candidates: readonly LinkCandidate[], name: string): LinkCandidate | null {
  // Without a folder, the first note of that title wins, wherever it lies. With one, the end of
  // the path must match from a slash on: the key "work/plan" fits "/old/work/plan" but not
  // "/homework/plan".
  const wanted = noteTitleKey(name);
  const title = fileNameOf(wanted);
  return (
    candidates.find(
      (candidate) =>
        candidate.kind !== "asset" &&
        candidate.id !== null &&
        noteTitleKey(candidate.title) === title &&
        (title === wanted || noteTitleKey(`/${candidate.subdir ?? ""}/${title}`).endsWith(`/${wanted}`)),
    ) ?? null
  );
}
