import { jsonEqual } from "../../../shared/json/values";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { readStoredMap } from "./read-values";
import { hasLaterStep } from "./routine-step";
import { dueParts, nextTaskDue } from "./task-occurrence-plan";
import { normalizeTaskRepeatRule } from "./task-repeat";
import { isTaskOpen } from "./task-state";
import type { TaskRepeatRule } from "./types";

/**
 * What a task says of itself once it gets an earlier text: what was done of it since stays done. It repeats as the earlier
 * text says.
 */
export function withTaskProgressOf(earlier: NoteFrontmatter, present: NoteFrontmatter): NoteFrontmatter {
  const [before, now] = [earlier["repeat"], present["repeat"]].map(readStoredMap);
  const rule = normalizeTaskRepeatRule(before);
  if (!rule && !isTaskOpen(present) && isTaskOpen(earlier)) return { status: present["status"] };
  if (!rule || !now || !hasLaterStep(present, earlier)) return {};
  const { due, status, repeat, remindAt } = present;
  if (jsonEqual(plainRule(rule), plainRule(normalizeTaskRepeatRule({ ...now, enabled: true })))) {
    return { due, status, repeat, remindAt };
  }
  const { count, completedUntil } = now as unknown as TaskRepeatRule;
  const { day, time } = dueParts(earlier["due"]);
  const known = day ?? rule.start;
  const last = completedUntil!;
  // The last one that was done is counted already.
  const next = known > last ? known : nextTaskDue({ ...rule, count: count - 1 }, known, last);
  return {
    due: next === null ? due : next + time,
    status: next === null ? "done" : "todo",
    repeat: { ...before, count, completedUntil, enabled: next !== null } as FrontmatterValue,
    remindAt,
  };
}

/** What a task says of when it is due, as if nobody had ever finished it. */
export function withoutTaskProgress({ due, status, repeat, remindAt }: NoteFrontmatter): NoteFrontmatter {
  const { completedUntil, count: _, ...rule } = readStoredMap(repeat) ?? {};
  return {
    due,
    status: isTaskOpen({ status }) ? status : undefined,
    repeat: completedUntil ? ({ ...rule, enabled: true } as FrontmatterValue) : repeat,
    remindAt,
  };
}

/** How often a task repeats, without how often it was done. */
function plainRule(rule: TaskRepeatRule | null): object | null {
  return rule && { ...rule, count: 0, completedUntil: null };
}
