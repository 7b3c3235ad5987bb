/*
 * Works out which types a picker can show for a note of type `current`. Built-in and custom names
 * are filtered by the transition check and put into groups; the flat list and the labels are then
 * derived from those groups, so they can't disagree. The result is frozen.
 */
import type { OptionGroup } from "../properties/field-spec";
import { deepFreeze, recordFrom } from "../properties/plain-data";
import { BUILT_IN_NOTE_TYPES, isBuiltinNoteType, UNPICKABLE_TYPE_NAMES } from "./builtins";
import type { NoteTypeRegistry } from "./registry-contract";
import { getNoteTypeRegistry } from "./shared-registry";
import { checkNoteTypeTransition } from "./transitions";

/** What a type picker offers a note. */
export interface TypeFieldOptions {
  readonly options: readonly string[];
  readonly optionLabels: Readonly<Record<string, string>>;
  readonly optionGroups: readonly OptionGroup[];
  /** Present when the type can't be changed from here. */
  readonly readOnly?: true;
}

export function noteTypeFieldOptions(
  current = "note",
  options: { readonly registry?: Pick<NoteTypeRegistry, "getNoteTypes" | "resolve"> } = {},
): TypeFieldOptions {
  const registry = options.registry ?? getNoteTypeRegistry();
  // These names also go to the transition check, so a name dropped here is unknown there too.
  const customTypes = Object.keys(registry.getNoteTypes())
    .filter((name) => !UNPICKABLE_TYPE_NAMES.has(name))
    .sort((a, b) => a.localeCompare(b));
  const isReachable = (type: string) => checkNoteTypeTransition(current, type, { customTypes }).allowed;
  // A specialized built-in type can't be left from here: its own name is the only option and the
  // result is read-only.
  const isFixed = BUILT_IN_NOTE_TYPES.some((row) => row.type === current && row.transitionMode === "specialized");
  // An unknown type still gets an option, or the picker couldn't show the present value. With
  // `current` "lost" and no such type, the first group is ["lost"], labelled "lost (unknown)".
  const isUnknown = current !== "" && !isBuiltinNoteType(current) && !Object.hasOwn(registry.getNoteTypes(), current);

  const groups: OptionGroup[] = isFixed
    ? [{ label: "Current type", options: [current] }]
    : [
        { label: "Current value", options: isUnknown ? [current] : [] },
        {
          label: "Built-in types",
          options: BUILT_IN_NOTE_TYPES.filter((row) => row.transitionMode === "generic" && isReachable(row.type)).map(
            (row) => row.type,
          ),
        },
        { label: "Custom types", options: customTypes.filter(isReachable) },
      ];
  const offered = groups.flatMap((group) => group.options);
  return deepFreeze({
    options: offered,
    optionLabels: recordFrom(
      offered.map((type) => {
        const label = isUnknown && type === current ? `${type} (unknown)` : registry.resolve(type).label;
        return [type, label] as const;
      }),
    ),
    optionGroups: groups.filter((group) => group.options.length > 0),
    ...(isFixed ? { readOnly: true as const } : {}),
  });
}
