import { asPlainObject } from "../../../shared/json/values";

const STORAGE_KEY = "quimbel-properties-open";

/** Whether the properties were last unfolded on a note of this type; null when nobody ever chose. */
export function wasPropertiesOpen(type: string): boolean | null {
  const open = read()[type];
  return typeof open === "boolean" ? open : null;
}

export function rememberPropertiesOpen(type: string, open: boolean): void {
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ ...read(), [type]: open }));
}

function read(): Readonly<Record<string, unknown>> {
  try {
    return asPlainObject(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}"));
  } catch {
    return {};
  }
}
