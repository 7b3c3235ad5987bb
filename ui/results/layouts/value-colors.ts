import type { ColorPair } from "../../note/properties/definition";
import { propertyValueColors } from "../../note/properties/field-specs";
import { propertyFieldContext } from "../../note/properties/services";
import { propertyNameOf } from "../group-values";

/** The colours of a value, by the key of its column; null for a value without. */
export function valueColors(key: string | null, value: string): ColorPair | null {
  return key ? propertyValueColors(propertyNameOf(key), value, propertyFieldContext()) : null;
}
