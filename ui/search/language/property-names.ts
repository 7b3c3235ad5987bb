/** Whether some note has a property, or could have it, whose name is written so in any letter case. */
export type PropertyNames = (name: string) => boolean;

let installed: PropertyNames | null = null;

/**
 * Tells the language which names before a colon are properties. The others are words: people also look for
 * "localhost:8080" and "Re:Meeting". The answer takes it back.
 */
export function installPropertyNames(names: PropertyNames): () => void {
  installed = names;
  return () => {
    if (installed === names) installed = null;
  };
}

/** Without a vault every name may be one. */
export function isPropertyName(name: string): boolean {
  return installed?.(name) ?? true;
}
