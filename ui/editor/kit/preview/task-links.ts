import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { showToast } from "../../../kit/toast";
import { declaredTypeOfMeta } from "../../../note/types/type-names";
import { completesRepeatingTask } from "../../../records/routines/task-repeat";
import { isTaskDone } from "../../../records/routines/task-state";
import { BY_HAND } from "../../../vault/index/changed-by";
import { tellUnreadableRepeat } from "../unreadable-repeat";
import type { LinkData, LinkedMeta } from "./ports";

/** What a link shows of the task it leads to. */
export interface LinkedTask {
  readonly complete: boolean;
  readonly priority: string | null;
}

export function taskStateOfMeta(meta: LinkedMeta | null | undefined): LinkedTask | null {
  if (!meta || declaredTypeOfMeta(meta) !== "task") return null;
  return { complete: isTaskDone(meta), priority: meta.priority || null };
}

export function findNoteMeta(data: LinkData | null, noteId: string): LinkedMeta | null {
  if (!noteId || !data) return null;
  try {
    if (data.getFile) return data.getFile(noteId) ?? null;
    for (const meta of data.listFiles?.() ?? []) if (meta.id === noteId) return meta;
    return null;
  } catch {
    return null;
  }
}

/** The task that a note is, or null for any other note. */
export function linkedTaskState(noteId: string, data: LinkData | null): LinkedTask | null {
  if (!noteId || !data) return null;
  try {
    return taskStateOfMeta(data.getFile?.(noteId));
  } catch {
    return null;
  }
}

/** Marks a link, of a preview or of an editor, as one to a task. */
export function setWikilinkTaskState(link: HTMLElement, task: LinkedTask | null): void {
  const prefix = link.classList.contains("cm-wikilink") ? "cm" : "md";
  link.classList.toggle(`${prefix}-wikilink--task`, task !== null);
  link.classList.toggle(`${prefix}-wikilink--task-complete`, task?.complete === true);
  if (task) {
    link.dataset.wikilinkTask = "true";
    link.dataset.wikilinkTaskComplete = String(task.complete);
  } else {
    delete link.dataset.wikilinkTask;
    delete link.dataset.wikilinkTaskComplete;
  }
}

/** Where the words of a task are a link to a task note and nothing else, the box in the link is the only one. */
export function keepOneBox(words: Element): void {
  const link = words.querySelector(".md-wikilink--task");
  const isLinked = link !== null && words.textContent?.trim() === link.textContent?.trim();
  words.parentElement?.classList.toggle("md-task--linked", isLinked);
}

export function syncTaskToggle(toggle: HTMLInputElement, task: LinkedTask): void {
  const label = task.complete ? "Mark task incomplete" : "Mark task complete";
  toggle.checked = task.complete;
  toggle.setAttribute("aria-label", label);
  toggle.title = label;
  if (task.priority) toggle.dataset.priority = task.priority;
  else delete toggle.dataset.priority;
}

/** The checkbox inside a link to a task. It ticks the task itself. */
export function createTaskLinkToggle(
  task: LinkedTask,
  { dataModule }: { readonly dataModule: LinkData | null },
): HTMLInputElement {
  const toggle = buildElement("input", { type: "checkbox", class: "task-link-toggle" });
  let shown = task;
  const show = (next: LinkedTask) => {
    shown = next;
    syncTaskToggle(toggle, next);
    const link = linkOf(toggle);
    if (link) setWikilinkTaskState(link, next);
  };
  syncTaskToggle(toggle, task);
  // Whoever ticks a task while writing goes on writing.
  toggle.addEventListener("mousedown", (event) => event.preventDefault());
  toggle.addEventListener("click", async (event) => {
    event.stopPropagation();
    const noteId = linkOf(toggle)?.dataset.wikilinkNoteId;
    if (!noteId || toggle.disabled) {
      event.preventDefault();
      return;
    }
    const complete = toggle.checked;
    const before = shown;
    const focused = document.activeElement === toggle;
    toggle.disabled = true;
    try {
      const note = await tickLinkedTask(noteId, complete, dataModule);
      // Nothing was changed in what is no task any more.
      show(note === null ? before : (taskStateOfMeta(note) ?? { complete, priority: before.priority }));
    } finally {
      toggle.disabled = false;
      if (focused && document.activeElement === document.body) toggle.focus();
    }
  });
  return toggle;
}

/** Completes or reopens a task, and says why it can't be. Gives the note as it is then; null when it stays as it was. */
export async function tickLinkedTask(
  noteId: string,
  complete: boolean,
  data: LinkData | null,
): Promise<LinkedMeta | null> {
  try {
    return await setTaskLinkComplete(noteId, complete, data);
  } catch (error) {
    showToast({ message: "The task could not be ticked.", detail: { label: "Why?", text: messageOf(error) } });
    return null;
  }
}

/** Completes or reopens a task, and gives the note as it is then; null when the note is no task. */
export async function setTaskLinkComplete(
  noteId: string,
  complete: boolean,
  data: LinkData | null,
): Promise<LinkedMeta | null> {
  if (!noteId || !data) return null;
  const status = complete ? "done" : "todo";
  const note = (await data.get?.(noteId)) as LinkedMeta | null | undefined;
  if (note && declaredTypeOfMeta(note) !== "task") return null;
  const task = { ...note, type: "task" };
  if (completesRepeatingTask(task, status) && data.completeTaskOccurrence) {
    await data.completeTaskOccurrence(noteId, BY_HAND);
  } else {
    await data.update?.(noteId, { status }, undefined, "manual");
    tellUnreadableRepeat(task, status);
  }
  if (data.get) return (await data.get(noteId)) as LinkedMeta | null;
  return { title: "", ...note, id: noteId, type: "task", status };
}

function linkOf(toggle: Element): HTMLElement | null {
  return toggle.closest<HTMLElement>(".md-wikilink, .cm-wikilink");
}
