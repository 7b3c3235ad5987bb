import { Slot } from "../../../shared/slot";

/** Whether some note has a property, or could have it, whose name is written so in any letter case. */
export type PropertyNames = (name: string) => boolean;

const installed = new Slot<PropertyNames>();

/**
 * Tells the language which names before a colon are properties. The others are words: people also look for
 * "localhost:8080" and "Re:Meeting". The answer takes it back.
 */
export function installPropertyNames(names: PropertyNames): () => void {
  return installed.put(names);
}

/** Without a vault every name may be one. */
export function isPropertyName(name: string): boolean {
  return installed.current?.(name) ?? true;
}
