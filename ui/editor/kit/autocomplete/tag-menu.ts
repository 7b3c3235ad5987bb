import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { rankBy } from "../../../kit/autocomplete-utils";
import { buildElement } from "../../../kit/build-element";
import type { TagCount } from "../../../note/tags/records";
import { TAG_LETTERS } from "../../../note/text/inline-tags";
import { listTagCandidates } from "../../../search/inputs/candidates";
import { isPrivateNote } from "../../translate/note-privacy";
import type { AutocompleteMenu, MenuTrigger } from "../contracts/autocomplete-menu";
import { editorServices } from "../services";
import { editorTagInputMode, editorVault } from "../state-values";
import { parseTagListText } from "../tag-list";
import { ListMenu, type ListMenuRow } from "./list-menu";
import { typedBeforeCaret } from "./typed-text";
import { matchWikilinkTrigger } from "./wikilink-trigger";

const TAG = new RegExp(`(?:^|[\\s(,;:])(?<!\\]\\()#([${TAG_LETTERS}]*)$`, "u");
const MENTION = new RegExp(`(?:^|[\\s(,;:])(?<!\\]\\()@([${TAG_LETTERS}]*)$`, "u");
const BARE_WORD = new RegExp(`(?:^|[\\s,;:])([${TAG_LETTERS}]+)$`, "u");
const HEADING_LINE = /^#{1,6}\s/;

/** A "#" and what follows it up to the caret. Where only tags are typed, any word is one. */
export function matchTagTrigger(state: EditorState): MenuTrigger | null {
  const before = typedBeforeCaret(state);
  if (before === null || matchWikilinkTrigger(state)) return null;
  const { head } = state.selection.main;
  const isHeading = HEADING_LINE.test(state.doc.lineAt(head).text);
  if (isHeading && /^#{1,6}$/.test(before)) return null;
  const tag = TAG.exec(before)?.[1];
  if (tag !== undefined) return { from: head - tag.length - 1, query: tag };
  const word = state.facet(editorTagInputMode) && !isHeading ? BARE_WORD.exec(before)?.[1] : undefined;
  return word === undefined ? null : { from: head - word.length, query: word };
}

/** The same for an "@". */
export function matchMentionTrigger(state: EditorState): MenuTrigger | null {
  const before = typedBeforeCaret(state);
  const name = before === null ? undefined : MENTION.exec(before)?.[1];
  if (name === undefined || matchWikilinkTrigger(state)) return null;
  return { from: state.selection.main.head - name.length - 1, query: name };
}

interface NameKind {
  readonly className: string;
  readonly sign: "#" | "@";
  readonly label: string;
  readonly hint: string;
  readonly dotColor: string;
}

const TAGS: NameKind = {
  className: "cm-tag-menu",
  sign: "#",
  label: "Tags",
  hint: "Type to search tags…",
  dotColor: "var(--color-accent)",
};

const MENTIONS: NameKind = {
  className: "cm-mention-menu",
  sign: "@",
  label: "Mentions",
  hint: "Type to search mentions…",
  dotColor: "var(--color-mention)",
};

export function createTagMenu(view: EditorView, from: number, query: string): AutocompleteMenu {
  return createNameMenu(TAGS, view, from, query);
}

export function createMentionMenu(view: EditorView, from: number, query: string): AutocompleteMenu {
  return createNameMenu(MENTIONS, view, from, query);
}

const SHOWN_NAMES = 50;

/** Lists the names that the vault knows, and offers to use a new one. */
function createNameMenu(kind: NameKind, view: EditorView, from: number, initial: string): AutocompleteMenu {
  const list = new ListMenu(view, kind.className, kind.label);
  let names: readonly string[] = [];
  let query = initial;
  let isClosed = false;

  function show(): void {
    const registry = editorServices().tags?.()?.getCachedTagRegistry() ?? {};
    const wanted = query.trim();
    const rows = filterNames(names, wanted).map((name): ListMenuRow => {
      const key = kind.sign === "@" ? `@${name}` : name;
      const entry = Object.hasOwn(registry, key) ? registry[key] : undefined;
      const dot = entry && buildElement("span", { class: `${kind.className}-dot` });
      if (dot) dot.style.background = entry.color ?? kind.dotColor;
      return row(nameRow(kind, name, dot), name, name.toLowerCase() === wanted.toLowerCase());
    });
    const isKnown = names.some((name) => name.toLowerCase() === wanted.toLowerCase());
    // A mere number is none, as in "#12".
    if (!isKnown && parseTagListText(kind.sign + wanted).length === 1) {
      const element = nameRow(kind, `Create "${kind.sign}${wanted}"`);
      element.classList.add(`${kind.className}-create`);
      rows.push(row(element, wanted, true));
    }
    list.show(rows, kind.hint, true);
  }

  /** Where only tags are typed there is no line that Enter could end. */
  function row(element: HTMLElement, name: string, isTyped: boolean): ListMenuRow {
    const choose = () => insertName(view, kind, name, from);
    if (!isTyped || view.state.facet(editorTagInputMode)) return { element, choose };
    const finish = () => {
      if (!names.includes(query.trim())) correctCase(view, name);
    };
    return { element, choose, finish };
  }

  async function load(): Promise<void> {
    // Counting the tags of a large vault takes a moment. The typed sign shows before that.
    await new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    if (isClosed) return;
    const tags = editorServices().tags?.();
    const vault = view.state.facet(editorVault);
    const known = tags ? await tags.listTagsWithCounts() : vault ? await listTagCandidates(vault) : [];
    if (isClosed) return;
    names = namesOf(known, kind.sign);
    show();
  }

  show();
  // Without the list, what was typed can still be used.
  list.waitFor(load());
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

function namesOf(tags: readonly TagCount[], sign: "#" | "@"): string[] {
  const isMention = ({ tag }: TagCount) => tag.startsWith("@");
  return sign === "@"
    ? tags.filter(isMention).map(({ tag }) => tag.slice(1))
    : tags.filter((tag) => !isMention(tag)).map(({ tag }) => tag);
}

/** The name itself first, then names that begin so, then those with a part that does. Often used ones lead. */
function filterNames(names: readonly string[], query: string): string[] {
  const wanted = query.toLowerCase();
  return rankBy(names, SHOWN_NAMES, (name) => {
    const label = name.toLowerCase();
    const at = label.indexOf(wanted);
    if (at < 0) return -1;
    if (label === wanted) return 0;
    return at === 0 ? 1 : label[at - 1] === "/" ? 2 : 3;
  });
}

function nameRow({ className }: NameKind, title: string, dot?: HTMLElement): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: `${className}-item` },
    dot,
    buildElement("span", { class: `${className}-title`, text: title }),
  );
}

