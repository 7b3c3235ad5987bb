/*
 * Checks the jobs that a manifest declares and adds findings to the caller's list. The command ids
 * and settings must have been gathered before, because triggers refer to them by name, and the map
 * of declared ids is shared with the caller. Each trigger is reduced to a signature text, and two
 * triggers of one job with the same signature count as duplicates.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import type { PluginSettingType } from "./constants";
import { type ContractIssue, checkClosedFields, contractIssue, isBoundedList } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { isDisplayTitle, isLocalId } from "./text-rules";

/** Work that the host starts for a plug-in. */
export interface JobDeclaration {
  readonly id: string;
  readonly title: string;
  /**
   * One or more, up to the limit for triggers, with no two of the same signature.
   */
  readonly triggers: readonly JobTrigger[];
  readonly concurrency: "skip-if-running";
}

/** What starts a job. Settings are named by their key. */
export type JobTrigger =
  | { readonly type: "startup" }
  | { readonly type: "vault-change"; readonly noteSetting: string }
  | { readonly type: "interval-while-active"; readonly minutes: number; readonly minutesSetting?: undefined }
  | { readonly type: "interval-while-active"; readonly minutesSetting: string; readonly minutes?: undefined }
  | { readonly type: "command"; readonly command: string }
  | { readonly type: "asset-change"; readonly pathSetting: string };

/**
 * The code of a finding unless the caller of `report` gives a more exact one, as for too many jobs
 * or a repeated id.
 */
const CODE = "manifest.invalid-job";

/** Gives how many jobs are declared. */
export function checkJobDeclarations(
  value: unknown,
  path: string,
  issues: ContractIssue[],
  declared: Map<string, string>,
  commands: ReadonlySet<string>,
  settings: ReadonlyMap<string, PlainObject>,
): number {
  const report = (at: string, message: string, code = CODE) => issues.push(contractIssue(code, at, message));
  if (!isBoundedList(value, PLUGIN_LIMITS.jobs)) {
    // A non-empty array that fails the bounds can only be too long. An empty array, or a value
    // that is no array, keeps the general code.
    const isTooLong = Array.isArray(value) && value.length > 0;
    report(path, `Expected between 1 and ${PLUGIN_LIMITS.jobs} jobs.`, isTooLong ? "manifest.too-many-jobs" : CODE);
    return 0;
  }
  for (const [index, job] of value.entries()) {
    const at = `${path}/${index}`;
    if (!isPlainObject(job)) {
      report(at, "Expected a job object.");
      continue;
    }
    checkClosedFields(job, ["id", "title", "triggers", "concurrency"], [], at, issues);
    const { id, title, concurrency, triggers } = job;
    // Looked up only for a valid id, so a malformed one gets a single finding and never enters the
    // map.
    const earlier = isLocalId(id) ? declared.get(id) : undefined;
    if (!isLocalId(id)) report(`${at}/id`, "Invalid job ID.");
    else if (earlier === undefined) declared.set(id, `${at}/id`);
    else report(`${at}/id`, `ID is already declared at ${earlier}.`, "manifest.duplicate-contribution-id");
    if (!isDisplayTitle(title)) report(`${at}/title`, "Invalid job title.");
    if (concurrency !== "skip-if-running") report(`${at}/concurrency`, "Only skip-if-running is supported.");
    if (!isBoundedList(triggers, PLUGIN_LIMITS.jobTriggers)) {
      report(`${at}/triggers`, "Expected bounded non-empty job triggers.");
      // Without a usable list there are no triggers to go through; the next job is still checked.
      continue;
    }
    // Made anew for each job, so two jobs may both start at "startup".
    const seen = new Set<string>();
    for (const [triggerIndex, trigger] of triggers.entries()) {
      const triggerPath = `${at}/triggers/${triggerIndex}`;
      const signature = checkTrigger(trigger, triggerPath, issues, commands, settings);
      // What is no trigger object was reported already and has no signature to compare.
      if (signature === null) continue;
      if (seen.has(signature)) report(triggerPath, "Duplicate job trigger.");
      seen.add(signature);
    }
  }
  // Counts the entries with findings too; 0 is given only when the list itself was refused.
  return value.length;
}

/** Gives what two triggers of one job may not have in common, or null for what is no trigger at all. */
function checkTrigger(
  trigger: unknown,
  path: string,
  issues: ContractIssue[],
  commands: ReadonlySet<string>,
  settings: ReadonlyMap<string, PlainObject>,
): string | null {
  // Takes a path relative to the trigger, where "" is the trigger itself, unlike the reporter for
  // jobs, which takes whole paths.
  const report = (at: string, message: string) => issues.push(contractIssue(CODE, path + at, message));
  if (!isPlainObject(trigger) || typeof trigger["type"] !== "string") {
    report("", "Expected a job trigger object.");
    return null;
  }
  const { type } = trigger;
  // Looks up the setting that the trigger names and wants it declared with exactly this type. A
  // signature comes back even after a finding, so two triggers with the same wrong key are also
  // reported as duplicates.
  const checkSetting = (member: string, settingType: PluginSettingType) => {
    const key = trigger[member];
    const isDeclared = typeof key === "string" && settings.get(key)?.["type"] === settingType;
    if (!isDeclared) report(`/${member}`, `Expected a declared ${settingType} setting.`);
    // A vault-change trigger whose noteSetting is "daily" gives "vault-change:daily", so one job
    // may watch several notes, but each only once.
    return `${type}:${String(key)}`;
  };
  switch (type) {
    case "startup":
      checkClosedFields(trigger, ["type"], [], path, issues);
      return type;
    case "vault-change":
      checkClosedFields(trigger, ["type", "noteSetting"], [], path, issues);
      return checkSetting("noteSetting", "note");
    case "asset-change":
      checkClosedFields(trigger, ["type", "pathSetting"], [], path, issues);
      return checkSetting("pathSetting", "asset");
    case "command": {
      checkClosedFields(trigger, ["type", "command"], [], path, issues);
      const { command } = trigger;
      if (typeof command !== "string" || !commands.has(command)) report("/command", "Expected a declared command ID.");
      return `${type}:${String(command)}`;
    }
    case "interval-while-active": {
      checkClosedFields(trigger, ["type"], ["minutes", "minutesSetting"], path, issues);
      const isFixed = Object.hasOwn(trigger, "minutes");
      // The two answers are equal when both members are there or both are missing, and either case
      // is refused.
      if (isFixed === Object.hasOwn(trigger, "minutesSetting")) {
        report("", "Declare exactly one of minutes or minutesSetting.");
        return type;
      }
      if (!isFixed) return checkSetting("minutesSetting", "number");
      const { jobIntervalMinutesMin: min, jobIntervalMinutesMax: max } = PLUGIN_LIMITS;
      // Anything but a safe integer, such as 2.5 or "5", becomes 0. That is refused only as long
      // as the lower bound is above 0.
      const minutes = Number.isSafeInteger(trigger["minutes"]) ? Number(trigger["minutes"]) : 0;
      if (minutes < min || minutes > max) report("/minutes", "Interval is outside supported bounds.");
      // The minutes are left out of the signature, so fixed intervals of 5 and 10 minutes in one
      // job are duplicates. An interval taken from a setting has its key in the signature and may
      // stand beside a fixed one.
      return type;
    }
    default:
      report("/type", "Unknown job trigger type.");
      // The fields of an unknown type are not checked, but its signature still lets a repeat be
      // noticed.
      return `${type}:`;
  }
}
