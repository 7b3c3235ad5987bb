/*
 * Changes many notes by one list of operations: a filter picks the notes, a plan holds each
 * change, and the writes follow one note at a time. `prepare` makes the plan for the user's
 * confirmation, and `execute` takes over that same plan, or makes one itself when it runs without
 * a preparation. Before the first write, the planned notes go into the action's saved record. Each
 * write is then worked out from the note as it is at that moment, so a note that fails is listed
 * in the answer while the others go on.
 */
import { messageOf } from "../../../../shared/error-message";
import { jsonEqual } from "../../../../shared/json/values";
import type {
  AssistantData,
  AssistantTool,
  AssistantToolContext,
  ToolInput,
} from "../../../../ui/ai/assistant/contracts";
import type { NoteFrontmatter } from "../../../../ui/note/text/records";
import type { NoteFields } from "../../../../ui/vault/data-layer/operations/notes";
import { reachOfChanges } from "../../approval/reach";
import { ChangedMeanwhileError, carryChange } from "../../context/carry-change";
import { bringsPictures, optionalText, writeSource } from "../input";
import { type FieldChange, VAULT_ACTION_OPS, validateVaultOperations } from "./operations";
import {
  formatVaultActionSummary,
  type NoteProblem,
  type PlannedChange,
  planVaultAction,
  problemLines,
  type VaultActionPlan,
} from "./plan";

export const vaultAction: AssistantTool = {
  name: "vault_action",
  description:
    "Makes the same changes in all notes that a search finds, up to 500: sets, deletes, renames or rewrites properties, " +
    "and finds and replaces text. Use it whenever many files are to change at once. Private notes are never included. " +
    "The user sees every change first and may decline. Each note as it was is kept. With dry_run true nothing is written, " +
    "and you get the list of changes.",
  isWrite: true,
  input_schema: {
    type: "object",
    properties: {
      filter: {
        type: "string",
        description:
          'Which notes, in the Quimbel operator syntax, such as "path:Work/Prospects" or "type:note tag:client". An empty ' +
          "text means all notes.",
      },
      operations: {
        type: "array",
        description: "Applied in this order to each note.",
        items: {
          type: "object",
          properties: {
            op: { type: "string", enum: VAULT_ACTION_OPS },
            field: {
              type: "string",
              description:
                'The property, for the frontmatter operations. "*" with frontmatter_regex means every property that is text.',
            },
            value: {
              type: "string",
              description:
                'For frontmatter_set. Lists as JSON text, such as ["a","b"]; numbers, true and false as they are.',
            },
            newField: { type: "string", description: "For frontmatter_rename." },
            find: { type: "string", description: "The text or regular expression to look for." },
            replace: { type: "string", description: "What takes its place. $1 and $2 insert what a regex captured." },
            flags: { type: "string", description: 'Of the regular expression, "g" unless given.' },
          },
          required: ["op"],
        },
      },
      dry_run: { type: "boolean", description: "True writes nothing. False unless given." },
    },
    required: ["filter", "operations"],
  },
  async prepare(input, context) {
    const plan = await makePlan(input, context);
    // A dry run needs no right to change the notes, since `execute` returns its summary before any
    // write.
    if (input["dry_run"] !== true) {
      context.data.assertMayChange(
        plan.changes.map(({ id }) => id),
        "update",
      );
    }
    // Where nothing changes, there is nothing to ask.
    return {
      plan,
      skipConfirmation: input["dry_run"] === true || plan.changes.length === 0,
      bringsPictures: plan.changes.some(({ body, newBody = "", fieldChanges }) => {
        // Each side holds the changed fields alone: where `cover` goes from "a" to "b", the old
        // header is {cover: "a"} and the new one {cover: "b"}. Fields that stay as they are can't
        // make a difference between the two.
        const header = (side: "old" | "new") =>
          Object.fromEntries(fieldChanges.map((change) => [change.field, change[side]])) as NoteFrontmatter;
        return bringsPictures({ body: newBody, header: header("new") }, { body, header: header("old") });
      }),
      ...(await reachOfChanges(
        plan.changes.map((change) => {
          // `newTitle` stays undefined where the title isn't touched. Without the fallback, a
          // title that has no new value would turn into the word "undefined".
          const title = change.fieldChanges.find(({ field }) => field === "title");
          return { ...change, newTitle: title && String(title.new ?? "") };
        }),
        context.data,
      )),
    };
  },
  async execute(input, context, preparation) {
    // Taking the prepared plan means that what gets written is what the user saw. A new search
    // here could find other notes.
    const plan = (preparation?.plan as VaultActionPlan | undefined) ?? (await makePlan(input, context));
    const isDryRun = input["dry_run"] === true;
    // This has to come before `announce`, or a dry run would leave a record of changes that never
    // happen.
    if (isDryRun || plan.changes.length === 0) return formatVaultActionSummary(plan, isDryRun);
    await announce(plan, context);
    const failed: NoteProblem[] = [];
    let updated = 0;
    for (const change of plan.changes) {
      // The signal is looked at between notes only, so a note whose write has begun is finished
      // before the loop ends.
      if (context.signal?.aborted) break;
      // Failed notes count as done here: after 3 updates and 1 failure among 10 notes, the text is
      // "4 of 10".
      context.onProgress?.(`${updated + failed.length} of ${plan.changes.length}`);
      try {
        const noteId = await writeChange(change, context.data, writeSource(context));
        // Runs only after the write went through, so the tracker never names a note whose write
        // threw. The id is the one that the write gave back.
        context.actionTracker?.recordNote(noteId, change.title, "update", change.added);
        updated += 1;
      } catch (error) {
        // Caught for each note, so one that changed since the plan was made doesn't keep the rest
        // from being written.
        failed.push({ id: change.id, title: change.title, error: messageOf(error) });
      }
    }
    if (context.actionTracker) await context.data.saveAiAction(context.actionTracker.toJSON());
    // Only an abort leaves a rest, as each note that the loop reaches counts as updated or failed.
    // With 10 planned, 6 updated and 1 failed, 3 are left.
    const left = plan.changes.length - updated - failed.length;
    return [
      `${plan.matched} files matched, ${updated} updated successfully.`,
      ...(left > 0 ? [`Stopped by the user: ${left} files were left as they are.`] : []),
      ...(plan.unchanged > 0 ? [`${plan.unchanged} files matched but had no changes.`] : []),
      ...problemLines(failed, "write errors"),
      ...problemLines(plan.errors, "errors"),
    ];
  },
};

