/*
 * Puts the loss of properties into one question and turns the answer into a policy, or null when
 * the change is called off. Nothing is changed here; the caller acts on the policy.
 */
import { showConfirmDialog } from "../../kit/dialogs";
import { notePropertyField } from "../../note/properties/schema";
import type { TypeChangePolicy, TypeChangeRequest } from "../contract/dialogs";

/** Asks what becomes of the properties that notes lose with their type. */
export async function decideTypeChange(request: TypeChangeRequest): Promise<TypeChangePolicy | null> {
  const { oldLabel, newLabel, emptyRemovals, valuedRemovals } = request;
  // A key can be in both lists, with a value in some notes and empty in others. The sets below
  // name and count it once.
  const keys = [...valuedRemovals, ...emptyRemovals].map(({ key }) => key);
  // The key is given as an empty custom value to look up its field; without a label the key itself
  // is shown.
  const labelOf = (key: string) =>
    notePropertyField(key, { noteType: "note", frontmatter: {}, customValues: { [key]: "" } })?.label || key;
  const names = [...new Set(keys)].map((key) => `“${labelOf(key)}”`).join(", ");
  // With both kinds, people can remove the empty ones or all. With empty ones alone, "Remove them"
  // means `remove-empty`; with values alone, only "Remove all" is added.
  const hasEmpty = emptyRemovals.length > 0;
  const hasValues = valuedRemovals.length > 0;
  const answer = await showConfirmDialog<TypeChangePolicy>({
    heading: `Change ${oldLabel} to ${newLabel}?`,
    message: `This type doesn't have ${new Set(keys).size === 1 ? "the property" : "the properties"} ${names}.${
      hasValues ? " Some of the files have values there." : ""
    }`,
    confirmText: "Keep them",
    cancelText: "Cancel",
    extraChoices: [
      ...(hasEmpty ? [{ text: hasValues ? "Remove empty ones" : "Remove them", value: "remove-empty" as const }] : []),
      ...(hasValues ? [{ text: "Remove all", value: "remove-all" as const }] : []),
    ],
  });
  // Confirming gives true and cancelling false, while an extra choice gives its own value.
  return answer === true ? "keep" : answer === false ? null : answer;
}
