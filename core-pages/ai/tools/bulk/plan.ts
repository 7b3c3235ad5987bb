/*
 * Works out what a bulk edit would do and puts it into words, without writing. A search finds the
 * notes, which are read in groups and pass one by one through a single runner. The result is
 * compared with the original and ends up as a change, as unchanged or as an error of that note.
 * Only failures that concern the whole edit, such as a bad filter, too many notes, an abort or a
 * pattern that is too slow, make planning throw.
 */
import { dayKeyOfValue } from "../../../../shared/day-keys";
import { messageOf } from "../../../../shared/error-message";
import { joinPath } from "../../../../shared/fs/paths";
import type { AssistantData, AssistantNote, NoteLines } from "../../../../ui/ai/assistant/contracts";
import { currentPropertyDefinitions } from "../../../../ui/note/properties/services";
import { readStoredMap } from "../../../../ui/records/routines/read-values";
import { remindAtKey, reminderTime } from "../../../../ui/records/routines/task-reminder";
import { completesRepeatingTask, normalizeTaskRepeatRule } from "../../../../ui/records/routines/task-repeat";
import type { SearchDateContext } from "../../../../ui/records/search/date-groups";
import { getSearchDateContext } from "../../../../ui/search/dates/context";
import { describeSearchError } from "../read-tools";
import { withMeantValues } from "./meant-values";
import { createOperationRunner, type OperationRunner, PatternTooSlowError } from "./operation-runner";
import { diffFieldMaps, type FieldChange, type FieldView, type VaultOperation } from "./operations";

export const VAULT_ACTION_MAX_FILES = 500;
/**
 * Their order is the order of the view, and so that of the changes shown. Custom properties follow
 * after them.
 */
const VIEW_FIELDS = ["title", "tags", "status", "priority", "due", "date", "private", "attendees"] as const;
/** So many notes are read at a time. */
const READ_TOGETHER = 16;

export interface PlannedChange {
  readonly id: string;
  readonly title: string;
  /** Empty at the vault's root. */
  readonly subdir: string;
  readonly fieldChanges: readonly FieldChange[];
  /** Properties that the note doesn't have yet. */
  readonly added: readonly string[];
  readonly bodyChanged: boolean;
  /**
   * The text that the plan was made on. newBody is there only if bodyChanged is true.
   */
  readonly body: string;
  readonly newBody?: string;
  /** It ticks off a task that comes back. */
  readonly completesOccurrence: boolean;
}

export interface NoteProblem {
  readonly id: string;
  readonly title: string;
  readonly error: string;
}

/** What a bulk edit changes, note by note. */
export interface VaultActionPlan {
  readonly kind: "vault_action";
  /**
   * Counts the rows of the search. Private notes are among them but in none of the other three, so
   * with one private note 5 matched may stand beside 3 changes, 1 unchanged and no errors.
   */
  readonly matched: number;
  readonly changes: readonly PlannedChange[];
  readonly unchanged: number;
  readonly errors: readonly NoteProblem[];
}

/** The properties of a note as the operations see them. */
export function noteFieldView(note: AssistantNote): FieldView {
  const view = new Map<string, unknown>();
  for (const field of VIEW_FIELDS) {
    // As the file has it: other programs write tags as plain text.
    const value = note.frontmatter[field] ?? note[field];
    // Only null and undefined count as absent. A false or an empty text is a value, so setting it
    // again is no change.
    if (value !== null && value !== undefined) view.set(field, value);
  }
  for (const [field, value] of Object.entries(note.customProperties)) view.set(field, value);
  return view;
}

/** Works out what operations change in the notes that a search finds. Nothing is written. */
export async function planVaultAction(
  filter: string,
  operations: readonly VaultOperation[],
  data: Pick<AssistantData, "search" | "get">,
  {
    dateContext = getSearchDateContext(),
    createRunner = createOperationRunner,
    signal,
  }: {
    readonly dateContext?: SearchDateContext;
    readonly createRunner?: typeof createOperationRunner;
    readonly signal?: AbortSignal | undefined;
  } = {},
): Promise<VaultActionPlan> {
  // Asks for one row more than is allowed, so that 501 rows give away too many matches even if the
  // reported total were lower.
  const reply = await data.search(filter, {
    limit: VAULT_ACTION_MAX_FILES + 1,
    offset: 0,
    includeAssets: false,
    matchLines: false,
    dateContext,
    ...(signal && { signal }),
  });
  if (reply.error) throw new Error(`Invalid search filter: ${describeSearchError(reply)}`);
  const { results } = reply;
  const total = Math.max(reply.total, results.length);
  if (total > VAULT_ACTION_MAX_FILES) {
    throw new Error(`Filter matched ${total} files (limit is ${VAULT_ACTION_MAX_FILES}). Please narrow the filter.`);
  }
  const changes: PlannedChange[] = [];
  const errors: NoteProblem[] = [];
  let unchanged = 0;
  // Made only after the checks above, so that their errors leave no runner behind. From here on
  // the finally block disposes of it, also when planning is aborted.
  const runner = createRunner(withMeantValues(operations, currentPropertyDefinitions()));
  try {
    for (let at = 0; at < results.length; at += READ_TOGETHER) {
      signal?.throwIfAborted();
      const rows = results.slice(at, at + READ_TOGETHER);
      // A note that can't be read must not spoil the others, so failures are kept and thrown again
      // below, in the try of their own note. The results keep the order of the rows, which is why
      // the index fits both.
      const notes = await Promise.allSettled(rows.map(({ id }) => data.get(id)));
      for (const [index, { id, title }] of rows.entries()) {
        const read = notes[index]!;
        try {
          if (read.status === "rejected") throw read.reason;
          if (!read.value) throw new Error("Not found");
          if (read.value.private) continue;
          // Awaited note by note: the runner's deadline is meant for a single note, and notes
          // waiting in line would use up their time.
          const change = await planChange(read.value, runner);
          if (change) changes.push(change);
          else unchanged += 1;
        } catch (error) {
          // Ends the whole plan. The runner's worker is gone by then, and each further note would
          // fail with the same error.
          if (error instanceof PatternTooSlowError) throw error;
          errors.push({ id, title, error: messageOf(error) });
        }
      }
    }
  } finally {
    runner.dispose();
  }
  return { kind: "vault_action", matched: results.length, changes, unchanged, errors };
}