/** Names all notes in the action's record before the first is written: what a crash cuts short can be undone. */
async function announce({ changes }: VaultActionPlan, { actionTracker, data }: AssistantToolContext): Promise<void> {
  if (!actionTracker) return;
  const action = actionTracker.toJSON();
  // Notes that the tracker already holds from earlier in the same action aren't named a second
  // time.
  const known = new Set(action.notes.map(({ id }) => id));
  const planned = changes
    .filter(({ id }) => !known.has(id))
    .map(({ id, title, added }) => ({ id, title, op: "update" as const, added }));
  // The planned notes go into the saved copy only, not into the tracker. The tracker gets each one
  // from `execute`, after its write.
  await data.saveAiAction({ ...action, notes: [...action.notes, ...planned] });
}

async function makePlan(input: ToolInput, { data, signal }: AssistantToolContext): Promise<VaultActionPlan> {
  const operations = validateVaultOperations(input["operations"]);
  const filter = optionalText(input, "filter");
  // Whoever gives it another name means some notes, and would change all of them.
  if (filter === undefined) throw new Error("filter is missing. An empty text means all notes.");
  return planVaultAction(filter, operations, data, { signal });
}

/** Writes what was planned and nothing else, into the note as it is by then. Gives its id. */
async function writeChange(change: PlannedChange, data: AssistantData, source: string): Promise<string> {
  const { id, body, newBody, completesOccurrence } = change;
  const title = change.fieldChanges.find(({ field }) => field === "title");
  // The title has its own member in the update. When an occurrence is completed, `status` is held
  // back too, because `completeTaskOccurrence` takes care of it after the update.
  const fields = change.fieldChanges.filter(
    ({ field }) => field !== "title" && !(completesOccurrence && field === "status"),
  );
  // Fields and body are passed as functions, so they are worked out from the note's current
  // content and not from that of the plan. Parts without a change are left out altogether.
  const noteId = await data.update(
    id,
    {
      ...(title && { title: String(title.new) }),
      ...(fields.length > 0 && { fields: (current: NoteFields) => applyFieldChanges(current, fields) }),
      ...(newBody !== undefined && { body: (current: string) => carryChange(body, newBody, current) }),
    },
    source,
  );
  if (completesOccurrence) await data.completeTaskOccurrence(noteId, source);
  return noteId;
}

/**
 * Gives the changed fields only. One field that is no longer as planned ends the whole update: if
 * the plan takes `status` from "open" to "done" and the note says "waiting" by now, this throws
 * instead of overwriting "waiting".
 */
function applyFieldChanges(current: NoteFields, changes: readonly FieldChange[]): NoteFields {
  return Object.fromEntries(
    changes.map(({ field, old, new: next }) => {
      // The test for an own member matters for property names such as "constructor", which a plain
      // lookup would find on the prototype.
      const present = Object.hasOwn(current, field) ? current[field] : undefined;
      // A property that isn't there shows as an empty list or a "no".
      const isAsPlanned = jsonEqual(present, old) || (isNothing(present) && isNothing(old));
      if (!isAsPlanned) throw new ChangedMeanwhileError();
      return [field, next as NoteFields[string]];
    }),
  );
}

/**
 * Zero and an empty text are values, not nothing: a field planned as missing that now holds 0
 * counts as changed.
 */
function isNothing(value: unknown): boolean {
  return value === undefined || value === null || value === false || (Array.isArray(value) && value.length === 0);
}