/** Gives the name before the caret the letter case that the vault has it in. */
function correctCase(view: EditorView, name: string): void {
  const { head } = view.state.selection.main;
  const from = head - name.length;
  if (view.state.sliceDoc(from, head) === name) return;
  view.dispatch({
    changes: { from, to: head, insert: name },
    selection: { anchor: head },
    userEvent: "input.complete",
  });
}

function insertName(view: EditorView, { sign }: NameKind, name: string, typedFrom: number): void {
  const { head } = view.state.selection.main;
  // Others may have changed the text before it meanwhile.
  const from = (sign === "#" ? matchTagTrigger : matchMentionTrigger)(view.state)?.from ?? typedFrom;
  const hasBlank = /^[ \t]/.test(view.state.sliceDoc(head, head + 1));
  const insert = `${sign}${name}`;
  view.dispatch({
    changes: { from, to: head, insert: hasBlank ? insert : `${insert} ` },
    selection: { anchor: from + insert.length + 1 },
    scrollIntoView: true,
    userEvent: "input.complete",
  });
  view.focus();
  // The registry lies open, and so would a word of a locked note.
  if (isPrivateNote(view.state)) return;
  const registering = editorServices()
    .tags?.()
    ?.ensureTagsRegistered([sign === "@" ? insert : name]);
  // The tag stands in the note; the next list of tags registers it.
  registering?.catch(() => {});
}
