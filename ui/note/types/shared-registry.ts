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

const followers = new Set<() => void>();

/**
 * Hears when types or properties are read, and of each change to them, in whichever vault is open. Whatever shows notes by
 * their types draws them again then: it may have been there before the types were. The answer ends that.
 */
export function onNoteTypesChange(listener: () => void): () => void {
  followers.add(listener);
  return () => followers.delete(listener);
}

/** Makes a registry the application's own. Call it before anything subscribes. The answer takes it back. */
export function installNoteTypeRegistry(registry: NoteTypeRegistry): () => void {
  const take = installed.put(registry);
  const leave = registry.subscribe(() => {
    for (const tell of followers) tell();
  });
  return () => {
    leave();
    take();
  };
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
