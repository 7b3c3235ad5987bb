import { isPlainObject } from "../../../shared/json/values";

/** Whether a note is a task whose repeat rule is on. The rule may stand in a record of custom values, or as JSON. */
export function isRepeatingTask(note: unknown): boolean {
  return isPlainObject(note) && note["type"] === "task" && repeatRuleOf(note)?.["enabled"] === true;
}

function repeatRuleOf(note: Record<string, unknown>): Record<string, unknown> | null {
  const holder = [note, note["custom"], note["customProperties"]].find(
    (record): record is Record<string, unknown> => isPlainObject(record) && Object.hasOwn(record, "repeat"),
  );
  let rule = holder?.["repeat"];
  if (typeof rule === "string") {
    try {
      rule = JSON.parse(rule);
    } catch {
      return null;
    }
  }
  return isPlainObject(rule) ? rule : null;
}