/**
 * Gives null if the operations leave the note as it was, such as setting a status it already has.
 * What it throws becomes the error of this one note.
 */
async function planChange(note: AssistantNote, runner: OperationRunner): Promise<PlannedChange | null> {
  const { id, type, title = "", subdir, content: body, frontmatter } = note;
  const fields = noteFieldView(note);
  const edited = await runner.apply({ fields, body });
  const fieldChanges = diffFieldMaps(fields, edited.fields);
  const bodyChanged = edited.body !== body;
  if (fieldChanges.length === 0 && !bodyChanged) return null;
  const newTitle = fieldChanges.find(({ field }) => field === "title");
  // A deleted title arrives as undefined and counts as empty, as does one of spaces alone.
  if (newTitle && String(newTitle.new ?? "").trim() === "") throw new Error("A note can't be without a title.");
  if (type === "task") for (const change of fieldChanges) assertPlannable(change);
  // Undefined unless the status really changes, so a task that was already done isn't taken for
  // one being ticked off now.
  const status = fieldChanges.find(({ field }) => field === "status")?.new;
  return {
    id,
    title,
    subdir,
    fieldChanges,
    added: fieldChanges.map(({ field }) => field).filter((field) => !Object.hasOwn(frontmatter, field)),
    bodyChanged,
    body,
    ...(bodyChanged && { newBody: edited.body }),
    completesOccurrence: completesRepeatingTask({ type, repeat: frontmatter["repeat"] }, status),
  };
}

/** "due: tomorrow" or "repeat: weekly" would look done to the model, and nobody would ever be told of the task. */
function assertPlannable({ field, new: value }: FieldChange): void {
  // Taking a value away is fine: undefined comes from deleting or renaming the field, an empty
  // text from setting it so.
  if (value === undefined || value === "") return;
  const isTime = dayKeyOfValue(value, "UTC") !== null && reminderTime(value) !== null;
  if ((field === "due" || field === remindAtKey) && !isTime) {
    throw new Error(`"${field}" must be a day such as 2026-12-31, or a time such as 2026-12-31T17:00.`);
  }
  // A map with enabled set to false passes whatever else it holds. Anything else must be a rule
  // that can be read, so the bare text "weekly" is refused.
  if (field === "repeat" && readStoredMap(value)?.["enabled"] !== false && !normalizeTaskRepeatRule(value)) {
    const example = '{"enabled":true,"frequency":"weekly","start":"2026-12-31"}';
    throw new Error(`"repeat" must be a rule such as ${example}. The frequency is daily, weekly, monthly or yearly.`);
  }
}

/**
 * Mixes plain lines with parts that carry the ids of their notes, so that whoever joins them can
 * tell which text comes from which note. The counts name no note and stay plain.
 */
export function formatVaultActionSummary(plan: VaultActionPlan, isDryRun: boolean): readonly (string | NoteLines)[] {
  const { matched, changes, unchanged, errors } = plan;
  const counts = `${matched} files matched, ${changes.length} will change, ${unchanged} unchanged.`;
  return [
    (isDryRun ? "[dry run] " : "") + counts,
    ...problemLines(errors, "errors"),
    ...changes.flatMap(({ id, title, subdir, fieldChanges, bodyChanged }) => {
      // A side that is missing is printed as undefined: a status that is new reads "status:
      // undefined → "done"". Of the body, only the fact that it changed is told.
      const lines = [
        `${joinPath(subdir, title)}:`,
        ...fieldChanges.map(
          (change) => `  ${change.field}: ${JSON.stringify(change.old)} → ${JSON.stringify(change.new)}`,
        ),
        ...(bodyChanged ? ["  (body changed)"] : []),
      ];
      return ["", { ids: [id], text: lines.join("\n") }];
    }),
  ];
}

/**
 * Without problems there is no heading either. The name goes into it, so "write errors" and one
 * problem give "1 write errors:" with an indented line below.
 */
export function problemLines(problems: readonly NoteProblem[], name: string): readonly (string | NoteLines)[] {
  if (problems.length === 0) return [];
  return [
    `${problems.length} ${name}:`,
    ...problems.map(({ id, title, error }) => ({ ids: [id], text: `  - ${title}: ${error}` })),
  ];
}
