/*
 * Changes the headers of habit notes: one set of values for many habits with a way back, a
 * property for those that lack it, or the change that a move to another group stands for. Writes
 * to many habits go through runHabitWrites, which collects failures instead of throwing, so one
 * bad note doesn't hide the others' success. Most new values come from a `revise` callback that is
 * given what the note holds at the time of the write, because the models on screen may be older.
 * Field keys such as "custom:mood" become plain header keys before they reach a note.
 */
import { countOf } from "../../shared/count-of";
import { failureMessage } from "../../shared/error-message";
import type { BulkPropertyDescriptor } from "../../ui/editor/pane/bulk-property-row";
import { valueTakenBack } from "../../ui/editor/pane/note-property-write";
import { setNoteTags } from "../../ui/editor/pane/note-tags";
import { usualPropertyConfigPanel } from "../../ui/editor/pane/open-property-config";
import type { PropertyDefinitions } from "../../ui/note/properties/definition";
import { startingPropertyValue } from "../../ui/note/properties/field-specs";
import { listOptionsOf } from "../../ui/note/properties/list-options";
import { ownValue, valueNamed } from "../../ui/note/properties/plain-data";
import { validatePropertyDefinition } from "../../ui/note/properties/property-keys";
import { getPropertyDefinitionStore } from "../../ui/note/properties/services";
import type { FrontmatterValue, NoteFrontmatter } from "../../ui/note/text/records";
import { mergeTags } from "../../ui/results/cells/write-cell";
import type { HabitViewModel } from "../../ui/routines/habits/view-model";
import type { NoteFields } from "../../ui/vault/data-layer/operations/notes";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { showAddPropertyDialog } from "./add-property-dialog";
import { EMPTY, headerKeyOf, isArrangeable, listHabitCustomFields, valueOfGroup } from "./habit-list";

/**
 * How many writes runHabitWrites has under way at once unless its caller sets another limit. It
 * must be at least 1: with 0 no worker would start.
 */
export const HABIT_WRITE_LIMIT = 6;
export const HABITS_SOURCE = "habits-page";

/** Runs a write for each item, a few at a time. What fails is told and stops nothing. */
export async function runHabitWrites<Item>(
  items: readonly Item[],
  write: (item: Item) => Promise<unknown>,
  limit = HABIT_WRITE_LIMIT,
): Promise<readonly { readonly item: Item; readonly error: unknown }[]> {
  // In the order in which the writes failed, which needn't be the order of the items.
  const failures: { item: Item; error: unknown }[] = [];
  // All workers draw from this one iterator, so each item is taken once. Looping over `items`
  // itself would give every worker the whole list.
  const rest = items.values();
  const worker = async () => {
    for (const item of rest) {
      // Caught inside the loop, so that the worker goes on with the next item. An error that got
      // out would reject Promise.all while other writes still run.
      try {
        await write(item);
      } catch (error) {
        failures.push({ item, error });
      }
    }
  };
  // Twenty items with a limit of 6 start six workers, two items start two, and an empty list
  // resolves at once without failures.
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, worker));
  return failures;
}

/**
 * `what` ends the sentence, so it has to be a participle such as "given the property".
 */
export function failedHabits(count: number, what: string): string {
  return `${countOf(count, "habit")} could not be ${what}.`;
}

/** The properties that some habits can get together. */
export function habitBulkProperties(
  models: readonly HabitViewModel[],
  definitions: PropertyDefinitions,
): readonly BulkPropertyDescriptor[] {
  const custom = listHabitCustomFields(models, definitions).flatMap(({ key, label }): BulkPropertyDescriptor[] => {
    const name = headerKeyOf(key);
    const definition = ownValue(definitions, name);
    // A property without a definition is offered only when all the habits have it. A defined one
    // is offered even if none has a value yet.
    const isOnAll = models.every(({ row }) => valueNamed(row.custom, name) !== undefined);
    if (!definition && !isOnAll) return [];
    const options = listOptionsOf(definition).map(({ value }) => value);
    // Without a definition the values are edited as text. `options` is left out, not empty, when
    // the definition lists none.
    return [{ key, label, type: definition?.type ?? "text", ...(options.length > 0 && { options }) }];
  });
  return [
    { key: "tags", label: "Tags", type: "tags" },
    { key: "priority", label: "Priority", type: "select", options: ["", "critical", "high", "medium", "low"] },
    { key: "due", label: "Due date", type: "date" },
    { key: "start", label: "Start date", type: "date" },
    { key: "end", label: "End date", type: "date" },
    ...custom,
  ];
}

export interface HabitValuesWritten {
  /** The habits that failed. */
  readonly failed: readonly string[];
  /** Gives the others back what they had. Answers with those that failed. `onKeep` hears of values that others changed. */
  undo(onKeep?: () => void): Promise<readonly string[]>;
}

