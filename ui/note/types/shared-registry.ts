import { Slot } from "../../../shared/slot";
import { emptyRecord } from "../properties/plain-data";
import { createNoteTypeRegistry } from "./registry";
import type { NoteTypeRegistry } from "./registry-contract";

const installed = new Slot<NoteTypeRegistry>();
let ofNoVault: NoteTypeRegistry | null = null;

/** The registry of the open vault, which everything uses that isn't handed one. */
export function getNoteTypeRegistry(): NoteTypeRegistry {
  if (installed.current) return installed.current;
  // Before the vault's own is installed, one that knows the built-in types.
  ofNoVault ??= createNoteTypeRegistry({
    data: {},
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => emptyRecord() },
    markPropertyDefinitionsChanged: () => 0,
  });
  return ofNoVault;
}

/** Makes a registry the application's own. Call it before anything subscribes. The answer takes it back. */
export function installNoteTypeRegistry(registry: NoteTypeRegistry): () => void {
  return installed.put(registry);
}

const CONTEXT_KEYS = [
  "definitions",
  "noteTypes",
  "snapshot",
  "propertyDefinitions",
  "propertyDefs",
  "builtinOverrides",
] as const;

/** True for options that bring their own types and properties. */
export function isNoteTypeContext(options: object): boolean {
  return CONTEXT_KEYS.some((key) => Object.hasOwn(options, key));
}
