import type { EditorView } from "@codemirror/view";
import { failureMessage, messageOf } from "../../shared/error-message";
import { jsonEqual } from "../../shared/json/values";
import { agreeToCarry } from "../editor/kit/agree-to-carry";
import { bindInsertedWikilink } from "../editor/kit/autocomplete/wikilink-insertion";
import { linkInnerForNote } from "../editor/kit/block-links/link-text";
import type { TextRange } from "../editor/kit/contracts/view-modes";
import { withoutAnchors } from "../editor/kit/preview/inline-text";
import { editorSourceNoteId, noteAround } from "../editor/kit/state-values";
import { trackRange } from "../editor/kit/tracked-range";
import { whenLastStepUndone } from "../editor/note-editor/shared-text";
import { isPrivateNote } from "../editor/translate/note-privacy";
import { keepTyping } from "../kit/keep-typing";
import { showToast } from "../kit/toast";
import { withDefinitions } from "../note/links/carried-definitions";
import { isLinkableTitle } from "../note/links/link-text";
import { headingPlainText } from "../note/text/heading-plain-text";
import { DEFAULT_PRIORITY } from "../note/types/builtins";
import { localDateKey } from "../records/routines/completion-inputs";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { trashUntouched } from "./trash-untouched";

export interface TaskLine {
  /** The line's number within the text, from 0. */
  readonly index: number;
  /** Indentation and list marker, which stay before the link. */
  readonly prefix: string;
  readonly title: string;
  /** Mentions keep their "@". */
  readonly tags: readonly string[];
  readonly done: boolean;
  /** The whole line, where its title can't say all of it. */
  readonly text?: string;
  /** The hidden marks at the line's end, by which links find it. */
  readonly anchor?: string;
}

export type LinesToTasksResult =
  | { readonly status: "empty"; readonly count: 0 }
  /** The person wants nobody else to read them. */
  | { readonly status: "kept"; readonly count: 0 }
  /** The tasks were made, and the text stayed as it was. */
  | { readonly status: "created"; readonly count: number; readonly ids: readonly string[] }
  | { readonly status: "converted"; readonly count: number; readonly ids: readonly string[] };

