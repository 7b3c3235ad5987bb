/*
 * Refuses a planned note creation that differs from what the routine now holds: the routine must
 * still create notes, in the same folder and under the same identity property. A failed check
 * throws a TypeError, so a plain return means that the operation passed.
 */
import { checkJsonBounds, type JsonBounds } from "../../../shared/json/bounds";
import type { ImportCreateOperation } from "../preview/contracts";
import { foldedName, isPropertyName } from "../routines/names";
import type { ImportRoutine } from "../routines/routine";

const MAX_PROPERTIES = 128;

/** Makes sure that a new note is one that its routine makes. What its properties may hold is the vault's rule. */
export function assertImportCreatePlan(
  operation: ImportCreateOperation,
  { create, identity }: Pick<ImportRoutine, "create" | "identity">,
  valueBounds: JsonBounds,
): void {
  const { identityProperty, destination, properties, changes } = operation;
  const names = Object.keys(properties);
  // The identity value travels apart from the other properties, so none of them may bear its name,
  // compared in folded form.
  const isSound =
    create.enabled &&
    identityProperty === identity.property &&
    destination.folder === create.folder &&
    names.length <= MAX_PROPERTIES &&
    changes.length <= MAX_PROPERTIES &&
    [identityProperty, ...names].every(isPropertyName) &&
    !names.some((name) => foldedName(name) === foldedName(identityProperty));
  if (!isSound) throw new TypeError("The import create operation no longer matches its admitted routine.");
  // Comes after the count check, so at most 128 values are walked.
  for (const name of names) {
    if (checkJsonBounds(properties[name], valueBounds).ok) continue;
    throw new TypeError(`The import create property ${name} is not a bounded JSON value.`);
  }
}
