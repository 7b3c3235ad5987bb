import { ownValue } from "../../note/properties/plain-data";

/** How a choice is called in menus and in rows. */
export function optionLabel(value: string, labels?: Readonly<Record<string, string>>): string {
  return ownValue(labels, value) ?? (value === "" ? "(none)" : value);
}