const FENCE = /^\s*(`{3,}|~{3,})/;
const NO_TASK = /^\s*(?:$|#{1,6}\s|>)/;
const LINE = /^(\s*)(?:([-*+]|\d+[.)])\s+)?(?:\[([ xX])\]\s+)?(.*)$/;
const TAG = /(^|[\s(,;:])([#@])([\p{L}\p{N}_/.-]+)/gu;
/**
 * Links, footnotes, what stands between `<` and `>`, what is struck out, and signs within words: without them, "2*3" is
 * another number. And names that the title loses to the tags, where these don't tell what was said: "#2044", or who asks
 * whom.
 */
const MORE_THAN_TITLE = /\[\[|\]\(|\]\[|\[\^|<|~~|[\p{L}\p{N}][*~=]+[\p{L}\p{N}]|(?<!\S)(?:#\d|@.*\s@)/u;
const WITH_MARKUP = /[*_`~=<\\]|\[\[|\]\(/;

/** The lines of a text that can be tasks: not headings, quotes or code, and not those that only link somewhere. */
export function parseTaskLines(text: string): TaskLine[] {
  const tasks: TaskLine[] = [];
  let fence: string | null = null;
  for (const [index, written] of text.split("\n").entries()) {
    const line = withoutAnchors(written);
    const sign = FENCE.exec(line)?.[1]?.[0];
    if (sign) {
      if (fence === null) fence = sign;
      else if (fence === sign) fence = null;
      continue;
    }
    if (fence !== null || NO_TASK.test(line)) continue;
    const [, indent = "", marker, box, rest = ""] = LINE.exec(line) ?? [];
    if (/^\[\[[^\]]*\]\]$/.test(rest.trim())) continue;
    const tags = new Set<string>();
    const words = (WITH_MARKUP.test(rest) ? headingPlainText(rest) : rest).replace(
      TAG,
      (written, before: string, kind: string, run: string) => {
        const name = run.replace(/(?<![./-])[./-]+$/, "");
        if (name === "") return written;
        tags.add(kind === "@" ? `@${name}` : name);
        return before + run.slice(name.length);
      },
    );
    const said = words.replace(/\s+/g, " ").replace(/^[\s.]+|(?<![\s.])[\s.]+$/g, "");
    // A bracket without its other one would end the link that takes the line's place.
    const title = isLinkableTitle(said) ? said : said.replace(/[[\]]/g, "").trim();
    if (title === "") continue;
    const prefix = marker ? `${indent}${marker} ` : indent;
    const anchor = written.startsWith(line) ? written.slice(line.length) : "";
    const text = title !== said || MORE_THAN_TITLE.test(rest) ? { text: rest.trim() } : {};
    tasks.push({
      index,
      prefix,
      title,
      tags: [...tags],
      done: box?.toLowerCase() === "x",
      ...text,
      ...(anchor && { anchor }),
    });
  }
  return tasks;
}

/** Tasks that were made of lines which still stand in their text, for another try. */
const unlinked = new WeakMap<EditorView, readonly MadeTask[]>();

interface MadeTask {
  readonly line: TaskLine;
  readonly id: string;
}

/** Makes a task of each line, and puts links to them in place of the lines. */
export async function convertLinesToTasks(
  data: VaultDataLayer,
  { view, range }: { readonly view: EditorView; readonly range: TextRange },
): Promise<LinesToTasksResult> {
  if (view.state.readOnly) throw new Error("The note is read-only.");
  const text = view.state.sliceDoc(range.from, range.to);
  const tasks = parseTaskLines(text);
  if (tasks.length === 0) {
    showToast({ message: "No lines to convert to tasks." });
    return { status: "empty", count: 0 };
  }
  const place = trackRange(view, range);
  const sourceNoteId = view.state.facet(editorSourceNoteId);
  const folder = data.getSubdirForType("task");
  const agreement = await agreeToCarry(data, sourceNoteId, { folder, private: isPrivateNote(view.state) });
  if (!agreement) {
    if (view.dom.isConnected) place.release();
    return { status: "kept", count: 0 };
  }
  const textFor = async (text: string) => {
    const carriage = { from: sourceNoteId ?? "", folder, isPart: true, ...agreement };
    const whole = withDefinitions(text, noteAround(view.state).text, "");
    return text === "" || sourceNoteId === null ? whole : (await data.textForNew(whole, carriage)).text;
  };
  // It would take the place of the selected lines.
  const handOverTyping = keepTyping();
  try {
    const { ids, error } = await createTasks(data, view, tasks, {
      isPrivate: isPrivateNote(view.state),
      folder,
      textFor,
    });
    if (error !== undefined) {
      if (ids.length > 0) offerTheRest(data, view, place.read(), `Created ${ids.length} of ${tasks.length} tasks`);
      throw error;
    }
    const made = await Promise.all(ids.map((id) => data.get(id)));
    const now = place.read();
    // Many tasks take a while, and the note may have been left.
    const isOpen = view.dom.isConnected && !view.state.readOnly;
    if (!now || !isOpen || view.state.sliceDoc(now.from, now.to) !== text) {
      showToast({
        message:
          "The note changed while converting, so the lines were left as they were. The tasks were still created.",
      });
      return { status: "created", count: ids.length, ids };
    }
    const lines = text.split("\n");
    const links = tasks.map(({ title }, index) => {
      const id = ids[index]!;
      return linkInnerForNote(data.getFile(id) ?? { id, title, subdir: "" }, data);
    });
    for (const [at, { index, prefix, anchor = "" }] of tasks.entries()) {
      lines[index] = `${prefix}[[${links[at]}]]${anchor}`;
    }
    const insert = lines.join("\n");
    view.dispatch({
      changes: { ...now, insert },
      selection: { anchor: now.from + insert.length },
      userEvent: "move.convert-lines-to-tasks",
    });
    unlinked.delete(view);
    const by = { sourceNoteId, source: "lines-to-tasks", isSealed: agreement.agreed === "locked" };
    whenLastStepUndone(view, () => {
      trashUntouched(data, made, by).catch((error: unknown) => {
        showToast({ message: `The tasks could not be put into the trash: ${messageOf(error)}` });
      });
    });
    for (const [at, link] of links.entries()) bindInsertedWikilink(view, link, ids[at]!);
    const count = ids.length;
    showToast({ message: count === 1 ? "Converted 1 line to a task" : `Converted ${count} lines to tasks` });
    return { status: "converted", count, ids };
  } finally {
    if (view.dom.isConnected) place.release();
    // The menu that this was chosen from has taken the focus along.
    if (document.activeElement === document.body) view.focus();
    handOverTyping(view.hasFocus);
  }
}

/** What is made already isn't made again. */
function offerTheRest(data: VaultDataLayer, view: EditorView, range: TextRange | null, made: string): void {
  const place = range && trackRange(view, range);
  const release = () => {
    if (view.dom.isConnected) place?.release();
  };
  const goOn = async () => {
    const now = view.dom.isConnected ? place?.read() : null;
    release();
    try {
      if (!now) throw new Error("They are no longer open.");
      await convertLinesToTasks(data, { view, range: now });
    } catch (error) {
      showToast({ message: failureMessage("The lines could not be converted to tasks.", error) });
    }
  };
  showToast({
    message: `${made} before an error; the lines were left as they were.`,
    action: { label: "Try again", onClick: () => void goOn() },
    duration: 0,
    onDismiss: ({ reason }) => reason !== "action" && release(),
  });
}

interface NewTasks {
  readonly isPrivate: boolean;
  readonly folder: string;
  readonly textFor: (text: string) => Promise<string>;
}

/** Gives the tasks of the first lines, up to one that could not be made. */
async function createTasks(
  data: VaultDataLayer,
  view: EditorView,
  tasks: readonly TaskLine[],
  { isPrivate, folder, textFor }: NewTasks,
): Promise<{ readonly ids: readonly string[]; readonly error?: unknown }> {
  const known = (unlinked.get(view) ?? []).filter(({ id }) => data.getFile(id));
  const made: MadeTask[] = [];
  const idsOf = () => made.map(({ id }) => id);
  const shared = { priority: DEFAULT_PRIORITY, due: localDateKey(Date.now()), ...(isPrivate && { private: true }) };
  for (const line of tasks) {
    const { title, tags, done, text = "" } = line;
    const status = done ? "done" : "todo";
    const fields = { title, status, ...shared, ...(tags.length > 0 && { tags: [...tags] }) };
    try {
      const before = known.findIndex((task) => isSameTask(task.line, line));
      const [task] = before < 0 ? [] : known.splice(before, 1);
      made.push({ line, id: task?.id ?? (await data.create("task", fields, await textFor(text), folder)) });
    } catch (error) {
      unlinked.set(view, [...made, ...known]);
      return { ids: idsOf(), error };
    }
  }
  unlinked.set(view, made);
  return { ids: idsOf() };
}

function isSameTask({ index: _, ...one }: TaskLine, { index: __, ...other }: TaskLine): boolean {
  return jsonEqual(one, other);
}