/** Writes values into habits. Tags in `added` come to those that each habit has. */
export async function writeHabitValues(
  data: Pick<VaultDataLayer, "setValues" | "update">,
  habitIds: readonly string[],
  values: Readonly<Record<string, unknown>>,
  added: ReadonlySet<string> = new Set(),
): Promise<HabitValuesWritten> {
  // From here on the names are header keys, which is also how `old` and `written` are compared in
  // undo.
  const fields = Object.fromEntries(
    Object.entries(values).map(([key, value]) => [headerKeyOf(key), value as FrontmatterValue]),
  );
  // Worked out for each note, since merged tags depend on the tags that it holds. "tags" is the
  // one name in `added` that has an effect; other values replace what was there.
  const valuesFor = (held: NoteFrontmatter) => {
    const { tags } = fields;
    return added.has("tags") && Array.isArray(tags) ? { ...fields, tags: mergeTags(held["tags"], [], tags) } : fields;
  };
  // Filled only after a write has gone through, so undo leaves out the habits that failed.
  const replaced = new Map<string, { readonly old: NoteFields; readonly written: NoteFrontmatter }>();
  const failures = await runHabitWrites(habitIds, async (id) => {
    // Kept outside the callback because undo needs to know what was written. Should `revise` run
    // more than once, its last result counts.
    let written: NoteFrontmatter = {};
    const revise = (held: NoteFrontmatter) => {
      written = valuesFor(held);
      return written;
    };
    const old = await data.setValues(id, revise, { source: HABITS_SOURCE });
    replaced.set(id, { old, written });
  });
  return {
    failed: failures.map(({ item }) => item),
    async undo(onKeep) {
      // Each gets its value back as it was, whatever kind the new one has.
      const stuck = await runHabitWrites([...replaced], async ([id, { old, written }]) => {
        let isKept = false;
        // Looks at the header as it is when undo runs, not as it was after the write.
        const revise = ({ frontmatter: held }: { readonly frontmatter: NoteFrontmatter }) => {
          const back = Object.entries(old)
            .map(([name, before]) => [name, valueTakenBack(held[name], valueNamed(written, name), before)] as const)
            .filter(([name, value]) => value !== held[name]);
          // Say priority went from "low" to "high" and is now "medium". If valueTakenBack leaves
          // "medium", the entry drops out of `back`, and as it isn't "low" either, it counts as
          // kept.
          isKept = Object.keys(old).some((name) => held[name] !== old[name] && !back.some(([other]) => other === name));
          return back.length > 0 ? { fields: Object.fromEntries(back) } : null;
        };
        await data.update(id, {}, undefined, HABITS_SOURCE, undefined, { revise });
        // Told after the update succeeded, and once for each such habit, so onKeep can be called
        // several times.
        if (isKept) onKeep?.();
      });
      return stuck.map(({ item: [id] }) => id);
    },
  };
}

/** Gives a habit what the members of a group have in common. Of several values, only that of its old group goes. */
export async function moveHabitToGroup(
  data: Pick<VaultDataLayer, "archiveHabit" | "getFile" | "moveFile" | "setValues">,
  id: string,
  field: string,
  { from, to }: { readonly from: string; readonly to: string },
  definitions: PropertyDefinitions,
): Promise<void> {
  if (field === "subdir") return data.moveFile(id, to === EMPTY ? "" : to);
  if (field === "status" && to === "archived") return data.archiveHabit(id, { source: HABITS_SOURCE });
  // The new group's tag is added and nothing is removed, so the habit stays in its old group too.
  if (field === "tags") return setNoteTags(data, id, { added: [to], removed: [] }, HABITS_SOURCE);
  const name = headerKeyOf(field);
  const value = valueOfGroup(field, to, definitions);
  // A single value, or none, is replaced outright. In a list of two or more only the member equal
  // to `from` changes: ["a", "b"] moved from "a" to "b" becomes ["b"], as the Set drops the
  // double. Members are compared as text because group keys are text.
  const revise = (held: NoteFrontmatter) => {
    const before = valueNamed(held, name);
    if (!Array.isArray(before) || before.length < 2 || to === EMPTY) return { [name]: value };
    return { [name]: [...new Set(before.map((item) => (String(item) === from ? value : item)))] };
  };
  await data.setValues(id, revise, { source: HABITS_SOURCE });
}

/**
 * Lets the person choose a property, or make one, and gives it to the habits that lack it. Answers with what went
 * wrong, empty for nothing, or null when it was called off.
 */
export async function addPropertyToHabits(
  data: VaultDataLayer,
  models: readonly HabitViewModel[],
  onWriting: () => void,
): Promise<string | null> {
  const store = getPropertyDefinitionStore();
  await store.loadDefs();
  const definitions = store.getPropertyDefinitionsSnapshot();
  // Judges by the model. The write below asks the note itself once more.
  const lacks = ({ row }: HabitViewModel, key: string) => valueNamed(row.custom, key) === undefined;
  const properties = Object.entries(definitions)
    .filter(([key, def]) => isArrangeable(def) && models.some((model) => lacks(model, key)))
    .map(([key, def]) => ({ key, label: def.label || key, def }));
  const chosen = await showAddPropertyDialog({
    properties,
    existingKeys: Object.keys(definitions),
    count: models.length,
    heading: "Add property to habits",
    createProperty: (existingKeys, initialName) => usualPropertyConfigPanel(data)(existingKeys, { initialName }),
  });
  // Null means called off; an empty text means that all went well.
  if (!chosen) return null;
  const [key, def] = chosen.kind === "existing" ? [chosen.property.key, chosen.property.def] : [chosen.key, chosen.def];
  // Checked before anything is saved or written, for existing definitions as well as new ones.
  const refusal = validatePropertyDefinition(key, def);
  if (refusal) return refusal;
  // The definition is saved first, so a failure here leaves the habits untouched. Once saved, it
  // stays even if some habits can't be written.
  if (chosen.kind === "created") {
    try {
      await store.savePropertyDefinition(key, def);
    } catch (error) {
      return failureMessage("Could not save the property definition", error);
    }
  }
  const value = startingPropertyValue(def) as FrontmatterValue;
  // Called only when the writes are about to start, not on the ways out above.
  onWriting();
  // Another program, or the person, may have given it one meanwhile.
  const revise = (held: NoteFrontmatter) => (Object.hasOwn(held, key) ? null : { [key]: value });
  // Goes to all the models, also to those that have the property already; for them `revise`
  // answers null.
  const failures = await runHabitWrites(models, ({ id }) => data.setValues(id, revise, { source: HABITS_SOURCE }));
  return failures.length > 0 ? failedHabits(failures.length, "given the property") : "";
}
